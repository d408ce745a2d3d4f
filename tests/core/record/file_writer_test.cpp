/*
 * Feeds numbered clips to a record-file writer and reads the finished files back, so that lost,
 * repeated or shifted frames show in their numbers and times. A test starts the writer with a
 * request, feeds it packets and stops it, and only then reads, because the stop waits until the
 * file is finished. The done callback runs as part of that close, and tests that block in it hold
 * the close open. Segments, failed cuts and callbacks are checked through the names and contents
 * left in a temporary directory.
 */
#include "core/api/status.h"
#include "core/open_files.h"
#include "core/runtime/clock.h"
#include "engine/bitstream.h"
#include "include/orva/media.h"
#include "tests/core/record/clip_writer.h"
#include "tests/support/file_size_limit.h"
#include "tests/support/process.h"
#include "tests/support/wait.h"

#include <thread>

namespace orva::test {
namespace {

using Names = std::vector<std::string>;
// Tolerance in seconds: times within 3 ms of each other count as the same.
constexpr double Together = 0.003;
// A clock far from zero, which shows that times in a file count from the start of the recording
// and not from the owner's clock.
constexpr int64_t SomeClock = 987654 * OneSecond;

// Makes a name with the current year comparable: 2024.wav and 2031.wav both become 9999.wav.
std::string WithDigitsAsNines(std::string name) {
  std::ranges::replace_if(
      name, [](char letter) { return std::isdigit(letter); }, '9');
  return name;
}

class FileWriter : public testing::Test {
 protected:
  MediaFile Read(const std::string& name) const { return ReadMediaFile(directory.File(name)); }
  // A missing track gives an empty list, so the caller's comparison fails instead of reading past
  // the tracks. Errors in the file are reported here but don't end the test.
  std::vector<int> FrameNumbers(const std::string& name, size_t track = 0) const {
    const MediaFile file = Read(name);
    EXPECT_EQ(file.errors, Names()) << name;
    return track < file.video.size() ? file.video[track].Numbers() : std::vector<int>();
  }

  // Calls `onDone` with the name of each finished file.
  void OnDone(DoneCallback callback) { writer.SetDoneCallback(std::move(callback)); }
  // Hands on the bytes without their time. The view refers to the writer's buffer, so a callback
  // that wants to keep the bytes copies them.
  void OnMedia(std::function<void(std::string_view)> callback) {
    writer.SetMediaCallback([callback](double, uint8_t* data, uint32_t length) {
      callback({reinterpret_cast<char*>(data), length});
    });
  }

  // The writer is destroyed before the directory, since members go in reverse order, so a
  // recording that is still open can end while its folder exists.
  const TemporaryDirectory directory;
  ClipWriter writer;
};

TEST_F(FileWriter, CorrectsTheAudioFormatForTheContainer) {
  const std::tuple<const char*, uint32_t, uint32_t> cases[] = {
      {"a.avi", audio::Aac, audio::Pcm}, {"a", audio::Aac, audio::Aac},
      {"wav", audio::Mp3, audio::Pcm},   {"a.mp4", audio::AacAdts, audio::Aac},
      {"a.mov", audio::Pcm, audio::Pcm}, {"a.ts", audio::Pcm, audio::AacAdts},
      {"a.flv", audio::Mp3, audio::Mp3}, {"a.m3u8", audio::Aac, audio::AacAdts},
      {"a.mp3", audio::Aac, audio::Mp3}, {"a.jux", audio::Mp2, audio::Mp2}};
  // A known ending decides even without its dot, as in "wav". Names without a known ending, "a"
  // and "a.jux", keep the format they came with.
  for (const auto& [name, format, corrected] : cases)
    EXPECT_EQ(writer.CheckCreateParameters(name, video::H264, format), corrected) << name;
}

TEST_F(FileWriter, AStartThatFailsLeavesNothingBehind) {
  const Clip clip(color::H264, audio::Aac, 15);
  // In order: no name, a missing folder, a name too long for a file, raw video under an unknown
  // ending, a codec that this container refuses, and an unknown format.
  const FileRequest refused[] = {{.name = ""},
                                 {.name = directory.File("missing/a.mp4")},
                                 {.name = directory.File(std::string(3000, 'a'))},
                                 {.name = directory.File("a.jux"), .videoFormat = video::Raw},
                                 {.name = directory.File("a.flv"), .videoFormat = video::H265},
                                 {.name = directory.File("a.mp4"), .videoFormat = 999}};
  for (const FileRequest& request : refused) {
    EXPECT_FALSE(writer.Start(clip, request)) << request.name;
    EXPECT_FALSE(writer.IsOpen());
    EXPECT_TRUE(writer.Feed(clip)) << "without a recording there is nothing to do";
  }
  // Not even an empty file may remain, whichever check refused the request.
  EXPECT_EQ(directory.Names(), Names());
}

TEST_F(FileWriter, OneFileHasOneWriterAndARestartWaitsForIt) {
  const Clip first(color::H264, NoAudio, 60), second(color::H264, NoAudio, 20);
  ASSERT_TRUE(writer.Start(first, {.name = directory.File("a.mp4")}) && writer.Feed(first));
  // Another spelling of the same path must not get around the claim that the first writer holds.
  EXPECT_FALSE(ClipWriter().Start(second, {.name = directory.File("./a.mp4")}));
  // The returned close is not waited for, so the Start below meets a file that may still be
  // finishing and has to wait for it. The 20 frames at the end prove that the second recording
  // replaced the first.
  writer.Close(false);
  ASSERT_TRUE(writer.Start(second, {.name = directory.File("a.mp4")}) && writer.Feed(second) && writer.Stop());
  EXPECT_EQ(FrameNumbers("a.mp4"), Counting(0, 20));
}

// There may be thousands of them, on a network share.
TEST_F(FileWriter, ARestartDoesNotWaitForTheSegmentsOfAnOldRecordingToGetOtherNames) {
  // a.7.mp4 stands for a segment of an earlier recording with the same name, which a new recording
  // moves out of its way.
  for (const char* name : {"a.mp4", "a.7.mp4"}) directory.Write(name, "");
  const FileClaim::Owner other = FileClaim::NobodyElse();
  // The recording before is still renaming some.
  std::optional<FileClaim> held = FileClaim::ForFile(directory.File("a.old.mp4"), other);
  // The foreign claim on a.old.mp4 now looks like a recording that is about to finish, which keeps
  // the renaming waiting while both recordings below run to their end.
  other->MarkFinishing(/*callsBack=*/false);
  for (const int frames : {60, 20}) {
    const Clip clip(color::H264, NoAudio, frames);
    ASSERT_TRUE(writer.Start(clip, {.name = directory.File("a.mp4"), .segmentSeconds = 60}) && writer.Feed(clip) &&
                writer.Stop());
    EXPECT_EQ(FrameNumbers("a.mp4"), Counting(0, frames));
  }
  // With the claim gone the old segment can move to a.old.7.mp4. That happens in the background,
  // so the test polls for it.
  held.reset();
  EXPECT_TRUE(WaitUntil([&] { return directory.Names() == Names{"a.mp4", "a.old.7.mp4"}; }));
}

// ---- Times

TEST_F(FileWriter, PutsAudioAndVideoOnOneTimeline) {
  // The expected lag is the audio's clock offset plus its own offset minus the video's: with
  // offsets of 0.2 and 0.5 the audio comes 0.3 seconds after the video.
  struct Case {
    const char* what;
    int64_t audioClock; // offset against the video's clock
    double videoOffset, audioOffset, lag;
  };
  const Case cases[] = {{"one clock", 0, 0, 0, 0},
                        {"audioOnly that begins later", OneSecond / 4, 0, 0, 0.25},
                        {"audioOnly that began before", -OneSecond / 10, 0, 0, -0.1},
                        {"offsets", 0, 0.2, 0.5, 0.3},
                        {"an offset below zero", 0, 0, -0.2, -0.2}};
  const Clip clip(color::H264, audio::Aac, 60, 2);
  for (const Case& c : cases) {
    for (const char* name : {"a.mp4", "a.ts"}) {
      SCOPED_TRACE(std::string(c.what) + " in " + name);
      ASSERT_TRUE(writer.Start(
          clip, {.name = directory.File(name), .videoOffset = c.videoOffset, .audioOffset = c.audioOffset}));
      for (const ClipPacket& sample : clip.packets)
        ASSERT_TRUE(writer.Feed(sample, SomeClock + (sample.isVideo ? 0 : c.audioClock)));
      writer.Stop();
      const MediaFile file = Read(name);
      ASSERT_TRUE(Plays(file, 1, 1));
      EXPECT_EQ(file.video[0].Numbers(), Counting(0, 60));
      EXPECT_NEAR(AudioLag(file.video[0], file.audio[0]), c.lag, Together);
      EXPECT_GE(file.audio[0].Seconds(), 2) << "none of it is cut off";
      // The largest offset is 0.5 seconds and the clip lasts 2, so 2.5 seconds are due, and the
      // rest is tolerance.
      EXPECT_LT(file.seconds, 2.6);
    }
  }
}

TEST_F(FileWriter, MakesTimesFromCountsWhenAsked) {
  for (const uint32_t audioOnly : {audio::Pcm, audio::Aac, audio::Mp3}) {
    Clip clip(color::H264, audioOnly, 60);
    // Audio times are stretched to three times their length. If the writer used them, the audio
    // would last 6 seconds instead of 2, so the checks below pass only when it counts samples.
    for (ClipPacket& sample : clip.packets)
      if (!sample.isVideo) sample.pts = sample.dts *= 3;
    const uint32_t flags = ORVA_RECORD_VIDEO_IDEAL_TIME | ORVA_RECORD_AUDIO_IDEAL_TIME;
    ASSERT_TRUE(writer.Start(clip, {.name = directory.File("a.mp4"), .flags = flags}) && writer.Feed(clip));
    double seconds = 0;
    uint64_t expected = 0, written = 0;
    EXPECT_TRUE(writer.GetRecordedDuration(0, &seconds, &expected, &written));
    EXPECT_EQ(seconds, 2);
    // Two seconds of 16-bit stereo at 4 bytes for each sample frame. The amount is that of decoded
    // audio for compressed formats as well.
    EXPECT_EQ(expected, 2 * ClipPacketRate * 4);
    EXPECT_NEAR(written, expected, 10000);
    writer.Stop();
    const MediaFile file = Read("a.mp4");
    ASSERT_TRUE(Plays(file, 1, 1));
    EXPECT_NEAR(file.seconds, 2, 0.06);
    EXPECT_NEAR(AudioLag(file.video[0], file.audio[0]), 0, Together);
  }
}

TEST_F(FileWriter, AudioIsCorrectedAtEveryTwentiethFrameThatComes) {
  Clip clip(color::H264, audio::Pcm, 80);
  // Drops every second video frame and keeps all the audio. By count, the 40 frames left last 1.33
  // seconds, while the audio lasts 2.67, so the two drift apart as they are fed.
  std::erase_if(clip.packets, [count = 0](auto& sample) mutable { return sample.isVideo && count++ % 2; });
  const uint32_t flags = ORVA_RECORD_VIDEO_IDEAL_TIME | ORVA_RECORD_AUDIO_IDEAL_TIME;
  ASSERT_TRUE(writer.Start(clip, {.name = directory.File("a.mp4"), .flags = flags}) && writer.Feed(clip));
  // Each of the results may be left out with a null pointer.
  EXPECT_TRUE(writer.GetRecordedDuration(0, nullptr, nullptr, nullptr));
  writer.Stop();
}

TEST_F(FileWriter, MembersOfAGroupBeginAsLateAsTheyCame) {
  // A clock that stands still makes the arrival time exact: packets come half a second after
  // `start`, however long the threads take.
  SetClockSource([] { return SomeClock + OneSecond / 2; });
  const int64_t start = int64_t(ORVA_QUERY_SYSTEM_TIME()) - OneSecond / 2;
  const Clip clip(color::H264, audio::Aac);
  ASSERT_TRUE(writer.Start(clip, {.name = directory.File("a.mp4"), .videoStreams = 2, .audioStreams = 2}));
  writer.SetStartReference(0, start);
  writer.SetStartReference(1, start);
  {
    const auto member = [&](uint32_t stream, int64_t memberClock) {
      for (const ClipPacket& sample : clip.packets) EXPECT_TRUE(writer.Feed(sample, memberClock, stream));
    };
    // Stream 0 has times on the media clock and begins at its stated 0.2 seconds. Stream 1 counts
    // from zero on a clock of its own, so its place comes from its arrival at 0.5. Both threads
    // are joined at the end of this block, before the clock source is reset.
    const std::jthread onMediaClock(member, 0, start + OneSecond / 5), onItsOwn(member, 1, 0);
  }
  SetClockSource(nullptr);
  writer.Stop();
  const MediaFile file = Read("a.mp4");
  ASSERT_TRUE(Plays(file, 2, 2));
  EXPECT_NEAR(file.video[0].frames.at(0).time, 0.2, Together);
  EXPECT_NEAR(file.video[1].frames.at(0).time, 0.5, Together);
  for (const int stream : {0, 1}) EXPECT_NEAR(AudioLag(file.video[stream], file.audio[stream]), 0, Together);
}

TEST_F(FileWriter, ACopyBeginsAtItsFirstKeyFrame) {
  const Clip clip(color::H264, audio::Aac);
  // The packets before 0.1 seconds are held back below, and with them the first key frame. The
  // copy can't begin with frames that refer to it, so the file starts at frame 15, moved to time
  // zero with its audio still in step.
  ASSERT_TRUE(writer.Start(clip, {.name = directory.File("a.mp4"), .flags = PassThroughFlag, .failSafe = true}));
  for (const ClipPacket& sample : clip.packets)
    ASSERT_TRUE(sample.dts < OneSecond / 10 || writer.Feed(sample, SomeClock));
  writer.Stop();
  const MediaFile file = Read("a.mp4");
  ASSERT_TRUE(Plays(file, 1, 1));
  EXPECT_EQ(file.video[0].Numbers(), Counting(ClipGop, 60 - ClipGop));
  EXPECT_LT(file.video[0].frames[0].time, 0.03);
  EXPECT_NEAR(AudioLag(file.video[0], file.audio[0]), 0, Together);
}

TEST_F(FileWriter, MetadataKeepsItsPlaceBesideTheFrames) {
  const Clip clip(color::H264, NoAudio);
  ASSERT_TRUE(writer.Start(clip, {.name = directory.File("a.mp4")}) && writer.Feed(clip, SomeClock));
  EXPECT_TRUE(writer.SetMetadata(reinterpret_cast<const uint8_t*>("note"), 4, SomeClock + OneSecond));
  writer.Stop();
  const MediaFile file = Read("a.mp4");
  ASSERT_EQ(file.data.size(), 2u);
  // The track begins with a sample of four zero bytes, so the note is the second one and keeps its
  // time of one second.
  EXPECT_EQ(file.data[0].bytes, std::string(4, '\0'));
  EXPECT_EQ(file.data[1].bytes, "note");
  EXPECT_NEAR(file.data[1].time, 1, Together);
}

// ---- Segments

TEST_F(FileWriter, CutsAtWholeMultiplesLosesNothingAndReplacesNoFile) {
  // The limits are multiples counted from the start of the recording, not from the last cut. The
  // key frame at 1.0 second is the first after 0.7, and the next cut comes at 1.5, the first after
  // 1.4; counting 0.7 from the last cut would give 2.0.
  const Clip clip(color::H264, audio::Pcm, 90);
  for (const std::string ending : {".mp4", ".avi", ".asf"}) {
    SCOPED_TRACE(ending);
    // This name is taken, so the third segment skips the number 2 and becomes a.3.
    directory.Write("a.2" + ending, "older");
    ASSERT_TRUE(writer.Start(clip, {.name = directory.File("a" + ending), .segmentSeconds = 0.7}));
    ASSERT_TRUE(writer.Feed(clip, SomeClock) && writer.Stop());
    // Key frames come every half second: the first at or after 0.7, 1.4, 2.1.
    const std::tuple<const char*, int, int> segments[] = {
        {"a", 0, 30}, {"a.1", 30, 15}, {"a.3", 45, 30}, {"a.4", 75, 15}};
    size_t audioFrames = 0;
    for (const auto& [name, first, count] : segments) {
      const MediaFile file = Read(name + ending);
      ASSERT_TRUE(Plays(file, 1, 1)) << name;
      EXPECT_EQ(file.video[0].Numbers(), Counting(first, count));
      EXPECT_NEAR(file.video[0].frames[0].time, 0, Together);
      audioFrames += file.audio[0].samples[0].size();
    }
    // PCM is stored without loss, so the segments together must hold exactly the three seconds
    // that were fed.
    EXPECT_EQ(audioFrames, 3 * ClipPacketRate);
    EXPECT_EQ(ReadText(directory.File("a.2" + ending)), "older");
  }
}

TEST_F(FileWriter, CutsOnRequestAndKeepsAudioThatLagsBehindTheCut) {
  const Clip videoOnly(color::H264, NoAudio), audioOnly(NoVideo, audio::Aac), both(color::H264, audio::Aac, 1);
  std::vector<ClipPacket> samples = videoOnly.packets;
  samples.insert(samples.end(), audioOnly.packets.begin(), audioOnly.packets.end());
  // Changes only the order of arrival: audio is sorted as if it were 0.2 seconds later, while its
  // timestamps stay as they are. At the cut, audio from before it is therefore still to come.
  std::ranges::stable_sort(samples, {}, [](const ClipPacket& s) { return s.dts + !s.isVideo * OneSecond / 5; });
  for (const std::string ending : {".mp4", ".flv", ".ts"}) {
    ASSERT_TRUE(writer.Start(both, {.name = directory.File("a" + ending)}));
    for (const ClipPacket& sample : samples) {
      // The request comes at 0.1 seconds, but the file changes at the next key frame, frame 15 at
      // 0.5 seconds.
      if (sample.isVideo && sample.dts == OneSecond / 10) writer.RequestSegment();
      ASSERT_TRUE(writer.Feed(sample));
    }
    writer.Stop();
    const MediaFile first = Read("a" + ending), second = Read("a.1" + ending);
    ASSERT_TRUE(Plays(first, 1, 1) && Plays(second, 1, 1)) << ending;
    EXPECT_EQ(second.video[0].Numbers(), Counting(ClipGop, 60 - ClipGop));
    EXPECT_NEAR(AudioLag(second.video[0], second.audio[0]), 0, Together) << ending;
    EXPECT_GE(first.audio[0].Seconds() + second.audio[0].Seconds(), 2) << ending;
  }
  // Transport streams go on where the one before ended.
  const MediaFile joined = ReadMediaFile(
      directory.Write("joined.ts", ReadText(directory.File("a.ts")) + ReadText(directory.File("a.1.ts"))));
  ASSERT_TRUE(Plays(joined, 1, 1));
  // Frames 0 to 59 span 59 intervals, about 1.97 seconds. A second file that began again at zero
  // would break this across the join.
  EXPECT_NEAR(joined.video[0].frames.at(59).time - joined.video[0].frames[0].time, 59.0 / ClipRate, Together);
}

TEST_F(FileWriter, CutsAudioBySizeUnderNamesThatACoarseTemplateWouldRepeat) {
  const Clip clip(NoVideo, audio::Pcm, 30); // 60 blocks of 3200 bytes: the 32nd would fill 100 KB
  // Both segments fall into the same year, so the second needs a number to get a name of its own.
  // It sorts first, because 1 comes before w.
  ASSERT_TRUE(writer.Start(clip, {.name = directory.File("$Y.wav"), .segmentKilobytes = 100}));
  ASSERT_TRUE(writer.Feed(clip) && writer.Stop());
  const Names names = directory.Names();
  ASSERT_EQ(names.size(), 2u);
  EXPECT_EQ(WithDigitsAsNines(names[1]), "9999.wav");
  EXPECT_EQ(names[0], names[1].substr(0, 4) + ".1.wav");
  // 31 blocks are 99200 bytes, and one more would make 102400, the full 100 KB. A block has 800
  // sample frames of 4 bytes.
  EXPECT_EQ(Read(names[1]).audio.at(0).samples[0].size(), 31 * 800u);
  EXPECT_EQ(Read(names[0]).audio.at(0).samples[0].size(), 29 * 800u);
}

TEST_F(FileWriter, SegmentsPlayWhenParameterSetsCameOnlyOnce) {
  constexpr uint8_t SequenceSet = 7, PictureSet = 8;
  // One round removes the key frame's units up to its sequence set and leaves the picture set, the
  // other removes both. The writer has to supply what is missing from the sets it saw at the
  // start.
  for (const uint8_t lastMissing : {SequenceSet, PictureSet}) {
    Clip clip(color::H264, NoAudio, 30);
    std::vector<uint8_t>& keyFrame = clip.packets[ClipGop].data;
    Bytes rest = keyFrame;
    while ((NextUnit(rest)[0] & 31) != lastMissing) continue;
    // `rest` is what follows the unit just found. The low five bits of an H.264 unit's first byte
    // are its type.
    keyFrame.erase(keyFrame.begin(), keyFrame.end() - rest.size());
    ASSERT_TRUE(writer.Start(clip, {.name = directory.File("a.mp4"), .segmentSeconds = 0.5}));
    ASSERT_TRUE(writer.Feed(clip) && writer.Stop());
    EXPECT_EQ(FrameNumbers("a.1.mp4"), Counting(ClipGop, ClipGop)) << int(lastMissing);
  }
}

TEST_F(FileWriter, SegmentsPlayWhenNewParameterSetsCameInAPacketOfTheirOwn) {
  constexpr uint8_t PictureSet = 8;
  const Clip before(color::H264, NoAudio, ClipGop);
  // B-frames give this clip other parameter sets than `before`, whose frames replace its first
  // group below. A segment that got the sets from the start of the recording would not decode.
  Clip clip(color::H264, NoAudio, 3 * ClipGop, /*bFrames=*/2);
  std::vector<uint8_t>& keyFrame = clip.packets[ClipGop].data;
  Bytes rest = keyFrame;
  while ((NextUnit(rest)[0] & 31) != PictureSet) continue;
  const auto end = keyFrame.end() - ptrdiff_t(rest.size());
  ClipPacket sets = clip.packets[ClipGop];
  // The packet has the key frame's time but no picture, so it must not pass for a place to cut.
  sets.isKeyFrame = false;
  sets.data.assign(keyFrame.begin(), end);
  // Neither later key frame carries sets now. The second segment has them just before its key
  // frame, and the third, from frame 30, depends on the writer remembering them.
  for (const uint32_t index : {ClipGop, 2 * ClipGop}) {
    std::vector<uint8_t>& data = clip.packets[index].data;
    data.erase(data.begin(), data.begin() + ptrdiff_t(sets.data.size()));
  }
  std::ranges::copy(before.packets, clip.packets.begin());
  clip.packets.insert(clip.packets.begin() + ClipGop, sets);
  ASSERT_TRUE(writer.Start(clip, {.name = directory.File("a.mp4"), .segmentSeconds = 0.5}));
  ASSERT_TRUE(writer.Feed(clip) && writer.Stop());
  EXPECT_EQ(FrameNumbers("a.2.mp4"), Counting(2 * ClipGop, ClipGop));
}

TEST_F(FileWriter, EachStreamOfAGroupChangesFilesAtItsOwnKeyFrame) {
  constexpr size_t Behind = 7;
  const Clip clip(color::H264, NoAudio);
  ASSERT_TRUE(writer.Start(clip, {.name = directory.File("a.mp4"), .videoStreams = 2, .segmentSeconds = 1}));
  for (size_t i = 0; i < clip.packets.size(); ++i) {
    ASSERT_TRUE(writer.Feed(clip.packets[i]));
    // Stream 1 gets the same frames seven steps later, with a clock that moves their times just as
    // far. Its frame 30 arrives when stream 0 is at frame 37, so for those steps the old and the
    // new file are both in use. The last seven frames are not fed, which leaves it 23 in the
    // second file.
    ASSERT_TRUE(i < Behind || writer.Feed(clip.packets[i - Behind], Behind * OneSecond / ClipRate, 1));
  }
  writer.Stop();
  EXPECT_EQ(FrameNumbers("a.mp4", 1), Counting(0, 30));
  EXPECT_EQ(FrameNumbers("a.1.mp4", 0), Counting(30, 30));
  EXPECT_EQ(FrameNumbers("a.1.mp4", 1), Counting(30, 30 - Behind));
}

TEST_F(FileWriter, AFailedCutIsReportedUntilAFileCanBeOpenedAgain) {
  const Clip clip(color::H264, NoAudio);
  std::filesystem::create_directory(directory.File("here"));
  ASSERT_TRUE(writer.Start(clip, {.name = directory.File("here/a.ts"), .segmentSeconds = 0.5}));
  // The open file moves along with its folder and is written to its end under "gone", but the next
  // segment finds no folder to be created in.
  std::filesystem::rename(directory.File("here"), directory.File("gone"));
  for (uint32_t i = 0; i < 3 * ClipGop; ++i) {
    // The folder is back at frame 20, yet a new file can only begin with the key frame at 30.
    if (i == ClipGop + 5) std::filesystem::create_directory(directory.File("here"));
    if (i == ClipGop) { // the file's thread finds out, while packets wait for it
      EXPECT_TRUE(WaitUntil([&] { return !writer.Feed(clip.packets[i]); }));
    } else if (i == 2 * ClipGop) { // what waits for the next file may be lost as well
      writer.Feed(clip.packets[i]);
      EXPECT_EQ(WaitForFile(writer.Component(), std::chrono::seconds(10)), FileOpening::Done);
    } else {
      // Frames 16 to 29 have no file to go to and must be refused; those of the first and third
      // group must be accepted.
      EXPECT_EQ(writer.Feed(clip.packets[i]), i / ClipGop != 1) << i;
    }
  }
  writer.Stop();
  EXPECT_EQ(FrameNumbers("gone/a.ts"), Counting(0, ClipGop));
  // The failed attempt used up no number, so this file is a.1 and not a.2.
  EXPECT_EQ(FrameNumbers("here/a.1.ts"), Counting(2 * ClipGop, ClipGop));
}

TEST_F(FileWriter, SegmentsReachTheMediaCallbackInOrder) {
  const Clip clip(color::H264, audio::Aac, 120);
  std::string received;
  OnMedia([&](std::string_view bytes) {
    received += bytes;
    writer.FileName(); // a host may call us from here
  });
  // A name that is nothing but an ending selects the container, and the data goes to the callback
  // alone. Four seconds cut every 0.5 make eight segments, which must join into one stream.
  ASSERT_TRUE(writer.Start(clip, {.name = ".TS", .segmentSeconds = 0.5}) && writer.Feed(clip));
  writer.Stop();
  directory.Write("received.ts", received);
  EXPECT_EQ(FrameNumbers("received.ts"), Counting(0, 120));
  EXPECT_FALSE(std::filesystem::exists(".TS"));
}

// ---- Closing

TEST_F(FileWriter, MovesAFileToItsCloseTimeButNeverOverAnother) {
  const Clip clip(color::H264, NoAudio, 15);
  Names reported;
  for (int round = 0; round < 2; ++round) {
    ASSERT_TRUE(writer.Start(clip, {.name = directory.File("%Y.flv")}) && writer.Feed(clip));
    OnDone([&](const char* name) { reported.push_back(name); });
    writer.Stop();
  }
  // The callback gets the name as requested, because the placeholder is filled in only afterwards,
  // when the file moves. In the second round that name is taken, so the file gets a number.
  EXPECT_EQ(reported, Names(2, directory.File("%Y.flv")));
  const Names names = directory.Names();
  ASSERT_EQ(names.size(), 2u);
  EXPECT_EQ(WithDigitsAsNines(names[1]), "9999.flv");
  for (const std::string& name : names) EXPECT_EQ(FrameNumbers(name), Counting(0, 15));
}

TEST_F(FileWriter, AWaitThatRunsOutLeavesTheCloseRunning) {
  const Clip clip(color::H264, NoAudio, 15);
  std::promise<void> mayEnd;
  ASSERT_TRUE(writer.Start(clip, {.name = directory.File("a.mp4")}) && writer.Feed(clip));
  // The callback holds the close open until the promise is kept, which lets the short wait run out
  // without depending on speed.
  OnDone([&](const char*) { mayEnd.get_future().wait(); });
  const std::shared_ptr<FileClose> close = writer.Close(false);
  ASSERT_TRUE(close);
  EXPECT_FALSE(close->Wait(20));
  mayEnd.set_value();
  EXPECT_TRUE(close->Wait(FileClose::NoTimeLimit));
  EXPECT_EQ(FrameNumbers("a.mp4"), Counting(0, 15));
}

TEST_F(FileWriter, AStopReportsAFileThatWasNotWrittenToItsEnd) {
  const Clip clip(color::H264, NoAudio, ClipGop + 1);
  const auto stop = [&] { return writer.Close(false)->WaitForStatus(FileClose::NoTimeLimit); };
  // There is disk space for the second segment, which is one frame, but not for the first.
  const FileSizeLimit limit(18 * 188);
  // Without segments the only file hits the limit. With 0.5 seconds the first segment fails and
  // the second succeeds, and the stop must still report the failure. A transport stream packet has
  // 188 bytes, so the limit is 18 of them.
  for (const double segmentSeconds : {0.0, 0.5}) {
    ASSERT_TRUE(writer.Start(clip, {.name = directory.File("a.ts"), .segmentSeconds = segmentSeconds}));
    for (const ClipPacket& sample : clip.packets) writer.Feed(sample); // feeds all of them, whenever the failure shows
    EXPECT_EQ(stop(), status::Failed) << segmentSeconds;
  }
  EXPECT_EQ(FrameNumbers("a.1.ts"), Counting(ClipGop, 1));
  ASSERT_TRUE(writer.Start(clip, {.name = directory.File("b.ts")}) && writer.Feed(clip.packets[0]));
  EXPECT_EQ(stop(), status::Success) << "the next recording has nothing to do with it";
}

TEST_F(FileWriter, AStopAfterAFailedCutWaitsForTheFileBefore) {
  const Clip clip(color::H264, NoAudio, ClipGop + 1);
  std::promise<void> mayEnd;
  std::filesystem::create_directory(directory.File("here"));
  ASSERT_TRUE(writer.Start(clip, {.name = directory.File("here/a.mp4"), .segmentSeconds = 0.5}));
  // Keeps the first file from finishing after the failed cut, so that the close below has
  // something to wait for although no new file was opened.
  OnDone([&](const char*) { mayEnd.get_future().wait(); });
  std::filesystem::rename(directory.File("here"), directory.File("gone"));
  writer.Feed(clip);
  // The cut fails on another thread, so the key frame is offered again until the writer refuses
  // it.
  EXPECT_TRUE(WaitUntil([&] { return !writer.Feed(clip.packets.back()); }));
  const std::shared_ptr<FileClose> close = writer.Close(false);
  ASSERT_TRUE(close);
  EXPECT_FALSE(close->Wait(20));
  mayEnd.set_value();
  EXPECT_TRUE(close->Wait(FileClose::NoTimeLimit));
  EXPECT_EQ(FrameNumbers("gone/a.mp4"), Counting(0, ClipGop));
}

TEST_F(FileWriter, MayBeStoppedFromItsCallbacks) {
  const Clip clip(color::H264, NoAudio, 30);
  std::atomic<int> reports = 0;
  for (const bool fromMedia : {false, true}) {
    reports = 0;
    std::promise<void> fed;
    // A stop before all packets are fed would end the recording early. The callbacks therefore
    // wait for the test, which must not wait for them before it has kept the promise.
    const auto stop = [&, isFed = fed.get_future().share()] { isFed.wait(), writer.Stop(); };
    if (fromMedia) OnMedia([&](std::string_view) { stop(); });
    ASSERT_TRUE(writer.Start(clip, {.name = directory.File(fromMedia ? "m.ts" : "d.ts"), .segmentSeconds = 0.5}));
    OnDone([&](const char*) { stop(), ++reports; });
    EXPECT_TRUE(writer.Feed(clip));
    fed.set_value();
    // Two segments give two reports, each counted only after the stop inside its callback has
    // returned. A stop that waited for its own callback would hang here.
    ASSERT_TRUE(WaitUntil([&] { return reports == 2; }));
    EXPECT_EQ(FrameNumbers(fromMedia ? "m.1.ts" : "d.1.ts"), Counting(15, 15));
  }
}

TEST_F(FileWriter, ManyRecordingsLeaveNothingOpen) {
  const Clip clip(color::H264, audio::Aac, 16);
  const auto record = [&](int count) {
    for (int i = 0; i < count; ++i) {
      const char* endings[] = {"a.mp4", "a.ts", "a.flv", "missing/a.asf"};
      ClipWriter another;
      // Nothing stops this writer, so its destructor has to close the recording. Every fourth name
      // can't be opened, which covers the failed start as well.
      if (another.Start(clip, {.name = directory.File(endings[i % 4]), .segmentSeconds = 0.5})) another.Feed(clip);
    }
  };
  // A first run lets whatever is set up once and kept be counted in the baseline, so that only
  // growth per recording shows.
  record(8);
  const size_t threads = ThreadCount(), files = OpenFileCount(), bytes = HeapBytes();
  record(100);
  // Threads and memory may be released shortly after the last close, hence the polling. 100000
  // bytes allow for 1000 a recording.
  EXPECT_TRUE(WaitUntil([&] { return ThreadCount() <= threads; }));
  EXPECT_EQ(OpenFileCount(), files);
  EXPECT_TRUE(WaitUntil([&] { return HeapBytes() < bytes + 100000; })) << HeapBytes() - bytes;
}

} // namespace
} // namespace orva::test
