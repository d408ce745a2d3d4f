// This host for the tests of recorders feeds numbered video and audio in step with them, and plays the file.
#pragma once

#include "include/orva/recording.h"
#include "tests/support/playing.h"
#include "tests/support/temporary_directory.h"
#include "tests/support/wait.h"

#include <atomic>
#include <cmath>
#include <deque>
#include <gtest/gtest.h>
#include <mutex>

namespace orva::test {

inline constexpr uint32_t Threaded = ORVA_RECORD_FILE | ORVA_RECORD_ENCODE;
// Tests rely on this for callbacks that have run by the time the feeding call returns.
inline constexpr uint32_t Direct = Threaded | ORVA_RECORD_ON_FEEDING_THREAD;
inline constexpr uint32_t DirectPreview = ORVA_RECORD_DISPLAY | ORVA_RECORD_ON_FEEDING_THREAD;
inline constexpr uint32_t SampleRate = 48000, LongWait = 60000;

// Defaults suit designated initializers, so a test names only what differs. With `gop` 15 and no
// B-frames, key frames are expected at 0, 15, 30 and so on.
struct Formats {
  uint32_t colorSpace = ORVA_COLOR_YV12;
  int width = 128, height = 64;
  double frameRate = 30;
  uint32_t video = ORVA_VIDEO_H264, gop = 15, bFrames = 0, complexity = 0, vendor = ORVA_ENCODER_SOFTWARE;
  uintptr_t window = 0;
  uint32_t audio = ORVA_AUDIO_AAC, tracks = 1, channels = 2, bits = 16;
};

template <class Sample>
const uint8_t* BytesOf(const std::vector<Sample>& samples) {
  // Points into the vector without a copy, so it is valid only while the vector lives unchanged.
  return reinterpret_cast<const uint8_t*>(samples.data());
}
template <class Sample>
uint32_t LengthOf(const std::vector<Sample>& samples) {
  // Counts bytes, not elements: 100 samples of two bytes give 200.
  return uint32_t(samples.size() * sizeof(Sample));
}

// Drives the share recorder with one number. It can't be copied, because its destructor stops that
// recorder and the registered removers hold `this`.
class Recorder {
 public:
  explicit Recorder(uint32_t number = 7, const Formats& formats = {}) : number(number) { Set(formats); }
  Recorder(const Recorder&) = delete;
  ~Recorder() {
    // The waiting stop comes first, so that the last callbacks still find their handlers. Only
    // then are these taken away.
    ORVA_STOP_SHARE_RECORD(number, 0, LongWait);
    for (const auto& remove : registrations) remove();
  }

  // Replaces all formats: a field left out returns to its default, not to its former value.
  // `second.Set({.video = ORVA_VIDEO_H265})` therefore also sets the width back from 192 to 128.
  void Set(const Formats& given) {
    const Formats& f = formats = given;
    constexpr uint32_t ConstantQuality = 0, MainProfile = 1;
    EXPECT_EQ(ORVA_SET_VIDEO_SHARE_RECORD_PROPERTY_EX(number, 0, f.vendor, f.video, f.colorSpace, f.width, f.height,
                                                      f.frameRate, MainProfile, 41, 0, f.complexity, ConstantQuality,
                                                      8000, 2000000, f.gop, f.bFrames, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0,
                                                      0, 0, 0, f.window, 1, 0),
              0u);
    EXPECT_EQ(
        ORVA_SET_AUDIO_MX_SHARE_RECORD_PROPERTY_EX(number, f.tracks, 0, f.audio, f.channels, f.bits, SampleRate, 0),
        0u);
  }

  // `handler` takes the callback's arguments between the record number and the user pointer.
  template <class Result, class... Arguments, class Handler>
  void On(uint32_t (*registration)(uint32_t, Result (*)(uint32_t, Arguments...), void*), Handler handler) {
    // A deque keeps references to its elements valid when it grows at the end, so the address of a
    // line can serve as user pointer. No lock guards it, so registrations must not run at the same
    // time.
    static auto& lines = *new std::deque<Line>; // never freed: a late call still looks at its line
    Line& line = lines.emplace_back();
    // Shared ownership, because `std::function` needs a copyable closure and a handler need not be
    // copyable. The line itself holds just a plain pointer.
    const auto kept = std::make_shared<Handler>(std::move(handler));
    // Set before the registration, since a callback may come as soon as that is made.
    line.handler = kept.get();
    registration(number, Forward<Handler, Result, Arguments...>, &line);
    // The order matters: unregister, clear the handler for late calls, then wait for those under
    // way. The closure keeps the handler alive until all this is done.
    registrations.push_back([this, registration, kept, &line] {
      registration(number, nullptr, nullptr);
      line.handler = nullptr;
      EXPECT_TRUE(WaitUntil([&] { return line.calls == 0; }));
    });
  }

  uint32_t Start(const std::string& path, uint32_t flags = Direct, double segmentSeconds = 0, uint32_t kilobytes = 0) {
    return ORVA_START_SHARE_RECORD(number, path.c_str(), flags, 0, 0, segmentSeconds, kilobytes, nullptr);
  }
  void Stop() { EXPECT_EQ(ORVA_STOP_SHARE_RECORD(number, 0, LongWait), 0u); }
  bool IsStarted() const {
    // Neither of the two proper answers, and it reads as true should the call leave it unwritten.
    uint32_t isStarted = 2;
    ORVA_GET_SHARE_RECORD_STATUS(number, &isStarted);
    return isStarted;
  }

  // At 30 frames per second, frame 15 lies at 100 + 15 / 30 = 100.5.
  double TimeOf(int frameNumber) const { return firstTime + frameNumber / formats.frameRate; }
  uint32_t FeedFrame(int frameNumber) { return FeedFrame(frameNumber, TimeOf(frameNumber)); }
  uint32_t FeedFrame(int frameNumber, double time) {
    const auto frame = NumberedFrame(formats.colorSpace, formats.width, formats.height, frameNumber, true);
    return ORVA_SET_VIDEO_SHARE_RECORD_UNCOMPRESSION_BUFFER(number, formats.colorSpace, formats.width, formats.height,
                                                            frame.data(), LengthOf(frame), time);
  }
  // Feeds the audio that goes with a frame: silence before `toneFrame`, a tone from there on.
  uint32_t FeedAudio(int frameNumber) { return FeedAudio(frameNumber, TimeOf(frameNumber)); }
  uint32_t FeedAudio(int frameNumber, double time) {
    // 48000 / 30 gives 1600 samples per channel and frame. A rate that doesn't divide evenly is
    // rounded down.
    const size_t frames = size_t(SampleRate / formats.frameRate);
    // The block starts at the sample position `frameNumber * frames`, 32000 for frame 20, so the
    // tone runs on without a jump from block to block.
    const auto block =
        Tone(1000, SampleRate, formats.channels, frameNumber * frames, frames, frameNumber < toneFrame ? 0 : 0.5);
    return ORVA_SET_AUDIO_SHARE_RECORD_UNCOMPRESSION_BUFFER(number, BytesOf(block), LengthOf(block), time);
  }
  void Feed(int first, int count) {
    for (int frameNumber = first; frameNumber < first + count; ++frameNumber) {
      // A failed assertion leaves only this function; the calling test goes on.
      ASSERT_EQ(FeedFrame(frameNumber), 0u);
      ASSERT_EQ(FeedAudio(frameNumber), 0u);
    }
  }

  // Orders a series of snapshots, each of which takes as long as a large PNG. `reported` counts them.
  void OrderSlowSnapshots(int count, const TemporaryDirectory& directory, std::atomic<int>& reported) {
    // Counts after the sleep, so whoever doesn't wait for the report finds the number too low.
    // `reported` is held by reference and must outlive the calls.
    On(ORVA_REGISTER_SHARE_RECORD_SNAPSHOT_DONE_CALLBACK, [&reported](const char*) {
      std::this_thread::sleep_for(std::chrono::milliseconds(300));
      ++reported;
    });
    for (int index = 0; index < count; ++index) {
      const std::string name = directory.File(std::to_string(index) + ".bmp");
      // At most one snapshot is taken from a frame, so the caller must feed at least `count`
      // frames.
      EXPECT_EQ(ORVA_SNAPSHOT_SHARE_RECORD_BMP(number, name.c_str(), /*oneAFrame=*/1, 0), 0u);
    }
  }

  const uint32_t number;
  Formats formats;
  double firstTime = 100;
  int toneFrame = 20;

 private:
  // A line leads from a callback to its handler. A recording that was stopped without a wait may still report while its
  // test ends.
  struct Line {
    // Null once the handler has been removed; late calls then do nothing.
    std::atomic<void*> handler = nullptr;
    std::atomic<int> calls = 0; // calls that are under way
  };

  // A plain function that fits the registered signature. It finds its line through the user
  // pointer, which is the last argument.
  template <class Handler, class Result, class... Arguments>
  static Result Forward(uint32_t, Arguments... arguments) {
    const std::tuple all(arguments...);
    constexpr size_t Last = sizeof...(Arguments) - 1;
    Line& line = *static_cast<Line*>(std::get<Last>(all));
    // Counted before the handler is read. A call thus either sees null or is waited for by the
    // remover, and never uses a freed handler.
    ++line.calls;
    // Serves as a guard that counts the call down on every way out.
    const std::unique_ptr<Line, void (*)(Line*)> call(&line, [](Line* ended) { --ended->calls; });
    void* const target = line.handler;
    if (!target) return Result();
    // Passes on all but the user pointer. A video callback has five arguments after the number, so
    // `Last` is 4 and the handler gets those with index 0 to 3.
    return [&]<size_t... Index>(std::index_sequence<Index...>) {
      Handler& handler = *static_cast<Handler*>(target);
      // A handler that returns nothing may serve a callback that needs a result; it then gets a
      // default value.
      if constexpr (std::is_void_v<decltype(handler(std::get<Index>(all)...))>) {
        handler(std::get<Index>(all)...);
        return Result();
      } else
        return Result(handler(std::get<Index>(all)...));
    }
    (std::make_index_sequence<Last>());
  }

  std::vector<std::function<void()>> registrations;
};

// This keeps what callbacks on several threads have collected.
template <class Item>
class Collected {
 public:
  void Add(Item item) {
    const std::lock_guard guard(lock);
    items.push_back(std::move(item));
  }
  // Returns a copy, so the caller can go through it while other threads add more.
  std::vector<Item> All() const {
    const std::lock_guard guard(lock);
    return items;
  }
  // `All` takes the lock, so this must not be called with the lock held.
  size_t Count() const { return All().size(); }
  void Clear() {
    const std::lock_guard guard(lock);
    items.clear();
  }

 private:
  mutable std::mutex lock;
  std::vector<Item> items;
};

// Returns whether the frames follow each other at the frame rate.
inline testing::AssertionResult IsEvenlySpaced(const VideoTrack& track, double frameRate, double tolerance = 0.002) {
  // Measures from the first frame, not from the one before, so small errors can't add up unseen:
  // at 30 per second, frame 30 must lie at 1.0. An empty track passes.
  for (size_t i = 0; i < track.frames.size(); ++i) {
    const double time = track.frames[i].time - track.frames[0].time;
    if (std::abs(time - double(i) / frameRate) > tolerance)
      return testing::AssertionFailure() << "frame " << i << " comes at " << time;
  }
  return testing::AssertionSuccess();
}

} // namespace orva::test
