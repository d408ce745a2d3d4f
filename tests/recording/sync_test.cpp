// What the host stamps with one time is seen and heard together in every file. A flash and a beep show it: each frame
// has its number, and every second the tone begins with a frame that is known.
#include "tests/recording/host.h"

namespace orva::test {
namespace {

// The tone sounds in frames 10 to 14, 40 to 44 and so on. A third of a second of silence comes
// before the first beep and 25 frames after it, well over the tenth of a second that BeepTimes
// needs to tell beeps apart.
constexpr int Rate = 30, FirstBeep = 10, BeepFrames = 5;

bool BeepBeginsWith(int frameNumber) { return frameNumber % Rate == FirstBeep; }

void FeedFlashesAndBeeps(Recorder& recorder, int first, int count) {
  for (int frame = first; frame < first + count; ++frame) {
    ASSERT_EQ(recorder.FeedFrame(frame), 0u);
    // Adding Rate keeps the remainder positive before the first beep. Frame 3 gives 23 and stays
    // silent; without it the result would be -7, which is below BeepFrames and would sound.
    const int sinceBeep = (frame - FirstBeep + Rate) % Rate;
    // The tone begins at toneFrame: 0 is already past, so the block sounds, while frame + 1 is
    // still ahead, so it is silent. This has to be set before FeedAudio.
    recorder.toneFrame = sinceBeep < BeepFrames ? 0 : frame + 1;
    ASSERT_EQ(recorder.FeedAudio(frame), 0u);
  }
}

// Returns when the beeps begin, by the file's times.
std::vector<double> BeepTimes(const AudioTrack& track) {
  std::vector<double> times;
  const std::vector<int16_t>& samples = track.samples.at(0);
  // In samples: at 48000 per second these are 4800. A shorter quiet stretch belongs to the same
  // beep, for a tone passes through zero many times while it sounds.
  const size_t silence = track.sampleRate / 10;
  for (size_t i = 0, latest = 0; i < samples.size(); ++i) {
    if (std::abs(samples[i]) < 8000) continue;
    // In latest, 0 stands for no loud sample so far. A beep then counts only after a tenth of a
    // second of silence from the start of the track, so that one cut in two by a segment border is
    // not taken for a new one.
    if (latest ? i - latest > silence : i > silence) times.push_back(track.startTime + double(i) / track.sampleRate);
    latest = i;
  }
  return times;
}

// A DICOM file has an MP4 file inside.
MediaFile ReadPart(const TemporaryDirectory& directory, const std::string& name) {
  if (!name.ends_with(".dcm")) return ReadMediaFile(directory.File(name));
  const std::vector<uint8_t> bytes = ReadFile(directory.File(name));
  const std::string_view text(reinterpret_cast<const char*>(bytes.data()), bytes.size());
  // The name "ftyp" is the second field of the first MP4 box, behind its four bytes of length, so
  // the file begins 4 bytes before it. If the text is missing, substr gets a position beyond the
  // end and throws, which fails the test.
  return ReadMediaFile(directory.Write("inside.mp4", text.substr(text.find("ftyp") - 4)));
}

void ExpectInSync(const VideoTrack& video, const AudioTrack& audio, int first, int count) {
  // Less than the 0.033 seconds of one frame, so that a shift by a single frame is noticed.
  constexpr double Limit = 0.02;
  // This has to hold before the rest: it makes sure that there are frames for the accesses to the
  // first and the last one below.
  ASSERT_EQ(video.Numbers(), Counting(first, count));
  EXPECT_TRUE(IsEvenlySpaced(video, Rate));
  EXPECT_LE(audio.startTime, video.frames[0].time + Limit) << "the sound begins with the first frame";
  // A frame's time is when it appears, so the picture ends one frame's duration after the time of
  // the last.
  EXPECT_NEAR(audio.endTime, video.frames.back().time + 1.0 / Rate, 0.04) << "and ends with the last";
  const std::vector<double> beeps = BeepTimes(audio);
  size_t beep = 0;
  for (const DecodedFrame& frame : video.frames) {
    if (!BeepBeginsWith(frame.number)) continue;
    // Beeps and flashes are paired in their order. In frames 60 to 119 the flashes are 70 and 100,
    // and a missing beep ends the check here before the index runs out.
    ASSERT_LT(beep, beeps.size());
    EXPECT_NEAR(beeps[beep++], frame.time, Limit) << "frame " << frame.number;
  }
}

struct SyncCase {
  const char* name;
  Formats formats;
};

class Sync : public testing::TestWithParam<SyncCase> {};

TEST_P(Sync, EverySegmentStandsOnItsOwn) {
  const TemporaryDirectory directory;
  const auto& [name, formats] = GetParam();
  Recorder recorder(7, formats);
  constexpr int SegmentFrames = 60, Segments = 4;
  // 60 frames at 30 per second make cuts after 2.0 seconds, so segment 2 begins with frame 120.
  ASSERT_EQ(recorder.Start(directory.File(name), Direct, double(SegmentFrames) / Rate), 0u);
  FeedFlashesAndBeeps(recorder, 0, SegmentFrames * Segments);
  recorder.Stop();
  const std::string whole = name, ending = whole.substr(whole.find('.'));
  for (int segment = 0; segment < Segments; ++segment) {
    SCOPED_TRACE(segment);
    // The first segment keeps the given name, and the later ones get their number before the
    // ending: a.mp4, a.1.mp4, a.2.mp4.
    const std::string part = segment ? "a." + std::to_string(segment) + ending : whole;
    const MediaFile file = ReadPart(directory, part);
    ASSERT_TRUE(Plays(file, 1, 1));
    ExpectInSync(file.video[0], file.audio[0], segment * SegmentFrames, SegmentFrames);
  }
}

constexpr uint32_t Slowest = 6, Medium = 5;
// B-frames wait for a later frame before they can be encoded, so pictures leave the encoder late
// and the cut has to match them with sound that came out earlier. Each gop divides the 60 frames
// of a segment, so a key frame is due at each cut.
const SyncCase cases[] = {
    {"a.mp4", {.gop = 30, .bFrames = 3, .complexity = Slowest}},
    {"a.mov", {.gop = 30, .bFrames = 3, .complexity = Medium, .audio = ORVA_AUDIO_PCM}},
    {"a.fmp4", {.video = ORVA_VIDEO_H265, .gop = 30, .bFrames = 2, .complexity = Medium, .audio = ORVA_AUDIO_MP3}},
    {"a.jux", {.gop = 20, .bFrames = 16, .complexity = Slowest}},
    {"a.flv", {.gop = 30, .bFrames = 3, .complexity = Slowest, .audio = ORVA_AUDIO_MP3}},
    {"a.ts", {.gop = 30, .bFrames = 3, .complexity = Slowest, .audio = ORVA_AUDIO_AC3}},
    {"a.m3u8", {.video = ORVA_VIDEO_MPEG2, .gop = 30, .bFrames = 3, .audio = ORVA_AUDIO_MP2}},
    {"a.asf", {.gop = 30, .bFrames = 3, .complexity = Slowest}},
    {"a.wmv", {.video = ORVA_VIDEO_AV1, .gop = 30, .audio = ORVA_AUDIO_PCM}},
    {"a.avi", {.gop = 30, .bFrames = 3, .complexity = Slowest}},
    {"a.dcm", {.gop = 30, .bFrames = 3, .complexity = Medium}},
    {"a.mp4", {.gop = 30}},
};
// The name without "a." gets the index behind it, because test names must be unique and two cases
// are MP4: they become mp40 and mp411.
INSTANTIATE_TEST_SUITE_P(Files, Sync, testing::ValuesIn(cases), [](const auto& info) {
  return std::string(info.param.name + 2) + std::to_string(info.index);
});

// The frames of the second member come out of its encoder more than a second later than those of the first.
TEST(SyncOfGroup, ItsSegmentsHaveAllMembersWhole) {
  const TemporaryDirectory directory;
  const std::string path = directory.File("a.mp4");
  Recorder members[] = {Recorder(20, {.gop = 30}), Recorder(21, {.gop = 30, .bFrames = 3, .complexity = Medium})};
  void* group = nullptr;
  // Each member is given by path, kind and number. Both name the same path, so one file receives
  // two video and two audio tracks.
  ASSERT_EQ(ORVA_CREATE_SYNCHRONIZED_RECORD(&group, 2, path.c_str(), uintptr_t(ORVA_MEMBER_SHARE_RECORD), 20,
                                            path.c_str(), uintptr_t(ORVA_MEMBER_SHARE_RECORD), 21),
            0u);
  ASSERT_EQ(ORVA_START_SYNCHRONIZED_RECORD(group, Direct, 2.0, 0, nullptr), 0u);
  // The members take turns frame by frame, so at the input neither is ahead. What differs is how
  // long their encoders hold the frames. 180 frames fill three files of 2 seconds.
  for (int frame = 0; frame < 180; ++frame)
    for (Recorder& member : members) FeedFlashesAndBeeps(member, frame, 1);
  EXPECT_EQ(ORVA_STOP_SYNCHRONIZED_RECORD(group, 0, LongWait), 0u);
  EXPECT_EQ(ORVA_DESTROY_SYNCHRONIZED_RECORD(group), 0u);
  int first = 0;
  for (const char* name : {"a.mp4", "a.1.mp4", "a.2.mp4"}) {
    SCOPED_TRACE(name);
    const MediaFile file = ReadMediaFile(directory.File(name));
    ASSERT_TRUE(Plays(file, 2, 2));
    // Both members must have the same 60 numbers in the same file, although the frames of one
    // reach it much later.
    for (const int member : {0, 1}) ExpectInSync(file.video[member], file.audio[member], first, 60);
    first += 60;
  }
}

class Times : public testing::Test {
 protected:
  std::vector<int> NumbersOf(const std::string& name) const {
    return ReadMediaFile(directory.File(name)).video.at(0).Numbers();
  }

  // Declared before the recorder, so it is destroyed after it and the folder outlasts the recorder
  // that writes there.
  const TemporaryDirectory directory;
  Recorder recorder;
};

TEST_F(Times, TimedSegmentsFollowTheTimesWhateverElseCutsTheFile) {
  ASSERT_EQ(recorder.Start(directory.File("a.mp4"), Direct, 1.0), 0u);
  for (int frame = 0; frame < 60; frame += 15) { // key frames come every 15 frames
    recorder.Feed(frame, 10);
    // A cut waits for the next key frame: what is asked for after frame 9 happens at 15, then at
    // 30 and 45. The last round asks for none, since the cut at frame 60 is to come from the
    // times.
    if (frame < 45) ORVA_SEGMENT_SHARE_RECORD(recorder.number);
    recorder.Feed(frame + 10, 5);
  }
  // Frame 60 is now 12 seconds after the first instead of 2. The ten whole seconds skipped must
  // not leave empty files, and the next timed cut comes a second later, at frame 90.
  recorder.firstTime += 10; // a gap in the times makes one cut
  recorder.Feed(60, 45);
  recorder.Stop();
  const std::pair<const char*, int> parts[] = {{"a.mp4", 15},   {"a.1.mp4", 15}, {"a.2.mp4", 15},
                                               {"a.3.mp4", 15}, {"a.4.mp4", 30}, {"a.5.mp4", 15}};
  int first = 0;
  for (const auto& [name, count] : parts) {
    EXPECT_EQ(NumbersOf(name), Counting(first, count)) << name;
    first += count;
  }
}

// Its audio reaches a file some time after its last frame.
TEST_F(Times, CutsInARowLeaveEveryFileItsAudio) {
  // With a gop of 1 each frame is a key frame, so cuts can follow at neighbouring frames and leave
  // files of a single frame.
  recorder.Set({.gop = 1, .audio = ORVA_AUDIO_MP3});
  std::vector<std::string> names;
  recorder.On(ORVA_REGISTER_SHARE_RECORD_DONE_CALLBACK, [&](const char* name) { names.push_back(name); });
  ASSERT_EQ(recorder.Start(directory.File("a.mp4")), 0u);
  constexpr int Frames = 90, Late = 12;
  for (int frame = 0; frame < Frames + Late; ++frame) {
    // Cuts are asked for before frames 0 to 2, 30 to 32, 60 to 62 and 90 to 92. No frame comes
    // before the first or after the last of these, so just a lower bound is set for the number of
    // files.
    if (frame % 30 < 3) ORVA_SEGMENT_SHARE_RECORD(recorder.number);
    if (frame < Frames) recorder.FeedFrame(frame);
    // The audio is 0.4 seconds behind, so several cuts have passed by the time the sound of these
    // short files arrives. The loop runs on by Late until the last block is fed.
    if (frame >= Late) recorder.FeedAudio(frame - Late);
  }
  recorder.Stop();
  EXPECT_GE(names.size(), 6u);
  std::vector<int> numbers;
  for (const std::string& name : names) {
    SCOPED_TRACE(name);
    const MediaFile file = ReadMediaFile(name);
    ASSERT_TRUE(Plays(file, 1, 1));
    const std::vector<DecodedFrame>& frames = file.video[0].frames;
    for (const DecodedFrame& frame : frames) numbers.push_back(frame.number);
    EXPECT_NEAR(file.audio[0].startTime, frames[0].time, 0.03);
    EXPECT_NEAR(file.audio[0].endTime, frames.back().time + 1.0 / Rate, 0.04);
  }
  // The numbers were joined in the order in which the files were reported, so this also shows that
  // no frame is lost or doubled at a cut.
  EXPECT_EQ(numbers, Counting(0, Frames));
}

TEST_F(Times, AFirstBlockThatLastsBeyondTheFirstCutIsDivided) {
  constexpr int Cut = 15, BlockFrames = 30;
  recorder.Set({.audio = ORVA_AUDIO_PCM});
  ASSERT_EQ(recorder.Start(directory.File("a.mp4"), Direct, double(Cut) / Rate), 0u);
  const auto block = Tone(1000, SampleRate, 2, 0, SampleRate);
  for (int frame = 0; frame < BlockFrames; ++frame) {
    recorder.FeedFrame(frame);
    // The block lasts a second and bears the time of the first frame, but comes at frame 25, when
    // the cut at 15 is already past. Half of it belongs to each of the two files read below.
    if (frame == BlockFrames - 5)
      ORVA_SET_AUDIO_SHARE_RECORD_UNCOMPRESSION_BUFFER(recorder.number, BytesOf(block), LengthOf(block),
                                                       recorder.firstTime);
  }
  recorder.Feed(BlockFrames, Cut);
  recorder.Stop();
  for (const char* name : {"a.mp4", "a.1.mp4"}) {
    SCOPED_TRACE(name);
    const MediaFile file = ReadMediaFile(directory.File(name));
    ASSERT_TRUE(Plays(file, 1, 1));
    EXPECT_NEAR(file.audio[0].Seconds(), double(file.video[0].frames.size()) / Rate, 0.01);
  }
}

TEST_F(Times, AnOffsetHoldsInEverySegment) {
  constexpr double Offset = 0.2;
  for (const uint32_t audio : {ORVA_AUDIO_PCM, ORVA_AUDIO_AAC}) {
    recorder.Set({.audio = audio});
    // In segments of 30 frames the beep keeps its place at index 10. With the offset it is heard
    // 0.2 seconds, or 6 frames, after its flash, while the track still starts with the picture.
    ASSERT_EQ(ORVA_START_SHARE_RECORD(recorder.number, directory.File("a.mov").c_str(), Direct, 0, Offset, 1.0, 0, ""),
              0u);
    FeedFlashesAndBeeps(recorder, 0, 90);
    recorder.Stop();
    for (const char* name : {"a.1.mov", "a.2.mov"}) {
      SCOPED_TRACE(name);
      const MediaFile file = ReadMediaFile(directory.File(name));
      ASSERT_TRUE(Plays(file, 1, 1));
      EXPECT_NEAR(file.audio[0].startTime, file.video[0].frames[0].time, 0.02);
      EXPECT_NEAR(BeepTimes(file.audio[0]).at(0), file.video[0].frames.at(FirstBeep).time + Offset, 0.02);
    }
  }
}

TEST_F(Times, IdealTimesAreEvenWithBFrames) {
  recorder.Set({.gop = 30, .bFrames = 3, .complexity = Medium});
  ASSERT_EQ(recorder.Start(directory.File("a.mp4"), Direct | ORVA_RECORD_VIDEO_IDEAL_TIME, 2.0), 0u);
  for (int frame = 0; frame < 120; ++frame) {
    // The remainder runs through 0, 2, 4, 1, 3, so stamps are up to 0.04 seconds late, more than a
    // frame. They still rise, as the delay drops by 0.03 at most from one frame to the next.
    recorder.FeedFrame(frame, recorder.TimeOf(frame) + frame * 7 % 5 * 0.01);
    recorder.FeedAudio(frame);
  }
  recorder.Stop();
  for (const auto& [name, first] : {std::pair("a.mp4", 0), std::pair("a.1.mp4", 60)}) {
    const VideoTrack video = ReadMediaFile(directory.File(name)).video.at(0);
    EXPECT_EQ(video.Numbers(), Counting(first, 60));
    EXPECT_TRUE(IsEvenlySpaced(video, Rate));
  }
}

TEST_F(Times, SegmentsOfMp3AreHeardWhole) {
  recorder.Set({.audio = ORVA_AUDIO_MP3});
  recorder.toneFrame = 0;
  ASSERT_EQ(recorder.Start(directory.File("a.mp3"), Direct | ORVA_RECORD_AUDIO_ONLY, 1.0), 0u);
  recorder.Feed(0, 90);
  recorder.Stop();
  constexpr size_t PacketSamples = 1152;
  for (const char* name : {"a.1.mp3", "a.2.mp3"}) {
    const AudioTrack audio = ReadMediaFile(directory.File(name)).audio.at(0);
    // An MP3 packet of MPEG-1 holds 1152 samples. A remainder would mean that part of one was lost
    // in decoding. A second is no whole number of packets, hence the tolerance below.
    EXPECT_EQ(audio.samples.at(0).size() % PacketSamples, 0u) << name;
    EXPECT_NEAR(audio.Seconds(), 1, 0.05) << name;
  }
}

TEST_F(Times, NoiseRemovalLeavesTheAudioInItsPlace) {
  for (const uint32_t audio : {ORVA_AUDIO_PCM, ORVA_AUDIO_AAC}) {
    recorder.Set({.audio = audio});
    ORVA_SET_AUDIO_SHARE_RECORD_NOISE_REMOVAL(recorder.number, 1);
    ASSERT_EQ(recorder.Start(directory.File("a.mov")), 0u);
    recorder.Feed(0, 60);
    recorder.Stop();
    ORVA_SET_AUDIO_SHARE_RECORD_NOISE_REMOVAL(recorder.number, 0);
    const MediaFile file = ReadMediaFile(directory.File("a.mov"));
    ASSERT_TRUE(Plays(file, 1, 1));
    // A filter that works on blocks gives its samples out later than it takes them in. Such a
    // delay would show here as a lag, and sound lost at the end would show in the length.
    EXPECT_NEAR(ToneLag(file.video[0], file.audio[0], recorder.toneFrame), 0, 0.005);
    EXPECT_NEAR(file.audio[0].Seconds(), 2, 0.03);
  }
}

} // namespace
} // namespace orva::test
