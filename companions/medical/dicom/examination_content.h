// This is what an Examination has found in [DCM_INFO] of the DICOM.INI beside the host program.
#pragma once

#include "companions/medical/dicom/toolkit.h"
#include "companions/medical/examination.h"

namespace orva::medical {

struct Examination::Content {
  std::mutex lock;       // guards the attributes: even to copy them moves a cursor in their list
  DcmDataset attributes; // of the patient, the study, the series and the equipment
  bool hasNamedSeries = false;
  std::string stillsSeriesUid; // for snapshots beside a recording, whose series has another kind of object
  std::string annotations;     // the METADATA setting
};

// Counts the series of a study, or the instances of a series, that the host has named. Viewers sort by these numbers.
uint32_t NextIn(const std::string& uid);

// Copies the attributes of the patient and the study, which all objects of a study have alike.
void CopyPatientAndStudy(DcmItem& from, DcmItem& to);

} // namespace orva::medical
