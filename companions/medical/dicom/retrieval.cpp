/*
 * Fetches a study, a series or single images from an archive by C-GET or C-MOVE and stores each
 * instance as a file. Open must come first; Retrieve then sends a request and takes messages until
 * the final response. With C-GET the files come between the responses on the same association.
 * With C-MOVE they come from senders on the receiver's threads, which write them and queue them in
 * `arrivals`. Committing files and reporting progress is left to the thread that called Retrieve,
 * so `lock` has to guard just the request and that queue.
 */
#include "companions/medical/dicom/retrieval.h"

#include "companions/net/encoding.h"

#include <utility>

#include <poll.h>

namespace orva::medical {
namespace {

// An archive may first have to fetch a file from slow storage, or to read gigabytes of it.
std::chrono::milliseconds FetchTimeout() { return 4 * PeerTimeout(); }

} // namespace

Result Retrieval::Open(const std::vector<Context>& contexts) {
  if (const Result result = archive.Request(contexts, receivePort); result != Result::Done) return result;
  if (!archive.FindContext(Service())) return Fail(Result::NotSupported, archive.peer, "C-GET is not offered");
  // The receiver listens on the port of the archive association, so it can start only after that
  // has been requested.
  if (isMove) receiver.emplace(archive, [this](auto&... sender) { return TakeMessageOfSender(sender...); });
  return Result::Done;
}

Result Retrieval::Retrieve(const Target& target) {
  if (const Result result = SendRequest(target); result != Result::Done) return result;
  // TakeResponse sets the flag at the final response. Before each message of a C-MOVE, the senders
  // get their time.
  for (isFinished = false; !isFinished;) {
    if (const Result result = isMove ? ServeSendersUntilResponse() : Result::Done; result != Result::Done)
      return result;
    if (const Result result = TakeMessageOfArchive(); result != Result::Done) return result;
  }
  const size_t arrived = progress.instances.size();
  // No file at all is a failure, even if the archive reports success with a count of zero. More
  // files than it counts are fine.
  if (arrived && arrived >= filesSent) return Result::Done;
  return Fail(Result::Failed, archive.peer,
              isMove ? "the files did not arrive here; check the address of our AE title there"
                     : "not all files came that the archive claims to have sent");
}

Result Retrieval::SendRequest(const Target& target) {
  DcmDataset keys;
  const bool isForImages = !target.instanceUids.empty();
  // The most specific target decides: images if any are listed, else the series, else the whole
  // study.
  Put(keys, {{DCM_QueryRetrieveLevel, isForImages                ? "IMAGE"
                                      : target.seriesUid.empty() ? "STUDY"
                                                                 : "SERIES"},
             {DCM_StudyInstanceUID, target.studyUid}});
  if (!target.seriesUid.empty()) Put(keys, {{DCM_SeriesInstanceUID, target.seriesUid}});
  if (isForImages) Put(keys, {{DCM_SOPInstanceUID, target.instanceUids}});
  Message request(isMove ? DIMSE_C_MOVE_RQ : DIMSE_C_GET_RQ);
  request.context = archive.FindContext(Service());
  const DIC_US messageId = archive.BeginRequest();
  {
    // The senders' threads compare their files with this request. It is set before sending,
    // because files may arrive as soon as the archive has read it.
    const std::lock_guard guard(lock);
    current = {messageId, target.studyUid, target.seriesUid};
  }
  // The two commands are different types with the same names for these fields.
  const auto fill = [&](auto& command) {
    command.MessageID = messageId;
    command.DataSetType = DIMSE_DATASET_PRESENT;
    CopyText(command.AffectedSOPClassUID, Service());
  };
  if (isMove)
    fill(request.msg.CMoveRQ);
  else
    fill(request.msg.CGetRQ);
  // A C-MOVE names only our title; the archive itself must know the address that belongs to it.
  if (isMove) CopyText(request.msg.CMoveRQ.MoveDestination, archive.peer.ourName);
  return archive.Send(request, &keys);
}

Result Retrieval::TakeMessageOfArchive() {
  Message message;
  if (const Result result = archive.Receive(&message, FetchTimeout()); result != Result::Done) return result;
  // Store wants a flag for the receiver, but nobody reads this one: the archive's own association
  // can't be dismissed.
  std::atomic<bool> isTrusted = true;
  if (!isMove && message.CommandField == DIMSE_C_STORE_RQ) return Store(archive, message, isTrusted);
  if (!isMove && message.CommandField == DIMSE_C_GET_RSP) return TakeResponse(message, message.msg.CGetRSP);
  if (isMove && message.CommandField == DIMSE_C_MOVE_RSP) return TakeResponse(message, message.msg.CMoveRSP);
  return archive.Break("a message that does not belong to a retrieval");
}

Result Retrieval::TakeResponse(const Message& message, const auto& response) {
  // No lock is needed to read `current` here, as only this thread writes it.
  if (response.MessageIDBeingRespondedTo != current.messageId)
    return archive.Break("the response is not to our request");
  // The list is read and dropped, or its bytes would be taken for the next message.
  if (response.DataSetType != DIMSE_DATASET_NULL) // a list of what failed follows
    if (const Result result = archive.ReceiveBytes(message, [](std::string_view) { return Result::Done; });
        result != Result::Done)
      return result;
  // Files that are already queued are finished before the response is judged, so that Retrieve
  // counts them.
  if (const Result result = FinishArrivals(); result != Result::Done) return result;
  if (DICOM_PENDING_STATUS(response.DimseStatus)) return Result::Done;
  archive.EndRequest();
  isFinished = true;
  // With 8 completed, 1 warning and 1 failed, `filesSent` is 8 and `filesOfTarget` is 10.
  filesSent = response.NumberOfCompletedSubOperations;
  filesOfTarget = filesSent + response.NumberOfWarningSubOperations + response.NumberOfFailedSubOperations;
  // A success that also counts failed files is treated as a refusal.
  if (response.DimseStatus == STATUS_Success && !response.NumberOfFailedSubOperations) return Result::Done;
  return archive.Refusal(isMove ? "C-MOVE" : "C-GET", response.DimseStatus);
}

// ---- The senders of a C-MOVE

Result Retrieval::ServeSendersUntilResponse() {
  constexpr int ArrivalCheckMs = 50;
  auto deadline = Clock::now() + FetchTimeout();
  for (uint64_t seenBytes = 0; !archive.HasInput();) {
    if (archive.peer.isAborted()) return Result::Cancelled;
    if (Clock::now() > deadline) return Fail(Result::Unreachable, archive.peer, "timed out");
    // This wakes up only for the archive. Files of senders are noticed at the next turn, at most
    // about 50 ms later.
    pollfd input{archive.Socket(), POLLIN, 0};
    poll(&input, 1, ArrivalCheckMs);
    if (const Result result = FinishArrivals(); result != Result::Done) return result;
    const uint64_t bytes = receivedBytes;
    // The exchange stores the new count and returns the old one. If they differ, wanted data has
    // arrived and the deadline starts anew, so a large file may take longer than the timeout.
    if (std::exchange(seenBytes, bytes) != bytes) deadline = Clock::now() + FetchTimeout();
  }
  return Result::Done;
}

Result Retrieval::TakeMessageOfSender(Association& sender, std::atomic<bool>& isTrusted) {
  Message message;
  if (const Result result = sender.Receive(&message); result != Result::Done) return result;
  if (message.CommandField == DIMSE_C_STORE_RQ) return Store(sender, message, isTrusted);
  // Besides files, a sender may only send an echo, which is answered but doesn't make it trusted.
  if (message.CommandField != DIMSE_C_ECHO_RQ) return sender.Break("a sender asks for more than storage");
  Message response(DIMSE_C_ECHO_RSP);
  response.context = message.context;
  response.msg.CEchoRSP.MessageIDBeingRespondedTo = message.msg.CEchoRQ.MessageID;
  response.msg.CEchoRSP.DataSetType = DIMSE_DATASET_NULL;
  return sender.Send(response);
}

// Both titles are no secret, so whoever calls may still send what nobody has asked for. Yet some archives send from
// another host, some don't name the C-MOVE, and some have given their files other UIDs. So two of the three must fit.
// The UIDs stand near the begin of a file, so a part of it will do.
bool Retrieval::IsWanted(const Association& sender, const T_DIMSE_C_StoreRQ& request, const std::string& path) const {
  // The request is copied so that the lock isn't held while the file is read.
  std::unique_lock guard(lock);
  const Request asked = current;
  guard.unlock();
  const bool namesMove = request.opts & O_STORE_MOVEORIGINATORID && request.MoveOriginatorID == asked.messageId;
  // The sum is 0, 1 or 2. Two are enough without the file and none can't reach two any more, so
  // the file is read only for exactly one.
  const int fitting = namesMove + sender.IsFromRequestedHost();
  DcmFileFormat file;
  if (fitting != 1 || LoadFile(path, file, DCM_StudyID).bad()) return fitting > 1; // the UIDs come before it
  DcmDataset& dataset = *file.getDataset();
  // If a whole study was asked for, its UID alone decides.
  return TextOf(dataset, DCM_StudyInstanceUID) == asked.studyUid &&
         (asked.seriesUid.empty() || TextOf(dataset, DCM_SeriesInstanceUID) == asked.seriesUid);
}

// ---- Storing

// The same instance always gets the same name, but nothing that the peer sends is part of it.
std::string Retrieval::PathOf(const std::string& instanceUid) const {
  // The first 12 bytes of the hash give 24 hex digits, so no slash or dot of the UID can reach the
  // path.
  return std::filesystem::path(directory) / (net::ToHex(net::Sha256(instanceUid).substr(0, 12)) + ".dcm");
}

// The dataset goes to the disk as it comes: bit for bit, and whatever its size. Strangers must neither fill the disk
// nor prolong the retrieval, so their files are looked at again and again until they are known to be wanted.
Result Retrieval::Store(Association& sender, const Message& message, std::atomic<bool>& isTrusted) {
  constexpr uint64_t MostUnknownBytes = 4 << 20;
  const T_DIMSE_C_StoreRQ& request = message.msg.CStoreRQ;
  const std::string instanceUid = request.AffectedSOPInstanceUID;
  auto file = std::make_unique<NewFile>(PathOf(instanceUid));
  // A dataset comes over the network without a file header, so one is written first, with the
  // transfer syntax agreed on for this message's context.
  file->Append(FileHeader(request.AffectedSOPClassUID, instanceUid, sender.SyntaxOf(message.context).c_str()));
  // With C-GET the files come on the association that we opened ourselves, so they count as wanted
  // from the start.
  bool isWanted = !isMove;
  // Done means either wanted or not known yet; the second is allowed only below 4 MiB.
  const auto look = [&](uint64_t size) {
    isWanted = isWanted || IsWanted(sender, request, file->TemporaryPath());
    if (isWanted) isTrusted = true;
    if (isWanted || size < MostUnknownBytes) return Result::Done;
    return Fail(
        Result::Refused, archive.peer,
        "turned away a file: its sender's address, the C-MOVE that it names and its UIDs don't fit what was asked");
  };
  uint64_t size = 0, nextLook = 0;
  const Result received = sender.ReceiveBytes(message, [&](std::string_view bytes) {
    if (!file->Append(bytes)) return Result::Unwritable;
    size += bytes.size();
    // Just wanted bytes are counted, because this count extends the deadline of the retrieval.
    if (isWanted) receivedBytes += bytes.size();
    if (isWanted || size < nextLook) return Result::Done;
    // The distance between looks grows fourfold, so few are needed. In pieces of 16 KiB they come
    // at 16 KiB, 64 KiB, 256 KiB, 1 MiB and 4 MiB, where the last one refuses.
    nextLook = std::min(4 * size, MostUnknownBytes);
    return look(size);
  });
  // The file is complete, so waiting for more won't help: the largest size forces a decision even
  // for a small file.
  Result stored = received == Result::Done ? look(UINT64_MAX) : received;
  // A file that can't be written is passed on like a complete one, so that Finish gets to see it.
  // One that was refused or broken off is not.
  const bool isOver = stored == Result::Done || !file->IsGood();
  if (isOver && !file->Close()) stored = Result::Unwritable;
  if (isOver && isMove) {
    const std::lock_guard guard(lock);
    // From here on the file belongs to the retrieving thread. It was closed before, and this
    // thread must not touch it again.
    arrivals.push_back({instanceUid, std::move(file)});
  } else if (isOver) {
    stored = Finish(instanceUid, *file);
  }
  // After a failed reception the message was not read to its end, so no answer is sent, and none
  // after a cancellation.
  if (received != Result::Done || stored == Result::Cancelled) return stored;
  // For a C-MOVE this answer confirms a file that is queued but may not be committed yet.
  const Result answered = Answer(sender, message, stored);
  return stored == Result::Done ? answered : stored;
}

Result Retrieval::FinishArrivals() {
  std::unique_lock guard(lock);
  // The queue is emptied in one step, so that senders don't wait for the disk or the host's
  // callback.
  const std::vector<Arrival> arrived = std::exchange(arrivals, {});
  guard.unlock();
  for (const auto& [instanceUid, file] : arrived)
    if (const Result result = Finish(instanceUid, *file); result != Result::Done) return result;
  return Result::Done;
}

Result Retrieval::Finish(const std::string& instanceUid, NewFile& file) {
  // The first attempt has the syntax that loses least, and the host may have taken its file away.
  if (!progress.instances.insert(instanceUid).second) return Result::Done;
  const Result stored = file.Commit();
  // The total grows if more files come than were expected: after 10 of 10, the next is reported as
  // 11 of 11.
  progress.total = std::max(progress.total, ++progress.done);
  // Failed files are reported too, with the last field set.
  const bool goesOn =
      progress.report({file.Path(), instanceUid, progress.done, progress.total, stored != Result::Done});
  // A failure to store takes precedence over the host's wish to stop.
  if (stored != Result::Done || goesOn) return stored;
  return Fail(Result::Cancelled, archive.peer, "the host has cancelled the download");
}

Result Retrieval::Answer(Association& sender, const Message& message, Result stored) {
  constexpr DIC_US NotAuthorized = 0x0124;
  const T_DIMSE_C_StoreRQ& request = message.msg.CStoreRQ;
  Message response(DIMSE_C_STORE_RSP);
  response.context = message.context;
  T_DIMSE_C_StoreRSP& answer = response.msg.CStoreRSP;
  answer.MessageIDBeingRespondedTo = request.MessageID;
  answer.DataSetType = DIMSE_DATASET_NULL;
  answer.DimseStatus = stored == Result::Done      ? STATUS_Success
                       : stored == Result::Refused ? NotAuthorized
                                                   : STATUS_STORE_Refused_OutOfResources;
  // The two UIDs are optional in this response, and these flags tell DCMTK that they are present.
  answer.opts = O_STORE_AFFECTEDSOPCLASSUID | O_STORE_AFFECTEDSOPINSTANCEUID;
  CopyText(answer.AffectedSOPClassUID, request.AffectedSOPClassUID);
  CopyText(answer.AffectedSOPInstanceUID, request.AffectedSOPInstanceUID);
  return sender.Send(response);
}

} // namespace orva::medical
