// These objects are a host's view of one archive, and of one worklist server. Any thread may use them: an operation
// works with the conditions that were set when it began.
#pragma once

#include "companions/medical/dicom_network.h"
#include "control/medical/partner.h"
#include "include/orva/dicom.h"

namespace orva {

using medical::CharacterSet;

// Has one condition for each character set, and knows which of them is in use.
template <class Condition>
class Conditions {
 public:
  template <class Change>
  void Set(CharacterSet set, Change change) {
    const std::lock_guard guard(lock);
    change(conditions[size_t(set)]);
    current = set;
  }
  std::pair<Condition, CharacterSet> Get() const {
    const std::lock_guard guard(lock);
    return {conditions[size_t(current)], current};
  }

 private:
  mutable std::mutex lock; // guards the rest
  Condition conditions[2];
  CharacterSet current = CharacterSet::Unicode;
};

struct ResultForm {
  bool namesByTag, allInOne, asJson;
};

class DicomPartner : public MedicalPartner {
 public:
  using MedicalPartner::MedicalPartner;

  Status TestConnection() const;

  HostCallback<ORVA_DICOM_RESULT_CALLBACK_100> latin1Result;
  HostCallback<ORVA_DICOM_RESULT_CALLBACK_192> unicodeResult;

 protected:
  // Each operation has one. The exit waits as long as it exists, since DCMTK then frees its data.
  medical::Peer PeerOfOperation(const char* ourName = nullptr) const;
  template <class Condition, class Search>
  Status RunQuery(Search search, const char* ourAeTitle, const Conditions<Condition>& conditions,
                  ResultForm form) const;
};

class CAVDicomWorkstation final : public DicomPartner {
 public:
  using DicomPartner::DicomPartner;

  // The first of these leaves the series as it is, the second the birth date.
  void SetQueryCondition(CharacterSet set, medical::StudyCondition condition);
  void SetDownloadCondition(CharacterSet set, medical::StudyCondition condition);

  Status Query(const char* ourAeTitle, ResultForm form) const;
  Status Download(const char* ourAeTitle, uint32_t receivePort, const char* directory) const;
  Status UploadDirectory(const char* ourAeTitle, const char* directory, const medical::UploadOptions& options) const;
  Status UploadFile(const char* ourAeTitle, const char* path, const medical::UploadOptions& options) const;

  HostCallback<ORVA_DICOM_STATUS_CALLBACK> downloadStatus, uploadStatus;

 private:
  medical::TransferProgress ProgressTo(const HostCallback<ORVA_DICOM_STATUS_CALLBACK>& callback) const;

  Conditions<medical::StudyCondition> conditions;
};

class CAVDicomWorklist final : public DicomPartner {
 public:
  using DicomPartner::DicomPartner;

  void SetCondition(CharacterSet set, const medical::WorklistCondition& condition);
  Status Query(ResultForm form) const;

 private:
  Conditions<medical::WorklistCondition> conditions;
};

} // namespace orva
