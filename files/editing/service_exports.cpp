// These exports hand a whole file to a companion, for fast start, diagnosis, repair and upload.
#include "companions/ascii.h"
#include "companions/mp4/fast_start.h"
#include "companions/upload/youtube_upload.h"
#include "core/api/export.h"
#include "engine/api/file_repair.h"
#include "files/editing/operation.h"
#include "include/orva/editing.h"
#include "platform/program.h"

using namespace orva;
using namespace orva::editing;

namespace {

// The diagnosis is handed to the host as a plain number, so the internal value and the public one
// must agree.
static_assert(uint32_t(Diagnosis::Damaged) == ORVA_DIAGNOSIS_DAMAGED);

// Case doesn't matter, and the dot isn't part of the test.
bool EndsInMp4(std::string_view name) { return UpperCase(name).ends_with("MP4"); }

Status Repair(const std::string& sourceName, const std::string& outputName) {
  if (const Status failure = CheckIsOtherFile(outputName, sourceName)) return failure;
  return SuccessIf(LUMSDK_FILE_REPAIR(sourceName, outputName), "%s could not be repaired into %s", sourceName,
                   outputName);
}

Status MoveIndex(const std::string& sourceName, const std::string& outputName, const Progress& done) {
  if (const Status failure = CheckIsOtherFile(outputName, sourceName)) return failure;
  return SuccessIf(mp4::QvMP4MoveBox(sourceName, outputName, [&](double share) { done.Set(share); }),
                   "%s could not be rewritten into %s", sourceName, outputName);
}

} // namespace

uint32_t ORVA_BUILD_VIDEO_ON_DEMAND_FILE(const char* sourceName, const char* outputName, double* progress) {
  if (!AreSet(sourceName, outputName)) return status::InvalidArgument;
  return Export([&] {
    WriteLog("ORVA_BUILD_VIDEO_ON_DEMAND_FILE( %s, %s )", sourceName, outputName);
    const bool areMp4 = EndsInMp4(sourceName) && EndsInMp4(outputName);
    // This is asked before WithProgress starts, so the host's value stays 0 when there is nothing
    // to do. Names that don't end in MP4 are refused inside it, which leaves the value at 100.
    // `areMp4` is tested first, so only files with such names are examined here.
    if (areMp4 && mp4::QvMP4IsBoxMoved(sourceName)) {
      Progress(progress).Reset();
      return Fail(status::AlreadyDone, "%s: its index is in front already", sourceName);
    }
    return WithProgress(progress, [&](const Progress& done) {
      if (!areMp4) return Fail(status::NotSupported, "%s: both names must end in MP4", outputName);
      return MoveIndex(sourceName, outputName, done);
    });
  });
}

uint32_t ORVA_UPLOAD_FILE_TO_YOUTUBE(const char* fileName, const char* accessToken, const char* title,
                                     double* progress) {
  if (!AreSet(fileName, accessToken, title)) return status::InvalidArgument;
  return Export([&] {
    return WithProgress(progress, [&](const Progress& done) {
      // The report stops at 99 percent, because the answer is still to come when everything has
      // been sent. WithProgress sets 100 once the upload has returned, with or without success.
      constexpr double AllButTheAnswer = 0.99;
      const auto report = [&](double share) { done.Set(std::min(share, AllButTheAnswer)); };
      return SuccessIf(upload::UploadToYoutube({fileName, accessToken, title}, report), "%s could not be uploaded",
                       fileName);
    });
  });
}

uint32_t ORVA_DIAGNOSE_FILE(const char* fileName, uint32_t* diagnosis) {
  if (!AreSet(fileName, diagnosis)) return status::InvalidArgument;
  // The work returns no status of its own. Whatever the diagnosis finds goes only into
  // `diagnosis`.
  return Export([&] {
    *diagnosis = uint32_t(LUMSDK_FILE_DIAGNOSIS(fileName));
    // This is logged after the work, because it includes the result.
    WriteLog("ORVA_DIAGNOSE_FILE( %s, %d )", fileName, *diagnosis);
  });
}

uint32_t ORVA_DIAGNOSE_FILE_W(const char16_t* fileName, uint32_t* diagnosis) {
  if (!AreSet(fileName, diagnosis)) return status::InvalidArgument;
  // The name is converted to UTF-8 for the diagnosis, while the log takes the wide string as it
  // is.
  return Export([&] {
    *diagnosis = uint32_t(LUMSDK_FILE_DIAGNOSIS(platform::Utf8(fileName)));
    WriteLog("ORVA_DIAGNOSE_FILE_W( %ws, %d )", fileName, *diagnosis);
  });
}

uint32_t ORVA_REPAIR_FILE(const char* sourceName, const char* outputName) {
  if (!AreSet(sourceName, outputName)) return status::InvalidArgument;
  WriteLog("ORVA_REPAIR_FILE( %s, %s )", sourceName, outputName);
  return Export([&] { return Repair(sourceName, outputName); });
}

uint32_t ORVA_REPAIR_FILE_W(const char16_t* sourceName, const char16_t* outputName) {
  if (!AreSet(sourceName, outputName)) return status::InvalidArgument;
  WriteLog("ORVA_REPAIR_FILE_W( %ws, %ws )", sourceName, outputName);
  // Both converted strings live until Repair has returned. From here on, this export does the same
  // as the one for narrow names.
  return Export([&] { return Repair(platform::Utf8(sourceName), platform::Utf8(outputName)); });
}
