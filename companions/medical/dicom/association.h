// Holds one association with a peer, in either direction, and exchanges messages on it.
#pragma once

#include "companions/medical/dicom/transport.h"

#include <atomic>
#include <functional>
#include <vector>

#include <dcmtk/dcmnet/dimse.h>

namespace orva::medical {

inline constexpr size_t MaxContexts = 128;

bool IsVideoClass(std::string_view classUid);

struct Context {
  std::string classUid;
  std::vector<const char*> syntaxes = {UID_LittleEndianExplicitTransferSyntax, UID_LittleEndianImplicitTransferSyntax};
  T_ASC_SC_ROLE role = ASC_SC_ROLE_DEFAULT;
};

struct Message : T_DIMSE_Message {
  explicit Message(T_DIMSE_Command command = DIMSE_NOTHING) : T_DIMSE_Message{} { CommandField = command; }
  T_ASC_PresentationContextID context = 0;
};

// Where a sender proposes several transfer syntaxes for one context, only one of them can be accepted. The others have
// their turn on another association. Any thread may use it.
struct SyntaxChoice {
  std::atomic<size_t> wanted = 0;  // 0: the one that loses least
  std::atomic<size_t> offered = 1; // the most that a sender has proposed together
};

class Association {
 public:
  explicit Association(const Peer& peer) : peer(peer), link{peer.isAborted} {}
  ~Association(); // releases it; aborts it after a failure or in the middle of a request
  Association(const Association&) = delete;
  Association& operator=(const Association&) = delete;

  // Returns NotSupported when the peer takes none of the contexts.
  Result Request(const std::vector<Context>& contexts, uint16_t listeningPort = 0);
  // Takes over a caller's socket that was accepted at the port of `requested`, if it is that peer and means us.
  Result Accept(Association& requested, int socket);

  // Returns 0 when there is none. Without `syntax` any transfer syntax will do.
  T_ASC_PresentationContextID FindContext(const std::string& classUid, E_TransferSyntax syntax = EXS_Unknown) const;
  std::string SyntaxOf(T_ASC_PresentationContextID context) const;

  DIC_US BeginRequest(); // returns its message ID
  void EndRequest() { isInRequest = false; }
  Result Send(Message& message, DcmDataset* dataset = nullptr);
  // Returns NothingFound when the peer of an accepted association has released it. `patience` is for a peer that has
  // work to do before it answers.
  Result Receive(Message* message, std::chrono::milliseconds patience = PeerTimeout());
  // The dataset after the message. Where `take` doesn't return Done, that is the result, and the association ends.
  Result ReceiveBytes(const Message& message, const std::function<Result(std::string_view)>& take);
  Result ReceiveDataset(const Message& message, DcmDataset* dataset, AnswerBudget& budget);

  bool IsFromRequestedHost() const { return isFromRequestedHost; } // for an accepted one
  bool HasInput() { return ASC_dataWaiting(association, 0); }
  bool IsUsable() const { return !link.failure && !isInRequest; } // for another request
  bool HasTimedOut() const { return link.hasTimedOut; }           // the peer was silent for too long
  int Socket() const { return link.socket; }
  int ListeningSocket() const { return network.ListeningSocket(); }

  Result Break(const std::string& why);                     // ends it, for a peer that violates the protocol
  Result Refusal(const char* service, DIC_US status) const; // logs a status of failure

  const Peer& peer;
  SyntaxChoice syntaxOfSenders; // those that call at the port of this association

 private:
  Result Check(const OFCondition& condition);
  OFCondition Connect(const std::vector<Context>& contexts);
  Result ExplainRejection();
  bool IsFromArchive() const;
  static DIC_US UnpredictableMessageId();

  Link link;
  Network network;                    // only for a requested association
  std::vector<std::string> addresses; // of the archive
  std::string address;                // the one of these that was tried last
  T_ASC_Association* association = nullptr;
  bool isOpen = false, isRequested = false, isInRequest = false, isFromRequestedHost = false;
  DIC_US lastMessageId = UnpredictableMessageId();
};

// For an archive that has answered a moment ago: if it is gone it may be starting again, and has as long for that as a
// silent one to answer.
Result RetryOpening(const std::function<Result()>& open);

template <size_t Size>
void CopyText(char (&field)[Size], const std::string& text) {
  field[text.copy(field, Size - 1)] = '\0';
}

} // namespace orva::medical
