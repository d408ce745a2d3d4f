// This tests a busy day in fast motion. Twelve sources lose their signal and start over, the clock is set by an hour
// and back, viewers come and go, and the disk is full for an hour. At its end every file is there and intact except for
// what the full disk has cost, every text disappeared when it should, and the process holds no more memory than before.
#include "include/orva/broadcast_server.h"
#include "include/orva/device_recording.h"
#include "include/orva/overlay.h"
#include "tests/recording/host.h"
#include "tests/support/file_size_limit.h"
#include "tests/support/process.h"
#include "tests/support/shifted_clock.h"
#include "tests/support/tcp_peer.h"

#include <barrier>
#include <map>
#include <thread>

namespace orva::test {
namespace {

// Runs seven recorders, three broadcast servers and two simulated cards at once, with one frame
// for each simulated second but no waiting between them. `LiveThrough` starts the threads and
// meets the recorders at a barrier three times an hour, which ties the clock changes and the full
// disk to positions in their streams. Servers and cards run free of the barrier. Afterwards
// `CheckFiles` reads back what each recorder reported as finished, and the test compares the
// resources held with those after a first, shorter run.
constexpr int Hour = 3600; // a source has one frame a second
// These seconds are meeting points, not exact switching times. The limit is set somewhere before
// second 600 and lifted somewhere before second 2400 of that hour.
constexpr int HourOfFullDisk = 5, FullFrom = 600, FullUntil = 2400;
constexpr int TextStart = 1800, TextSeconds = 60;
constexpr uint32_t Width = 64, Height = 32, Magenta = 0xFFFF00FF;
constexpr const char* Files[] = {"0.mp4", "1.ts", "2.mov", "3.avi", "4.flv", "5.mp4", "6.ts"};
constexpr uint32_t Recorders = std::size(Files), Servers = 3, Cards = 2;

// Odd sources count from 0.0 whenever their signal returns. Even ones have the time of day, which an operator sets
// ahead by an hour and back.
double StampOf(uint32_t source, int second) {
  const int hour = second / Hour, inHour = second % Hour;
  // Seconds 0 to 1199 of an hour give 0 to 1199, second 1200 gives 0 again and second 3599 gives
  // 2399, so the stamps fall back twice an hour.
  if (source % 2) return inHour < 1200 ? inHour : inHour - 1200;
  // Hour 2 is stamped like hour 3. When the clock is set back at the start of hour 3, the same
  // 3600 stamps come a second time.
  return 1.8e9 + second + (hour % 4 == 2 ? Hour : 0);
}

class BusyDay : public testing::Test {
 protected:
  // Everything that happens in so many hours, on a thread for each source.
  void LiveThrough(int hours, bool hasFullDisk);
  void Record(uint32_t source, int hours, std::barrier<>& nextStep);
  void Serve(uint32_t number, int hours);
  void Capture(uint32_t index, const std::atomic<bool>& isOver);
  void CheckFiles(uint32_t source, int hours, bool hadFullDisk);

  // The initializers measure when the object is created, so declaring one takes the snapshot.
  struct Held {
    size_t threads = ThreadCount(), files = OpenFileCount(), heap = HeapBytes();
  };

  const TemporaryDirectory directory;
  std::array<Collected<std::string>, Recorders> finished;
  const std::array<uint16_t, Servers> ports = {FreePort(), FreePort(), FreePort()};
  std::atomic<int> viewers = 0;
};

// Feeds the whole stream of one recorder. The limit of an hour on each file gives a row of files,
// whose names the callback collects for `CheckFiles`.
void BusyDay::Record(uint32_t source, int hours, std::barrier<>& nextStep) {
  constexpr uint32_t White = 0xFFFFFFFF, Opaque = 255;
  Recorder recorder(source, {.width = Width, .height = Height, .frameRate = 1, .gop = 60});
  recorder.On(ORVA_REGISTER_SHARE_RECORD_DONE_CALLBACK, [&](const char* name) { finished[source].Add(name); });
  ASSERT_EQ(recorder.Start(directory.File(Files[source]), Direct | ORVA_RECORD_VIDEO_ONLY, Hour), 0u);
  for (int second = 0; second < hours * Hour; ++second) {
    const int inHour = second % Hour;
    // These three stops must match the three waits in the loop of `LiveThrough`. With one more or
    // one fewer on either side, the threads would wait for each other forever.
    if (inHour == 0 || inHour == FullFrom || inHour == FullUntil) nextStep.arrive_and_wait();
    if (inHour == TextStart) {
      EXPECT_EQ(ORVA_SET_OSD_SHARE_RECORD_TEXT(source, 0, 0, 16, 20, 16, "!", "Sans", 0, 8, White, Magenta, Opaque, 0,
                                               0, ORVA_OSD_STAGE_EARLY, TextSeconds),
                0u);
    }
    // The number in a picture wraps at 65536, which a day of 86,400 frames exceeds. `CheckFiles`
    // undoes this.
    recorder.FeedFrame(second % 65536, StampOf(source, second));
  }
  ORVA_STOP_SHARE_RECORD(source, 0, LongWait);
}

void BusyDay::Serve(uint32_t number, int hours) {
  constexpr uint32_t Flags = ORVA_BROADCAST_FLAG_NETWORK | ORVA_BROADCAST_FLAG_ENCODE |
                             ORVA_BROADCAST_FLAG_ON_FEEDING_THREAD | ORVA_BROADCAST_FLAG_VIDEO_ONLY;
  const uint16_t port = ports[number];
  void* server = nullptr;
  ASSERT_EQ(
      ORVA_CREATE_BROADCAST_TS_OVER_HTTP_SERVER(number, &server, port, "127.0.0.1", 0, "", "", 0, 0, 0, ORVA_TS_PMT_PID,
                                                0, ORVA_TS_VIDEO_PID, ORVA_TS_AUDIO_PID, 0, 0, 0),
      0u);
  ASSERT_EQ(ORVA_SET_VIDEO_BROADCAST_SERVER_PROPERTY(server, 0, ORVA_ENCODER_SOFTWARE, ORVA_VIDEO_H264, ORVA_COLOR_YV12,
                                                     Width, Height, 1, ORVA_KEEP, ORVA_KEEP, ORVA_KEEP, 60, 0, 0, 0, 0,
                                                     0, Flags),
            0u);
  ASSERT_EQ(ORVA_START_BROADCAST_SERVER(server, nullptr), 0u);
  // Viewers connect one after another, and only those that got the full 2000 bytes are counted.
  std::jthread visits([&](const std::stop_token& stop) {
    while (!stop.stop_requested()) {
      TcpPeer viewer(port);
      viewer.Send("GET / HTTP/1.1\r\n\r\n");
      viewers += viewer.Read(2000).size() == 2000;
    }
  });
  const std::vector<uint8_t> frame = NumberedFrame(ORVA_COLOR_YV12, Width, Height, number);
  const auto feed = [&](int second) {
    return ORVA_SET_VIDEO_BROADCAST_SERVER_UNCOMPRESSION_BUFFER(server, 0, ORVA_COLOR_YV12, Width, Height, frame.data(),
                                                                LengthOf(frame), StampOf(number, second));
  };
  for (int second = 0; second < hours * Hour; ++second) EXPECT_EQ(feed(second), 0u);
  visits.request_stop();
  // The last viewer may still be inside `Read`, which more frames must satisfy, so feeding
  // continues until its thread has been joined.
  std::jthread lastFrames([&](const std::stop_token& stop) { // for the viewer that still waits
    for (int second = hours * Hour; !stop.stop_requested(); ++second) feed(second);
  });
  visits.join();
  // Assigning an empty thread stops and joins the old one. This has to come before the server is
  // destroyed, as that thread still feeds it.
  lastFrames = {};
  EXPECT_EQ(ORVA_DESTROY_BROADCAST_SERVER(server), 0u);
}

void BusyDay::Capture(uint32_t index, const std::atomic<bool>& isOver) {
  const std::string path = directory.File("card" + std::to_string(index) + ".mp4");
  void* card = nullptr;
  ASSERT_EQ(ORVA_CREATE("GU3925 PCI", index, 0, &card, 0, 0), 0u);
  ASSERT_EQ(ORVA_RUN(card), 0u);
  const auto start = [&] {
    return ORVA_START_RECORD(card, 0, path.c_str(), ORVA_CHANNEL_DEFAULT | ORVA_CHANNEL_KEEP, 0, 0, 0, 0, nullptr);
  };
  // The card may not be ready to record at once, so the start is repeated until it succeeds.
  ASSERT_TRUE(WaitUntil([&] { return start() == 0; }));
  // The condition lets the loop end only after "signal on" was sent, so the recording is never
  // stopped while the signal is off.
  for (bool isOn = false; !isOver || isOn; isOn = !isOn) {
    const std::string command = isOn ? "signal on" : "signal off";
    std::this_thread::sleep_for(std::chrono::milliseconds(300));
    EXPECT_EQ(ORVA_SET_DEVICE_CUSTOM_PROPERTY_EX(card, 60000, command.c_str(), uint32_t(command.size())), 0u);
  }
  EXPECT_EQ(ORVA_STOP_RECORD(card, 0, 0, LongWait), 0u);
  EXPECT_EQ(ORVA_DESTROY(card), 0u);
  const MediaFile file = ReadMediaFile(path);
  EXPECT_TRUE(Plays(file, 1, 1)) << path;
}

void BusyDay::LiveThrough(int hours, bool hasFullDisk) {
  // Both runs use the same lists, and names from the first must not be checked as part of the
  // second.
  for (auto& names : finished) names.Clear();
  // One place for each recorder and one for this thread.
  std::barrier nextStep(Recorders + 1);
  std::atomic<bool> isOver = false;
  std::vector<std::jthread> cards, sources;
  for (uint32_t index = 0; index < Cards; ++index) cards.emplace_back([&, index] { Capture(index, isOver); });
  for (uint32_t index = 0; index < Servers; ++index) sources.emplace_back([&, index] { Serve(index, hours); });
  for (uint32_t index = 0; index < Recorders; ++index)
    sources.emplace_back([&, index] { Record(index, hours, nextStep); });
  std::optional<FileSizeLimit> fullDisk;
  for (int hour = 0; hour < hours; ++hour) {
    // The hours are the same as in `StampOf`, so the system's clock and the stamps of the even
    // sources shift in the same ones.
    ShiftWallClock(hour % 4 == 2 ? Hour : 0);
    nextStep.arrive_and_wait();
    if (hasFullDisk && hour == HourOfFullDisk) fullDisk.emplace(4096);
    nextStep.arrive_and_wait();
    fullDisk.reset();
    nextStep.arrive_and_wait();
  }
  // Clearing joins the threads. The cards run until `isOver` is set, so it must be set before they
  // are joined, and setting it only after the sources are done keeps them busy throughout.
  sources.clear();
  isOver = true;
  cards.clear();
}

// The disk may cost frames only in the hour in which it is full.
void BusyDay::CheckFiles(uint32_t source, int hours, bool hadFullDisk) {
  std::map<int, std::pair<int, int>> hoursSeen; // how many frames, and how many with the text
  int next = 0;
  for (const std::string& name : finished[source].All()) {
    const MediaFile file = ReadMediaFile(name, [&](size_t, const DecodedFrame& frame, const RgbFrame& image) {
      // `next` keeps counting past 65536 while the number in the picture starts over. If 70000 is
      // expected and the picture says 4470, then 4470 - 70000 + 65536 = 6 frames are missing, and
      // the frame is number 70006, in hour 19.
      const int gap = (frame.number - next + 65536) % 65536, hour = (next + gap) / Hour;
      // The hour is that of the first frame after the gap, so the recording must have resumed
      // before hour 5 is over.
      if (!hadFullDisk || hour != HourOfFullDisk) {
        ASSERT_EQ(gap, 0) << name << " lacks frames before " << next + gap;
      }
      next += gap + 1;
      ++hoursSeen[hour].first;
      // This pixel lies within the magenta background of the text that `Record` sets.
      hoursSeen[hour].second += IsNear(image.At(3, 28), {255, 0, 255}, 60);
    });
    EXPECT_TRUE(Plays(file, 1, 0)) << name;
  }
  for (int hour = 0; hour < hours; ++hour) {
    if (hadFullDisk && hour == HourOfFullDisk) continue;
    EXPECT_EQ(hoursSeen[hour].first, Hour) << Files[source] << ", hour " << hour;
    // With one frame a second, the 60 seconds of the text should show in 60 frames, give or take
    // one.
    EXPECT_NEAR(hoursSeen[hour].second, TextSeconds, 1) << Files[source] << ", hour " << hour;
  }
}

TEST_F(BusyDay, LeavesWholeFilesAndNothingElse) {
  constexpr int Hours = 24;
  setenv("ORVA_SIMULATED_DEVICES", "GU3925 PCI=format 160x120 30", 1);
  // The hour without a full disk brings in whatever the process sets up once and keeps, so that it
  // counts as held before and not as a leak.
  LiveThrough(1, false);
  const Held before;
  LiveThrough(Hours, true);
  EXPECT_TRUE(WaitUntil([&] { return ThreadCount() <= before.threads && OpenFileCount() <= before.files; }))
      << ThreadCount() << " of " << before.threads << " threads, " << OpenFileCount() << " of " << before.files
      << " descriptors";
  EXPECT_LT(HeapBytes(), before.heap + (4 << 20));
  EXPECT_GT(viewers, 10);
  // The files of each recorder are checked on a thread of their own, and the test ends only when
  // the destructor has joined them all.
  std::vector<std::jthread> checks;
  for (uint32_t source = 0; source < Recorders; ++source)
    checks.emplace_back([&, source] { CheckFiles(source, Hours, true); });
}

} // namespace
} // namespace orva::test
