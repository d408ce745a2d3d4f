/*
 * Asks a DICOM peer for studies, series and worklist entries and turns its answers into text.
 * QueryStudies and QueryWorklist open an association of their own, fill a dataset with keys and
 * format the matches, while FindStudies and FindSeries work on an association that their caller
 * has already requested. All these queries pass through Find, which sends the keys and collects
 * one match per pending response until a final status comes. A study query with a modality may be
 * followed by series queries on the same association. Echo only tests whether the peer answers.
 */
#include "companions/medical/dicom/query.h"

#include "companions/medical/dicom/dataset_text.h"
#include "companions/medical/text.h"
#include "companions/net/encoding.h"

namespace orva::medical {
namespace {

constexpr size_t MaxMatches = 50000; // of one query; archives set their own limit far lower

// Text for any other character set passes unchanged and must then be UTF-8, as PutPatientKeys
// declares ISO_IR 192 for it.
std::string Encode(const std::string& text, CharacterSet characterSet) {
  return characterSet == CharacterSet::Latin1 ? ToLatin1(text) : text;
}

// Serves study and worklist conditions alike, which share the names of these three members. A key
// without a value sets no condition but asks the archive to return that attribute.
void PutPatientKeys(DcmItem& keys, const auto& condition, CharacterSet characterSet) {
  Put(keys, {{DCM_SpecificCharacterSet, characterSet == CharacterSet::Latin1 ? "ISO_IR 100" : "ISO_IR 192"},
             {DCM_PatientID, Encode(condition.patientId, characterSet)},
             {DCM_PatientName, Encode(condition.patientName, characterSet)},
             {DCM_AccessionNumber, Encode(condition.accessionNumber, characterSet)},
             {DCM_PatientBirthDate},
             {DCM_PatientSex},
             {DCM_StudyInstanceUID},
             {DCM_ReferringPhysicianName}});
}

// An archive need not know ModalitiesInStudy, and then ignores the condition. The modality of a series it must know.
Result KeepStudiesOfModality(Association& association, const std::string& modalities, Matches* studies) {
  for (auto study = studies->begin(); study != studies->end();) {
    Matches series;
    // A study whose answer fills ModalitiesInStudy is kept as it is. Just the others cost further
    // queries.
    const bool isUnchecked = TextOf(*study, DCM_ModalitiesInStudy).empty();
    // The modalities are alternatives: for CT\MR both queries append to the same list, and the
    // study stays if either finds a series.
    for (const std::string_view modality : net::Split(isUnchecked ? std::string_view(modalities) : "", '\\')) {
      const Result result =
          FindSeries(association, TextOf(*study, DCM_StudyInstanceUID), "", std::string(modality), &series);
      if (result != Result::Done) return result;
    }
    // Erasing returns the study behind the erased one, so the loop advances in both cases.
    study = isUnchecked && series.empty() ? studies->erase(study) : std::next(study);
  }
  return Result::Done;
}

std::vector<std::string> Format(Matches& matches, const QueryForm& form) {
  std::vector<std::string> texts;
  for (DcmDataset& match : matches)
    texts.push_back(form.isJson ? ToJson(match, form.characterSet) : ToLines(match, form.namesByTag));
  // Without matches this returns no text at all, whereas joining returns one: "[]" for JSON,
  // otherwise an empty one.
  if (!form.joinsMatches) return texts;
  std::string all;
  for (const std::string& text : texts) all.append(all.empty() ? "" : form.isJson ? "," : "\n").append(text);
  return {form.isJson ? "[" + all + "]" : all};
}

} // namespace

Result Echo(const Peer& peer) {
  Association association(peer);
  if (const Result result = association.Request({{UID_VerificationSOPClass}}); result != Result::Done) return result;
  Message request(DIMSE_C_ECHO_RQ), response;
  // The context exists only after the peer has accepted the association, so this must follow
  // Request.
  request.context = association.FindContext(UID_VerificationSOPClass);
  T_DIMSE_C_EchoRQ& echo = request.msg.CEchoRQ;
  echo.MessageID = association.BeginRequest();
  echo.DataSetType = DIMSE_DATASET_NULL;
  CopyText(echo.AffectedSOPClassUID, UID_VerificationSOPClass);
  if (const Result result = association.Send(request); result != Result::Done) return result;
  if (const Result result = association.Receive(&response); result != Result::Done) return result;
  const T_DIMSE_C_EchoRSP& answer = response.msg.CEchoRSP;
  // The command is compared first because `answer` is one view of a union, and its fields mean
  // something only for a C-ECHO response.
  if (response.CommandField != DIMSE_C_ECHO_RSP || answer.MessageIDBeingRespondedTo != echo.MessageID)
    return association.Break("the response is not to our C-ECHO");
  association.EndRequest();
  return answer.DimseStatus == STATUS_Success ? Result::Done : association.Refusal("C-ECHO", answer.DimseStatus);
}

// The association must have been requested with `classUid`. Matches that came before a failure
// stay in the list, so callers have to look at the result first.
Result Find(Association& association, const char* classUid, DcmDataset& keys, Matches* matches) {
  Message request(DIMSE_C_FIND_RQ);
  request.context = association.FindContext(classUid);
  T_DIMSE_C_FindRQ& find = request.msg.CFindRQ;
  find.MessageID = association.BeginRequest();
  find.DataSetType = DIMSE_DATASET_PRESENT;
  CopyText(find.AffectedSOPClassUID, classUid);
  if (const Result result = association.Send(request, &keys); result != Result::Done) return result;

  // One budget serves all responses of the query, so it bounds them together and not one by one.
  AnswerBudget budget;
  // The limit is inclusive to leave room for the final response: 50000 matches take 50001 turns.
  for (size_t responses = 0; responses <= MaxMatches; ++responses) {
    Message response;
    if (const Result result = association.Receive(&response); result != Result::Done) return result;
    const T_DIMSE_C_FindRSP& answer = response.msg.CFindRSP;
    if (response.CommandField != DIMSE_C_FIND_RSP || answer.MessageIDBeingRespondedTo != find.MessageID)
      return association.Break("the response is not to our C-FIND");
    // A list of none or one, so that the dataset can later be moved over as a node.
    Matches match;
    // The dataset is read before the status is looked at. It follows the response on the
    // association, and if left there it would be taken for the next message.
    if (answer.DataSetType != DIMSE_DATASET_NULL)
      if (const Result result = association.ReceiveDataset(response, &match.emplace_back(), budget);
          result != Result::Done)
        return result;
    // Any status that isn't pending is the last response. A dataset that came with it is dropped.
    if (!DICOM_PENDING_STATUS(answer.DimseStatus)) {
      association.EndRequest();
      return answer.DimseStatus == STATUS_Success ? Result::Done : association.Refusal("C-FIND", answer.DimseStatus);
    }
    // Splicing relinks the node, so no dataset is copied. A pending response without a dataset
    // adds nothing but still counts toward the limit.
    matches->splice(matches->end(), match);
  }
  return association.Break("too many matches");
}

Result FindStudies(Association& association, const StudyCondition& condition, CharacterSet characterSet,
                   Matches* matches) {
  DcmDataset keys;
  PutPatientKeys(keys, condition, characterSet);
  // PutPatientKeys has put the birth date and the study UID without values; here they are put
  // again with the conditions of a study query.
  Put(keys, {{DCM_QueryRetrieveLevel, "STUDY"},
             {DCM_PatientBirthDate, condition.birthDate},
             {DCM_StudyDate, condition.studyDate},
             {DCM_ModalitiesInStudy, condition.modality},
             {DCM_StudyInstanceUID, condition.studyUid},
             {DCM_StudyTime},
             {DCM_StudyID},
             {DCM_StudyDescription},
             {DCM_NumberOfStudyRelatedSeries},
             {DCM_NumberOfStudyRelatedInstances}});
  const Result result = Find(association, StudyQueryClass, keys, matches);
  // A blank modality sets no condition, so there is nothing to check afterwards.
  if (result != Result::Done || net::Trim(condition.modality).empty()) return result;
  return KeepStudiesOfModality(association, condition.modality, matches);
}

Result FindSeries(Association& association, const std::string& studyUid, const std::string& seriesUid,
                  const std::string& modality, Matches* matches) {
  DcmDataset keys;
  Put(keys, {{DCM_QueryRetrieveLevel, "SERIES"},
             {DCM_StudyInstanceUID, studyUid},
             {DCM_SeriesInstanceUID, seriesUid},
             {DCM_Modality, modality},
             {DCM_NumberOfSeriesRelatedInstances}});
  return Find(association, StudyQueryClass, keys, matches);
}

// `results` is written only after full success. If a later series query fails, the studies found
// so far are discarded.
Result QueryStudies(const Peer& peer, const StudyCondition& condition, const QueryForm& form,
                    std::vector<std::string>* results) {
  Association association(peer);
  Matches matches;
  Result result = association.Request({{StudyQueryClass}});
  if (result == Result::Done) result = FindStudies(association, condition, form.characterSet, &matches);
  if (result == Result::Done) *results = Format(matches, form);
  return result;
}

Result QueryWorklist(const Peer& peer, const WorklistCondition& condition, const QueryForm& form,
                     std::vector<std::string>* results) {
  constexpr const char* WorklistClass = UID_FINDModalityWorklistInformationModel;
  Association association(peer);
  if (const Result result = association.Request({{WorklistClass}}); result != Result::Done) return result;
  DcmDataset keys;
  PutPatientKeys(keys, condition, form.characterSet);
  Put(keys, {{DCM_RequestedProcedureID, Encode(condition.requestedProcedureId, form.characterSet)},
             {DCM_RequestedProcedureDescription},
             {DCM_RequestingPhysician},
             {DCM_AdmissionID}});
  // The conditions on the appointment belong in an item of this sequence, while those on the
  // patient stay at the top level.
  AddItem(keys, DCM_ScheduledProcedureStepSequence,
          {{DCM_ScheduledProcedureStepStartDate, condition.date},
           {DCM_Modality, condition.modality},
           {DCM_ScheduledStationAETitle, condition.stationAeTitle},
           {DCM_ScheduledProcedureStepStartTime, condition.time},
           {DCM_ScheduledPerformingPhysicianName, Encode(condition.physician, form.characterSet)},
           {DCM_ScheduledProcedureStepDescription},
           {DCM_ScheduledProcedureStepID},
           {DCM_ScheduledProcedureStepLocation}});
  Matches matches;
  const Result result = Find(association, WorklistClass, keys, &matches);
  if (result == Result::Done) *results = Format(matches, form);
  return result;
}

} // namespace orva::medical
