// A gigabyte of video, converted and sent, must not pass through memory.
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

} // namespace
} // namespace orva::test
