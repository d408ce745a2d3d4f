// A gigabyte of video, converted and sent, must not pass through memory, and four are too much for one file.
#include "include/orva/recording.h"
#include "tests/control/medical/host.h"

#include <sys/resource.h>

namespace orva::test {
namespace {

long PeakMegabytes() {
  rusage usage;
  getrusage(RUSAGE_SELF, &usage);
  return usage.ru_maxrss / 1024;
}

TEST(LongVideo, AGigabyteIsConvertedAndSentInBoundedMemory) {
  const TemporaryDirectory directory;
  const std::string second = directory.File("second.mp4"), mp4 = directory.File("a.mp4"),
                    path = directory.File("a.dcm");
  OutputOf(
      "ffmpeg -v error -f lavfi -i nullsrc=size=640x480:rate=25:duration=1,noise=alls=100:allf=t -pix_fmt yuv420p "
      "-preset ultrafast -qp 10 " +
      second);
  const uintmax_t repeats = (1 << 30) / std::filesystem::file_size(second) + 1;
  OutputOf("ffmpeg -v error -stream_loop " + std::to_string(repeats) + " -i " + second + " -c copy " + mp4);
  const Server receiver("storescp +xa --ignore PORT");

  const long before = PeakMegabytes();
  ASSERT_EQ((Settings(), ORVA_DICOM_MP4_TO_DCM(mp4.c_str(), path.c_str(), nullptr)), 0u);
  ASSERT_GT(std::filesystem::file_size(path), 1u << 30);
  EXPECT_EQ(Workstation(receiver.port).Upload(path), 0u);
  RecordProperty("MegabytesOfGrowth", std::to_string(PeakMegabytes() - before));
  EXPECT_LT(PeakMegabytes() - before, 100);
  ExpectLines(AttributesOf(path), {"NumberOfFrames=" + std::to_string(25 * (repeats + 1))});
}

// The host of two theatres writes the next patient's settings while both record.
TEST(LongVideo, RecordingsGoOnInOtherFilesUnderTheirOwnNames) {
  const TemporaryDirectory directory;
  OutputOf("ffmpeg -v error -f lavfi -i testsrc=size=128x96 -frames:v 1 -pix_fmt yuv420p " + directory.File("a.h264"));
  std::vector<uint8_t> frame = ReadFile(directory.File("a.h264"));
  const uint8_t filler[] = {0, 0, 0, 1, 12};
  frame.insert(frame.end(), std::begin(filler), std::end(filler));
  frame.resize(16 << 20, 0xFF);
  frame.back() = 0x80;

  const Settings held;
  for (uint32_t theatre : {0, 1}) {
    held.Write("[DCM_INFO]\nPatientID=" + std::to_string(theatre) + "\n");
    ASSERT_EQ(ORVA_SET_VIDEO_SHARE_RECORD_PROPERTY(theatre, ORVA_ENCODER_SOFTWARE, ORVA_VIDEO_H264, ORVA_COLOR_YV12,
                                                   128, 96, 25, 0, 0, 0, 1, 0, 0, 0, 0, 0),
              0u);
    ASSERT_EQ(ORVA_START_SHARE_RECORD(theatre, directory.File(std::to_string(theatre) + ".dcm").c_str(),
                                      ORVA_RECORD_FILE | ORVA_RECORD_VIDEO_ONLY, 0, 0, 0, 0, nullptr),
              0u);
  }
  for (int i = 0; i < 256; ++i) {
    held.Write("[DCM_INFO]\nPatientID=next " + std::to_string(i) + "\n");
    for (uint32_t theatre : {0, 1})
      ORVA_SET_VIDEO_SHARE_RECORD_COMPRESSION_BUFFER(theatre, frame.data(), uint32_t(frame.size()), 1, 1 + i / 25.0);
  }
  for (uint32_t theatre : {0, 1}) ORVA_STOP_SHARE_RECORD(theatre, 0, 120000); // a slow disk may have lost frames
  for (const std::string theatre : {"0", "1"})
    for (const std::string number : {"1", "2"}) {
      const std::string path = directory.File(theatre + (number == "1" ? ".dcm" : ".1.dcm"));
      EXPECT_FALSE(FrameOf(path).pixels.empty()) << path;
      ExpectLines(AttributesOf(path), {"PatientID=" + theatre, "InstanceNumber=" + number});
    }
  EXPECT_TRUE(BelongTogether(directory.Path() + "/*.dcm"));
}

} // namespace
} // namespace orva::test
