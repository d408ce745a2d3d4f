// This host for the tests of broadcast servers feeds numbered frames with a beep, and looks at what viewers get.
#pragma once

#include "include/orva/broadcast_server.h"
#include "tests/device/host.h"
#include "tests/support/child_process.h"
#include "tests/support/tcp_peer.h"

#include <fstream>
#include <numeric>

namespace orva::test {

inline constexpr uint32_t Encoded = ORVA_BROADCAST_FLAG_NETWORK | ORVA_BROADCAST_FLAG_ENCODE;
inline constexpr uint32_t Lossless = Encoded | ORVA_BROADCAST_FLAG_ON_FEEDING_THREAD;
inline constexpr uint32_t Yv12 = ORVA_COLOR_YV12, Width = 160, Height = 96, Rate = 30, Gop = 10, SampleRate = 48000;

struct SessionFormat {
  uint32_t flags = Lossless;
  uint32_t encoderType = ORVA_ENCODER_SOFTWARE, bFrames = 0, complexity = 0;
  uint32_t video = ORVA_VIDEO_H264;
  uint32_t audio = ORVA_AUDIO_AAC, tracks = 1;
  uint32_t width = Width, height = Height;
  uintptr_t window = 0;
};

struct HostPacket {
  std::vector<uint8_t> data;
  uint32_t isKeyFrame;
  double time;
};

class Server {
 public:
  using Create = std::function<uint32_t(Server& server)>; // writes `handle`

  static uint32_t Rtsp(Server& server) {
    return ORVA_CREATE_BROADCAST_RTSP_SERVER(5, 2, &server.handle, "", "", server.port, 0, 0, "", "");
  }
  // It keeps all segments, so Recorded() has everything that was sent, however fast.
  static uint32_t Hls(Server& server) {
    return ORVA_CREATE_BROADCAST_HLS_SERVER(5, 1, &server.handle, server.directory.Path().c_str(), "live", 1000, 0,
                                            1000, 0, nullptr, 1, 0);
  }

  explicit Server(const Create& create, const SessionFormat& format = {}) {
    EXPECT_EQ(create(*this), 0u);
    Configure(0, format);
  }
  ~Server() {
    feeder = {};
    ORVA_DESTROY_BROADCAST_SERVER(handle);
  }
  operator void*() const { return handle; }

  void Configure(uint32_t session, const SessionFormat& f) {
    constexpr uint32_t MainProfile = 1, ConstantQuality = 0;
    EXPECT_EQ(ORVA_SET_VIDEO_BROADCAST_SERVER_PROPERTY_EX(handle, session, 0, f.encoderType, f.video, Yv12, f.width,
                                                          f.height, Rate, MainProfile, 41, 0, f.complexity,
                                                          ConstantQuality, 8000, 1000000, Gop, f.bFrames, 0, 0, 0, 0, 0,
                                                          0, 0, 0, 0, 0, 0, 0, 0, 0, f.window, 1, 0, f.flags),
              0u);
    EXPECT_EQ(
        ORVA_SET_AUDIO_MX_BROADCAST_SERVER_PROPERTY_EX(handle, session, f.tracks, 0, f.audio, 2, 16, SampleRate, 0),
        0u);
  }
  uint32_t Start(const char* key = nullptr) { return ORVA_START_BROADCAST_SERVER(handle, key); }
  void Stop() { EXPECT_EQ(ORVA_STOP_BROADCAST_SERVER(handle), 0u); }
  bool IsRunning() const {
    uint32_t value;
    return ORVA_GET_VIDEO_BROADCAST_SERVER_DYNAMIC_PROPERTY_EX(handle, 0, &value, &value, &value, &value) == 0;
  }

  // Puts the numbers in place of "PORT" and "WEB", and the directory in place of "DIR".
  std::string Expand(std::string text) const {
    const std::pair<std::string, std::string> marks[] = {
        {"PORT", std::to_string(port)}, {"WEB", std::to_string(httpPort)}, {"DIR", directory.Path()}};
    for (const auto& [mark, value] : marks)
      if (const size_t at = text.find(mark); at != text.npos) text.replace(at, mark.size(), value);
    return text;
  }

  // `handler` takes the callback's arguments between the session number and the user pointer.
  template <class Result, class... Arguments, class Handler>
  void On(uint32_t (*registration)(void*, uint32_t, Result (*)(void*, uint32_t, Arguments...), void*), Handler handler,
          uint32_t session = 0) {
    EXPECT_EQ(registration(handle, session, Forward<Handler, Result, Arguments...>, Keep(handler)), 0u);
  }

  static double TimeOf(int number) { return 100 + double(number) / Rate; }
  uint32_t FeedFrame(int number, double time, uint32_t session = 0) {
    const auto frame = NumberedFrame(Yv12, Width, Height, number);
    return ORVA_SET_VIDEO_BROADCAST_SERVER_UNCOMPRESSION_BUFFER(handle, session, Yv12, Width, Height, frame.data(),
                                                                uint32_t(frame.size()), time);
  }
  // Feeds the audio of one frame: a beep in the second half of every second.
  uint32_t FeedAudio(int number, double time, uint32_t session = 0) {
    constexpr size_t Samples = SampleRate / Rate;
    const auto block = Tone(1000, SampleRate, 2, number * Samples, Samples, number % Rate < Rate / 2 ? 0 : 0.5);
    return ORVA_SET_AUDIO_BROADCAST_SERVER_UNCOMPRESSION_BUFFER(
        handle, session, reinterpret_cast<const uint8_t*>(block.data()), Samples * 4, time);
  }
  void Feed(int first, int count) {
    for (int number = first; number < first + count; ++number) {
      ASSERT_EQ(FeedFrame(number, TimeOf(number)), 0u);
      ASSERT_EQ(FeedAudio(number, TimeOf(number)), 0u);
    }
  }
  // Feeds in real time, until the end of the test.
  void FeedLive(uint32_t session = 0) {
    feeder = std::jthread([this, session](std::stop_token stop) {
      const auto start = std::chrono::steady_clock::now();
      for (int number = 0; !stop.stop_requested(); ++number) {
        FeedFrame(number, TimeOf(number), session);
        FeedAudio(number, TimeOf(number), session);
        std::this_thread::sleep_until(start + std::chrono::microseconds(1'000'000ll * number / Rate));
      }
    });
  }

  // Returns what an HLS server has written. This stops the server.
  MediaFile Recorded() {
    Stop();
    return ReadMediaFile(directory.File("live.m3u8"));
  }

  void* handle = nullptr;
  const uint16_t port = FreePort(), httpPort = FreePort();
  const TemporaryDirectory directory;

 private:
  template <class Handler>
  void* Keep(Handler handler) {
    return handlers.emplace_back(std::make_shared<Handler>(std::move(handler))).get();
  }
  template <class Handler, class Result, class... Arguments>
  static Result Forward(void*, uint32_t, Arguments... arguments) {
    const std::tuple all(arguments...);
    constexpr size_t Last = sizeof...(Arguments) - 1;
    Handler& handler = *static_cast<Handler*>(std::get<Last>(all));
    return [&]<size_t... Index>(std::index_sequence<Index...>) {
      if constexpr (std::is_void_v<decltype(handler(std::get<Index>(all)...))>) {
        handler(std::get<Index>(all)...);
        return Result();
      } else
        return Result(handler(std::get<Index>(all)...));
    }
    (std::make_index_sequence<Last>());
  }

  std::vector<std::shared_ptr<void>> handlers;
  std::jthread feeder;
};

// Containers often have no IPv6, not even on loopback.
inline bool LacksIpv6For(std::string_view url) {
  std::string firstAddress;
  return url.find("[::1]") != url.npos && !std::getline(std::ifstream("/proc/net/if_inet6"), firstAddress);
}

// A viewer is an ffmpeg that decodes a second and a half of a live stream. `input` is its options up to "-i URL".
class Viewer {
 public:
  explicit Viewer(const std::string& input)
      : process("ffmpeg -nostdin -v warning -analyzeduration 500000 -threads 1 " + input +
                " -t 1.5 -fps_mode passthrough -enc_time_base:v 1:1000 -c:v rawvideo -c:a pcm_s16le -f nut " +
                directory.File("seen")) {}

  MediaFile Finish() {
    const bool hasPlayed = process.Wait() == 0;
    MediaFile file = ReadMediaFile(directory.File("seen"));
    if (!hasPlayed) file.errors.assign(1, "ffmpeg says: " + process.Output());
    return file;
  }

 private:
  const TemporaryDirectory directory;
  ChildProcess process;
};

// Returns whether no frame is missing, and the last beep that starts does so within 40 ms of its frame.
inline testing::AssertionResult ShowsFramesWithTheirBeeps(const MediaFile& file) {
  if (const auto plays = Plays(file, 1, 1); !plays) return plays;
  const std::vector<int> numbers = file.video[0].Numbers();
  if (numbers.size() < Rate / 2 || numbers != Counting(numbers[0], int(numbers.size())))
    return testing::AssertionFailure() << "frames " << testing::PrintToString(numbers);
  const AudioTrack& audio = file.audio[0];
  std::optional<size_t> onset;
  for (size_t at = 0, quiet = 0; at < audio.samples[0].size(); ++at) {
    const bool isLoud = std::abs(audio.samples[0][at]) > 8000;
    if (isLoud && quiet > size_t(audio.sampleRate) / 10) onset = at;
    quiet = isLoud ? 0 : quiet + 1;
  }
  if (!onset) return testing::AssertionFailure() << "no beep in " << audio.Seconds() << " s";
  const DecodedFrame& last = file.video[0].frames.back();
  const double beepTime = audio.endTime - double(audio.samples[0].size() - *onset) / audio.sampleRate;
  const double lag = std::remainder(beepTime - last.time + double(last.number) / Rate - 0.5, 1);
  return std::abs(lag) <= 0.04 ? testing::AssertionSuccess() : testing::AssertionFailure() << "audio lags by " << lag;
}

} // namespace orva::test
