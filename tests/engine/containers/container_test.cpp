// This tests what is in the files, as a player sees them.
#include "engine/api/images.h"
#include "engine/transport_packet.h"
#include "tests/engine/containers/engine_writer.h"

#include <bit>
#include <map>
#include <numeric>

namespace orva::test {
namespace {

constexpr double Together = 0.003; // seconds; some containers count in milliseconds
constexpr double OneFrame = 1.0 / ClipRate;

// One row writes one file. The name is the path given to the engine and also names the test case;
// the other texts are what the reader must report. An empty codec stands where the file has no
// track of that kind.
struct Combination {
  const char *name, *demuxer;
  uint32_t video, audio;
  const char *videoCodec, *audioCodec;
  uint32_t bFrames = 0;
  double lag = Together; // AVI can place a frame only on its grid
};
// GoogleTest takes the name of a case from this output and accepts only letters, digits and
// underscores, so a name such as "h264.mp4" can't be used as it stands.
void PrintTo(const Combination& combination, std::ostream* out) { *out << CaseName(combination.name); }

// The rows also pin how a name selects the container: capitals in the ending don't matter, and a
// name without an ending gives an AVI file.
constexpr Combination combinations[] = {
    {"h264.mp4", "mp4", color::H264, audio::Aac, "h264", "aac"},
    {"b_frames.MP4", "mp4", color::H264, audio::AacAdts, "h264", "aac", 2},
    {"pcm.mp4", "mp4", color::H264, audio::Pcm, "h264", "pcm_s16le"},
    {"h265.mp4", "mp4", color::H265, audio::Mp3, "hevc", "mp3"},
    {"av1.mp4", "mp4", color::Av01, audio::Aac, "av1", "aac"},
    {"mpeg2.mp4", "mp4", color::Mpg2, audio::Aac, "mpeg2video", "aac"},
    {"sound.mp4", "mp4", NoVideo, audio::Aac, "", "aac"},
    {"h264.fmp4", "mp4", color::H264, audio::Aac, "h264", "aac"},
    {"b_frames.fmp4", "mp4", color::H264, audio::Pcm, "h264", "pcm_s16le", 2},
    {"h264.mov", "mov", color::H264, audio::Aac, "h264", "aac"},
    {"mp2.mov", "mov", color::H265, audio::Mp2, "hevc", "mp2"},
    {"yuy2.mov", "mov", color::Yuy2, audio::Pcm, "rawvideo", "pcm_s16le"},
    {"h264.flv", "flv", color::H264, audio::AacAdts, "h264", "aac"},
    {"b_frames.flv", "flv", color::H264, audio::Mp3, "h264", "mp3", 2},
    {"h264.ts", "mpegts", color::H264, audio::AacAdts, "h264", "aac"},
    {"b_frames.ts+", "mpegts", color::H264, audio::Aac, "h264", "aac", 2},
    {"h265.ts", "mpegts", color::H265, audio::Mp3, "hevc", "mp3"},
    {"mpeg2.ts", "mpegts", color::Mpg2, audio::Mp2, "mpeg2video", "mp2"},
    {"h264.m3u8", "hls", color::H264, audio::AacAdts, "h264", "aac"},
    {"h264.asf", "asf", color::H264, audio::Aac, "h264", "aac"},
    {"mpeg2.asf", "asf", color::Mpg2, audio::Mp3, "mpeg2video", "mp3"},
    {"av1.asf", "asf", color::Av01, audio::Pcm, "av1", "pcm_s16le"},
    {"h264.wmv", "asf", color::H264, audio::Pcm, "h264", "pcm_s16le"},
    {"sound.wma", "asf", NoVideo, audio::Pcm, "", "pcm_s16le"},
    {"sound.wav", "wav", NoVideo, audio::Pcm, "", "pcm_s16le"},
    {"sound.mp3", "mp3", NoVideo, audio::Mp3, "", "mp3"},
    {"h264.avi", "avi", color::H264, audio::Pcm, "h264", "pcm_s16le"},
    {"h265.avi", "avi", color::H265, audio::Pcm, "hevc", "pcm_s16le"},
    {"av1.avi", "avi", color::Av01, audio::Pcm, "av1", "pcm_s16le"},
    {"mpeg2.avi", "avi", color::Mpg2, audio::Pcm, "mpeg2video", "pcm_s16le"},
    {"no_ending", "avi", color::H264, audio::Aac, "h264", "aac", 0, OneFrame / 2},
    {"rgb24.avi", "avi", color::Bgr24, audio::Pcm, "rawvideo", "pcm_s16le"},
    {"rgb32.avi", "avi", color::Bgra32, NoAudio, "rawvideo", ""},
    {"yuy2.avi", "avi", color::Yuy2, NoAudio, "rawvideo", ""},
    {"yv12.avi", "avi", color::Yv12, NoAudio, "rawvideo", ""},
    {"i420.avi", "avi", color::I420, NoAudio, "rawvideo", ""},
    {"nv12.avi", "avi", color::Nv12, NoAudio, "rawvideo", ""},
    {"yv24.avi", "avi", color::Yv24, NoAudio, "rawvideo", ""},
    {"p010.avi", "avi", color::P010, NoAudio, "rawvideo", ""},
    {"p210.avi", "avi", color::P210, NoAudio, "rawvideo", ""},
    {"y416.avi", "avi", color::Y416, NoAudio, "rawvideo", ""},
};

// The numbers are compared first, and a mismatch ends the function, so the loop below can rely on
// every frame being there once and in order. Times count from the first frame, because a container
// need not begin at zero. In an encoded clip frame 45 must be a key frame at 1.5 s, while every
// raw frame is a key frame.
void ExpectFrames(const VideoTrack& track, const Clip& clip) {
  EXPECT_EQ(track.width, int(ClipWidth));
  ASSERT_EQ(track.Numbers(), Counting(0, clip.frames));
  EXPECT_TRUE(HasBars(track.last));
  for (const DecodedFrame& view : track.frames) {
    EXPECT_NEAR(view.time - track.frames[0].time, view.number * OneFrame, Together) << view.number;
    EXPECT_EQ(view.isKeyFrame, FindColorSpace(clip.video) || view.number % ClipGop == 0) << view.number;
  }
}

class EveryContainer : public testing::TestWithParam<Combination> {};
INSTANTIATE_TEST_SUITE_P(, EveryContainer, testing::ValuesIn(combinations), testing::PrintToStringParamName());

TEST_P(EveryContainer, PlaysToItsEndWithAudioAndVideoInSync) {
  const Combination& wanted = GetParam();
  const TemporaryDirectory directory;
  // 90 frames last three seconds, of which the first is silent.
  const Clip clip(wanted.video, wanted.audio, 90, wanted.bFrames);
  EngineWriter writer(directory.File(wanted.name));
  ASSERT_TRUE(writer.Declare(clip));
  ASSERT_TRUE(writer.Write(clip));
  writer.Finish();

  const MediaFile file = ReadMediaFile(directory.File(wanted.name));
  ASSERT_TRUE(Plays(file, wanted.video != NoVideo, wanted.audio != NoAudio));
  // The search is for a part of the text, because a reader can name several formats at once, as
  // for MP4 and MOV.
  EXPECT_NE(file.format.find(wanted.demuxer), std::string::npos) << file.format;
  EXPECT_NEAR(file.seconds, 3, 0.1);
  for (const VideoTrack& track : file.video) {
    EXPECT_EQ(track.codec, wanted.videoCodec);
    ExpectFrames(track, clip);
  }
  for (const AudioTrack& track : file.audio) {
    EXPECT_EQ(track.codec, wanted.audioCodec);
    // Encoders fill up their last packet and may add some samples, so the sound may be up to 0.061
    // s longer than the picture but practically no shorter.
    EXPECT_NEAR(track.Seconds(), 3.03, 0.031);
    // Without a picture there is no frame to compare with, so the tone is measured from the start
    // of its track, where one second of silence comes first.
    const double lag = file.video.empty() ? ToneStart(track) - track.startTime - 1 : AudioLag(file.video[0], track);
    EXPECT_NEAR(lag, 0, wanted.lag);
  }
}

struct Kind {
  const char* name;
  uint32_t audio;
};
void PrintTo(const Kind& kind, std::ostream* out) { *out << CaseName(kind.name); }

// The order of the fields matters: the path is made from the directory, which must therefore be
// initialized before it.
class Tracks : public testing::TestWithParam<Kind> {
 protected:
  const TemporaryDirectory directory;
  const std::string path = directory.File(GetParam().name);
  const uint32_t audio = GetParam().audio;
};
INSTANTIATE_TEST_SUITE_P(, Tracks,
                         testing::Values(Kind{"aac.mp4", audio::Aac}, Kind{"pcm.mp4", audio::Pcm},
                                         Kind{"a.fmp4", audio::Aac}, Kind{"a.avi", audio::Pcm},
                                         Kind{"a.flv", audio::Aac}, Kind{"a.ts", audio::Aac},
                                         Kind{"a.m3u8", audio::Aac}, Kind{"a.asf", audio::Aac}),
                         testing::PrintToStringParamName());

// The sign of the lag chooses the kind that is delayed. For 0.4 the condition holds for audio,
// which moves back by 0.4 s; for -0.4 it holds for video, so the tone comes before its frame.
// Packets are still handed over in the clip's order, so the times that the writer gets don't rise
// steadily across the tracks.
TEST_P(Tracks, StartOffsetsAreHonoured) {
  const Clip clip(color::H264, audio);
  for (const double lag : {0.4, -0.4}) {
    EngineWriter writer(path);
    ASSERT_TRUE(writer.Declare(clip));
    for (const ClipPacket& sample : clip.packets)
      ASSERT_TRUE(writer.Write(sample, 0, sample.isVideo == (lag < 0) ? 4 * OneSecond / 10 : 0));
    writer.Finish();
    const MediaFile file = ReadMediaFile(path);
    ASSERT_TRUE(Plays(file, 1, 1));
    EXPECT_EQ(file.video[0].Numbers(), Counting(0, clip.frames));
    EXPECT_NEAR(AudioLag(file.video[0], file.audio[0]), lag, Together);
  }
}

// Both tracks are declared but only one gets packets. The file must have no trace of the other,
// since a player could wait for it, and must still state the length of three seconds.
TEST_P(Tracks, OneThatStaysEmptyIsDropped) {
  for (const bool hasVideo : {true, false}) {
    const Clip clip(hasVideo ? color::H264 : NoVideo, hasVideo ? NoAudio : audio, 90);
    EngineWriter writer(path);
    ASSERT_TRUE(writer.DeclareVideo(color::H264) && writer.DeclareAudio(audio));
    ASSERT_TRUE(writer.Write(clip));
    writer.Finish();
    const MediaFile file = ReadMediaFile(path);
    EXPECT_TRUE(Plays(file, hasVideo, !hasVideo));
    EXPECT_NEAR(file.seconds, 3, 0.1);
  }
}

// The name list must have just the one entry, so neither a temporary file nor a segment of the
// playlist may stay behind when no packet came.
TEST_P(Tracks, ARecordingWithoutPacketsReplacesTheOlderFile) {
  directory.Write(GetParam().name, "older");
  EngineWriter writer(path);
  ASSERT_TRUE(writer.DeclareVideo(color::H264) && writer.DeclareAudio(audio));
  writer.Finish();
  EXPECT_EQ(directory.Names(), std::vector<std::string>{GetParam().name});
  EXPECT_FALSE(ReadText(path).starts_with("older"));
  EXPECT_EQ(ReadText(path).empty(), path.ends_with(".ts")); // which has no header
}

// All 120 frames are written before the first audio packet, so the writer can't learn early on
// that the sound begins at 4 s. The clip's tone starts one second later, at 5 s, while its frame
// is at 1 s, which makes the expected lag 4.
TEST_P(Tracks, OneThatBeginsLateIsKept) {
  const Clip frames(color::H264, NoAudio, 120), late(NoVideo, audio);
  EngineWriter writer(path);
  ASSERT_TRUE(writer.Declare(frames) && writer.Declare(late));
  ASSERT_TRUE(writer.Write(frames));
  for (const ClipPacket& sample : late.packets) ASSERT_TRUE(writer.Write(sample, 0, 4 * OneSecond));
  writer.Finish();
  const MediaFile file = ReadMediaFile(path);
  ASSERT_TRUE(Plays(file, 1, 1));
  EXPECT_EQ(file.video[0].Numbers(), Counting(0, 120));
  EXPECT_NEAR(AudioLag(file.video[0], file.audio[0]), 4, Together);
  // Editors look at the beginning to learn what is there.
  EXPECT_TRUE(!path.ends_with("m3u8") || Plays(ReadMediaFile(directory.File("a_0.ts")), 1, 1));
}

TEST_P(Tracks, UnevenAndEqualTimesLoseNothing) {
  Clip clip(color::H264, audio, 90);
  int count = 0;
  for (ClipPacket& sample : clip.packets) {
    // In the first half second times are rounded down to tenths, so three frames share each one:
    // frames 0, 1 and 2 are all at 0, and frames 3, 4 and 5 at 0.1 s.
    if (sample.isVideo && sample.dts < OneSecond / 2) sample.dts -= sample.dts % (OneSecond / 10);
    // Audio packets come 0, 2, 4, 6 and 8 ms late in turn. This is less than the length of a
    // packet, so their order stays the same.
    if (!sample.isVideo) sample.dts += count++ % 5 * OneSecond / 500;
    sample.pts = sample.dts;
  }
  EngineWriter writer(path);
  ASSERT_TRUE(writer.Declare(clip) && writer.Write(clip));
  writer.Finish();
  const MediaFile file = ReadMediaFile(path);
  ASSERT_TRUE(Plays(file, 1, 1));
  EXPECT_EQ(file.video[0].Numbers(), Counting(0, 90));
  EXPECT_NEAR(AudioLag(file.video[0], file.audio[0]), 0, Together);
  // Jitter this small must not be taken for a gap: silence put in for it would make the count of
  // samples longer than the time between start and end.
  EXPECT_NEAR(file.audio[0].endTime - file.audio[0].startTime, file.audio[0].Seconds(), Together);
}

// Only the order of delivery changes here, never a time stamp. The sound of 1 s is handed over
// behind the frames of 3.4 s, as when a slow source feeds the recording, and must still lie beside
// the frames of 1 s.
TEST(Containers, AudioThatComesSecondsLateLiesBesideTheFramesOfItsTime) {
  constexpr int64_t Lateness = 5 * OneSecond / 2;
  const TemporaryDirectory directory;
  const Clip clip(color::H264, audio::Aac, 240);
  // The number is the second from which the sound is late. In the second case it comes in time for
  // two seconds and then falls behind, so the writer can't settle the matter at the start.
  for (const auto& [name, lateFrom] : {std::pair("a.asf", 0), {"b.asf", 2}, {"a.m3u8", 0}}) {
    SCOPED_TRACE(name);
    std::vector<ClipPacket> packets = clip.packets;
    // The key is the time of arrival. Packets of one kind keep their order, since within a kind
    // the delay is the same or grows once.
    std::ranges::stable_sort(packets, {}, [from = lateFrom * OneSecond](const ClipPacket& sample) {
      return sample.dts + (sample.isVideo || sample.dts < from ? 0 : Lateness);
    });
    EngineWriter writer(directory.File(name));
    ASSERT_TRUE(writer.Declare(clip));
    for (const ClipPacket& sample : packets) ASSERT_TRUE(writer.Write(sample));
    writer.Finish();
    const MediaFile file = ReadMediaFile(directory.File(name));
    ASSERT_TRUE(Plays(file, 1, 1));
    EXPECT_EQ(file.video[0].Numbers(), Counting(0, 240));
    EXPECT_NEAR(AudioLag(file.video[0], file.audio[0]), 0, Together);
    EXPECT_NEAR(file.audio[0].endTime - file.audio[0].startTime, file.audio[0].Seconds(), Together);
  }
  // The first segment covers two seconds. Its sound must be inside it, although the end of that
  // sound arrives when frames of more than 4 s have been written.
  const MediaFile segment = ReadMediaFile(directory.File("a_0.ts"));
  ASSERT_TRUE(Plays(segment, 1, 1));
  EXPECT_NEAR(segment.audio[0].Seconds(), 2, 0.1);
}

TEST(Containers, GapsKeepTheirLengthWherePacketsAreOnlyCounted) {
  const TemporaryDirectory directory;
  Clip clip(color::Yuy2, audio::Pcm);
  // Frames 8 to 14 and the 26 audio blocks from 0.267 s to 0.683 s are dropped. The two gaps
  // differ in length, so closing them both up would not go unnoticed as a common shift would.
  std::erase_if(clip.packets, [](const ClipPacket& sample) {
    return sample.dts > OneSecond / 4 && sample.dts < (sample.isVideo ? 5 : 7) * OneSecond / 10;
  });
  for (const char* name : {"a.avi", "a.mov"}) {
    EngineWriter writer(directory.File(name));
    ASSERT_TRUE(writer.Declare(clip) && writer.Write(clip));
    writer.Finish();
    const MediaFile file = ReadMediaFile(directory.File(name));
    ASSERT_TRUE(Plays(file, 1, 1));
    // If the gap in the sound were closed up, the tone would be heard about 0.43 s too early.
    EXPECT_NEAR(ToneStart(file.audio[0]), 1, Together) << name;
    EXPECT_NEAR(AudioLag(file.video[0], file.audio[0]), 0, Together) << name;
  }
}

// ASF has all packets in one order, where silence would come behind the frames of its time.
TEST(Containers, AGapInTheSoundOfAsfMovesNoFrame) {
  const TemporaryDirectory directory;
  // The clip lasts eight seconds, and its sound between 2 s and 5 s is never written.
  const Clip clip(color::H264, audio::Pcm, 240);
  EngineWriter writer(directory.File("a.wmv"));
  ASSERT_TRUE(writer.Declare(clip));
  for (const ClipPacket& sample : clip.packets)
    ASSERT_TRUE((!sample.isVideo && sample.dts > 2 * OneSecond && sample.dts < 5 * OneSecond) || writer.Write(sample));
  writer.Finish();
  const MediaFile file = ReadMediaFile(directory.File("a.wmv"));
  ASSERT_TRUE(Plays(file, 1, 1));
  ExpectFrames(file.video[0], clip);
  // The sound behind the gap keeps its time, so its last block still ends at 8 s.
  EXPECT_NEAR(file.audio[0].endTime, 8, 0.01);
}

struct Fragment {
  uint64_t track = 0, start = 0, duration = 0; // as the boxes have them
};

// Walks through the boxes of a fragmented MP4 and returns one entry for each tfhd, in file order.
// A tfhd must come before the tfdt and trun that belong to it, because those change the last
// entry. Box sizes must be the plain 32-bit ones; the special sizes 0 and 1 are not handled.
std::vector<Fragment> ReadFragments(std::string_view file) {
  constexpr uint32_t HasDefaultDuration = 8, HasOffset = 1, HasFirstFlags = 4, HasDurations = 0x100;
  // Numbers in the boxes are big-endian. Reading behind the end of the file throws, through at().
  const auto number = [&](size_t at, int bytes = 4) {
    uint64_t value = 0;
    while (bytes--) value = value << 8 | uint8_t(file.at(at++));
    return value;
  };
  std::vector<Fragment> fragments;
  uint64_t usual = 0;
  for (size_t at = 0; at < file.size();) {
    const std::string_view type = file.substr(at + 4, 4);
    // The upper byte of this word is the version of the box and is masked out.
    const uint64_t flags = number(at + 8) & 0xFFFFFF;
    if (type == "tfhd") {
      fragments.push_back({.track = number(at + 12)});
      // The default duration is read right behind the track number. This holds as long as the
      // flags announce neither a base offset nor a description index, which would stand before it.
      usual = flags & HasDefaultDuration ? number(at + 16) : 0;
    }
    // The start is read as 64 bits, which is the layout of version 1 of this box.
    if (type == "tfdt") fragments.back().start = number(at + 12, 8);
    if (type == "trun") {
      // Each bit in 0xF00 announces one field of 4 bytes for every sample, and the duration is the
      // first of them. With flags 0x305 there are two fields, so the first sample is at offset 24,
      // behind the data offset and the first flags, and the next one 8 bytes on.
      const size_t fields = size_t(std::popcount(flags & 0xF00));
      size_t sample = at + 16 + 4 * !!(flags & HasOffset) + 4 * !!(flags & HasFirstFlags);
      for (uint64_t left = number(at + 12); left; --left, sample += 4 * fields)
        fragments.back().duration += flags & HasDurations ? number(sample) : usual;
    }
    // For moof and traf only the header of 8 bytes is skipped, so the walk goes on with the boxes
    // inside them. All others are jumped over whole.
    at += type == "moof" || type == "traf" ? 8 : number(at);
  }
  return fragments;
}

// Some players add up the durations, others go by the times of fragments or packets, and browsers count the audio.
TEST(Containers, GapsInFragmentsAreTheSameForEveryKindOfPlayer) {
  // The packets of one kind from the first time up to, but not including, the second one are lost.
  struct Loss {
    bool isVideo;
    double from, to; // seconds
  };
  const struct {
    const char* what;
    std::vector<Loss> losses;
  } cases[] = {{"nothing is lost", {}},
               {"a long gap in the picture", {{true, 2, 5}}},
               {"a gap just longer than packets are held", {{true, 2.4, 3.5}}},
               {"one lost frame", {{true, 2.96, 3}}},
               {"two gaps in the picture", {{true, 2, 3.5}, {true, 5, 7}}},
               {"a gap in the audio", {{false, 2, 5}}},
               {"a gap in both", {{true, 2, 5}, {false, 2, 5}}},
               {"gaps that overlap", {{true, 2, 5}, {false, 3, 6}}},
               {"a picture that ends early", {{true, 4, 8}}},
               {"audio that begins late", {{false, 0, 0.9}}},
               {"audio that begins behind the wait for it", {{false, 0, 2.8}}}};
  const TemporaryDirectory directory;
  const std::string path = directory.File("a.fmp4");
  const Clip clip(color::H264, audio::Aac, 240);
  for (const auto& [what, losses] : cases) {
    SCOPED_TRACE(what);
    EngineWriter writer(path);
    ASSERT_TRUE(writer.Declare(clip));
    for (const ClipPacket& sample : clip.packets) {
      const double time = double(sample.dts) / OneSecond;
      // Both limits are moved 3 ms earlier because times are rounded down. For the loss from 2.96
      // to 3 only frame 89 at 2.967 s is dropped, and frame 90 at 3 s is kept.
      const auto isLost = [&](const Loss& loss) {
        return loss.isVideo == sample.isVideo && time > loss.from - Together && time < loss.to - Together;
      };
      ASSERT_TRUE(std::ranges::any_of(losses, isLost) || writer.Write(sample));
    }
    writer.Finish();
    const MediaFile file = ReadMediaFile(path);
    ASSERT_TRUE(Plays(file, 1, 1));
    // No case loses the first frame, so its time is the zero point, and every other frame can be
    // checked by the number it shows, whatever is missing before it.
    const double start = file.video[0].frames[0].time;
    for (const DecodedFrame& frame : file.video[0].frames)
      EXPECT_NEAR(frame.time - start, frame.number * OneFrame, Together);
    // The count of samples has to reach the end at 8 s even where packets were lost, so silence
    // must stand in for them. A start time other than zero is allowed for.
    EXPECT_NEAR(file.audio[0].startTime + file.audio[0].Seconds(), 8, 0.1) << "by its count";

    // A new track has the end 0 here, so its first fragment must start at 0, and each later one
    // exactly where the durations of the one before add up to. A difference of a single tick
    // fails, since players that add up durations would drift from those that read the start times.
    std::map<uint64_t, uint64_t> ends; // by track
    for (const Fragment& fragment : ReadFragments(ReadText(path)))
      EXPECT_EQ(fragment.start, std::exchange(ends[fragment.track], fragment.start + fragment.duration));
    // Without this a track that has no fragments at all would pass the loop above.
    EXPECT_EQ(ends.size(), 2u);
  }
}

// Frames between 2 s and 5 s are not written while the sound goes on. Were the clock sent only
// with frames, it would stand still for three seconds.
TEST(Containers, ATransportStreamHasItsClockAlsoWhileThePictureIsAway) {
  const TemporaryDirectory directory;
  const Clip clip(color::H264, audio::Aac, 240);
  EngineWriter writer(directory.File("a.ts"));
  ASSERT_TRUE(writer.Declare(clip));
  for (const ClipPacket& sample : clip.packets)
    ASSERT_TRUE((sample.isVideo && sample.dts > 2 * OneSecond && sample.dts < 5 * OneSecond) || writer.Write(sample));
  writer.Finish();
  ASSERT_TRUE(Plays(ReadMediaFile(directory.File("a.ts")), 1, 1));
  const std::vector<uint8_t> stream = ReadFile(directory.File("a.ts"));
  std::vector<double> clock; // in seconds
  // Packets have a fixed length, so stepping by it finds every header without a search.
  for (size_t at = 0; at < stream.size(); at += TransportPacketBytes) {
    constexpr uint8_t HasFields = 0x20, HasClock = 0x10;
    const uint8_t* const packet = &stream[at];
    // A clock is there only if the packet has an adaptation field, the field isn't empty, and its
    // flags announce a clock.
    if (!(packet[3] & HasFields) || !packet[4] || !(packet[5] & HasClock)) continue;
    // The clock's base has 33 bits and counts at 90 kHz. These four bytes are its upper 32 bits,
    // which leaves out the lowest one and so counts at 45 kHz.
    clock.push_back((packet[6] << 24 | packet[7] << 16 | packet[8] << 8 | packet[9]) / 45000.0);
    if (clock.size() < 2) continue;
    const double step = clock.back() - clock[clock.size() - 2];
    EXPECT_TRUE(step >= 0 && step < 0.2) << step << " s before " << clock.back();
  }
  EXPECT_NEAR(clock.back() - clock.front(), 8, 0.2);
}

// Everything from 0.5 s on moves back by 1500 s in both tracks. The tone would then be at 1501 s,
// but is expected at 601 s: of the outage just 600 s remain, and the picture must be shortened by
// the same amount to stay in sync.
TEST(Containers, TheSilenceOfALongOutageHasALimit) {
  const TemporaryDirectory directory;
  const Clip clip(color::H264, audio::Pcm);
  EngineWriter writer(directory.File("a.mov"));
  ASSERT_TRUE(writer.Declare(clip));
  for (const ClipPacket& sample : clip.packets)
    ASSERT_TRUE(writer.Write(sample, 0, sample.dts < OneSecond / 2 ? 0 : 1500 * OneSecond));
  writer.Finish();
  const MediaFile file = ReadMediaFile(directory.File("a.mov"));
  ASSERT_TRUE(Plays(file, 1, 1));
  EXPECT_NEAR(ToneStart(file.audio[0]), 601, 0.05);
  EXPECT_NEAR(AudioLag(file.video[0], file.audio[0]), 0, Together);
}

// All that is in a fragment waits in memory for its end.
TEST(Containers, TheSilenceOfALongOutageFillsManyFragments) {
  constexpr int64_t Slowness = 300; // the picture takes ten minutes, which the sound misses
  const TemporaryDirectory directory;
  Clip clip(color::H264, audio::Pcm);
  for (ClipPacket& sample : clip.packets) {
    // Frame 59, the last one, moves from 1.967 s to 590 s.
    if (sample.isVideo) sample.dts *= Slowness;
    // The sound from 1 s on moves by 2 * 299 = 598 s, so the tone is expected at 599 s and nearly
    // ten minutes before it have no audio packets.
    if (!sample.isVideo && sample.dts >= OneSecond) sample.dts += 2 * OneSecond * (Slowness - 1);
    sample.pts = sample.dts;
  }
  // The two kinds moved by different amounts, so the packets must be put in the order of time
  // again before they are written.
  std::ranges::stable_sort(clip.packets, {}, &ClipPacket::dts);
  EngineWriter writer(directory.File("a.fmp4"));
  ASSERT_TRUE(writer.Declare(clip) && writer.Write(clip));
  writer.Finish();
  const MediaFile file = ReadMediaFile(directory.File("a.fmp4"));
  ASSERT_TRUE(Plays(file, 1, 1));
  EXPECT_NEAR(ToneStart(file.audio[0]), 599, 0.05);
  // The limit is 400 s, counted in audio samples. A fragment with the whole silence of about 598 s
  // would go beyond it.
  for (const Fragment& fragment : ReadFragments(ReadText(directory.File("a.fmp4"))))
    EXPECT_LT(fragment.duration, 400 * ClipPacketRate);
}

// A browser plays the audio of MP4 by the count of its samples. Here single packets get lost, and then all for a while.
TEST(Containers, AudioBehindLostPacketsIsHeardInItsPlaceAlsoByThoseWhoCount) {
  constexpr double Unnoticed = 0.05 + 0.02; // seconds; less may be jitter, and silence comes in whole packets
  const TemporaryDirectory directory;
  Clip clip(color::H264, audio::Aac, 90);
  // Only audio before 0.9 s is counted, and every fourth packet of it is dropped, besides all that
  // lie between 0.5 s and 0.7 s. From 0.9 s on nothing is lost, so the start of the tone at 1 s is
  // there to be measured.
  std::erase_if(clip.packets, [count = 0](const ClipPacket& sample) mutable {
    const bool isInOutage = sample.dts > OneSecond / 2 && sample.dts < 7 * OneSecond / 10;
    return !sample.isVideo && sample.dts < 9 * OneSecond / 10 && (++count % 4 == 0 || isInOutage);
  });
  for (const char* name : {"a.mp4", "a.fmp4", "a.mov"}) {
    SCOPED_TRACE(name);
    EngineWriter writer(directory.File(name));
    ASSERT_TRUE(writer.Declare(clip) && writer.Write(clip));
    writer.Finish();
    const MediaFile file = ReadMediaFile(directory.File(name));
    ASSERT_TRUE(Plays(file, 1, 1));
    EXPECT_EQ(file.video[0].Numbers(), Counting(0, 90));
    EXPECT_NEAR(AudioLag(file.video[0], file.audio[0]), 0, Unnoticed);
    // Time span and count of samples must agree, since a player that goes by the count would
    // otherwise hear the tone too early by all the lost packets together.
    EXPECT_NEAR(file.audio[0].endTime - file.audio[0].startTime, file.audio[0].Seconds(), Unnoticed);
  }
}

// A frame of six channels takes 12 bytes, so a block of 4092 bytes has 341 frames, which is no
// round number for any container. The values count from 0 to 24551, each of them once, so a sample
// that is lost, doubled or swapped shows.
TEST(Containers, KeepEverySampleOfPcm) {
  constexpr uint32_t Channels = 6, BlockBytes = 4092;
  const TemporaryDirectory directory;
  std::vector<int16_t> pcm(Channels * BlockBytes);
  std::iota(pcm.begin(), pcm.end(), 0);
  for (const char* name : {"a.wav", "a.mov"}) {
    EngineWriter writer(directory.File(name));
    ASSERT_TRUE(LUMSDK_FILE_SET_AUDIO_STREAM_FORMAT_EX(writer.handle, 0, audio::Pcm, Channels, 16, ClipPacketRate));
    // The index counts samples of 2 bytes, so it advances by 2046 per block, and twelve blocks use
    // up the data exactly.
    for (size_t done = 0; done < pcm.size(); done += BlockBytes / sizeof pcm[0])
      ASSERT_TRUE(LUMSDK_FILE_SET_AUDIO_STREAM_BUFFER_EX(
          writer.handle, 0, {.data = reinterpret_cast<uint8_t*>(&pcm[done]), .length = BlockBytes}));
    writer.Finish();
    const MediaFile file = ReadMediaFile(directory.File(name));
    ASSERT_TRUE(Plays(file, 0, 1));
    // The reader gives each channel on its own, so they are interleaved again to compare them with
    // what was written.
    std::vector<int16_t> read;
    for (size_t frame = 0; frame < file.audio[0].samples[0].size(); ++frame)
      for (const std::vector<int16_t>& channel : file.audio[0].samples) read.push_back(channel[frame]);
    EXPECT_TRUE(read == pcm) << name;
  }
}

// The streams differ only in their length: stream 0 ends with frame 16 and has 17 frames, and
// stream 15 has all 32. Streams that change places in the file are found by these counts.
TEST(Containers, HoldSixteenStreamsOfEachKindInTheirOrder) {
  constexpr uint32_t Streams = 16;
  const TemporaryDirectory directory;
  const Clip clip(color::H264, audio::Aac, 32);
  for (const char* name : {"a.mp4", "a.ts", "a.asf", "a.avi"}) {
    EngineWriter writer(directory.File(name));
    for (uint32_t stream = 0; stream < Streams; ++stream) ASSERT_TRUE(writer.Declare(clip, stream));
    for (const ClipPacket& sample : clip.packets)
      for (uint32_t stream = 0; stream < Streams; ++stream) // each has one frame more than the one before
        ASSERT_TRUE((sample.dts > (stream + 16) * OneSecond / ClipRate) || writer.Write(sample, stream));
    writer.Finish();
    const MediaFile file = ReadMediaFile(directory.File(name));
    ASSERT_TRUE(Plays(file, Streams, Streams)) << name;
    for (uint32_t stream = 0; stream < Streams; ++stream)
      EXPECT_EQ(file.video[stream].Numbers(), Counting(0, 17 + stream)) << name;
  }
}

// Each block has its own time as text, so what is read back tells where it belongs. Blocks go with
// the frames at 2.5, 5 and 7.5 s, which makes three; the frame at 0 is left out.
TEST(Containers, CarryMetadataBlocksAtTheirTimes) {
  const TemporaryDirectory directory;
  const Clip clip(color::H264, audio::Aac, 240);
  const auto writeBlock = [](EngineWriter& writer, std::string_view text, int64_t time) {
    return LUMSDK_FILE_SET_METADATA(writer.handle, reinterpret_cast<const uint8_t*>(text.data()), text.size(), time);
  };
  for (const char* name : {"a.mp4", "a.mov", "a.fmp4", "a.ts"}) {
    SCOPED_TRACE(name);
    EngineWriter writer(directory.File(name));
    ASSERT_TRUE(writer.Declare(clip));
    for (const ClipPacket& sample : clip.packets) { // the first comes when the file has long begun
      const bool hasBlock = sample.isVideo && sample.dts && sample.dts % (5 * OneSecond / 2) == 0;
      ASSERT_TRUE(writer.Write(sample));
      ASSERT_TRUE(!hasBlock || writeBlock(writer, std::to_string(sample.dts), sample.dts));
    }
    writer.Finish();
    const MediaFile file = ReadMediaFile(directory.File(name));
    ASSERT_TRUE(Plays(file, 1, 1));
    EXPECT_EQ(file.data.size(), 3u);
    for (const DataPacket& block : file.data)
      EXPECT_NEAR(block.time - file.video[0].frames[0].time, std::stod(block.bytes) / OneSecond, Together);
  }
  // VLC plays next to nothing of fragments with a track of another kind.
  const std::string fragments = ReadText(directory.File("a.fmp4"));
  // The kind follows the name of 4 bytes, the version with flags and a reserved word, which makes
  // 12.
  constexpr size_t KindAt = 12; // behind the name of the box
  for (size_t at = 0; (at = fragments.find("hdlr", at)) != fragments.npos; at += KindAt) {
    const std::string kind = fragments.substr(at + KindAt, 4);
    EXPECT_TRUE(kind == "vide" || kind == "soun" || kind == "hint" || kind == "mdir") << kind; // the last has the tags
  }
  // AVI has no place for such blocks, and the call must say so rather than drop them silently.
  EngineWriter avi(directory.File("a.avi"));
  EXPECT_FALSE(writeBlock(avi, "no place", 0));
}

// Counts the video frames that begin before the program map table first has a version other than
// 0, or returns -1 if that never happens. The stream must consist of whole packets, and each frame
// must begin a unit of its own.
int FramesUnderFirstTables(const std::string& transportStream) {
  constexpr size_t PacketBytes = 188;
  constexpr int PmtPid = 0x1000, VideoPackets = 0x100;
  int frames = 0;
  for (size_t at = 0; at < transportStream.size(); at += PacketBytes) {
    const auto* packet = reinterpret_cast<const uint8_t*>(&transportStream[at]);
    // The packet identifier has 13 bits: the lower five of byte 1 and all of byte 2.
    const int id = (packet[1] & 0x1F) << 8 | packet[2];
    const bool beginsUnit = packet[1] & 0x40, hasAdaptation = packet[3] & 0x20;
    // An adaptation field has a length byte that doesn't count itself, hence the 1 that is added.
    const uint8_t* payload = packet + 4 + (hasAdaptation ? 1 + packet[4] : 0);
    // Byte 0 of the payload is the pointer to the table, expected to be 0, so the table's sixth
    // byte is at index 6. The version is in the five bits above its lowest one.
    if (id == PmtPid && (payload[6] >> 1 & 31) != 0) return frames; // this is a later version
    frames += id == VideoPackets && beginsUnit;
  }
  return -1; // there is no other version
}

TEST(Containers, ATransportStreamChangesItsTablesForMetadataOnlyBeforeAKeyFrame) {
  const Clip clip(color::H264, NoAudio);
  const TemporaryDirectory directory;
  const std::string path = directory.File("a.ts");
  // Blocks that start with frame 20 must wait with the new tables for the key frame 30. Starting
  // with frame 50 the next key frame would be 60, which the clip doesn't have, so all 60 frames
  // come under the first tables.
  for (const auto& [firstBlock, framesBeforeChange] : {std::pair<size_t, int>(20, 30), {50, 60}}) {
    EngineWriter writer(path);
    ASSERT_TRUE(writer.Declare(clip));
    for (size_t i = 0; i < clip.packets.size(); ++i) {
      const uint8_t block[] = {1, 2, 3};
      ASSERT_TRUE(writer.Write(clip.packets[i]));
      ASSERT_TRUE(i < firstBlock || LUMSDK_FILE_SET_METADATA(writer.handle, block, 3, clip.packets[i].dts));
    }
    writer.Finish();
    EXPECT_EQ(FramesUnderFirstTables(ReadText(path)), framesBeforeChange);
    // Blocks from before the change are not lost by the wait: 40 are read in the first case and 10
    // in the second.
    EXPECT_EQ(ReadMediaFile(path).data.size(), clip.packets.size() - firstBlock);
  }
}

TEST(Containers, StateAConstantFrameRateAlsoWithBFrames) {
  const TemporaryDirectory directory;
  for (const uint32_t bFrames : {0, 1, 3}) {
    const Clip clip(color::H264, audio::Aac, 45, bFrames);
    EngineWriter writer(directory.File("a.mp4"));
    ASSERT_TRUE(writer.Declare(clip) && writer.Write(clip));
    writer.Finish();
    // The frames' table of durations has one entry: so many samples, each of this length.
    const std::string bytes = ReadText(directory.File("a.mp4"));
    // The search begins at the last moov, so that the same letters in media data before it don't
    // count. The first table behind it is that of the frames, as the video track comes first.
    const size_t table = bytes.find("stts", bytes.rfind("moov"));
    // The length must be given, as the text has zero bytes in it. The first number is the count of
    // entries, 1, and the second the count of samples, 0x2D or 45.
    EXPECT_EQ(bytes.substr(table + 8, 8), std::string("\0\0\0\1\0\0\0\x2D", 8)) << bFrames;
    const MediaFile file = ReadMediaFile(directory.File("a.mp4"));
    ASSERT_TRUE(Plays(file, 1, 1));
    EXPECT_EQ(file.video[0].Numbers(), Counting(0, 45));
    // With B-frames the first frame is shown later than it is decoded. That delay must not appear
    // as a late start of the picture.
    EXPECT_NEAR(file.video[0].frames[0].time, 0, Together);
    EXPECT_NEAR(AudioLag(file.video[0], file.audio[0]), 0, Together);
  }
}

TEST(Containers, CarryTheHeaderInBothTextForms) {
  const TemporaryDirectory directory;
  const Clip clip(color::H264, audio::Aac, 15);
  for (const char* name : {"a.mp4", "a.fmp4", "a.mov", "a.flv", "a.asf", "a.avi"}) {
    EngineWriter writer(directory.File(name));
    ASSERT_TRUE(writer.Declare(clip));
    // The first two fields are title and artist. The umlaut and the sharp s would show a wrong
    // conversion from UTF-16.
    ASSERT_TRUE(LUMSDK_FILE_SET_METADATA_HEADER_W(writer.handle, {{uintptr_t(u"Größe"), uintptr_t(u"Ann")}}));
    ASSERT_TRUE(writer.Write(clip));
    writer.Finish();
    MediaFile file = ReadMediaFile(directory.File(name));
    EXPECT_EQ(file.tags["title"] + "," + file.tags["artist"], "Größe,Ann") << name;
  }

  const std::string thumbnail = directory.File("thumbnail.png");
  // The thumbnail is a numbered frame too, so reading 77 in the second video track proves that it
  // is this picture.
  std::vector<uint8_t> frame = NumberedFrame(color::Bgr24, ClipWidth, ClipHeight, 77);
  ASSERT_TRUE(LUMSDK_OTHER_SNAPSHOT_JPG_EX(NoComponent,
                                           {thumbnail.c_str(), {color::Bgr24, ClipWidth, ClipHeight, frame.data()}}));
  EngineWriter writer(directory.File("late.mp4"));
  // Here the header is set when all packets are written, and it must still get into the file
  // because Finish comes later.
  ASSERT_TRUE(writer.Declare(clip) && writer.Write(clip));
  const MetadataHeader header = {
      {0, 0, uintptr_t("news"), uintptr_t("2024"), uintptr_t("set last"), uintptr_t(thumbnail.c_str())}};
  ASSERT_TRUE(LUMSDK_FILE_SET_METADATA_HEADER(writer.handle, header));
  writer.Finish();
  MediaFile file = ReadMediaFile(directory.File("late.mp4"));
  // The thumbnail counts as a video track, which makes two of them.
  ASSERT_TRUE(Plays(file, 2, 1));
  EXPECT_EQ(file.tags["genre"] + "," + file.tags["date"] + "," + file.tags["comment"], "news,2024,set last");
  EXPECT_EQ(file.video[1].Numbers(), std::vector{77});
}

TEST(Containers, LeaveOutTextsThatAreTooLongForThem) {
  const TemporaryDirectory directory;
  const Clip clip(color::H264, audio::Aac, 15);
  // Each length is the first that doesn't fit. FLV and ASF state lengths in 16 bits, and ASF
  // counts bytes of UTF-16, where 32767 characters and the closing zero take 65536. The
  // descriptors of a transport stream have 8 bits for it.
  const std::tuple<const char*, size_t, const char*> cases[] = {
      {"a.flv", 65536, ",news"}, {"a.asf", 32767, ",news"}, {"a.ts", 256, ","}}; // the last has but a title
  for (const auto& [name, size, tags] : cases) {
    const std::string text(size, 'a');
    const uintptr_t tooLong = uintptr_t(text.c_str());
    EngineWriter writer(directory.File(name));
    ASSERT_TRUE(writer.Declare(clip));
    // Title and artist are too long, while the genre fits. A text that is too long must not cost
    // the others, nor make the call fail.
    ASSERT_TRUE(LUMSDK_FILE_SET_METADATA_HEADER(writer.handle, {{tooLong, tooLong, uintptr_t("news")}}));
    ASSERT_TRUE(writer.Write(clip));
    writer.Finish();
    MediaFile file = ReadMediaFile(directory.File(name));
    EXPECT_TRUE(Plays(file, 1, 1)) << name;
    EXPECT_EQ(file.tags["artist"] + "," + file.tags["genre"], tags) << name;
  }
}

// A name that is just an ending selects the format without naming a file, so the stream goes to
// the callback alone and nothing may appear on disk.
TEST(Containers, ReachACallbackAsAStreamThatPlays) {
  const TemporaryDirectory directory;
  const Clip clip(color::H264, audio::Aac, 90);
  for (const std::string extension : {".TS", ".M3U8", ".FLV", ".FMP4"}) {
    Receiver receiver;
    EngineWriter writer(extension, receiver.Record());
    ASSERT_TRUE(writer.Declare(clip) && writer.Write(clip));
    writer.Finish();
    EXPECT_FALSE(std::filesystem::exists(extension));
    // The bytes are stored under a name without an ending, so the reader must recognize the format
    // by its content.
    const MediaFile file = ReadMediaFile(directory.Write("received", receiver.bytes));
    ASSERT_TRUE(Plays(file, 1, 1)) << extension;
    EXPECT_EQ(file.video[0].Numbers(), Counting(0, 90));
    EXPECT_NEAR(AudioLag(file.video[0], file.audio[0]), 0, Together);
  }

  // With a path and a callback both get the recording, and at the end the bytes must be the same
  // in both.
  Receiver receiver;
  EngineWriter both(directory.File("both.mp4"), receiver.Record());
  ASSERT_TRUE(both.Declare(clip) && both.Write(clip));
  both.Finish();
  EXPECT_TRUE(Plays(ReadMediaFile(directory.File("both.mp4")), 1, 1));
  EXPECT_TRUE(receiver.bytes == ReadText(directory.File("both.mp4")));
}

// The numbers 1 to 11 are taken by older files. The first segment can have 0, and the second must
// go on to 12 instead of replacing one of them. In file names the "#" of the given name becomes
// "_".
TEST(Playlist, ListsSegmentsThatPlayAloneAndReplaceNoFile) {
  const TemporaryDirectory directory;
  std::filesystem::create_directory(directory.File("pieces"));
  for (int number = 1; number < 12; ++number)
    directory.Write("pieces/cam_1_" + std::to_string(number) + ".ts", "older");
  const Clip clip(color::H264, audio::Aac, 150);
  EngineWriter writer(directory.File("a.m3u8"), {.playlistDirectory = "pieces", .playlistName = "cam#1"});
  ASSERT_TRUE(writer.Declare(clip) && writer.Write(clip));
  writer.Finish();

  const std::string list = ReadText(directory.File("a.m3u8"));
  EXPECT_NE(list.find("#EXT-X-TARGETDURATION:0003\n"), std::string::npos) << list;
  EXPECT_NE(list.find("#EXTINF:2.000,\npieces/cam_1_12.ts\n"), std::string::npos) << list;
  EXPECT_EQ(ReadText(directory.File("pieces/cam_1_1.ts")), "older");
  EXPECT_EQ(ReadMediaFile(directory.File("a.m3u8")).video.at(0).Numbers(), Counting(0, 150));
  const MediaFile second = ReadMediaFile(directory.File("pieces/cam_1_12.ts"));
  ASSERT_TRUE(Plays(second, 1, 1));
  // 150 frames make segments of 60, 60 and 30, so the second one shows frames 60 to 119.
  EXPECT_EQ(second.video[0].Numbers(), Counting(60, 60));
}

// The playlist plays while the key file is beside it, a segment alone doesn't, and a key made
// again from the password must be as good as the deleted one.
TEST(Playlist, WithAPasswordNeedsTheKeyFileWhichThePasswordMakesAgain) {
  const TemporaryDirectory directory;
  const Clip clip(color::H264, audio::Aac, 150);
  EngineWriter writer(directory.File("a.m3u8"));
  ASSERT_TRUE(LUMSDK_FILE_SET_ENCRYPT_KEY(writer.handle, "sesame"));
  ASSERT_TRUE(writer.Declare(clip) && writer.Write(clip));
  writer.Finish();
  const std::string playlist = directory.File("a.m3u8"), list = ReadText(playlist), mark = "URI=\"a-";
  EXPECT_EQ(ReadMediaFile(playlist).video.at(0).Numbers(), Counting(0, 150));
  EXPECT_FALSE(Plays(ReadMediaFile(directory.File("a_1.ts")), 1, 1)); // though random bytes may look like some format

  // The salt is in the name of the key file, as 16 hexadecimal digits for 8 bytes, so whoever has
  // the playlist and the password can derive the key.
  const std::string salt = list.substr(list.find(mark) + mark.size(), 16);
  const std::string keyFile = directory.File("a-" + salt + ".key.ts");
  ASSERT_TRUE(std::filesystem::remove(keyFile));
  // This runs the openssl program, which must be installed, and fixes how the key is derived:
  // PBKDF2 with SHA-256, 100000 rounds and 16 bytes. A change to any of these in the engine would
  // make older recordings unplayable from their password.
  ASSERT_EQ(std::system(("openssl kdf -keylen 16 -kdfopt digest:SHA256 -kdfopt iter:100000 -kdfopt pass:sesame "
                         "-kdfopt hexsalt:" +
                         salt + " -binary -out " + keyFile + " PBKDF2")
                            .c_str()),
            0);
  EXPECT_EQ(ReadMediaFile(playlist).video.at(0).Numbers(), Counting(0, 150));
}

} // namespace
} // namespace orva::test
