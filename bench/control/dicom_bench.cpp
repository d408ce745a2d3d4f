// Measures the upload of a directory, by Orva and by storescu in turn, to a storescp that throws the files away. Both
// of these run without Nagle's algorithm, which would cost them some 40 ms a file.
#include "bench/checks.h"
#include "include/orva/dicom.h"
#include "include/orva/utilities.h"
#include "tests/support/child_process.h"
#include "tests/support/patterns.h"
#include "tests/support/tcp_peer.h"
#include "tests/support/temporary_directory.h"
#include "tests/support/wait.h"

#include <cstdio>

using namespace orva::test;
using orva::bench::Require;

namespace {

// Writes numbered copies of one snapshot into a temporary directory, then times sending the whole
// directory to a receiver on this machine, through the library and through the storescu program
// alternately. The receiver is started first, and its port has to be open before Compare runs,
// once with many small images and once with few large ones. The files are made and the workstation
// is created outside the timed closures, so that the figures cover the uploads alone.
template <class Work>
double SecondsOf(Work work) {
  const auto start = std::chrono::steady_clock::now();
  work();
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

void Compare(uint16_t port, int files, int width, int height) {
  const TemporaryDirectory directory;
  std::vector<uint8_t> frame = NumberedFrame(ORVA_COLOR_YV12, width, height, 1);
  for (int i = 0; i < files; ++i)
    Require(!ORVA_SNAPSHOT_BUFFER_TO_BMP_EX(directory.File(std::to_string(i) + ".dcm").c_str(), ORVA_COLOR_YV12,
                                            frame.data(), width, height, 0, 0, 0, 0, 0, 0, 0, 0, 0, nullptr, nullptr,
                                            nullptr, nullptr),
            "snapshot");
  void* archive = nullptr;
  Require(!ORVA_CREATE_DICOM_WORKSTATION("127.0.0.1", port, "STORE", "ORVA", &archive), "create");
  const std::string rival = "env TCP_NODELAY=1 storescu +sd 127.0.0.1 " + std::to_string(port) + " " + directory.Path();
  // The least of five runs counts for each side, as other work on the machine can only add time.
  // The start of 1e9 seconds gives way to the first run.
  double ours = 1e9, theirs = 1e9;
  for (int run = 0; run < 5; ++run) {
    ours = std::min(
        ours, SecondsOf([&] {
          Require(!ORVA_START_DICOM_UPLOAD_FOLDER_OPERATION(archive, nullptr, directory.Path().c_str(), 0, 0, 0),
                  "upload");
        }));
    // The child is created inside the closure, so the rival's time includes its start and its
    // exit.
    theirs = std::min(theirs, SecondsOf([&] { Require(ChildProcess(rival).Wait() == 0, "storescu"); }));
  }
  ORVA_DESTROY_DICOM_WORKSTATION(archive);
  std::printf("%4d files of %4d x %4d: Orva %.3f s, storescu %.3f s, ratio %.2f\n", files, width, height, ours, theirs,
              ours / theirs);
}

} // namespace

int main() {
  const uint16_t port = FreePort();
  const ChildProcess receiver("env TCP_NODELAY=1 storescp --ignore " + std::to_string(port));
  Require(WaitUntil([&] { return IsPortOpen(port); }), "storescp");
  Compare(port, 1000, 128, 128);
  Compare(port, 60, 1920, 1080);
}
