/*
 * Opens DICOM associations through DCMTK, as the side that asks or the side that is called, and
 * carries commands and datasets over them. Request looks up the peer, opens the network and
 * connects; Accept takes a caller's socket and uses the network of the association that was
 * requested. Send, Receive and ReceiveDataset work on an open association, in a context that
 * FindContext can choose. A failure is noted in link.failure, and the destructor reads that note
 * to choose between a release and an abort.
 */
#include "companions/medical/dicom/association.h"

#include "companions/bytes.h"
#include "companions/medical/dicom/toolkit_version.h"
#include "companions/net/blocking_tcp.h"
#include "companions/net/encoding.h"

#include <algorithm>
#include <span>
#include <thread>

namespace orva::medical {
namespace {

// DCMTK parses commands itself, without a limit on nesting. Real ones have a few hundred bytes, and fit one PDU.
constexpr size_t MaxCommandBytes = MaxPduBytes + 1024;

// The length counts the spaces around the title, while a title of nothing but spaces is refused.
// The backslash is excluded because DICOM separates values with it.
bool IsAeTitle(const std::string& title) {
  constexpr size_t LongestTitle = 16;
  const auto isAllowed = [](char letter) { return letter >= ' ' && letter <= '~' && letter != '\\'; };
  return !net::Trim(title).empty() && title.size() <= LongestTitle && std::ranges::all_of(title, isAllowed);
}

OFCondition Propose(T_ASC_Parameters* parameters, const std::vector<Context>& contexts) {
  OFCondition result;
  for (size_t i = 0; i < contexts.size() && result.good(); ++i) {
    // DCMTK wants an array of pointers that aren't const, which the const contexts can't give,
    // hence the copy.
    std::vector<const char*> syntaxes = contexts[i].syntaxes;
    // The IDs of contexts have to be odd and fit a byte: the first three get 1, 3 and 5, and 128
    // contexts are the most that fit.
    result =
        ASC_addPresentationContext(parameters, T_ASC_PresentationContextID(2 * i + 1), contexts[i].classUid.c_str(),
                                   syntaxes.data(), int(syntaxes.size()), contexts[i].role);
  }
  return result;
}

// Some senders compress what they send in the syntax that is accepted, so one without loss comes first. A video can't
// be sent in any such syntax. What a sender can't send in one plain syntax isn't plain, so further ones come last.
std::vector<const char*> SortByUse(const T_ASC_PresentationContext& context) {
  const bool isVideo = IsVideoClass(context.abstractSyntax);
  // The pointers lead into the context, so it has to outlive the result.
  std::vector<const char*> syntaxes;
  for (const char* uid : std::span(context.proposedTransferSyntaxes, context.transferSyntaxCount))
    if (DcmXfer(uid).getXfer() != EXS_Unknown) syntaxes.push_back(uid);
  // Video turns the order around: there the syntaxes with loss come first. Within both groups the
  // sender's order stays.
  std::ranges::stable_partition(syntaxes, [&](const char* uid) { return IsLossy(uid) == isVideo; });
  const auto isCompressed = [](const char* uid) { return IsEncapsulated(DcmXfer(uid).getXfer()); };
  const auto plain = std::ranges::find_if_not(syntaxes, isCompressed);
  // For an image offered as lossy JPEG, implicit, explicit and lossless JPEG, the step before
  // gives implicit, explicit, lossless, lossy. This one keeps implicit in its place and moves
  // explicit to the end.
  if (plain != syntaxes.end()) std::stable_partition(std::next(plain), syntaxes.end(), isCompressed);
  return syntaxes;
}

// Files are stored as they come, so every class will do.
void AcceptAllContexts(T_ASC_Parameters* parameters, SyntaxChoice& choice) {
  for (int i = 0; i < ASC_countPresentationContexts(parameters); ++i) {
    T_ASC_PresentationContext context;
    if (ASC_getPresentationContext(parameters, i, &context).bad()) continue;
    const std::vector<const char*> syntaxes = SortByUse(context);
    // The longest list of all contexts counts, so that a caller of this code can tell how many
    // choices there are to go through.
    if (syntaxes.size() > choice.offered) choice.offered = syntaxes.size();
    // Only this context is refused; the others can still be used.
    if (syntaxes.empty())
      ASC_refusePresentationContext(parameters, context.presentationContextID, ASC_P_TRANSFERSYNTAXESNOTSUPPORTED);
    else
      ASC_acceptPresentationContext(parameters, context.presentationContextID,
                                    syntaxes[choice.wanted % syntaxes.size()], context.proposedRole);
  }
}

} // namespace

bool IsVideoClass(std::string_view classUid) {
  return classUid == UID_VideoEndoscopicImageStorage || classUid == UID_VideoMicroscopicImageStorage ||
         classUid == UID_VideoPhotographicImageStorage;
}

Association::~Association() {
  if (!association) return;
  // The last deadline may have passed long ago, and would leave no time for the release.
  link.RenewDeadline();
  // Only the side that requested releases, and only when no request is under way and nothing has
  // failed. Any other open association is aborted. One that was rejected, or that the peer has
  // released, isn't open and is just destroyed.
  const bool isReleased =
      isOpen && isRequested && !isInRequest && !link.failure && ASC_releaseAssociation(association).good();
  link.failure = "closed"; // nothing more is waited for
  if (isOpen && !isReleased) ASC_abortAssociation(association);
  ASC_destroyAssociation(&association);
}

Result Association::Check(const OFCondition& condition) {
  if (condition.good()) return Result::Done;
  // A cancelled wait also reaches DCMTK as an error, so the peer's own flag decides what is
  // reported.
  const Result result = peer.isAborted() ? Result::Cancelled : Result::Unreachable;
  // The link's note is nearer to the cause than DCMTK's text. It has to be read before the next
  // line replaces it.
  const std::string why = link.failure ? link.failure : condition.text();
  link.failure = "the association is broken";
  return Fail(result, peer, why);
}

// For answers that arrive whole but can't be used, where DCMTK itself reports no error. The note
// makes the destructor abort instead of release.
Result Association::Break(const std::string& why) {
  link.failure = "the association is broken";
  return Fail(Result::Failed, peer, why);
}

// The link stays unmarked, since a service that ends with an error status leaves the association
// intact.
Result Association::Refusal(const char* service, DIC_US status) const {
  char why[64];
  std::snprintf(why, sizeof why, "%s ended with status %04X", service, status);
  return Fail(Result::Refused, peer, why);
}

// ---- Setting up

Result Association::Request(const std::vector<Context>& contexts, uint16_t listeningPort) {
  if (!peer.port || peer.port > UINT16_MAX) return Fail(Result::InvalidArgument, peer, "no such port");
  if (!IsAeTitle(peer.ourName) || !IsAeTitle(peer.theirName))
    return Fail(Result::InvalidArgument, peer, "an AE title has 1 to 16 ASCII characters");
  addresses = FindIpv4Addresses(peer.host);
  if (addresses.empty()) return Fail(Result::Unreachable, peer, "the host has no IPv4 address");
  if (const OFCondition opened = network.Open(listeningPort); opened.bad())
    return Fail(Result::Failed, peer, opened.text());

  const OFCondition result = Connect(contexts);
  // This comes before Check, which would report a rejection as unreachable and mark the link as
  // broken.
  if (result == DUL_ASSOCIATIONREJECTED) return ExplainRejection();
  if (result.bad()) return Check(result);
  // Set before the contexts are counted, so that an association without a usable one is still
  // released in order.
  isOpen = isRequested = true;
  if (ASC_countAcceptedPresentationContexts(association->params)) return Result::Done;
  return Fail(Result::NotSupported, peer, "none of the proposed services and transfer syntaxes is accepted");
}

// An archive that is off doesn't answer at all. DCMTK would wait for it to the end, so it gets many short attempts, at
// each of its addresses in turn.
OFCondition Association::Connect(const std::vector<Context>& contexts) {
  constexpr std::chrono::seconds Attempt(ConnectSeconds);
  // This bounds all attempts together, while each one has only ConnectSeconds to connect.
  const auto deadline = Clock::now() + PeerTimeout();
  // A failed association is destroyed only when another attempt follows. The last one stays for
  // ExplainRejection and the destructor.
  for (size_t attempt = 0;; ++attempt, ASC_destroyAssociation(&association)) {
    // Kept in the object, because Accept compares the address of a caller with it.
    address = addresses[attempt % addresses.size()];
    const auto start = Clock::now();
    T_ASC_Parameters* parameters = nullptr;
    if (CreateParameters(&parameters, MaxPduBytes, ConnectSeconds).bad()) throw std::bad_alloc();
    ASC_setAPTitles(parameters, peer.ourName.c_str(), peer.theirName.c_str(), nullptr);
    ASC_setPresentationAddresses(parameters, "localhost", (address + ":" + std::to_string(peer.port)).c_str());
    OFCondition result = Propose(parameters, contexts);
    if (result.good()) result = network.Request(link, parameters, &association);
    if (!association) ASC_destroyAssociationParameters(&parameters); // else they are the association's
    // Once there is a socket, the peer's answer stands and isn't asked for again. Without an
    // association the attempt is final too. A failure sooner than the time limit means that the
    // host refused at once.
    const bool isConnected = !association || link.socket >= 0, wasRefused = Clock::now() - start < Attempt;
    // Hosts that refuse at once get a single round: with two addresses, the second refusal ends
    // the loop. Silent ones are tried until the deadline.
    if (isConnected || (wasRefused && attempt + 1 >= addresses.size()) || Clock::now() >= deadline || peer.isAborted())
      return result;
  }
}

Result Association::ExplainRejection() {
  T_ASC_RejectParameters rejection;
  ASC_getRejectParameters(association->params, &rejection);
  OFString reason;
  ASC_printRejectParameters(reason, &rejection);
  return Fail(Result::Refused, peer, "association rejected. " + reason);
}

// Large archives send from another node or under another title than the one that was asked, but not both.
bool Association::IsFromArchive() const {
  // The title that is called has to be ours in any case. Titles may be padded with spaces, so both
  // sides are trimmed.
  const DUL_ASSOCIATESERVICEPARAMETERS& given = association->params->DULparams;
  return net::Trim(given.calledAPTitle) == net::Trim(peer.ourName) &&
         (net::Trim(given.callingAPTitle) == net::Trim(peer.theirName) || isFromRequestedHost);
}

Result Association::Accept(Association& requested, int socket) {
  // DCMTK is given only what is complete, since it can read but one request at a time.
  constexpr size_t HeaderBytes = 6, LengthAt = 2, MostBytes = 256 << 10;
  const auto end = Clock::now() + PeerTimeout();
  // The end holds for the whole request, so a caller that sends byte after byte can't stretch the
  // wait.
  net::BlockingTcp caller(PeerTimeout(), [&] { return peer.isAborted() || Clock::now() > end; });
  caller.Adopt(socket);
  // What is read here stays in the link, which is then handed to the network.
  std::string& request = link.received;
  for (size_t size = HeaderBytes; request.size() < size;) {
    if (!caller.Receive(request)) return Fail(Result::Unreachable, peer, "a caller has sent no request");
    // The header holds the length of what follows it: with 204 there, 210 bytes are awaited. A
    // length beyond the limit ends the loop before more is received.
    if (request.size() >= HeaderBytes) size = HeaderBytes + ReadBigEndian(request.substr(LengthAt, 4));
    if (size > MostBytes) return Fail(Result::Failed, peer, "a caller does not speak DICOM");
  }
  const OFCondition received = requested.network.Accept(link, caller.Release(), &association);
  if (received.bad()) return Check(received);
  // IsFromArchive reads this, so it has to be set first.
  isFromRequestedHost = association->params->DULparams.callingPresentationAddress == requested.address;
  if (!IsFromArchive()) {
    const T_ASC_RejectParameters rejection = {ASC_RESULT_REJECTEDPERMANENT, ASC_SOURCE_SERVICEUSER,
                                              ASC_REASON_SU_CALLINGAETITLENOTRECOGNIZED};
    // isOpen is still false, so the destructor sends neither a release nor an abort after the
    // rejection.
    ASC_rejectAssociation(association, &rejection);
    return Fail(Result::Refused, peer, "turned away a sender that is not the archive, or that calls another AE title");
  }
  // The choice lives in the requested association, so it is shared by all senders that are
  // accepted for it.
  AcceptAllContexts(association->params, requested.syntaxOfSenders);
  const Result result = Check(ASC_acknowledgeAssociation(association));
  isOpen = result == Result::Done;
  return result;
}

// EXS_Unknown takes the first accepted context of the class, in any syntax. The result 0 means
// none, as a valid ID is odd.
T_ASC_PresentationContextID Association::FindContext(const std::string& classUid, E_TransferSyntax syntax) const {
  for (int i = 0; i < ASC_countPresentationContexts(association->params); ++i) {
    T_ASC_PresentationContext context;
    if (ASC_getPresentationContext(association->params, i, &context).bad()) continue;
    if (context.resultReason != ASC_P_ACCEPTANCE || context.abstractSyntax != classUid) continue;
    const T_ASC_PresentationContextID id = context.presentationContextID;
    if (syntax == EXS_Unknown || SyntaxOf(id) == DcmXfer(syntax).getXferID()) return id;
  }
  return 0;
}

std::string Association::SyntaxOf(T_ASC_PresentationContextID id) const {
  T_ASC_PresentationContext context;
  return ASC_findAcceptedPresentationContext(association->params, id, &context).good() ? context.acceptedTransferSyntax
                                                                                       : "";
}

// Only an unreachable or refusing peer is tried again; any other result is final. The end is
// checked before the pause, so `open` runs at least once and no pause goes beyond the end.
Result RetryOpening(const std::function<Result()>& open) {
  constexpr std::chrono::seconds Pause(1);
  for (const auto end = Clock::now() + PeerTimeout();; std::this_thread::sleep_for(Pause)) {
    const Result result = open();
    const bool mayPass = result == Result::Unreachable || result == Result::Refused;
    if (!mayPass || Clock::now() + Pause >= end) return result;
  }
}

// ---- Messages

// The senders of a C-MOVE name the message that asked for it, and strangers must not know its number. Some archives
// take it as signed.
DIC_US Association::UnpredictableMessageId() {
  constexpr uint64_t Most = 0x3FFF;
  // Two random bytes are cut to 14 bits, so FFFF becomes 16383. Counting up from there, 16384 more
  // numbers fit before one would be negative as a signed value.
  return DIC_US(ReadBigEndian(net::RandomBytes(sizeof(DIC_US))) & Most);
}

DIC_US Association::BeginRequest() {
  // From here on the destructor aborts, as a release isn't allowed while an answer is outstanding.
  isInRequest = true;
  return ++lastMessageId;
}

Result Association::Send(Message& message, DcmDataset* dataset) {
  link.RenewDeadline();
  return Check(
      DIMSE_sendMessageUsingMemoryData(association, message.context, &message, nullptr, dataset, nullptr, nullptr));
}

Result Association::Receive(Message* message, std::chrono::milliseconds patience) {
  link.RenewDeadline(patience);
  // The budget holds for the command alone. It is lifted right after, or a large dataset that
  // follows would run into it.
  link.readBudget = MaxCommandBytes;
  const OFCondition result = DIMSE_receiveCommand(association, DIMSE_BLOCKING, 0, &message->context, message, nullptr);
  link.readBudget = SIZE_MAX;
  // A release by the peer is the regular end of an association that was accepted, but an error in
  // one that was requested. Once it is acknowledged, isOpen is cleared so that the destructor
  // doesn't abort.
  if (isRequested || result != DUL_PEERREQUESTEDRELEASE) return Check(result);
  ASC_acknowledgeRelease(association);
  isOpen = false;
  return Result::NothingFound;
}

Result Association::ReceiveBytes(const Message& message, const std::function<Result(std::string_view)>& take) {
  Result taken = Result::Done;
  OutputStream stream([&](std::string_view bytes) {
    if (taken == Result::Done) taken = take(bytes);
    // The stream can't return the refusal itself, so the link is made to fail, which ends the
    // reading and later leads to an abort.
    if (taken != Result::Done) link.failure = "the dataset is not wanted";
  });
  T_ASC_PresentationContextID context = message.context;
  const OFCondition received =
      DIMSE_receiveDataSetInFile(association, DIMSE_BLOCKING, 0, &context, &stream, nullptr, nullptr);
  // DCMTK's error would only be a consequence of the refusal, so the result of `take` goes first.
  if (taken != Result::Done) return taken;
  const Result result = Check(received);
  // The syntax of a dataset is looked up by the context of its command, so bytes from another
  // context could be parsed wrongly.
  return result == Result::Done && context != message.context ? Break("a dataset came in another context") : result;
}

Result Association::ReceiveDataset(const Message& message, DcmDataset* dataset, AnswerBudget& budget) {
  std::string bytes;
  const Result result = ReceiveBytes(message, [&](std::string_view more) {
    // Checked before the bytes are added, so the subtraction below can't wrap around.
    if (bytes.size() + more.size() > budget.bytes) return Fail(Result::Failed, peer, "the answer is too long");
    bytes += more;
    return Result::Done;
  });
  if (result != Result::Done) return result;
  // The budget spans several answers: of 1000 bytes, a first answer of 600 leaves 400 for all that
  // follow.
  budget.bytes -= bytes.size();
  const OFCondition parsed =
      ParseDataset(bytes, DcmXfer(SyntaxOf(message.context).c_str()).getXfer(), *dataset, budget);
  if (parsed.good()) return Result::Done;
  // A count of 0 shows that the parser used up its budget, which is then reported instead of a
  // malformed dataset.
  return Break(budget.readsAndValues ? std::string("malformed dataset: ") + parsed.text() : "the answer is too long");
}

} // namespace orva::medical
