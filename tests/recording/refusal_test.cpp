// This tests what the log has of refused starts, of stops, and of input that a successful call has dropped.
#include "include/orva/overlay.h"
#include "tests/recording/host.h"
#include "tests/support/library_log.h"
#include "tests/support/virtual_display.h"

#include <algorithm>
#include <future>
#include <thread>

namespace orva::test {
namespace {

// The window argument matters just to a start that asks for the preview: the same recorder with
// the same bad handle is refused first and then starts, so the refusal must leave no state behind
// that blocks a later start.
TEST(Refusal, AWindowThatDoesNotExist) {
  // The display and the window are held as locals because they must outlast both starts.
  const VirtualDisplay display(200, 100);
  const TestWindow window(0, 0, 128, 64);
  const TemporaryDirectory directory;
  const LibraryLog log;
  Recorder recorder(7, {.window = window.Handle() + 1000});
  EXPECT_EQ(recorder.Start(directory.File("a.mp4"), Direct | ORVA_RECORD_DISPLAY), ORVA_STATUS_INVALID_ARGUMENT);
  EXPECT_EQ(log.Count("CAVShareRecorder::StartRecord( Attached.Window ) FAIL!!"), 1u);
  // A refused start must not leave even an empty file behind, so the directory is checked before
  // the second start creates one.
  EXPECT_TRUE(directory.Names().empty());
  EXPECT_EQ(recorder.Start(directory.File("a.mp4")), 0u) << "without a preview the window is not needed";
}

TEST(Refusal, AGroupLogsNoMembers) {
  const LibraryLog log;
  void* group = nullptr;
  constexpr uintptr_t Share = ORVA_MEMBER_SHARE_RECORD;
  EXPECT_EQ(ORVA_CREATE_SYNCHRONIZED_RECORD(&group, 2, "a.mp4", Share, 0, "b.txt", Share, 1),
            ORVA_STATUS_INVALID_ARGUMENT);
  // The call names its first member a.mp4, so a count of zero shows that the refused group wrote
  // no line about it.
  EXPECT_EQ(log.Count("a.mp4"), 0u);
}

// One log spans all four cases, so each case looks for a text of its own, and a count of 1 also
// shows that the later cases add no such line.
TEST(LostInput, IsLoggedOnce) {
  const TemporaryDirectory directory;
  Recorder recorder;
  const LibraryLog log;
  recorder.Feed(0, 3);
  EXPECT_EQ(log.Count("not started"), 1u);

  // The recording takes packets that are already encoded, but Feed hands it raw input. Video and
  // sound are dropped separately, so each has its own line, once for all three frames.
  ASSERT_EQ(recorder.Start(directory.File("a.mp4"), ORVA_RECORD_FILE | ORVA_RECORD_ON_FEEDING_THREAD), 0u);
  recorder.Feed(0, 3);
  recorder.Stop();
  EXPECT_EQ(log.Count("ORVA_RECORD_ENCODE"), 1u);
  EXPECT_EQ(log.Count("PCM is not encoded"), 1u);

  // Here the recording expects video and gets just sound, and the line names the flag that would
  // have fitted.
  ASSERT_EQ(recorder.Start(directory.File("a.mp4")), 0u);
  recorder.FeedAudio(0);
  recorder.Stop();
  EXPECT_EQ(log.Count("ORVA_RECORD_AUDIO_ONLY"), 1u);

  ASSERT_EQ(recorder.Start(directory.File("a.mp4"), ORVA_RECORD_FILE), 0u);
  // The packet begins with a start code but is passed as no key frame. A file can't begin with it,
  // so it is dropped and the log says what was awaited.
  const uint8_t packet[100] = {0, 0, 0, 1};
  ORVA_SET_VIDEO_SHARE_RECORD_COMPRESSION_BUFFER(recorder.number, packet, sizeof packet, /*isKeyFrame=*/0, 0);
  recorder.Stop();
  EXPECT_EQ(log.Count("key frame"), 1u);
}

TEST(LostInput, TimesThatCannotBeMeantAreLoggedOnce) {
  struct Times {
    const char* name;
    double first, step;
    const char* reason;
    size_t lines = 1;
  };
  // Times are in seconds. A step of 1000 / 30.0 is about 33.3, so frame 39 comes at 1301 instead
  // of 2.3, as when a host passes milliseconds. A step of 0 gives every frame the time 1. The last
  // row is the control: it expects zero lines.
  constexpr Times mistakes[] = {{"milliseconds.mp4", 1, 1000 / 30.0, "thousand times"},
                                {"milliseconds.avi", 1, 1000 / 30.0, "thousand times"},
                                {"equal.mp4", 1, 0, "don't rise"},
                                {"right.mp4", 1, 1 / 30.0, "The times of the frames", 0}};
  const TemporaryDirectory directory;
  Recorder recorder;
  for (const auto& [name, first, step, reason, lines] : mistakes) {
    SCOPED_TRACE(name);
    // A log for each round keeps the lines of one mistake out of the count of the next.
    const LibraryLog log;
    ASSERT_EQ(recorder.Start(directory.File(name)), 0u);
    // Wrong times are no error for the caller: each call still returns 0, so the log is where the
    // mistake shows.
    for (int frame = 0; frame < 40; ++frame) EXPECT_EQ(recorder.FeedFrame(frame, first + frame * step), 0u);
    recorder.Stop();
    EXPECT_EQ(log.Count(reason), lines);
    // Nearly every one of the 40 frames may jump, so this bound keeps a lasting mistake from
    // flooding the log.
    EXPECT_LE(log.Count("jump by"), 10u);
  }
}

TEST(LostInput, PacketsThatNothingCanPlayAreReportedOnce) {
  const TemporaryDirectory directory;
  Recorder encoder, writer(8);
  enum Form { Whole, WithLengths, OfAnotherCodec };
  // The first element is written as std::pair because the type of the list is deduced from it; the
  // bare braces after it then convert to that type.
  for (const auto& [form, lines] : {std::pair(Whole, 0u), {WithLengths, 1u}, {OfAnotherCodec, 1u}}) {
    const LibraryLog log;
    std::vector<uint32_t> failures;
    // Both callbacks refer to locals of this round, so they are registered anew each time, and
    // both recorders must be stopped before the round ends.
    writer.On(ORVA_REGISTER_SHARE_RECORD_FAIL_CALLBACK,
              [&](const char*, uint32_t failure) { failures.push_back(failure); });
    // Only the encoder changes its codec. The writer keeps its own format, so in the last round it
    // gets H.265 packets that it doesn't expect.
    encoder.Set({.video = form == OfAnotherCodec ? ORVA_VIDEO_H265 : ORVA_VIDEO_H264});
    encoder.On(ORVA_REGISTER_VIDEO_SHARE_RECORD_CALLBACK, [&](double time, uint8_t* data, uint32_t length,
                                                              uint32_t isKeyFrame) {
      // The copy lets the bytes be changed without touching the encoder's buffer. At the end of
      // the stream the length is 0, the copy is empty and nothing is passed on.
      std::vector<uint8_t> packet(data, data + length);
      // As in MP4 files, the length of a unit stands in place of its start code.
      for (size_t i = 0; form == WithLengths && i + 4 < packet.size(); ++i)
        if (!packet[i] && !packet[i + 1] && packet[i + 2] == 1) packet[i + 2] = 9;
      if (length)
        ORVA_SET_VIDEO_SHARE_RECORD_COMPRESSION_BUFFER(writer.number, packet.data(), length, isKeyFrame, time);
    });
    // The writer starts first and stops last, because the encoder's callback feeds it until the
    // encoder has stopped.
    ASSERT_EQ(writer.Start(directory.File("a.mp4"), ORVA_RECORD_FILE), 0u);
    ASSERT_EQ(encoder.Start("", ORVA_RECORD_ENCODE | ORVA_RECORD_ON_FEEDING_THREAD), 0u);
    encoder.Feed(0, 20);
    encoder.Stop();
    writer.Stop();
    EXPECT_EQ(log.Count("can't be played"), lines) << form;
    // The host hears of the failure exactly as often as the log does: once for 20 bad packets, and
    // not at all for good ones.
    EXPECT_EQ(failures, std::vector<uint32_t>(lines, ORVA_RECORD_FAIL_VIDEO_ENCODER)) << form;
  }
}

TEST(FedPackets, ParameterSetsMayComeInPacketsOfTheirOwn) {
  constexpr uint8_t keySlice[] = {0, 0, 1, 0x65};
  const TemporaryDirectory directory;
  Recorder encoder, writer(8);
  const auto feed = [&](double time, const uint8_t* begin, const uint8_t* end, bool isKeyFrame) {
    ORVA_SET_VIDEO_SHARE_RECORD_COMPRESSION_BUFFER(writer.number, begin, uint32_t(end - begin), isKeyFrame, time);
  };
  encoder.On(ORVA_REGISTER_VIDEO_SHARE_RECORD_CALLBACK,
             [&](double time, uint8_t* data, uint32_t length, uint32_t isKeyFrame) {
               uint8_t* const end = data + length;
               // The search splits a key frame before its slice, so what precedes it, the
               // parameter sets, goes out as a packet of its own with the same time. If the start
               // code has four bytes, the match begins at the second, and the leading zero stays
               // with the parameter sets.
               uint8_t* const frame = isKeyFrame ? std::search(data, end, keySlice, std::end(keySlice)) : data;
               if (frame != data) feed(time, data, frame, /*isKeyFrame=*/false);
               if (length) feed(time, frame, end, isKeyFrame);
             });
  for (const char* name : {"a.mp4", "a.ts"}) {
    const std::string path = directory.File(name);
    ASSERT_EQ(writer.Start(path, ORVA_RECORD_FILE), 0u);
    ASSERT_EQ(encoder.Start("", ORVA_RECORD_ENCODE | ORVA_RECORD_ON_FEEDING_THREAD), 0u);
    encoder.Feed(0, 40);
    encoder.Stop();
    writer.Stop();
    // All 40 frames must be there: had the separate packet been dropped, the first key frame could
    // not be decoded.
    EXPECT_EQ(ReadMediaFile(path).video.at(0).Numbers(), Counting(0, 40)) << name;
  }
}

// They come once, and what follows them is left out: it is before the first key frame, or in a pause.
TEST(FedPackets, ParameterSetsCountFromTheFirstOn) {
  constexpr uint8_t keySlice[] = {0, 0, 1, 0x65};
  const TemporaryDirectory directory;
  Recorder encoder, writer(8);
  std::vector<std::vector<uint8_t>> packets; // the first has the parameter sets alone
  encoder.On(ORVA_REGISTER_VIDEO_SHARE_RECORD_CALLBACK, [&](double, uint8_t* data, uint32_t length, uint32_t) {
    uint8_t* const end = data + length;
    uint8_t* const frame = std::search(data, end, keySlice, std::end(keySlice));
    if (packets.empty()) packets.emplace_back(data, frame);
    // The parameter sets are cut off here, also from later key frames, so packets[0] is their only
    // source. A packet without a key slice is kept whole. Frame n thus lies at index n + 1.
    if (length) packets.emplace_back(frame == end ? data : frame, end);
  });
  ASSERT_EQ(encoder.Start("", ORVA_RECORD_ENCODE | ORVA_RECORD_ON_FEEDING_THREAD), 0u);
  encoder.Feed(0, 40);
  encoder.Stop();

  for (const bool pauses : {false, true}) {
    const std::string path = directory.File("a.mp4");
    ASSERT_EQ(writer.Start(path, ORVA_RECORD_FILE), 0u);
    if (pauses) ORVA_PAUSE_SHARE_RECORD(writer.number);
    const auto feed = [&](size_t index) {
      // Frame 0 is at index 1, hence the subtraction. The expected numbers below rest on a gop of
      // 15, with key frames at indexes 1, 16 and 31.
      const bool isKeyFrame = (index - 1) % writer.formats.gop == 0;
      ORVA_SET_VIDEO_SHARE_RECORD_COMPRESSION_BUFFER(
          writer.number, packets[index].data(), uint32_t(packets[index].size()), isKeyFrame, 1 + double(index) / 30);
    };
    feed(0);
    // Without a pause, index 1 is skipped, so frames 1 to 14 arrive before any key frame. With a
    // pause, frames 0 to 13 fall into it, and recording resumes at index 15, which is frame 14 and
    // no key frame. Either way the file begins with frame 15 and has the 25 frames up to 39.
    for (size_t index = pauses ? 1 : 2; index < packets.size(); ++index) {
      if (index == 15) ORVA_RESUME_SHARE_RECORD(writer.number);
      feed(index);
    }
    writer.Stop();
    EXPECT_EQ(ReadMediaFile(path).video.at(0).Numbers(), Counting(15, 25)) << pauses;
  }
}

// A host may take 1 for success, which keeps a packet out.
TEST(LostInput, WhatAFileLacksIsLogged) {
  const TemporaryDirectory directory;
  Recorder recorder;
  uint32_t result = 1;
  // The callback reads result by reference, so the assignment further down changes its answer
  // without registering it again.
  recorder.On(ORVA_REGISTER_VIDEO_SHARE_RECORD_CALLBACK, [&](auto...) { return result; });
  const auto countLines = [&](int frames, const char* text) {
    const LibraryLog log;
    EXPECT_EQ(recorder.Start(directory.File("a.mp4")), 0u);
    recorder.Feed(0, frames);
    recorder.Stop();
    return log.Count(text);
  };
  // The colon tells this line from the one about a file with neither video nor audio.
  EXPECT_EQ(countLines(20, "has no video:"), 1u);
  result = 0;
  // The shorter text matches either complaint, so a zero rules out both.
  EXPECT_EQ(countLines(20, "has no"), 0u);
  EXPECT_EQ(countLines(0, "has no video and no audio"), 1u);
}

TEST(LostInput, OfABusyEncoderIsCountedAtTheStop) {
  const TemporaryDirectory directory;
  Recorder recorder;
  std::promise<void> release;
  std::atomic<int> encoded = 0;
  // The callback may run many times and each call waits, which a plain future doesn't allow; a
  // shared one can be waited on again and lets all later calls through once it is set.
  recorder.On(ORVA_REGISTER_VIDEO_SHARE_RECORD_CALLBACK, [&, released = release.get_future().share()](auto...) {
    ++encoded;
    released.wait();
  });
  const LibraryLog log;
  ASSERT_EQ(recorder.Start(directory.File("a.mp4"), Threaded | ORVA_RECORD_VIDEO_ONLY), 0u);
  recorder.FeedFrame(0);
  // Frame 0 must be held in the callback before the others are fed, or the number of dropped
  // frames would depend on timing.
  ASSERT_TRUE(WaitUntil([&] { return encoded == 1; }));
  for (int number = 1; number < 30; ++number) recorder.FeedFrame(number);
  // The release must come before the stop, which would otherwise wait for a callback that can't
  // return.
  release.set_value();
  recorder.Stop();
  // Of the 30 frames, frame 0 is in the encoder and one more can wait for it, which leaves 28
  // dropped.
  EXPECT_EQ(log.Count("28 of 30 frames"), 1u);
}

TEST(LostInput, AacForAPcmTrackIsLoggedOnce) {
  const TemporaryDirectory directory;
  Recorder encoder(7, {.audio = ORVA_AUDIO_AAC_ADTS}), writer(8, {.audio = ORVA_AUDIO_PCM});
  encoder.On(ORVA_REGISTER_AUDIO_SHARE_RECORD_CALLBACK, [&](double time, uint8_t* packet, uint32_t length) {
    if (packet) ORVA_SET_AUDIO_SHARE_RECORD_COMPRESSION_BUFFER(writer.number, packet, length, time);
  });
  const LibraryLog log;
  // The writer's track is PCM, yet it is fed the AAC packets of the other recorder. It is started
  // before that one and stopped after it, so that it is open for each packet.
  ASSERT_EQ(writer.Start(directory.File("a.wav"), ORVA_RECORD_FILE | ORVA_RECORD_AUDIO_ONLY), 0u);
  ASSERT_EQ(encoder.Start(directory.File("a.ts")), 0u);
  encoder.Feed(0, 10);
  encoder.Stop();
  writer.Stop();
  EXPECT_EQ(log.Count("becomes noise"), 1u);
}

TEST(LostInput, ATextWithoutAlphaIsLoggedOnce) {
  const TemporaryDirectory directory;
  Recorder recorder;
  ASSERT_EQ(recorder.Start(directory.File("a.mp4")), 0u);
  const LibraryLog log;
  // The last two colors have a zero top byte, where the alpha is. Both texts are still accepted
  // with 0, and together they make one line.
  for (const uint32_t color : {0xFFFFFFFFu, 0xFFFFFFu, 0xFFFFu})
    EXPECT_EQ(ORVA_SET_OSD_SHARE_RECORD_TEXT(recorder.number, 0, 0, 0, 0, 0, "Text", "Sans", 0, 12, color, 0, 255, 0, 0,
                                             ORVA_OSD_STAGE_RECORDED, 0),
              0u);
  EXPECT_EQ(log.Count("alpha"), 1u);
}

// The end of the old recording waits for a slow host.
TEST(Restart, OtherThreadsCanSetOverlaysMeanwhile) {
  const TemporaryDirectory directory;
  Recorder recorder;
  std::atomic<int> failures = 0, calls = 0;
  recorder.On(ORVA_REGISTER_VIDEO_SHARE_RECORD_CALLBACK, [&](double, uint8_t* packet, uint32_t, uint32_t) {
    if (!packet) std::this_thread::sleep_for(std::chrono::milliseconds(20)); // the end of the stream
  });
  ASSERT_EQ(recorder.Start(directory.File("a.mp4")), 0u);
  std::atomic<bool> isOver = false;
  std::thread writer([&] {
    // The changing number makes each text differ from the one before, so no call repeats the last.
    for (; !isOver; ++calls)
      failures += ORVA_SET_OSD_SHARE_RECORD_TEXT(recorder.number, 0, 0, 0, 0, 0, std::to_string(calls).c_str(), "Sans",
                                                 0, 12, 0xFFFFFF, 0, 255, 0, 0, 0, 0) != 0;
  });
  for (int restart = 0; restart < 10; ++restart) {
    recorder.Feed(0, 2);
    // Starting without a stop ends the running recording first, and that waits 20 ms in the
    // callback. This is the time in which the other thread must still get through.
    EXPECT_EQ(recorder.Start(directory.File("a.mp4")), 0u);
  }
  isOver = true;
  // The thread uses the recorder and both counters, so it must end before they are read or
  // destroyed.
  writer.join();
  // More calls than restarts show that the thread wasn't held up for the whole of each restart.
  EXPECT_GT(calls, 10);
  EXPECT_EQ(failures, 0);
}

TEST(StopLog, ATimerIsStoppedBeforeItIsDestroyed) {
  const TemporaryDirectory directory;
  Recorder recorder;
  ASSERT_EQ(recorder.Start(directory.File("a.mp4"), Threaded | ORVA_RECORD_VIDEO_TIMER), 0u);
  // The log begins after the start, so just the lines of the stop are counted.
  const LibraryLog log;
  recorder.Stop();
  EXPECT_EQ(log.Count("CAVTimer::Stop()"), 2u);
}

} // namespace
} // namespace orva::test
