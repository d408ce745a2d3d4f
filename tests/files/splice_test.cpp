// This tests exports, merges and edit decision lists.
#include "include/orva/system.h"
#include "tests/files/transcoder_host.h"
#include "tests/support/faulty_disk.h"
#include "tests/support/file_size_limit.h"
#include "tests/support/library_log.h"
#include "tests/support/process.h"

#include <ctime>
#include <set>

#include <sys/resource.h>

namespace orva::test {
namespace {

// A case of Splicing: source is the ending put behind "a" and "b" to name the two clips, options
// go into the making of both, and output is the whole name of the result. The test hands tolerance
// to ExpectSeamless, so a codec with longer audio packets can ask for more room than the default.
struct Conversion {
  const char* name;
  std::string source, options, output;
  double tolerance = 0.013; // a little more than half an audio packet, in seconds
};
// GoogleTest finds this by the type's namespace, and PrintToStringParamName takes the test's name
// from it. So a name may hold just letters, digits and underscores, and two cases can't share one.
void PrintTo(const Conversion& conversion, std::ostream* stream) { *stream << conversion.name; }

class Splicing : public Editing, public testing::WithParamInterface<Conversion> {};

// The second clip is numbered from 1000, so a frame number in the result tells which source it
// came from as well as its place there.
TEST_P(Splicing, RangesAndWholeFilesJoinWithoutASeam) {
  const std::string first = Clip("a" + GetParam().source, GetParam().options, 6);
  const std::string second = Clip("b" + GetParam().source, GetParam().options, 2, 1000);
  const std::string output = directory.File(GetParam().output);
  const Player player(first);
  double progress = 0;
  // Three ranges go in and two come out. A start moves on to the next key frame, and these lie a
  // second, or 25 frames, apart: 3.5 becomes 4, which gives frames 100 to 149 as the stop of 99
  // lies behind the end, and 0.9 becomes 1, which gives 25 to 74. The range from 0 to 0 is empty
  // and is passed over without failing the call.
  ASSERT_EQ(ORVA_EXPORT_FILE_EX(player.handle, output.c_str(), &progress, 3, 3.5, 99.0, 0.0, 0.0, 0.9, 3.0), 0u);
  EXPECT_EQ(progress, 100);
  ExpectSeamless(output, Frames({{100, 150}, {25, 75}}), GetParam().tolerance);

  // This overwrites the file that the export has just made. The first clip comes twice, so a
  // source must also be readable again after another one.
  ASSERT_EQ(ORVA_MERGE_FILES_EX(output.c_str(), nullptr, 3, first.c_str(), second.c_str(), first.c_str()), 0u);
  ExpectSeamless(output, Frames({{0, 150}, {1000, 1050}, {0, 150}}), GetParam().tolerance);
}

// The expected numbers need a key frame at 25 and at 100 in each of these, which is why the AV1
// case sets -g 25 itself. An AC-3 packet has 1536 samples, 32 ms at 48 kHz, so half of one is 16
// ms and the default tolerance would be too strict for it.
INSTANTIATE_TEST_SUITE_P(
    Containers, Splicing,
    testing::Values(Conversion{"Mp4", ".mp4", H264, "out.mp4"}, Conversion{"Flv", ".flv", H264 + "-c:a aac", "out.flv"},
                    Conversion{"LateTs", ".ts", H264 + "-c:a aac -output_ts_offset 9000", "out.mp4"},
                    Conversion{"Mp2ToTs", ".ts", H264 + "-c:a mp2", "out.ts"},
                    Conversion{"Mp2ToAvi", ".mp4", Baseline + "-c:a mp2 -b:a 256k -ar 44100", "out.avi"},
                    Conversion{"Ac3", ".mp4", Baseline + "-c:a ac3", "out.mov", 0.017},
                    Conversion{"Pcm", ".mov", Baseline + "-c:a pcm_s16le", "out.avi"},
                    Conversion{"BigEndianPcm", ".mov", Baseline + "-c:a pcm_s24be", "out.mov"},
                    Conversion{"Av1", ".mkv", "-c:v libaom-av1 -usage realtime -cpu-used 8 -g 25 -c:a aac", "out.mp4"},
                    Conversion{"TenBitsFullChromaSurround", ".mp4", H264 + "-pix_fmt yuv444p10 -ac 6", "out.mp4"},
                    Conversion{"Playlist", ".mp4", Baseline, "out.m3u8"}),
    testing::PrintToStringParamName());

// The silent clip comes first here, so the output has to get an audio track that its first source
// can't describe.
TEST_F(Editing, AClipWithoutAudioLeavesAGap) {
  const std::string silent = Clip("silent.mp4", H264 + "-an", 12), loud = Clip("loud.mp4", H264, 2, 1000);
  const std::vector<int> numbers = Frames({{0, 300}, {1000, 1050}});
  for (const char* name : {"out.mp4", "out.ts", "out.flv", "out.avi"}) {
    SCOPED_TRACE(name);
    const std::string output = directory.File(name);
    ASSERT_EQ(ORVA_MERGE_FILES(silent.c_str(), loud.c_str(), output.c_str(), nullptr), 0u);
    const MediaFile file = ReadMediaFile(output);
    ASSERT_TRUE(Plays(file, 1, 1));
    EXPECT_EQ(file.video[0].Numbers(), numbers);
    // The beep is measured from the first frame, as a container may start its clock above zero. It
    // sounds half a second into a clip, and the silent one lasts 12 seconds, hence 12.5.
    const double beep = ToneStart(file.audio[0]) - file.video[0].frames[0].time;
    EXPECT_NEAR(beep, 12.5, 0.03);
    // In the other order the audio ends long before the video. The file must still play with both
    // tracks.
    ASSERT_EQ(ORVA_MERGE_FILES(loud.c_str(), silent.c_str(), output.c_str(), nullptr), 0u);
    ASSERT_TRUE(Plays(ReadMediaFile(output), 1, 1));
  }
}

// Browsers play the audio of MP4 by its count, and AVI has only places for it.
TEST_F(Editing, AudioBehindAClipWithoutAnyIsHeardInItsPlaceAlsoByThoseWhoCount) {
  const std::string loud = Clip("loud.mp4", H264, 2), silent = Clip("silent.mp4", H264 + "-an", 90);
  const std::string both = directory.File("both.mp4");
  // The first merge makes a file of 92 seconds whose audio falls silent after 2. The second merge
  // puts the loud clip behind it, so its beep belongs at 92 + 0.5 seconds.
  ASSERT_EQ(ORVA_MERGE_FILES(loud.c_str(), silent.c_str(), both.c_str(), nullptr), 0u);
  for (const char* name : {"out.mp4", "out.avi"}) {
    const std::string output = directory.File(name);
    ASSERT_EQ(ORVA_MERGE_FILES(both.c_str(), loud.c_str(), output.c_str(), nullptr), 0u);
    const MediaFile file = ReadMediaFile(output);
    ASSERT_TRUE(Plays(file, 1, 1));
    const AudioTrack& audio = file.audio[0];
    const std::vector<int16_t>& samples = audio.samples[0];
    // The search starts 3 seconds in, behind the beeps of the first clip, which lasts 2. If
    // nothing loud follows, it stops at the end of the samples, and the time is then too late for
    // the check below.
    const auto beep = std::find_if(samples.begin() + 3 * audio.sampleRate, samples.end(),
                                   [](int16_t sample) { return std::abs(sample) > 8000; });
    // The time comes from the position among the samples and not from timestamps. Were the silent
    // stretch missing from the audio, the beep would be found some 90 seconds too early.
    const double time = audio.startTime + double(beep - samples.begin()) / audio.sampleRate;
    EXPECT_NEAR(time - file.video[0].frames[0].time, 92.5, 0.03) << name;
  }
}

// Speech that goes on after the last slide is heard up to the stop.
TEST_F(Editing, AudioBehindTheLastFrameIsExported) {
  for (const char* name : {"talk.mp4", "talk.ts", "talk.mkv"}) {
    const std::string talk = directory.File(name);
    // The picture is taken from a clip of 2 seconds and the sound from one of 8, so the last 6
    // seconds have sound alone.
    Ffmpeg("-i " + Clip("slides.mp4", H264, 2) + " -i " + Clip("speech.mp4", H264, 8) +
           " -map 0:v -map 1:a -c:v copy -c:a aac " + talk);
    const Player player(talk);
    // The third value is the length the audio must have. From 1 to 6 that is 5 seconds, though the
    // video has frames for just the first of them, and a stop of 99 means the end of the audio at
    // 8.
    for (const auto& [start, stop, seconds] : {std::tuple(0.0, 99.0, 8), {1.0, 6.0, 5}, {0.0, 1.0, 1}}) {
      SCOPED_TRACE(std::string(name) + " " + std::to_string(stop));
      ASSERT_EQ(ORVA_EXPORT_FILE(player, start, stop, out.c_str(), 0), 0u);
      const MediaFile file = ReadMediaFile(out);
      ASSERT_TRUE(Plays(file, 1, 1));
      EXPECT_NEAR(file.audio[0].endTime, seconds, 0.05);
      ExpectInSync(file);
    }
    // What follows begins behind the audio.
    ASSERT_EQ(ORVA_EXPORT_FILE_EX(player, out.c_str(), nullptr, 2, 1.0, 6.0, 0.0, 1.0), 0u);
    const MediaFile file = ReadMediaFile(out);
    // The range from 1 to 6 brings 25 frames, those of its first second, so the frame at index 25
    // is the first one of the next range. It must wait until the 5 seconds of sound are over.
    EXPECT_NEAR(file.video.at(0).frames.at(25).time - file.video[0].frames[0].time, 5, 0.05);
    ExpectInSync(file);
  }
}

// With B-frames, the order of decoding isn't that of showing, so a stop can fall where packets on
// both sides of it depend on each other. The test lets a few more frames through at a stop, but no
// missing, doubled or swapped ones.
TEST_F(Editing, ACutBetweenBFramesLosesNoneOfItsRange) {
  for (const std::string& codec : {H264, OpenGopH265}) {
    const Player player(Clip("a.mp4", codec, 6));
    ASSERT_EQ(ORVA_EXPORT_FILE_EX(player.handle, out.c_str(), nullptr, 2, 4.0, 5.08, 1.0, 2.0), 0u);
    const MediaFile file = ReadMediaFile(out);
    ASSERT_TRUE(Plays(file, 1, 1));
    const std::vector<int> numbers = file.video[0].Numbers();
    // The seam is where frame 25, the start of the second range, turns up, and so its index is the
    // number of frames from the first range. If it isn't there, rest is 0 and the check of the
    // bounds fails.
    const int seam = int(std::ranges::find(numbers, 25) - numbers.begin()), rest = int(numbers.size()) - seam;
    EXPECT_EQ(numbers, Frames({{100, 100 + seam}, {25, 25 + rest}}));
    // A stop at 5.08 seconds is frame 127, so frames 100 to 126 are due, which makes 27. Up to 4
    // more may come along, since a B-frame can need a reference that is shown after it.
    EXPECT_TRUE(seam >= 27 && seam <= 31 && rest >= 25 && rest <= 26) << seam << " " << rest;
    ExpectConstantRate(file.video[0]);
    ExpectInSync(file);
    ExpectNoComplaint(out);
  }
}

// One source is without B-frames and the other with them, and their containers keep time
// differently. Returning to the first source makes the output switch in both directions.
TEST_F(Editing, SourcesOfDifferentEncodersAndContainersMerge) {
  const std::string plain = Clip("a.ts", Baseline + "-c:a aac", 2),
                    reordered = Clip("b.mkv", H264 + "-c:a aac", 2, 1000);
  const char* const names[] = {plain.c_str(), reordered.c_str(), plain.c_str()};
  ASSERT_EQ(ORVA_MERGE_FILES_EX_C(out.c_str(), nullptr, 3, names), 0u);
  ExpectSeamless(out, Frames({{0, 50}, {1000, 1050}, {0, 50}}));
}

// Counts the loud samples in the first channel, as a measure of how much of the beeping a file
// holds. Sound that is lost or doubled at a seam changes the sum, wherever that seam is. A file
// without audio makes at() throw, which fails the test.
double BeepsIn(const std::string& path) {
  const std::vector<int16_t> samples = ReadMediaFile(path).audio.at(0).samples.at(0);
  return double(std::ranges::count_if(samples, [](int16_t sample) { return std::abs(sample) > 8000; }));
}

// Recorders split at a key frame, and so the sound where that frame is decoded, which is before it is shown.
TEST_F(Editing, ASplitRecordingKeepsAllItsSound) {
  // Merges the parts "0", "1" and "2", which must lie in the directory by then, and compares the
  // result with the recording they came from. A failed ASSERT leaves just this lambda, and the
  // test goes on with the next extension.
  const auto expectWhole = [&](const std::string& whole, const std::string& extension) {
    const auto part = [&](const char* name) { return directory.File(name + extension); };
    ASSERT_EQ(ORVA_MERGE_FILES_EX(out.c_str(), nullptr, 3, part("0").c_str(), part("1").c_str(), part("2").c_str()),
              0u);
    ExpectSeamless(out, Counting(0, 150));
    EXPECT_NEAR(BeepsIn(out), BeepsIn(whole), 100);
  };
  const std::string whole = Clip("whole.mp4", H264 + "-c:a aac", 6);
  // With -reset_timestamps each piece starts its clock near zero, while the others carry on with
  // the time of the whole recording. Both kinds must join alike.
  for (const auto& [options, extension] : {std::pair("-reset_timestamps 1 ", ".mp4"), {"", ".mkv"}, {"", ".ts"}}) {
    SCOPED_TRACE(extension);
    Ffmpeg("-i " + whole + " -c copy -f segment -segment_time 2 " + options + directory.File("%d") + extension);
    expectWhole(whole, extension);
  }
  // Television sends the sound of a frame some time behind it.
  const std::string video = Clip("video.mp4", Baseline + "-c:a aac", 6), sound = directory.File("sound.m4a");
  Ffmpeg("-i " + video + " -vn -c copy " + sound);
  // The sound is split 0.7 seconds earlier than the picture: the middle part has frames from 2 to
  // 4 seconds and sound from 1.3 to 3.3. Together the parts hold both tracks once, without a gap.
  // -copyts keeps the original times, without which the lag would be lost.
  for (const auto& [frames, beeps, name] : {std::tuple("-to 2", "-to 1.3", "0.ts"),
                                            {"-ss 2 -to 4", "-ss 1.3 -to 3.3", "1.ts"},
                                            {"-ss 4", "-ss 3.3", "2.ts"}})
    Ffmpeg("-copyts " + std::string(frames) + " -i " + video + " " + beeps + " -i " + sound +
           " -map 0:v -map 1:a -c copy " + directory.File(name));
  expectWhole(video, ".ts");
}

TEST_F(Editing, SoundThatWasCutAwayStaysHidden) {
  constexpr double InHiddenFrames = 3000; // samples: those frames still pass, within an instant
  const std::string first = Clip("first.mp4", H264 + "-c:a aac", 2), whole = Clip("whole.mp4", H264 + "-c:a aac"),
                    quietEnd = directory.File("quiet.mp4"), trimmed = directory.File("trimmed.mp4");
  // Here the audio stops 0.15 seconds before the picture does, which leaves a hole in front of the
  // seam.
  Ffmpeg("-i " + first + " -t 1.85 -i " + first + " -map 0:v -map 1:a -c copy " + quietEnd);
  // A copy can't begin between key frames, so it takes packets from the key frame before 1.8
  // seconds, and the edit list hides what comes before that time. In the merge, this hidden sound
  // must not fill the hole that the first file leaves.
  Ffmpeg("-ss 1.8 -i " + whole + " -c copy " + trimmed);
  ASSERT_EQ(ORVA_MERGE_FILES_EX(out.c_str(), nullptr, 2, quietEnd.c_str(), trimmed.c_str()), 0u);
  EXPECT_NEAR(BeepsIn(out), BeepsIn(quietEnd) + BeepsIn(trimmed), InHiddenFrames);
}

TEST_F(Editing, BFramesFromAContainerWithoutTheirTimesKeepTheirOrder) {
  // AVI stores frames in the order of decoding and has no field for the time at which one is
  // shown. With B-frames the two differ, so the order of showing has to be worked out before a
  // MOV, which does store it, can be written.
  const std::pair<const char*, std::string> sources[] = {{"a.avi", H264 + "-c:a pcm_s16le"},
                                                         {"b.avi", OpenGopH265 + "-vtag HEVC -c:a pcm_s16le"},
                                                         {"a.asf", H264 + "-c:a pcm_s16le"},
                                                         {"a.mpg", "-c:v mpeg2video -g 25 -bf 2 -q:v 3"}};
  for (const auto& [name, options] : sources) {
    SCOPED_TRACE(name);
    const std::string source = Clip(name, options, 3), output = directory.File("out.mov");
    // The source is joined to itself, so the times must also come out right where the last
    // B-frames of one clip meet the first frames of the next. Three seconds give 75 frames on each
    // side.
    ASSERT_EQ(ORVA_MERGE_FILES(source.c_str(), source.c_str(), output.c_str(), nullptr), 0u);
    const MediaFile file = ReadMediaFile(output);
    ASSERT_TRUE(Plays(file, 1, 1));
    EXPECT_EQ(file.video[0].Numbers(), Frames({{0, 75}, {0, 75}}));
    ExpectConstantRate(file.video[0]);
  }
}

// One of the ranges lies between two key frames. Without it the output would lack what the host has asked for.
TEST_F(Editing, ARangeWithoutAKeyFrameFailsTheCall) {
  // Key frames lie at whole seconds, so 2.2 to 2.8 has none while its neighbours have theirs. The
  // whole call is refused, unlike with the empty range in Splicing, which asks for nothing.
  const double starts[] = {1, 2.2, 3}, stops[] = {2, 2.8, 4};
  const Player player(Clip("a.mp4", H264 + "-c:a aac"));
  ExpectRefusal(ORVA_STATUS_INVALID_ARGUMENT,
                [&] { return ORVA_EXPORT_FILE_EX_C(player, out.c_str(), nullptr, 3, starts, stops); });
}

TEST_F(Editing, AVariableRateIsKept) {
  // Up to frame 30 the times stay as they are. From there on each frame falls another two ticks
  // behind, so the spacing changes in the middle of the exported range.
  const std::string source =
      NumberedClip{H264 + "-vf \"setpts='if(gt(N,30),PTS+(N-30)*2,PTS)'\" -fps_mode vfr -c:a aac", 75}.Write(
          directory.File("a.mkv"));
  ASSERT_EQ(ORVA_EXPORT_FILE(Player(source), 1, 99, out.c_str(), 0), 0u);
  const std::vector<DecodedFrame> before = ReadMediaFile(source).video.at(0).frames;
  const VideoTrack after = ReadMediaFile(out).video.at(0);
  ASSERT_EQ(after.Numbers(), Counting(25, 50));
  // The number read from a picture serves as the index into the source's frames, which works
  // because they are numbered from 0 without gaps. Both sides are taken relative to frame 25, the
  // first one exported, so a shift of the whole file doesn't matter.
  for (const DecodedFrame& frame : after.frames)
    ASSERT_NEAR(frame.time - after.frames[0].time, before[size_t(frame.number)].time - before[25].time, 0.001);
}

// A phone trims like this: all packets stay, and the edit list ends early.
TEST_F(Editing, WhatAnEditListHidesAtTheEndIsLeftOut) {
  const std::vector<uint8_t> whole = ReadFile(Clip("a.mp4", Baseline));
  std::string bytes(whole.begin(), whole.end());
  // Counted from the letters "elst": 4 bytes for them, 4 for version and flags and 4 for the
  // number of entries. Then comes the duration of the first entry, which has 32 bits in version 0
  // of the box.
  constexpr size_t FirstDuration = 12;
  // The search starts at the last "moov", where the index is, so that equal bytes in the media
  // before it aren't changed. It goes on through the list of each track. The four new bytes take
  // the place of four old ones, so no offset in the file moves.
  for (size_t list = bytes.rfind("moov"); (list = bytes.find("elst", list + 1)) != bytes.npos;)
    bytes.replace(list + FirstDuration, 4, {0, 0, 2200 >> 8, char(2200 & 255)}); // the duration is in milliseconds
  const std::string trimmed = directory.Write("trimmed.mp4", bytes);
  ASSERT_EQ(ORVA_MERGE_FILES(trimmed.c_str(), trimmed.c_str(), out.c_str(), nullptr), 0u);
  // 2200 is written as 8 and 152, since 8 * 256 + 152 = 2200. At 25 frames a second, 2.2 seconds
  // are 55 frames.
  ExpectSeamless(out, Frames({{0, 55}, {0, 55}}));
  ASSERT_EQ(ORVA_REPAIR_FILE(trimmed.c_str(), out.c_str()), 0u);
  EXPECT_EQ(ReadMediaFile(out).video.at(0).Numbers(), Counting(0, 55));
}

TEST_F(Editing, WhatAnEditListHidesAtTheStartStaysHidden) {
  const std::string trimmed = directory.File("trimmed.mp4");
  // 0.68 seconds are 17 frames. The copy has to start at key frame 0, so frames 0 to 16 are in the
  // file but hidden.
  Ffmpeg("-ss 0.68 -i " + Clip("a.mp4", H264) + " -c copy " + trimmed);
  // Time 0 is the first visible frame and not the first stored one: two seconds from there are
  // frames 17 to 66.
  ASSERT_EQ(ORVA_EXPORT_FILE(Player(trimmed), 0, 2, out.c_str(), 0), 0u);
  ExpectSeamless(out, Frames({{17, 67}}));
  ASSERT_EQ(ORVA_REPAIR_FILE(trimmed.c_str(), out.c_str()), 0u);
  ExpectSeamless(out, Frames({{17, 100}}));
}

// The frames that follow need the hidden ones, and only the start of a file can hide any.
TEST_F(Editing, WhatAnEditListHidesAtTheStartOfALaterClipPassesInAnInstant) {
  const std::string trimmed = directory.File("trimmed.mp4");
  Ffmpeg("-ss 0.68 -i " + Clip("a.mp4", H264) + " -c copy " + trimmed);
  for (const char* name : {"out.mp4", "out.ts", "out.flv"}) {
    SCOPED_TRACE(name);
    const std::string output = directory.File(name);
    ASSERT_EQ(ORVA_MERGE_FILES(trimmed.c_str(), trimmed.c_str(), output.c_str(), nullptr), 0u);
    // WithoutInstants takes out the hidden frames that rush by at the seam, so that what remains
    // can be compared with what a viewer notices. The second clip's frames 0 to 16 must be short
    // enough to count as such, or the numbers below don't match.
    const MediaFile file = WithoutInstants(ReadMediaFile(output));
    ASSERT_TRUE(Plays(file, 1, 1));
    const std::vector<DecodedFrame>& frames = file.video[0].frames;
    EXPECT_EQ(file.video[0].Numbers(), Frames({{17, 100}, {17, 100}}));
    // Each clip shows 83 frames, from 17 to 99. The hidden ones may add next to nothing to the
    // length, whereas at their normal pace they would add 0.68 seconds.
    EXPECT_NEAR(frames.back().time - frames[0].time, 2 * 83 / 25.0, 0.1);
    ExpectInSync(file);
  }
}

TEST_F(Editing, AnEncryptedFileIsOnlyReadThroughAPlayerThatHasItsKey) {
  const std::string path = directory.File("secret.mp4");
  Recorder recorder;
  void* growing = nullptr;
  // The recorder hands out a handle to the growing file, through which the player opens it below
  // while frames are still being added.
  ASSERT_EQ(ORVA_START_TIMESHIFT_SHARE_RECORD(recorder.number, path.c_str(), &growing, Direct, 0, 0, "key"), 0u);
  recorder.Feed(0, 150);
  Player player;
  ASSERT_EQ(player.OpenTimeShift(growing, "key"), 0u);
  ORVA_SET_FILE_PLAYBACK_SPEED(player, Player::Fast);
  ORVA_PLAY_FILE(player);
  // The export reaches to 2 seconds, which is frame 60 at the recorder's 30 frames a second.
  // Waiting for 90 makes sure that the player has got well past that.
  ASSERT_TRUE(player.AwaitFrames(90));
  ASSERT_EQ(ORVA_EXPORT_FILE(player, 0.5, 2, out.c_str(), 0), 0u); // the file grows meanwhile
  const MediaFile file = ReadMediaFile(out);
  ASSERT_TRUE(Plays(file, 1, 1));
  // The range from 0.5 to 2 seconds is 45 frames, beginning with 15.
  EXPECT_EQ(file.video[0].Numbers(), Counting(15, 45));
  EXPECT_NEAR(ToneLag(file.video[0], file.audio[0], recorder.toneFrame), 0, 0.013);
  recorder.Stop();

  // The recording is finished by now, so these refusals aren't due to a file that still grows. The
  // calls take paths and have no parameter for a key, which leaves them without a way to read it.
  ExpectRefusal(5, [&] { return ORVA_MERGE_FILES(path.c_str(), path.c_str(), out.c_str(), nullptr); });
  ExpectRefusal(1, [&] { return ORVA_REPAIR_FILE(path.c_str(), out.c_str()); });
  ExpectRefusal(1, [&] { return ORVA_BUILD_VIDEO_ON_DEMAND_FILE(path.c_str(), out.c_str(), nullptr); });
  EXPECT_EQ(Transcoder(path).status, 5u);
}

// An error too small to be noticed at one seam adds up over many: a single millisecond would make
// 0.2 seconds over 200 ranges. The ranges go round through seconds 0, 1 and 2, so the export also
// has to jump back in its source again and again.
TEST_F(Editing, SyncHoldsOverManySeamsWhileProgressMoves) {
  const Player player(Clip("a.mp4", Baseline + "-ac 1", 4));
  std::vector<double> starts, stops;
  std::vector<int> numbers;
  for (int i = 0; i < 200; ++i) {
    starts.push_back(i % 3);
    stops.push_back(i % 3 + 1);
    std::ranges::copy(Counting(i % 3 * Rate, Rate), std::back_inserter(numbers));
  }
  // Each range is logged as it begins.
  static double progress;
  static std::set<double> seen;
  ORVA_REGISTER_EXTERNAL_DEBUG_FUNCTION([](const char* line) {
    if (std::string_view(line).find("ORVA_EXPORT_FILE_EX_C") != std::string_view::npos) seen.insert(progress);
  });
  ASSERT_EQ(ORVA_EXPORT_FILE_EX_C(player.handle, out.c_str(), &progress, 200, starts.data(), stops.data()), 0u);
  ORVA_REGISTER_EXTERNAL_DEBUG_FUNCTION(nullptr);
  // The set keeps distinct values, so 200 of them mean that progress has moved between one range
  // and the next.
  EXPECT_GE(seen.size(), 200u);
  ExpectSeamless(out, numbers);
}

TEST_F(Editing, EachRangeGetsItsFileWithTagsAndThumbnail) {
  const std::string source = directory.File("tagged.mp4"), second = directory.File("second.mp4");
  // The second input is a single small picture, which is stored as PNG and marked as the cover.
  // This gives the file two video streams, of which the outputs must treat just the first as
  // video.
  ASSERT_EQ(ChildProcess("ffmpeg -v error -i " + Clip("a.mp4", H264) +
                         " -f lavfi -i color=s=16x16:d=0.04 -map 0 -map 1 -c copy -c:v:1 png"
                         " -disposition:v:1 attached_pic -metadata title=Dawn " +
                         source)
                .Wait(),
            0);
  const Player player(source);
  ASSERT_EQ(ORVA_EXPORT_FILES_EX(player.handle, 2, 1.0, 2.0, out.c_str(), 0u, 2.0, 4.0, second.c_str(), 0u), 0u);
  // The whole directory is compared, so a temporary file left behind by the export would show up.
  // The repaired file is made after this check for that reason.
  EXPECT_EQ(directory.Names(), (std::vector<std::string>{"a.mp4", "out.mp4", "second.mp4", "tagged.mp4"}));
  const std::string repaired = directory.File("repaired.mp4");
  ASSERT_EQ(ORVA_REPAIR_FILE(source.c_str(), repaired.c_str()), 0u);
  for (const auto& [path, numbers] :
       {std::pair(out, Counting(25, 25)), {second, Counting(50, 50)}, {repaired, Counting(0, 100)}}) {
    MediaFile file = ReadMediaFile(path);
    EXPECT_EQ(file.video.at(0).Numbers(), numbers);
    EXPECT_EQ(file.tags["title"], "Dawn");
    const std::vector<uint8_t> bytes = ReadFile(path);
    // These letters are part of the signature at the start of a PNG, so finding them means that
    // the thumbnail's own bytes were carried over.
    EXPECT_FALSE(std::ranges::search(bytes, std::string_view("PNG\r\n")).empty());
  }
}

TEST_F(Editing, ARotationTagIsKept) {
  const std::string source = Clip("upright.mp4", H264, 2), merged = directory.File("out.mov");
  SetRotation(source, 90);
  ASSERT_EQ(ORVA_EXPORT_FILE(Player(source), 1, 2, out.c_str(), 0), 0u);
  ASSERT_EQ(ORVA_MERGE_FILES(source.c_str(), source.c_str(), merged.c_str(), nullptr), 0u);
  // The source is probed as well. Otherwise a tag that was never set would look like one that got
  // lost. ffprobe gives the angle counter-clockwise, hence the minus.
  for (const std::string& path : {source, out, merged}) {
    ChildProcess probe("ffprobe -v error -show_entries stream_side_data=rotation " + path);
    probe.Wait();
    EXPECT_NE(probe.Output().find("rotation=-90"), std::string::npos) << path << probe.Output();
  }
}

// PCM has no key frames to wait for, so starts and stops hold exactly. Noise is used because a
// shift by a single sample makes the comparison fail, which silence would not show.
TEST_F(Editing, AudioAloneIsCutToTheSample) {
  const std::string source = directory.File("a.wav"), output = directory.File("out.wav");
  ASSERT_EQ(ChildProcess("ffmpeg -v error -f lavfi -i anoisesrc=r=48000:d=4 " + source).Wait(), 0);
  const Player player(source);
  ASSERT_EQ(ORVA_EXPORT_FILE_EX(player.handle, output.c_str(), nullptr, 2, 0.5001, 1.0, 3.0, 99.0), 0u);
  std::vector<int16_t> expected = ReadMediaFile(source).audio.at(0).samples[0];
  // The later part goes first, as erasing at the front would move the positions behind it. Seconds
  // 1 to 3 are cut out, and then 24005 samples at the start: 0.5001 * 48000 is 24004.8, and the
  // first sample not before that is 24005.
  expected.erase(expected.begin() + 48000, expected.begin() + 3 * 48000);
  expected.erase(expected.begin(), expected.begin() + 24005);
  EXPECT_EQ(ReadMediaFile(output).audio.at(0).samples[0], expected);
}

TEST_F(Editing, AFailureLeavesNoOutputAndSparesTheOlderOne) {
  const std::string good = Clip("a.mp4", H264), link = directory.File("link.mp4");
  // The link is a second name for the same data. It lets the test ask for an output that
  // overwrites its own source, although the two paths differ.
  std::filesystem::create_hard_link(good, link);
  struct Second {
    std::string path;
    uint32_t status;
    const char* reason = "";
  };
  const Second seconds[] = {{directory.File("missing.mp4"), 5},
                            {directory.Write("text.mp4", "no media"), 5},
                            {Clip("size.mp4", H264 + "-s 64x48", 1), 5, "its size is not"},
                            {Clip("rate.mp4", H264 + "-ar 44100", 1), 5, "its audio format is not"},
                            {Clip("mp3.mp4", H264 + "-c:a mp3", 1), 5, "its audio format is not"},
                            {Clip("mpeg4.mp4", "-c:v mpeg4", 1), 6},
                            {Clip("bought.mp4", H264 + CopyProtection, 1), 5}};
  for (const auto& [second, status, reason] : seconds)
    for (const char* name : {"out.mp4", "out.m3u8"}) {
      SCOPED_TRACE(second + " " + name);
      const LibraryLog log;
      double progress = 0;
      ExpectRefusal(status, [&] {
        return ORVA_MERGE_FILES(good.c_str(), second.c_str(), directory.File(name).c_str(), &progress);
      });
      // Progress reaches 100 on failure too, so a host that waits for it doesn't wait forever.
      // Success has to be read from the status.
      EXPECT_EQ(progress, 100);
      EXPECT_TRUE(log.Has(reason)) << log.Text();
    }
  const Player player(good);
  const auto exportTo = [&](const std::string& name, double start, double stop) {
    // The closure is called after exportTo has returned, so it keeps its own copies of the name
    // and the times. The player is referred to, as it outlives the calls.
    return [=, &player] { return ORVA_EXPORT_FILE(player.handle, start, stop, name.c_str(), 0); };
  };
  ExpectRefusal(5, exportTo(link, 0, 1));
  // Between 1.1 and 1.9 there is no key frame to start from.
  ExpectRefusal(5, exportTo(out, 1.1, 1.9));
  // A comparison with NAN is false whichever way it is put, so a check such as "stop before start"
  // alone would let it through.
  ExpectRefusal(5, exportTo(out, 0, NAN));
  ExpectRefusal(6, exportTo(directory.File("out.wav"), 0, 1));
  ExpectRefusal(1, exportTo(directory.File("nowhere/out.mp4"), 0, 1));
  // One range is refused here, though the same second passes through ORVA_EXPORT_FILE.
  ExpectRefusal(5, [&] { return ORVA_EXPORT_FILE_EX(player.handle, out.c_str(), nullptr, 1, 0.0, 1.0); });
  ExpectRefusal(5, [&] { return ORVA_MERGE_FILES(good.c_str(), good.c_str(), link.c_str(), nullptr); });
  for (const char* name : {"out.mp4", "out.ts", "out.flv"})
    ExpectRefusal(1, [&] {
      // The limit has to be in force while the export runs, so the closure is called right here,
      // within the life of this object, and not handed on.
      const FileSizeLimit fullDisk(30000);
      return exportTo(directory.File(name), 0, 4)();
    });
  // The link shares its data with the source, so 100 readable frames show that the attempts to
  // write over it have touched neither.
  EXPECT_EQ(ReadMediaFile(link).video.at(0).frames.size(), 100u);
}

TEST_F(Editing, AnOutputMayLieInTheFolderOfTheYearBelowOneThatLooksLikeATime) {
  const std::time_t now = std::time(nullptr);
  const std::string clip = Clip("a.mp4", H264, 1), year = std::to_string(1900 + std::localtime(&now)->tm_year);
  std::filesystem::create_directories(directory.File("Ke$ha 50%Done/" + year));
  // Two parts of this path look like time conversions. "%Y" must become the year, while the "%D"
  // in "50%Done" must stay as it is: as a date it would bring slashes and so lead to other
  // directories.
  const std::string output = directory.File("Ke$ha 50%Done/%Y/out.mp4");
  ASSERT_EQ(ORVA_MERGE_FILES(clip.c_str(), clip.c_str(), output.c_str(), nullptr), 0u);
  EXPECT_TRUE(std::filesystem::exists(directory.File("Ke$ha 50%Done/" + year + "/out.mp4")));
}

// FLV lists its tracks at the start.
TEST_F(Editing, ATrackThatBeginsVeryLateIsKept) {
  const std::string early = Clip("a.mkv", Baseline + "-c:a aac", 14), late = directory.File("late.mkv");
  // The second input is moved back by 12 seconds, so its sound begins when most of the video has
  // passed. Its beep, half a second in, is then due at 12.5.
  Ffmpeg("-i " + early + " -itsoffset 12 -i " + early + " -map 0:v -map 1:a -t 14 -c copy " + late);
  const Player player(late);
  const std::string output = directory.File("out.flv");
  ASSERT_EQ(ORVA_EXPORT_FILE(player, 0, 99, output.c_str(), 0), 0u);
  const MediaFile file = ReadMediaFile(output);
  ASSERT_TRUE(Plays(file, 1, 1));
  EXPECT_NEAR(ToneStart(file.audio[0]) - file.video[0].frames[0].time, 12.5, 0.03);
}

TEST_F(Editing, APlaylistIsCutWhereAllItsSegmentsAre) {
  const std::string path = Clip("a.m3u8", Baseline + "-c:a aac -hls_time 1 -hls_list_size 0", 6);
  // Segments last a second and count from 0, so this takes away frames 50 to 74. Ranges that stay
  // clear of them can still be cut.
  std::filesystem::remove(directory.File("a2.ts"));
  EXPECT_EQ(Diagnose(path), ORVA_DIAGNOSIS_DAMAGED);
  const Player player(path);
  const auto cutUntil = [&](double stop) { return ORVA_EXPORT_FILE(player, 0, stop, out.c_str(), 0); };
  ExpectRefusal(ORVA_STATUS_FAILED, [&] { return cutUntil(6); });
  ExpectRefusal(ORVA_STATUS_FAILED, [&] { return ORVA_MERGE_FILES(path.c_str(), path.c_str(), out.c_str(), nullptr); });
  ExpectRefusal(ORVA_STATUS_FAILED, [&] { return Transcoder(path).Start(out); });
  ASSERT_EQ(cutUntil(1), 0u);
  ExpectSeamless(out, Counting(0, Rate));
  // The start moves on to the key frame at 4 seconds, behind the gap, so the missing segment isn't
  // needed.
  ASSERT_EQ(ORVA_EXPORT_FILE(player, 3.5, 6, out.c_str(), 0), 0u);
  ExpectSeamless(out, Counting(4 * Rate, 2 * Rate));
  ASSERT_EQ(ORVA_REPAIR_FILE(path.c_str(), out.c_str()), 0u);
  // A demuxer meets the gap before it has given the last frames in front of it.
  const std::vector<int> numbers = ReadMediaFile(out).video.at(0).Numbers();
  ASSERT_GE(numbers.size(), size_t(5 * Rate - 3));
  // Behind the gap 75 frames are left, from 75 to 149, and the rest of the total must be an
  // unbroken run from 0. With 123 frames in all, that run is 0 to 47. At most 3 of the 125 may be
  // lost.
  EXPECT_EQ(numbers, Frames({{0, int(numbers.size()) - 3 * Rate}, {3 * Rate, 6 * Rate}}));
}

// In a URL, some letters of a directory's name have a meaning. The key lies in "a.m3u8.key".
TEST_F(Editing, APlaylistIsReadWhateverItsDirectoryAndItsKeyAreCalled) {
  // In a URL, "#" begins a fragment and "?" a query. A path that is taken for a URL as it stands
  // would end at the first of them.
  std::filesystem::create_directory(directory.File("Camera #1?"));
  for (const auto& [name, encryption] :
       {std::pair("Camera #1?/a.m3u8", ""), {"a.m3u8", "-hls_enc 1 -hls_enc_key 0123456789abcdef"}}) {
    SCOPED_TRACE(name);
    const std::string path = Clip(name, Baseline + "-c:a aac -hls_time 1 -hls_list_size 0 " + encryption);
    ASSERT_EQ(ORVA_EXPORT_FILE(Player(path), 0, 4, out.c_str(), 0), 0u);
    ExpectSeamless(out, Counting(0, 4 * Rate));
  }
}

// It leads behind the end of the file.
TEST_F(Editing, ADamagedEntryOfAnIndexCostsNothingBehindIt) {
  constexpr size_t FirstEntry = 12, EntryBytes = 4, Damaged = 10;
  std::string bytes = Content(Clip("a.mp4", Baseline + "-c:a aac"));
  // Behind the letters "stco" come version, flags and the number of entries, so the entries start
  // at 12, and number 10 is at 12 + 10 * 4 = 52. Four bytes of 7F make an offset of about 2 GB,
  // far outside this small clip.
  bytes.replace(bytes.find("stco") + FirstEntry + Damaged * EntryBytes, EntryBytes, EntryBytes, '\x7F');
  ASSERT_EQ(ORVA_EXPORT_FILE(Player(directory.Write("damaged.mp4", bytes)), 0, 4, out.c_str(), 0), 0u);
  const std::vector<DecodedFrame> frames = ReadMediaFile(out).video.at(0).frames;
  EXPECT_GE(frames.size(), size_t(4 * Rate - 5));
  // The last of 100 frames is due at 3.96 seconds. So the lost ones must leave a gap, and those
  // behind it must keep their times.
  EXPECT_NEAR(frames.back().time, 4, 0.05);
}

class EditLists : public Editing {
 protected:
  // "$" stands for the directory, and a blank for a new line.
  uint32_t Merge(const std::string& list) const {
    std::string text;
    for (const char letter : "[OUTLINE] OUTPUT.FILE.NAME=$/out.mp4 " + list)
      text += letter == '$' ? directory.Path() : letter == ' ' ? "\r\n" : std::string(1, letter);
    // The list gets a directory of its own, apart from the media, so its paths can't be found
    // relative to it. It exists until the merge has returned.
    const TemporaryDirectory elsewhere;
    return ORVA_MERGE_FILES_BY_EDL(elsewhere.Write("list.edl", text).c_str(), nullptr);
  }

  const std::string base = Clip("a.mp4", H264 + "-metadata title=Dawn ", 6), other = Clip("b.mp4", Baseline, 4, 1000);
};

// Segment 0 is in seconds and gives 100 to 149. Segment 1 is in frames: 10 moves on to the key
// frame at 25, which gives 1025 to 1059. Segments 2 and 3 add nothing and don't fail the call:
// frame 9999 is behind the end of the clip, and the other stops before it starts. The last one
// shows that sections and keys may be in small letters.
TEST_F(EditLists, ACutListGoesBySecondsOrFrames) {
  ASSERT_EQ(Merge("SEGMENT.COUNT=5 [SEGMENT.0] SOURCE.FILE.NAME=$/a.mp4 START.TIME=4 STOP.TIME=6 "
                  "[SEGMENT.1] SOURCE.FILE.NAME=$/b.mp4 TIME.UNIT=1 START.TIME=10 STOP.TIME=60 "
                  "[SEGMENT.2] SOURCE.FILE.NAME=$/a.mp4 TIME.UNIT=1 STOP.TIME=9999 "
                  "[SEGMENT.3] SOURCE.FILE.NAME=$/a.mp4 START.TIME=2 STOP.TIME=1 "
                  "[segment.4] source.file.name=$/a.mp4 TIME.UNIT=1 START.TIME=125 STOP.TIME=150"),
            0u);
  ExpectSeamless(out, Frames({{100, 150}, {1025, 1060}, {125, 150}}));
}

// The frame at which the cut ends lies behind what the disk can't read.
TEST_F(EditLists, APieceWhoseFramesCannotBeCountedFailsTheCut) {
  FaultyDisk disk;
  if (!disk.IsMounted()) GTEST_SKIP() << "a file system can't be mounted here";
  const std::string source = Clip("c.mkv", Baseline + "-c:a aac", 4);
  std::filesystem::copy_file(source, disk.Stored("c.mkv"));
  // The bad sector is in the middle of a clip of 100 frames, and the stop at frame 90 can't be
  // found without getting past it. A file that merely ends too early leaves its segment out, as
  // above, but one that can't be read must fail the merge.
  disk.BreakSector(off_t(std::filesystem::file_size(source) / 2));
  EXPECT_EQ(Merge("SEGMENT.COUNT=2 [SEGMENT.0] SOURCE.FILE.NAME=$/a.mp4 STOP.TIME=1 [SEGMENT.1] SOURCE.FILE.NAME=" +
                  disk.File("c.mkv") + " TIME.UNIT=1 START.TIME=10 STOP.TIME=90"),
            ORVA_STATUS_FAILED);
}

TEST_F(EditLists, InsertsReplaceTheVideoAndNotTheAudio) {
  ASSERT_EQ(Merge("MODE=1 SEGMENT.COUNT=2 SOURCE.FILE.NAME=$/a.mp4 "
                  "[SEGMENT.0] SOURCE.FILE.NAME=$/b.mp4 START.SRC.TIME=2 DURATION=2 START.DST.TIME=1 "
                  "[SEGMENT.1] SOURCE.FILE.NAME=$/b.mp4 DURATION=1 START.DST.TIME=4"),
            0u);
  // Two seconds of the other clip from 1050 on replace frames 25 to 74, and one second from its
  // beginning replaces 100 to 124, as a missing START.SRC.TIME means 0. The tolerance can be this
  // small because the audio isn't cut.
  ExpectSeamless(out, Frames({{0, 25}, {1050, 1100}, {75, 100}, {1000, 1025}, {125, 150}}), 0.001);
  EXPECT_EQ(ReadMediaFile(out).audio.at(0).samples, ReadMediaFile(base).audio.at(0).samples);
  EXPECT_EQ(ReadMediaFile(out).tags["title"], "Dawn");
}

TEST_F(EditLists, AListMayNameMoreFilesThanCanBeOpen) {
  constexpr int Names = 40, Segments = 2 * Names;
  std::string list = "SEGMENT.COUNT=" + std::to_string(Segments);
  std::vector<int> numbers;
  for (int i = 0; i < Segments; ++i) {
    const std::string name = std::to_string(i % Names) + ".mp4";
    // Hard links give 40 paths without 40 encodings. Names is even, so i and i % Names are both
    // odd or both even, and a name stands for the same clip in the second round as in the first.
    if (i < Names) std::filesystem::create_hard_link(i % 2 ? other : base, directory.File(name));
    list += " [SEGMENT." + std::to_string(i) + "] STOP.TIME=1 SOURCE.FILE.NAME=$/" + name;
    std::ranges::copy(Counting(i % 2 * 1000, Rate), std::back_inserter(numbers));
  }
  rlimit usual;
  getrlimit(RLIMIT_NOFILE, &usual);
  // This leaves room for some 20 more files where the list names 40, so a merge that holds them
  // all open runs out. The hard limit stays as it is, or the soft one couldn't be raised again.
  const rlimit few = {OpenFileCount() + Names / 2, usual.rlim_max};
  setrlimit(RLIMIT_NOFILE, &few);
  const uint32_t status = Merge(list);
  // The old limit comes back before the first ASSERT, which would leave the test and with it the
  // later ones short of files.
  setrlimit(RLIMIT_NOFILE, &usual);
  ASSERT_EQ(status, 0u);
  ExpectSeamless(out, numbers);
}

TEST_F(EditLists, BrokenListsAreRefused) {
  Clip("small.mp4", H264 + "-s 64x48", 1);
  // This segment fits both modes: STOP.TIME makes it a cut, and DURATION with START.DST.TIME an
  // insert. The blanks at both ends become line breaks and keep it apart from what is put around
  // it.
  const std::string first = " [SEGMENT.0] SOURCE.FILE.NAME=$/a.mp4 STOP.TIME=1 DURATION=2 START.DST.TIME=1 ";
  const std::string inserts = "MODE=1 SEGMENT.COUNT=2 SOURCE.FILE.NAME=$/a.mp4" + first;
  // In order: no count, a negative one, a huge one, an unknown mode, inserts without a base file,
  // a clip of another size and a source without an end. Then come inserts on top of segment 0,
  // which covers seconds 1 to 3, so that 2 overlaps it, and one before the start at -1. The last
  // two have times that aren't whole numbers, 0:02 and 1.9.
  for (const std::string& list : {
           first,
           "SEGMENT.COUNT=-1" + first,
           "SEGMENT.COUNT=2000000000" + first,
           "MODE=2 SEGMENT.COUNT=1" + first,
           "MODE=1 SEGMENT.COUNT=1" + first,
           "SEGMENT.COUNT=2" + first + "[SEGMENT.1] SOURCE.FILE.NAME=$/small.mp4",
           "SEGMENT.COUNT=2" + first + "[SEGMENT.1] SOURCE.FILE.NAME=/dev/zero",
           inserts + "[SEGMENT.1] SOURCE.FILE.NAME=$/b.mp4 DURATION=1 START.DST.TIME=2",
           inserts + "[SEGMENT.1] SOURCE.FILE.NAME=$/b.mp4 DURATION=1 START.DST.TIME=-1",
           inserts + "[SEGMENT.1] SOURCE.FILE.NAME=$/b.mp4 DURATION=0:02 START.DST.TIME=4",
           "SEGMENT.COUNT=2" + first + "[SEGMENT.1] SOURCE.FILE.NAME=$/b.mp4 STOP.TIME=1.9",
       }) {
    SCOPED_TRACE(list);
    ExpectRefusal(5, [&] { return Merge(list); });
  }
}

} // namespace
} // namespace orva::test
