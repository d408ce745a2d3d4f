// This tests what a session makes of its input: pacing, times, delays, side data, tracks, callbacks and the preview.
#include "include/orva/overlay.h"
#include "tests/broadcast/server/host.h"
#include "tests/support/library_log.h"
#include "tests/support/virtual_audio.h"
#include "tests/support/virtual_display.h"

#include <set>

namespace orva::test {
namespace {

using namespace std::chrono_literals;

// The flags replace the whole set a test would otherwise get, so the sound has to be ruled out
// here, or the session would also expect audio that these tests don't feed.
constexpr uint32_t VideoOnly = Lossless | ORVA_BROADCAST_FLAG_VIDEO_ONLY;
// With neither the display nor the decode flag, packets pass through without being turned back
// into pictures. Tests that need pictures add the decode flag themselves.
constexpr uint32_t PacketsOnly = ORVA_BROADCAST_FLAG_NETWORK | ORVA_BROADCAST_FLAG_VIDEO_ONLY;

// An encoder of the host's makes these numbered frames.
std::vector<HostPacket> Encode(int first, int count, const SessionFormat& format = {}) {
  std::vector<HostPacket> packets;
  SessionFormat unsent = format;
  // Clearing the network bit keeps this helper from serving anything, so it can run beside the
  // server under test.
  unsent.flags = VideoOnly & ~ORVA_BROADCAST_FLAG_NETWORK;
  Server encoder(Server::Rtsp, unsent);
  encoder.On(ORVA_REGISTER_VIDEO_BROADCAST_SERVER_CALLBACK,
             [&](double time, uint8_t* data, uint32_t length, uint32_t isKeyFrame) {
               // The callback can be called without data, which must not become a packet. The
               // bytes are copied because the pointer belongs to the session.
               if (data) packets.push_back({{data, data + length}, isKeyFrame, time});
             });
  EXPECT_EQ(encoder.Start(), 0u);
  encoder.Feed(first, count);
  // The stop has to come before the return, as an encoder with B-frames may still hold back its
  // last frames until then.
  encoder.Stop();
  return packets;
}

uint32_t FeedPacket(Server& server, const HostPacket& packet) {
  return ORVA_SET_VIDEO_BROADCAST_SERVER_COMPRESSION_BUFFER(server, 0, packet.data.data(), uint32_t(packet.data.size()),
                                                            packet.isKeyFrame, packet.time);
}

std::vector<int> Joined(std::vector<int> first, const std::vector<int>& second) {
  first.insert(first.end(), second.begin(), second.end());
  return first;
}

// It takes the absolute difference, so a step backwards counts as much as a gap. A track with
// fewer than two frames gives 0, which is why the callers also check the frame numbers.
double LargestStep(const VideoTrack& track) {
  double largest = 0;
  for (size_t i = 1; i < track.frames.size(); ++i)
    largest = std::max(largest, std::abs(track.frames[i].time - track.frames[i - 1].time));
  return largest;
}

// The host's times may begin anywhere and may even jump back, yet the recording must keep each
// frame with its beep. In the third clock frame 60 has the time of frame 0 again, a jump back of
// 59 frame lengths.
TEST(BroadcastSession, KeepsAudioAndVideoTogetherOnAnyClock) {
  const std::pair<const char*, std::function<double(int)>> clocks[] = {
      {"the host's own", Server::TimeOf},
      {"counting from 0", [](int number) { return double(number) / Rate; }},
      {"starting over", [](int number) { return Server::TimeOf(number % 60); }}};
  for (const auto& [name, timeOf] : clocks) {
    SCOPED_TRACE(name);
    Server server(Server::Hls);
    ASSERT_EQ(server.Start(), 0u);
    for (int number = 0; number < 120; ++number) {
      // The pause is about one frame at 30 frames a second. It gives the session some real time to
      // place the restarted clock by, in place of the times that jumped.
      if (number == 60) std::this_thread::sleep_for(34ms); // a restart takes its time
      ASSERT_EQ(server.FeedFrame(number, timeOf(number)), 0u);
      ASSERT_EQ(server.FeedAudio(number, timeOf(number)), 0u);
    }
    const MediaFile file = server.Recorded();
    ASSERT_TRUE(ShowsFramesWithTheirBeeps(file));
    const auto& frames = file.video[0].frames;
    ASSERT_EQ(frames.size(), 120u);
    // This measures the second half alone. Its 60 frames have 59 steps between them, which must
    // keep their spacing whatever gap the jump itself left.
    EXPECT_NEAR(frames[119].time - frames[60].time, 59.0 / Rate, 0.002);
  }
}

// Ideal times are counted from the frames and blocks themselves and not from their arrival, until
// the input falls too far behind the real clock. Then the time jumps forward and counting goes on
// from there.
TEST(BroadcastSession, IdealTimesAreEvenAndFollowAStall) {
  const LibraryLog log;
  std::vector<double> videoTimes, audioTimes;
  Server server(Server::Hls);
  // The frames and blocks last a second, so that a busy machine doesn't look like a stall.
  constexpr uint32_t Flags = Lossless | ORVA_BROADCAST_FLAG_DISPLAY | ORVA_BROADCAST_FLAG_VIDEO_USE_IDEAL_TIMESTAMP |
                             ORVA_BROADCAST_FLAG_AUDIO_USE_IDEAL_TIMESTAMP;
  ASSERT_EQ(ORVA_SET_VIDEO_BROADCAST_SERVER_PROPERTY(server, 0, 0, 0, Yv12, Width, Height, 1, 0, 8000, 1000000, Gop, 0,
                                                     0, 0, 0, 0, Flags),
            0u);
  server.On(ORVA_REGISTER_VIDEO_BROADCAST_SERVER_CALLBACK,
            [&](double time, uint8_t*, uint32_t, uint32_t) { videoTimes.push_back(time); });
  server.On(ORVA_REGISTER_AUDIO_DECODER_BROADCAST_SERVER_CALLBACK,
            [&](double time, uint8_t*, uint32_t) { audioTimes.push_back(time); });
  // One second of silence has SampleRate samples of 2 channels with 2 bytes each, hence the factor
  // 4.
  const std::vector<uint8_t> second(SampleRate * 4);
  const auto feed = [&] {
    EXPECT_EQ(server.FeedFrame(0, 0), 0u);
    EXPECT_EQ(
        ORVA_SET_AUDIO_BROADCAST_SERVER_UNCOMPRESSION_BUFFER(server, 0, second.data(), uint32_t(second.size()), 0), 0u);
  };
  ASSERT_EQ(server.Start(), 0u);
  // Two frames and two blocks arrive almost at once, but must be given times a full second apart.
  feed(), feed();
  // The vectors are read without a wait or a lock, so this relies on the callbacks having run by
  // the time the feeding calls return.
  EXPECT_EQ(videoTimes, (std::vector<double>{0, 1}));
  EXPECT_EQ(audioTimes, (std::vector<double>{0, 1}));
  EXPECT_FALSE(log.Has("IDEAL_TIMESTAMP"));

  // After times 0 and 1 the next ideal time is 2, while the clock is past 4.2 by now. That is
  // enough of a gap to count as a stall.
  std::this_thread::sleep_for(4200ms);
  feed(), feed();
  // The times are indexed below, so the test must end here if any are missing.
  ASSERT_EQ(videoTimes.size() + audioTimes.size(), 8u);
  EXPECT_GE(videoTimes[2], 4.2);
  // Video returns to whole frame lengths after the jump, while audio counts on from wherever it
  // landed. If both jump to 4.2, the next frame is at 5 and the next block at 5.2.
  EXPECT_NEAR(videoTimes[3], std::round(videoTimes[2]) + 1, 1e-6);
  EXPECT_NEAR(audioTimes[3], audioTimes[2] + 1, 1e-6);
  EXPECT_TRUE(log.Has("ORVA_BROADCAST_FLAG_VIDEO_USE_IDEAL_TIMESTAMP( 2.000000 -> "));
  EXPECT_TRUE(log.Has("ORVA_BROADCAST_FLAG_AUDIO_USE_IDEAL_TIMESTAMP( 2.000000 -> "));
}

// The host feeds a single frame and two short blocks, and the timers have to make a steady stream
// from them. The counters are atomic because the callbacks raise them while this thread polls
// them.
TEST(BroadcastSession, TimersRepeatTheLastFrameAndFillInSilence) {
  std::atomic<int> frames = 0, blocks = 0;
  Server server(Server::Hls, {.flags = Encoded | ORVA_BROADCAST_FLAG_VIDEO_TIMER | ORVA_BROADCAST_FLAG_AUDIO_TIMER});
  // The exchange returns true on the first call and false after that, so later calls feed nothing.
  // The lambda is mutable because it keeps this flag itself.
  server.On(ORVA_REGISTER_VIDEO_BROADCAST_SERVER_MEDIA_TIMER_CALLBACK, [&, isFirst = true](double, double) mutable {
    if (!std::exchange(isFirst, false)) return;
    server.FeedFrame(7, Server::TimeOf(0));
    for (int block = 0; block < 2; ++block) server.FeedAudio(15 + block, Server::TimeOf(block)); // a short signal
  });
  server.On(ORVA_REGISTER_VIDEO_BROADCAST_SERVER_CALLBACK, [&](double, uint8_t*, uint32_t, uint32_t) { ++frames; });
  server.On(ORVA_REGISTER_AUDIO_BROADCAST_SERVER_CALLBACK, [&](double, uint8_t*, uint32_t) { ++blocks; });
  ASSERT_EQ(server.Start(), 0u);
  ASSERT_TRUE(WaitUntil([&] { return frames > 20 && blocks > 30; }));
  const MediaFile file = server.Recorded();
  ASSERT_TRUE(Plays(file, 1, 1));
  // Whatever the number of recorded frames, all of them must be repeats of frame 7.
  EXPECT_EQ(file.video[0].Numbers(), std::vector<int>(file.video[0].frames.size(), 7));
  EXPECT_NEAR(LargestStep(file.video[0]), 1.0 / Rate, 0.002);
  const std::span samples = file.audio[0].samples[0];
  // At 48000 samples a second this looks at 50 ms of sound, from 25 ms after the start, where the
  // fed tone must be heard. The last 100 ms must then be silent, which shows that the sound isn't
  // repeated as the picture is.
  EXPECT_GT(AmplitudeAt(samples.subspan(1200, 2400), SampleRate, 1000), 0.4);
  EXPECT_LT(AmplitudeAt(samples.last(4800), SampleRate, 1000), 0.01);
}

// Two rules meet here. Packets before the first key frame are dropped, and a callback that returns
// true keeps a packet from the viewers but not from the preview.
TEST(BroadcastSession, FedPacketsBeginAtAKeyFrameAndMayBeVetoed) {
  std::vector<int> previewed;
  const auto packets = Encode(0, 40);
  Server server(Server::Hls, {.flags = PacketsOnly | ORVA_BROADCAST_FLAG_DECODE});
  // This vetoes frames 30 to 39. The margin of 0.01 s is well below a frame's length, so rounding
  // can't let frame 30 through or catch frame 29.
  server.On(ORVA_REGISTER_VIDEO_BROADCAST_SERVER_CALLBACK,
            [](double time, uint8_t*, uint32_t, uint32_t) { return time > Server::TimeOf(30) - 0.01; });
  server.On(ORVA_REGISTER_VIDEO_DECODER_BROADCAST_SERVER_CALLBACK, [&](double, uint8_t* frame, uint32_t length) {
    if (frame) previewed.push_back(ReadNumber(ReadFrame(Yv12, Width, Height, {frame, length})));
  });
  ASSERT_EQ(server.Start(), 0u);
  // Feeding begins at packet 3, in the middle of a group. The next key frame is 10, so 3 to 9
  // can't be decoded and must not appear anywhere.
  for (const HostPacket& packet : std::span(packets).subspan(3)) ASSERT_EQ(FeedPacket(server, packet), 0u);
  const MediaFile file = server.Recorded();
  ASSERT_TRUE(Plays(file, 1, 0));
  // Counting takes a first number and a count, so the viewers get 10 to 29 and the preview 10 to
  // 39.
  EXPECT_EQ(file.video[0].Numbers(), Counting(10, 20));
  EXPECT_EQ(previewed, Counting(10, 30));
}

// A host that passes a stream on knows only when each frame is shown.
TEST(BroadcastSession, FedPacketsWithBFramesAreShownEvenlyAndWithTheirSound) {
  for (const uint32_t codec : {ORVA_VIDEO_H264, ORVA_VIDEO_H265, ORVA_VIDEO_MPEG2})
    for (const uint32_t bFrames : {0, 2}) {
      SCOPED_TRACE(testing::Message() << codec << " " << bFrames);
      // The same format goes to the encoder and to the session, since the packets must match what
      // the session was told to expect.
      const SessionFormat format = {.bFrames = bFrames, .video = codec};
      const auto packets = Encode(0, 90, format);
      ASSERT_EQ(packets.size(), 90u);
      Server server(Server::Hls, format);
      ASSERT_EQ(server.Start(), 0u);
      for (int number = 0; number < 90; ++number) {
        // With B-frames, packet n is not frame n, because a later frame is sent before the ones
        // that refer to it. The sound beside it still goes in plain order, so the two run slightly
        // apart on the way in.
        ASSERT_EQ(FeedPacket(server, packets[number]), 0u);
        ASSERT_EQ(server.FeedAudio(number, Server::TimeOf(number)), 0u);
      }
      const MediaFile file = server.Recorded();
      ASSERT_TRUE(ShowsFramesWithTheirBeeps(file));
      EXPECT_EQ(file.video[0].Numbers(), Counting(0, 90));
      // Frames numbered correctly could still be shown at uneven moments if the sending order
      // leaked into their times. The largest step would reveal that.
      EXPECT_NEAR(LargestStep(file.video[0]), 1.0 / Rate, 0.003);
    }
}

// Showing, decoding and sending are optional, and the callbacks must not depend on them. With
// flags of 0 the session does none of these, and still has to hand on all the packets.
TEST(BroadcastSession, FedPacketsReachTheCallbacksWhateverElseTheSessionDoes) {
  const auto packets = Encode(0, 12);
  constexpr uint32_t others[] = {0, ORVA_BROADCAST_FLAG_DISPLAY, ORVA_BROADCAST_FLAG_DECODE,
                                 ORVA_BROADCAST_FLAG_NETWORK};
  for (const uint32_t flags : others) {
    SCOPED_TRACE(flags);
    size_t video = 0, audio = 0;
    Server server(Server::Rtsp, {.flags = flags, .audio = ORVA_AUDIO_G711_ULAW});
    server.On(ORVA_REGISTER_VIDEO_BROADCAST_SERVER_CALLBACK,
              [&](double, uint8_t* data, uint32_t, uint32_t) { video += data != nullptr; });
    server.On(ORVA_REGISTER_AUDIO_BROADCAST_SERVER_CALLBACK,
              [&](double, uint8_t* data, uint32_t) { audio += data != nullptr; });
    ASSERT_EQ(server.Start(), 0u);
    // The content is irrelevant, as the test counts calls and doesn't decode the sound.
    std::vector<uint8_t> block(1920);
    for (const HostPacket& packet : packets) {
      ASSERT_EQ(FeedPacket(server, packet), 0u);
      ASSERT_EQ(ORVA_SET_AUDIO_BROADCAST_SERVER_COMPRESSION_BUFFER(server, 0, block.data(), uint32_t(block.size()),
                                                                   packet.time),
                0u);
    }
    server.Stop();
    // The counters are plain numbers, so they are read after the stop, when no callback runs any
    // more. Both must be 12.
    EXPECT_EQ(std::pair(video, audio), std::pair(packets.size(), packets.size()));
  }
}

// The two delays are given in milliseconds, video first. They differ here, yet frames and beeps
// must still match in the recording, so a delay may change when something is sent but not its
// time.
TEST(BroadcastSession, DelaysHoldEachMediumBackAndTheStopDropsTheRest) {
  Server server(Server::Hls);
  ASSERT_EQ(ORVA_SET_SESSION_BROADCAST_SERVER_PROPERTY(server, 0, nullptr, 990, 1500), 0u);
  ASSERT_EQ(server.Start(), 0u);
  server.Feed(0, 90);
  const MediaFile file = server.Recorded();
  ASSERT_TRUE(ShowsFramesWithTheirBeeps(file));
  // Frame n is due once a frame at least 990 ms younger has come, which at 30 frames a second is
  // frame n + 30. After frame 89 the last one out is 59, so the stop drops 30 frames. Of the 3 s
  // of sound, 1.5 s remain in the queue.
  EXPECT_EQ(file.video[0].Numbers(), Counting(0, 60));
  EXPECT_NEAR(file.audio[0].Seconds(), 1.5, 0.08);
}

// While the queue is held, what leaves it is thrown away and the host's filler is sent instead. A
// release doesn't take effect until a key frame leaves the queue, as viewers couldn't decode the
// live frames before it.
TEST(BroadcastSession, AHeldDelayQueueIsReplacedUntilItsNextKeyFrame) {
  const auto live = Encode(0, 100), filler = Encode(1000, 30);
  Server server(Server::Hls, {.flags = PacketsOnly});
  ASSERT_EQ(ORVA_SET_SESSION_BROADCAST_SERVER_PROPERTY(server, 0, nullptr, 999, 0), 0u);
  ASSERT_EQ(server.Start(), 0u);
  std::vector<uint32_t> releases;
  for (int number = 0; number < 100; ++number) { // frame n leaves the queue with frame n + 30
    // Step 50 begins with filler 0, the first packet of its own encoding and thus a key frame. The
    // clamp keeps the index valid in the steps where no filler is used.
    const HostPacket& next = filler[std::clamp(number - 50, 0, 29)];
    const auto clear = [&](uint32_t hold) {
      return ORVA_CLEAR_VIDEO_BROADCAST_SERVER_DELAY_LIVE_BUFFER(
          server, 0, hold, next.data.data(), uint32_t(next.data.size()), next.isKeyFrame, live[number].time);
    };
    // The hold comes before the feeding, so that frame 20, which frame 50 pushes out, is already
    // replaced.
    if (number >= 50 && number < 67) {
      ASSERT_EQ(clear(1), 0u);
    }
    ASSERT_EQ(FeedPacket(server, live[number]), 0u);
    // The release passes filler as well, because it may still be needed. At step 67 frame 37 is
    // due, which is no key frame, so filler 17 goes out in its place.
    if (number >= 67 && number < 72) releases.push_back(clear(0));
  }
  // The status 10 means that the release is still waiting. It ends at step 70, when key frame 40
  // leaves the queue.
  EXPECT_EQ(releases, (std::vector<uint32_t>{10, 10, 10, 0, 0}));
  const MediaFile file = server.Recorded();
  ASSERT_TRUE(Plays(file, 1, 0));
  // Steps 50 to 69 send 20 filler frames in place of live frames 20 to 39. Then 40 to 69 follow,
  // and 70 to 99 are still in the queue at the stop.
  EXPECT_EQ(file.video[0].Numbers(), Joined(Joined(Counting(0, 20), Counting(1000, 20)), Counting(40, 30)));
  // The filler is given the times of the live frames being fed, so neither change may leave a gap
  // or an overlap.
  EXPECT_NEAR(LargestStep(file.video[0]), 1.0 / Rate, 0.003);
}

// The hold is a setting of the session that may be made before the start. A release on a stopped
// session is done at once, whereas on a running one it waits for a key frame even if there is no
// delay queue.
TEST(BroadcastSession, AHoldOutlivesAStopAndAReleaseEndsAlsoWithoutADelay) {
  const auto live = Encode(0, 60);
  Server server(Server::Hls, {.flags = PacketsOnly});
  const auto clear = [&](uint32_t hold, const HostPacket& packet) {
    return ORVA_CLEAR_VIDEO_BROADCAST_SERVER_DELAY_LIVE_BUFFER(
        server, 0, hold, packet.data.data(), uint32_t(packet.data.size()), packet.isKeyFrame, packet.time);
  };
  ASSERT_EQ(ORVA_SET_SESSION_BROADCAST_SERVER_PROPERTY(server, 0, nullptr, 999, 0), 0u);
  EXPECT_EQ(clear(1, live[0]), 0u);
  // The first round still has the hold from before the start and records nothing. It is released
  // at the end of that round, so the second records 30 of the 60 frames, the others being in the
  // queue.
  for (const int frames : {0, 30}) {
    ASSERT_EQ(server.Start(), 0u);
    for (const HostPacket& packet : live) ASSERT_EQ(FeedPacket(server, packet), 0u);
    const MediaFile file = server.Recorded();
    // If no packet got through, the file may have no video track at all, and indexing it would be
    // invalid.
    EXPECT_EQ(file.video.empty() ? std::vector<int>() : file.video[0].Numbers(), Counting(0, frames));
    EXPECT_EQ(clear(0, live[0]), 0u);
  }

  ASSERT_EQ(ORVA_SET_SESSION_BROADCAST_SERVER_PROPERTY(server, 0, nullptr, 0, 0), 0u);
  ASSERT_EQ(server.Start(), 0u);
  EXPECT_EQ(clear(1, live[0]), 0u);
  // No key frame has come since the hold, so the release has to wait. The packets fed next begin
  // with one, which ends it.
  EXPECT_EQ(clear(0, live[1]), ORVA_BROADCAST_STATUS_RELEASING);
  for (const HostPacket& packet : live) ASSERT_EQ(FeedPacket(server, packet), 0u);
  EXPECT_EQ(clear(0, live[1]), 0u);
}

// Sound has no key frames, so hold and release work from one block to the next. The blocks hold
// constant bytes, which lets the samples show which source they came from.
TEST(BroadcastSession, HeldAudioIsReplacedAtOnce) {
  // This is 20 ms of 16-bit stereo, or 3840 bytes at 48000 samples a second.
  constexpr uint32_t BlockBytes = SampleRate * 4 / 50;
  Server server(Server::Rtsp,
                {.flags = ORVA_BROADCAST_FLAG_NETWORK | ORVA_BROADCAST_FLAG_AUDIO_ONLY, .audio = ORVA_AUDIO_PCM});
  ASSERT_EQ(ORVA_SET_SESSION_BROADCAST_SERVER_PROPERTY(server, 0, nullptr, 0, 99), 0u);
  ASSERT_EQ(server.Start(), 0u);
  Viewer viewer(server.Expand("-rtsp_transport tcp -i rtsp://127.0.0.1:PORT/0"));
  // The thread is declared after the viewer and the server, so it is stopped and joined before
  // either goes away, also when an assertion leaves the test early.
  const std::jthread feeder([&](std::stop_token stop) { // of every ten blocks, it censors the five loud ones
    const std::vector<uint8_t> quiet(BlockBytes, 1), loud(BlockBytes, 100), filler(BlockBytes, 2);
    for (int block = 0; !stop.stop_requested(); ++block) {
      const double time = 100 + block * 0.02;
      const bool isLoud = block % 10 < 5;
      // The delay of 99 ms is five blocks long. While the quiet blocks 5 to 9 go in, the loud
      // blocks 0 to 4 come out, so the hold must be on during the quiet ones.
      ORVA_CLEAR_AUDIO_BROADCAST_SERVER_DELAY_LIVE_BUFFER(server, 0, /*hold=*/!isLoud, filler.data(), BlockBytes, time);
      ORVA_SET_AUDIO_BROADCAST_SERVER_COMPRESSION_BUFFER(server, 0, (isLoud ? loud : quiet).data(), BlockBytes, time);
      std::this_thread::sleep_for(20ms);
    }
  });
  const MediaFile file = viewer.Finish();
  ASSERT_TRUE(Plays(file, 0, 1));
  const std::vector<int16_t>& samples = file.audio[0].samples[0];
  // PCM isn't altered by encoding, so exact values can be compared. A loud block that slipped
  // through would show as 0x6464. Both bytes of a sample are equal, so their order doesn't matter.
  EXPECT_EQ(std::set<int16_t>(samples.begin(), samples.end()), (std::set<int16_t>{0x0101, 0x0202}));
}

// B-frames reorder the packets and the delay queue holds them back, and side data must follow its
// own frame through both. The callback notes the sending order, against which the recorded stream
// is then read packet by packet.
TEST(BroadcastSession, SideDataStaysWithItsFrameThroughBFramesAndTheDelay) {
  std::vector<int> sendingOrder;
  Server server(Server::Hls, {.flags = VideoOnly, .bFrames = 2});
  server.On(ORVA_REGISTER_VIDEO_BROADCAST_SERVER_CALLBACK, [&](double time, uint8_t* data, uint32_t, uint32_t) {
    // This turns a time back into a frame number. Rounding is needed because the division by the
    // rate isn't exact.
    if (data) sendingOrder.push_back(int(std::lround((time - 100) * Rate)));
  });
  ASSERT_EQ(ORVA_SET_SESSION_BROADCAST_SERVER_PROPERTY(server, 0, nullptr, 1, 0), 0u);
  ASSERT_EQ(server.Start(), 0u);
  const auto frame = NumberedFrame(Yv12, Width, Height, 0);
  for (int number = 0; number < 20; ++number) {
    // Frames 0, 3, 6 and so on have no side data, so the test also notices data that slips to a
    // neighbour. The semicolon ends the number for the parsing below.
    const std::string side = number % 3 ? "side=" + std::to_string(number) + ";" : "";
    ASSERT_EQ(ORVA_SET_VIDEO_BROADCAST_SERVER_UNCOMPRESSION_BUFFER_EX(
                  server, 0, Yv12, Width, Height, frame.data(), uint32_t(frame.size()), 0, 0, 0, 0, 0, 0,
                  reinterpret_cast<const uint8_t*>(side.data()), uint32_t(side.size()), Server::TimeOf(number)),
              0u);
  }
  ASSERT_TRUE(Plays(server.Recorded(), 1, 0));
  // If the order were sorted, there would have been no B-frames and the test would prove nothing.
  ASSERT_FALSE(std::ranges::is_sorted(sendingOrder));
  sendingOrder.pop_back(); // it is still in the delay queue

  ChildProcess demuxer(server.Expand("ffmpeg -nostdin -v error -i DIR/live.m3u8 -c copy -f h264 -"));
  ASSERT_EQ(demuxer.Wait(), 0);
  std::string stream = demuxer.Output();
  // This is the start code and type of an H.264 access unit delimiter, which begins each packet
  // here. The length must be given, since the text would otherwise end at its first zero byte.
  constexpr std::string_view Delimiter("\0\0\1\x09", 4);
  for (const int number : sendingOrder) {
    stream.erase(0, stream.find(Delimiter) + Delimiter.size());
    const std::string packet = stream.substr(0, stream.find(Delimiter));
    const size_t at = packet.find("side=");
    // Missing side data counts as -1 on both sides, so one comparison covers frames with and
    // without it.
    EXPECT_EQ(at == packet.npos ? -1 : std::stoi(packet.substr(at + 5)), number % 3 ? number : -1);
  }
}

// The host hands in both eyes one above the other, and viewers must get them next to each other.
// The upper eye therefore has to appear in the left half.
TEST(BroadcastSession, ViewersOfStereoGetBothEyesSideBySide) {
  Server server(Server::Hls, {.flags = Lossless | ORVA_BROADCAST_FLAG_VIDEO_ONLY,
                              .encoderType = ORVA_ENCODER_INTEL,
                              .video = ORVA_VIDEO_H264_3D});
  ASSERT_EQ(server.Start(), 0u);
  const Color upper{200, 40, 40}, lower{40, 40, 200};
  const auto pair = PaintFrame(Yv12, Width, Height, [&](int, int y) { return y < int(Height) / 2 ? upper : lower; });
  for (int number = 0; number < 5; ++number) {
    // This call brings the picture without a time, and the next one sends it with its time. Five
    // rounds of both must make five frames.
    ASSERT_EQ(ORVA_SET_VIDEO_3D_BROADCAST_SERVER_STEREO_UNCOMPRESSION_BUFFER(
                  server, 0, Yv12, Width, Height, pair.data(), uint32_t(pair.size()), ORVA_STEREO_TOP_AND_BOTTOM),
              0u);
    ASSERT_EQ(ORVA_SET_VIDEO_3D_BROADCAST_SERVER_UNCOMPRESSION_BUFFER(server, 0, 0, 0, 0, server.TimeOf(number)), 0u);
  }
  const MediaFile file = server.Recorded();
  ASSERT_TRUE(Plays(file, 1, 0));
  EXPECT_EQ(file.video[0].frames.size(), 5u);
  EXPECT_TRUE(IsNear(file.video[0].last.AtShare(0.25, 0.5), upper, 12));
  EXPECT_TRUE(IsNear(file.video[0].last.AtShare(0.75, 0.5), lower, 12));
}

// Tones of different pitch go to different inputs, so the spectrum of a track shows what was mixed
// into it. The pitches with amplitude 0 are those of the other track, which must not leak in.
TEST(BroadcastSession, EveryTrackHasItsOwnMix) {
  Server server(Server::Hls, {.flags = Lossless | ORVA_BROADCAST_FLAG_AUDIO_ONLY, .tracks = 2});
  ASSERT_EQ(server.Start(), 0u);
  const auto add = [&](uint32_t track, uint32_t input, double hertz, uint32_t rate) {
    // This is one second of mono 16-bit sound, so it has as many samples as the rate and twice as
    // many bytes.
    const auto tone = Tone(hertz, rate, 1, 0, rate, 0.3);
    return ORVA_SET_AUDIO_MX_BROADCAST_SERVER_MIXING_UNCOMPRESSION_BUFFER_EX(
        server, 0, track, input, 1, 16, rate, reinterpret_cast<const uint8_t*>(tone.data()), rate * 2);
  };
  // The statuses are combined with a bitwise or, which is 0 if all three calls succeeded. The
  // input at 44100 must be converted, or its 1200 Hz would be heard at another pitch.
  ASSERT_EQ(add(0, 0, 500, 48000) | add(0, 15, 1200, 44100) | add(1, 0, 2000, 48000), 0u);
  EXPECT_EQ(add(2, 0, 500, 48000), ORVA_STATUS_INVALID_ARGUMENT);
  for (const uint32_t track : {0, 1})
    ASSERT_EQ(ORVA_SET_AUDIO_MX_BROADCAST_SERVER_UNCOMPRESSION_BUFFER(server, 0, track, 100), 0u);
  const MediaFile file = server.Recorded();
  ASSERT_TRUE(Plays(file, 0, 2));
  for (const auto& [track, hertz, amplitude] :
       {std::tuple{0, 500, 0.3}, {0, 1200, 0.3}, {0, 2000, 0}, {1, 2000, 0.3}, {1, 500, 0}}) {
    // They have no times, so each begins when it was fed. Its second is heard whole, however long the track is.
    const auto& audio = file.audio[track];
    // The amplitude is an average over the whole track, so a longer track dilutes the tone. In a
    // track of 1.5 s a tone of 0.3 that lasts 1 s measures 0.2, and multiplying by 1.5 gives 0.3
    // again.
    EXPECT_NEAR(AmplitudeAt(audio.samples[0], SampleRate, hertz) * audio.Seconds(), amplitude, 0.05)
        << track << " " << hertz;
  }
}

// The card delivers 962 or 958 samples where the times allow for 960. Over 2250 blocks that adds
// up to 4500 samples, or 0.094 s, which is more than the tolerance, so the session has to follow
// the times and not the sample count.
TEST(BroadcastSession, ASoundCardWithAnotherClockStaysInStep) {
  constexpr uint32_t Seconds = 45, BlocksPerSecond = 50, Block = SampleRate / BlocksPerSecond;
  for (const int surplus : {2, -2}) { // samples a block
    Server server(Server::Hls, {.flags = Lossless | ORVA_BROADCAST_FLAG_AUDIO_ONLY});
    ASSERT_EQ(server.Start(), 0u);
    const std::vector<int16_t> pcm = Tone(1000, SampleRate, 2, 0, size_t(int(Block) + surplus));
    for (uint32_t block = 0; block < Seconds * BlocksPerSecond; ++block)
      ASSERT_EQ(ORVA_SET_AUDIO_BROADCAST_SERVER_UNCOMPRESSION_BUFFER(
                    server, 0, reinterpret_cast<const uint8_t*>(pcm.data()), uint32_t(pcm.size() * 2),
                    100 + double(block) / BlocksPerSecond),
                0u);
    const MediaFile file = server.Recorded();
    ASSERT_TRUE(Plays(file, 0, 1));
    EXPECT_NEAR(file.audio[0].Seconds(), Seconds, 0.06) << "0.09 s of drift";
  }
}

// No uncompressed frame exists here, so the snapshot must come from the decoded packets, after the
// host's callback has drawn on them.
TEST(BroadcastSession, ASnapshotOfFedPacketsShowsAllOverlaysAndWhatTheHostDraws) {
  constexpr int Drawn = 77;
  Server server(Server::Hls, {.flags = PacketsOnly | ORVA_BROADCAST_FLAG_DECODE});
  server.On(ORVA_REGISTER_VIDEO_DECODER_BROADCAST_SERVER_CALLBACK, [](double, uint8_t* frame, uint32_t) {
    // In YV12 the brightness plane comes first, so this overwrites its top quarter, and with it
    // the number that is read later. The temporary frame lives until the copy is done.
    if (frame) std::copy_n(NumberedFrame(Yv12, Width, Height, Drawn).data(), Width * Height / 4, frame);
  });
  const std::vector<uint8_t> white(16 * 16 * 4, 255);
  ASSERT_EQ(ORVA_SET_OSD_BROADCAST_SERVER_BUFFER(server, 0, 0, 120, 60, 16, 16, ORVA_COLOR_BGRA32, white.data(), 16, 16,
                                                 0, 255, ORVA_KEY_NONE, 0, 0, 0, 0, nullptr, ORVA_OSD_STAGE_DISPLAY, 0),
            0u);
  ASSERT_EQ(server.Start(), 0u);
  const std::string snapshot = server.directory.File("shot.png");
  // The snapshot is requested before any packet is fed, so it has to wait for the first picture.
  ASSERT_EQ(ORVA_SNAPSHOT_BROADCAST_SERVER_JPG(server, 0, snapshot.c_str(), 90, 0, 0), 0u);
  for (const HostPacket& packet : Encode(0, 10)) ASSERT_EQ(FeedPacket(server, packet), 0u);
  server.Stop();
  const MediaFile image = ReadMediaFile(snapshot);
  ASSERT_TRUE(Plays(image, 1, 0));
  // The packets show 0 to 9, so 77 proves that the drawing got into the image.
  EXPECT_EQ(image.video[0].Numbers(), std::vector{Drawn});
  EXPECT_TRUE(IsNear(image.video[0].first.At(128, 68), {255, 255, 255}, 25));
}

// Overlays of stage 1 reach the viewers and the preview, those of stage 2 the preview alone. The
// virtual display and the sound card have to exist before the session, which shows and plays its
// input on them.
TEST(BroadcastSession, ThePreviewShowsAllOverlaysAndViewersTheFirstTwoStages) {
  const VirtualDisplay display(320, 240);
  ASSERT_TRUE(display.IsRunning());
  VirtualAudio audio;
  audio.AddCard("default", "Speakers");
  TestWindow window(0, 0, Width, Height);
  Texts reports;
  Server server(Server::Hls, {.flags = Lossless | ORVA_BROADCAST_FLAG_DISPLAY, .window = window.Handle()});
  server.On(ORVA_REGISTER_BROADCAST_SERVER_SNAPSHOT_DONE_CALLBACK, [&](const char* name) { reports.push_back(name); });
  server.On(ORVA_REGISTER_BROADCAST_SERVER_SNAPSHOT_STREAM_CALLBACK,
            [&](const char* name, uint8_t* image, uint32_t length) {
              // The file is read inside the callback, so it must be complete before the callback
              // is called.
              reports.push_back(ReadFile(name) == std::vector(image, image + length) ? "same bytes" : "other bytes");
            });
  const std::vector<uint8_t> white(16 * 16 * 4, 255);
  // Stage 1 is drawn at x = 60 and stage 2 at x = 120, both 16 pixels wide. The points checked
  // below, 68 and 128, are their centres.
  for (const uint32_t stage : {1, 2})
    ASSERT_EQ(
        ORVA_SET_OSD_BROADCAST_SERVER_BUFFER(server, 0, stage, 60 * stage, 60, 16, 16, ORVA_COLOR_BGRA32, white.data(),
                                             16, 16, 0, 255, ORVA_KEY_NONE, 0, 0, 0, 0, nullptr, stage, 0),
        0u);
  const std::string snapshot = server.directory.File("shot.png");
  // Without a running session there is no picture to take, so the request is refused and not kept
  // for later.
  EXPECT_EQ(ORVA_SNAPSHOT_BROADCAST_SERVER_JPG(server, 0, snapshot.c_str(), 90, 0, 0), ORVA_STATUS_NOT_USABLE);
  ASSERT_EQ(ORVA_SET_AUDIO_BROADCAST_SERVER_VOLUME(server, 0, 100), 0u);
  ASSERT_EQ(server.Start(), 0u);
  EXPECT_EQ(ORVA_SNAPSHOT_BROADCAST_SERVER_BMP(server, 0, snapshot.c_str(), 0, 0), ORVA_STATUS_INVALID_ARGUMENT);
  server.Feed(0, 29);
  // The request comes between frames 28 and 29, so the image must show 29, the next one fed.
  ASSERT_EQ(ORVA_SNAPSHOT_BROADCAST_SERVER_JPG_EX(server, 0, snapshot.c_str(), 0, 0, 0, 0, 320, 192, 90, 0, 0), 0u);
  server.Feed(29, 1);

  constexpr Color White = {255, 255, 255};
  RgbFrame shown;
  // The window is drawn on its own schedule, so the test polls it. The screenshot that showed
  // frame 29 is kept for the checks of its pixels.
  ASSERT_TRUE(WaitUntil([&] { return ReadNumber(shown = window.Screenshot()) == 29; }));
  EXPECT_TRUE(IsNear(shown.At(68, 68), White, 25) && IsNear(shown.At(128, 68), White, 25));
  const MediaFile file = server.Recorded();
  ASSERT_TRUE(Plays(file, 1, 1));
  EXPECT_TRUE(IsNear(file.video[0].last.At(68, 68), White, 25));
  EXPECT_TRUE(IsNear(file.video[0].last.At(128, 68), BarColors[2], 30));
  // The order matters too: the name is reported first, then the bytes.
  EXPECT_EQ(reports, (Texts{snapshot, "same bytes"}));
  const MediaFile image = ReadMediaFile(snapshot);
  ASSERT_TRUE(Plays(image, 1, 0));
  EXPECT_EQ(image.video[0].width, 320);
  EXPECT_EQ(image.video[0].Numbers(), std::vector{29});
}

} // namespace
} // namespace orva::test
