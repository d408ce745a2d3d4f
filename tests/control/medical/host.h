// The medical tests share these outside programs, settings, and files to work on.
#pragma once

#include "include/orva/dicom.h"
#include "include/orva/utilities.h"
#include "tests/support/child_process.h"
#include "tests/support/paths.h"
#include "tests/support/patterns.h"
#include "tests/support/tcp_peer.h"
#include "tests/support/temporary_directory.h"
#include "tests/support/wait.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/file.h>

namespace orva::test {

using testing::HasSubstr;
using testing::Not;

inline const std::string Python =
    "env PYTHONUTF8=1 /usr/bin/python3 -W ignore " + SourcePath("tests/control/medical/peers/");
inline const std::string Samples = "/usr/lib/python3/dist-packages/pydicom/data/";

inline std::string OutputOf(const std::string& command) {
  ChildProcess program(command);
  EXPECT_EQ(program.Wait(), 0) << command << "\n" << program.Output();
  return program.Output();
}

inline std::string AttributesOf(const std::string& paths) {
  return OutputOf(Python + "read_dicom.py attributes " + paths);
}

inline void ExpectLines(const std::string& text, std::initializer_list<std::string> lines) {
  for (const std::string& line : lines) EXPECT_THAT("\n" + text, HasSubstr("\n" + line + "\n"));
}

inline testing::AssertionResult IsValidDicom(const std::string& path) {
  ChildProcess validator("dciodvfy " + path);
  if (validator.Wait() == 0 && validator.Output().find("Error") == std::string::npos)
    return testing::AssertionSuccess();
  return testing::AssertionFailure() << path << "\n" << validator.Output();
}

// Returns whether the files agree on their patients, studies and series.
inline testing::AssertionResult BelongTogether(const std::string& paths) {
  ChildProcess validator("dcentvfy " + paths);
  if (validator.Wait() == 0 && validator.Output().find("Error") == std::string::npos)
    return testing::AssertionSuccess();
  return testing::AssertionFailure() << validator.Output();
}

// This runs a program that listens. PORT in its command stands for the port.
struct Server {
  explicit Server(std::string command, uint16_t port = FreePort())
      : port(port), process(command.replace(command.find("PORT"), 4, std::to_string(port))) {
    EXPECT_TRUE(WaitUntil([&] { return IsPortOpen(port); })) << process.Output();
  }
  const uint16_t port;
  ChildProcess process;
};

// While this lives, the library has little patience with a peer, for the cases that are to run out of it.
struct ShortTimeout {
  explicit ShortTimeout(bool isWanted, const char* milliseconds = "500") {
    if (isWanted) setenv("ORVA_MEDICAL_TIMEOUT_MS", milliseconds, 1);
  }
  ~ShortTimeout() { unsetenv("ORVA_MEDICAL_TIMEOUT_MS"); }
};

// This writes the DICOM.INI beside the test program. Tests that run in parallel take turns with it, so keep it briefly.
class Settings {
 public:
  explicit Settings(const std::string& lines = "") : file(open(path.c_str(), O_WRONLY | O_CREAT | O_CLOEXEC, 0644)) {
    flock(file, LOCK_EX);
    std::ofstream(path) << "[DCM_INFO]\n" << lines;
  }
  ~Settings() {
    flock(file, LOCK_UN);
    close(file);
  }
  void Write(const std::string& contents) const { std::ofstream(path) << contents; }

 private:
  const std::filesystem::path path = std::filesystem::read_symlink("/proc/self/exe").replace_filename("DICOM.INI");
  const int file;
};

// Writes the numbered frame as BMP, JPEG or DICOM, as the name says.
inline uint32_t Snap(const std::string& path, uint32_t number, int width = 128, int height = 64) {
  std::vector<uint8_t> frame = NumberedFrame(ORVA_COLOR_YV12, 128, 64, number);
  if (path.ends_with("bmp"))
    return ORVA_SNAPSHOT_BUFFER_TO_BMP_EX(path.c_str(), ORVA_COLOR_YV12, frame.data(), 128, 64, 0, 0, 0, 0, 0, width,
                                          height, 0, 0, nullptr, nullptr, nullptr, nullptr);
  return ORVA_SNAPSHOT_BUFFER_TO_JPG_EX(path.c_str(), ORVA_COLOR_YV12, frame.data(), 128, 64, 0, 0, 0, 0, 0, width,
                                        height, 90, 0, 0, nullptr, nullptr, nullptr, nullptr);
}

// Returns an empty frame when it fails.
inline RgbFrame FrameOf(const std::string& path, uint32_t frame = 0) {
  uint32_t size = 0, width = 0, height = 0;
  if (ORVA_DICOM_DCM_TO_BUF(path.c_str(), nullptr, &size, nullptr, nullptr, frame) != ORVA_STATUS_BUFFER_TOO_SMALL)
    return {};
  std::vector<uint8_t> pixels(size);
  if (ORVA_DICOM_DCM_TO_BUF(path.c_str(), pixels.data(), &size, &width, &height, frame)) return {};
  for (size_t i = 0; i < pixels.size(); i += 3) std::swap(pixels[i], pixels[i + 2]);
  return {int(width), int(height), pixels};
}

// Collects what the callbacks report.
class Workstation {
 public:
  struct File {
    std::string path, uid;
    uint32_t done, total;
    double percent;
    uint32_t state;
  };

  explicit Workstation(uint16_t port, const char* theirTitle = "ARCHIVE", const char* host = "localhost") {
    EXPECT_EQ(ORVA_CREATE_DICOM_WORKSTATION(host, port, theirTitle, "ORVA", &handle), 0u);
    ORVA_REGISTER_DICOM_QUERY_RESULT_CALLBACK_100(handle, Collect<char>, &latin1);
    ORVA_REGISTER_DICOM_QUERY_RESULT_CALLBACK_192(handle, Collect<char16_t>, &unicode);
    ORVA_REGISTER_DICOM_DOWNLOAD_STATUS_CALLBACK(handle, OnFile, this);
    ORVA_REGISTER_DICOM_UPLOAD_STATUS_CALLBACK(handle, OnFile, this);
  }
  ~Workstation() { ORVA_DESTROY_DICOM_WORKSTATION(handle); }

  template <class Letter>
  static void Collect(void*, const Letter* text, uint32_t length, void* results) {
    EXPECT_EQ(text[length], 0);
    static_cast<std::vector<std::basic_string<Letter>>*>(results)->emplace_back(text, length);
  }

  uint32_t Query(bool namesByTag = false, bool allInOne = false, bool asJson = false) {
    latin1.clear(), unicode.clear();
    return ORVA_START_DICOM_QUERY_OPERATION(handle, nullptr, namesByTag, allInOne, asJson);
  }
  uint32_t Download(const std::string& directory, uint32_t port = ORVA_DICOM_USE_C_GET) {
    files.clear();
    return ORVA_START_DICOM_DOWNLOAD_OPERATION(handle, nullptr, port, directory.c_str());
  }
  uint32_t Upload(const std::string& path, bool mayDecompress = false) {
    files.clear();
    return ORVA_START_DICOM_UPLOAD_FILE_OPERATION(handle, nullptr, path.c_str(), mayDecompress);
  }
  uint32_t UploadAll(const std::string& directory, bool isRecursive = false, bool mayDecompress = false,
                     bool goesOn = false) {
    files.clear();
    return ORVA_START_DICOM_UPLOAD_FOLDER_OPERATION(handle, nullptr, directory.c_str(), isRecursive, mayDecompress,
                                                    goesOn);
  }
  void WantPatient(const char* id, const char* modality = nullptr, const char* series = nullptr) {
    ORVA_SET_DICOM_DOWNLOAD_OPERATION_CONDITION_100(handle, id, nullptr, nullptr, nullptr, modality, nullptr, series);
  }

  void* handle = nullptr;
  std::vector<std::string> latin1;
  std::vector<std::u16string> unicode;
  std::vector<File> files;
  std::function<uint32_t()> afterFile = [] { return uint32_t(ORVA_DICOM_CONTINUE); };

 private:
  static uint32_t OnFile(void* handle, const char* path, const char* uid, uint32_t done, uint32_t total, double percent,
                         uint32_t state, void* user) {
    Workstation& self = *static_cast<Workstation*>(user);
    EXPECT_EQ(handle, self.handle);
    self.files.push_back({path, uid, done, total, percent, state});
    return self.afterFile();
  }
};

} // namespace orva::test
