// Archives often refuse to retrieve by anything but UIDs, so a download first asks what matches and then retrieves
// that.
#include "companions/medical/dicom/query.h"
#include "companions/medical/new_file.h"
#include "companions/net/encoding.h"

#include <algorithm>
#include <span>

#include <poll.h>

namespace orva::medical {
namespace {

constexpr char GetClass[] = UID_GETStudyRootQueryRetrieveInformationModel;
constexpr char MoveClass[] = UID_MOVEStudyRootQueryRetrieveInformationModel;
constexpr size_t MaxSenders = 8; // associations at our port at one time

// ---- What to retrieve

struct Target {
  std::string studyUid, seriesUid; // no series: the whole study
  uint32_t files;                  // as far as the archive tells
};

bool MatchesEverything(const StudyCondition& condition) {
  const std::string all = condition.patientId + condition.patientName + condition.accessionNumber +
                          condition.studyDate + condition.modality + condition.studyUid + condition.seriesUid;
  return all.find_first_not_of("* -") == std::string::npos;
}

uint32_t NumberOf(DcmItem& match, const DcmTagKey& tag) {
  return net::ParseNumber<uint32_t>(net::Trim(TextOf(match, tag))).value_or(0);
}

// An archive need not state its counts, nor answer for single images: then the total grows with the download.
uint32_t CountFiles(Association& association, const std::string& studyUid, DcmItem& series) {
  if (const uint32_t stated = NumberOf(series, DCM_NumberOfSeriesRelatedInstances)) return stated;
  DcmDataset keys;
  Put(keys, {{DCM_QueryRetrieveLevel, "IMAGE"},
             {DCM_StudyInstanceUID, studyUid},
             {DCM_SeriesInstanceUID, TextOf(series, DCM_SeriesInstanceUID)},
             {DCM_SOPInstanceUID}});
  Matches images;
  return Find(association, StudyQueryClass, keys, &images) == Result::Done ? uint32_t(images.size()) : 0;
}

Result AddTargets(Association& association, DcmItem& study, const std::string& seriesUid,
                  std::vector<Target>* targets) {
  const std::string studyUid = TextOf(study, DCM_StudyInstanceUID);
  if (studyUid.empty()) return association.Break("a study has no UID"); // it would stand for all of them
  const bool isWhole = seriesUid.empty();
  if (isWhole) targets->push_back({studyUid, "", NumberOf(study, DCM_NumberOfStudyRelatedInstances)});
  if (isWhole && targets->back().files) return Result::Done;
  Matches matches;
  const Result result = FindSeries(association, studyUid, seriesUid, "", &matches);
  for (DcmDataset& series : matches) {
    const std::string found = TextOf(series, DCM_SeriesInstanceUID);
    if (!isWhole) targets->push_back({studyUid, found.empty() ? seriesUid : found, 0});
    targets->back().files += CountFiles(association, studyUid, series);
  }
  return isWhole && result == Result::Refused ? Result::Done : result;
}

Result FindTargets(const Peer& peer, const StudyCondition& condition, CharacterSet characterSet,
                   std::vector<Target>* targets) {
  Association association(peer);
  Matches studies;
  Result result = association.Request({{StudyQueryClass}});
  if (result == Result::Done) result = FindStudies(association, condition, characterSet, &studies);
  for (DcmDataset& study : studies)
    if (result == Result::Done) result = AddTargets(association, study, condition.seriesUid, targets);
  return result == Result::Done && targets->empty() ? Fail(Result::NothingFound, peer, "nothing matches") : result;
}

// With C-GET the receiver must name beforehand what may come, and the archive picks one syntax for each context. What
// this library writes itself gets a context for each of its syntaxes.
std::vector<Context> ContextsForGet() {
  const std::vector<const char*> imageSyntaxes = {UID_LittleEndianExplicitTransferSyntax,
                                                  UID_LittleEndianImplicitTransferSyntax,
                                                  UID_JPEGProcess14SV1TransferSyntax,
                                                  UID_JPEGLSLosslessTransferSyntax,
                                                  UID_JPEG2000LosslessOnlyTransferSyntax,
                                                  UID_RLELosslessTransferSyntax,
                                                  UID_JPEGProcess1TransferSyntax,
                                                  UID_JPEGProcess2_4TransferSyntax,
                                                  UID_JPEG2000TransferSyntax};
  std::vector<Context> contexts = {{GetClass}};
  const auto add = [&](const char* classUid, const std::vector<const char*>& syntaxes) {
    if (contexts.size() < MaxContexts) contexts.push_back({classUid, syntaxes, ASC_SC_ROLE_SCP});
  };
  for (const char* syntax :
       {UID_MPEG4HighProfileLevel4_1TransferSyntax, UID_MPEG4HighProfileLevel4_2_For2DVideoTransferSyntax})
    add(UID_VideoEndoscopicImageStorage, {syntax});
  for (const char* classUid : std::span(dcmLongSCUStorageSOPClassUIDs, size_t(numberOfDcmLongSCUStorageSOPClassUIDs)))
    add(classUid, imageSyntaxes);
  add(UID_SecondaryCaptureImageStorage, {UID_JPEGProcess1TransferSyntax});
  return contexts;
}

// ---- Retrieving

class Retrieval {
 public:
  Retrieval(const Peer& peer, bool isMove, const std::string& directory, const TransferProgress& progress)
      : archive(peer), isMove(isMove), directory(directory), progress(progress) {}

  Result Run(const std::vector<Target>& targets, uint16_t receivePort) {
    const Result result = archive.Request(isMove ? std::vector<Context>{{MoveClass}} : ContextsForGet(), receivePort);
    if (result != Result::Done) return result;
    if (!archive.FindContext(ClassUid())) return Fail(Result::NotSupported, archive.peer, "C-GET is not offered");
    for (const Target& target : targets) total += target.files;
    for (const Target& target : targets)
      if (const Result retrieved = Retrieve(target); retrieved != Result::Done) return retrieved;
    return Result::Done;
  }

 private:
  const char* ClassUid() const { return isMove ? MoveClass : GetClass; }

  Result Retrieve(const Target& target) {
    const uint32_t doneBefore = done;
    if (const Result result = SendRequest(target); result != Result::Done) return result;
    for (isFinished = false; !isFinished;) {
      if (const Result result = isMove ? ServeSendersUntilResponse() : Result::Done; result != Result::Done)
        return result;
      if (const Result result = TakeMessageOfArchive(); result != Result::Done) return result;
    }
    if (done > doneBefore && done - doneBefore >= filesSent) return Result::Done;
    return Fail(Result::Failed, archive.peer, "the files did not arrive here; check the address of our AE title there");
  }

  Result SendRequest(const Target& target) {
    DcmDataset keys;
    Put(keys, {{DCM_QueryRetrieveLevel, target.seriesUid.empty() ? "STUDY" : "SERIES"},
               {DCM_StudyInstanceUID, target.studyUid}});
    if (!target.seriesUid.empty()) Put(keys, {{DCM_SeriesInstanceUID, target.seriesUid}});
    Message request(isMove ? DIMSE_C_MOVE_RQ : DIMSE_C_GET_RQ);
    request.context = archive.FindContext(ClassUid());
    const auto fill = [&](auto& command) {
      command.MessageID = messageId = archive.BeginRequest();
      command.DataSetType = DIMSE_DATASET_PRESENT;
      CopyText(command.AffectedSOPClassUID, ClassUid());
    };
    if (isMove)
      fill(request.msg.CMoveRQ);
    else
      fill(request.msg.CGetRQ);
    if (isMove) CopyText(request.msg.CMoveRQ.MoveDestination, archive.peer.ourName);
    return archive.Send(request, &keys);
  }

  Result TakeMessageOfArchive() {
    Message message;
    if (const Result result = archive.Receive(&message); result != Result::Done) return result;
    if (!isMove && message.CommandField == DIMSE_C_STORE_RQ) return Store(archive, message);
    if (!isMove && message.CommandField == DIMSE_C_GET_RSP) return TakeResponse(message, message.msg.CGetRSP);
    if (isMove && message.CommandField == DIMSE_C_MOVE_RSP) return TakeResponse(message, message.msg.CMoveRSP);
    return archive.Break("a message that does not belong to a retrieval");
  }

  Result TakeResponse(const Message& message, const auto& response) {
    if (response.MessageIDBeingRespondedTo != messageId) return archive.Break("the response is not to our request");
    if (response.DataSetType != DIMSE_DATASET_NULL) // a list of what failed follows
      if (const Result result = archive.ReceiveBytes(message, [](std::string_view) {}); result != Result::Done)
        return result;
    if (DICOM_PENDING_STATUS(response.DimseStatus)) return Result::Done;
    archive.EndRequest();
    isFinished = true;
    filesSent = response.NumberOfCompletedSubOperations;
    if (response.DimseStatus == STATUS_Success && !response.NumberOfFailedSubOperations) return Result::Done;
    return archive.Refusal(isMove ? "C-MOVE" : "C-GET", response.DimseStatus);
  }

  // With C-MOVE the files come on associations that the archive opens to our port.
  Result ServeSendersUntilResponse() {
    constexpr int AbortCheckMs = 50;
    for (auto deadline = Clock::now() + PeerTimeout(); !archive.HasInput();) {
      if (archive.peer.isAborted()) return Result::Cancelled;
      if (Clock::now() > deadline) return Fail(Result::Unreachable, archive.peer, "timed out");
      std::vector<pollfd> sockets = {{senders.size() < MaxSenders ? archive.ListeningSocket() : -1, POLLIN, 0},
                                     {archive.Socket(), POLLIN, 0}};
      for (const Association& sender : senders) sockets.push_back({sender.Socket(), POLLIN, 0});
      poll(sockets.data(), sockets.size(), AbortCheckMs);
      if (sockets[0].revents && senders.emplace_back(archive.peer).Accept(archive) != Result::Done) senders.pop_back();
      const uint32_t doneBefore = done;
      if (const Result result = ServeSenders(); result != Result::Done) return result;
      if (done != doneBefore) deadline = Clock::now() + PeerTimeout();
    }
    return Result::Done;
  }

  // What a sender's failure means for the download, the archive says in its response.
  Result ServeSenders() {
    for (auto sender = senders.begin(); sender != senders.end();) {
      const Result result = sender->HasInput() ? TakeMessageOfSender(*sender) : Result::Done;
      if (result == Result::Cancelled || result == Result::Unwritable) return result;
      sender = result == Result::Done ? std::next(sender) : senders.erase(sender);
    }
    return Result::Done;
  }

  Result TakeMessageOfSender(Association& sender) {
    Message message;
    if (const Result result = sender.Receive(&message); result != Result::Done) return result;
    if (message.CommandField == DIMSE_C_STORE_RQ) return Store(sender, message);
    if (message.CommandField != DIMSE_C_ECHO_RQ) return sender.Break("a sender asks for more than storage");
    Message response(DIMSE_C_ECHO_RSP);
    response.context = message.context;
    response.msg.CEchoRSP.MessageIDBeingRespondedTo = message.msg.CEchoRQ.MessageID;
    response.msg.CEchoRSP.DataSetType = DIMSE_DATASET_NULL;
    return sender.Send(response);
  }

  // The same instance always gets the same name, but nothing that the peer sends is part of it.
  std::string PathOf(const std::string& instanceUid) const {
    return std::filesystem::path(directory) / (net::ToHex(net::Sha256(instanceUid).substr(0, 12)) + ".dcm");
  }

  // The dataset goes to the disk as it comes: bit for bit, and whatever its size.
  Result Store(Association& sender, const Message& message) {
    const T_DIMSE_C_StoreRQ& request = message.msg.CStoreRQ;
    const std::string instanceUid = request.AffectedSOPInstanceUID, path = PathOf(instanceUid);
    NewFile file(path);
    file.Append(FileHeader(request.AffectedSOPClassUID, instanceUid, sender.SyntaxOf(message.context).c_str()));
    const Result received = sender.ReceiveBytes(message, [&](std::string_view bytes) { file.Append(bytes); });
    if (received != Result::Done) return received;
    const Result stored = file.Commit();

    Message response(DIMSE_C_STORE_RSP);
    response.context = message.context;
    T_DIMSE_C_StoreRSP& answer = response.msg.CStoreRSP;
    answer.MessageIDBeingRespondedTo = request.MessageID;
    answer.DataSetType = DIMSE_DATASET_NULL;
    answer.DimseStatus = stored == Result::Done ? STATUS_Success : STATUS_STORE_Refused_OutOfResources;
    answer.opts = O_STORE_AFFECTEDSOPCLASSUID | O_STORE_AFFECTEDSOPINSTANCEUID;
    CopyText(answer.AffectedSOPClassUID, request.AffectedSOPClassUID);
    CopyText(answer.AffectedSOPInstanceUID, instanceUid);
    const Result answered = sender.Send(response);

    total = std::max(total, ++done);
    const bool goesOn = progress({path, instanceUid, done, total, stored != Result::Done});
    if (stored != Result::Done) return stored;
    return goesOn ? answered : Fail(Result::Cancelled, archive.peer, "the host has cancelled the download");
  }

  Association archive;
  std::list<Association> senders; // destroyed before `archive`, whose network made them
  const bool isMove;
  const std::string& directory;
  const TransferProgress& progress;
  uint32_t done = 0, total = 0;
  DIC_US messageId = 0; // this and the next two belong to the current request
  uint32_t filesSent = 0;
  bool isFinished = false;
};

} // namespace

Result Download(const Peer& peer, const StudyCondition& condition, CharacterSet characterSet, uint32_t receivePort,
                const std::string& directory, const TransferProgress& progress) {
  if (MatchesEverything(condition)) return Fail(Result::InvalidArgument, peer, "a download needs a condition");
  if (receivePort > UINT16_MAX) return Fail(Result::InvalidArgument, peer, "no such port to receive at");
  std::vector<Target> targets;
  Result result = FindTargets(peer, condition, characterSet, &targets);
  if (result == Result::Done) result = MakeDirectory(directory);
  if (result != Result::Done) return result;
  return Retrieval(peer, receivePort != 0, directory, progress).Run(targets, uint16_t(receivePort));
}

} // namespace orva::medical
