// A request of ours lives until its final response. It is sent again with a digest when the registrar asks for one.
// With a digest, passwords can be tried offline, and a registrar also passes on challenges of a peer. So one counts
// only where the registrar's is due: see TakeChallenge.
#pragma once

#include "companions/net/authentication.h"
#include "companions/sip/agent.h"

namespace orva::sip {

// Returns the challenges as HTTP has them. Only a digest is answered.
net::Headers DigestsIn(const msg_auth_t* challenge);

class Request {
 public:
  struct Content {
    sip_method_t method;
    std::string uri = {}; // empty: as the dialog says
    std::optional<uint32_t> expires = {};
    std::string sdp = {};
  };
  // The handler gets every response but 100 and the challenges that were met. `response` may be null for a failure. The
  // handler may not destroy this request.
  using Handler = std::function<void(int status, const sip_t* response)>;

  Request(Agent& agent, nta_leg_t* leg, Content content, Handler onResponse);
  Request(const Request&) = delete;
  Request& operator=(const Request&) = delete;

  void Send();
  std::string ResponderAddress() const;

  // These two are for an INVITE.
  void Cancel();
  void Acknowledge(); // only its 2xx: sofia acknowledges other and repeated responses

 private:
  static int OnResponse(void* request, nta_outgoing_t* transaction, const sip_t* response);
  std::string NextHop() const;
  void AddCredentials(msg_t* message, sip_t* request);
  bool TakeChallenge(const sip_t& response);

  Agent& agent;
  nta_leg_t* const leg;
  const Content content;
  const Handler onResponse;
  const Home home = MakeHome();
  net::Authorizer forRegistrar, forProxy;
  int challenges = 0;
  bool isCancelled = false;
  ClientTransaction transaction;
};

} // namespace orva::sip
