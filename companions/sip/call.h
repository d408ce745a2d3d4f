// A call lasts from its INVITE to the end of its last transaction.
#pragma once

#include "companions/sip/call_media.h"
#include "companions/sip/request.h"

namespace orva::sip {

class Call {
 public:
  struct Handlers {
    RingHandler onRing;
    StartHandler onStart;
    StatusHandler onEnd; // once, and not after HangUp
  };

  Call(Agent& agent, std::shared_ptr<call::CallLink> link, Handlers handlers);
  Call(const Call&) = delete;
  Call& operator=(const Call&) = delete;

  void Dial(const std::string& peer, const MediaFormat& format);
  void Ring(nta_incoming_t* invite, const sip_t& request, std::optional<SessionDescription> offer);
  void Answer(const MediaFormat& format);
  void HangUp();
  void Drop(int status); // ends it here alone
  // Ends the call if it is silent, its peer doesn't answer, and the same peer is calling again. That phone was
  // restarted, and has forgotten the old call.
  bool YieldTo(const sip_t& invite, const std::string& address);

  void Poll(); // several times a second
  bool IsOver() const { return phase == Phase::Over; }

 private:
  enum class Phase {
    Calling,
    Ringing,
    Answered, // waiting for the ACK
    Connected,
    Leaving, // waiting for the response to our BYE
    Over
  };

  bool OpenMedia(const MediaFormat& format);
  void OnInviteResponse(int status, const sip_t* response);
  int OnRequest(nta_incoming_t* transaction, const sip_t& request);
  int OnReinvite(nta_incoming_t* transaction, const sip_t& request);
  void OnAckOrCancel(const sip_t* request);
  void TakeInvite(nta_incoming_t* transaction);
  void Reply(int status, const std::string& sdp = {});
  void Connect(const std::string& address);
  void WatchPeer();
  void GiveUpPeer();
  void End(int status);
  void SendBye();

  static int Dispatch(void* call, nta_leg_t* leg, nta_incoming_t* transaction, const sip_t* request);

  Agent& agent;
  const std::shared_ptr<call::CallLink> link;
  const Handlers handlers;
  Phase phase = Phase::Calling;
  bool hasEnded = false;      // as the host sees it; the signalling may take longer
  Clock::time_point deadline; // the end of any phase but Connected, and of the wait for a probe
  Clock::time_point lastSignOfLife;

  std::string peerUri, peerAddress; // where its signalling comes from
  Leg leg;
  std::optional<Request> ownInvite, probe, bye;
  bool isProbing = false, mustProbeAgain = false;
  ServerTransaction peerInvite;
  std::optional<SessionDescription> peerOffer; // from the first INVITE
  bool isAnswerInAck = false;
  std::string earlyAnswer;
  StreamCodes offeredCodes;
  std::unique_ptr<CallMedia> media;
};

// Reads the SDP of an INVITE, which may have none. Returns the status with which to refuse it, or 0.
int ReadOffer(const sip_t& invite, std::optional<SessionDescription>* offer);
// Returns the status for a request that needs no call, or for one that is refused.
int StatusForPlainRequest(const sip_t& request);

} // namespace orva::sip
