// An agent has what a phone's registration and calls share: the account, and sofia-sip's transports and transactions.
// Everything here belongs to the phone's thread.
//
// We use sofia's transaction layer (nta) and not its user agent (nua), which cuts passwords at a colon, never registers
// again after an outage, and can't be destroyed for half a minute when a peer is silent.
#pragma once

#include "companions/sip/sip.h"
#include "platform/free_with.h"

#include <chrono>
#include <utility>

#define NTA_AGENT_MAGIC_T void
#define NTA_LEG_MAGIC_T void
#define NTA_INCOMING_MAGIC_T void
#define NTA_OUTGOING_MAGIC_T void
#include <sofia-sip/nta.h>
#include <sofia-sip/sip_header.h>
#include <sofia-sip/sip_status.h>

namespace orva::sip {

using Clock = std::chrono::steady_clock;

using Home = std::unique_ptr<su_home_t, FreeWith<su_home_unref>>;
using Message = std::unique_ptr<msg_t, FreeWith<msg_destroy>>;
using Leg = std::unique_ptr<nta_leg_t, FreeWith<nta_leg_destroy>>;
using ServerTransaction = std::unique_ptr<nta_incoming_t, FreeWith<nta_incoming_destroy>>;
using ClientTransaction = std::unique_ptr<nta_outgoing_t, FreeWith<nta_outgoing_destroy>>;

inline Home MakeHome() { return Home(static_cast<su_home_t*>(su_home_new(sizeof(su_home_t)))); }

inline constexpr const char* AllowedMethods = "INVITE, ACK, BYE, CANCEL, OPTIONS, INFO, MESSAGE";
inline constexpr const char* SdpType = "application/sdp";
// Over UDP each server transaction keeps its request, of up to 64 KB, for 32 seconds. Above this number no call is
// taken.
inline constexpr size_t MostServerTransactions = 256;

// Returns the account with its defaults filled in, or nothing for one that can't be used.
std::optional<Account> CompleteAccount(Account account);

std::string UriText(const url_t* uri);
std::string SenderAddress(const Message& message); // empty for a response that sofia has made up
std::string_view BodyOf(const sip_t& message);

class Agent {
 public:
  explicit Agent(Account account) : account(std::move(account)) {}

  // `onMessage` gets, and owns, the messages that belong to no transaction and no dialog.
  bool Open(nta_message_f* onMessage, void* context);
  void CloseSurplusConnections(); // call it after each step of the loop, which accepts one at most
  size_t ServerTransactionCount() const;
  bool HasAddress() const;        // false while no adapter has ours
  bool HasWayToRegistrar() const; // through any adapter
  su_root_t* Root() const { return root.get(); }
  nta_agent_t* Transactions() const { return transactions.get(); }

  Leg MakeLeg(const std::string& remoteUri, nta_request_f* onRequest, void* context) const; // from us, with a tag
  std::string OwnUri() const;
  std::string UriOf(const std::string& peer) const;
  std::string Contact() const;
  bool IsOwnContact(const url_t& uri) const;
  bool IsOwnUser(const url_t& uri) const; // true also without a user
  bool IsRegistrar(const std::string& address) const;
  // Returns the registrar's address for its name or our domain, and else an empty URI.
  std::string NextHopTo(const std::string& uri) const;

  const Account account;
  std::vector<std::string> registrarAddresses; // all that its name has had, numeric; the first is in use

 private:
  std::string TransportUri(const std::string& user, const std::string& host, uint32_t port) const;

  std::unique_ptr<su_root_t, FreeWith<su_root_destroy>> root;
  std::unique_ptr<nta_agent_t, FreeWith<nta_agent_destroy>> transactions;
  uint32_t localPort = 0;
  size_t steps = 0;
};

} // namespace orva::sip
