// This tests diagnosis, repair and fast start.
#include "companions/bytes.h"
#include "tests/files/editing_host.h"
#include "tests/support/faulty_disk.h"
#include "tests/support/library_log.h"

#include <csignal>
#include <cstring>
#include <random>
#include <set>

namespace orva::test {
namespace {

// Returns the times, size and checksum of every packet, a line each.
std::vector<std::string> PacketsOf(const std::string& path, const char* stream) {
  // The checksum stands for the payload, so two files compare equal as plain text only when their
  // packets have the same bytes. Times are printed in ticks of the stream's time base, so a
  // changed time base shows up as a difference too.
  ChildProcess probe(std::string("ffprobe -v error -of csv -show_data_hash CRC32 -show_entries "
                                 "packet=pts,dts,size,flags,data_hash -select_streams ") +
                     stream + " " + path);
  // A fatal assertion needs a function that returns nothing, so this one only records the failure.
  // If the probe fails for both files, the two empty lists would be equal, but the test has failed
  // here already.
  EXPECT_EQ(probe.Wait(), 0);
  std::vector<std::string> lines;
  std::istringstream text(probe.Output());
  for (std::string line; std::getline(text, line);) lines.push_back(line);
  return lines;
}

// Recording makes a finished file with the library, and WithoutIndex turns an MP4 file into one
// that was never finished. A test that damages the output of Clip instead gets a file that went
// through no writer of ours.
class Repair : public Editing {
 protected:
  // Our own writer makes this file.
  std::string Recording(const std::string& name, const std::string& options) const {
    // The clip of two seconds is joined to itself, so the frame numbers run from 0 to 49 and then
    // begin again at 0. Tests that compare numbers with times must allow for that.
    const std::string source = Clip("source.mov", options, 2), path = directory.File(name);
    EXPECT_EQ(ORVA_MERGE_FILES(source.c_str(), source.c_str(), path.c_str(), nullptr), 0u);
    return path;
  }

  // Returns the file as a writer leaves it that stops so many bytes before its index.
  std::string WithoutIndex(const std::string& path, size_t lostBytes = 0) const {
    std::string bytes = Content(path);
    // A box begins with four bytes of size and then its name, so its start is 4 before the word.
    // The last "moov" is taken because the index must stand behind the media data here. With 30
    // lost bytes the cut goes that much deeper, into the last frames.
    bytes.resize(bytes.rfind("moov") - 4 - lostBytes);
    // In MP4, a size of 0 says that the box reaches to the end of the file. The old size would
    // point behind the end now. The result has a fixed name, so a second call in one test replaces
    // the file of the first.
    bytes.replace(bytes.find("mdat") - 4, 4, 4, '\0');
    return directory.Write("broken.mp4", bytes);
  }
};

TEST_F(Repair, AKilledHostsRecordingComesBack) {
  const std::string path = directory.File("killed.mp4");
  // ASSERT_EXIT runs this in a child process. SIGKILL lets no destructor run there, so the
  // recorder is neither stopped nor closed, and what the parent finds is only what had reached the
  // file by then.
  const auto record = [&] {
    Recorder recorder(7, {.bFrames = 2});
    recorder.Start(path);
    recorder.Feed(0, 150);
    // The writer may hold back the last second.
    const auto hasFourSeconds = [&] {
      return !ORVA_REPAIR_FILE(path.c_str(), out.c_str()) && ReadMediaFile(out).seconds > 4;
    };
    // If the wait runs out, no signal is raised, record returns, and the death test fails since
    // its child didn't die by SIGKILL.
    if (WaitUntil(hasFourSeconds)) raise(SIGKILL);
  };
  ASSERT_EXIT(record(), testing::KilledBySignal(SIGKILL), "");
  EXPECT_FALSE(ReadMediaFile(path).isOpen);
  EXPECT_EQ(Diagnose(path), ORVA_DIAGNOSIS_UNFINISHED);

  // Copying char by char into UTF-16 is right only for ASCII, so the paths of the test directory
  // must not have other characters.
  const std::u16string widePath(path.begin(), path.end()), wideOut(out.begin(), out.end());
  ASSERT_EQ(ORVA_REPAIR_FILE_W(widePath.c_str(), wideOut.c_str()), 0u);
  const MediaFile file = ReadMediaFile(out);
  ASSERT_TRUE(Plays(file, 1, 1));
  std::vector<int> numbers = file.video[0].Numbers();
  // How many frames beyond four seconds survive depends on the moment of the kill, so only the
  // first 115 are compared. If there were fewer, resize would fill up with zeros and the
  // comparison would fail.
  numbers.resize(115);
  EXPECT_EQ(numbers, Counting(0, 115));
  EXPECT_NEAR(ToneLag(file.video[0], file.audio[0], 20), 0, 0.002);
  uint32_t diagnosis = 99;
  EXPECT_EQ(ORVA_DIAGNOSE_FILE_W(wideOut.c_str(), &diagnosis), 0u);
  EXPECT_EQ(diagnosis, ORVA_DIAGNOSIS_INTACT);
}

// Three pairs of codecs go the whole way: record, take away the index, repair, compare with the
// recording. Video must match packet by packet, with its time stamps and flags. Audio is compared
// after decoding, so that it may be cut into packets differently but must not lose or shift a
// sample.
TEST_F(Repair, NotesBringBackExactBytesAndTimes) {
  for (const std::string& options : {H264, OpenGopH265 + "-c:a mp3", Baseline + "-c:a pcm_s16le"}) {
    SCOPED_TRACE(options);
    const std::string whole = Recording("whole.mp4", options);
    // A failure has to end the test here, for otherwise the lines below would read the output of
    // the round before.
    ASSERT_EQ(ORVA_REPAIR_FILE(WithoutIndex(whole).c_str(), out.c_str()), 0u);
    EXPECT_EQ(PacketsOf(out, "v"), PacketsOf(whole, "v"));
    EXPECT_EQ(ReadMediaFile(out).audio.at(0).samples, ReadMediaFile(whole).audio.at(0).samples);
  }
}

// Feed serves the first track, and the loop fills the second by hand. The index is then cut away,
// so the repair must tell the packets of two audio tracks apart without it.
TEST_F(Repair, EveryAudioTrackComesBack) {
  const std::string path = directory.File("tracks.mp4");
  Recorder recorder(7, {.tracks = 2});
  ASSERT_EQ(recorder.Start(path), 0u);
  for (int frame = 0; frame < 60; ++frame) {
    recorder.Feed(frame, 1);
    // The offset lets the tone run on without a jump between blocks: frame 2 begins at sample
    // 3200, where the block of frame 1 ended.
    const std::vector<int16_t> block = Tone(440, SampleRate, 2, frame * 1600, 1600);
    // Two calls for each frame, in this order: the first hands over the samples, the second gives
    // the time of the frame.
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

// The source has its index and no damage. Repair must then act as a plain copy, also for video
// that isn't compressed. The copy keeps the ending .mov, so the fixture's usual output path isn't
// used.
TEST_F(Repair, AWholeFileOfRawVideoIsCopied) {
  const std::string path = directory.File("raw.mov"), copy = directory.File("copy.mov");
  Recorder recorder(7, {.colorSpace = ORVA_COLOR_YUY2, .video = ORVA_VIDEO_RAW});
  ASSERT_EQ(recorder.Start(path), 0u);
  recorder.Feed(0, 10);
  recorder.Stop();
  ASSERT_EQ(ORVA_REPAIR_FILE(path.c_str(), copy.c_str()), 0u);
  EXPECT_EQ(ReadMediaFile(copy).video.at(0).Numbers(), Counting(0, 10));
}

TEST_F(Repair, AnotherProgramsFileWithoutAnIndexIsRefused) {
  // The clip comes straight from Clip and not through Recording, so the repair has nothing but the
  // bare media data to go by once the index is gone.
  const std::string hopeless = WithoutIndex(Clip("a.mp4", H264));
  ExpectRefusal(1, [&] { return ORVA_REPAIR_FILE(hopeless.c_str(), out.c_str()); });
  // One path as source and target is refused with a status of its own, 5, while a file that can't
  // be repaired gives 1.
  ExpectRefusal(5, [&] { return ORVA_REPAIR_FILE(out.c_str(), out.c_str()); });
}

TEST_F(Repair, AHoleCostsOnlyItsOwnGops) {
  // The 30 lost bytes damage the end as well, so the file has two faults at once: a cut last frame
  // and a hole further in front.
  std::string bytes = Content(WithoutIndex(Recording("whole.mp4", Baseline), 30));
  // The hole lies at three eighths of the file, which is about the middle of the second of its
  // four groups, and is filled with zeros so that the length stays the same.
  bytes.replace(bytes.size() * 3 / 8, 4096, 4096, '\0');
  ASSERT_EQ(ORVA_REPAIR_FILE(directory.Write("hole.mp4", bytes).c_str(), out.c_str()), 0u);
  const MediaFile file = ReadMediaFile(out);
  ASSERT_TRUE(Plays(file, 1, 1));
  // The recording has 100 frames. One group of 25 may go with the hole and one frame with the cut
  // end, which leaves 74.
  EXPECT_GT(file.video[0].frames.size(), 73u);
  // What is left must keep its place in time, so a hole stays a pause and isn't closed up. The
  // clip was joined to itself, hence the remainder: a frame at 3 s is the 75th, and 75 % 50 gives
  // the number 25.
  for (const DecodedFrame& frame : file.video[0].frames) ASSERT_EQ(std::lround(frame.time * Rate) % 50, frame.number);
}

// The huge threshold keeps the encoder from adding key frames at scene changes, so a key frame
// stands at every 25th frame and the tests can name the frames that a group holds.
const std::string Mpeg2 = "-c:v mpeg2video -g 25 -sc_threshold 1000000000 ";

// Returns the file with noise in its first frame, from that share of it on.
std::string WithNoisyStart(const std::string& path, double start) {
  // The interval "%+#1" makes ffprobe stop after one packet, the first key frame. The noise is
  // laid over one run of bytes from its position, so the container must store the frame in one
  // piece, as MP4 does and a transport stream does not.
  ChildProcess probe(
      "ffprobe -v error -of csv=p=0 -select_streams v -read_intervals %+#1 -show_entries packet=pos,size " + path);
  EXPECT_EQ(probe.Wait(), 0);
  size_t size = 0, position = 0;
  char comma;
  // ffprobe prints fields in its own order, not in that of the request, so the size comes before
  // the position.
  std::istringstream(probe.Output()) >> size >> comma >> position;
  std::string damaged = Content(path);
  // The fixed seed gives the same noise in each run, so a failure can be repeated.
  std::mt19937 random(1);
  // For a frame of 1000 bytes, a start of 0.3 keeps bytes 0 to 299 with the headers and spoils 300
  // to 999. A start of 0 spoils the frame from its first byte.
  for (size_t i = size_t(double(size) * start); i < size; ++i) damaged.at(position + i) = char(random());
  return damaged;
}

// The noise keeps the size of the frame, so the index still fits and only the content is wrong.
// One case leaves the frame's head readable, the other destroys it entirely.
TEST_F(Repair, ADamagedKeyFrameIsLeftOutAlsoWhereItIsTheFirst) {
  struct Damage {
    const char* name;
    std::string options;
    double start; // of the noise, as a share of the frame
  };
  for (const auto& [name, options, start] : {Damage{"a.mp4", H264, 0.3}, {"a.mp4", Mpeg2, 0}}) {
    SCOPED_TRACE(name + options);
    const std::string damaged = WithNoisyStart(Clip(name, options + "-c:a mp3"), start);
    ASSERT_EQ(ORVA_REPAIR_FILE(directory.Write("damaged", damaged).c_str(), out.c_str()), 0u);
    const MediaFile file = ReadMediaFile(out);
    ASSERT_TRUE(Plays(file, 1, 1));
    // The frames of the first group build on its damaged key frame, so the output begins with the
    // second group: numbers 25 to 99.
    EXPECT_EQ(file.video[0].Numbers(), Frames({{Rate, 4 * Rate}}));
    ExpectNoComplaint(out);
  }
}

// Its audio alone would pass for the whole file. Without parameter sets, which a transport stream has at its key
// frames, nobody can decode the video, nor without the key of an encrypted one.
TEST_F(Repair, AFileThatWouldLoseItsWholePictureIsRefused) {
  // As many bytes behind the name "avcC" are zeroed, which wipes out the description of the video
  // but moves nothing else in the file.
  constexpr size_t Sets = 40;
  // With a key frame interval of 1000 frames, a clip of 100 gets no second one from the interval.
  // Whatever spoils the first one therefore spoils the whole picture.
  const std::string path = Clip("a.mp4", H264 + "-g 1000 -c:a aac");
  std::string undescribed = Content(path);
  undescribed.replace(undescribed.find("avcC") + 4, Sets, Sets, '\0');
  const std::string headless = Content(Clip("a.ts", H264 + "-g 1000 -c:a aac")),
                    encrypted = Content(Clip("b.mp4", H264 + "-c:a aac " + CopyProtection));
  // Four ways to lose the picture while the audio stays: noise in the only key frame, no parameter
  // sets in the index, a stream that begins 100 packets after its key frame, and encryption.
  for (const std::string& damaged : {WithNoisyStart(path, 0.3), undescribed, headless.substr(188 * 100), encrypted}) {
    const std::string source = directory.Write("damaged", damaged);
    EXPECT_EQ(Diagnose(source), ORVA_DIAGNOSIS_DAMAGED);
    ExpectRefusal(1, [&] { return ORVA_REPAIR_FILE(source.c_str(), out.c_str()); });
  }
}

// Only a decoder notices that the parameter sets in the header are none.
TEST_F(Repair, FramesThatNobodyCanDecodeAreNoSuccess) {
  constexpr std::string_view SequenceSet("\x42\x01\x01", 3); // with the begin of its content
  // The regular key frames and the audio leave nothing else to object to, so the parameter sets
  // are the only reason for a refusal.
  std::string bytes = Content(Clip("a.mkv", "-c:v libx265 -x265-params log-level=none:keyint=25:pools=none -c:a aac"));
  // Flipping bits in one byte keeps the length of everything, so the file can still be taken apart
  // into frames. The search finds the first sequence set, the one in the file's header.
  bytes.at(bytes.find(SequenceSet) + 20) ^= 0x7F;
  const std::string damaged = directory.Write("damaged.mkv", bytes);
  ExpectRefusal(1, [&] { return ORVA_REPAIR_FILE(damaged.c_str(), out.c_str()); });
}

// The rest of a dying disk reads well.
TEST_F(Repair, ASectorThatTheDiskCannotReadCostsOnlyItsOwnFrames) {
  // The clip is written to the place behind the faulty disk and read back through it, so reads of
  // the broken sector fail while those around it succeed.
  FaultyDisk disk;
  if (!disk.IsMounted()) GTEST_SKIP() << "a file system can't be mounted here";
  for (const char* name : {"a.ts", "a.mp4"}) {
    SCOPED_TRACE(name);
    const std::string path = Clip(name, H264 + "-c:a aac");
    std::filesystem::copy_file(path, disk.Stored(name));
    disk.BreakSector(off_t(std::filesystem::file_size(path) * 3 / 8)); // in the second of four groups
    // Merging doesn't leave out what can't be read. It must report the error, and only repair may
    // go on behind the sector.
    EXPECT_NE(ORVA_MERGE_FILES(disk.File(name).c_str(), disk.File(name).c_str(), out.c_str(), nullptr), 0u);
    EXPECT_EQ(Diagnose(disk.File(name)), ORVA_DIAGNOSIS_DAMAGED);
    ASSERT_EQ(ORVA_REPAIR_FILE(disk.File(name).c_str(), out.c_str()), 0u);
    const std::vector<int> numbers = ReadMediaFile(out).video.at(0).Numbers();
    // This has to come before the lines below, whose iterators would point outside the list if
    // there were fewer frames.
    ASSERT_GE(numbers.size(), size_t(3 * Rate));
    // The first group must be whole and so must the last two, numbers 50 to 99. How much of the
    // second group survives is left open, since it depends on where in it the sector lies.
    EXPECT_EQ(std::vector(numbers.begin(), numbers.begin() + Rate), Counting(0, Rate));
    EXPECT_EQ(std::vector(numbers.end() - 2 * Rate, numbers.end()), Counting(2 * Rate, 2 * Rate));
    // With this error the source itself is gone and not just one sector. Leaving out frames would
    // then give a short copy that passes for a success, so repair must fail.
    disk.BreakSector(off_t(std::filesystem::file_size(path) * 3 / 8), EHOSTDOWN); // a network share is gone
    EXPECT_EQ(ORVA_REPAIR_FILE(disk.File(name).c_str(), out.c_str()), ORVA_STATUS_FAILED);
    // No sector is broken from here on, so the next container starts with a disk that reads well.
    disk.BreakSector(-1);
  }
}

// Screen recorders and cameras store a frame without bytes for each that they had to drop.
TEST_F(Repair, EmptyFramesAreNoDamage) {
  // The test edits the tables of a good file to make a dropped frame: its size becomes 0, and its
  // chunk gets the position of the next one, as it takes up no room itself.
  constexpr size_t Dropped = 3, NumberBytes = 4; // counted from the end, where each chunk has one frame
  // With a group size of 1 every frame is a key frame, so no other frame needs the one that is
  // emptied.
  std::string file = Content(Clip("a.mp4", H264 + "-g 1 -c:a aac"));
  // Behind the name, "stsz" has version, common size and count, four bytes each, so its entries
  // begin at 4 + 12 = 16. "stco" lacks the common size, so its entries begin at 12. The first
  // match belongs to the first track, the video.
  const size_t sizes = file.find("stsz") + 16, positions = file.find("stco") + 12;
  // In both tables the count is the field directly before the first entry.
  const size_t frames = ReadBigEndian<size_t>(file.substr(sizes - NumberBytes, NumberBytes)),
               chunks = ReadBigEndian<size_t>(file.substr(positions - NumberBytes, NumberBytes));
  const size_t position = positions + (chunks - Dropped) * NumberBytes;
  // With 100 frames this is entry 97, counted from 0.
  file.replace(sizes + (frames - Dropped) * NumberBytes, NumberBytes, NumberBytes, '\0');
  file.replace(position, NumberBytes, file.substr(position + NumberBytes, NumberBytes));
  const std::string path = directory.Write("dropped.mp4", file);
  EXPECT_EQ(Diagnose(path), ORVA_DIAGNOSIS_INTACT);
  ASSERT_EQ(ORVA_REPAIR_FILE(path.c_str(), out.c_str()), 0u);
  const MediaFile repaired = ReadMediaFile(out);
  ASSERT_TRUE(Plays(repaired, 1, 1));
  const int dropped = int(frames - Dropped);
  // Only the emptied frame may be missing: 0 to 96, then 98 and 99.
  EXPECT_EQ(repaired.video[0].Numbers(), Frames({{0, dropped}, {dropped + 1, 4 * Rate}}));
}

// Some writers never fill it in.
TEST_F(Repair, ATrackThatStatesNoDurationIsWhole) {
  std::string file = Content(Clip("a.mp4", H264 + "-c:a aac"));
  // In a version 0 "mdhd", the name, the version, two dates and the time scale take four bytes
  // each, so the duration stands 20 bytes behind the start of the name. Only the first track's is
  // cleared.
  file.replace(file.find("mdhd") + 20, 4, 4, '\0');
  const std::string path = directory.Write("unknown.mp4", file);
  EXPECT_EQ(Diagnose(path), ORVA_DIAGNOSIS_INTACT);
  ASSERT_EQ(ORVA_REPAIR_FILE(path.c_str(), out.c_str()), 0u);
  ExpectSeamless(out, Counting(0, 4 * Rate));
}

TEST_F(Repair, ATableThatCountsMoreFramesThanThereAreIsWhole) {
  const std::string whole = Content(Clip("a.mp4", H264 + "-x264-params b-pyramid=2:bframes=7 -c:a aac"));
  // The name and version take eight bytes, then comes the number of entries. An entry has a count
  // of frames and their time offset, four bytes each, so with 3 entries the last one begins at
  // table + 4 + 16.
  const size_t table = whole.find("ctts") + 8;
  const size_t last = table + 4 + (ReadBigEndian<size_t>(whole.substr(table, 4)) - 1) * 8;
  for (const char surplus : {1, 2, 3}) {
    std::string file = whole;
    // The count is big-endian, so its lowest byte is the fourth. The last entry then speaks of one
    // to three frames for which the other tables have neither size nor place, and that must not
    // pass for damage.
    file.at(last + 3) = char(file[last + 3] + surplus);
    EXPECT_EQ(Diagnose(directory.Write("longer.mp4", file)), ORVA_DIAGNOSIS_INTACT) << int(surplus);
  }
}

TEST_F(Repair, OtherContainersLoseOnlyTheirBrokenEnd) {
  // The MP4 clip needs its index in front, since the cut would otherwise take it away and leave
  // nothing to read the rest by.
  for (const auto& [name, options] :
       {std::pair("a.ts", ""), {"a.flv", ""}, {"a.avi", ""}, {"a.mkv", ""}, {"a.mp4", "-movflags faststart"}}) {
    SCOPED_TRACE(name);
    const std::string path = Clip(name, Baseline + "-c:a aac " + options);
    EXPECT_EQ(Diagnose(path), ORVA_DIAGNOSIS_INTACT);
    const auto size = std::filesystem::file_size(path);
    // The lowest bit makes the length odd. Transport packets have 188 bytes and AVI pads its
    // chunks to even sizes, so the cut can't fall between two of them. The second round shortens
    // the same file further, so the order must go from long to short.
    for (const auto& [bytes, least] : {std::pair(size * 2 / 3 | 1, 50), {size / 2 | 1, 40}}) {
      std::filesystem::resize_file(path, bytes);
      EXPECT_EQ(Diagnose(path), ORVA_DIAGNOSIS_DAMAGED);
      ASSERT_EQ(ORVA_REPAIR_FILE(path.c_str(), out.c_str()), 0u);
      const MediaFile file = ReadMediaFile(out);
      ASSERT_TRUE(Plays(file, 1, 1));
      const std::vector<int> numbers = file.video[0].Numbers();
      // One comparison checks two things: the numbers run from 0 without a gap, and there are at
      // least so many. With 63 frames it expects 0 to 62, but with 45 and a least of 50 it expects
      // 50 numbers and fails.
      EXPECT_EQ(numbers, Counting(0, std::max(int(numbers.size()), least)));
      EXPECT_EQ(Diagnose(out), ORVA_DIAGNOSIS_INTACT);
    }
  }
  EXPECT_EQ(Diagnose(directory.Write("text.mp4", "no media")), ORVA_DIAGNOSIS_UNREADABLE);
}

// A demuxer has read such slides to their end before it gives the first packet, and takes an Ogg file for whole that
// ends with any page.
TEST_F(Repair, AFileThatWasCutOffIsDamagedAlsoWhereNoDemuxerTells) {
  // Both clips are 30 seconds long. At one frame a second the slides have so few packets that they
  // can all be read ahead.
  for (const auto& [name, options] :
       {std::pair("slides.mkv", Baseline + "-r 1 -c:a aac"), {"film.ogv", "-c:v libtheora -c:a libvorbis"}}) {
    SCOPED_TRACE(name);
    const std::string path = Clip(name, options, 30);
    EXPECT_EQ(Diagnose(path), ORVA_DIAGNOSIS_INTACT);
    std::filesystem::resize_file(path, std::filesystem::file_size(path) * 2 / 3);
    EXPECT_EQ(Diagnose(path), ORVA_DIAGNOSIS_DAMAGED);
  }
}

// Of an open GOP, also frames behind the first key frame can't be decoded.
TEST_F(Repair, ATunerMayBeginBetweenKeyFrames) {
  constexpr size_t PacketBytes = 188;
  for (const std::string& options :
       {H264 + "-x264opts open-gop=1 ", OpenGopH265, std::string("-c:v mpeg2video -bf 2 ")}) {
    SCOPED_TRACE(options);
    const std::string whole = Content(Clip("a.ts", options + "-c:a mp2"));
    // Dividing first rounds down to whole packets, so the cut falls on a packet's start. A stream
    // of 8000 packets would begin at packet 1000.
    std::string tunedIn = whole.substr(whole.size() / PacketBytes / 8 * PacketBytes);
    EXPECT_EQ(Diagnose(directory.Write("tuned.ts", tunedIn)), ORVA_DIAGNOSIS_INTACT);
    // Ten packets taken from the middle show the difference: a beginning without a key frame is
    // normal for a tuner, but a gap further on is damage.
    tunedIn.erase(tunedIn.size() / PacketBytes / 2 * PacketBytes, 10 * PacketBytes);
    EXPECT_EQ(Diagnose(directory.Write("tuned.ts", tunedIn)), ORVA_DIAGNOSIS_DAMAGED);
  }
}

// Tools fill up the last block, and a transport stream may end with the packet with which it begins.
TEST_F(Repair, PaddingIsNoDamage) {
  // 3000 bytes are 15 packets and 180 bytes, so the padding doesn't end where a packet would.
  constexpr size_t PaddingBytes = 3000, PacketBytes = 188;
  for (const char* name : {"a.ts", "a.flv"}) {
    SCOPED_TRACE(name);
    const std::string whole = Content(Clip(name, H264 + "-c:a aac"));
    for (const std::string& padding :
         {std::string(PaddingBytes, '\0'), std::string(PaddingBytes, '\xFF'), whole.substr(0, PacketBytes)}) {
      const std::string path = directory.Write(name, whole + padding);
      EXPECT_EQ(Diagnose(path), ORVA_DIAGNOSIS_INTACT);
      ASSERT_EQ(ORVA_REPAIR_FILE(path.c_str(), out.c_str()), 0u);
      ExpectSeamless(out, Counting(0, 4 * Rate));
    }
  }
}

// Segments keep the times of the whole, and muxers disagree on whether a duration counts from 0.
TEST_F(Repair, AFileIsCutOffByItsBytesWhateverItsTimesSay) {
  const std::string source = Clip("source.mp4", H264 + "-c:a aac"),
                    font = directory.Write("font.ttf", std::string(1 << 20, 'x'));
  const std::string muxed = "-i " + source + " -c copy -output_ts_offset ";
  // The offset is in nanoseconds, so these 100 frames begin at 7 s and last four seconds.
  const std::string live =
      "videotestsrc num-buffers=100 timestamp-offset=7000000000 ! video/x-raw,framerate=25/1 ! x264enc "
      "speed-preset=ultrafast ! h264parse ! ";
  for (const auto& [name, make] : {std::pair("a.mkv", muxed + "100 "),
                                   {"a.asf", muxed + "100 "},
                                   {"a.flv", muxed + "100 "},
                                   {"speech.asf", "-f lavfi -i sine=d=600 -ar 8000 -ac 1 -c:a g723_1 "},
                                   {"fonts.mkv", muxed + "0 -attach " + font + " -metadata:s:2 mimetype=font/ttf "},
                                   {"live.mkv", live + "matroskamux"},
                                   {"live.flv", live + "flvmux"}}) {
    SCOPED_TRACE(name);
    const std::string path = directory.File(name);
    // Arguments for ffmpeg begin with a dash. The others are a pipeline for GStreamer.
    if (make.starts_with('-'))
      Ffmpeg(make + path);
    else
      EXPECT_EQ(ChildProcess("gst-launch-1.0 -q " + make + " ! filesink location=" + path).Wait(), 0);
    EXPECT_EQ(Diagnose(path), ORVA_DIAGNOSIS_INTACT);
    const uint64_t size = std::filesystem::file_size(path);
    // Only 1000 bytes are missing, little enough to be overlooked by a check that estimates the
    // length from the times.
    std::filesystem::resize_file(path, size - 1000);
    EXPECT_EQ(Diagnose(path), ORVA_DIAGNOSIS_DAMAGED);
    // The file is cut far shorter and then grown again. The new bytes are zeros, so the size is
    // that of the whole file and only the content can tell that the end is gone.
    std::filesystem::resize_file(path, size - std::filesystem::file_size(source) / 2);
    std::filesystem::resize_file(path, size); // with zeros, as after a power failure
    EXPECT_EQ(Diagnose(path), ORVA_DIAGNOSIS_DAMAGED);
  }
}

// Dashboard cameras make all their files of one size.
TEST_F(Repair, AnMp4FileMayHaveMoreBytesThanItShows) {
  std::string file = Content(Clip("a.mp4", H264 + "-c:a aac"));
  EXPECT_EQ(Diagnose(directory.Write("free.mp4", file + std::string(1 << 20, '\0'))), ORVA_DIAGNOSIS_INTACT);
  // A box counts its own head of 8 bytes, so its content is 8 bytes shorter than the size it
  // states. This surplus is a proper free box, while the one above is zeros without any head.
  EXPECT_EQ(
      Diagnose(directory.Write("free.mp4", file + BigEndian(1 << 20, 4) + "free" + std::string((1 << 20) - 8, 'x'))),
      ORVA_DIAGNOSIS_INTACT);
}

TEST_F(Repair, OnlyWhatIsInAnMp4FileCanBeDamaged) {
  const std::string whole = Content(Clip("a.mp4", H264)),
                    fastStart = Content(Clip("a.mp4", H264 + "-movflags faststart"));
  // Bytes behind the last box belong to no frame, wherever the index stands, so neither text nor
  // zeros there are damage.
  for (const std::string& harmless : {whole + "a camera's notes, which are no box", whole + std::string(512, '\0'),
                                      fastStart + std::string(512, '\0')})
    EXPECT_EQ(Diagnose(directory.Write("longer", harmless)), ORVA_DIAGNOSIS_INTACT);
  for (const std::string& original : {whole, fastStart}) {
    const size_t middle = original.size() / 2;
    // The insertion moves what follows by 512 bytes, so positions in the index that point behind
    // the middle are wrong. In the file with its index at the end, the size of the media data no
    // longer leads to the index either.
    const std::string surplus = original.substr(0, middle) + std::string(512, 'x') + original.substr(middle);
    EXPECT_NE(Diagnose(directory.Write("damaged", surplus)), ORVA_DIAGNOSIS_INTACT);
  }
}

// Readers skip elements that they don't know, and a track may have any number.
TEST_F(Repair, MatroskaIsWholeWithElementsAndNumbersThatAreRare) {
  // The zeros need a string of their own, because a literal would end at the first of them.
  const std::string empty = "\xEC\x01" + std::string(5, '\0'); // begins an element that holds a place free
  // A track number of 200 doesn't fit in the one byte that small numbers take in a block's head,
  // so the reader must handle a longer one.
  std::string bytes = Content(Clip("a.mkv", H264 + "-an -dash 1 -dash_track_number 200"));
  // Only the identifier changes, into another of one byte. The size behind it stays valid, so a
  // reader can step over the element.
  bytes.at(bytes.find(empty)) = '\x8F';
  const std::string path = directory.Write("rare.mkv", bytes);
  EXPECT_EQ(Diagnose(path), ORVA_DIAGNOSIS_INTACT);
  ASSERT_EQ(ORVA_REPAIR_FILE(path.c_str(), out.c_str()), 0u);
  EXPECT_EQ(ReadMediaFile(out).video.at(0).Numbers(), Counting(0, 4 * Rate));
}

// Some muxers leave out the times of P-frames, or give the first frame that of a later one. AVI has none. A demuxer
// gives such frames late, and AC-3 too.
TEST_F(Repair, FramesWithOddTimesStayInTheirOrder) {
  // The first filter drops the presentation time where it is later than the decoding time, except
  // for packet 0. The second changes only packet 0, whose decoding time is negative with B-frames,
  // so that subtracting it gives a later time. The noise makes the frames of the last two clips
  // large.
  for (const auto& [name, options] :
       {std::pair<const char*, std::string>(
            "a.ts", "-c:v mpeg2video -bf 2 -b:v 2M -bsf:v 'setts=pts=if(gt(PTS\\,DTS)*N\\,NOPTS\\,PTS)'"),
        {"a.mkv", "-c:v libx264 -bf 3 -c:a aac -bsf:v 'setts=pts=if(N\\,PTS\\,PTS-DTS)'"},
        {"a.avi", H264 + "-vf noise=alls=10 -c:a mp3"},
        {"b.mkv", H264 + "-vf noise=alls=10 -c:a ac3 -b:a 640k"}}) {
    SCOPED_TRACE(name);
    const std::string path = Clip(name, options);
    EXPECT_EQ(Diagnose(path), ORVA_DIAGNOSIS_INTACT);
    ASSERT_EQ(ORVA_REPAIR_FILE(path.c_str(), out.c_str()), 0u);
    const MediaFile file = ReadMediaFile(out);
    ASSERT_TRUE(Plays(file, 1, 1));
    EXPECT_EQ(file.video[0].Numbers(), Counting(0, 4 * Rate));
    // Times are taken relative to the first frame, since containers may begin at another time than
    // 0: frame 50 must come 2 s after frame 0, give or take 10 ms.
    for (const DecodedFrame& frame : file.video[0].frames)
      EXPECT_NEAR(frame.time - file.video[0].frames[0].time, double(frame.number) / Rate, 0.01);
  }
}

// Diagnosis and repair answer different questions. These files read well from beginning to end,
// yet the copy refuses their MPEG-4 video, and that refusal must not make them count as damaged.
TEST_F(Repair, AWholeFileThatCannotBeCopiedIsIntact) {
  for (const auto& [name, audio] :
       {std::pair("a.avi", "-c:a mp3"), {"a.mkv", "-c:a mp3"}, {"b.mkv", "-an"}, {"a.ts", "-c:a mp3"}}) {
    const std::string path = Clip(name, std::string("-c:v mpeg4 -bf 2 -vf noise=alls=10 ") + audio);
    EXPECT_EQ(Diagnose(path), ORVA_DIAGNOSIS_INTACT) << name;
    ExpectRefusal(1, [&] { return ORVA_REPAIR_FILE(path.c_str(), out.c_str()); });
  }
}

TEST_F(Repair, ADamagedFrameOfAv1SpoilsNoCopy) {
  constexpr size_t BlockHeaderBytes = 4;
  const std::string path = Clip("a.mkv", "-c:v libaom-av1 -cpu-used 8 -g 25 -c:a aac");
  std::string bytes = Content(path);
  int damagedFrames = 0;
  // Frames 5, 15 and so on up to 95 are hit, ten of the 100, so 90 packets must remain in the
  // export.
  ForEachFrame(path, [&](int frame, size_t position, size_t) {
    if (frame % 10 != 5) return;
    // The reported position is that of the block, whose head has a byte for the track, two for the
    // time and one for flags. The frame's data begins behind these four, and its first three bytes
    // are overwritten.
    bytes.replace(position + BlockHeaderBytes, 3, 3, '\xFF');
    ++damagedFrames;
  });
  const std::string damaged = directory.Write("damaged.mkv", bytes);
  // The damage goes through the player's export here and not through repair, so the exporter
  // itself must leave out the spoiled packets.
  ASSERT_EQ(ORVA_EXPORT_FILE(Player(damaged), 0, 4, out.c_str(), 0), 0u);
  EXPECT_EQ(PacketsOf(out, "v").size(), size_t(4 * Rate - damagedFrames));
}

// A demuxer gives nothing for it, and the frames behind it would be decoded without it.
TEST_F(Repair, AFrameOfZerosCostsTheRestOfItsGroup) {
  // Frame 30 lies in the second group, 25 to 49. Its loss takes 30 to 49 along, and the picture
  // goes on with the key frame 50.
  constexpr int Zeroed = 30;
  struct File {
    const char *name, *options = "";
    size_t headBytes = 0;          // before the place of a frame
    std::string_view instead = {}; // stands among the zeros
  };
  // The length is given because the text has zeros in it. Read as an AVI chunk, it is a name and a
  // little-endian size of 16384, so a reader that trusts it would jump that far ahead.
  constexpr std::string_view FalseChunk("abcd\0\x40\0\0", 8); // would lead into a later group
  for (const auto& [name, options, headBytes, instead] : {File{"a.mp4"},
                                                          {"a.mp4", "-movflags frag_keyframe+empty_moov"},
                                                          {"a.avi", "", 8},
                                                          {"a.avi", "", 8, FalseChunk},
                                                          {"a.mkv", "", 2},
                                                          {"a.flv"}}) {
    SCOPED_TRACE(std::string(name) + options);
    const std::string path = Clip(name, Baseline + "-c:a aac " + options);
    std::string bytes = Content(path);
    ForEachFrame(path, [&](int frame, size_t position, size_t size) {
      if (frame != Zeroed) return;
      // With headBytes the zeros also cover what announces the frame, such as the 8 bytes of name
      // and size before an AVI chunk, so a reader can't even learn how much to skip.
      bytes.replace(position - headBytes, size + headBytes, size + headBytes, '\0');
      bytes.replace(position, instead.size(), instead);
    });
    const std::string damaged = directory.Write("damaged", bytes);
    EXPECT_EQ(Diagnose(damaged), ORVA_DIAGNOSIS_DAMAGED);
    ASSERT_EQ(ORVA_REPAIR_FILE(damaged.c_str(), out.c_str()), 0u);
    // The gap must not be filled with frames that only seem to decode: after 29 comes 50.
    EXPECT_EQ(ReadMediaFile(out).video.at(0).Numbers(), Frames({{0, Zeroed}, {2 * Rate, 4 * Rate}}));
  }
}

// Many muxers do so. libavformat may give each frame of it, but not its place.
TEST_F(Repair, AudioOfManyFramesInOneBlockIsNoGap) {
  // The sound is also written as a bare AC-3 stream, which ffmpeg can then read in pieces that
  // have nothing to do with its frames.
  const std::string source = Clip("source.mp4", Baseline + "-c:a ac3 -b:a 512k"), audio = directory.File("audio.ac3");
  Ffmpeg("-i " + source + " -c copy " + audio);
  for (const char* name : {"a.avi", "a.mkv"}) {
    SCOPED_TRACE(name);
    const std::string path = directory.File(name);
    // Without parsing, ffmpeg puts each piece of 16384 bytes into one block. At 512 kbit/s that is
    // 0.256 s of sound, so a check that takes a block for a single frame would see gaps.
    Ffmpeg("-i " + source + " -fflags +noparse -raw_packet_size 16384 -i " + audio + " -map 0:v -map 1 -c copy " +
           path);
    EXPECT_EQ(Diagnose(path), ORVA_DIAGNOSIS_INTACT);
    ASSERT_EQ(ORVA_REPAIR_FILE(path.c_str(), out.c_str()), 0u);
    EXPECT_EQ(ReadMediaFile(out).video.at(0).Numbers(), Counting(0, 4 * Rate));
  }
}

// Fragments begin at any frame, so those behind a lost one may build on what went with it.
TEST_F(Repair, AFragmentWithoutItsIndexCostsTheRestOfItsGroup) {
  for (const std::string& video : {Baseline, std::string("-c:v libaom-av1 -cpu-used 8 -g 25 ")}) {
    // The fragment duration is in microseconds, so a new fragment begins about every 0.4 s, which
    // doesn't match the groups of one second.
    const std::string path = Clip("a.mp4", video + "-c:a aac -movflags empty_moov -frag_duration 400000"),
                      whole = Content(path);
    std::vector<size_t> fragments;
    // The word is the second field of the box, hence the 4 bytes back. Adding one to the position
    // lets the search go on behind the match.
    for (size_t at = 0; (at = whole.find("moof", at)) != std::string::npos; ++at) fragments.push_back(at - 4);
    for (const size_t lost : {0, 1}) {
      SCOPED_TRACE(video + std::to_string(lost));
      int first = 0, next = 0; // frames of the lost fragment and of the one behind it
      // Counting the frames stored before each of the two fragments gives the numbers with which
      // they begin. This relies on frames being stored in their order.
      ForEachFrame(path, [&](int frame, size_t position, size_t) {
        if (position < fragments.at(lost)) first = frame + 1;
        if (position < fragments.at(lost + 1)) next = frame + 1;
      });
      // This rounds up to a multiple of Rate. If the fragment behind the lost one begins with
      // frame 20, the picture can go on at (20 + 24) / 25 * 25 = 25, and a 25 stays 25.
      const int nextKeyFrame = (next + Rate - 1) / Rate * Rate;
      // This size leads 10 bytes past the start of the next fragment, so whoever follows it lands
      // in the middle of that one's index and misses its beginning.
      const std::string sizeIntoTheNext = BigEndian(fragments.at(lost + 1) + 10 - fragments.at(lost), 4);
      for (const std::string& damage : {std::string(64, '\0'), sizeIntoTheNext}) {
        const std::string damaged =
            directory.Write("damaged.mp4", std::string(whole).replace(fragments.at(lost), damage.size(), damage));
        EXPECT_EQ(Diagnose(damaged), ORVA_DIAGNOSIS_DAMAGED);
        ASSERT_EQ(ORVA_REPAIR_FILE(damaged.c_str(), out.c_str()), 0u);
        // If the first fragment is lost, first is 0, the first range is empty, and the output
        // begins with the next key frame.
        EXPECT_EQ(ReadMediaFile(out).video.at(0).Numbers(), Frames({{0, first}, {nextKeyFrame, 4 * Rate}}));
      }
    }
  }
}

// What the disk has not stored may be missing, or zeros.
TEST_F(Repair, APowerFailureInTheIndexOfAFragmentCostsOnlyThatFragment) {
  const std::string whole = Content(Clip("a.mp4", Baseline + "-c:a aac -movflags frag_keyframe+empty_moov"));
  // The cut moves in steps of 50 bytes through the index of the last fragment, up to its media
  // data, so that it ends in many different fields. The zeros are tried at each place.
  for (size_t end = whole.rfind("moof") + 10; end < whole.rfind("mdat"); end += 50)
    for (const size_t zeros : {0, 4096}) {
      SCOPED_TRACE(std::to_string(end) + " " + std::to_string(zeros));
      const std::string path = directory.Write("cut.mp4", whole.substr(0, end) + std::string(zeros, '\0'));
      EXPECT_GE(Player(path).videoPackets, 3u * Rate);
      EXPECT_EQ(Diagnose(path), ORVA_DIAGNOSIS_DAMAGED);
      ASSERT_EQ(ORVA_REPAIR_FILE(path.c_str(), out.c_str()), 0u);
      // There is one fragment for each group, so losing the last one leaves the first three:
      // frames 0 to 74.
      EXPECT_EQ(ReadMediaFile(out).video.at(0).Numbers(), Counting(0, 3 * Rate));
    }
}

// Matroska has no DTS, and B-frames are shown before the frame after the pause.
TEST_F(Repair, APauseOfThePictureIsNoJump) {
  // From frame 50 on, 3 s are added to the times, and the variable frame rate keeps ffmpeg from
  // filling the pause with copies. The group of 100 frames puts the pause inside a group, where
  // frames on both sides depend on each other.
  const std::string pause = "-vsync vfr -vf 'setpts=PTS+3*gte(N\\,50)/TB' ";
  const std::string path = Clip("a.mkv", "-c:v libx264 -bf 3 -g 100 " + pause + "-c:a aac");
  EXPECT_EQ(Diagnose(path), ORVA_DIAGNOSIS_INTACT);
  ASSERT_EQ(ORVA_REPAIR_FILE(path.c_str(), out.c_str()), 0u);
  // Four seconds of picture and three of pause put the last frame just before 7 s. A repair that
  // closed the pause would end near 4 s.
  EXPECT_NEAR(ReadMediaFile(out).video.at(0).frames.back().time, 7, 0.1);
}

// The times begin again in the middle of the file, which counts as damage. Still, merging must
// accept it, and as the file is given twice, the part is heard and seen four times.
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
    // Repair may lose a few frames at the seam: of twice 25 frames, 45 must remain. The end time
    // shows that the second part was placed behind the first and not on top of it.
    EXPECT_GE(frames.size(), size_t(2 * seconds * Rate - 5));
    EXPECT_NEAR(frames.back().time, 2 * seconds, 0.2);
  }
}

// A demuxer takes the times of the second one for those of the first.
TEST_F(Repair, JoinedFilesOfOneEncoderAreSavedAsOne) {
  // With default_base_moof, positions count from the fragment's own start, so they stay right for
  // the second copy although it has moved.
  for (const auto& [name, options] :
       {std::pair("part.mkv", ""), {"part.mp4", "-movflags frag_keyframe+empty_moov+default_base_moof"}}) {
    SCOPED_TRACE(name);
    const std::string part = Content(Clip(name, H264 + "-c:a aac " + options)),
                      path = directory.Write("twice", part + part);
    EXPECT_NE(ORVA_MERGE_FILES(path.c_str(), path.c_str(), out.c_str(), nullptr), 0u);
    ASSERT_EQ(ORVA_REPAIR_FILE(path.c_str(), out.c_str()), 0u);
    const MediaFile file = ReadMediaFile(out);
    ASSERT_TRUE(Plays(file, 1, 1));
    // The numbers begin again at the seam, but the times below must run on: frame 100 of the
    // output has number 0 and stands at 4 s.
    EXPECT_EQ(file.video[0].Numbers(), Frames({{0, 4 * Rate}, {0, 4 * Rate}}));
    for (size_t i = 0; i < file.video[0].frames.size(); ++i)
      ASSERT_NEAR(file.video[0].frames[i].time, double(i) / Rate, 0.15) << "frame " << i;
    ExpectInSync(file, 0.06);
  }
}

// The copy would have only a part of them.
TEST_F(Repair, JoinedFilesThatDontGoTogetherAreRefused) {
  const std::string own = H264 + "-c:a aac ", other = "-c:v libx265 -x265-params log-level=none:pools=none -c:a aac ";
  struct Pair {
    const char *name, *secondName;
    std::string first, second;
  };
  // The pairs differ in codec, in profile, in having audio, in the ids of their streams or in the
  // container. The FLV pair has the same options twice and is refused all the same.
  for (const auto& [name, secondName, first, second] :
       {Pair{"a.mp4", "b.mp4", own, other}, Pair{"a.flv", "b.flv", own, own}, Pair{"a.mkv", "b.mkv", other, own},
        Pair{"a.mkv", "b.mkv", own, Baseline + "-c:a aac"}, Pair{"a.mkv", "b.mkv", own + "-an ", own},
        Pair{"a.ts", "b.ts", own, other}, Pair{"a.ts", "b.ts", own, own + "-mpegts_start_pid 500"},
        Pair{"a.ts", "b.mkv", own, own}, Pair{"a.mp4", "b.ts", own, own}, Pair{"a.mkv", "b.ts", own, own}}) {
    SCOPED_TRACE(name + second);
    // The parts last two seconds and one, so they differ in length too.
    const std::string part = Content(Clip(name, first, 2)), shorter = Content(Clip(secondName, second, 1));
    // In the second arrangement the foreign part stands between two that match, so looking only at
    // the beginning and the end wouldn't find it.
    for (const std::string& joined : {part + shorter, part + shorter + part}) {
      const std::string path = directory.Write(name, joined);
      EXPECT_EQ(Diagnose(path), ORVA_DIAGNOSIS_DAMAGED);
      ExpectRefusal(1, [&] { return ORVA_REPAIR_FILE(path.c_str(), out.c_str()); });
    }
  }
}

TEST_F(Repair, JoinedWavFilesAreRefused) {
  const std::string wav = directory.File("a.wav");
  Ffmpeg("-i " + Clip("a.mp4", Baseline + "-c:a aac", 1) + " -vn " + wav);
  EXPECT_EQ(Diagnose(wav), ORVA_DIAGNOSIS_INTACT);
  const std::string path = directory.Write("twice.wav", Content(wav) + Content(wav));
  EXPECT_EQ(Diagnose(path), ORVA_DIAGNOSIS_DAMAGED);
  ExpectRefusal(1, [&] { return ORVA_REPAIR_FILE(path.c_str(), out.c_str()); });
}

// Players need its sizes and its index to find a place.
TEST_F(Repair, AnAviFileIsUnfinishedOrCutOffWhateverPlays) {
  // The file begins with the word "RIFF", and its size follows.
  constexpr size_t SizeAt = 4;
  const std::string whole = Content(Clip("a.avi", Baseline + "-c:a mp3"));
  // The missing 100 bytes belong to the index at the end, while the size in the head still counts
  // them.
  EXPECT_EQ(Diagnose(directory.Write("cut.avi", whole.substr(0, whole.size() - 100))), ORVA_DIAGNOSIS_DAMAGED);
  for (const char unknown : {'\0', '\xFF'}) {
    std::string killed = whole;
    // Only the size changes and the rest is whole. Zero and all ones are both read as a size that
    // was never filled in, so the answer is unfinished and not damaged.
    killed.replace(SizeAt, 4, 4, unknown);
    EXPECT_EQ(Diagnose(directory.Write("killed.avi", killed)), ORVA_DIAGNOSIS_UNFINISHED);
  }
}

// A decoder needs the hidden packet before the first one. At this rate it lasts longer than 0.1 s.
TEST_F(Repair, SlowAudioKeepsItsHiddenBeginning) {
  // A packet of AAC has 1024 samples, which last 0.128 s at 8000 Hz.
  const std::string path = Clip("a.mp4", H264 + "-ar 8000 -c:a aac");
  ASSERT_EQ(ORVA_REPAIR_FILE(path.c_str(), out.c_str()), 0u);
  EXPECT_EQ(PacketsOf(out, "a").size(), PacketsOf(path, "a").size());
}

TEST_F(Repair, SubtitlesAreLeftOutWithALogLine) {
  const std::string text = directory.Write("text.srt", "1\n00:00:00,500 --> 00:00:02,000\nHello\n"),
                    chapters = directory.Write("chapters",
                                               ";FFMETADATA1\n[CHAPTER]\nTIMEBASE=1/1\nSTART=0\nEND=2\ntitle=First\n"),
                    path = directory.File("text.mkv");
  // The chapters come in as a third input, next to the subtitles, so the repair meets both at
  // once.
  Ffmpeg("-i " + Clip("a.mkv", Baseline + "-c:a aac") + " -i " + text + " -i " + chapters + " -c copy " + path);
  // The log has to exist before the repair, whose lines it is asked for below.
  const LibraryLog log;
  ASSERT_EQ(ORVA_REPAIR_FILE(path.c_str(), out.c_str()), 0u);
  EXPECT_TRUE(log.Has("subrip is left out"));
  EXPECT_TRUE(Plays(ReadMediaFile(out), 1, 1));
}

// Phones store their audio a second time, for their own players.
TEST_F(Repair, AudioOfAnUnknownCodecIsLeftOutWithALogLine) {
  const std::string path = directory.File("two.mp4");
  // The same audio is mapped twice, so one copy can become unknown while the other remains.
  Ffmpeg("-i " + Clip("a.mp4", Baseline + "-c:a aac") + " -map 0:v -map 0:a -map 0:a -c copy " + path);
  std::string bytes = Content(path);
  // The index is at the end and describes the tracks in their order, so the last match is in the
  // second audio track. The new name has four letters too and shifts nothing.
  for (const char* name : {"mp4a", "esds"}) bytes.replace(bytes.rfind(name), 4, "apac");
  const LibraryLog log;
  ASSERT_EQ(ORVA_REPAIR_FILE(directory.Write("unknown.mp4", bytes).c_str(), out.c_str()), 0u);
  EXPECT_TRUE(log.Has("is left out"));
  EXPECT_TRUE(Plays(ReadMediaFile(out), 1, 1));
  // The names replaced before are gone, so the last match is now in the first audio track. With no
  // audio left that it knows, the export must say so and not give a silent file.
  for (const char* name : {"mp4a", "esds"}) bytes.replace(bytes.rfind(name), 4, "apac"); // the other, too
  const std::string silent = directory.Write("silent.mp4", bytes);
  EXPECT_EQ(ORVA_EXPORT_FILE(Player(silent), 0, 4, out.c_str(), 0), ORVA_STATUS_NOT_SUPPORTED);
}

// Only the first packets tell the format of the audio.
TEST_F(Repair, AudioThatBeginsLateIsKept) {
  const std::string source = Clip("a.ts", Baseline + "-c:a aac", 12), late = directory.File("late.ts");
  // The seek makes the audio from second 9 begin at 0, and the offset puts it back to 9 s. The
  // picture runs from the start, so nine seconds pass before the first audio packet.
  Ffmpeg("-i " + source + " -ss 9 -itsoffset 9 -i " + source + " -map 0:v -map 1:a -c copy " + late);
  ASSERT_EQ(ORVA_REPAIR_FILE(late.c_str(), out.c_str()), 0u);
  const MediaFile repaired = ReadMediaFile(out);
  ASSERT_TRUE(Plays(repaired, 1, 1));
  EXPECT_NEAR(repaired.audio[0].endTime, 12, 0.2);
  ASSERT_EQ(ORVA_MERGE_FILES(late.c_str(), late.c_str(), out.c_str(), nullptr), 0u);
  const MediaFile merged = ReadMediaFile(out);
  ASSERT_TRUE(Plays(merged, 1, 1));
  // Two times twelve seconds. In the second half the audio has to wait for nine seconds again.
  EXPECT_NEAR(merged.audio[0].endTime, 24, 0.2);
}

// A transport stream that begins without it gets new tables then, and players must look out for them.
TEST_F(Repair, APictureThatBeginsLateIsFoundAgainInATransportStream) {
  const std::string path = Clip("a.mp4", H264 + "-c:a aac"), late = directory.File("late.ts"),
                    repaired = directory.File("out.ts");
  // The offset applies to the first input, which gives the video, so the audio runs alone for
  // three seconds.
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
  // The stream must begin with a packet and consist of whole ones, since the loop steps from
  // packet to packet without looking for their start.
  for (size_t at = 0, units = 0; at < stream.size(); at += PacketBytes) {
    // The id has 13 bits: the low five of the second byte and the whole third. The cast keeps a
    // byte from 0x80 on from becoming negative.
    const int packetId = (stream[at + 1] & 31) << 8 | uint8_t(stream[at + 2]);
    // The units are counted only in packets that pass both tests before, so the tenth unit of this
    // track is hit and not the tenth packet.
    if (packetId != id || !(stream[at + 1] & BeginsUnit) || ++units < WrongUnit) continue;
    // An adaptation field states its length without the length byte itself, hence the 1: a field
    // that says 7 takes up 8 bytes.
    const size_t adaptation = stream[at + 3] & HasAdaptation ? 1u + uint8_t(stream[at + HeadBytes]) : 0;
    // The second byte of the time has bits 29 to 22 of a 90 kHz clock, so 1 adds 2^22 ticks, about
    // 47 s, and 0x10 adds 2^26, about 746 s. Flipping the bit makes the time later because it is
    // still 0 so near the start.
    stream[at + HeadBytes + adaptation + TimeAt + 1] ^= lateness;
    break;
  }
  return stream;
}

TEST_F(Repair, AWrongTimestampMovesNothingThatFollows) {
  constexpr int VideoId = 256, AudioId = 257; // of ffmpeg's streams
  const std::string source = Clip("whole.ts", Baseline + "-c:a aac");
  // The unharmed stream goes through the same repair first, so that both results can be compared
  // by their end times.
  ASSERT_EQ(ORVA_REPAIR_FILE(source.c_str(), out.c_str()), 0u);
  const MediaFile whole = ReadMediaFile(out);
  for (const auto& [id, lateness] :
       {std::pair(VideoId, TwelveMinutes), {VideoId, HalfAMinute}, {AudioId, HalfAMinute}}) {
    SCOPED_TRACE(id + int(lateness));
    const std::string wrong = directory.Write("wrong.ts", WithWrongTime(Content(source), id, lateness));
    ASSERT_EQ(ORVA_REPAIR_FILE(wrong.c_str(), out.c_str()), 0u);
    const MediaFile file = ReadMediaFile(out);
    ASSERT_TRUE(Plays(file, 1, 1));
    // The unit with the wrong time may cost frames, up to a group of them, but what follows has to
    // end where it ends in the unharmed copy.
    EXPECT_GE(file.video[0].frames.size(), size_t(3 * Rate));
    EXPECT_NEAR(file.video[0].frames.back().time, whole.video[0].frames.back().time, 0.02);
    EXPECT_NEAR(file.audio[0].endTime, whole.audio.at(0).endTime, 0.02);
  }
}

TEST_F(Repair, MutatedFilesGiveAStatus) {
  constexpr size_t HourOfSilence = 8 << 20; // stands in a gap that a damaged time makes
  const std::string whole = Recording("whole.mp4", H264);
  std::mt19937 random(1);
  for (const std::string& original :
       {Content(whole), Content(WithoutIndex(whole)), Content(Clip("a.flv", H264 + "-c:a aac", 1))})
    for (int round = 0; round < 25; ++round) {
      // Half of the changes hit the last bytes, where an index is.
      std::string bytes = original;
      // Even rounds draw from the last 5000 bytes, odd ones from the whole file. The originals
      // must therefore be at least 5000 bytes long.
      for (int i = 0; i < 12; ++i) bytes[bytes.size() - 1 - random() % (i % 2 ? bytes.size() : 5000)] = char(random());
      const std::string path = directory.Write("mutant.mp4", bytes);
      // The answer doesn't matter here, as long as the call comes back.
      Diagnose(path);
      for (const auto& operation : std::initializer_list<std::function<uint32_t()>>{
               [&] { return ORVA_REPAIR_FILE(path.c_str(), out.c_str()); },
               [&] { return ORVA_BUILD_VIDEO_ON_DEMAND_FILE(path.c_str(), out.c_str(), nullptr); },
               [&] { return ORVA_MERGE_FILES(path.c_str(), path.c_str(), out.c_str(), nullptr); }}) {
        const bool isDone = operation() == 0;
        // The size is asked for only after a success, since file_size throws if there is no file.
        // The limit catches a damaged time that would make the output grow without measure.
        ASSERT_TRUE(!isDone || std::filesystem::file_size(out) < 10 * bytes.size() + 2 * HourOfSilence) << round;
        // remove tells whether there was a file, so this checks that a success left one and a
        // failure none. It also clears the path for the next operation.
        ASSERT_EQ(std::filesystem::remove(out), isDone) << round;
      }
    }
}

using FastStart = Repair;

TEST_F(FastStart, MovesTheIndexAndNothingElse) {
  // The unusual spelling of the ending must be accepted too.
  const std::string source = Recording("a.Mp4", H264);
  double progress = -1;
  ASSERT_EQ(ORVA_BUILD_VIDEO_ON_DEMAND_FILE(source.c_str(), out.c_str(), &progress), 0u);
  EXPECT_EQ(progress, 100);
  EXPECT_LT(Content(out).find("moov"), Content(out).find("mdat"));
  for (const char* stream : {"v", "a"}) EXPECT_EQ(PacketsOf(out, stream), PacketsOf(source, stream));
  // GStreamer's demuxer reads the result as well, so it isn't checked only with the FFmpeg tools.
  EXPECT_EQ(ChildProcess("gst-launch-1.0 -q filesrc location=" + out +
                         " ! qtdemux name=d d.video_0 ! queue ! h264parse ! fakesink d.audio_0 ! queue ! fakesink")
                .Wait(),
            0);

  const std::string moved = directory.File("moved.mp4"), broken = WithoutIndex(source);
  // The output gets another name so that the refused calls below have a free target and the file
  // with its index in front can serve as a source.
  std::filesystem::rename(out, moved);
  const auto build = [&](const std::string& from, const std::string& to) {
    // The paths are captured by value because the function is called after build has returned. The
    // progress is captured by reference so that the test sees what the call wrote.
    return [=, &progress] { return ORVA_BUILD_VIDEO_ON_DEMAND_FILE(from.c_str(), to.c_str(), &progress); };
  };
  // The index is in front already, so there is nothing to do. That has a status of its own, 14,
  // and leaves the progress at 0.
  ExpectRefusal(14, build(moved, out));
  EXPECT_EQ(progress, 0);
  // The target must have the same kind of ending as the source.
  ExpectRefusal(6, build(source, directory.File("out.mov")));
  EXPECT_EQ(progress, 100);
  ExpectRefusal(5, build(source, source));
  ExpectRefusal(1, build(broken, out));
}

// All tracks are copied as they are, whatever they hold.
TEST_F(FastStart, MakesAPlainFileOfAFragmentedOne) {
  const std::string subtitles = directory.Write("a.srt", "1\n00:00:01,500 --> 00:00:02,000\nHello\n"),
                    h264 = Clip("h264.mp4", H264 + "-c:a aac", 3),
                    vp9 = Clip("vp9.mp4", "-c:v libvpx-vp9 -deadline realtime -cpu-used 8 -c:a libopus", 3);
  // Packets are compared without their order, since the two files may interleave their tracks
  // differently. Times are in seconds, so another time base makes no difference.
  const auto packetsOf = [](const std::string& path) {
    ChildProcess probe("ffprobe -v error -of csv=p=0 -show_entries packet=stream_index,pts_time,size " + path);
    EXPECT_EQ(probe.Wait(), 0);
    std::istringstream text(probe.Output());
    std::multiset<std::tuple<int, double, int>> packets;
    int track, size;
    double time;
    for (std::string line; std::getline(text, line);)
      if (std::sscanf(line.c_str(), "%d,%lf,%d", &track, &time, &size) == 3) packets.insert({track, time, size});
    // Without this, two probes that print nothing would count as equal.
    EXPECT_GT(packets.size(), 200u);
    return packets;
  };
  for (const auto& [clip, flags] : {std::pair(h264, "frag_keyframe+delay_moov"),
                                    {h264, "frag_keyframe"}, // which has its first samples in the index
                                    {h264, "frag_keyframe+empty_moov+default_base_moof"},
                                    {vp9, "frag_keyframe+empty_moov+separate_moof"}}) {
    SCOPED_TRACE(flags);
    const std::string source = directory.File("fragmented.mp4");
    Ffmpeg("-i " + clip + " -i " + subtitles + " -map 0 -map 1 -c copy -c:s mov_text -movflags " + flags + " " +
           source);
    ASSERT_EQ(ORVA_BUILD_VIDEO_ON_DEMAND_FILE(source.c_str(), out.c_str(), nullptr), 0u);
    EXPECT_EQ(Content(out).find("moof"), std::string::npos);
    EXPECT_LT(Content(out).find("moov"), Content(out).find("mdat"));
    const auto packets = packetsOf(source);
    EXPECT_EQ(packetsOf(out), packets);
    ExpectNoComplaint(out);
    // The recorder has begun again, and was then cut off.
    std::string bytes = Content(source);
    // What stands before the first fragment is appended once more, as a second beginning with no
    // fragments of its own. The output must have the same packets as without it.
    bytes += bytes.substr(0, bytes.find("moof") - 4);
    ASSERT_EQ(ORVA_BUILD_VIDEO_ON_DEMAND_FILE(directory.Write("a.mp4", bytes).c_str(), out.c_str(), nullptr), 0u);
    EXPECT_EQ(packetsOf(out), packets);
  }
  // A plain file has 32 bits for the time from one sample to the next.
  const std::string paused = directory.File("paused.mp4");
  Ffmpeg("-i " + h264 + " -c copy -movflags frag_keyframe+empty_moov " + paused);
  std::string bytes = Content(paused);
  // The name and version take eight bytes, then the start time follows as 64 bits, big-endian. The
  // byte at 11 is the lowest of its upper half, so the last fragment begins 2 * 2^32 ticks later,
  // more than 32 bits can state.
  bytes.at(bytes.rfind("tfdt") + 11) += 2;
  directory.Write("paused.mp4", bytes);
  ExpectRefusal(1, [&] { return ORVA_BUILD_VIDEO_ON_DEMAND_FILE(paused.c_str(), out.c_str(), nullptr); });
}

TEST_F(FastStart, MakesAPlainFileOfOurFragmentedOne) {
  const std::string source = directory.File("a.fmp4");
  Recorder recorder(7, {.frameRate = 29.97, .bFrames = 2});
  ASSERT_EQ(recorder.Start(source, Direct | ORVA_RECORD_VIDEO_IDEAL_TIME), 0u);
  recorder.Feed(0, 150);
  recorder.Stop();
  ASSERT_EQ(ORVA_BUILD_VIDEO_ON_DEMAND_FILE(source.c_str(), out.c_str(), nullptr), 0u);
  EXPECT_EQ(Content(out).find("moof"), std::string::npos);
  EXPECT_LT(Content(out).find("moov"), Content(out).find("mdat"));
  const MediaFile before = ReadMediaFile(source), after = ReadMediaFile(out);
  ASSERT_TRUE(Plays(after, 1, 1));
  EXPECT_EQ(after.video[0].Numbers(), Counting(0, 150));
  EXPECT_EQ(after.audio[0].samples, before.audio[0].samples);
  EXPECT_NEAR(ToneLag(after.video[0], after.audio[0], recorder.toneFrame), 0, 0.005);
  // Only the source and the output may be there, so no temporary file is left behind.
  EXPECT_EQ(directory.Names().size(), 2u);
}

} // namespace
} // namespace orva::test
