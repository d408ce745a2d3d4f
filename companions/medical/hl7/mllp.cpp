#include "companions/medical/hl7/mllp.h"

#include "companions/net/blocking_tcp.h"

#include <utility>

namespace orva::medical::hl7 {
namespace {

using Clock = std::chrono::steady_clock;
using Acknowledgement = Reply::Acknowledgement;

constexpr char FrameStart = '\x0B';
constexpr size_t MaxReplyBytes = 4 << 20;
constexpr size_t SlowestBytesPerSecond = 16 << 10;
constexpr std::chrono::seconds LastBytesLimit{1};

// Some receivers send no frame, or none that ends. Then all is a reply that came before the connection ended. But half
// an answer to a query may show half a name: it has to end with the connection, and without having begun a frame.
std::optional<std::string> TakeRest(FrameReader& reader, bool isQuery, bool isClosed) {
  const std::string rest(reader.Rest());
  reader = {};
  const bool mayBeHalf = isQuery && (!isClosed || rest.find(FrameStart) != rest.npos);
  return rest.empty() || mayBeHalf ? std::nullopt : std::optional(rest);
}

Result CheckReply(const Peer& peer, const Reply& reply, bool isQuery) {
  if (reply.acknowledgement == Acknowledgement::Mismatched)
    return Fail(Result::Failed, peer, "another message was acknowledged");
  if (reply.acknowledgement == Acknowledgement::Rejected)
    return Fail(Result::Refused, peer, "negative acknowledgement");
  if (isQuery && reply.answer == Reply::Answer::None) return Fail(Result::Refused, peer, "the query was not answered");
  return Result::Done;
}

} // namespace

Result Exchange(const Peer& peer, std::string_view message, std::string_view controlId, Delivery* delivery,
                Reply* answer) {
  *delivery = Delivery::None;
  if (!peer.port || peer.port > UINT16_MAX) return Fail(Result::InvalidArgument, peer, "no such port");
  // Sending and receiving have limits as a whole: a peer that trickles never lets a single wait run out.
  auto end = Clock::now() + PeerTimeout() + std::chrono::seconds(message.size() / SlowestBytesPerSecond);
  net::BlockingTcp tcp(PeerTimeout(), [&] { return peer.isAborted() || Clock::now() > end; });
  const auto broken = [&] {
    return Fail(Result::Unreachable, peer, Clock::now() > end ? "too slow" : tcp.ErrorText());
  };
  // The message is sent in one piece, since simple receivers take their first read for all of it.
  const std::string framed = std::string(1, FrameStart).append(message).append("\x1C\r");
  if (!tcp.Connect(peer.host, uint16_t(peer.port), "") || !tcp.Send(framed)) return broken();
  *delivery = Delivery::Unknown;

  end = Clock::now() + PeerTimeout();
  bool isCommitted = false;
  for (FrameReader reader; reader.input.size() <= MaxReplyBytes;) {
    std::optional<std::string> frame = reader.Take();
    if (!frame && tcp.Receive(reader.input)) {
      // An acknowledgement ends soon after our control ID, even if its frame doesn't.
      const std::string_view rest = reader.Rest();
      if (!answer && rest.find(controlId, rest.find("MSA")) != rest.npos)
        end = std::min(end, Clock::now() + LastBytesLimit);
      continue;
    }
    if (!frame) frame = TakeRest(reader, answer, /*isClosed=*/Clock::now() <= end);
    if (!frame) return broken();
    const Reply reply = ReadReply(*frame, controlId);
    if (reply.acknowledgement == Acknowledgement::None) continue;
    if (reply.acknowledgement >= Acknowledgement::Rejected) *delivery = Delivery::Replied;
    if (answer && reply.acknowledgement == Acknowledgement::Committed && reply.answer == Reply::Answer::None) {
      if (!std::exchange(isCommitted, true)) end = Clock::now() + PeerTimeout(); // the answer takes its own time
      continue;
    }
    if (answer) *answer = reply;
    return CheckReply(peer, reply, answer);
  }
  return Fail(Result::Failed, peer, "the reply is too long");
}

} // namespace orva::medical::hl7
