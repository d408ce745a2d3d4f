#include "companions/sip/agent.h"

#include "companions/log.h"
#include "companions/net/adapters.h"
#include "companions/net/encoding.h"
#include "companions/net/own_sockets.h"
#include "companions/net/resolve.h"

#include <algorithm>
#include <cstring>
#include <map>
#include <mutex>

#include <arpa/inet.h>
#include <sofia-sip/msg_addr.h>
#include <sofia-sip/msg_mclass.h>
#include <sofia-sip/sip_parser.h>
#include <sofia-sip/su_log.h>
#include <sofia-sip/tport_tag.h>

namespace orva::sip {
namespace {

constexpr uint32_t DefaultPort = 5060, HighestPort = 65535;
constexpr unsigned LongestMessage = 65535;
constexpr std::string_view Scheme = "sip:";

bool IsAlphanumeric(char c) { return (c >= '0' && c <= '9') || ((c | 0x20) >= 'a' && (c | 0x20) <= 'z'); }

bool ConsistsOf(std::string_view text, std::string_view marks) {
  return !text.empty() &&
         std::ranges::all_of(text, [&](char c) { return IsAlphanumeric(c) || marks.find(c) != marks.npos; });
}

bool HasControlCharacter(std::string_view text) {
  return std::ranges::any_of(text, [](unsigned char c) { return c < ' ' || c == 0x7F; });
}

bool HasScheme(std::string_view peer) { return net::EqualsIgnoringCase(peer.substr(0, Scheme.size()), Scheme); }
bool IsUserName(std::string_view peer) { return peer.find_first_of("@:") == peer.npos; }

std::string EscapeUser(std::string_view user) {
  std::string escaped;
  for (const char& c : user)
    escaped += ConsistsOf({&c, 1}, "-_.!~*'()+") ? std::string(1, c) : "%" + net::ToHex({&c, 1});
  return escaped;
}

// People copy numbers as they are written: "+49 (0)30 123-456", with the zero that callers from abroad leave out. Other
// names stay as they are.
std::string WithoutNumberMarks(std::string name) {
  const bool isInternational = name.starts_with('+');
  std::string number = name;
  if (const size_t zero = number.find("(0)"); isInternational && zero != number.npos) number.erase(zero, 3);
  for (const std::string_view mark : {" ", "\u00A0", "\u202F", "-", "\u2011", "\u2013", ".", "/", "(", ")"})
    for (size_t at = 0; (at = number.find(mark, at)) != number.npos;) number.erase(at, mark.size());
  const bool isNumber = !number.empty() && number.find_first_not_of("+0123456789") == number.npos;
  return isNumber ? number : name;
}

std::string Quote(std::string_view text) {
  std::string quoted = "\"";
  for (const char c : text) quoted.append(c == '"' || c == '\\', '\\') += c;
  return quoted + '"';
}

bool IsSameUser(const url_t& uri, const std::string& user) {
  std::string name = uri.url_user;
  name.resize(url_unescape_to(name.data(), uri.url_user, name.size()));
  return name == user;
}

void WriteToOurLog(void*, const char* format, va_list arguments) {
  char line[512];
  std::vsnprintf(line, sizeof line, format, arguments);
  thread_local size_t last = 0; // a phone that fails to do something tries it again each second
  if (const size_t hash = std::hash<std::string_view>()(line); hash != std::exchange(last, hash))
    CompanionLog("[SIP] %s", std::string(net::Trim(line)).c_str());
}

// This stands in for su_init, which does the same and also sets the process to ignore SIGPIPE.
void StartSofia() {
  static std::once_flag once;
  std::call_once(once, [] {
    su_home_threadsafe(nullptr);
    su_log_redirect(su_log_default, WriteToOurLog, nullptr); // it writes to standard error otherwise
    su_log_init(su_log_default);
    su_log_init(su_log_global);
  });
}

// On a connection sofia limits only the message that begins a read. One that follows in the same read could claim any
// length, and be written to memory that sofia has miscounted. So the following message is made here, with the limit.
issize_t ExtractBody(msg_t* message, msg_pub_t* headers, char* bytes, isize_t size, int isEnd) {
  const issize_t used = sip_default_mclass()->mc_extract_body(message, headers, bytes, size, isEnd);
  const bool isWhole = used >= 0 && msg_is_complete(message) && !msg_has_error(message);
  const usize_t rest = usize_t(size - std::max(used, 0));
  if (isEnd || !isWhole || !rest) return used;
  msg_t* const next = msg_create(msg_mclass(message), int(msg_get_flags(message, MSG_FLG_USERMASK)));
  msg_iovec_t space = {};
  if (!next || msg_recv_iovec(next, &space, 1, rest, /*exact=*/0) != 1) return msg_destroy(next), -1;
  std::copy_n(bytes + used, rest, static_cast<char*>(space.mv_base));
  msg_recv_commit(next, rest, /*eos=*/0);
  msg_maxsize(next, LongestMessage);
  msg_addr_copy(next, message);
  msg_set_next(message, next);
  return used;
}

// A door station sends a name such as "Gate/Yard" or one with an umlaut as it is, without the quotes that sofia insists
// on. Nobody here needs the name.
template <auto Parse>
issize_t ParseWithoutName(su_home_t* home, msg_header_t* header, char* text, isize_t size) {
  char* const uri = *text == '"' ? nullptr : std::strchr(text, '<');
  return Parse(home, header, uri ? uri : text, size - isize_t(uri ? uri - text : 0));
}

template <auto Parse>
void AddWithoutName(msg_mclass_t* messages, const char* headerName) {
  msg_href_t header = *msg_find_hclass(sip_default_mclass(), headerName, nullptr);
  static msg_hclass_s lenient = *header.hr_class;
  lenient.hc_parse = ParseWithoutName<Parse>;
  lenient.hc_short[0] = '\0';
  header.hr_class = &lenient;
  msg_mclass_insert(messages, &header);
}

// Of two headers with one name, the one that was added first reads it. The other is for messages that sofia writes.
const msg_mclass_t* MessageClass() {
  static const msg_mclass_t* const own = [] {
    const msg_mclass_t* const usual = sip_default_mclass();
    msg_mclass_t* const made = msg_mclass_clone(usual, 0, msg_mclass_empty);
    if (!made) throw std::bad_alloc();
    made->mc_extract_body = ExtractBody;
    AddWithoutName<sip_from_d>(made, "From:");
    AddWithoutName<sip_to_d>(made, "To:");
    AddWithoutName<sip_contact_d>(made, "Contact:");
    for (const msg_href_t& header : usual->mc_hash) msg_mclass_insert(made, &header);
    return made;
  }();
  return own;
}

// Returns the connections to that local port, by the peer's address. sofia's own list leaves some out.
std::map<in_addr_t, std::vector<int>> AcceptedSockets(in_addr_t address, uint16_t port) {
  std::map<in_addr_t, std::vector<int>> byHost;
  for (const auto& [socket, type, local, remote] : net::OwnSockets())
    if (type == SOCK_STREAM && remote.sin_port && local.sin_addr.s_addr == address && local.sin_port == htons(port))
      byHost[remote.sin_addr.s_addr].push_back(socket);
  return byHost;
}

} // namespace

std::string FirstAdapterAddress() {
  for (const net::Adapter& adapter : net::ListAdapters())
    if (!adapter.isLoopback) return adapter.address;
  return {};
}

std::optional<Account> CompleteAccount(Account account) {
  for (std::string* name : {&account.registrar, &account.domain}) *name = net::Trim(*name);
  if (account.registrar.empty()) account.registrar = account.domain;
  if (account.domain.empty()) account.domain = account.registrar;
  if (!account.port) account.port = DefaultPort;
  if (account.localAddress.empty()) account.localAddress = "127.0.0.1";
  if (const size_t colon = account.user.find(':'); colon != account.user.npos) {
    account.login = account.user.substr(colon + 1);
    account.user.resize(colon);
  }
  if (account.login.empty()) account.login = account.user;
  in_addr local = {};
  const char* fault = nullptr;
  if (!account.registrar.empty() && !(ConsistsOf(account.registrar, "-._") && ConsistsOf(account.domain, "-._")))
    fault = "the registrar or domain is no host name";
  if (account.port > HighestPort || account.localPort > HighestPort) fault = "a port is out of range";
  if (inet_pton(AF_INET, account.localAddress.c_str(), &local) != 1 || local.s_addr == INADDR_ANY)
    fault = "the local address is not the IPv4 address of an adapter";
  if (account.user.empty() || HasControlCharacter(account.user + account.login + account.displayName))
    fault = "the account is empty, or it or the display name holds a control character";
  if (!fault) return account;
  CompanionLog("[SIP] %s", fault);
  return std::nullopt;
}

bool IsPeerValid(std::string_view peer) {
  peer = net::Trim(peer);
  if (IsUserName(peer)) return !peer.empty() && !HasControlCharacter(peer);
  if (HasScheme(peer))
    peer.remove_prefix(Scheme.size());
  else if (peer.find('@') == peer.npos)
    return false; // another scheme
  if (!ConsistsOf(peer, "-_.!~*'()+%&=$,;/:@")) return false;
  const Home home = MakeHome();
  const url_t* const parsed = url_make(home.get(), (std::string(Scheme) + std::string(peer)).c_str());
  return parsed && parsed->url_host && ConsistsOf(parsed->url_host, "-._") && !parsed->url_password;
}

std::string PeerForLog(std::string_view peer) {
  const size_t colon = peer.find(':', HasScheme(peer) ? Scheme.size() : 0), at = peer.rfind('@');
  if (at == peer.npos || colon > at) return std::string(peer);
  return std::string(peer.substr(0, colon + 1)) + "***" + std::string(peer.substr(at));
}

std::string UriText(const url_t* uri) {
  url_t bare = *uri;
  bare.url_password = bare.url_headers = nullptr;
  const Home home = MakeHome();
  const char* const text = url_as_string(home.get(), &bare);
  return text ? text : "";
}

std::string SenderAddress(const Message& message) {
  if (!message || nta_msg_is_internal(message.get())) return {};
  char text[INET_ADDRSTRLEN] = "";
  const su_sockaddr_t* const address = msg_addr(message.get());
  if (address->su_family == AF_INET) inet_ntop(AF_INET, &address->su_sin.sin_addr, text, sizeof text);
  return text;
}

std::string_view BodyOf(const sip_t& message) {
  return message.sip_payload ? std::string_view(message.sip_payload->pl_data, message.sip_payload->pl_len) : "";
}

bool Agent::Open(nta_message_f* onMessage, void* context) {
  constexpr unsigned LongestSilenceInMessageMs = 30000;
  StartSofia();
  root.reset(su_root_create(nullptr));
  if (!root) return false;
  su_root_threading(root.get(), 0);
  const std::string uri = TransportUri("", account.localAddress, account.localPort);
  // There is one transport, so a long request must not be moved from UDP to TCP. The STUN server that sofia
  // runs on the same port by default writes to standard error. A copy of an INVITE finds the line busy: a 482 would
  // make a transaction past our limit.
  transactions.reset(nta_agent_create(root.get(), URL_STRING_MAKE(uri.c_str()), onMessage, context, NTATAG_UA(1),
                                      NTATAG_CLIENT_RPORT(1), NTATAG_MERGE_482(0), NTATAG_UDP_MTU(LongestMessage),
                                      NTATAG_MAXSIZE(LongestMessage), NTATAG_MCLASS(MessageClass()),
                                      TPTAG_TIMEOUT(LongestSilenceInMessageMs), TPTAG_STUN_SERVER(0), TAG_END()));
  if (!transactions) return false; // sofia has logged why
  const char* const boundPort = nta_agent_via(transactions.get())->v_port;
  localPort = net::ParseNumber<uint32_t>(boundPort ? boundPort : "").value_or(DefaultPort);
  net::KeepPortFromForks(account.usesUdp ? SOCK_DGRAM : SOCK_STREAM, uint16_t(localPort));
  return true;
}

// sofia accepts connections until the host has no descriptor left. So those of the address with the most are closed,
// and a flood keeps no other peer out. A peer connects again when it has something to send.
void Agent::CloseSurplusConnections() {
  constexpr size_t MostConnections = 64, StepsBetweenCounts = 16;
  if (account.usesUdp || ++steps % StepsBetweenCounts) return;
  std::multimap<size_t, std::pair<in_addr_t, std::vector<int>>, std::greater<>> byCount;
  size_t count = 0;
  for (const auto& host : AcceptedSockets(inet_addr(account.localAddress.c_str()), uint16_t(localPort)))
    count += byCount.emplace(host.second.size(), host)->first;
  for (auto most = byCount.begin(); count > MostConnections; count -= most++->first) {
    const auto& [host, sockets] = most->second;
    char text[INET_ADDRSTRLEN];
    CompanionLog("[SIP] too many connections: those of %s are closed", inet_ntop(AF_INET, &host, text, sizeof text));
    for (const int socket : sockets) shutdown(socket, SHUT_RDWR); // sofia sees the end, and closes it
  }
}

size_t Agent::ServerTransactionCount() const {
  usize_t count = 0;
  nta_agent_get_stats(transactions.get(), NTATAG_S_IRQ_HASH_USED_REF(count), TAG_END());
  return count;
}

bool Agent::HasAddress() const {
  return std::ranges::count(net::ListAdapters(), account.localAddress, &net::Adapter::address);
}

bool Agent::HasWayToRegistrar() const { return !registrarAddresses.empty() && net::HasRoute(registrarAddresses[0]); }

Leg Agent::MakeLeg(const std::string& remoteUri, nta_request_f* onRequest, void* context) const {
  const std::string name = account.displayName.empty() ? "" : Quote(account.displayName) + " ";
  const std::string from = name + "<" + OwnUri() + ">", to = "<" + remoteUri + ">";
  const std::string callId = net::ToHex(net::RandomBytes(16));
  Leg leg(nta_leg_tcreate(transactions.get(), onRequest, context, SIPTAG_FROM_STR(from.c_str()),
                          SIPTAG_TO_STR(to.c_str()), SIPTAG_CALL_ID_STR(callId.c_str()), TAG_END()));
  if (leg) nta_leg_tag(leg.get(), nullptr);
  return leg;
}

std::string Agent::OwnUri() const { return "sip:" + EscapeUser(account.user) + "@" + account.domain; }

std::string Agent::UriOf(const std::string& pasted) const {
  const std::string peer(net::Trim(pasted));
  if (IsUserName(peer)) return "sip:" + EscapeUser(WithoutNumberMarks(peer)) + "@" + account.domain;
  return HasScheme(peer) ? peer : "sip:" + peer;
}

std::string Agent::TransportUri(const std::string& user, const std::string& host, uint32_t port) const {
  return "sip:" + (user.empty() ? "" : EscapeUser(user) + "@") + host + ":" + (port ? std::to_string(port) : "*") +
         (account.usesUdp ? ";transport=udp" : ";transport=tcp");
}

std::string Agent::Contact() const { return "<" + TransportUri(account.user, account.localAddress, localPort) + ">"; }

bool Agent::IsOwnContact(const url_t& uri) const {
  return uri.url_host && uri.url_host == account.localAddress && url_port(&uri) == std::to_string(localPort);
}

bool Agent::IsOwnUser(const url_t& uri) const { return !uri.url_user || IsSameUser(uri, account.user); }

bool Agent::IsRegistrar(const std::string& address) const { return std::ranges::count(registrarAddresses, address); }

std::string Agent::NextHopTo(const std::string& uri) const {
  const Home home = MakeHome();
  const url_t* const parsed = url_make(home.get(), uri.c_str());
  if (!parsed || !parsed->url_host) return {};
  const bool isOurs = net::EqualsIgnoringCase(parsed->url_host, account.domain) ||
                      net::EqualsIgnoringCase(parsed->url_host, account.registrar);
  if (!isOurs || (parsed->url_port && parsed->url_port != std::to_string(account.port))) return {};
  return TransportUri("", registrarAddresses.empty() ? "" : registrarAddresses[0], account.port);
}

} // namespace orva::sip
