#include "companions/sip/request.h"

#include "companions/log.h"
#include "companions/net/encoding.h"

#include <algorithm>

#include <sofia-sip/nta_tport.h>
#include <sofia-sip/tport.h>

namespace orva::sip {
namespace {

const url_string_t* UriOrNull(const std::string& uri) { return uri.empty() ? nullptr : URL_STRING_MAKE(uri.c_str()); }

// A connection that a router has forgotten swallows all requests, for a quarter of an hour. The next one opens another.
void CloseConnection(nta_outgoing_t* transaction) {
  tport_t* connection = nta_outgoing_transport(transaction);
  if (connection && tport_is_tcp(connection) && tport_is_secondary(connection)) tport_shutdown(connection, SHUT_RDWR);
  tport_decref(&connection);
}

} // namespace

net::Headers DigestsIn(const msg_auth_t* challenge) {
  net::Headers fields;
  for (; challenge; challenge = challenge->au_next) {
    std::string value;
    for (const msg_param_t* parameter = challenge->au_params; parameter && *parameter; ++parameter)
      value += (value.empty() ? "" : ", ") + std::string(*parameter);
    // The answer repeats the values, and a line break there would begin another header.
    const bool isText = std::ranges::none_of(value, [](unsigned char byte) { return byte < ' ' || byte == 0x7F; });
    if (isText && net::EqualsIgnoringCase(challenge->au_scheme, "Digest"))
      fields.push_back({"WWW-Authenticate", "Digest " + value});
  }
  return fields;
}

Request::Request(Agent& agent, nta_leg_t* leg, Content content, Handler onResponse)
    : agent(agent),
      leg(leg),
      content(std::move(content)),
      onResponse(std::move(onResponse)),
      forRegistrar({agent.account.login, agent.account.password}),
      forProxy({agent.account.login, agent.account.password}) {}

// Returns an empty URI where the next hop isn't the registrar: sofia looks that up.
std::string Request::NextHop() const {
  const sip_route_t* route = nullptr;
  const sip_contact_t* peer = nullptr;
  nta_leg_get_route(leg, &route, &peer);
  return agent.NextHopTo(route ? UriText(route->r_url) : peer ? UriText(peer->m_url) : content.uri);
}

void Request::Send() {
  const std::string contact = agent.Contact(), expires = std::to_string(content.expires.value_or(0));
  const bool hasContact = content.method == sip_method_invite || content.method == sip_method_register;
  const std::string nextHop = NextHop();
  const bool hasSdp = !content.sdp.empty();

  transaction.reset();
  Message message(nta_msg_create(agent.Transactions(), 0));
  sip_t* const request = sip_object(message.get());
  if (leg && request &&
      sip_add_tl(message.get(), request, TAG_IF(hasContact, SIPTAG_CONTACT_STR(contact.c_str())),
                 TAG_IF(hasContact, SIPTAG_ALLOW_STR(AllowedMethods)),
                 TAG_IF(content.expires, SIPTAG_EXPIRES_STR(expires.c_str())),
                 TAG_IF(hasSdp, SIPTAG_CONTENT_TYPE_STR(SdpType)),
                 TAG_IF(hasSdp, SIPTAG_PAYLOAD_STR(content.sdp.c_str())), SIPTAG_USER_AGENT_STR("Orva"),
                 TAG_END()) >= 0 &&
      nta_msg_request_complete(message.get(), leg, content.method, nullptr, UriOrNull(content.uri)) >= 0) {
    AddCredentials(message.get(), request);
    transaction.reset(
        nta_outgoing_mcreate(agent.Transactions(), OnResponse, this, UriOrNull(nextHop), message.get(), TAG_END()));
  }
  if (transaction) {
    message.release(); // it belongs to the transaction now
    return;
  }
  CompanionLog("[SIP] can't send %s to %s", sip_method_name(content.method, ""), content.uri.c_str());
  onResponse(503, nullptr);
}

// These are empty before the first challenge.
void Request::AddCredentials(msg_t* message, sip_t* request) {
  const char* const method = sip_method_name(content.method, "");
  const char* const uri = url_as_string(home.get(), request->sip_request->rq_url);
  const std::string own = forRegistrar.Authorization(method, uri), proxys = forProxy.Authorization(method, uri);
  sip_add_tl(message, request, TAG_IF(!own.empty(), SIPTAG_AUTHORIZATION_STR(own.c_str())),
             TAG_IF(!proxys.empty(), SIPTAG_PROXY_AUTHORIZATION_STR(proxys.c_str())), TAG_END());
}

std::string Request::ResponderAddress() const {
  return SenderAddress(Message(nta_outgoing_getresponse(transaction.get())));
}

void Request::Cancel() {
  isCancelled = true;
  if (transaction) nta_outgoing_cancel(transaction.get());
}

void Request::Acknowledge() {
  const sip_cseq_t* const sequence = sip_cseq_create(home.get(), nta_outgoing_cseq(transaction.get()), SIP_METHOD_ACK);
  const std::string nextHop = NextHop();
  const ClientTransaction ack(nta_outgoing_tcreate(leg, nullptr, nullptr, UriOrNull(nextHop), SIP_METHOD_ACK, nullptr,
                                                   NTATAG_ACK_BRANCH(nta_outgoing_branch(transaction.get())),
                                                   SIPTAG_CSEQ(sequence), TAG_END()));
  // From here on sofia itself ends the calls of other phones to which the request was forked.
  transaction.reset();
}

int Request::OnResponse(void* request, nta_outgoing_t* transaction, const sip_t* response) {
  Request& self = *static_cast<Request*>(request);
  const int status = response ? response->sip_status->st_status : nta_outgoing_status(transaction);
  if (status == 408 && self.ResponderAddress().empty()) CloseConnection(transaction);
  if ((status == 401 || status == 407) && response && self.TakeChallenge(*response))
    self.Send();
  else if (status != 100)
    self.onResponse(status, response);
  return 0;
}

// The registrar answers a REGISTER itself. It lets an INVITE pass once it knows who we are, so one with credentials may
// have been challenged by the peer. It begins anew without them, which the registrar alone sees. The realm tells
// nothing: the registrar may have another one for calls, and a peer can name any. All other requests belong to a call,
// where the registrar asks for no login.
bool Request::TakeChallenge(const sip_t& response) {
  constexpr int MostChallenges = 3;
  const bool isInvite = content.method == sip_method_invite, isRegister = content.method == sip_method_register;
  if (!(isInvite || isRegister) || isCancelled || ++challenges > MostChallenges ||
      !agent.IsRegistrar(ResponderAddress()))
    return false;
  const bool hadCredentials = challenges % 2 == 0;
  if (isInvite && hadCredentials) {
    for (net::Authorizer* const each : {&forRegistrar, &forProxy}) each->Accept({});
    return true;
  }
  const auto accepts = [](net::Authorizer& authorizer, const msg_auth_t* challenge) {
    return challenge && authorizer.Accept(DigestsIn(challenge));
  };
  const bool isFromRegistrar = accepts(forRegistrar, response.sip_www_authenticate);
  const bool isFromProxy = accepts(forProxy, response.sip_proxy_authenticate);
  return isFromRegistrar || isFromProxy;
}

} // namespace orva::sip
