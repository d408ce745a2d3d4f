// Retrieves studies and series on one association. With C-GET the files come on it as well, with C-MOVE at our port.
#pragma once

#include "companions/medical/dicom/get_contexts.h"
#include "companions/medical/dicom/receiver.h"
#include "companions/medical/dicom_network.h"

namespace orva::medical {

inline constexpr char MoveService[] = UID_MOVEStudyRootQueryRetrieveInformationModel;

class NewFile;

struct Target {
  std::string studyUid, seriesUid; // no series: the whole study
  uint32_t files;                  // as far as the archive tells
  std::string instanceUids = {};   // only these of the series, with a backslash between them
  Classes classes = {};            // of its files
};

class Retrieval {
 public:
  struct Progress { // of the whole download
    const TransferProgress& report;
    uint32_t done = 0, total = 0;
    std::set<std::string> instances = {}; // of the target that have come
  };

  // Uses C-MOVE when `receivePort` is not 0.
  Retrieval(const Peer& peer, uint16_t receivePort, const std::string& directory, Progress& progress)
      : archive(peer), receivePort(receivePort), isMove(receivePort), directory(directory), progress(progress) {}

  Result Open(const std::vector<Context>& contexts); // once
  // Returns Refused when the archive fails to send a file. What has come before, in another try, isn't reported again.
  Result Retrieve(const Target& target);
  bool HasAll() const { return filesOfTarget && progress.instances.size() >= filesOfTarget; }
  bool IsUsable() const { return archive.IsUsable(); } // for another target
  bool HasTimedOut() const { return archive.HasTimedOut(); }
  SyntaxChoice& SyntaxOfSenders() { return archive.syntaxOfSenders; }

 private:
  const char* Service() const { return isMove ? MoveService : GetService; }
  Result SendRequest(const Target& target);
  Result TakeMessageOfArchive();
  Result TakeResponse(const Message& message, const auto& response);

  // The senders' threads receive the files of a C-MOVE. What becomes of them is decided on the thread of the retrieval.
  Result ServeSendersUntilResponse();
  Result TakeMessageOfSender(Association& sender, std::atomic<bool>& isTrusted);
  bool IsWanted(const Association& sender, const T_DIMSE_C_StoreRQ& request, const std::string& path) const;

  std::string PathOf(const std::string& instanceUid) const;
  Result Store(Association& sender, const Message& message, std::atomic<bool>& isTrusted);
  Result Finish(const std::string& instanceUid, NewFile& file);
  static Result Answer(Association& sender, const Message& message, Result stored);

  Association archive;
  const uint16_t receivePort;
  const bool isMove;
  const std::string& directory;
  Progress& progress;
  struct Request {
    DIC_US messageId = 0;
    std::string studyUid = {}, seriesUid = {};
  };
  mutable std::mutex requestLock; // guards the next one, which only the thread of the retrieval changes
  Request current;
  uint32_t filesSent = 0, filesOfTarget = 0; // this and the next belong to the current request, too
  bool isFinished = false;
  Result failure = Result::Done;           // any other value ends the download
  std::atomic<uint64_t> receivedBytes = 0; // of files that are wanted
  std::optional<Receiver> receiver;        // its threads use all of the above
};

} // namespace orva::medical
