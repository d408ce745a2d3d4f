// Writes a dataset as text for the host. That is UTF-8, whatever character set the dataset has.
#pragma once

#include "companions/medical/dicom/toolkit.h"
#include "companions/medical/dicom_files.h"

namespace orva::medical {

std::string ToJson(DcmItem& dataset, CharacterSet characterSet);

// Writes lines like "PatientID=42\n", and inside sequences "ScheduledProcedureStepSequence[0].Modality=ES\n". With
// names by tag, the first is "00100020=42\n".
std::string ToLines(DcmItem& dataset, bool namesByTag);

} // namespace orva::medical
