// Speaks DICOM over TCP, as the user of an archive's or a worklist server's services.
#pragma once

#include "companions/medical/dicom_files.h"

namespace orva::medical {

// An empty text matches everything.
struct StudyCondition {
  std::string patientId, patientName, accessionNumber, studyDate, modality, birthDate, studyUid;
  std::string seriesUid; // for downloads only
};

struct WorklistCondition {
  std::string patientId, patientName, accessionNumber;
  std::string date, modality, stationAeTitle, time, physician; // the scheduled step's
  std::string requestedProcedureId;
};

struct QueryForm {
  CharacterSet characterSet; // that the condition is sent in, and that the results must fit
  bool isJson;               // else lines of Keyword=value
  bool namesByTag;           // tags in place of keywords, in lines
  bool joinsMatches;         // into one result: a JSON array, or lines with an empty one between matches
};

struct Transfer {
  const std::string &path, &instanceUid;
  uint32_t done, total; // files, this one included
  bool hasFailed;
};
using TransferProgress = std::function<bool(const Transfer&)>; // called after each file; false cancels

struct UploadOptions {
  bool isRecursive = false;
  bool mayDecompress = false; // a file whose transfer syntax the archive refuses
  bool goesOnAfterFailure = false;
};

Result Echo(const Peer& peer);

// There are results only when the whole query has succeeded.
Result QueryStudies(const Peer& peer, const StudyCondition& condition, const QueryForm& form,
                    std::vector<std::string>* results);
Result QueryWorklist(const Peer& peer, const WorklistCondition& condition, const QueryForm& form,
                     std::vector<std::string>* results);

// Uses C-GET, or C-MOVE to our `receivePort` when that is not 0.
Result Download(const Peer& peer, const StudyCondition& condition, CharacterSet characterSet, uint32_t receivePort,
                const std::string& directory, const TransferProgress& progress);

Result UploadFile(const Peer& peer, const std::string& path, const UploadOptions& options,
                  const TransferProgress& progress);
// Passes over files that are not DICOM. The result is that of the first file that failed.
Result UploadDirectory(const Peer& peer, const std::string& directory, const UploadOptions& options,
                       const TransferProgress& progress);

} // namespace orva::medical
