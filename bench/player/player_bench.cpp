// Measures what the player costs over libavformat and libavcodec driven directly: playback without a window, opening a
// long file, and standing paused.
#include "bench/checks.h"
#include "include/orva/player.h"
#include "tests/support/process.h"
#include "tests/support/temporary_directory.h"

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
}

#include <atomic>
#include <cstdio>
#include <ctime>
#include <functional>
#include <semaphore>
#include <span>
#include <thread>

namespace orva::bench {
namespace {

using namespace std::chrono_literals;

// An odd number leaves one middle value: index 2 of the five sorted times.
constexpr int Rounds = 5;
constexpr int ClipSeconds = 20; // in a much shorter one, touching the decoder's memory for the first time dominates

// Makes a noisy test pattern at the bit rate of a camera, with a tone.
std::string MakeClip(const std::string& path, const std::string& size, const std::string& codec, int seconds) {
  Ffmpeg("-f lavfi -i testsrc2=s=" + size + ":r=30,noise=alls=8:allf=t -f lavfi -i sine=r=48000 -ac 2 -t " +
         std::to_string(seconds) + " -g 60 " + codec + " " + path);
  return path;
}

// Keeps a file open for as long as the object lives. The callback gets the object's address, so it
// must stay where it is; the atomic members rule out copying and moving.
class Player {
 public:
  explicit Player(const std::string& path) {
    Require(!ORVA_OPEN_FILE(path.c_str(), &handle, ORVA_ENCODER_SOFTWARE, nullptr, nullptr, nullptr, nullptr, nullptr,
                            nullptr, nullptr, nullptr, &seconds, &videoPackets, &audioPackets, nullptr, 0, 0, 0, 0),
            path);
  }
  ~Player() { ORVA_DESTROY_FILE(handle); }

  // Waits until `frameCount` frames have come since the file was opened, not since this call, as
  // `frames` is not reset: after Play(1000, 1000), Play(1000, 20000) waits for some 19,000 more.
  // The count must lie ahead of `frames`, or the callback does not meet it and the wait does not
  // end.
  void Play(double speed, uint32_t frameCount) {
    const auto count = [](void*, double, uint8_t* frame, uint32_t, void* user) {
      Player& player = *static_cast<Player*>(user);
      // Equality lets one frame release the semaphore; those that follow go by. A null frame is
      // not counted.
      if (frame && ++player.frames == player.awaitedFrames) player.arrived.release();
      return 0u;
    };
    awaitedFrames = frameCount;
    ORVA_REGISTER_VIDEO_DECODER_FILE_CALLBACK(handle, count, this);
    ORVA_SET_AUDIO_FILE_VOLUME(handle, 0); // the rival has no sound card either
    ORVA_SET_FILE_PLAYBACK_SPEED(handle, speed);
    ORVA_PLAY_FILE(handle);
    arrived.acquire(); // polling would count as the player's CPU time
  }

  void* handle = nullptr;
  double seconds = 0;
  uint32_t videoPackets = 0, audioPackets = 0;
  std::atomic<uint32_t> frames = 0, awaitedFrames = 0;
  std::counting_semaphore<> arrived{0};
};

// The caller owns the result and has to end it with avformat_close_input.
AVFormatContext* OpenDirectly(const std::string& path) {
  AVFormatContext* input = nullptr;
  Require(avformat_open_input(&input, path.c_str(), nullptr, nullptr) >= 0 &&
              avformat_find_stream_info(input, nullptr) >= 0,
          path);
  return input;
}

// Decodes every frame of every stream, on as many threads as the player's decoder has. The frames are not even looked
// at. With `isPaced` each video frame waits for its time, as in any player.
void DecodeDirectly(const std::string& path, bool isPaced) {
  AVFormatContext* input = OpenDirectly(path);
  std::vector<AVCodecContext*> decoders;
  // The decoders stand in the order of the streams, so that a packet's stream_index finds its own.
  for (const AVStream* stream : std::span(input->streams, input->nb_streams)) {
    AVCodecContext* decoder =
        decoders.emplace_back(avcodec_alloc_context3(avcodec_find_decoder(stream->codecpar->codec_id)));
    avcodec_parameters_to_context(decoder, stream->codecpar);
    decoder->thread_count = 0;
    Require(avcodec_open2(decoder, nullptr, nullptr) >= 0, "decoder");
  }
  AVPacket* packet = av_packet_alloc();
  AVFrame* frame = av_frame_alloc();
  // Each video frame moves this on by 33,333 us, one frame at 30 a second, so 600 frames take 20
  // seconds and a late one does not delay the rest. Audio frames have no width and do not wait.
  auto due = std::chrono::steady_clock::now();
  const auto decode = [&](AVCodecContext* decoder, const AVPacket* next) {
    avcodec_send_packet(decoder, next);
    // Taking out all frames that are ready leaves room for the next packet. A negative result ends
    // the loop, as when the decoder wants more input or has nothing left.
    while (avcodec_receive_frame(decoder, frame) >= 0)
      if (isPaced && frame->width) std::this_thread::sleep_until(due += 33333us);
  };
  for (; av_read_frame(input, packet) >= 0; av_packet_unref(packet))
    decode(decoders[size_t(packet->stream_index)], packet);
  for (AVCodecContext*& decoder : decoders) {
    // A null packet asks for the frames that the decoder still holds back, for reordering or in
    // its threads.
    decode(decoder, nullptr);
    avcodec_free_context(&decoder);
  }
  av_frame_free(&frame);
  av_packet_free(&packet);
  avformat_close_input(&input);
}

double CpuMilliseconds(const std::function<void()>& work) {
  // This clock counts the whole process, so the player's own threads are included and sleeping
  // costs next to nothing.
  const std::clock_t start = std::clock();
  work();
  return 1000.0 * double(std::clock() - start) / CLOCKS_PER_SEC;
}

void Compare(const char* name, double target, const std::function<void()>& orva, const std::function<void()>& direct) {
  std::vector<double> own, rival;
  // The two take turns, so a machine that slows down midway burdens both.
  for (int round = 0; round < Rounds; ++round) {
    own.push_back(CpuMilliseconds(orva));
    rival.push_back(CpuMilliseconds(direct));
  }
  std::ranges::sort(own);
  std::ranges::sort(rival);
  std::printf("%-34s %9.1f %9.1f %7.2f %7.2f\n", name, own[Rounds / 2], rival[Rounds / 2],
              own[Rounds / 2] / rival[Rounds / 2], target);
}

void ComparePlayback(const char* name, const std::string& path, bool isPaced) {
  const auto play = [&] {
    // Opening and closing the file are part of the timed work, as they are in DecodeDirectly.
    Player player(path);
    player.Play(isPaced ? 1 : 1000, player.videoPackets);
  };
  Compare(name, 1.1, play, [&] { DecodeDirectly(path, isPaced); });
}

void Run() {
  const test::TemporaryDirectory directory;
  const std::string h264 =
      MakeClip(directory.File("h264.mp4"), "1920x1080", "-c:v libx264 -preset veryfast -b:v 8M", ClipSeconds);
  const std::string h265 =
      MakeClip(directory.File("h265.ts"), "1920x1080",
               "-c:v libx265 -preset ultrafast -x265-params log-level=none -b:v 5M -c:a aac", ClipSeconds);
  const std::string hour = directory.File("hour.mp4");
  // One pass and 359 repeats of 10 seconds make 3,600 seconds, or 108,000 frames. Copying the
  // packets spares encoding them all.
  Ffmpeg("-stream_loop 359 -i " +
         MakeClip(directory.File("short.mp4"), "320x180", "-c:v libx264 -preset veryfast -b:v 50k -b:a 16k", 10) +
         " -c copy " + hour);

  std::printf("CPU milliseconds of all threads, median of %d\n%-34s %9s %9s %7s %7s\n", Rounds, "", "Orva", "direct",
              "ratio", "target");
  ComparePlayback("1080p H.264 in MP4, full speed", h264, /*isPaced=*/false);
  ComparePlayback("1080p H.264 in MP4, real time", h264, /*isPaced=*/true);
  ComparePlayback("1080p H.265 in TS, full speed", h265, /*isPaced=*/false);
  Compare(
      "opening a one-hour MP4", 1.5, [&] { Player player(hour); },
      [&] {
        AVFormatContext* input = OpenDirectly(hour);
        avformat_close_input(&input);
      });

  Player player(hour);
  player.Play(1000, 1000);
  ORVA_PAUSE_FILE(player.handle);
  const size_t early = test::HeapBytes();
  // 20,000 frames are about 11 minutes of the hour, so the file does not run out before the wait
  // is over.
  player.Play(1000, 20000);
  std::printf("heap after 1,000 and 20,000 frames of it: %zu kB, %zu kB\n", early >> 10, test::HeapBytes() >> 10);
  ORVA_PAUSE_FILE(player.handle);
  // Work under way at the pause gets time to finish, so that it does not count below.
  std::this_thread::sleep_for(200ms);
  // This thread sleeps through the two seconds, so the time printed is in effect what the other
  // threads use.
  std::printf("paused for two seconds: %.2f ms\n", CpuMilliseconds([] { std::this_thread::sleep_for(2s); }));
}

} // namespace
} // namespace orva::bench

int main() { orva::bench::Run(); }
