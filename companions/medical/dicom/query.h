// Asks an archive by C-FIND in its Study Root model, as queries and downloads need it.
#pragma once

#include "companions/medical/dicom/association.h"
#include "companions/medical/dicom_network.h"

#include <list>

namespace orva::medical {

inline constexpr char StudyQueryClass[] = UID_FINDStudyRootQueryRetrieveInformationModel;

using Matches = std::list<DcmDataset>;

// These append to `matches`.
Result Find(Association& association, const char* classUid, DcmDataset& keys, Matches* matches);
Result FindStudies(Association& association, const StudyCondition& condition, CharacterSet characterSet,
                   Matches* matches);
// An empty `seriesUid` or `modality` matches all.
Result FindSeries(Association& association, const std::string& studyUid, const std::string& seriesUid,
                  const std::string& modality, Matches* matches);

} // namespace orva::medical
