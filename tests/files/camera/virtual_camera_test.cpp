// This tests virtual cameras from outside: their rings are read as files, by the offsets that readers rely on. Tests
// run side by side, so each has its own camera number.
#include "include/orva/virtual_camera.h"
#include "include/orva/overlay.h"
#include "tests/recording/host.h"
#include "tests/support/file_size_limit.h"
#include "tests/support/paths.h"
#include "tests/support/sound_server.h"

#include <fcntl.h>
#include <sys/file.h>

#include <csignal>
#include <cstring>
#include <fstream>

namespace orva::test {
namespace {

// Starts cameras, feeds them frames and audio, and compares the slots that land in the files under
// /dev/shm with what went in. Camera owns a handle: Start sets both formats and starts, Feed sends
// a numbered frame, and Slot, Frame and At read a ring back. A ring has 8 slots for video or 16
// for audio, each a header of 84 bytes with the data behind it. A video frame lands in the slot of
// its number modulo 8, and a start begins again at slot 0.
constexpr int Width = 128, Height = 64, HeaderBytes = 84;
constexpr uint32_t Yuy2Bytes = Width * Height * 2;

// The paths come from the number alone, so a test can still read or remove a ring after the handle
// is gone.
class Camera {
 public:
  explicit Camera(uint32_t number) : number(number) { EXPECT_EQ(ORVA_CREATE_VIRTUAL_CAMERA(number, &handle), 0u); }
  // The status is ignored, as one test has the camera destroyed in a callback before this runs.
  ~Camera() { ORVA_DESTROY_VIRTUAL_CAMERA(handle); }

  // Sets the formats anew because a stop drops them. On a running camera this is a restart that
  // puts the new formats into effect.
  uint32_t Start(uint32_t colorSpace = ORVA_COLOR_YUY2, uint32_t height = Height) {
    EXPECT_EQ(ORVA_SET_VIDEO_VIRTUAL_CAMERA_PROPERTY(handle, colorSpace, Width, height, 29.97), 0u);
    EXPECT_EQ(ORVA_SET_AUDIO_VIRTUAL_CAMERA_PROPERTY(handle, 2, 16, 8000), 0u);
    return ORVA_START_VIRTUAL_CAMERA(handle);
  }
  // A status of 0 doesn't prove that the frame is in the ring: it is also the answer while a
  // reader's lock keeps the frame out.
  uint32_t Feed(int frameNumber, double time = 0) {
    const auto frame = NumberedFrame(ORVA_COLOR_YUY2, Width, Height, frameNumber);
    return ORVA_SET_VIDEO_VIRTUAL_CAMERA_UNCOMPRESSION_BUFFER(handle, ORVA_COLOR_YUY2, Width, Height, frame.data(),
                                                              LengthOf(frame), time);
  }

  std::string RingPath(char kind) const {
    return std::string("/dev/shm/Global\\ORVA.VCAM.") + kind + ".SHARE.MEMORY." + std::to_string(number);
  }
  std::string MutexPath() const { return "/dev/shm/ORVA.VCAM.V.MUTEX." + std::to_string(number); }
  std::vector<uint8_t> Slot(char kind, size_t index) const {
    std::ifstream file(RingPath(kind), std::ios::binary);
    const std::vector<uint8_t> ring(std::istreambuf_iterator<char>(file), {});
    // The slot size comes from the file, so this works for any format; for YUY2 of 128 x 64 it is
    // 131,744 / 8 = 16,468 bytes.
    const size_t bytes = ring.size() / (kind == 'V' ? 8 : 16);
    return {ring.begin() + index * bytes, ring.begin() + (index + 1) * bytes};
  }
  RgbFrame Frame(size_t index, uint32_t colorSpace = ORVA_COLOR_YUY2) const {
    const std::vector<uint8_t> slot = Slot('V', index);
    return ReadFrame(colorSpace, Width, Height, std::span(slot).subspan(HeaderBytes));
  }

  const uint32_t number;
  void* handle = nullptr;
};

template <class T = uint32_t>
T At(const std::vector<uint8_t>& slot, size_t offset) {
  // Copied rather than cast, as an offset into bytes needn't suit the alignment of T. For a 64-bit
  // time the default type reads the lower half, which is enough below about 429 seconds.
  T value;
  std::memcpy(&value, &slot.at(offset), sizeof value);
  return value;
}

TEST(VirtualCamera, SlotsHaveTheirHeadersAndGoRound) {
  Camera camera(41);
  EXPECT_EQ(camera.Feed(0), ORVA_STATUS_NOT_USABLE);
  ASSERT_EQ(camera.Start(), 0u);
  EXPECT_EQ(std::filesystem::file_size(camera.RingPath('V')), 8 * (84 + Yuy2Bytes));
  // 32,000 bytes are one second of audio: 8000 samples of 2 channels with 2 bytes each.
  EXPECT_EQ(std::filesystem::file_size(camera.RingPath('A')), 16 * (84 + 32000u));
  // The start already fills in the headers, even that of the last slot; only the mark at 80 waits
  // for data.
  EXPECT_EQ(At(camera.Slot('A', 15), 40), Yuy2Bytes);
  EXPECT_EQ(At(camera.Slot('V', 7), 80), 0u);
  ORVA_SET_VIDEO_VIRTUAL_CAMERA_PROPERTY(camera.handle, ORVA_COLOR_BGRA32, 4000, 4000, 1); // only for the next start

  const auto tone = Tone(440, 8000, 2, 0, 800);
  ASSERT_EQ(camera.Feed(0, 100), 0u);
  ASSERT_EQ(ORVA_SET_AUDIO_VIRTUAL_CAMERA_UNCOMPRESSION_BUFFER(camera.handle, BytesOf(tone), LengthOf(tone), 100.25),
            0u);
  // With the frame before them these are nine, so number 8 overwrites number 0 in slot 0.
  for (int i = 1; i <= 8; ++i) ASSERT_EQ(camera.Feed(i, 100 + i * 0.5), 0u);
  const std::vector<uint8_t> video = camera.Slot('V', 0), audio = camera.Slot('A', 0);
  // Times are in units of 100 ns from the first frame: frame 8 came at 104 and the first at 100,
  // so 32 has 40,000,000, and the audio of 100.25 has 2,500,000 at 64. 24 and 56 count frames and
  // audio blocks, 72 is the room for audio, 76 the bytes in use, and 80 marks a filled slot.
  const std::pair<size_t, uint32_t> words[] = {
      {0, ORVA_COLOR_YUY2}, {4, Width},      {8, Height},     {12, 16}, {24, 8},    {28, 0},
      {32, 40'000'000},     {40, Yuy2Bytes}, {44, 2},         {48, 16}, {52, 8000}, {56, 1},
      {64, 2'500'000},      {72, 32000},     {76, Yuy2Bytes}, {80, 1}};
  for (const auto& [offset, value] : words) EXPECT_EQ(At(video, offset), value) << offset;
  EXPECT_EQ(At<double>(video, 16), 29.97);
  EXPECT_EQ(std::vector(video.begin() + HeaderBytes, video.end()), NumberedFrame(ORVA_COLOR_YUY2, Width, Height, 8));
  // An audio slot has both counters too: one frame had come before this block, and the block
  // itself is number 0.
  EXPECT_EQ((std::vector{At(audio, 24), At(audio, 56), At(audio, 76)}), (std::vector{1u, 0u, LengthOf(tone)}));
  EXPECT_EQ(std::memcmp(&audio[HeaderBytes], tone.data(), LengthOf(tone)), 0);

  ASSERT_EQ(ORVA_STOP_VIRTUAL_CAMERA(camera.handle), 0u);
  EXPECT_FALSE(std::filesystem::exists(camera.RingPath('V')));
  EXPECT_FALSE(std::filesystem::exists(camera.MutexPath())) << "it would keep other users from this number";
  EXPECT_EQ(ORVA_START_VIRTUAL_CAMERA(camera.handle), 0u); // the formats are gone
  EXPECT_EQ(camera.Feed(0), ORVA_STATUS_NOT_USABLE);
}

TEST(VirtualCamera, FramesAreConvertedFittedAndOverlaidInACopy) {
  Camera camera(42);
  for (const uint32_t own : {ORVA_COLOR_YV12, ORVA_COLOR_NV12, ORVA_COLOR_UYVY, ORVA_COLOR_BGRA32}) {
    ASSERT_EQ(camera.Start(own), 0u);
    const auto large = NumberedFrame(ORVA_COLOR_I420, 256, 256, 77);
    const auto feed = [&](int width, uint32_t cropHeight, uint32_t mode) {
      return ORVA_SET_VIDEO_VIRTUAL_CAMERA_UNCOMPRESSION_BUFFER_EX(camera.handle, ORVA_COLOR_I420, width, 256,
                                                                   large.data(), LengthOf(large), 0, 0,
                                                                   cropHeight ? 256 : 0, cropHeight, mode, 0);
    };
    ASSERT_EQ(feed(256, 0, ORVA_SCALE_STRETCH), 0u);
    // Fitting the square into 128 x 64 leaves a picture in columns 32 to 95 with black at both
    // sides. The negative width mirrors it: column 38 lies 0.1 into the picture and shows the
    // color from 0.9 of the source.
    ASSERT_EQ(feed(-256, 0, ORVA_SCALE_FIT), 0u);
    EXPECT_EQ(feed(256, 258, ORVA_SCALE_STRETCH), ORVA_STATUS_INVALID_ARGUMENT);
    EXPECT_EQ(ReadNumber(camera.Frame(0, own)), 77) << own;
    EXPECT_TRUE(IsNear(camera.Frame(1, own).AtShare(0.1, 0.7), {0, 0, 0})) << own;
    EXPECT_TRUE(IsNear(camera.Frame(1, own).AtShare(0.3, 0.7), BarColors[2])) << own;
  }

  ASSERT_EQ(camera.Start(), 0u);
  // A space has no ink, so the white found at (20, 50) is the ground of the text's area, rows 40
  // to 63.
  ASSERT_EQ(ORVA_SET_OSD_VIRTUAL_CAMERA_TEXT(camera.handle, 0, 0, 40, 60, 24, " ", "Sans", 0, 10, 0xFFFFFFFF,
                                             0xFFFFFFFF, 255, 0, 0, 1, 0),
            0u);
  const TemporaryDirectory directory;
  const std::string snapshot = directory.File("next.png");
  ASSERT_EQ(ORVA_SNAPSHOT_VIRTUAL_CAMERA_JPG(camera.handle, snapshot.c_str(), 90, 0, 0), 0u);
  const auto destroy = [](void* handle, const char*, void*) { EXPECT_EQ(ORVA_DESTROY_VIRTUAL_CAMERA(handle), 0u); };
  ORVA_REGISTER_VIRTUAL_CAMERA_SNAPSHOT_DONE_CALLBACK(camera.handle, destroy, nullptr);
  const int keptOpen = open(camera.RingPath('V').c_str(), O_RDONLY);
  // The shared lock says that a reader uses the ring. The camera then leaves its files when it is
  // destroyed, so Frame(0) can still read them, and the test has to remove them itself.
  flock(keptOpen, LOCK_SH);
  const auto frame = NumberedFrame(ORVA_COLOR_YUY2, Width, Height, 5);
  ASSERT_EQ(ORVA_SET_VIDEO_VIRTUAL_CAMERA_UNCOMPRESSION_BUFFER(camera.handle, ORVA_COLOR_YUY2, Width, Height,
                                                               frame.data(), LengthOf(frame), 0),
            0u);
  EXPECT_EQ(frame, NumberedFrame(ORVA_COLOR_YUY2, Width, Height, 5));
  EXPECT_TRUE(IsNear(camera.Frame(0).At(20, 50), {255, 255, 255}));
  // Once the callback has destroyed the camera the handle is refused, which ends the wait. The
  // frames fed meanwhile show 0, so the 5 in the snapshot proves that it took the frame that was
  // next. Slot 0 must be read before this, as eight more frames would overwrite it.
  EXPECT_TRUE(WaitUntil([&] { return camera.Feed(0) == ORVA_STATUS_INVALID_ARGUMENT; }));
  EXPECT_EQ(ReadMediaFile(snapshot).video.at(0).Numbers(), std::vector{5});
  std::filesystem::remove(camera.RingPath('V'));
  std::filesystem::remove(camera.MutexPath());
  close(keptOpen);
}

TEST(VirtualCamera, OverlaysKeepTheirColorsInEitherOrderOfRgb) {
  Camera camera(47);
  const auto red = PaintFrame(ORVA_COLOR_YUY2, 16, 16, [](int, int) { return BarColors[0]; });
  // The overlay is set once, before any start, and has to stay through all three. Exchanged bytes
  // would turn its red to blue.
  ASSERT_EQ(ORVA_SET_OSD_VIRTUAL_CAMERA_BUFFER(camera.handle, 0, 100, 40, 16, 16, ORVA_COLOR_YUY2, red.data(), 16, 16,
                                               0, 255, 0xFFFFFFFF, 0, 0, 0, 0, nullptr, 0, 0),
            0u);
  for (const uint32_t own : {ORVA_COLOR_RGB24, ORVA_COLOR_BGR24, ORVA_COLOR_RGBA32}) {
    ASSERT_EQ(camera.Start(own) | camera.Feed(0), 0u);
    EXPECT_TRUE(IsNear(camera.Frame(0, own).At(108, 48), BarColors[0])) << own;
    // Row 30 is above the overlay, which covers rows 40 to 55, so this is the color of the frame
    // itself.
    EXPECT_TRUE(IsNear(camera.Frame(0, own).At(108, 30), BarColors[2])) << own;
  }
}

TEST(VirtualCamera, OneFrameServesAllSnapshotsAndKeepsItsTimeWhenAudioOvertakesIt) {
  Camera camera(46);
  ASSERT_EQ(camera.Start(), 0u);
  const TemporaryDirectory directory;
  ASSERT_EQ(ORVA_SNAPSHOT_VIRTUAL_CAMERA_BMP(camera.handle, directory.File("earlier.bmp").c_str(), 1, 0), 0u);
  ASSERT_EQ(camera.Start(), 0u); // drops the request
  for (const char* name : {"a.bmp", "b.bmp"})
    ASSERT_EQ(ORVA_SNAPSHOT_VIRTUAL_CAMERA_BMP(camera.handle, directory.File(name).c_str(), 1, UINT32_MAX), 0u);
  std::atomic<int> reports = 0;
  // It captures nothing, so it converts to a plain function pointer; the counter comes through the
  // pointer given at registration.
  const auto feedAudio = [](void* handle, const char*, void* count) {
    const uint8_t silence[4] = {};
    EXPECT_EQ(ORVA_SET_AUDIO_VIRTUAL_CAMERA_UNCOMPRESSION_BUFFER(handle, silence, sizeof silence, 10.5), 0u);
    ++*static_cast<std::atomic<int>*>(count);
  };
  ORVA_REGISTER_VIRTUAL_CAMERA_SNAPSHOT_DONE_CALLBACK(camera.handle, feedAudio, &reports);
  ASSERT_EQ(camera.Feed(3, 10), 0u);
  ASSERT_TRUE(WaitUntil([&] { return reports == 2; }));
  EXPECT_EQ(directory.Names(), (std::vector<std::string>{"a.bmp", "b.bmp"}));
  // The frame's time of 10 is the origin even if audio from the callback gets into its ring first:
  // the frame has 0 and the audio 0.5 s.
  EXPECT_EQ(At<int64_t>(camera.Slot('V', 0), 32), 0);
  EXPECT_EQ(At<int64_t>(camera.Slot('A', 0), 64), 5'000'000);
}

TEST(VirtualCamera, AudioIsConvertedMixedAndNeverCut) {
  Camera camera(43);
  ASSERT_EQ(camera.Start(), 0u);
  const std::vector<int16_t> mono(40'000, 1000), loud(2000, 30'000), longer(4800, 10'000);
  // 40,000 mono samples at 16,000 are 2.5 s, or 80,000 bytes in the camera's format. A slot holds
  // 32,000, so they take slots 0 to 2, the last one with 16,000 bytes and stamped 2 s after the
  // first.
  ASSERT_EQ(ORVA_SET_AUDIO_VIRTUAL_CAMERA_UNCOMPRESSION_BUFFER_EX(camera.handle, 1, 16, 16000, BytesOf(mono),
                                                                  LengthOf(mono), 5),
            0u);
  EXPECT_EQ(At(camera.Slot('A', 1), 76), 32000u);
  EXPECT_EQ(At(camera.Slot('A', 2), 76), 16000u);
  EXPECT_EQ(At(camera.Slot('A', 2), 64), 20'000'000u);
  // 402 bytes are 201 samples, so this is the second channel of a pair: mono sound goes to both.
  EXPECT_NEAR(At<int16_t>(camera.Slot('A', 2), HeaderBytes + 402), 1000, 1);

  const auto queue = [&](uint32_t input, const std::vector<int16_t>& pcm) {
    return ORVA_SET_AUDIO_MX_VIRTUAL_CAMERA_MIXING_UNCOMPRESSION_BUFFER(camera.handle, input, BytesOf(pcm),
                                                                        LengthOf(pcm));
  };
  ASSERT_EQ(queue(0, loud), 0u);
  ASSERT_EQ(queue(15, longer), 0u);
  EXPECT_EQ(queue(16, loud), ORVA_STATUS_INVALID_ARGUMENT);
  // Each call mixes as much as the shorter of the waiting inputs has. First come 4000 bytes of
  // both, where 30,000 + 10,000 is limited to 32,767, then the 5600 left of the 9600 in input 15,
  // then nothing, which succeeds but fills no slot.
  for (int i = 0; i < 3; ++i) ASSERT_EQ(ORVA_SET_AUDIO_MX_VIRTUAL_CAMERA_UNCOMPRESSION_BUFFER(camera.handle, 0, 0), 0u);
  EXPECT_EQ(At(camera.Slot('A', 3), 76), 4000u);
  EXPECT_EQ(At<int16_t>(camera.Slot('A', 3), HeaderBytes), 32767);
  EXPECT_EQ(At(camera.Slot('A', 4), 76), 5600u);
  EXPECT_EQ(At(camera.Slot('A', 5), 80), 0u);
}

TEST(VirtualCamera, AReaderInAnotherProcessGetsEveryFrame) {
  Camera camera(44);
  ASSERT_EQ(camera.Start(), 0u);
  FILE* reader = popen(BuildPath("examples/virtual_camera_reader 44 20").c_str(), "r");
  std::vector<uint8_t> frame(Yuy2Bytes);
  for (int number = 0; number < 20; ++number) {
    // A frame that meets the reader's lock is dropped and takes no number, so it is fed again
    // until it is in. The number is compared because a slot may still have the frame of the last
    // round: 9 goes where 1 was.
    ASSERT_TRUE(WaitUntil([&] {
      return camera.Feed(number) == 0 && At(camera.Slot('V', number % 8), 24) == uint32_t(number) &&
             At(camera.Slot('V', number % 8), 80);
    }));
    // This blocks until the reader has passed the frame on, so the host can't overwrite one that
    // is unread.
    ASSERT_EQ(fread(frame.data(), frame.size(), 1, reader), 1u);
    EXPECT_EQ(frame, NumberedFrame(ORVA_COLOR_YUY2, Width, Height, number));
  }
  EXPECT_EQ(pclose(reader), 0);
}

TEST(VirtualCamera, AStalledReaderOrALackOfMemoryNeverStopsTheHost) {
  Camera camera(45);
  ASSERT_EQ(camera.Start(), 0u);
  // A flock belongs to the open file and not to the process, so these locks stand against the
  // camera's own although both are in one process.
  const int mutex = open(camera.MutexPath().c_str(), O_RDONLY), ring = open(camera.RingPath('V').c_str(), O_RDONLY);
  ASSERT_EQ(flock(mutex, LOCK_EX) | flock(ring, LOCK_SH), 0);
  for (int i = 0; i < 1000; ++i) ASSERT_EQ(camera.Feed(1), 0u); // there are too many to wait for each
  EXPECT_EQ(At(camera.Slot('V', 0), 80), 0u);
  close(mutex); // this is what happens when the reader dies
  ASSERT_EQ(camera.Feed(2), 0u);
  // The dropped frames have taken no slot, so this one is still the first.
  EXPECT_EQ(ReadNumber(camera.Frame(0)), 2);

  EXPECT_EQ(camera.Start(ORVA_COLOR_YUY2, 2 * Height), ORVA_STATUS_NO_MEMORY); // the reader holds the smaller ring
  close(ring);
  EXPECT_EQ(ORVA_START_VIRTUAL_CAMERA(camera.handle) | camera.Feed(3), 0u) << "it has kept its formats";
  {
    // A write beyond the limit raises this signal, which would end the process; when it is
    // ignored, the call just fails. The limit of 16,384 bytes is far below the 131,744 of the
    // video ring.
    std::signal(SIGXFSZ, SIG_IGN);
    const FileSizeLimit full(Yuy2Bytes);
    EXPECT_EQ(camera.Start(), ORVA_STATUS_NO_MEMORY);
  }
  EXPECT_FALSE(std::filesystem::exists(camera.RingPath('V')));
  EXPECT_EQ(camera.Start(ORVA_COLOR_YUY2, 2 * Height), 0u);
  EXPECT_EQ(ORVA_SET_VIDEO_VIRTUAL_CAMERA_PROPERTY(camera.handle, ORVA_COLOR_YV12, 3, 3, 30),
            ORVA_STATUS_INVALID_ARGUMENT);
  // The refused format counts for this start, which fails rather than running with the format
  // before it.
  EXPECT_EQ(ORVA_START_VIRTUAL_CAMERA(camera.handle), ORVA_STATUS_INVALID_ARGUMENT);
  EXPECT_EQ(camera.Feed(4), ORVA_STATUS_NOT_USABLE) << "no start that fails leaves the last run behind";
}

TEST(VirtualCamera, WhatAnotherUserHasLeftBehindIsNotInTheWay) {
  constexpr uid_t Somebody = 12345;
  Camera camera(49);
  const auto leave = [](const std::string& path) {
    std::ofstream(path) << "left";
    return chown(path.c_str(), Somebody, Somebody) == 0;
  };
  const std::string paths[] = {camera.RingPath('V'), camera.MutexPath()};
  const bool areLeft = std::ranges::all_of(paths, leave);
  if (areLeft) {
    EXPECT_EQ(camera.Start(), 0u);
    EXPECT_EQ(camera.Feed(1), 0u);
    // Where another user's file has the name, the camera adds its own user number and leaves that
    // file as it was.
    const std::string own = "." + std::to_string(geteuid());
    EXPECT_TRUE(std::filesystem::exists(paths[0] + own) && std::filesystem::exists(paths[1] + own));
    EXPECT_EQ(ReadFile(paths[0]).size(), 4u);
    // What he has put in the place of ours would show him our frames, and could end the process.
    ORVA_STOP_VIRTUAL_CAMERA(camera.handle);
    // The stop has removed our file, so this makes a new one that belongs to the other user. With
    // both names taken the start has to fail.
    EXPECT_TRUE(leave(paths[0] + own));
    EXPECT_EQ(camera.Start(), ORVA_STATUS_NO_MEMORY);
    EXPECT_EQ(ReadFile(paths[0] + own).size(), 4u);
    std::filesystem::remove(paths[0] + own);
  }
  for (const std::string& path : paths) std::filesystem::remove(path);
  // GTEST_SKIP returns at once, so it comes after the files are removed.
  if (!areLeft) GTEST_SKIP() << "only root can act for another user";
}

TEST(VirtualCamera, OthersRecordItsAudioFromAMicrophone) {
  // Declared before the camera so that it outlives it.
  const SoundServer server;
  const TemporaryDirectory directory;
  Camera camera(48);
  for (const char* const name : {"first.wav", "second.wav"}) {
    ASSERT_EQ(camera.Start(), 0u);
    // The thread is stopped and joined at the end of each pass, before the next Start. Through
    // played each block goes on where the last one ended, so the tone has no jump. A block of 160
    // samples lasts 20 ms, and sleeping until a due time keeps delays from adding up.
    const std::jthread feeding([&, played = uint64_t(0)](const std::stop_token& end) mutable {
      constexpr uint32_t Rate = 8000, Block = Rate / 50;
      for (auto due = std::chrono::steady_clock::now(); !end.stop_requested(); std::this_thread::sleep_until(due)) {
        const auto tone = Tone(500, Rate, 2, played, Block);
        EXPECT_EQ(ORVA_SET_AUDIO_VIRTUAL_CAMERA_UNCOMPRESSION_BUFFER(camera.handle, BytesOf(tone), LengthOf(tone), 0),
                  0u);
        played += Block;
        due += std::chrono::milliseconds(20);
      }
    });
    const std::string path = directory.File(name);
    ChildProcess recorder("pw-record --target 'Orva 48' " + path);
    ASSERT_TRUE(WaitUntil([&] { return std::filesystem::exists(path) && std::filesystem::file_size(path) > 600'000; }))
        << recorder.Output();
    recorder.Signal(SIGINT);
    recorder.Wait();
    const AudioTrack audio = ReadMediaFile(path).audio.at(0);
    const std::span<const int16_t> latest = std::span(audio.samples.at(1)).last(960); // short: the clocks differ
    EXPECT_NEAR(AmplitudeAt(latest, uint32_t(audio.sampleRate), 500), 0.5, 0.05);
  }
}

} // namespace
} // namespace orva::test
