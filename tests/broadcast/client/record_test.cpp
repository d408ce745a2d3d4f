/*
 * Tests how a streaming client records what it receives: which frames land in which file, what is
 * reported as finished or failed, and how disk faults and damaged audio are borne. A numbered clip
 * is written to disk, served over the web and played by a client. The tests then read the recorded
 * files back and compare frame numbers, tone and reports with what was sent. A failure of the
 * client is the normal end of a run, so most tests wait for it before they look at the files.
 */
#include "tests/broadcast/client/host.h"
#include "tests/broadcast/client/peers.h"
#include "tests/support/faulty_disk.h"

namespace orva::test::client {
namespace {

class ClientRecording : public testing::Test {
 protected:
  // Frames carry their numbers, so a file shows exactly which part of the stream it holds. The 75
  // frames last 3 seconds.
  std::string Serve(const std::string& options = H264 + "-c:a aac") {
    NumberedClip{.options = options, .frames = 75}.Write(peers.File("clip.ts"));
    return peers.ServeWeb() + "/clip.ts";
  }
  Peers peers;
};

// The controls are called inside the packet callback, so that they fall on known frames. Key frames are 10 apart. The
// pause ends with frames that have come late.
TEST_F(ClientRecording, StartPauseAndSegmentTakeEffectAtKeyFrames) {
  Client client(Serve());
  const std::string names[] = {peers.File("first.mp4"), peers.File("second.ts")};
  client.onVideoPacket = [&](int count, bool) {
    if (count == 3) {
      EXPECT_EQ(
          ORVA_START_BROADCAST_CLIENT_CLONE_RECORD(client, 0, names[0].c_str(), names[1].c_str(), 0, 0, 0, 0, 0, 0, ""),
          0u);
    }
    if (count == 20) ORVA_PAUSE_BROADCAST_CLIENT_RECORD(client, 0);
    // At 25 frames per second, 400 ms hold back about ten frames, so key frame 40, where the
    // recording resumes, is among the late ones.
    if (count == 38) std::this_thread::sleep_for(std::chrono::milliseconds(400));
    if (count == 39) ORVA_RESUME_BROADCAST_CLIENT_RECORD(client, 0);
    if (count == 53) ORVA_SEGMENT_BROADCAST_CLIENT_RECORD(client, 0);
    // Ends the run before the clip's own end, which leaves the second segment with frames 60 to
    // 69.
    return count >= 70 ? ORVA_CLIENT_DROP : 0;
  };
  client.Start();
  ASSERT_TRUE(client.WaitForFailure());
  client.FinishRecording(names[0]);
  EXPECT_EQ(client.Seen().numbers, Counting(0, 70));

  // A start at count 3 waits for key frame 10. The pause leaves out 20 to 39, and the segment
  // asked for at 53 begins at 60, so the first file holds 10 to 19 and 40 to 59.
  std::vector<int> expected = Counting(10, 10);
  for (const int number : Counting(40, 20)) expected.push_back(number);
  const std::vector<std::string> finished = client.Seen().finishedFiles;
  // Two clones with two segments each.
  ASSERT_EQ(finished.size(), 4u);
  for (const std::string& name : finished) {
    const MediaFile file = ReadMediaFile(name);
    ASSERT_TRUE(Plays(file, 1, 1)) << name;
    EXPECT_EQ(file.video[0].Numbers(), name == names[0] || name == names[1] ? expected : Counting(60, 10)) << name;
  }
}

TEST_F(ClientRecording, ADiskThatHangsHoldsUpNeitherTheReceptionNorTheStop) {
  FaultyDisk disk;
  if (!disk.IsMounted()) GTEST_SKIP() << "a file system can't be mounted here";
  Client client(Serve());
  client.onVideoPacket = [&](int count, bool) {
    if (count == 3) {
      EXPECT_EQ(client.Record(disk.File("a.mp4")), 0u);
    }
    if (count == 30) disk.Hang(disk::All);
    if (count == 40) ORVA_SEGMENT_BROADCAST_CLIENT_RECORD(client, 0);
    return 0;
  };
  client.Start();
  ASSERT_TRUE(client.WaitForFailure());
  EXPECT_EQ(client.Seen().numbers, Counting(0, 75));
  // The disk still hangs, so the stop has to give up at its limit of 50. The second stop, after
  // the disk is healed, waits for the rest.
  EXPECT_EQ(ORVA_STOP_BROADCAST_CLIENT_RECORD(client, 0, 0, 50), ORVA_STATUS_TIMED_OUT);
  disk.Heal();
  EXPECT_EQ(ORVA_STOP_BROADCAST_CLIENT_RECORD(client, 0, 0, LongWait), 0u);
  std::vector<int> numbers;
  for (const std::string& name : client.Seen().finishedFiles)
    std::ranges::copy(ReadMediaFile(name).video.at(0).Numbers(), std::back_inserter(numbers));
  // Joined in the order of their reports, the segments must give 10 to 74 without a gap or a
  // repeat, although the disk hung across the cut.
  EXPECT_EQ(numbers, Counting(10, 65));
}

TEST_F(ClientRecording, AudioAloneIsRecordedAtOnceAndConvertedForItsContainer) {
  // The first output swallows the video, so the served file gets the audio alone.
  Client client(Serve("-map 0 -f null - -map 1 -c:a mp2"));
  client.RecordOnceConnected(peers.File("record.wav"));
  client.Start();
  ASSERT_TRUE(client.WaitForFailure());
  EXPECT_EQ(client.Seen().formats, (std::vector{Format{0, 0, 0, 0, ORVA_AUDIO_MP2, 2, 16, 48000}}));
  const MediaFile file = client.FinishRecording(peers.File("record.wav"));
  ASSERT_TRUE(Plays(file, 0, 1));
  // With no key frame to wait for, the full 3 seconds are kept.
  EXPECT_NEAR(file.audio[0].Seconds(), 3, 0.05);
  EXPECT_GT(AmplitudeAt(file.audio[0].samples[1], 48000, NumberedClip::ToneHertz), 0.4);
}

TEST_F(ClientRecording, AFileThatWasDeletedIsReportedAsLostEvenAfterTheDestroy) {
  Client client(Serve());
  client.RecordOnceConnected(peers.File("record.mp4"));
  client.Start();
  ASSERT_TRUE(client.WaitForFrame(0));
  ASSERT_TRUE(std::filesystem::remove(peers.File("record.mp4")));
  ORVA_DESTROY_BROADCAST_CLIENT(client);
  // The report may come after the destroy has returned, hence the wait.
  EXPECT_TRUE(WaitUntil([&] { return client.Seen().failedFiles == std::vector{peers.File("record.mp4")}; }));
  EXPECT_TRUE(client.Seen().finishedFiles.empty());
}

TEST_F(ClientRecording, AFileThatCannotBeCreatedFailsTheStartAndIsNotReported) {
  Client client(Serve());
  client.Start();
  ASSERT_TRUE(client.WaitForFrame(0));
  // clip.ts is a regular file, so nothing can be created beneath it.
  const std::string good = peers.File("good.mp4"), bad = peers.File("clip.ts/bad.mp4");
  EXPECT_EQ(ORVA_START_BROADCAST_CLIENT_CLONE_RECORD(client, 0, good.c_str(), bad.c_str(), 0, 0, 0, 0, 0, 0, nullptr),
            ORVA_STATUS_FAILED);
  void* growingFile = nullptr;
  EXPECT_EQ(ORVA_START_BROADCAST_CLIENT_TIMESHIFT_RECORD(client, 0, good.c_str(), &growingFile, 0, 0, 0, 0, nullptr),
            0u);
  EXPECT_NE(growingFile, nullptr);
  ORVA_STOP_BROADCAST_CLIENT_RECORD(client, 0, 0, LongWait);
  // The name appears once, for the second recording. The failed start, which named the same file,
  // has left no report.
  EXPECT_EQ(client.Seen().finishedFiles, std::vector{good});
}

TEST_F(ClientRecording, AStartThatIsRefusedLateSparesAnOlderFile) {
  FaultyDisk disk;
  if (!disk.IsMounted()) GTEST_SKIP() << "a file system can't be mounted here";
  const std::string older = peers.directory.Write("a.mp4", "older");
  Client client(Serve());
  client.Start();
  ASSERT_TRUE(client.WaitForFrame(0));
  disk.Hang(disk::Look);
  // The start below blocks on the hanging disk, so another thread has to turn the hang into a
  // failure.
  std::jthread disturber([&] {
    EXPECT_TRUE(client.WaitForFrame(25)); // two key frames have come
    disk.Fail(disk::Open, EACCES);
  });
  EXPECT_EQ(ORVA_START_BROADCAST_CLIENT_CLONE_RECORD(client, 0, older.c_str(), disk.File("b.mp4").c_str(), 0, 0, 0, 0,
                                                     0, 0, nullptr),
            ORVA_STATUS_FAILED);
  // Still the five bytes of "older": the refused start has not truncated the file.
  EXPECT_EQ(ReadFile(older).size(), 5u);
}

TEST_F(ClientRecording, AStartThatFailsLateSparesTheNextRecording) {
  FaultyDisk disk;
  if (!disk.IsMounted()) GTEST_SKIP() << "a file system can't be mounted here";
  Client client(Serve());
  client.Start();
  ASSERT_TRUE(client.WaitForFrame(0));
  disk.Hang(disk::Look);
  std::jthread lateFailure([&] { EXPECT_EQ(client.Record(disk.File("a.mp4")), ORVA_STATUS_FAILED); });
  // Makes sure that the first start is already stuck on the disk before the second one begins.
  ASSERT_TRUE(disk.WaitForFault());
  std::jthread disturber([&] {
    EXPECT_TRUE(client.WaitForFrame(15));
    disk.Fail(disk::Open, EACCES);
  });
  const std::string good = peers.File("good.mp4");
  EXPECT_EQ(client.Record(good), 0u);
  ASSERT_TRUE(client.WaitForFailure());
  EXPECT_TRUE(Plays(client.FinishRecording(good), 1, 1));
}

// Browsers count the samples of such a file. One packet in five is missing here, or its stamp is late by 70 ms.
TEST_F(ClientRecording, AudioBehindLostOrLatePacketsKeepsItsPlaceAlsoWhereSamplesAreCounted) {
  constexpr int Frames = 100, ToneFrame = 75;
  // The expression is n modulo 5, negated: n = 10 gives 0 and is dropped, n = 7 gives 2 and is
  // kept.
  const std::string loses = "-bsf:a 'noise=drop=not(n-5*floor(n/5))' ", muLaw = "-c:a pcm_mulaw -ar 8000 -ac 1";
  const std::string url = peers.ServeWeb() + "/clip.mkv";
  // Packets 4, 9, 14 and so on are stamped late. 7680 samples last 160 ms at 48 kHz, longer than
  // the 70 ms, so the stamps stay in order.
  const std::string late = "-af asetnsamples=7680 -bsf:a 'setts=TS+70*not(N-4-5*floor((N-4)/5))' ";
  for (const std::string& options : {loses + "-c:a aac", loses + muLaw, late + muLaw}) {
    SCOPED_TRACE(options);
    NumberedClip{.options = H264 + options, .frames = Frames, .toneStart = double(ToneFrame) / NumberedClip::FrameRate}
        .Write(peers.File("clip.mkv"));
    Client client(url);
    client.RecordOnceConnected(peers.File("record.mp4"));
    client.Start();
    ASSERT_TRUE(client.WaitForFailure());
    const MediaFile file = client.FinishRecording(peers.File("record.mp4"));
    ASSERT_TRUE(Plays(file, 1, 1));
    EXPECT_EQ(file.video[0].Numbers(), Counting(0, Frames));
    // The tone starts with frame 75, at 3 seconds. If the gaps were closed up, a fifth of the
    // sound before it would be missing and it would come about 0.6 seconds early, far beyond the
    // 0.08 allowed.
    EXPECT_NEAR(ToneLag(file.video[0], file.audio[0], ToneFrame), 0, 0.08);
  }
}

} // namespace
} // namespace orva::test::client
