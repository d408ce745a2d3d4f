#include "engine/network/ndi/discovery.h"

#include "companions/log.h"
#include "companions/net/adapters.h"

#include <algorithm>
#include <map>
#include <mutex>
#include <set>

#include <arpa/inet.h>
#include <poll.h>
#include <unistd.h>

namespace orva::ndi {
namespace {

constexpr int Rounds = 5; // nobody repeats a lost broadcast for us
constexpr net::Milliseconds RoundTime{100};
constexpr int MaxLateReads = 4096; // of answers that waited while the caller was busy; a flood must end too
constexpr size_t MaxListed = 4096;

// Returns the payload, if the datagram is one message of this type.
std::optional<std::string_view> PayloadOf(std::string_view datagram, Type type) {
  const std::optional<Header> header = ParseHeader(datagram);
  if (!header || header->type != type || header->size != datagram.size() - HeaderBytes) return std::nullopt;
  return datagram.substr(HeaderBytes);
}

// The addresses are in host byte order. Only a broadcast reaches all the senders that share the port, also on this
// machine.
std::set<uint32_t> BroadcastAddresses() {
  constexpr uint32_t OnLoopback = 0x7FFFFFFF, LongestPrefix = 30;
  std::set<uint32_t> addresses = {OnLoopback};
  for (const net::Adapter& adapter : net::ListAdapters())
    if (adapter.prefixLength <= LongestPrefix)
      addresses.insert(ntohl(inet_addr(adapter.address.c_str())) | UINT32_MAX >> adapter.prefixLength);
  return addresses;
}

std::vector<Offer> ListSenders() {
  std::map<std::pair<std::string, std::string>, Offer> found;
  Scan scan([&] { return found.size() == MaxListed; });
  while (const std::optional<Source> source = scan.Next())
    found.try_emplace({source->offer.name, source->offer.group}, source->offer);
  std::vector<Offer> offers;
  for (const auto& [names, offer] : found) offers.push_back(offer);
  return offers;
}

} // namespace

std::unique_ptr<net::UdpSocket> Announce(net::EventLoop& loop, const Offer& offer) {
  std::unique_ptr<net::UdpSocket> socket = net::UdpSocket::Open(loop, {"", DiscoveryPort}, {.sharesPort = true});
  if (!socket) return nullptr;
  socket->Receive([&socket = *socket, answer = MakeMessage({Type::Offer}, Encode(offer))](std::string_view datagram,
                                                                                          const net::Endpoint& asker) {
    // Others can't have sent a broadcast, and their addresses may well be forged.
    const auto hasSent = [&](const net::Adapter& adapter) { return adapter.IsOnLink(asker.address); };
    if (PayloadOf(datagram, Type::Query) && std::ranges::any_of(net::ListAdapters(), hasSent))
      socket.Send(asker, answer);
  });
  return socket;
}

Scan::Scan(net::AbortCheck isAborted)
    : isAborted(std::move(isAborted)), descriptor(socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0)) {
  const int on = 1, bufferBytes = 1 << 20; // all senders answer at once
  if (descriptor < 0) CompanionLog("[NETWORK] NDI: no socket for the search: error %d", errno);
  setsockopt(descriptor, SOL_SOCKET, SO_BROADCAST, &on, sizeof on);
  setsockopt(descriptor, SOL_SOCKET, SO_RCVBUF, &bufferBytes, sizeof bufferBytes);
}

Scan::~Scan() {
  if (descriptor >= 0) close(descriptor);
}

std::optional<Source> Scan::Next() {
  while (descriptor >= 0 && !isAborted()) {
    if (rounds < Rounds && Clock::now() >= roundEnd) {
      SendQueries();
      ++rounds;
      roundEnd = Clock::now() + RoundTime;
    }
    const auto left = std::max<int64_t>(std::chrono::ceil<net::Milliseconds>(roundEnd - Clock::now()).count(), 0);
    pollfd wanted = {descriptor, POLLIN, 0};
    const bool hasAnswer = poll(&wanted, 1, int(left)) > 0;
    if (rounds == Rounds && !left && (!hasAnswer || ++lateReads > MaxLateReads)) break;
    if (std::optional<Source> source = hasAnswer ? Receive() : std::nullopt) return source;
  }
  return std::nullopt;
}

void Scan::SendQueries() const {
  const std::string query = MakeMessage({Type::Query});
  for (const uint32_t address : BroadcastAddresses()) {
    const sockaddr_in to = {AF_INET, htons(DiscoveryPort), {htonl(address)}, {}};
    sendto(descriptor, query.data(), query.size(), 0, reinterpret_cast<const sockaddr*>(&to), sizeof to);
  }
}

std::optional<Source> Scan::Receive() const {
  char datagram[1024], address[INET_ADDRSTRLEN]; // more than any offer, so one that was cut off is refused
  sockaddr_in from = {};
  socklen_t fromBytes = sizeof from;
  const ssize_t size =
      recvfrom(descriptor, datagram, sizeof datagram, 0, reinterpret_cast<sockaddr*>(&from), &fromBytes);
  const auto payload = size > 0 ? PayloadOf({datagram, size_t(size)}, Type::Offer) : std::nullopt;
  const std::optional<Offer> offer = payload ? ParseOffer(*payload) : std::nullopt;
  if (!offer) return std::nullopt;
  return Source{*offer, {inet_ntop(AF_INET, &from.sin_addr, address, sizeof address), offer->port}};
}

std::optional<Offer> TyEnumNdiName(uint32_t index) {
  static std::mutex lock; // guards the list
  static std::vector<Offer> listed;
  const std::lock_guard guard(lock);
  if (index == 0) listed = ListSenders();
  return index < listed.size() ? std::optional(listed[index]) : std::nullopt;
}

} // namespace orva::ndi
