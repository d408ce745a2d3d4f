#include "control/medical/dicom_objects.h"

#include "companions/medical/text.h"
#include "core/runtime/background.h"
#include "include/orva/dicom.h"
#include "platform/program.h"

namespace orva {
namespace {

template <class Partner>
void AbandonAll() {
  for (const auto& partner : Handles<Partner>().All()) partner->Abandon();
}

void EndOperationsAtUnload() {
  AbandonAll<CAVDicomWorkstation>();
  AbandonAll<CAVDicomWorklist>();
}
const LoadStep endAtUnload(UnloadWaitOrder - 1, nullptr, EndOperationsAtUnload);

} // namespace

medical::Peer DicomPartner::PeerOfOperation(const char* ourName) const {
  medical::Peer result = PeerFor(ourName);
  result.isAborted = [isAborted = std::move(result.isAborted), work = std::make_shared<HostWork>()] {
    return isAborted();
  };
  return result;
}

Status DicomPartner::TestConnection() const {
  if (medical::Echo(PeerOfOperation()) == medical::Result::Done) return status::Success;
  return Fail(status::WrongState, "the DICOM partner does not answer an echo");
}

template <class Condition, class Search>
Status DicomPartner::RunQuery(Search search, const char* ourAeTitle, const Conditions<Condition>& conditions,
                              ResultForm form) const {
  const auto [condition, set] = conditions.Get();
  std::vector<std::string> results;
  const medical::Result result =
      search(PeerOfOperation(ourAeTitle), condition, {set, form.asJson, form.namesByTag, form.allInOne}, &results);
  const auto deliver = [&](const auto& callback, const auto& text) {
    host.Call(callback, text.c_str(), uint32_t(text.size()));
  };
  for (const std::string& text : results)
    if (set == CharacterSet::Latin1)
      deliver(latin1Result, medical::ToLatin1(text));
    else
      deliver(unicodeResult, platform::Utf16(text));
  return StatusOfTransfer(result);
}

// ---- CAVDicomWorkstation

void CAVDicomWorkstation::SetQueryCondition(CharacterSet set, medical::StudyCondition condition) {
  conditions.Set(set, [&](medical::StudyCondition& stored) {
    condition.seriesUid = stored.seriesUid;
    stored = std::move(condition);
  });
}

void CAVDicomWorkstation::SetDownloadCondition(CharacterSet set, medical::StudyCondition condition) {
  conditions.Set(set, [&](medical::StudyCondition& stored) {
    condition.birthDate = stored.birthDate;
    stored = std::move(condition);
  });
}

Status CAVDicomWorkstation::Query(const char* ourAeTitle, ResultForm form) const {
  return RunQuery(medical::QueryStudies, ourAeTitle, conditions, form);
}

Status CAVDicomWorkstation::Download(const char* ourAeTitle, uint32_t receivePort, const char* directory) const {
  auto [condition, set] = conditions.Get();
  condition.birthDate.clear(); // for queries only
  return StatusOfTransfer(medical::Download(PeerOfOperation(ourAeTitle), condition, set, receivePort, directory,
                                            ProgressTo(downloadStatus)));
}

Status CAVDicomWorkstation::UploadDirectory(const char* ourAeTitle, const char* directory,
                                            const medical::UploadOptions& options) const {
  return StatusOfTransfer(
      medical::UploadDirectory(PeerOfOperation(ourAeTitle), directory, options, ProgressTo(uploadStatus)));
}

Status CAVDicomWorkstation::UploadFile(const char* ourAeTitle, const char* path,
                                       const medical::UploadOptions& options) const {
  return StatusOfTransfer(medical::UploadFile(PeerOfOperation(ourAeTitle), path, options, ProgressTo(uploadStatus)));
}

medical::TransferProgress CAVDicomWorkstation::ProgressTo(
    const HostCallback<ORVA_DICOM_STATUS_CALLBACK>& callback) const {
  return [this, &callback](const medical::Transfer& transfer) {
    const double percent = transfer.total ? 100.0 * transfer.done / transfer.total : 0;
    const uint32_t state = transfer.hasFailed ? ORVA_DICOM_FILE_FAILED : ORVA_DICOM_FILE_DONE;
    return host.Call(callback, transfer.path.c_str(), transfer.instanceUid.c_str(), transfer.done, transfer.total,
                     percent, state) != ORVA_DICOM_CANCEL;
  };
}

// ---- CAVDicomWorklist

void CAVDicomWorklist::SetCondition(CharacterSet set, const medical::WorklistCondition& condition) {
  conditions.Set(set, [&](medical::WorklistCondition& stored) { stored = condition; });
}

Status CAVDicomWorklist::Query(ResultForm form) const {
  return RunQuery(medical::QueryWorklist, nullptr, conditions, form);
}

} // namespace orva
