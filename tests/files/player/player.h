// This host for the tests of the player opens a file and notes what the decoder callbacks bring.
#pragma once

#include "include/orva/player.h"
#include "tests/recording/host.h"
#include "tests/support/numbered_clip.h"

#include <fstream>

namespace orva::test {

// Three B frames in a row make the decoding order differ from the order of display. The space at
// the end lets a test append further options.
inline const std::string H264WithBFrames = "-c:v libx264 -preset veryfast -g 12 -bf 3 -c:a aac ";

struct PlayedFrame {
  int number;
  double time;
  uint32_t stream;
};

// The library gets the object's own address as the callbacks' user pointer, so a Player can be
// neither copied nor moved. The callbacks fill the counters and frames while the test's thread
// polls them in the Await methods.
class Player {
 public:
  static constexpr double Fast = 50;

  Player() = default;
  explicit Player(const std::string& path, double speed = Fast, uintptr_t window = 0) {
    EXPECT_EQ(Open(path, nullptr, window), 0u) << path;
    ORVA_SET_FILE_PLAYBACK_SPEED(handle, speed);
  }
  Player(const Player&) = delete;
  ~Player() { ORVA_DESTROY_FILE(handle); }
  operator void*() const { return handle; }

  uint32_t Open(const std::string& path, const char* key = nullptr, uintptr_t window = 0) {
    return Listen(ORVA_OPEN_FILE_EX(path.c_str(), &handle, ORVA_ENCODER_SOFTWARE, &videoFormat, &width, &height,
                                    &frameRate, &audioFormat, &channels, &bits, &sampleRate, &seconds, &videoPackets,
                                    &audioPackets, &metadataPackets, window, 1, 0, key, 0));
  }
  uint32_t OpenTimeShift(void* growing, const char* key = nullptr) {
    return Listen(ORVA_OPEN_TIMESHIFT_FILE_EX(growing, &handle, ORVA_ENCODER_SOFTWARE, &videoFormat, &width, &height,
                                              &frameRate, &audioFormat, &channels, &bits, &sampleRate, &seconds,
                                              &videoPackets, &audioPackets, &metadataPackets, 0, 1, 0, key, 0));
  }
  // Passes a failed open on unchanged and registers nothing then. It stands apart from Open so
  // that a test may fill the handle by another function, as the one for synchronized sets does.
  uint32_t Listen(uint32_t opened) {
    if (opened) return opened;
    ORVA_REGISTER_VIDEO_DECODER_FILE_CALLBACK_EX(handle, OnVideo, this);
    return ORVA_REGISTER_AUDIO_DECODER_FILE_CALLBACK_EX(handle, OnAudio, this);
  }

  double Position(uint32_t unit = ORVA_POSITION_SECONDS) const {
    double position = -1;
    EXPECT_EQ(ORVA_GET_FILE_POSITION_EX(handle, &position, unit), 0u);
    return position;
  }
  // Counts the frames of all streams since the opening, so after a seek a test waits for the old
  // count plus the new frames.
  [[nodiscard]] bool AwaitFrames(size_t count) const {
    return WaitUntil([&] { return frames.Count() >= count; });
  }
  [[nodiscard]] bool AwaitPosition(double time) const {
    return WaitUntil([&] { return Position() >= time; });
  }
  // Only at the very end does the position stay exactly at the duration.
  [[nodiscard]] bool AwaitEnd() const {
    return WaitUntil([&] {
      // The position alone isn't enough: if a frame or a block of audio still arrives within the
      // 50 ms, this sum changes and the wait goes on.
      const size_t before = frames.Count() + audioBytes;
      if (Position() != seconds) return false;
      std::this_thread::sleep_for(std::chrono::milliseconds(50));
      return Position() == seconds && frames.Count() + audioBytes == before;
    });
  }
  [[nodiscard]] bool PlayToEnd() const { return ORVA_PLAY_FILE(handle) == 0 && AwaitEnd(); }

  // Skips the first frames of this stream: once 90 frames have played, a seek to 70 and a second
  // run make Numbers(90) give 70 to 89.
  std::vector<int> Numbers(size_t from = 0, uint32_t stream = 0) const {
    std::vector<int> numbers;
    for (const PlayedFrame& frame : frames.All())
      if (frame.stream == stream) numbers.push_back(frame.number);
    numbers.erase(numbers.begin(), numbers.begin() + ptrdiff_t(std::min(from, numbers.size())));
    return numbers;
  }
  double AudioSeconds() const { return double(audioBytes) / (channels * bits / 8) / sampleRate; }

  void* handle = nullptr;
  uint32_t videoFormat = 0, width = 0, height = 0, audioFormat = 0, channels = 0, bits = 0, sampleRate = 0;
  uint32_t videoPackets = 0, audioPackets = 0, metadataPackets = 0;
  double frameRate = 0, seconds = 0;

  Collected<PlayedFrame> frames;
  std::atomic<size_t> audioBytes = 0; // counts the first file's audio
  std::atomic<double> toneStart = -1; // goes by the blocks' times
  std::atomic<int> endNotices = 0;
  std::atomic<uint32_t> audioResult = 0;
  std::function<void(int number, std::span<uint8_t> frame)> onFrame; // set it before playing

 private:
  static uint32_t OnVideo(void*, uint32_t stream, double time, uint8_t* buffer, uint32_t length, void* user) {
    Player& player = *static_cast<Player*>(user);
    // A null buffer holds no frame, so it is counted and kept out of frames.
    if (!buffer) return ++player.endNotices;
    // The files of a set are as high as the first one.
    const int width = int(length * 2 / 3 / player.height);
    // YV12 takes 3 bytes for 2 pixels, so 18432 bytes at a height of 96 give a width of 18432 * 2
    // / 3 / 96 = 128.
    const int number = ReadNumber(ReadFrame(ORVA_COLOR_YV12, width, int(player.height), {buffer, length}));
    if (player.onFrame) player.onFrame(number, {buffer, length});
    // Comes after onFrame, so once AwaitFrames sees this frame, its checks are done.
    player.frames.Add({number, time, stream});
    return 0;
  }

  static uint32_t OnAudio(void*, uint32_t stream, double time, uint8_t* buffer, uint32_t length, void* user) {
    Player& player = *static_cast<Player*>(user);
    if (!buffer) return ++player.endNotices;
    if (stream) return 0;
    const std::span samples(reinterpret_cast<const int16_t*>(buffer), length / 2);
    const auto loud = std::ranges::find_if(samples, [](int16_t sample) { return std::abs(sample) > 4000; });
    // The samples of the channels alternate: index 960 in a stereo block at 48000 Hz lies 960 / 2
    // / 48000 = 0.01 s behind the block's time. The first hit stays, since toneStart is then no
    // longer negative.
    if (player.toneStart < 0 && loud != samples.end())
      player.toneStart = time + double(loud - samples.begin()) / player.channels / player.sampleRate;
    player.audioBytes += length;
    return player.audioResult;
  }
};

// The first entry of this Linux file is rchar, which counts what read calls returned, even where
// the page cache supplied it.
inline size_t BytesRead() { // by this process so far
  std::ifstream counts("/proc/self/io");
  std::string name;
  size_t bytes = 0;
  counts >> name >> bytes;
  return bytes;
}

inline std::vector<int> Joined(std::initializer_list<std::vector<int>> parts) {
  std::vector<int> all;
  for (const std::vector<int>& part : parts) all.insert(all.end(), part.begin(), part.end());
  return all;
}

} // namespace orva::test
