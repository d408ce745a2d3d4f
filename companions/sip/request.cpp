#include "companions/sip/request.h"

#include "companions/log.h"

namespace orva::sip {

Request::Request(Agent& agent, nta_leg_t* leg, Content content, Handler onResponse)
    : agent(agent), leg(leg), content(std::move(content)), onResponse(std::move(onResponse)) {}

void Request::Send() {
  const auto uriOrNull = [](const std::string& uri) { return uri.empty() ? nullptr : URL_STRING_MAKE(uri.c_str()); };
  const std::string contact = agent.Contact(), expires = std::to_string(content.expires.value_or(0));
  const bool hasContact = content.method == sip_method_invite || content.method == sip_method_register;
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
      nta_msg_request_complete(message.get(), leg, content.method, nullptr, uriOrNull(content.uri)) >= 0) {
    if (credentials) auc_authorize(&credentials, message.get(), request);
    transaction.reset(nta_outgoing_mcreate(agent.Transactions(), OnResponse, this, uriOrNull(content.nextHop),
                                           message.get(), TAG_END()));
  }
  if (transaction) {
    message.release(); // it belongs to the transaction now
    return;
  }
  CompanionLog("[SIP] can't send %s to %s", sip_method_name(content.method, ""), content.uri.c_str());
  onResponse(503, nullptr);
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
  const ClientTransaction ack(nta_outgoing_tcreate(leg, nullptr, nullptr, nullptr, SIP_METHOD_ACK, nullptr,
                                                   NTATAG_ACK_BRANCH(nta_outgoing_branch(transaction.get())),
                                                   SIPTAG_CSEQ(sequence), TAG_END()));
  // From here on sofia itself ends the calls of other phones to which the request was forked.
  transaction.reset();
}

int Request::OnResponse(void* request, nta_outgoing_t* transaction, const sip_t* response) {
  Request& self = *static_cast<Request*>(request);
  const int status = response ? response->sip_status->st_status : nta_outgoing_status(transaction);
  if ((status == 401 || status == 407) && response && self.TakeChallenge(*response))
    self.Send();
  else if (status != 100)
    self.onResponse(status, response);
  return 0;
}

// We answer only with a digest, and only the registrar: whoever gets one can try passwords against it at leisure.
bool Request::TakeChallenge(const sip_t& response) {
  constexpr int MostChallenges = 3;
  if (isCancelled || ++challenges > MostChallenges || ResponderAddress() != agent.registrarAddress) return false;
  const auto isNew = [&](const msg_auth_t* challenge, msg_hclass_t* reply) {
    return challenge && auc_challenge(&credentials, home.get(), challenge, reply) > 0;
  };
  const bool isFromServer = isNew(response.sip_www_authenticate, sip_authorization_class);
  const bool isFromProxy = isNew(response.sip_proxy_authenticate, sip_proxy_authorization_class);
  if (!isFromServer && !isFromProxy) return false; // the same again: the password is wrong
  auc_all_credentials(&credentials, "Digest", nullptr, agent.account.user.c_str(), agent.account.password.c_str());
  return auc_has_authorization(&credentials) > 0;
}

} // namespace orva::sip
