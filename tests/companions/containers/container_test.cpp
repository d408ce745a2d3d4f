// What is in the files, as a player sees them.
#include "tests/companions/containers/renderer.h"

#include <numeric>

namespace orva::test {
namespace {

// Largest difference in time that still counts as simultaneous.
constexpr double Together = 0.003; // seconds; some containers count in milliseconds
// At the 30 pictures a second of these clips, about 0.033 s. It spaces the expected picture times,
// and half of it is the looser bound for the row in AVI with AAC.
constexpr double OnePicture = 1.0 / ClipRate;

// One row of the table: what goes into the renderer (name, codes, B-frames) beside what the reader
// has to report (demuxer, codec names). The ending of the name selects the container, so the name
// is input and not just a label.
struct Combination {
  const char *name, *demuxer;
  uint32_t video, sound;
  const char *videoCodec, *soundCodec;
  uint32_t bFrames = 0;
  double lag = Together; // AVI can place a picture only on its grid
};
// GoogleTest finds this by argument-dependent lookup, and PrintToStringParamName makes the test's
// name of the result. Such names must be unique and hold nothing but letters, digits and
// underscores, so the dot in "h264.mp4" can't stay as it is.
void PrintTo(const Combination& combination, std::ostream* out) { *out << CaseName(combination.name); }

// Endings in capitals, "ts+" and a name with no ending are here on purpose: the first two must
// still select their container, and the last is expected to give AVI. Its AAC sound may be off by
// half a picture, about 17 ms instead of 3.
constexpr Combination combinations[] = {
    {"h264.mp4", "mp4", colour::H264, audio::Aac, "h264", "aac"},
    {"b_frames.MP4", "mp4", colour::H264, audio::AacAdts, "h264", "aac", 2},
    {"pcm.mp4", "mp4", colour::H264, audio::Pcm, "h264", "pcm_s16le"},
    {"h265.mp4", "mp4", colour::H265, audio::Mp3, "hevc", "mp3"},
    {"av1.mp4", "mp4", colour::Av01, audio::Aac, "av1", "aac"},
    {"mpeg2.mp4", "mp4", colour::Mpg2, audio::Aac, "mpeg2video", "aac"},
    {"sound.mp4", "mp4", NoPictures, audio::Aac, "", "aac"},
    {"h264.fmp4", "mp4", colour::H264, audio::Aac, "h264", "aac"},
    {"b_frames.fmp4", "mp4", colour::H264, audio::Pcm, "h264", "pcm_s16le", 2},
    {"h264.mov", "mov", colour::H264, audio::Aac, "h264", "aac"},
    {"mp2.mov", "mov", colour::H265, audio::Mp2, "hevc", "mp2"},
    {"yuy2.mov", "mov", colour::Yuy2, audio::Pcm, "rawvideo", "pcm_s16le"},
    {"h264.flv", "flv", colour::H264, audio::AacAdts, "h264", "aac"},
    {"b_frames.flv", "flv", colour::H264, audio::Mp3, "h264", "mp3", 2},
    {"h264.ts", "mpegts", colour::H264, audio::AacAdts, "h264", "aac"},
    {"b_frames.ts+", "mpegts", colour::H264, audio::Aac, "h264", "aac", 2},
    {"h265.ts", "mpegts", colour::H265, audio::Mp3, "hevc", "mp3"},
    {"mpeg2.ts", "mpegts", colour::Mpg2, audio::Mp2, "mpeg2video", "mp2"},
    {"h264.m3u8", "hls", colour::H264, audio::AacAdts, "h264", "aac"},
    {"h264.asf", "asf", colour::H264, audio::Aac, "h264", "aac"},
    {"mpeg2.asf", "asf", colour::Mpg2, audio::Mp3, "mpeg2video", "mp3"},
    {"av1.asf", "asf", colour::Av01, audio::Pcm, "av1", "pcm_s16le"},
    {"h264.wmv", "asf", colour::H264, audio::Pcm, "h264", "pcm_s16le"},
    {"sound.wma", "asf", NoPictures, audio::Pcm, "", "pcm_s16le"},
    {"sound.wav", "wav", NoPictures, audio::Pcm, "", "pcm_s16le"},
    {"sound.mp3", "mp3", NoPictures, audio::Mp3, "", "mp3"},
    {"h264.avi", "avi", colour::H264, audio::Pcm, "h264", "pcm_s16le"},
    {"h265.avi", "avi", colour::H265, audio::Pcm, "hevc", "pcm_s16le"},
    {"av1.avi", "avi", colour::Av01, audio::Pcm, "av1", "pcm_s16le"},
    {"mpeg2.avi", "avi", colour::Mpg2, audio::Pcm, "mpeg2video", "pcm_s16le"},
    {"no_ending", "avi", colour::H264, audio::Aac, "h264", "aac", 0, OnePicture / 2},
    {"rgb24.avi", "avi", colour::Bgr24, audio::Pcm, "rawvideo", "pcm_s16le"},
    {"rgb32.avi", "avi", colour::Bgra32, NoSound, "rawvideo", ""},
    {"yuy2.avi", "avi", colour::Yuy2, NoSound, "rawvideo", ""},
    {"yv12.avi", "avi", colour::Yv12, NoSound, "rawvideo", ""},
    {"i420.avi", "avi", colour::I420, NoSound, "rawvideo", ""},
    {"nv12.avi", "avi", colour::Nv12, NoSound, "rawvideo", ""},
    {"yv24.avi", "avi", colour::Yv24, NoSound, "rawvideo", ""},
    {"p010.avi", "avi", colour::P010, NoSound, "rawvideo", ""},
    {"p210.avi", "avi", colour::P210, NoSound, "rawvideo", ""},
    {"y416.avi", "avi", colour::Y416, NoSound, "rawvideo", ""},
};

// Checks one decoded track against the clip it came from. Each picture carries its number in its
// image, so a lost, doubled or swapped picture shows up in Numbers(). The ASSERT leaves just this
// function; the calling test goes on with its other tracks.
void ExpectPictures(const VideoTrack& track, const Clip& clip) {
  EXPECT_EQ(track.width, int(ClipWidth));
  ASSERT_EQ(track.Numbers(), Counting(0, clip.pictures));
  EXPECT_TRUE(HasBars(track.last));
  for (const DecodedPicture& picture : track.pictures) {
    // Times count from the first picture, because a container may start its clock elsewhere than
    // at zero. Picture 30 is due 1 s after picture 0, whatever the absolute times are.
    EXPECT_NEAR(picture.time - track.pictures[0].time, picture.number * OnePicture, Together) << picture.number;
    // Formats that FindColourSpace knows must have a key frame at every picture. For the others
    // just the multiples of ClipGop may be marked, so a flag too many fails as well as one too
    // few.
    EXPECT_EQ(picture.isKeyFrame, FindColourSpace(clip.video) || picture.number % ClipGop == 0) << picture.number;
  }
}

class EveryContainer : public testing::TestWithParam<Combination> {};
INSTANTIATE_TEST_SUITE_P(, EveryContainer, testing::ValuesIn(combinations), testing::PrintToStringParamName());

// Takes each row through the whole path: make a clip of 90 pictures (3 s), declare its streams,
// write the samples, finish, then read the file back. Finish() has to come before the reading, as
// a container may get its index or its last samples only then.
TEST_P(EveryContainer, PlaysToItsEndWithSoundAndPictureTogether) {
  const Combination& wanted = GetParam();
  const TemporaryFolder folder;
  const Clip clip(wanted.video, wanted.sound, 90, wanted.bFrames);
  Renderer renderer(folder.File(wanted.name));
  ASSERT_TRUE(renderer.Declare(clip));
  ASSERT_TRUE(renderer.Write(clip));
  renderer.Finish();

  const MediaFile file = ReadMediaFile(folder.File(wanted.name));
  // The two comparisons become the numbers of tracks wanted, 1 or 0, so a sound file must not
  // contain a picture track.
  ASSERT_TRUE(Plays(file, wanted.video != NoPictures, wanted.sound != NoSound));
  // The reader's format may be a list of names, so the wanted one is searched for inside it
  // instead of compared with the whole.
  EXPECT_NE(file.format.find(wanted.demuxer), std::string::npos) << file.format;
  EXPECT_NEAR(file.seconds, 3, 0.1);
  for (const VideoTrack& track : file.video) {
    EXPECT_EQ(track.codec, wanted.videoCodec);
    ExpectPictures(track, clip);
  }
  for (const AudioTrack& track : file.audio) {
    EXPECT_EQ(track.codec, wanted.soundCodec);
    // Accepts 2.999 to 3.061 s. Practically nothing of the three seconds may be missing, while
    // compressed sound may run over, since it comes in whole frames.
    EXPECT_NEAR(track.Seconds(), 3.03, 0.031);
    // The clip's tone begins one second into the sound. With no picture to compare it with, the
    // tone's distance from the start of the track, less that second, takes the place of the lag.
    const double lag = file.video.empty() ? ToneStart(track) - track.startTime - 1 : SoundLag(file.video[0], track);
    EXPECT_NEAR(lag, 0, wanted.lag);
  }
}

// A container with a sound format it can hold; the tests of Tracks add H.264 pictures themselves.
struct Kind {
  const char* name;
  uint32_t sound;
};
void PrintTo(const Kind& kind, std::ostream* out) { *out << CaseName(kind.name); }

// GoogleTest builds a new fixture, and so a new folder, for each test and parameter. The order of
// the members matters: path is made from folder, so folder has to be declared first.
class Tracks : public testing::TestWithParam<Kind> {
 protected:
  const TemporaryFolder folder;
  const std::string path = folder.File(GetParam().name);
  const uint32_t sound = GetParam().sound;
};
INSTANTIATE_TEST_SUITE_P(, Tracks,
                         testing::Values(Kind{"aac.mp4", audio::Aac}, Kind{"pcm.mp4", audio::Pcm},
                                         Kind{"a.fmp4", audio::Aac}, Kind{"a.avi", audio::Pcm},
                                         Kind{"a.flv", audio::Aac}, Kind{"a.ts", audio::Aac},
                                         Kind{"a.m3u8", audio::Aac}, Kind{"a.asf", audio::Aac}),
                         testing::PrintToStringParamName());

TEST_P(Tracks, StartOffsetsAreHonoured) {
  const Clip clip(colour::H264, sound);
  // A positive lag delays the sound and a negative one the pictures. For 0.4, lag < 0 is false, so
  // the samples with isVideo false get the extra 0.4 s; for -0.4 the video samples get it. The
  // second round writes over the file of the first.
  for (const double lag : {0.4, -0.4}) {
    Renderer renderer(path);
    ASSERT_TRUE(renderer.Declare(clip));
    for (const ClipSample& sample : clip.samples)
      ASSERT_TRUE(renderer.Write(sample, 0, sample.isVideo == (lag < 0) ? 4 * OneSecond / 10 : 0));
    renderer.Finish();
    const MediaFile file = ReadMediaFile(path);
    ASSERT_TRUE(Plays(file, 1, 1));
    EXPECT_EQ(file.video[0].Numbers(), Counting(0, clip.pictures));
    EXPECT_NEAR(SoundLag(file.video[0], file.audio[0]), lag, Together);
  }
}

// Both kinds are declared but samples come for one only. The writer must neither wait for the
// silent track nor leave it in the file, and the length must still be the 3 s of the other.
TEST_P(Tracks, OneThatStaysEmptyIsDropped) {
  for (const bool hasPictures : {true, false}) {
    const Clip clip(hasPictures ? colour::H264 : NoPictures, hasPictures ? NoSound : sound, 90);
    Renderer renderer(path);
    ASSERT_TRUE(renderer.DeclareVideo(colour::H264) && renderer.DeclareSound(sound));
    ASSERT_TRUE(renderer.Write(clip));
    renderer.Finish();
    const MediaFile file = ReadMediaFile(path);
    EXPECT_TRUE(Plays(file, hasPictures, !hasPictures));
    EXPECT_NEAR(file.seconds, 3, 0.1);
  }
}

// Even with nothing to store, finishing must leave a file of the new recording.
TEST_P(Tracks, ARecordWithoutSamplesReplacesTheOlderFile) {
  // Has to be there before the renderer opens the path, or there would be nothing to replace.
  folder.Write(GetParam().name, "older");
  Renderer renderer(path);
  ASSERT_TRUE(renderer.DeclareVideo(colour::H264) && renderer.DeclareSound(sound));
  renderer.Finish();
  // The list of names must hold this one alone, so temporary files or empty playlist pieces left
  // behind fail the test too.
  EXPECT_EQ(folder.Names(), std::vector<std::string>{GetParam().name});
  EXPECT_FALSE(ReadText(path).empty() || ReadText(path).starts_with("older"));
}

// The pictures last 120 / 30 = 4 s and are all written before the first sound, which starts at 4
// s. A writer that gives up on a declared track after some waiting would lose the sound here.
TEST_P(Tracks, OneThatBeginsLateIsKept) {
  const Clip pictures(colour::H264, NoSound, 120), late(NoPictures, sound);
  Renderer renderer(path);
  ASSERT_TRUE(renderer.Declare(pictures) && renderer.Declare(late));
  ASSERT_TRUE(renderer.Write(pictures));
  // The last argument is added to the sample's own time, so the sound keeps its inner spacing and
  // moves as a whole.
  for (const ClipSample& sample : late.samples) ASSERT_TRUE(renderer.Write(sample, 0, 4 * OneSecond));
  renderer.Finish();
  const MediaFile file = ReadMediaFile(path);
  ASSERT_TRUE(Plays(file, 1, 1));
  EXPECT_EQ(file.video[0].Numbers(), Counting(0, 120));
  EXPECT_NEAR(SoundLag(file.video[0], file.audio[0]), 4, Together);
}

TEST_P(Tracks, UnevenAndEqualTimesLoseNothing) {
  Clip clip(colour::H264, sound, 90);
  int count = 0;
  for (ClipSample& sample : clip.samples) {
    // In the first half second, times are rounded down to tenths: pictures 0, 1 and 2 all get 0,
    // and pictures 3, 4 and 5 all get 0.1 s. Equal times must not make the writer drop any.
    if (sample.isVideo && sample.decodeTime < OneSecond / 2) sample.decodeTime -= sample.decodeTime % (OneSecond / 10);
    // Evaluated from left to right, this delays successive sound samples by 0, 2, 4, 6 and 8 ms
    // and then starts again, as an uneven capture clock might.
    if (!sample.isVideo) sample.decodeTime += count++ % 5 * OneSecond / 500;
    // Both times have to move together, or a sample could be due on screen before it is decoded.
    sample.presentationTime = sample.decodeTime;
  }
  Renderer renderer(path);
  ASSERT_TRUE(renderer.Declare(clip) && renderer.Write(clip));
  renderer.Finish();
  const MediaFile file = ReadMediaFile(path);
  ASSERT_TRUE(Plays(file, 1, 1));
  EXPECT_EQ(file.video[0].Numbers(), Counting(0, 90));
  EXPECT_NEAR(SoundLag(file.video[0], file.audio[0]), 0, Together);
  // The span between the timestamps must equal the length of the decoded sound. If the jitter had
  // been stored as it came, small gaps or overlaps would pull the two apart.
  EXPECT_NEAR(file.audio[0].endTime - file.audio[0].startTime, file.audio[0].Seconds(), Together);
}

// Uncompressed samples in these containers follow one another by count, so a hole in the input
// closes up unless the writer fills or records it.
TEST(Containers, GapsKeepTheirLengthWhereSamplesAreOnlyCounted) {
  const TemporaryFolder folder;
  Clip clip(colour::Yuy2, audio::Pcm);
  // Removes the pictures between 0.25 and 0.5 s and the sound between 0.25 and 0.7 s. The holes
  // differ in length so that closing both would still shift sound against pictures.
  std::erase_if(clip.samples, [](const ClipSample& sample) {
    return sample.decodeTime > OneSecond / 4 && sample.decodeTime < (sample.isVideo ? 5 : 7) * OneSecond / 10;
  });
  for (const char* name : {"a.avi", "a.mov"}) {
    Renderer renderer(folder.File(name));
    ASSERT_TRUE(renderer.Declare(clip) && renderer.Write(clip));
    renderer.Finish();
    const MediaFile file = ReadMediaFile(folder.File(name));
    ASSERT_TRUE(Plays(file, 1, 1));
    // The tone starts at 1 s in the clip. With the hole closed it would come about 0.45 s early.
    EXPECT_NEAR(ToneStart(file.audio[0]), 1, Together) << name;
    EXPECT_NEAR(SoundLag(file.video[0], file.audio[0]), 0, Together) << name;
  }
}

// Six channels of 16 bits make 12 bytes a frame, and 4096 is no multiple of 12, so blocks end in
// the middle of a frame. The writer has to carry the rest over to the next block instead of
// dropping or padding it.
TEST(Containers, KeepEverySampleOfPcmHoweverItIsCut) {
  constexpr uint32_t Channels = 6, BlockBytes = 4096;
  const TemporaryFolder folder;
  // 24576 samples are 4096 whole frames, or 12 blocks, so nothing is left over at the end. The
  // values 0 to 24575 fit in int16_t and are all different, which makes any loss or swap visible.
  std::vector<int16_t> pcm(Channels * BlockBytes);
  std::iota(pcm.begin(), pcm.end(), 0);
  for (const char* name : {"a.wav", "a.mov"}) {
    Renderer renderer(folder.File(name));
    ASSERT_TRUE(LUMSDK_FILE_SET_AUDIO_STREAM_FORMAT_EX(renderer.handle, 0, audio::Pcm, Channels, 16, ClipSampleRate));
    for (size_t done = 0; done < pcm.size(); done += BlockBytes / sizeof pcm[0])
      ASSERT_TRUE(LUMSDK_FILE_SET_AUDIO_STREAM_BUFFER_EX(renderer.handle, 0, reinterpret_cast<uint8_t*>(&pcm[done]),
                                                         BlockBytes, 0, 0));
    renderer.Finish();
    const MediaFile file = ReadMediaFile(folder.File(name));
    ASSERT_TRUE(Plays(file, 0, 1));
    std::vector<int16_t> read;
    // The reader returns one vector per channel; this weaves them together again into the order in
    // which they were written.
    for (size_t frame = 0; frame < file.audio[0].samples[0].size(); ++frame)
      for (const std::vector<int16_t>& channel : file.audio[0].samples) read.push_back(channel[frame]);
    EXPECT_TRUE(read == pcm) << name;
  }
}

// Streams are told apart by their length, as all get the same pictures. Stream 0 takes the
// pictures up to time 16/30 s, which are 17, and stream 15 those up to 31/30 s, which are 32. A
// swapped pair would have the wrong counts.
TEST(Containers, HoldSixteenStreamsOfEachKindInTheirOrder) {
  constexpr uint32_t Streams = 16;
  const TemporaryFolder folder;
  // 32 pictures are just what the last stream needs: 17 + 15.
  const Clip clip(colour::H264, audio::Aac, 32);
  for (const char* name : {"a.mp4", "a.ts", "a.asf", "a.avi"}) {
    Renderer renderer(folder.File(name));
    for (uint32_t stream = 0; stream < Streams; ++stream) ASSERT_TRUE(renderer.Declare(clip, stream));
    for (const ClipSample& sample : clip.samples)
      for (uint32_t stream = 0; stream < Streams; ++stream) // each has one picture more than the one before
        ASSERT_TRUE((sample.decodeTime > (stream + 16) * OneSecond / ClipRate) || renderer.Write(sample, stream));
    renderer.Finish();
    const MediaFile file = ReadMediaFile(folder.File(name));
    ASSERT_TRUE(Plays(file, Streams, Streams)) << name;
    for (uint32_t stream = 0; stream < Streams; ++stream)
      EXPECT_EQ(file.video[stream].Numbers(), Counting(0, 17 + stream)) << name;
  }
}

// Each block's text is its own time, so the reader can compare where a block was found with where
// it was meant to be, without a separate list.
TEST(Containers, CarryMetadataBlocksAtTheirTimes) {
  const TemporaryFolder folder;
  const Clip clip(colour::H264, audio::Aac, 240);
  const auto writeBlock = [](Renderer& renderer, std::string_view text, int64_t time) {
    return LUMSDK_FILE_SET_METADATA(renderer.handle, reinterpret_cast<const uint8_t*>(text.data()), text.size(), time,
                                    0);
  };
  for (const char* name : {"a.mp4", "a.mov", "a.fmp4", "a.ts"}) {
    SCOPED_TRACE(name);
    Renderer renderer(folder.File(name));
    ASSERT_TRUE(renderer.Declare(clip));
    for (const ClipSample& sample : clip.samples) { // the first comes when the file has long begun
      // The clip lasts 240 / 30 = 8 s, so blocks come at 2.5, 5 and 7.5 s, which makes the three
      // expected below. Time 0 also divides evenly and has to be excluded by itself.
      const bool hasBlock = sample.isVideo && sample.decodeTime && sample.decodeTime % (5 * OneSecond / 2) == 0;
      ASSERT_TRUE(renderer.Write(sample));
      ASSERT_TRUE(!hasBlock || writeBlock(renderer, std::to_string(sample.decodeTime), sample.decodeTime));
    }
    renderer.Finish();
    const MediaFile file = ReadMediaFile(folder.File(name));
    ASSERT_TRUE(Plays(file, 1, 1));
    EXPECT_EQ(file.data.size(), 3u);
    for (const DataPacket& block : file.data)
      EXPECT_NEAR(block.time - file.video[0].pictures[0].time, std::stod(block.bytes) / OneSecond, Together);
  }
  // AVI is expected to refuse a block, and to say so by its return value.
  Renderer avi(folder.File("a.avi"));
  EXPECT_FALSE(writeBlock(avi, "no place", 0));
}

// Counts the pictures that begin before the program table first changes its version, or returns -1
// if it never does. The stream must consist of whole 188-byte packets, since the loop reads each
// header without looking at the bytes left.
int PicturesUnderFirstTables(const std::string& transportStream) {
  constexpr size_t PacketBytes = 188;
  constexpr int ProgramTable = 0x1000, VideoPackets = 0x100;
  int pictures = 0;
  for (size_t at = 0; at < transportStream.size(); at += PacketBytes) {
    const auto* packet = reinterpret_cast<const uint8_t*>(&transportStream[at]);
    // The packet's id has 13 bits: the low five of byte 1 and all of byte 2. Bytes 0x41 0x00 give
    // 0x100, a video packet, and the 0x40 in the first of them marks the start of a unit.
    const int id = (packet[1] & 0x1F) << 8 | packet[2];
    const bool beginsUnit = packet[1] & 0x40, hasAdaptation = packet[3] & 0x20;
    // An adaptation field, if there is one, follows the 4 header bytes and starts with its own
    // length. With a length of 7 the payload begins at byte 12.
    const uint8_t* payload = packet + 4 + (hasAdaptation ? 1 + packet[4] : 0);
    // Payload byte 0 is the pointer to the table, taken to be 0 here, so the table's byte 5 is
    // payload[6]. Its bits 1 to 5 are the version: 0xC1 means version 0 and 0xC3 version 1.
    if (id == ProgramTable && (payload[6] >> 1 & 31) != 0) return pictures; // a later version
    pictures += id == VideoPackets && beginsUnit;
  }
  return -1; // there is no other version
}

TEST(Containers, ATransportStreamChangesItsTablesForMetadataOnlyBeforeAKeyFrame) {
  const Clip clip(colour::H264, NoSound);
  const TemporaryFolder folder;
  const std::string path = folder.File("a.ts");
  // Without sound, a sample's index is its picture's number. A first block at picture 20 must
  // change the tables at key frame 30, and one at picture 50 at key frame 60.
  for (const auto& [firstBlock, picturesBeforeChange] : {std::pair<size_t, int>(20, 30), {50, 60}}) {
    Renderer renderer(path);
    ASSERT_TRUE(renderer.Declare(clip));
    for (size_t i = 0; i < clip.samples.size(); ++i) {
      const uint8_t block[] = {1, 2, 3};
      ASSERT_TRUE(renderer.Write(clip.samples[i]));
      ASSERT_TRUE(i < firstBlock || LUMSDK_FILE_SET_METADATA(renderer.handle, block, 3, clip.samples[i].decodeTime, 0));
    }
    renderer.Finish();
    EXPECT_EQ(PicturesUnderFirstTables(ReadText(path)), picturesBeforeChange);
    // Counts the blocks from before the change too: those given between picture 20 and key frame
    // 30 must wait for the new tables and not be lost.
    EXPECT_EQ(ReadMediaFile(path).data.size(), clip.samples.size() - firstBlock);
  }
}

TEST(Containers, StateAConstantFrameRateAlsoWithBFrames) {
  const TemporaryFolder folder;
  for (const uint32_t bFrames : {0, 1, 3}) {
    const Clip clip(colour::H264, audio::Aac, 45, bFrames);
    Renderer renderer(folder.File("a.mp4"));
    ASSERT_TRUE(renderer.Declare(clip) && renderer.Write(clip));
    renderer.Finish();
    // The pictures' table of durations has one entry: so many samples, each of this length.
    const std::string bytes = ReadText(folder.File("a.mp4"));
    // Searching from the last "moov" skips any such letters in the media data before it. The first
    // "stts" after it belongs to the first track, the pictures.
    const size_t table = bytes.find("stts", bytes.rfind("moov"));
    // Skips the four letters and four bytes of version and flags. The next eight bytes are the
    // number of entries, 1, and the samples in it, 0x2D = 45. The explicit 8 is needed because the
    // text would otherwise end at its first zero byte.
    EXPECT_EQ(bytes.substr(table + 8, 8), std::string("\0\0\0\1\0\0\0\x2D", 8)) << bFrames;
    const MediaFile file = ReadMediaFile(folder.File("a.mp4"));
    ASSERT_TRUE(Plays(file, 1, 1));
    EXPECT_EQ(file.video[0].Numbers(), Counting(0, 45));
    // B-frames are decoded out of order, which delays the first picture; the file has to make up
    // for it, so that playing still starts at 0.
    EXPECT_NEAR(file.video[0].pictures[0].time, 0, Together);
    EXPECT_NEAR(SoundLag(file.video[0], file.audio[0]), 0, Together);
  }
}

TEST(Containers, CarryTheHeaderInBothTextForms) {
  const TemporaryFolder folder;
  const Clip clip(colour::H264, audio::Aac, 15);
  for (const char* name : {"a.mp4", "a.fmp4", "a.mov", "a.flv", "a.asf", "a.avi"}) {
    Renderer renderer(folder.File(name));
    ASSERT_TRUE(renderer.Declare(clip));
    ASSERT_TRUE(LUMSDK_FILE_SET_METADATA_HEADER_W(renderer.handle, {{uintptr_t(u"Größe"), uintptr_t(u"Ann")}}));
    ASSERT_TRUE(renderer.Write(clip));
    renderer.Finish();
    // Not const, because operator[] on the tags adds an empty entry for a missing one. The
    // comparison then fails with a readable text.
    MediaFile file = ReadMediaFile(folder.File(name));
    EXPECT_EQ(file.tags["title"] + "," + file.tags["artist"], "Größe,Ann") << name;
  }

  const std::string thumbnail = folder.File("thumbnail.png");
  const std::vector<uint8_t> frame = NumberedFrame(colour::Bgr24, ClipWidth, ClipHeight, 77);
  ASSERT_TRUE(LUMSDK_OTHER_SNAPSHOT_JPG_EX(
      NoComponent, {thumbnail.c_str(), frame.data(), colour::Bgr24, ClipWidth, ClipHeight, 24}));
  Renderer renderer(folder.File("late.mp4"));
  ASSERT_TRUE(renderer.Declare(clip) && renderer.Write(clip));
  // The fields hold addresses, so the texts, thumbnail included, must outlive the call. The zeros
  // leave title and artist unset.
  const MetadataHeader header = {
      {0, 0, uintptr_t("news"), uintptr_t("2024"), uintptr_t("set last"), uintptr_t(thumbnail.c_str())}};
  // Comes after all samples but before Finish(), which is the last moment at which a header can
  // still get into the file.
  ASSERT_TRUE(LUMSDK_FILE_SET_METADATA_HEADER(renderer.handle, header));
  renderer.Finish();
  MediaFile file = ReadMediaFile(folder.File("late.mp4"));
  ASSERT_TRUE(Plays(file, 2, 1));
  EXPECT_EQ(file.tags["genre"] + "," + file.tags["date"] + "," + file.tags["comment"], "news,2024,set last");
  // The thumbnail appears as a second video track. Reading 77 from it proves that it is the
  // picture made above and not one of the clip, whose numbers end at 14.
  EXPECT_EQ(file.video[1].Numbers(), std::vector{77});
}

TEST(Containers, ReachACallbackAsAStreamThatPlays) {
  const TemporaryFolder folder;
  const Clip clip(colour::H264, audio::Aac, 90);
  for (const std::string ending : {".TS", ".M3U8", ".FLV", ".FMP4"}) {
    // Declared before the renderer and so destroyed after it: the callback can't reach a receiver
    // that is gone.
    Receiver receiver;
    Renderer renderer(ending, receiver.Record());
    ASSERT_TRUE(renderer.Declare(clip) && renderer.Write(clip));
    renderer.Finish();
    // A name that is just an ending selects the format; no file of that name may appear in the
    // working directory.
    EXPECT_FALSE(std::filesystem::exists(ending));
    const MediaFile file = ReadMediaFile(folder.Write("received", receiver.bytes));
    ASSERT_TRUE(Plays(file, 1, 1)) << ending;
    EXPECT_EQ(file.video[0].Numbers(), Counting(0, 90));
    EXPECT_NEAR(SoundLag(file.video[0], file.audio[0]), 0, Together);
  }

  Receiver receiver;
  // With a real path and a callback, both have to get the same bytes, even for an MP4.
  Renderer both(folder.File("both.mp4"), receiver.Record());
  ASSERT_TRUE(both.Declare(clip) && both.Write(clip));
  both.Finish();
  EXPECT_TRUE(Plays(ReadMediaFile(folder.File("both.mp4")), 1, 1));
  EXPECT_TRUE(receiver.bytes == ReadText(folder.File("both.mp4")));
}

TEST(Playlist, ListsPiecesThatPlayAloneAndReplaceNoFile) {
  const TemporaryFolder folder;
  std::filesystem::create_directory(folder.File("pieces"));
  // Takes the name that the second piece would get. The renderer has to leave this file alone and
  // move on to cam_1_2; the "#" of the given name becomes "_", as it would start a fragment in a
  // playlist's address.
  folder.Write("pieces/cam_1_1.ts", "older");
  const Clip clip(colour::H264, audio::Aac, 150);
  Renderer renderer(folder.File("a.m3u8"), {.playlistFolder = "pieces", .playlistName = "cam#1"});
  ASSERT_TRUE(renderer.Declare(clip) && renderer.Write(clip));
  renderer.Finish();

  const std::string list = ReadText(folder.File("a.m3u8"));
  EXPECT_NE(list.find("#EXT-X-TARGETDURATION:0003\n"), std::string::npos) << list;
  // A piece holds 60 pictures, 60 / 30 = 2.000 s, and the list names it relative to its own
  // folder.
  EXPECT_NE(list.find("#EXTINF:2.000,\npieces/cam_1_2.ts\n"), std::string::npos) << list;
  EXPECT_EQ(ReadText(folder.File("pieces/cam_1_1.ts")), "older");
  EXPECT_EQ(ReadMediaFile(folder.File("a.m3u8")).video.at(0).Numbers(), Counting(0, 150));
  const MediaFile second = ReadMediaFile(folder.File("pieces/cam_1_2.ts"));
  ASSERT_TRUE(Plays(second, 1, 1));
  // Pictures 60 to 119, read without the first piece: each piece must begin with a key frame and
  // have its own tables.
  EXPECT_EQ(second.video[0].Numbers(), Counting(60, 60));
}

} // namespace
} // namespace orva::test
