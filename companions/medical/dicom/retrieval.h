// Retrieves studies and series on one association. With C-GET the files come on it as well, with C-MOVE at our port.
#pragma once

#include "companions/medical/dicom/get_contexts.h"
#include "companions/medical/dicom/receiver.h"
#include "companions/medical/dicom_network.h"
#include "companions/medical/new_file.h"

#include <mutex>
#include <optional>

namespace orva::medical {

inline constexpr char MoveService[] = UID_MOVEStudyRootQueryRetrieveInformationModel;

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

  // The senders' threads receive the files of a C-MOVE, and that of the retrieval finishes them, since it calls the
  // host.
  Result ServeSendersUntilResponse();
  Result TakeMessageOfSender(Association& sender, std::atomic<bool>& isTrusted);
  bool IsWanted(const Association& sender, const T_DIMSE_C_StoreRQ& request, const std::string& path) const;

  std::string PathOf(const std::string& instanceUid) const;
  Result Store(Association& sender, const Message& message, std::atomic<bool>& isTrusted);
  Result FinishArrivals();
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
  struct Arrival {
    std::string instanceUid;
    std::unique_ptr<NewFile> file;
  };
  mutable std::mutex lock; // guards the next two, which the senders' threads use, too
  Request current;         // only the thread of the retrieval changes it
  std::vector<Arrival> arrivals;
  uint32_t filesSent = 0, filesOfTarget = 0; // this and the next belong to the current request, too
  bool isFinished = false;
  std::atomic<uint64_t> receivedBytes = 0; // of files that are wanted
  std::optional<Receiver> receiver;        // its threads use all of the above
};

} // namespace orva::medical
