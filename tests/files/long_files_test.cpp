// This tests files of an hour, and files that 32 bits can't address. The second kind needs 15 GB in the temporary
// directory.
#include "tests/files/transcoder_host.h"
#include "tests/support/process.h"

namespace orva::test {
namespace {

// Checks that neither length nor size makes a file lose frames or drift out of sync. AnHour loops
// a clip of one minute and sends the result through export, transcoding and merging. LargeFiles
// puts filler behind tiny frames, which passes 4 GB with little encoding, and then plays, exports,
// rebuilds and repairs the recordings. Two more tests need no such recording: one expects a merge
// to be refused for its gaps, the other makes a sparse file. The numbers drawn into the pictures
// tell which frames have survived.
class AnHour : public Editing {
 protected:
  static constexpr int MinuteFrames = 60 * Rate;

  // Repeats one minute over and over, at a sample rate whose packets have no whole number of ticks.
  std::string Minutes(const std::string& name, int count) const {
    const std::string path = directory.File(name);
    // The loop option counts repeats after the first pass, so 62 minutes take 61.
    Ffmpeg("-stream_loop " + std::to_string(count - 1) + " -i " + minute + " " + H264 +
           "-s 64x32 -c:a aac -aac_coder fast -b:a 48k " + path);
    return path;
  }

  // The clip starts again each minute, and so do its numbers: minutes 1 to 61 are 60 runs from 0
  // to MinuteFrames - 1.
  static std::vector<int> Numbers(int firstMinute, int lastMinute) {
    std::vector<int> numbers = Counting(firstMinute * MinuteFrames, (lastMinute - firstMinute) * MinuteFrames);
    for (int& number : numbers) number %= MinuteFrames;
    return numbers;
  }

  const std::string minute = Clip("minute.mov", Baseline + "-c:a pcm_s16le -ac 1 -ar 44100", 60);
};

TEST_F(AnHour, StaysInSyncThroughAnExportAndATranscoding) {
  const std::string hour = Minutes("hour.mp4", 62);
  for (const char* name : {"export.mp4", "export.flv", "export.ts"}) {
    SCOPED_TRACE(name);
    // The hour is cut out of 62 minutes, so there is material before and after it and both cuts
    // fall inside the source.
    ASSERT_EQ(ORVA_EXPORT_FILE(Player(hour), 60, 61 * 60, directory.File(name).c_str(), 0), 0u);
    ExpectSeamless(directory.File(name), Numbers(1, 61));
  }

  // Neither the source nor the output has an index, so nothing may grow.
  Transcoder transcoder(directory.File("export.ts"));
  // The list of progress values would otherwise grow during the run and count as heap of the
  // transcoder.
  transcoder.progress.reserve(61 * MinuteFrames);
  size_t early = 0, late = 0;
  transcoder.onProgress = [&](double percent) {
    // The heap is measured twice: at the first call past 30 percent, when the buffers have had
    // time to fill, and at the first one from 95 percent on. The two may differ by less than 2 MB.
    if (size_t& heap = percent < 95 ? early : late; !heap && percent > 30) heap = HeapBytes();
  };
  const std::string output = directory.File("transcoded.ts");
  ASSERT_EQ(transcoder.Start(output), 0u);
  EXPECT_LT(late, early + (2 << 20));
  const MediaFile file = ReadMediaFile(output);
  ASSERT_TRUE(Plays(file, 1, 1));
  std::vector<int> numbers = file.video[0].Numbers();
  EXPECT_LE(numbers.size(), 60u * MinuteFrames + 2);
  // Up to two frames more than the hour are accepted and cut off here. Missing ones would be
  // filled up with zeros and fail the comparison.
  numbers.resize(60 * MinuteFrames);
  EXPECT_EQ(numbers, Numbers(1, 61));
  ExpectInSync(file);
}

TEST_F(AnHour, StaysInSyncThroughAMergeOfItsMinutes) {
  for (const char* name : {"part.mp4", "part.ts"}) {
    SCOPED_TRACE(name);
    const std::string part = Minutes(name, 1);
    const std::vector<const char*> names(60, part.c_str());
    ASSERT_EQ(ORVA_MERGE_FILES_EX_C(out.c_str(), nullptr, 60, names.data()), 0u);
    ExpectSeamless(out, Numbers(0, 60));
  }
}

class LargeFiles : public Editing {
 protected:
  // 2900 frames of 1.5 MB are 4.35 GB, just beyond the 4.29 GB that 32 bits can address.
  static constexpr int FrameCount = 2900, MostWaiting = 20;
  static constexpr uint64_t FourGigabytes = uint64_t(1) << 32;

  // Records small frames, each with 1.5 MB of filler data behind it.
  void Record(const std::string& path, uint32_t audioFormat) const {
    // The source encodes the small frames and writes no file. Its callback puts the filler behind
    // each packet and passes it to the recorder, which stores it as it is, with audio fed in step.
    Recorder source(8), recorder(7, {.width = 128, .height = 64, .audio = audioFormat});
    // The filler is a unit of its own, of the type that decoders skip: a start code, the type 12,
    // bytes of 0xFF and the closing bit.
    std::vector<uint8_t> filler = {0, 0, 0, 1, 12}, packet;
    filler.resize(1'500'000, 0xFF);
    filler.push_back(0x80);
    int number = 0;
    source.On(ORVA_REGISTER_VIDEO_SHARE_RECORD_CALLBACK, [&](double, uint8_t* data, uint32_t length, uint32_t isKey) {
      if (!data) return;
      packet.assign(data, data + length);
      packet.insert(packet.end(), filler.begin(), filler.end());
      EXPECT_EQ(ORVA_SET_VIDEO_SHARE_RECORD_COMPRESSION_BUFFER(recorder.number, packet.data(), LengthOf(packet), isKey,
                                                               recorder.TimeOf(number)),
                0u);
      EXPECT_EQ(recorder.FeedAudio(number++), 0u);
    });
    recorder.toneFrame = FrameCount - 10;
    ASSERT_EQ(recorder.Start(path), 0u);
    ASSERT_EQ(source.Start("", Direct & ~ORVA_RECORD_FILE), 0u);
    for (int frame = 0; frame < FrameCount; ++frame) {
      ASSERT_EQ(source.FeedFrame(frame), 0u);
      // A recording doesn't wait for a disk that is slower than its source, and keeps 32 MB for it.
      ASSERT_TRUE(WaitUntil([&] {
        // At most 20 frames, or 30 MB, may be waiting, which stays below those 32 MB. Frame 1000,
        // for example, waits until the file is larger than 980 * 1.5 MB.
        return frame < MostWaiting || std::filesystem::file_size(path) > (frame - MostWaiting) * filler.size();
      }));
    }
    source.Stop();
    recorder.Stop();
  }

  // The last frames and the tone lie beyond 4 GB.
  static void ExpectWhole(const std::string& path, int first = 0) {
    EXPECT_GT(std::filesystem::file_size(path), FourGigabytes);
    const MediaFile file = ReadMediaFile(path);
    ASSERT_TRUE(Plays(file, 1, 1));
    EXPECT_EQ(file.video[0].Numbers(), Counting(first, FrameCount - first));
    EXPECT_NEAR(ToneLag(file.video[0], file.audio[0], FrameCount - 10), 0, 0.013);
  }

  static void ExpectToPlayItsEnd(const std::string& path) {
    EXPECT_EQ(Diagnose(path), ORVA_DIAGNOSIS_INTACT);
    Player player(path);
    EXPECT_EQ(player.videoPackets, uint32_t(FrameCount));
    // Frame 2880 lies at about 4.32 GB, so the player gets there only with offsets wider than 32
    // bits.
    ASSERT_EQ(ORVA_SET_FILE_POSITION_EX(player, FrameCount - 20, ORVA_POSITION_FRAMES), 0u);
    ASSERT_TRUE(player.PlayToEnd());
    EXPECT_EQ(player.Numbers(), Counting(FrameCount - 20, 20));
  }
};

TEST_F(LargeFiles, AreRecordedPlayedExportedAndRepaired) {
  for (const auto& [extension, audioFormat] :
       {std::pair<std::string, uint32_t>(".mp4", ORVA_AUDIO_AAC), {".avi", ORVA_AUDIO_PCM}}) {
    SCOPED_TRACE(extension);
    // Each round has its own directory, so the files of one format are deleted before the next is
    // recorded.
    const TemporaryDirectory place;
    const std::string path = place.File("large" + extension), output = place.File("out" + extension);
    ASSERT_NO_FATAL_FAILURE(Record(path, audioFormat));
    ExpectWhole(path);
    ExpectToPlayItsEnd(path);
    // Half a second is 15 frames, and the end lies behind the 96.7 seconds of the recording. The
    // 2885 frames that remain are 4.33 GB, so the output is a large file too.
    ASSERT_EQ(ORVA_EXPORT_FILE(Player(path), 0.5, 99, output.c_str(), 0), 0u);
    ExpectWhole(output, 15);
    if (extension == ".mp4") {
      ASSERT_EQ(ORVA_BUILD_VIDEO_ON_DEMAND_FILE(path.c_str(), output.c_str(), nullptr), 0u);
      ExpectWhole(output);
      ExpectToPlayItsEnd(output);
    }
    std::filesystem::resize_file(path, std::filesystem::file_size(path) - 100); // the cut goes into its index
    EXPECT_EQ(Diagnose(path), ORVA_DIAGNOSIS_DAMAGED);
    ASSERT_EQ(ORVA_REPAIR_FILE(path.c_str(), output.c_str()), 0u);
    ExpectWhole(output);
  }
}

// AVI needs an empty frame for each millisecond of these gaps: 7 GB in all.
TEST_F(LargeFiles, AreNotMadeOfASmallOnesGaps) {
  const std::string source = directory.File("gaps.mkv");
  // Each of the last 49 of the 200 frames comes 3000 seconds after the one before. That makes 147
  // million milliseconds, twice that for the file merged with itself, and 24 bytes for each empty
  // frame and its index entry give the 7 GB.
  Ffmpeg("-f lavfi -i color=s=64x64:r=1000:d=0.2 -vf 'setpts=PTS+max(N-150\\,0)*3000/TB' -fps_mode passthrough " +
         Baseline + source);
  ExpectRefusal(
      1, [&] { return ORVA_MERGE_FILES(source.c_str(), source.c_str(), directory.File("out.avi").c_str(), nullptr); });
}

// The offsets fit into 32 bits until the index stands in front of them.
TEST_F(LargeFiles, FastStartWidensTheOffsets) {
  const std::vector<uint8_t> small = ReadFile(Clip("small.mp4", H264));
  std::string bytes(small.begin(), small.end());
  // Adds to a number of four bytes, the highest first, and returns what it was before. With an
  // amount of 0 it only reads.
  const auto addTo = [&](size_t at, uint32_t amount) {
    uint32_t number = 0;
    for (size_t i = 0; i < 4; ++i) number = number << 8 | uint8_t(bytes[at + i]);
    for (size_t i = 0; i < 4; ++i) bytes[at + i] = char((number + amount) >> (24 - 8 * i));
    return number;
  };
  const size_t media = bytes.find("mdat") + 4, index = bytes.rfind("moov") - 4;
  // The hole puts the index exactly at 4 GB, so each offset of the media before it still fits.
  // Once the index moves to the front, the end of the media is pushed beyond that.
  const uint32_t hole = uint32_t(FourGigabytes - index);
  addTo(media - 8, hole);
  // The count of entries is 8 bytes after the name of the table, and the entries begin after 12.
  // Each must grow by the hole, since the samples move back by that much.
  for (size_t table = index; (table = bytes.find("stco", table + 1)) != bytes.npos;)
    for (uint32_t entry = 0; entry < addTo(table + 8, 0); ++entry) addTo(table + 12 + 4 * entry, hole);
  const std::string path = directory.File("sparse.mp4");
  (std::ofstream(path, std::ios::binary) << bytes.substr(0, media)).seekp(hole, std::ios::cur) << bytes.substr(media);

  ASSERT_EQ(ORVA_BUILD_VIDEO_ON_DEMAND_FILE(path.c_str(), out.c_str(), nullptr), 0u);
  // The wide offsets take 8 bytes instead of 4, so the output has to be larger than its source.
  EXPECT_GT(std::filesystem::file_size(out), std::filesystem::file_size(path));
  ExpectSeamless(out, Counting(0, 100));
}

} // namespace
} // namespace orva::test
