// This tests diagnosis, repair and fast start.
#include "companions/bytes.h"
#include "tests/files/editing_host.h"
#include "tests/support/faulty_disk.h"
#include "tests/support/library_log.h"

#include <csignal>
#include <cstring>
#include <random>

namespace orva::test {
namespace {

// Returns the times, size and checksum of every packet, a line each.
std::vector<std::string> PacketsOf(const std::string& path, const char* stream) {
  ChildProcess probe(std::string("ffprobe -v error -of csv -show_data_hash CRC32 -show_entries "
                                 "packet=pts,dts,size,flags,data_hash -select_streams ") +
                     stream + " " + path);
  EXPECT_EQ(probe.Wait(), 0);
  std::vector<std::string> lines;
  std::istringstream text(probe.Output());
  for (std::string line; std::getline(text, line);) lines.push_back(line);
  return lines;
}

class Repair : public Editing {
 protected:
  // Our own writer makes this file.
  std::string Recording(const std::string& name, const std::string& options) const {
    const std::string source = Clip("source.mov", options, 2), path = directory.File(name);
    EXPECT_EQ(ORVA_MERGE_FILES(source.c_str(), source.c_str(), path.c_str(), nullptr), 0u);
    return path;
  }

  // Returns the file as a writer leaves it that stops so many bytes before its index.
  std::string WithoutIndex(const std::string& path, size_t lostBytes = 0) const {
    std::string bytes = Content(path);
    bytes.resize(bytes.rfind("moov") - 4 - lostBytes);
    bytes.replace(bytes.find("mdat") - 4, 4, 4, '\0');
    return directory.Write("broken.mp4", bytes);
  }
};

TEST_F(Repair, AKilledHostsRecordingComesBack) {
  const std::string path = directory.File("killed.mp4");
  const auto record = [&] {
    Recorder recorder(7, {.bFrames = 2});
    recorder.Start(path);
    recorder.Feed(0, 150);
    // The writer may hold back the last second.
    const auto hasFourSeconds = [&] {
      return !ORVA_REPAIR_FILE(path.c_str(), out.c_str()) && ReadMediaFile(out).seconds > 4;
    };
    if (WaitUntil(hasFourSeconds)) raise(SIGKILL);
  };
  ASSERT_EXIT(record(), testing::KilledBySignal(SIGKILL), "");
  EXPECT_FALSE(ReadMediaFile(path).isOpen);
  EXPECT_EQ(Diagnose(path), ORVA_DIAGNOSIS_UNFINISHED);

  const std::u16string widePath(path.begin(), path.end()), wideOut(out.begin(), out.end());
  ASSERT_EQ(ORVA_REPAIR_FILE_W(widePath.c_str(), wideOut.c_str()), 0u);
  const MediaFile file = ReadMediaFile(out);
  ASSERT_TRUE(Plays(file, 1, 1));
  std::vector<int> numbers = file.video[0].Numbers();
  numbers.resize(115);
  EXPECT_EQ(numbers, Counting(0, 115));
  EXPECT_NEAR(ToneLag(file.video[0], file.audio[0], 20), 0, 0.002);
  uint32_t diagnosis = 99;
  EXPECT_EQ(ORVA_DIAGNOSE_FILE_W(wideOut.c_str(), &diagnosis), 0u);
  EXPECT_EQ(diagnosis, ORVA_DIAGNOSIS_INTACT);
}

TEST_F(Repair, NotesBringBackExactBytesAndTimes) {
  for (const std::string& options : {H264, OpenGopH265 + "-c:a mp3", Baseline + "-c:a pcm_s16le"}) {
    SCOPED_TRACE(options);
    const std::string whole = Recording("whole.mp4", options);
    ASSERT_EQ(ORVA_REPAIR_FILE(WithoutIndex(whole).c_str(), out.c_str()), 0u);
    EXPECT_EQ(PacketsOf(out, "v"), PacketsOf(whole, "v"));
    EXPECT_EQ(ReadMediaFile(out).audio.at(0).samples, ReadMediaFile(whole).audio.at(0).samples);
  }
}

TEST_F(Repair, EveryAudioTrackComesBack) {
  const std::string path = directory.File("tracks.mp4");
  Recorder recorder(7, {.tracks = 2});
  ASSERT_EQ(recorder.Start(path), 0u);
  for (int frame = 0; frame < 60; ++frame) {
    recorder.Feed(frame, 1);
    const std::vector<int16_t> block = Tone(440, SampleRate, 2, frame * 1600, 1600);
    ASSERT_EQ(ORVA_SET_AUDIO_MX_SHARE_RECORD_MIXING_UNCOMPRESSION_BUFFER(recorder.number, 1, 0, BytesOf(block),
                                                                         LengthOf(block)),
              0u);
    ASSERT_EQ(ORVA_SET_AUDIO_MX_SHARE_RECORD_UNCOMPRESSION_BUFFER(recorder.number, 1, recorder.TimeOf(frame), 0), 0u);
  }
  recorder.Stop();
  ASSERT_EQ(ORVA_REPAIR_FILE(WithoutIndex(path).c_str(), out.c_str()), 0u);
  const MediaFile whole = ReadMediaFile(path), repaired = ReadMediaFile(out);
  ASSERT_TRUE(Plays(repaired, 1, 2));
  for (const size_t track : {0, 1}) EXPECT_EQ(repaired.audio[track].samples, whole.audio.at(track).samples);
}

TEST_F(Repair, AHoleCostsOnlyItsOwnGops) {
  std::string bytes = Content(WithoutIndex(Recording("whole.mp4", Baseline), 30));
  bytes.replace(bytes.size() * 3 / 8, 4096, 4096, '\0');
  ASSERT_EQ(ORVA_REPAIR_FILE(directory.Write("hole.mp4", bytes).c_str(), out.c_str()), 0u);
  const MediaFile file = ReadMediaFile(out);
  ASSERT_TRUE(Plays(file, 1, 1));
  EXPECT_GT(file.video[0].frames.size(), 73u);
  for (const DecodedFrame& frame : file.video[0].frames) ASSERT_EQ(std::lround(frame.time * Rate) % 50, frame.number);
}

// Notes and slots are described in docs/formats/mp4.md. A packet of silence is smaller than any key frame, so none can
// be missing in its place.
TEST_F(Repair, ALostNoteOfTheAudioCostsNoFrame) {
  constexpr size_t SlotAt = 4, SizeAt = 8, NoteBytes = 24;
  constexpr char AudioSlot = 16, SilenceBytes = 6;
  const std::string path = Recording("whole.mp4", H264);
  std::string bytes = Content(path);
  size_t note = bytes.find("OrvN", bytes.size() / 3);
  while (bytes.at(note + SlotAt) != AudioSlot || bytes.at(note + SizeAt) != SilenceBytes)
    note = bytes.find("OrvN", note + 1);
  bytes.replace(note, NoteBytes, NoteBytes, '\0');
  ASSERT_EQ(ORVA_REPAIR_FILE(directory.Write("lossy.mp4", bytes).c_str(), out.c_str()), 0u);
  const MediaFile whole = ReadMediaFile(path), file = ReadMediaFile(out);
  ASSERT_TRUE(Plays(file, 1, 1));
  EXPECT_EQ(file.video[0].Numbers(), whole.video.at(0).Numbers());
  EXPECT_NEAR(file.audio[0].Seconds(), whole.audio.at(0).Seconds(), 0.05);
}

TEST_F(Repair, AnotherProgramsFileGetsItsVideoBackIfThatDescribesItself) {
  const std::string h264 = H264 + "-bsf:v dump_extra -x264-params repeat-headers=1:";
  for (const auto& [options, seconds] :
       {std::pair(h264 + "slices=2", 8),
        {h264 + "slices=1 -force_key_frames 0.04", 8}, // the first frame is a group by itself
        {h264 + "keyint=infinite", 44},                // and this group is too long to be held
        {OpenGopH265 + "-bsf:v dump_extra -c:a pcm_s16le", 8}}) {
    SCOPED_TRACE(options);
    ASSERT_EQ(ORVA_REPAIR_FILE(WithoutIndex(Clip("a.mov", options, seconds)).c_str(), out.c_str()), 0u);
    const MediaFile file = ReadMediaFile(out);
    ASSERT_TRUE(Plays(file, 1, 0));
    EXPECT_EQ(file.video[0].Numbers(), Counting(0, seconds * Rate));
    ExpectConstantRate(file.video[0]);
  }
  const std::string hopeless = WithoutIndex(Clip("a.mp4", H264));
  ExpectRefusal(1, [&] { return ORVA_REPAIR_FILE(hopeless.c_str(), out.c_str()); });
  ExpectRefusal(5, [&] { return ORVA_REPAIR_FILE(out.c_str(), out.c_str()); });
}

// The judge is ffmpeg, which decodes the result without a complaint.
TEST_F(Repair, ADamagedSectorTakesOnlyWhatItHasHit) {
  constexpr size_t SectorBytes = 512;
  const std::pair<const char*, std::string> clips[] = {
      {"whole.mov", H264}, {"whole.mov", OpenGopH265 + "-tag:v hvc1"}, {"whole.mkv", OpenGopH265}, {"whole.flv", H264}};
  for (const auto& [name, options] : clips) {
    const std::string whole = Content(Clip(name, options + " -c:a aac", 6));
    std::mt19937 random(1);
    for (const double place : {0.2, 0.3, 0.5, 0.7}) {
      SCOPED_TRACE(name + options + std::to_string(place));
      std::string bytes = whole;
      for (size_t i = 0; i < SectorBytes; ++i) bytes[size_t(double(bytes.size()) * place) + i] = char(random());
      ASSERT_EQ(ORVA_REPAIR_FILE(directory.Write("sector", bytes).c_str(), out.c_str()), 0u);
      ExpectNoComplaint(out);
      const MediaFile file = ReadMediaFile(out);
      ASSERT_TRUE(Plays(file, 1, 1));
      const std::vector<DecodedFrame>& frames = file.video[0].frames;
      EXPECT_GE(frames.size(), 75u);
      // Some damage gives H.265 an odd frame that no decoder objects to.
      const auto isOdd = [&](const DecodedFrame& frame) {
        return std::lround((frame.time - frames[0].time) * Rate) != frame.number;
      };
      EXPECT_LE(std::ranges::count_if(frames, isOdd), file.video[0].codec == "hevc");
    }
  }
}

struct StoredFrame {
  size_t position = 0, bytes = 0;
  int number = 0; // in the order of presentation
};

// Returns the largest B-frame in the middle of a file, where no frame refers to one.
StoredFrame FindLargeBFrame(const std::string& path) {
  ChildProcess probe("ffprobe -v error -of csv=p=0 -select_streams v -show_entries packet=pts,size,pos " + path);
  EXPECT_EQ(probe.Wait(), 0);
  std::istringstream text(probe.Output());
  std::vector<long> times;
  StoredFrame found;
  long latest = 0, foundTime = 0;
  char comma;
  for (long time, bytes, position; text >> time >> comma >> bytes >> comma >> position; times.push_back(time)) {
    const bool isInMiddle = times.size() > 1.5 * Rate && times.size() < 2.5 * Rate;
    if (isInMiddle && time < latest && size_t(bytes) > found.bytes) {
      found = {size_t(position), size_t(bytes)};
      foundTime = time;
    }
    latest = std::max(latest, time);
  }
  found.number = int(std::ranges::count_if(times, [&](long time) { return time < foundTime; }));
  return found;
}

void MuxByGstreamer(const std::string& path) {
  const std::string muxed = path + ".muxed";
  ChildProcess mux("gst-launch-1.0 -q filesrc location=" + path + " ! matroskademux name=in matroskamux name=out" +
                   " ! filesink location=" + muxed + " in.video_0 ! queue ! h264parse ! out. in.audio_0 ! queue" +
                   " ! aacparse ! out.");
  ASSERT_EQ(mux.Wait(), 0) << mux.Output();
  std::filesystem::rename(muxed, path);
}

const std::string Mpeg2 = "-c:v mpeg2video -g 25 -sc_threshold 1000000000 ";
const std::string Noisy = "-vf noise=alls=20:allf=t -c:a aac ",
                  NoisyH264 = H264 + "-x264-params b-pyramid=none " + Noisy, NoisyCavlc = NoisyH264 + "-coder vlc ",
                  NoisyH265 = OpenGopH265 + "-x265-params log-level=none:keyint=25:bframes=4:b-pyramid=0 " + Noisy;

struct NoisyClip {
  const char *name, *file;
  std::string options;
};
void PrintTo(const NoisyClip& clip, std::ostream* stream) { *stream << clip.name; }

class DamagedFrame : public Repair, public testing::WithParamInterface<NoisyClip> {};

const NoisyClip noisyClips[] = {
    {"Mkv", "a.mkv", NoisyH264},
    {"Gstreamer", "gstreamer.mkv", NoisyH264 + "-g 100 "},
    {"Flv", "a.flv", NoisyCavlc},
    {"Mov", "a.mov", NoisyH264},
    {"FastStart", "a.mp4", NoisyCavlc + "-movflags faststart "},
    {"Fragments", "a.mp4", NoisyH264 + "-movflags frag_keyframe+empty_moov+default_base_moof "},
    {"Interlaced", "a.mkv", NoisyH264 + "-flags +ildct "},
    {"InterlacedCavlc", "a.mp4", NoisyCavlc + "-flags +ildct "},
    {"H264In422", "a.mov", NoisyH264 + "-pix_fmt yuv422p10 "},
    {"H264In444", "a.mkv", NoisyH264 + "-pix_fmt yuv444p "},
    {"H265", "a.mkv", NoisyH265},
    {"H265In422", "a.mkv", NoisyH265 + "-pix_fmt yuv422p10 "},
    {"H265In444", "a.mkv", NoisyH265 + "-pix_fmt yuv444p12 "},
    {"H265InMov", "a.mov", NoisyH265 + "-tag:v hvc1 "}};

INSTANTIATE_TEST_SUITE_P(Repair, DamagedFrame, testing::ValuesIn(noisyClips),
                         [](const auto& clip) { return std::string(clip.param.name); });

// Where bytes are missing, all that follows lies elsewhere than the file says. Changed ones may still decode to some
// picture, which only the syntax of H.265 gives away.
TEST_P(DamagedFrame, TakesNoOtherWithIt) {
  constexpr size_t Damage = 24;
  const std::string path = Clip(GetParam().file, GetParam().options);
  if (GetParam().name == std::string("Gstreamer")) MuxByGstreamer(path);
  const std::string whole = Content(path);
  const StoredFrame frame = FindLargeBFrame(path);
  ASSERT_GT(frame.bytes, Damage + 16);
  const size_t place = frame.position + frame.bytes - Damage - 8;
  std::string noisy = whole, shorter = whole;
  std::mt19937 random(1);
  for (size_t i = 0; i < Damage; ++i) noisy[place + i] = char(random());
  shorter.erase(place, Damage);
  for (const std::string& damaged : {noisy, shorter}) {
    SCOPED_TRACE(damaged.size() < whole.size() ? "without bytes" : "with noise");
    ASSERT_EQ(ORVA_REPAIR_FILE(directory.Write("damaged", damaged).c_str(), out.c_str()), 0u);
    const MediaFile file = ReadMediaFile(out);
    ASSERT_TRUE(Plays(file, 1, 1));
    std::vector<int> numbers = file.video[0].Numbers();
    if (file.video[0].codec == "h264") std::erase(numbers, frame.number);
    EXPECT_EQ(numbers, Frames({{0, frame.number}, {frame.number + 1, 4 * Rate}}));
  }
}

// Returns the file with noise in its first frame, from that share of it on.
std::string WithNoisyStart(const std::string& path, double start) {
  ChildProcess probe(
      "ffprobe -v error -of csv=p=0 -select_streams v -read_intervals %+#1 -show_entries packet=pos,size " + path);
  EXPECT_EQ(probe.Wait(), 0);
  size_t size = 0, position = 0;
  char comma;
  std::istringstream(probe.Output()) >> size >> comma >> position;
  std::string damaged = Content(path);
  std::mt19937 random(1);
  for (size_t i = size_t(double(size) * start); i < size; ++i) damaged.at(position + i) = char(random());
  return damaged;
}

// At that point, no intact frame has shown yet that the checks can parse this stream.
TEST_F(Repair, ADamagedKeyFrameIsLeftOutAlsoWhereItIsTheFirst) {
  struct Damage {
    const char* name;
    std::string options;
    double start; // of the noise, as a share of the frame
  };
  for (const auto& [name, options, start] :
       {Damage{"a.mp4", H264, 0.3}, {"a.mov", OpenGopH265 + "-tag:v hvc1 -bf 0 ", 0.3}, {"a.mp4", Mpeg2, 0}}) {
    SCOPED_TRACE(name + options);
    const std::string damaged = WithNoisyStart(Clip(name, options + "-c:a mp3"), start);
    ASSERT_EQ(ORVA_REPAIR_FILE(directory.Write("damaged", damaged).c_str(), out.c_str()), 0u);
    const MediaFile file = ReadMediaFile(out);
    ASSERT_TRUE(Plays(file, 1, 1));
    EXPECT_EQ(file.video[0].Numbers(), Frames({{Rate, 4 * Rate}}));
    ExpectNoComplaint(out);
  }
}

// Its audio alone would pass for the whole file. Without parameter sets, which a transport stream has at its key
// frames, nobody can decode the video, nor without the key of an encrypted one.
TEST_F(Repair, AFileThatWouldLoseItsWholePictureIsRefused) {
  constexpr size_t Sets = 40;
  const std::string path = Clip("a.mp4", H264 + "-g 1000 -c:a aac");
  std::string undescribed = Content(path);
  undescribed.replace(undescribed.find("avcC") + 4, Sets, Sets, '\0');
  const std::string headless = Content(Clip("a.ts", H264 + "-g 1000 -c:a aac")),
                    encrypted = Content(Clip("b.mp4", H264 + "-c:a aac -encryption_scheme cenc-aes-ctr -encryption_key "
                                                             "00112233445566778899aabbccddeeff -encryption_kid "
                                                             "ffeeddccbbaa99887766554433221100"));
  for (const std::string& damaged : {WithNoisyStart(path, 0.3), undescribed, headless.substr(188 * 100), encrypted}) {
    const std::string source = directory.Write("damaged", damaged);
    EXPECT_EQ(Diagnose(source), ORVA_DIAGNOSIS_DAMAGED);
    ExpectRefusal(1, [&] { return ORVA_REPAIR_FILE(source.c_str(), out.c_str()); });
  }
  const std::string h265 = Clip("c.mp4", "-c:v libx265 -x265-params log-level=none:keyint=250:pools=none -c:a aac"),
                    headlessH265 = directory.Write("damaged", WithNoisyStart(h265, 0.3));
  ExpectRefusal(1, [&] { return ORVA_REPAIR_FILE(headlessH265.c_str(), out.c_str()); });
}

// Only a decoder notices that the parameter sets in the header are none.
TEST_F(Repair, FramesThatNobodyCanDecodeAreNoSuccess) {
  constexpr std::string_view SequenceSet("\x42\x01\x01", 3); // with the begin of its content
  std::string bytes = Content(Clip("a.mkv", "-c:v libx265 -x265-params log-level=none:keyint=25:pools=none -c:a aac"));
  bytes.at(bytes.find(SequenceSet) + 20) ^= 0x7F;
  const std::string damaged = directory.Write("damaged.mkv", bytes);
  ExpectRefusal(1, [&] { return ORVA_REPAIR_FILE(damaged.c_str(), out.c_str()); });
}

// Recorders put G.711 into program streams, and nothing there says so. A wrong number of channels in its description
// spoils all of AAC.
TEST_F(Repair, AFileThatWouldLoseItsWholeAudioIsRefused) {
  std::string program = Content(Clip("a.mpg", "-c:v mpeg2video -c:a mp2"));
  for (size_t at = 0; (at = program.find("\xFF\xFD", at)) != program.npos;) program.replace(at, 2, "\x55\x55");
  std::string file = Content(Clip("a.mp4", H264 + "-c:a aac"));
  constexpr std::string_view DescriptionTag = "\x05\x80\x80\x80\x05";
  constexpr size_t Channels = 6;
  file.at(file.find(DescriptionTag) + Channels) &= char(0x87);
  for (const std::string& damaged : {program, file}) {
    const std::string source = directory.Write("damaged", damaged);
    ExpectRefusal(1, [&] { return ORVA_REPAIR_FILE(source.c_str(), out.c_str()); });
  }
}

// A sector of zeros in the index hides the frames, though all are there. Without their description nobody can decode
// them.
TEST_F(Repair, AnIndexThatHasLostTheVideoDoesNotCostThePicture) {
  const std::string whole = Content(Clip("a.mp4", H264 + "-c:a aac"));
  for (const auto& [table, isLost] :
       {std::pair("stsz", false), {"stco", false}, {"stts", false}, {"stsd", true}, {"hdlr", true}}) {
    SCOPED_TRACE(table);
    std::string damaged = whole;
    constexpr size_t NameBytes = 4, LostBytes = 60;
    damaged.replace(damaged.find(table) + NameBytes, LostBytes, LostBytes, '\0');
    const std::string path = directory.Write("damaged.mp4", damaged);
    EXPECT_EQ(Diagnose(path), ORVA_DIAGNOSIS_DAMAGED);
    if (isLost) {
      ExpectRefusal(1, [&] { return ORVA_REPAIR_FILE(path.c_str(), out.c_str()); });
      continue;
    }
    ASSERT_EQ(ORVA_REPAIR_FILE(path.c_str(), out.c_str()), 0u);
    EXPECT_EQ(ReadMediaFile(out).video.at(0).Numbers(), Counting(0, 4 * Rate));
  }
  // Half of the video's positions are gone, and all that describes the audio. In one place the audio looks like a key
  // frame, and an SEI message in a frame looks like the start of one.
  const size_t start = whole.find("stco") + 100, lostBytes = whole.rfind("stsc") - start;
  const std::string falseFrame("\0\0\0\x32\x25\xF6\xE2\x56\x9F\x62", 10), falseHead("\0\0\x2F\x58\x65\xE7\x12", 7);
  const size_t audioPosition = whole.rfind("stco") + 12 + 4 * Rate;
  std::string damaged = whole;
  damaged.replace(ReadBigEndian<size_t>(whole.substr(audioPosition, 4)), falseFrame.size(), falseFrame);
  damaged.replace(whole.find("x264 - core"), falseHead.size(), falseHead);
  const std::string path = directory.Write("damaged.mp4", damaged.replace(start, lostBytes, lostBytes, '\0'));
  ASSERT_EQ(ORVA_REPAIR_FILE(path.c_str(), out.c_str()), 0u);
  EXPECT_EQ(ReadMediaFile(out).video.at(0).Numbers(), Counting(0, 4 * Rate));
}

// The rest of a dying disk reads well.
TEST_F(Repair, ASectorThatTheDiskCannotReadCostsOnlyItsOwnFrames) {
  FaultyDisk disk;
  if (!disk.IsMounted()) GTEST_SKIP() << "a file system can't be mounted here";
  for (const char* name : {"a.ts", "a.mp4"}) {
    SCOPED_TRACE(name);
    const std::string path = Clip(name, H264 + "-c:a aac");
    std::filesystem::copy_file(path, disk.Stored(name));
    disk.BreakSector(off_t(std::filesystem::file_size(path) * 3 / 8)); // in the second of four groups
    EXPECT_NE(ORVA_MERGE_FILES(disk.File(name).c_str(), disk.File(name).c_str(), out.c_str(), nullptr), 0u);
    EXPECT_EQ(Diagnose(disk.File(name)), ORVA_DIAGNOSIS_DAMAGED);
    ASSERT_EQ(ORVA_REPAIR_FILE(disk.File(name).c_str(), out.c_str()), 0u);
    const std::vector<int> numbers = ReadMediaFile(out).video.at(0).Numbers();
    ASSERT_GE(numbers.size(), size_t(3 * Rate));
    EXPECT_EQ(std::vector(numbers.begin(), numbers.begin() + Rate), Counting(0, Rate));
    EXPECT_EQ(std::vector(numbers.end() - 2 * Rate, numbers.end()), Counting(2 * Rate, 2 * Rate));
    disk.BreakSector(off_t(std::filesystem::file_size(path) * 3 / 8), EHOSTDOWN); // a network share is gone
    EXPECT_EQ(ORVA_REPAIR_FILE(disk.File(name).c_str(), out.c_str()), ORVA_STATUS_FAILED);
    disk.BreakSector(-1);
  }
}

// Its tables overlap enough to correct one of them from the others.
TEST_F(Repair, OneFaultInAnIndexCostsNothing) {
  struct Fault {
    const char* table;
    size_t at;            // behind its name
    size_t lostBytes = 0; // none: one bit is another
    bool isOfAudio = false;
  };
  const std::string whole = Content(Clip("a.mp4", H264 + "-c:a aac"));
  for (const auto& [table, at, lostBytes, isOfAudio] : {Fault{"stsz", 212},
                                                        {"stsz", 212, 120},
                                                        {"stsc", 15},
                                                        {"stco", 91},
                                                        {"stco", 208, 40, true},
                                                        {"stts", 15},
                                                        {"elst", 13},
                                                        {"ctts", 90},
                                                        {"ctts", 90, 200},
                                                        {"ctts", 211}}) {
    SCOPED_TRACE(table + std::string(isOfAudio ? " of the sound, " : ", ") + std::to_string(at));
    std::string damaged = whole;
    const size_t place = (isOfAudio ? whole.rfind(table) : whole.find(table)) + 4 + at;
    damaged.at(place) ^= 0x40;
    damaged.replace(place, lostBytes, lostBytes, '\0');
    const std::string path = directory.Write("damaged.mp4", damaged);
    EXPECT_EQ(Diagnose(path), ORVA_DIAGNOSIS_DAMAGED);
    ASSERT_EQ(ORVA_REPAIR_FILE(path.c_str(), out.c_str()), 0u);
    ExpectSeamless(out, Counting(0, 4 * Rate));
  }
}

// Screen recorders and cameras store a frame without bytes for each that they had to drop.
TEST_F(Repair, EmptyFramesAreNoDamage) {
  constexpr size_t Dropped = 3, NumberBytes = 4; // counted from the end, where each chunk has one frame
  std::string file = Content(Clip("a.mp4", H264 + "-g 1 -c:a aac"));
  const size_t sizes = file.find("stsz") + 16, positions = file.find("stco") + 12;
  const size_t frames = ReadBigEndian<size_t>(file.substr(sizes - NumberBytes, NumberBytes)),
               chunks = ReadBigEndian<size_t>(file.substr(positions - NumberBytes, NumberBytes));
  const size_t position = positions + (chunks - Dropped) * NumberBytes;
  file.replace(sizes + (frames - Dropped) * NumberBytes, NumberBytes, NumberBytes, '\0');
  file.replace(position, NumberBytes, file.substr(position + NumberBytes, NumberBytes));
  const std::string path = directory.Write("dropped.mp4", file);
  EXPECT_EQ(Diagnose(path), ORVA_DIAGNOSIS_INTACT);
  ASSERT_EQ(ORVA_REPAIR_FILE(path.c_str(), out.c_str()), 0u);
  const MediaFile repaired = ReadMediaFile(out);
  ASSERT_TRUE(Plays(repaired, 1, 1));
  const int dropped = int(frames - Dropped);
  EXPECT_EQ(repaired.video[0].Numbers(), Frames({{0, dropped}, {dropped + 1, 4 * Rate}}));
}

// Some writers never fill it in.
TEST_F(Repair, ATrackThatStatesNoDurationIsWhole) {
  std::string file = Content(Clip("a.mp4", H264 + "-c:a aac"));
  file.replace(file.find("mdhd") + 20, 4, 4, '\0');
  const std::string path = directory.Write("unknown.mp4", file);
  EXPECT_EQ(Diagnose(path), ORVA_DIAGNOSIS_INTACT);
  ASSERT_EQ(ORVA_REPAIR_FILE(path.c_str(), out.c_str()), 0u);
  ExpectSeamless(out, Counting(0, 4 * Rate));
}

TEST_F(Repair, ATableThatCountsMoreFramesThanThereAreIsWhole) {
  const std::string whole = Content(Clip("a.mp4", H264 + "-x264-params b-pyramid=2:bframes=7 -c:a aac"));
  const size_t table = whole.find("ctts") + 8;
  const size_t last = table + 4 + (ReadBigEndian<size_t>(whole.substr(table, 4)) - 1) * 8;
  for (const char surplus : {1, 2, 3}) {
    std::string file = whole;
    file.at(last + 3) = char(file[last + 3] + surplus);
    EXPECT_EQ(Diagnose(directory.Write("longer.mp4", file)), ORVA_DIAGNOSIS_INTACT) << int(surplus);
  }
}

// libavformat doesn't open the whole file then.
TEST_F(Repair, ADamagedFragmentCostsNoOther) {
  constexpr int Lost = 2; // of the fragments, one for each second
  const std::string whole =
      Content(Clip("a.mp4", H264 + "-c:a aac -movflags frag_keyframe+empty_moov+default_base_moof"));
  size_t fragment = 0;
  for (int number = 0; number <= Lost; ++number) fragment = whole.find("moof", fragment + 1);
  struct Damage {
    const char* box;
    size_t at, lostBytes; // behind its name
  };
  for (const auto& [box, at, lostBytes] :
       {Damage{"tfhd", 0, 30}, {"trun", 20, 200}, {"traf", 0, 512}, {"tfhd", 0, 0}}) {
    SCOPED_TRACE(box + std::to_string(at) + " " + std::to_string(lostBytes));
    std::string damaged = whole;
    const size_t place = whole.find(box, fragment) + 4 + at;
    damaged.replace(place, lostBytes, lostBytes, '\0');
    if (!lostBytes) damaged.at(place - 3) ^= 4; // in its name
    const std::string path = directory.Write("damaged.mp4", damaged);
    EXPECT_EQ(Diagnose(path), ORVA_DIAGNOSIS_DAMAGED);
    ASSERT_EQ(ORVA_REPAIR_FILE(path.c_str(), out.c_str()), 0u);
    const MediaFile file = ReadMediaFile(out);
    ASSERT_TRUE(Plays(file, 1, 1));
    EXPECT_EQ(file.video[0].Numbers(), Frames({{0, Lost * Rate}, {(Lost + 1) * Rate, 4 * Rate}}));
  }
}

// Writers put the index last, so a copy that breaks off lacks its end.
TEST_F(Repair, AnIndexThatIsCutOffCostsNothing) {
  const std::string whole = Content(Clip("a.mp4", H264 + "-c:a aac"));
  const std::string path = directory.Write("cut.mp4", whole.substr(0, whole.rfind("stco") + 60));
  EXPECT_EQ(Diagnose(path), ORVA_DIAGNOSIS_DAMAGED);
  ASSERT_EQ(ORVA_REPAIR_FILE(path.c_str(), out.c_str()), 0u);
  ExpectSeamless(out, Counting(0, 4 * Rate));
}

TEST_F(Repair, TablesWithoutTheirHeadersDoNotCostThePicture) {
  const std::string whole = Content(Clip("a.mp4", H264 + "-c:a aac"));
  std::vector<std::string> files;
  for (const auto& [table, lostBytes] : {std::pair("stsc", 20), {"stsc", 60}, {"stsz", 30}, {"stco", 20}})
    for (const size_t place : {whole.find(table), whole.rfind(table)}) // of the picture and of the audio
      files.push_back(std::string(whole).replace(place - 4, size_t(lostBytes), size_t(lostBytes), '\0'));
  for (const std::string& damaged : files) {
    SCOPED_TRACE(&damaged - files.data());
    const std::string path = directory.Write("damaged.mp4", damaged);
    EXPECT_EQ(Diagnose(path), ORVA_DIAGNOSIS_DAMAGED);
    const LibraryLog log;
    ASSERT_EQ(ORVA_REPAIR_FILE(path.c_str(), out.c_str()), 0u);
    EXPECT_EQ(ReadMediaFile(out).video.at(0).Numbers(), Counting(0, 4 * Rate));
    EXPECT_TRUE(log.Has("sound is lost"));
  }
}

TEST_F(Repair, OneBitInTheNameOfABoxCostsNoTrack) {
  const std::string whole = Content(Clip("a.mov", H264 + "-c:a pcm_s16le"));
  for (const std::string name : {"trak", "tkhd", "mdia", "minf", "stbl", "stsd", "stsc", "stco"}) {
    for (const size_t place : {whole.find(name), whole.rfind(name)}) { // of the picture and of the audio
      SCOPED_TRACE(name + " at " + std::to_string(place));
      std::string damaged = whole;
      damaged.at(place + 1) ^= 4;
      const std::string path = directory.Write("damaged.mov", damaged);
      EXPECT_EQ(Diagnose(path), ORVA_DIAGNOSIS_DAMAGED);
      ASSERT_EQ(ORVA_REPAIR_FILE(path.c_str(), out.c_str()), 0u);
      const MediaFile file = ReadMediaFile(out);
      ASSERT_TRUE(Plays(file, 1, 1));
      EXPECT_EQ(file.video[0].Numbers(), Counting(0, 4 * Rate));
    }
  }
}

template <class Number>
std::string Stored(Number number) {
  return {reinterpret_cast<const char*>(&number), sizeof number};
}

// AVI files of more than a gigabyte have another index for each stream, here for the video in place of the plain one.
// The header leads to it, where ffmpeg has kept room.
std::string WithIndexOfLongFiles(std::string avi) {
  constexpr size_t HeadBytes = 8, EntryBytes = 16, PositionAt = 8;
  const size_t media = avi.find("movi"), plain = avi.rfind("idx1"), inHeader = avi.find("JUNK");
  const std::string none(12, '\0'), name = "00dc";
  std::string entries;
  for (size_t at = plain + HeadBytes; at < avi.size(); at += EntryBytes) {
    if (avi.compare(at, name.size(), name)) continue;
    uint32_t position;
    std::memcpy(&position, &avi[at + PositionAt], sizeof position);
    entries += Stored(uint32_t(position + HeadBytes)) + avi.substr(at + PositionAt + 4, 4);
  }
  const uint32_t count = uint32_t(entries.size() / 8);
  const std::string index = Stored(0x01000002) + Stored(count) + name + Stored(media) + none.substr(8) + entries,
                    part = "ix00" + Stored(uint32_t(index.size())) + index,
                    list = Stored(4) + Stored(1) + name + none + Stored(plain) + Stored(uint32_t(part.size()));
  avi.replace(plain, avi.npos, part);
  avi.replace(inHeader, 4, "indx").replace(inHeader + HeadBytes, list.size(), list);
  return avi.replace(4, 4, Stored(uint32_t(avi.size() - HeadBytes)));
}

// The chunks themselves have all that is needed.
TEST_F(Repair, AFalseIndexCostsAnAviFileNoFrame) {
  const std::string plain = Content(Clip("a.avi", H264 + "-c:a mp3"));
  // The highest byte of a position lies so far before the end.
  for (const auto& [whole, position] : {std::pair(plain, 2789), {WithIndexOfLongFiles(plain), 557}}) {
    EXPECT_EQ(Diagnose(directory.Write("whole.avi", whole)), ORVA_DIAGNOSIS_INTACT);
    std::string damaged = whole;
    damaged.at(whole.size() - size_t(position)) ^= 0x40;
    const std::string path = directory.Write("damaged.avi", damaged);
    EXPECT_EQ(Diagnose(path), ORVA_DIAGNOSIS_DAMAGED);
    ASSERT_EQ(ORVA_REPAIR_FILE(path.c_str(), out.c_str()), 0u);
    EXPECT_EQ(ReadMediaFile(out).video.at(0).Numbers(), Counting(0, 4 * Rate));
  }
}

// Recorders write it now and then. The power may go long after the last time.
TEST_F(Repair, AnOldSizeInAWavFileCostsNoAudio) {
  const std::string path = directory.File("a.wav"), repaired = directory.File("out.mov");
  Ffmpeg("-f lavfi -i sine=d=4 " + path);
  EXPECT_EQ(Diagnose(path), ORVA_DIAGNOSIS_INTACT);
  std::string bytes = Content(path);
  bytes.replace(bytes.find("data") + 4, 4, Stored(uint32_t(88200)));
  const std::string old = directory.Write("old.wav", bytes);
  EXPECT_EQ(Diagnose(old), ORVA_DIAGNOSIS_DAMAGED);
  ASSERT_EQ(ORVA_REPAIR_FILE(old.c_str(), repaired.c_str()), 0u);
  EXPECT_NEAR(ReadMediaFile(repaired).audio.at(0).Seconds(), 4, 0.01);
}

// libavcodec can't decode interlaced macroblocks with constrained intra prediction.
TEST_F(Repair, AFeatureThatTheDecoderLacksIsNoDamage) {
  const std::string path = Clip("a.mp4",
                                "-vf noise=alls=30:allf=t -c:v libx264 -crf 3 -x264-params "
                                "tff=1:constrained-intra=1 -c:a aac");
  ASSERT_EQ(ORVA_REPAIR_FILE(path.c_str(), out.c_str()), 0u);
  EXPECT_EQ(PacketsOf(out, "v").size(), size_t(4 * Rate));
}

// Such a stream has no other key frame than the first. After a loss it takes some frames until the picture is whole.
TEST_F(Repair, AStreamWithIntraRefreshShowsNoPictureThatIsNotWhole) {
  constexpr int Lost = 22, Whole = 36; // the refresh from the 30th frame on ends there
  const std::string path = Clip("a.ts", "-c:v libx264 -x264-params intra-refresh=1:keyint=15:bframes=0 -c:a aac");
  ChildProcess cut("ffmpeg -v error -i " + path + " -map 0 -c copy -bsf:v \"noise=drop='eq(n\\," +
                   std::to_string(Lost) + ")'\" " + directory.File("cut.ts"));
  ASSERT_EQ(cut.Wait(), 0) << cut.Output();
  ASSERT_EQ(ORVA_REPAIR_FILE(directory.File("cut.ts").c_str(), out.c_str()), 0u);
  const MediaFile file = WithoutInstants(ReadMediaFile(out));
  ASSERT_TRUE(Plays(file, 1, 1));
  EXPECT_EQ(file.video[0].Numbers(), Frames({{0, Lost}, {Whole, 4 * Rate}}));
  EXPECT_NEAR(file.video[0].frames[Lost].time, double(Whole) / Rate, 0.05);
}

TEST_F(Repair, OtherContainersLoseOnlyTheirBrokenEnd) {
  for (const auto& [name, options] :
       {std::pair("a.ts", ""), {"a.flv", ""}, {"a.avi", ""}, {"a.mkv", ""}, {"a.mp4", "-movflags faststart"}}) {
    SCOPED_TRACE(name);
    const std::string path = Clip(name, Baseline + "-c:a aac " + options);
    EXPECT_EQ(Diagnose(path), ORVA_DIAGNOSIS_INTACT);
    const auto size = std::filesystem::file_size(path);
    for (const auto& [bytes, least] : {std::pair(size * 2 / 3 | 1, 50), {size / 2 | 1, 40}}) {
      std::filesystem::resize_file(path, bytes);
      EXPECT_EQ(Diagnose(path), ORVA_DIAGNOSIS_DAMAGED);
      ASSERT_EQ(ORVA_REPAIR_FILE(path.c_str(), out.c_str()), 0u);
      const MediaFile file = ReadMediaFile(out);
      ASSERT_TRUE(Plays(file, 1, 1));
      const std::vector<int> numbers = file.video[0].Numbers();
      EXPECT_EQ(numbers, Counting(0, std::max(int(numbers.size()), least)));
      EXPECT_EQ(Diagnose(out), ORVA_DIAGNOSIS_INTACT);
    }
  }
  EXPECT_EQ(Diagnose(directory.Write("text.mp4", "no media")), ORVA_DIAGNOSIS_UNREADABLE);
}

// A demuxer has read such a file to its end before it gives the first packet.
TEST_F(Repair, ASlideShowThatWasCutOffIsDamaged) {
  const std::string path = Clip("slides.mkv", Baseline + "-r 1 -c:a aac", 30);
  EXPECT_EQ(Diagnose(path), ORVA_DIAGNOSIS_INTACT);
  std::filesystem::resize_file(path, std::filesystem::file_size(path) * 2 / 3);
  EXPECT_EQ(Diagnose(path), ORVA_DIAGNOSIS_DAMAGED);
}

// Tools fill up the last block. Where the power has gone, zeros follow, too, but inside a packet.
TEST_F(Repair, PaddingIsNoDamageUnlessTheLastPacketIsCut) {
  constexpr size_t PacketBytes = 188, PaddingBytes = 3000;
  for (const char* name : {"a.ts", "a.flv"}) {
    SCOPED_TRACE(name);
    const std::string whole = Content(Clip(name, H264 + "-c:a aac"));
    for (const char padding : {'\0', '\xFF'}) {
      const std::string path = directory.Write(name, whole + std::string(PaddingBytes, padding));
      EXPECT_EQ(Diagnose(path), ORVA_DIAGNOSIS_INTACT);
      ASSERT_EQ(ORVA_REPAIR_FILE(path.c_str(), out.c_str()), 0u);
      ExpectSeamless(out, Counting(0, 4 * Rate));
    }
    for (const size_t place : {3, 5, 7, 8, 9}) {
      std::string cut = whole.substr(0, whole.size() * place / 10 / PacketBytes * PacketBytes + 60);
      cut.resize(whole.size());
      EXPECT_EQ(Diagnose(directory.Write(name, cut)), ORVA_DIAGNOSIS_DAMAGED) << place;
    }
  }
}

// An upload that was saved as it came begins so. A demuxer may take the rest for bare video.
TEST_F(Repair, LinesInFrontOfAFileCostNothing) {
  for (const auto& [name, options] : {std::pair("a.mp4", H264 + "-c:a aac"),
                                      {"a.mov", Mpeg2 + "-c:a pcm_s16le -movflags faststart"},
                                      {"a.mkv", Mpeg2 + "-c:a mp2"},
                                      {"a.avi", Mpeg2 + "-c:a mp2"}}) {
    SCOPED_TRACE(name);
    const std::string path = directory.Write(name, "------FormBoundary\r\n\r\n" + Content(Clip(name, options)));
    EXPECT_EQ(Diagnose(path), ORVA_DIAGNOSIS_DAMAGED);
    ASSERT_EQ(ORVA_REPAIR_FILE(path.c_str(), out.c_str()), 0u);
    ExpectSeamless(out, Counting(0, 4 * Rate), 0.05);
  }
}

// An index at the end still leads to the rest. Without one, only a transport stream can be read.
TEST_F(Repair, LostFirstSectorsCostOnlyTheirOwnFramesOrAreNoticed) {
  constexpr size_t LostBytes = 4096;
  for (const auto& [name, options, isReadable] : {std::tuple("a.mp4", H264 + "-c:a aac", true),
                                                  {"a.mov", Mpeg2 + "-c:a pcm_s16le", true},
                                                  {"a.ts", H264 + "-c:a aac", true},
                                                  {"b.mov", Mpeg2 + "-c:a pcm_s16le -movflags faststart", false},
                                                  {"a.mkv", Mpeg2 + "-c:a mp2", false},
                                                  {"a.avi", Mpeg2 + "-c:a mp2", false}}) {
    SCOPED_TRACE(name);
    std::string bytes = Content(Clip(name, options));
    const std::string path = directory.Write(name, bytes.replace(0, LostBytes, LostBytes, '\0'));
    EXPECT_EQ(Diagnose(path), ORVA_DIAGNOSIS_DAMAGED);
    if (!isReadable) {
      ExpectRefusal(1, [&] { return ORVA_REPAIR_FILE(path.c_str(), out.c_str()); });
      continue;
    }
    ASSERT_EQ(ORVA_REPAIR_FILE(path.c_str(), out.c_str()), 0u);
    const MediaFile file = ReadMediaFile(out);
    ASSERT_TRUE(Plays(file, 1, 1));
    EXPECT_EQ(file.video[0].Numbers(), Counting(Rate, 3 * Rate));
  }
}

TEST_F(Repair, OnlyWhatIsInAnMp4FileCanBeDamaged) {
  const std::string whole = Content(Clip("a.mp4", H264)),
                    fastStart = Content(Clip("a.mp4", H264 + "-movflags faststart"));
  for (const std::string& harmless : {whole + "a camera's notes, which are no box", whole + std::string(512, '\0'),
                                      fastStart + std::string(512, '\0')})
    EXPECT_EQ(Diagnose(directory.Write("longer", harmless)), ORVA_DIAGNOSIS_INTACT);
  for (const std::string& original : {whole, fastStart}) {
    const size_t middle = original.size() / 2;
    const std::string surplus = original.substr(0, middle) + std::string(512, 'x') + original.substr(middle);
    EXPECT_NE(Diagnose(directory.Write("damaged", surplus)), ORVA_DIAGNOSIS_INTACT);
  }
}

// Readers skip elements that they don't know, and a track may have any number.
TEST_F(Repair, MatroskaIsWholeWithElementsAndNumbersThatAreRare) {
  const std::string empty = "\xEC\x01" + std::string(5, '\0'); // begins an element that holds a place free
  std::string bytes = Content(Clip("a.mkv", H264 + "-an -dash 1 -dash_track_number 200"));
  bytes.at(bytes.find(empty)) = '\x8F';
  const std::string path = directory.Write("rare.mkv", bytes);
  EXPECT_EQ(Diagnose(path), ORVA_DIAGNOSIS_INTACT);
  ASSERT_EQ(ORVA_REPAIR_FILE(path.c_str(), out.c_str()), 0u);
  EXPECT_EQ(ReadMediaFile(out).video.at(0).Numbers(), Counting(0, 4 * Rate));
}

// A demuxer reports none of this.
TEST_F(Repair, DiagnosisFindsWhatALostBlockOrThePowerHasTaken) {
  constexpr size_t SectorBytes = 512, BlockBytes = 16384; // the latter hold some frames
  const std::string foreign = std::string("_PMX\4\0\0\0meta", 12) + std::string("MINE\2\0\0\0me", 10);
  const std::string padding = std::string("\0\0\1\xB9", 4) + std::string(BlockBytes, '\0');
  for (const auto& [name, options, harmlessEnd] :
       {std::tuple("a.avi", Baseline + "-c:a mp3", foreign), {"a.mpg", "-c:v mpeg2video -bf 2 -c:a mp2", padding}}) {
    SCOPED_TRACE(name);
    const std::string whole = Content(Clip(name, options, 6));
    const size_t middle = whole.size() / 2 / SectorBytes * SectorBytes;
    std::string powerCut = whole, lostBlock = whole, zeroedBlock = whole, longer = whole + harmlessEnd;
    std::fill(powerCut.begin() + ptrdiff_t(middle), powerCut.end(), '\0');
    lostBlock.erase(middle, BlockBytes);
    std::fill_n(zeroedBlock.begin() + ptrdiff_t(middle), BlockBytes, '\0');
    if (whole.starts_with("RIFF")) {
      const uint32_t size = uint32_t(longer.size() - 8);
      std::memcpy(&longer[4], &size, sizeof size);
    }
    EXPECT_EQ(Diagnose(directory.Write("whole", longer)), ORVA_DIAGNOSIS_INTACT);
    if (whole.starts_with("RIFF")) {
      const std::string lastSector = std::string(100, '\0') + std::string("LIST\0\0\0\0movi", 12);
      EXPECT_EQ(Diagnose(directory.Write("padded", whole + lastSector)), ORVA_DIAGNOSIS_INTACT);
    }
    for (const std::string& damaged : {powerCut, lostBlock, zeroedBlock})
      EXPECT_EQ(Diagnose(directory.Write("damaged", damaged)), ORVA_DIAGNOSIS_DAMAGED);
  }
}

// Nothing but the frames themselves tells what a program stream has lost, and its times may follow any order.
TEST_F(Repair, TheFramesOfAProgramStreamTellWhetherItIsWhole) {
  constexpr size_t PackBytes = 2048;
  const std::string mpeg2 = "-c:v mpeg2video -bf 2 -b:v 2M ";
  for (const std::string& options : {mpeg2, mpeg2 + "-bsf:v setts=pts=DTS:dts=DTS "}) {
    SCOPED_TRACE(options);
    std::string bytes = Content(Clip("a.vob", options + "-an "));
    EXPECT_EQ(Diagnose(directory.Write("whole", bytes)), ORVA_DIAGNOSIS_INTACT);
    bytes.erase(bytes.size() / 2 / PackBytes * PackBytes, PackBytes);
    EXPECT_EQ(Diagnose(directory.Write("damaged", bytes)), ORVA_DIAGNOSIS_DAMAGED);
  }
}

// Some muxers leave out the times of P-frames, or give the first frame that of a later one.
TEST_F(Repair, FramesWithOddTimesStayInTheirOrder) {
  for (const auto& [name, options] :
       {std::pair("a.ts", "-c:v mpeg2video -bf 2 -b:v 2M -bsf:v 'setts=pts=if(gt(PTS\\,DTS)*N\\,NOPTS\\,PTS)'"),
        {"a.mkv", "-c:v libx264 -bf 3 -c:a aac -bsf:v 'setts=pts=if(N\\,PTS\\,PTS-DTS)'"}}) {
    SCOPED_TRACE(name);
    const std::string path = Clip(name, options);
    EXPECT_EQ(Diagnose(path), ORVA_DIAGNOSIS_INTACT);
    ASSERT_EQ(ORVA_REPAIR_FILE(path.c_str(), out.c_str()), 0u);
    const MediaFile file = ReadMediaFile(out);
    ASSERT_TRUE(Plays(file, 1, 1));
    EXPECT_EQ(file.video[0].Numbers(), Counting(0, 4 * Rate));
    for (const DecodedFrame& frame : file.video[0].frames)
      EXPECT_NEAR(frame.time - file.video[0].frames[0].time, double(frame.number) / Rate, 0.01);
  }
}

// A demuxer then takes the rest of the frame for a part of the one before it.
TEST_F(Repair, AFrameThatLostItsBeginTakesNoOtherWithIt) {
  const std::string path = Clip("a.ts", H264 + "-vf noise=alls=20:allf=t -an");
  ChildProcess probe("ffprobe -v error -of csv=p=0 -show_entries packet=pos,flags " + path + " | grep K | sed -n 3p");
  ASSERT_EQ(probe.Wait(), 0);
  constexpr size_t HeaderBytes = 31;
  std::string bytes = Content(path);
  bytes.erase(std::stoul(probe.Output()) + HeaderBytes, 512);
  ASSERT_EQ(ORVA_REPAIR_FILE(directory.Write("damaged", bytes).c_str(), out.c_str()), 0u);
  EXPECT_EQ(ReadMediaFile(out).video.at(0).Numbers(), Frames({{0, 2 * Rate}, {3 * Rate, 4 * Rate}}));
}

// Overwrites the begin of some frames in a Matroska file, and returns how many.
template <typename Chooser>
int DamageFrames(const std::string& path, std::string& bytes, const Chooser& isHit) {
  constexpr int BlockHeaderBytes = 4;
  ChildProcess probe("ffprobe -v error -select_streams v -of csv=p=0 -show_entries packet=pos,size " + path);
  EXPECT_EQ(probe.Wait(), 0);
  std::istringstream packets(probe.Output());
  int count = 0, frame = 0;
  for (std::string line; std::getline(packets, line); ++frame) {
    if (!isHit(frame)) continue;
    bytes.replace(std::stoul(line.substr(line.find(',') + 1)) + BlockHeaderBytes, 3, 3, '\xFF');
    ++count;
  }
  return count;
}

TEST_F(Repair, ADamagedFrameOfAv1SpoilsNoCopy) {
  const std::string path = Clip("a.mkv", "-c:v libaom-av1 -cpu-used 8 -g 25 -c:a aac");
  std::string bytes = Content(path);
  const int damagedFrames = DamageFrames(path, bytes, [](int frame) { return frame % 10 == 5; });
  const std::string damaged = directory.Write("damaged.mkv", bytes);
  ASSERT_EQ(ORVA_EXPORT_FILE(Player(damaged), 0, 4, out.c_str(), 0), 0u);
  EXPECT_EQ(PacketsOf(out, "v").size(), size_t(4 * Rate - damagedFrames));
}

TEST_F(Repair, ADamagedFrameOfAv1TakesOnlyThoseThatNeedIt) {
  const std::string path = Clip("a.mkv", "-c:v libaom-av1 -cpu-used 8 -g 100 -c:a aac");
  const auto repairWithout = [&](int damagedFrame) {
    std::string bytes = Content(path);
    DamageFrames(path, bytes, [=](int frame) { return frame == damagedFrame; });
    const std::string damaged = directory.Write("damaged.mkv", bytes);
    return ORVA_REPAIR_FILE(damaged.c_str(), out.c_str());
  };
  ASSERT_EQ(repairWithout(33), 0u); // to which no other refers
  EXPECT_EQ(ReadMediaFile(out).video.at(0).frames.size(), size_t(4 * Rate - 1));
  EXPECT_EQ(repairWithout(0), 1u); // All others need it.
}

TEST_F(Repair, APieceThatAFileHasTwiceIsLeftOutOnce) {
  constexpr size_t SectorBytes = 512;
  const std::string noise = "-vf noise=alls=20:allf=t ", noisy = H264 + noise + "-c:a aac";
  for (const auto& [name, options] : {std::pair("a.ts", noisy),
                                      {"a.flv", noisy},
                                      {"a.mkv", noisy},
                                      {"a.avi", Baseline + noise + "-c:a mp3"},
                                      {"a.mpg", "-c:v mpeg2video -bf 2 " + noise + "-c:a mp2"}}) {
    SCOPED_TRACE(name);
    std::string bytes = Content(Clip(name, options));
    const size_t start = bytes.size() / 2 / SectorBytes * SectorBytes;
    bytes.insert(start, bytes.substr(start, bytes.size() / 8 / SectorBytes * SectorBytes));
    ASSERT_EQ(ORVA_REPAIR_FILE(directory.Write("damaged", bytes).c_str(), out.c_str()), 0u);
    const MediaFile file = ReadMediaFile(out);
    ASSERT_TRUE(Plays(file, 1, 1));
    EXPECT_EQ(file.video[0].Numbers(), Counting(0, 4 * Rate));
    ExpectInSync(file, 0.05);
  }
}

// It ends and begins in the middle of a packet.
TEST_F(Repair, ASectorThatATransportStreamHasTwiceCostsNothing) {
  constexpr size_t SectorBytes = 512;
  const std::string whole = Content(Clip("a.ts", H264 + "-vf noise=alls=20:allf=t -c:a aac"));
  for (size_t eighth = 1; eighth < 8; ++eighth) {
    SCOPED_TRACE(eighth);
    const size_t start = whole.size() * eighth / 8 / SectorBytes * SectorBytes;
    const std::string path = directory.Write("damaged.ts", whole.substr(0, start + SectorBytes) + whole.substr(start));
    EXPECT_EQ(Diagnose(path), ORVA_DIAGNOSIS_DAMAGED);
    ASSERT_EQ(ORVA_REPAIR_FILE(path.c_str(), out.c_str()), 0u);
    EXPECT_EQ(ReadMediaFile(out).video.at(0).Numbers(), Counting(0, 4 * Rate));
  }
}

// All others refer to it.
TEST_F(Repair, AFrameThatIsCutAndThenComesAgainIsKept) {
  constexpr size_t PieceBytes = 4 * 188;
  const std::string path = Clip("a.ts", Baseline + "-vf noise=alls=20:allf=t -an");
  ChildProcess probe("ffprobe -v error -of csv=p=0 -show_entries packet=pos,flags " + path + " | grep __ | sed -n 40p");
  ASSERT_EQ(probe.Wait(), 0);
  const size_t frame = std::stoul(probe.Output());
  std::string bytes = Content(path);
  bytes.insert(frame, bytes.substr(frame, PieceBytes));
  ASSERT_EQ(ORVA_REPAIR_FILE(directory.Write("damaged", bytes).c_str(), out.c_str()), 0u);
  EXPECT_EQ(ReadMediaFile(out).video.at(0).Numbers(), Counting(0, 4 * Rate));
}

// Networks deliver some packets twice, and some senders do it on purpose.
TEST_F(Repair, PacketsThatATransportStreamHasTwiceAreNoDamage) {
  constexpr size_t PacketBytes = 188;
  const std::string once = Content(Clip("a.ts", H264 + "-vf noise=alls=20:allf=t -c:a aac"));
  std::string twice;
  for (size_t at = 0; at < once.size(); at += PacketBytes)
    for (int copies = at % 3 ? 1 : 2; copies > 0; --copies) twice += once.substr(at, PacketBytes);
  const std::string path = directory.Write("twice.ts", twice);
  EXPECT_EQ(Diagnose(path), ORVA_DIAGNOSIS_INTACT);
  ASSERT_EQ(ORVA_REPAIR_FILE(path.c_str(), out.c_str()), 0u);
  const MediaFile file = ReadMediaFile(out);
  ASSERT_TRUE(Plays(file, 1, 1));
  EXPECT_EQ(file.video[0].Numbers(), Counting(0, 4 * Rate));
}

// `tolerance`: how much longer or shorter the picture may have become, together with its audio.
void ExpectSixSecondsTogether(const MediaFile& file, double tolerance) {
  ASSERT_TRUE(Plays(file, 1, 1));
  EXPECT_EQ(file.video[0].frames.back().number, 6 * Rate - 1);
  EXPECT_NEAR(file.video[0].frames.back().time, 6, tolerance);
  EXPECT_NEAR(file.audio[0].endTime, file.video[0].frames.back().time, 0.1);
}

// They hold more packets of audio than of video.
TEST_F(Repair, BlocksInTheWrongOrderLeaveAudioAndVideoTogether) {
  constexpr size_t SectorBytes = 512;
  const std::string options = H264 + "-vf noise=alls=20:allf=t -c:a aac";
  for (const char* const name : {"a.ts", "a.flv", "a.mkv"}) {
    SCOPED_TRACE(name);
    std::string bytes = Content(Clip(name, options, 6));
    const size_t block = bytes.size() / 10 / SectorBytes * SectorBytes;
    const auto start = bytes.begin() + ptrdiff_t(2 * block);
    std::swap_ranges(start, start + ptrdiff_t(block), start + ptrdiff_t(3 * block));
    ASSERT_EQ(ORVA_REPAIR_FILE(directory.Write("damaged", bytes).c_str(), out.c_str()), 0u);
    ExpectSixSecondsTogether(ReadMediaFile(out), 0.25);
  }
}

// Where a card wasn't written, it still has an older recording, whose audio and video jump in different places.
TEST_F(Repair, ABlockOfAnOlderRecordingLeavesAudioAndVideoTogether) {
  constexpr size_t SectorBytes = 512;
  const std::string options = H264 + "-vf noise=alls=20:allf=t -c:a aac";
  std::string bytes = Content(Clip("a.ts", options, 6));
  const std::string older = Content(Clip("older.ts", options, 6, 50));
  const size_t block = bytes.size() / 8 / SectorBytes * SectorBytes;
  bytes.replace(bytes.size() * 45 / 100 / SectorBytes * SectorBytes, block, older, older.size() * 15 / 100, block);
  ASSERT_EQ(ORVA_REPAIR_FILE(directory.Write("damaged", bytes).c_str(), out.c_str()), 0u);
  ExpectSixSecondsTogether(ReadMediaFile(out), 0.5);
}

// Matroska has no DTS, and B-frames are shown before the frame after the pause.
TEST_F(Repair, APauseOfThePictureIsNoJump) {
  const std::string pause = "-vsync vfr -vf 'setpts=PTS+3*gte(N\\,50)/TB' ";
  const std::string path = Clip("a.mkv", "-c:v libx264 -bf 3 -g 100 " + pause + "-c:a aac");
  EXPECT_EQ(Diagnose(path), ORVA_DIAGNOSIS_INTACT);
  ASSERT_EQ(ORVA_REPAIR_FILE(path.c_str(), out.c_str()), 0u);
  EXPECT_NEAR(ReadMediaFile(out).video.at(0).frames.back().time, 7, 0.1);
}

TEST_F(Repair, JoinedTransportStreamsAreMergedAndRepaired) {
  for (const int seconds : {3, 1}) {
    SCOPED_TRACE(seconds);
    const std::string part = Content(Clip("part.ts", Baseline + "-c:a aac", seconds)),
                      path = directory.Write("twice.ts", part + part);
    EXPECT_EQ(Diagnose(path), ORVA_DIAGNOSIS_DAMAGED);
    const std::vector<int> once = Frames({{0, seconds * Rate}});
    ASSERT_EQ(ORVA_MERGE_FILES(path.c_str(), path.c_str(), out.c_str(), nullptr), 0u);
    ExpectSeamless(out, Joined({once, once, once, once}), 0.035);
    ASSERT_EQ(ORVA_REPAIR_FILE(path.c_str(), out.c_str()), 0u);
    const std::vector<DecodedFrame> frames = ReadMediaFile(out).video.at(0).frames;
    EXPECT_GE(frames.size(), size_t(2 * seconds * Rate - 5));
    EXPECT_NEAR(frames.back().time, 2 * seconds, 0.2);
  }
}

// The index no longer fits then.
TEST_F(Repair, BytesThatWereWrittenTwiceCostNothing) {
  const std::string whole = Content(Clip("whole.mp4", H264 + "-c:a aac"));
  for (const size_t place : {whole.size() / 4, whole.size() * 3 / 4}) {
    const std::string path = directory.Write("twice.mp4", whole.substr(0, place + 4096) + whole.substr(place));
    ASSERT_EQ(ORVA_REPAIR_FILE(path.c_str(), out.c_str()), 0u);
    const MediaFile file = ReadMediaFile(out);
    ASSERT_TRUE(Plays(file, 1, 1));
    EXPECT_EQ(file.video[0].Numbers(), Counting(0, 4 * Rate));
    ExpectInSync(file, 0.05);
  }
}

// A demuxer takes only the first of them, or none when that was cut off. Half of the picture would be no success.
TEST_F(Repair, FilesThatWerePutTogetherAreRefused) {
  const std::string aac = H264 + "-c:a aac ", otherNumbers = "-mpegts_start_pid 512 -mpegts_pmt_start_pid 4352";
  for (const auto& [name, first, second] : {std::tuple("a.mp4", aac, aac),
                                            {"a.mov", aac + "-movflags frag_keyframe+delay_moov", aac},
                                            {"a.mkv", aac, aac},
                                            {"a.avi", Baseline + "-c:a mp3", Baseline + "-c:a mp3"},
                                            {"a.ts", aac, aac + otherNumbers},
                                            {"a.ts", aac, H264 + "-c:a mp2"}}) {
    SCOPED_TRACE(name + second);
    const std::string begin = Content(Clip(name, first, 2)), end = Content(Clip(name, second, 2, 2 * Rate));
    for (const size_t cut : {size_t(0), begin.size() / 2}) {
      const std::string path = directory.Write("both", begin.substr(0, begin.size() - cut) + end);
      EXPECT_NE(Diagnose(path), ORVA_DIAGNOSIS_INTACT);
      const LibraryLog log;
      ExpectRefusal(1, [&] { return ORVA_REPAIR_FILE(path.c_str(), out.c_str()); });
      EXPECT_EQ(log.Count("put together"), 1u);
    }
  }
}

// A decoder needs the hidden packet before the first one. At this rate it lasts longer than 0.1 s.
TEST_F(Repair, SlowAudioKeepsItsHiddenBeginning) {
  const std::string path = Clip("a.mp4", H264 + "-ar 8000 -c:a aac");
  ASSERT_EQ(ORVA_REPAIR_FILE(path.c_str(), out.c_str()), 0u);
  EXPECT_EQ(PacketsOf(out, "a").size(), PacketsOf(path, "a").size());
}

TEST_F(Repair, SubtitlesAndChaptersAreLeftOutWithALogLine) {
  const std::string text = directory.Write("text.srt", "1\n00:00:00,500 --> 00:00:02,000\nHello\n"),
                    chapters = directory.Write("chapters",
                                               ";FFMETADATA1\n[CHAPTER]\nTIMEBASE=1/1\nSTART=0\nEND=2\ntitle=First\n"),
                    path = directory.File("text.mkv");
  Ffmpeg("-i " + Clip("a.mkv", Baseline + "-c:a aac") + " -i " + text + " -i " + chapters + " -c copy " + path);
  const LibraryLog log;
  ASSERT_EQ(ORVA_REPAIR_FILE(path.c_str(), out.c_str()), 0u);
  EXPECT_EQ(log.Count("subtitles"), 1u);
  EXPECT_EQ(log.Count("chapters are left out"), 1u);
  EXPECT_TRUE(Plays(ReadMediaFile(out), 1, 1));
}

// Phones store their audio a second time, for their own players.
TEST_F(Repair, AudioOfAnUnknownCodecIsLeftOutWithALogLine) {
  const std::string path = directory.File("two.mp4");
  Ffmpeg("-i " + Clip("a.mp4", Baseline + "-c:a aac") + " -map 0:v -map 0:a -map 0:a -c copy " + path);
  std::string bytes = Content(path);
  for (const char* name : {"mp4a", "esds"}) bytes.replace(bytes.rfind(name), 4, "apac");
  const LibraryLog log;
  ASSERT_EQ(ORVA_REPAIR_FILE(directory.Write("unknown.mp4", bytes).c_str(), out.c_str()), 0u);
  EXPECT_EQ(log.Count("unknown codec"), 1u);
  EXPECT_TRUE(Plays(ReadMediaFile(out), 1, 1));
  for (const char* name : {"mp4a", "esds"}) bytes.replace(bytes.rfind(name), 4, "apac"); // the other, too
  const std::string silent = directory.Write("silent.mp4", bytes);
  EXPECT_EQ(ORVA_EXPORT_FILE(Player(silent), 0, 4, out.c_str(), 0), ORVA_STATUS_NOT_SUPPORTED);
}

// Only the first packets tell the format of the audio.
TEST_F(Repair, AudioThatBeginsLateIsKept) {
  const std::string source = Clip("a.ts", Baseline + "-c:a aac", 12), late = directory.File("late.ts");
  Ffmpeg("-i " + source + " -ss 9 -itsoffset 9 -i " + source + " -map 0:v -map 1:a -c copy " + late);
  ASSERT_EQ(ORVA_REPAIR_FILE(late.c_str(), out.c_str()), 0u);
  const MediaFile repaired = ReadMediaFile(out);
  ASSERT_TRUE(Plays(repaired, 1, 1));
  EXPECT_NEAR(repaired.audio[0].endTime, 12, 0.2);
  ASSERT_EQ(ORVA_MERGE_FILES(late.c_str(), late.c_str(), out.c_str(), nullptr), 0u);
  const MediaFile merged = ReadMediaFile(out);
  ASSERT_TRUE(Plays(merged, 1, 1));
  EXPECT_NEAR(merged.audio[0].endTime, 24, 0.2);
}

// A transport stream that begins without it gets new tables then, and players must look out for them.
TEST_F(Repair, APictureThatBeginsLateIsFoundAgainInATransportStream) {
  const std::string path = Clip("a.mp4", H264 + "-c:a aac"), late = directory.File("late.ts"),
                    repaired = directory.File("out.ts");
  Ffmpeg("-itsoffset 3 -i " + path + " -i " + path + " -map 0:v -map 1:a -c copy " + late);
  ASSERT_EQ(ORVA_REPAIR_FILE(late.c_str(), repaired.c_str()), 0u);
  EXPECT_EQ(Diagnose(repaired), ORVA_DIAGNOSIS_INTACT);
  EXPECT_EQ(Player(repaired).videoPackets, 4u * Rate);
}

// These bits of a timestamp make it so much later.
enum Lateness : char { HalfAMinute = 1, TwelveMinutes = 0x10 };

// Returns the stream with a time that is late, in one place of a track.
std::string WithWrongTime(std::string stream, int id, Lateness lateness) {
  constexpr size_t PacketBytes = 188, HeadBytes = 4, TimeAt = 9;
  constexpr char BeginsUnit = 0x40, HasAdaptation = 0x20;
  constexpr size_t WrongUnit = 10;
  for (size_t at = 0, units = 0; at < stream.size(); at += PacketBytes) {
    const int packetId = (stream[at + 1] & 31) << 8 | uint8_t(stream[at + 2]);
    if (packetId != id || !(stream[at + 1] & BeginsUnit) || ++units < WrongUnit) continue;
    const size_t adaptation = stream[at + 3] & HasAdaptation ? 1u + uint8_t(stream[at + HeadBytes]) : 0;
    stream[at + HeadBytes + adaptation + TimeAt + 1] ^= lateness;
    break;
  }
  return stream;
}

TEST_F(Repair, AWrongTimestampMovesNothingThatFollows) {
  constexpr int VideoId = 256, AudioId = 257; // of ffmpeg's first streams
  const std::string source = Clip("whole.ts", Baseline + "-c:a aac");
  ASSERT_EQ(ORVA_REPAIR_FILE(source.c_str(), out.c_str()), 0u);
  const MediaFile whole = ReadMediaFile(out);
  for (const auto& [id, lateness] :
       {std::pair(VideoId, TwelveMinutes), {AudioId, TwelveMinutes}, {VideoId, HalfAMinute}, {AudioId, HalfAMinute}}) {
    SCOPED_TRACE(std::to_string(id) + " " + std::to_string(lateness));
    const std::string wrong = directory.Write("wrong.ts", WithWrongTime(Content(source), id, lateness));
    ASSERT_EQ(ORVA_REPAIR_FILE(wrong.c_str(), out.c_str()), 0u);
    const MediaFile file = ReadMediaFile(out);
    ASSERT_TRUE(Plays(file, 1, 1));
    EXPECT_EQ(file.video[0].Numbers(), whole.video.at(0).Numbers());
    EXPECT_NEAR(file.video[0].frames.back().time, whole.video[0].frames.back().time, 0.02);
    EXPECT_NEAR(file.audio[0].endTime, whole.audio.at(0).endTime, 0.02);
  }
}

TEST_F(Repair, MutatedFilesGiveAStatus) {
  const std::string whole = Recording("whole.mp4", H264);
  std::mt19937 random(1);
  for (const std::string& original :
       {Content(whole), Content(WithoutIndex(whole)), Content(Clip("a.flv", H264 + "-c:a aac", 1))})
    for (int round = 0; round < 25; ++round) {
      // Half of the changes hit the last bytes, where an index is.
      std::string bytes = original;
      for (int i = 0; i < 12; ++i) bytes[bytes.size() - 1 - random() % (i % 2 ? bytes.size() : 5000)] = char(random());
      const std::string path = directory.Write("mutant.mp4", bytes);
      Diagnose(path);
      for (const auto& operation : std::initializer_list<std::function<uint32_t()>>{
               [&] { return ORVA_REPAIR_FILE(path.c_str(), out.c_str()); },
               [&] { return ORVA_BUILD_VIDEO_ON_DEMAND_FILE(path.c_str(), out.c_str(), nullptr); },
               [&] { return ORVA_MERGE_FILES(path.c_str(), path.c_str(), out.c_str(), nullptr); }}) {
        const bool isDone = operation() == 0;
        ASSERT_TRUE(!isDone || std::filesystem::file_size(out) < 10 * bytes.size()) << round;
        ASSERT_EQ(std::filesystem::remove(out), isDone) << round;
      }
    }
}

using FastStart = Repair;

TEST_F(FastStart, MovesTheIndexAndNothingElse) {
  const std::string source = Recording("a.Mp4", H264);
  double progress = -1;
  ASSERT_EQ(ORVA_BUILD_VIDEO_ON_DEMAND_FILE(source.c_str(), out.c_str(), &progress), 0u);
  EXPECT_EQ(progress, 100);
  EXPECT_LT(Content(out).find("moov"), Content(out).find("mdat"));
  for (const char* stream : {"v", "a"}) EXPECT_EQ(PacketsOf(out, stream), PacketsOf(source, stream));
  EXPECT_EQ(ChildProcess("gst-launch-1.0 -q filesrc location=" + out +
                         " ! qtdemux name=d d.video_0 ! queue ! h264parse ! fakesink d.audio_0 ! queue ! fakesink")
                .Wait(),
            0);

  const std::string moved = directory.File("moved.mp4"), broken = WithoutIndex(source);
  std::filesystem::rename(out, moved);
  const auto build = [&](const std::string& from, const std::string& to) {
    return [=, &progress] { return ORVA_BUILD_VIDEO_ON_DEMAND_FILE(from.c_str(), to.c_str(), &progress); };
  };
  ExpectRefusal(14, build(moved, out));
  EXPECT_EQ(progress, 0);
  ExpectRefusal(6, build(source, directory.File("out.mov")));
  EXPECT_EQ(progress, 100);
  ExpectRefusal(5, build(source, source));
  ExpectRefusal(1, build(broken, out));
}

} // namespace
} // namespace orva::test
