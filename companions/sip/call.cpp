/*
 * Carries one call through SIP, from either side. Dial sends an INVITE and OnInviteResponse
 * follows it; Ring, Answer and OnAckOrCancel handle one from a peer, and both ways meet in
 * Connect. From then on Dispatch brings the peer's requests, while Poll enforces the deadlines and
 * probes a silent peer. Two states run side by side: `hasEnded` says that the call is over for the
 * host, and `phase` how far the signalling is. After End the call must still be polled until
 * `phase` is Over, because a CANCEL, an ACK or a BYE may be outstanding.
 */
#include "companions/sip/call.h"

#include "companions/log.h"

namespace orva::sip {
namespace {

using namespace std::chrono_literals;

constexpr auto LongestRinging = 120s;
constexpr auto LongestTransaction = 35s; // sofia gives up after 32
// A peer on hold may send nothing at all, so silence alone ends no call: the peer is asked first. A network that is
// gone for 20 seconds doesn't end it either.
constexpr auto SilenceBeforeProbe = 3s, LongestProbe = 27s;
constexpr auto UsualAnswer = 3s; // to a probe, by a peer that is there

// Any other response to a probe comes from the peer itself, even if it is a refusal.
bool MeansPeerIsGone(int status) {
  constexpr int Statuses[] = {404, 408, 477, 481, 503, 504};
  return std::ranges::count(Statuses, status);
}

} // namespace

// An empty body returns 0 and leaves `offer` as it was, so the caller sees no offer and has to
// send one itself. SDP that can't be parsed gives 400, and SDP without a usable stream gives 488.
int ReadOffer(const sip_t& invite, std::optional<SessionDescription>* offer) {
  if (BodyOf(invite).empty()) return 0;
  *offer = ParseSdp(BodyOf(invite));
  if (*offer && HasUsableMedia(**offer)) return 0;
  CompanionLog("[SIP] an offer is refused: %s", *offer ? "it has no stream that we know" : "its SDP is malformed");
  return *offer ? 488 : 400;
}

int StatusForPlainRequest(const sip_t& request) {
  const sip_method_t method = request.sip_request->rq_method;
  if (method == sip_method_ack || method == sip_method_cancel || method == sip_method_bye || method == sip_method_info)
    return 481;
  return method == sip_method_options || method == sip_method_message ? StatusOk : 405;
}

Call::Call(Agent& agent, std::shared_ptr<call::CallLink> link, Handlers handlers)
    : agent(agent), link(std::move(link)), handlers(std::move(handlers)), deadline(Clock::now() + LongestRinging) {}

bool Call::OpenMedia(const MediaFormat& format) {
  media = CallMedia::Open(agent.account.localAddress, format, link);
  return media != nullptr;
}

// ---- Calling

void Call::Dial(const std::string& peer, const MediaFormat& format) {
  // The null response does no harm: a status from 300 up ends the call before OnInviteResponse
  // looks at the response or at `ownInvite`, which doesn't exist yet.
  if (!OpenMedia(format)) return OnInviteResponse(500, nullptr);
  const std::string uri = peerUri = agent.UriOf(peer);
  offeredCodes = format.codes;
  leg = agent.MakeLeg(uri, Dispatch, this);
  ownInvite.emplace(agent, leg.get(), Request::Content{.method = sip_method_invite, .uri = uri, .sdp = media->Offer()},
                    std::bind_front(&Call::OnInviteResponse, this));
  ownInvite->Send();
}

void Call::OnInviteResponse(int status, const sip_t* response) {
  if (phase != Phase::Calling) return;
  if (status >= 300) {
    phase = Phase::Over;
    return End(status);
  }
  // The last body that isn't empty counts: a 183 with SDP, followed by a 200 without any, is
  // settled with the SDP of the 183.
  const std::string address = ownInvite->ResponderAddress();
  // Some gateways answer in a provisional response and don't repeat it.
  if (!BodyOf(*response).empty()) earlyAnswer = BodyOf(*response);
  if (status < 200) {
    if (!hasEnded) handlers.onRing(status, address, offeredCodes);
    return;
  }
  // The leg needs the peer's tag and route before a request can follow in the dialog. This happens
  // even if the host has hung up meanwhile: a 200 that crosses our CANCEL is acknowledged, and
  // Connect then sends the BYE.
  nta_leg_rtag(leg.get(), response->sip_to->a_tag);
  nta_leg_client_route(leg.get(), response->sip_record_route, response->sip_contact);
  ownInvite->Acknowledge();
  if (!hasEnded && !media->TakeAnswer(earlyAnswer)) End(488);
  Connect(address);
}

// ---- Being called

void Call::Ring(nta_incoming_t* invite, const sip_t& request, std::optional<SessionDescription> offer) {
  phase = Phase::Ringing;
  peerOffer = std::move(offer);
  peerUri = UriText(request.sip_from->a_url);
  TakeInvite(invite);
  // From and To change places because the leg sees the call from our side.
  leg.reset(nta_leg_tcreate(agent.Transactions(), Dispatch, this, SIPTAG_CALL_ID(request.sip_call_id),
                            SIPTAG_FROM(request.sip_to), SIPTAG_TO(request.sip_from),
                            NTATAG_REMOTE_CSEQ(request.sip_cseq->cs_seq), TAG_END()));
  // The leg's tag also goes on the responses to the INVITE, or the peer's later requests wouldn't
  // match this leg.
  if (!leg || !nta_incoming_tag(invite, nta_leg_tag(leg.get(), nullptr)) ||
      nta_leg_server_route(leg.get(), request.sip_record_route, request.sip_contact) < 0)
    return Reply(400);
  Reply(180);
}

void Call::TakeInvite(nta_incoming_t* transaction) {
  peerInvite.reset(transaction);
  nta_incoming_bind(
      transaction,
      [](void* call, nta_incoming_t*, const sip_t* request) {
        static_cast<Call*>(call)->OnAckOrCancel(request);
        return 0;
      },
      this);
}

// A refusal is the end of the call.
void Call::Reply(int status, const std::string& sdp) {
  const std::string contact = agent.Contact();
  nta_incoming_treply(peerInvite.get(), status, sip_status_phrase(status),
                      TAG_IF(status < 300, SIPTAG_CONTACT_STR(contact.c_str())), SIPTAG_ALLOW_STR(AllowedMethods),
                      TAG_IF(!sdp.empty(), SIPTAG_CONTENT_TYPE_STR(SdpType)),
                      TAG_IF(!sdp.empty(), SIPTAG_PAYLOAD_STR(sdp.c_str())), TAG_END());
  if (status < 300) return;
  phase = Phase::Over;
  End(status);
}

void Call::Answer(const MediaFormat& format) {
  if (phase != Phase::Ringing) return;
  if (!OpenMedia(format)) return Reply(500);
  // An INVITE without an offer turns the roles round: our 200 carries the offer, and the ACK must
  // bring the answer.
  isAnswerInAck = !peerOffer;
  const std::optional<std::string> sdp = peerOffer ? media->Answer(*peerOffer) : media->Offer();
  if (!sdp) return Reply(488);
  phase = Phase::Answered;
  deadline = Clock::now() + LongestTransaction;
  Reply(StatusOk, *sdp);
}

// `request` is null when the ACK has not come.
void Call::OnAckOrCancel(const sip_t* request) {
  if (request && request->sip_request->rq_method == sip_method_cancel) {
    if (phase == Phase::Ringing) Reply(487);
    return;
  }
  if (phase != Phase::Answered && phase != Phase::Connected) return;
  // Without an ACK the call ends with 408. As that sets `hasEnded`, the next line touches neither
  // the null request nor the freed media, and Connect sends a BYE.
  if (!request) End(408);
  if (std::exchange(isAnswerInAck, false) && !hasEnded && !media->TakeAnswer(BodyOf(*request))) End(488);
  const std::string address = SenderAddress(Message(nta_incoming_getrequest(peerInvite.get())));
  peerInvite.reset();
  Connect(address);
}

// ---- In the call

// The dialog is confirmed. A call that has ended meanwhile can only now be hung up.
void Call::Connect(const std::string& address) {
  if (hasEnded) return SendBye();
  media->StartSending();
  peerAddress = address;
  lastSignOfLife = Clock::now();
  // The ACK of a later INVITE leads here too, so the host hears of the start only when the phase
  // changes.
  if (std::exchange(phase, Phase::Connected) != Phase::Connected) handlers.onStart(address);
}

int Call::Dispatch(void* call, nta_leg_t*, nta_incoming_t* transaction, const sip_t* request) {
  return static_cast<Call*>(call)->OnRequest(transaction, *request);
}

int Call::OnRequest(nta_incoming_t* transaction, const sip_t& request) {
  if (phase == Phase::Calling || phase == Phase::Over) return 481;
  switch (request.sip_request->rq_method) {
    case sip_method_invite:
      return OnReinvite(transaction, request);
    case sip_method_bye:
      // The pending INVITE needs its own final response. Reply has then ended the call with 487,
      // so the End below reports nothing more.
      if (phase == Phase::Ringing) Reply(487);
      phase = Phase::Over;
      End(StatusOk);
      return StatusOk;
    case sip_method_info: // RFC 5168, with which room systems ask for a key frame
      if (media && BodyOf(request).find("picture_fast_update") != std::string_view::npos) link->RequestKeyFrame(0);
      return StatusOk;
    case sip_method_ack:
      return 481;
    default:
      const int status = StatusForPlainRequest(request);
      nta_incoming_treply(transaction, status, sip_status_phrase(status), SIPTAG_ALLOW_STR(AllowedMethods),
                          SIPTAG_ACCEPT_STR(SdpType), TAG_END());
      return status;
  }
}

// A new INVITE that is refused leaves the call as it was.
int Call::OnReinvite(nta_incoming_t* transaction, const sip_t& request) {
  if (hasEnded) return 481;
  // A new offer has to wait while the first INVITE is unanswered or our own offer still lacks its
  // answer.
  if (phase == Phase::Ringing || isAnswerInAck) return 491;
  if (const int refusal = nta_check_required(transaction, &request, nullptr, TAG_END())) return refusal;
  std::optional<SessionDescription> offer;
  if (const int refusal = ReadOffer(request, &offer)) return refusal;
  const std::optional<std::string> sdp = offer ? media->Answer(*offer) : media->Offer();
  if (!sdp) {
    media->StartSending();
    return 488;
  }
  isAnswerInAck = !offer;
  nta_leg_server_route(leg.get(), request.sip_record_route, request.sip_contact);
  TakeInvite(transaction);
  Reply(StatusOk, *sdp);
  return 0;
}

// Say media stops at 0 s: an OPTIONS goes out at 3 s, with the deadline at 30 s. A 200 at 4 s
// counts as a sign of life, so the next poll ends the probe, and another follows at about 7 s if
// the silence lasts. A 481 moves the deadline to the present instead, and the next poll gives up.
void Call::WatchPeer() {
  const auto now = Clock::now();
  lastSignOfLife = std::max(lastSignOfLife, media->LastHeard());
  if (now - lastSignOfLife < SilenceBeforeProbe) {
    isProbing = false;
  } else if (!std::exchange(isProbing, true)) {
    deadline = now + LongestProbe;
    mustProbeAgain = false;
    probe.emplace(agent, leg.get(), Request::Content{.method = sip_method_options}, [this](int status, const sip_t*) {
      if (status < 200 || phase != Phase::Connected) return;
      if (!MeansPeerIsGone(status))
        lastSignOfLife = Clock::now();
      else if (agent.HasAddress())
        deadline = Clock::now();
      else
        mustProbeAgain = true; // it is our network that is gone, and it may come back
    });
    probe->Send();
  } else if (now >= deadline) {
    CompanionLog("[SIP] the peer sends no media and does not answer");
    GiveUpPeer();
  } else if (mustProbeAgain && agent.HasAddress()) {
    mustProbeAgain = false;
    probe->Send();
  }
}

void Call::GiveUpPeer() {
  End(408);
  SendBye();
}

bool Call::YieldTo(const sip_t& invite, const std::string& address) {
  const Home home = MakeHome();
  const url_t* const peer = url_make(home.get(), peerUri.c_str());
  // The subtraction recovers when the probe began: at 3 s the deadline became 30 s, so the peer is
  // overdue after 30 - 27 + 3 = 6 s. A response that means it is gone has pulled the deadline
  // forward, which makes this true at once.
  const bool isUnanswered = isProbing && Clock::now() > deadline - LongestProbe + UsualAnswer;
  if (phase != Phase::Connected || !isUnanswered || address != peerAddress || !peer ||
      url_cmp(peer, invite.sip_from->a_url))
    return false;
  CompanionLog("[SIP] the peer of a silent call has lost it and calls anew");
  GiveUpPeer();
  return true;
}

// ---- Ending

void Call::Poll() {
  // Only requests inside a dialog get this far beyond the limit, and they do for as long as the dialog exists.
  if (agent.ServerTransactionCount() > 2 * MostServerTransactions && phase != Phase::Calling) {
    CompanionLog("[SIP] the call is dropped: the peer floods it with requests");
    return Drop(503);
  }
  if (media) media->Poll();
  if (phase == Phase::Connected) return WatchPeer();
  if (Clock::now() < deadline) return;
  if (hasEnded) {
    phase = Phase::Over;
  } else if (phase == Phase::Ringing) {
    Reply(480);
  } else {
    // End comes before HangUp, which sets `hasEnded` and would keep `onEnd` from being called.
    End(408);
    HangUp();
  }
}

void Call::Drop(int status) {
  phase = Phase::Over;
  End(status);
}

// `hasEnded` is set first, so that the End inside Reply doesn't call `onEnd`. A call that waits
// for its ACK sends nothing here: the ACK, or its absence, leads to Connect, which sends the BYE.
void Call::HangUp() {
  hasEnded = true;
  deadline = Clock::now() + LongestTransaction;
  if (phase == Phase::Calling) ownInvite->Cancel();
  if (phase == Phase::Ringing) Reply(480); // a 603 would end it at all other phones, too
  if (phase == Phase::Connected) SendBye();
  media.reset();
}

// One call may get here several times, and the exchange lets just the first report through.
// `phase` is left to the caller.
void Call::End(int status) {
  media.reset();
  if (!std::exchange(hasEnded, true)) handlers.onEnd(status);
}

void Call::SendBye() {
  phase = Phase::Leaving;
  deadline = Clock::now() + LongestTransaction;
  bye.emplace(agent, leg.get(), Request::Content{.method = sip_method_bye}, [this](int status, const sip_t*) {
    if (status >= 200) phase = Phase::Over;
  });
  bye->Send();
}

} // namespace orva::sip
