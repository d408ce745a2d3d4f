#include "engine/network/srt/srt_socket.h"

#include "companions/net/blocking_udp.h"
#include "companions/net/encoding.h"
#include "platform/exit_order.h"

#include <algorithm>
#include <cerrno>
#include <cmath>
#include <utility>
#include <vector>

#include <linux/filter.h>
#include <netdb.h>
#include <netinet/in.h>
#include <unistd.h>

namespace orva::network {
namespace {

struct OptionRow {
  const char* name;
  SRT_SOCKOPT option;
  enum { Text, Flag, Number, LongNumber, Time } kind = Number;
};
constexpr OptionRow options[] = {{"streamid", SRTO_STREAMID, OptionRow::Text},
                                 {"srt_streamid", SRTO_STREAMID, OptionRow::Text},
                                 {"passphrase", SRTO_PASSPHRASE, OptionRow::Text},
                                 {"pbkeylen", SRTO_PBKEYLEN},
                                 {"enforced_encryption", SRTO_ENFORCEDENCRYPTION, OptionRow::Flag},
                                 {"kmrefreshrate", SRTO_KMREFRESHRATE},
                                 {"kmpreannounce", SRTO_KMPREANNOUNCE},
                                 {"latency", SRTO_LATENCY, OptionRow::Time},
                                 {"tsbpddelay", SRTO_LATENCY, OptionRow::Time},
                                 {"rcvlatency", SRTO_RCVLATENCY, OptionRow::Time},
                                 {"peerlatency", SRTO_PEERLATENCY, OptionRow::Time},
                                 {"snddropdelay", SRTO_SNDDROPDELAY, OptionRow::Time},
                                 {"tlpktdrop", SRTO_TLPKTDROP, OptionRow::Flag},
                                 {"nakreport", SRTO_NAKREPORT, OptionRow::Flag},
                                 {"maxbw", SRTO_MAXBW, OptionRow::LongNumber},
                                 {"inputbw", SRTO_INPUTBW, OptionRow::LongNumber},
                                 {"oheadbw", SRTO_OHEADBW},
                                 {"mss", SRTO_MSS},
                                 {"ffs", SRTO_FC},
                                 {"sndbuf", SRTO_SNDBUF},
                                 {"rcvbuf", SRTO_RCVBUF}, // behind "ffs", which limits it
                                 {"ipttl", SRTO_IPTTL},
                                 {"iptos", SRTO_IPTOS},
                                 {"lossmaxttl", SRTO_LOSSMAXTTL},
                                 {"minversion", SRTO_MINVERSION},
                                 {"connect_timeout", SRTO_CONNTIMEO}};

// libsrt allocates its buffers by the sizes in the peer's handshake. With a large flow window or a packet filter these
// take gigabytes, and with short datagrams libsrt writes past them. When a peer says that it won't send a range of
// packets again, libsrt forgets them one by one, up to 2 billion, or without end where the range ends with the highest
// number. Nobody else is served meanwhile, and no socket is closed. So the kernel drops handshakes whose sizes are out
// of range, or that name a filter, and ranges longer than libsrt's receive buffer.
bool CheckControlPackets(int udp) {
  constexpr uint32_t ShortestDatagram = 576, LongestDatagram = 65535, MostInFlight = 1 << 17, LongestRange = 1 << 13;
  constexpr uint32_t Packet = 8, Content = Packet + 16, Extensions = Content + 48; // behind the UDP header
  constexpr uint32_t DatagramBytes = Content + 12, PacketsInFlight = Content + 16;
  constexpr uint32_t HandshakeType = 0x8000, RangeType = 0x8007, PacketFilter = 7, MostExtensions = 8;
  constexpr uint32_t NoNumber = 0x80000000, HighestNumber = NoNumber - 1;
  constexpr uint8_t Next = 0, Pass = 254, Drop = 255; // where a jump goes

  const sock_filter range[] = {BPF_STMT(BPF_LD | BPF_W | BPF_ABS, Content), // its first packet
                               BPF_JUMP(BPF_JMP | BPF_JGE | BPF_K, NoNumber, Drop, Next),
                               BPF_STMT(BPF_MISC | BPF_TAX, 0),
                               BPF_STMT(BPF_LD | BPF_W | BPF_ABS, Content + 4), // its last packet
                               BPF_JUMP(BPF_JMP | BPF_JGE | BPF_K, HighestNumber, Drop, Next),
                               BPF_STMT(BPF_ALU | BPF_SUB | BPF_X, 0),
                               BPF_JUMP(BPF_JMP | BPF_JGT | BPF_K, LongestRange, Drop, Pass)};
  const sock_filter handshake[] = {BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, HandshakeType, Next, Pass),
                                   BPF_STMT(BPF_LD | BPF_W | BPF_ABS, DatagramBytes),
                                   BPF_JUMP(BPF_JMP | BPF_JGE | BPF_K, ShortestDatagram, Next, Drop),
                                   BPF_JUMP(BPF_JMP | BPF_JGT | BPF_K, LongestDatagram, Drop, Next),
                                   BPF_STMT(BPF_LD | BPF_W | BPF_ABS, PacketsInFlight),
                                   BPF_JUMP(BPF_JMP | BPF_JGT | BPF_K, MostInFlight, Drop, Next),
                                   BPF_STMT(BPF_LDX | BPF_W | BPF_IMM, Extensions)};
  const sock_filter extension[] = {
      BPF_STMT(BPF_LD | BPF_W | BPF_LEN, 0),  BPF_JUMP(BPF_JMP | BPF_JGT | BPF_X, 0, Next, Pass), // that was the last
      BPF_STMT(BPF_LD | BPF_H | BPF_IND, 0),  BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, PacketFilter, Drop, Next),
      BPF_STMT(BPF_LD | BPF_H | BPF_IND, 2), // the words that follow
      BPF_STMT(BPF_ALU | BPF_LSH | BPF_K, 2), BPF_STMT(BPF_ALU | BPF_ADD | BPF_K, 4),
      BPF_STMT(BPF_ALU | BPF_ADD | BPF_X, 0), BPF_STMT(BPF_MISC | BPF_TAX, 0)};
  std::vector<sock_filter> steps = {BPF_STMT(BPF_LD | BPF_H | BPF_ABS, Packet),
                                    BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, RangeType, Next, std::size(range))};
  const auto add = [&](const auto& part) { steps.insert(steps.end(), std::begin(part), std::end(part)); };
  add(range);
  add(handshake);
  for (uint32_t i = 0; i < MostExtensions; ++i) add(extension);
  steps.push_back(BPF_STMT(BPF_RET | BPF_K, 0));
  steps.push_back(BPF_STMT(BPF_RET | BPF_K, UINT32_MAX));
  for (size_t i = 0; i < steps.size(); ++i)
    for (uint8_t* jump : {&steps[i].jt, &steps[i].jf})
      if (*jump >= Pass) *jump = uint8_t(steps.size() - i - (*jump == Drop ? 3 : 2));

  const sock_fprog filter = {uint16_t(steps.size()), steps.data()};
  return setsockopt(udp, SOL_SOCKET, SO_ATTACH_FILTER, &filter, sizeof filter) == 0;
}

// Sockets share a port only where all allow it.
void SharePort(int udp, int isAllowed) { setsockopt(udp, SOL_SOCKET, SO_REUSEADDR, &isAllowed, sizeof isAllowed); }

} // namespace

SrtSocket::SrtSocket() : socket(srt_create_socket()) {
  Set(SRTO_RCVSYN, false);
  Set(SRTO_SNDSYN, false);
}

// libsrt keeps the UDP socket of a listener for some seconds, and a process that the host has forked for longer. From
// now on another listener may have its port.
SrtSocket::~SrtSocket() {
  if (listener >= 0) SharePort(listener, true);
  if (!platform::MustLeaveLibraries()) srt_close(socket);
}

bool SrtSocket::SetFrom(std::string_view query) {
  for (const char* name : {"payload_size", "pkt_size"}) {
    const auto wanted = net::ParseNumber<size_t>(net::QueryValue(query, name).value_or(""));
    if (wanted && *wanted >= TransportPacketBytes)
      datagramBytes = std::min(*wanted - *wanted % TransportPacketBytes, TsDatagramBytes);
  }
  return std::ranges::all_of(options, [&](const OptionRow& row) {
    const auto written = net::QueryValue(query, row.name);
    if (!written) return true;
    if (row.kind == OptionRow::Text) {
      std::string text(*written);
      std::ranges::replace(text, '+', ' ');
      return Set(row.option, std::string_view(row.option == SRTO_STREAMID ? net::PercentDecode(text) : text));
    }
    const auto number = net::ParseNumber<int64_t>(*written);
    if (!number) return false;
    if (row.kind == OptionRow::LongNumber) return Set(row.option, *number);
    if (row.kind == OptionRow::Flag) return Set(row.option, *number != 0);
    // SRT's own tools write milliseconds there, and libavformat's users microseconds.
    constexpr int64_t LeastMicroseconds = 10000;
    const bool isInMicroseconds = row.kind == OptionRow::Time && *number >= LeastMicroseconds;
    return Set(row.option, int(isInMicroseconds ? *number / 1000 : *number));
  });
}

int SrtSocket::Bind(const sockaddr* local, socklen_t size, bool isListener) {
  const int udp = ::socket(local->sa_family, SOCK_DGRAM | SOCK_CLOEXEC, 0);
  if (udp < 0) return -1;
  net::AllowFragments(udp);
  if (local->sa_family == AF_INET6) {
    const int isOnlyIpv6 = 0; // "::" is for IPv4, too. libsrt 1.5.4 refuses to listen there unless it is told so.
    setsockopt(udp, IPPROTO_IPV6, IPV6_V6ONLY, &isOnlyIpv6, sizeof isOnlyIpv6);
    Set(SRTO_IPV6ONLY, isOnlyIpv6);
  }
  SharePort(udp, isListener);
  const bool isBound = CheckControlPackets(udp) && bind(udp, local, size) == 0;
  SharePort(udp, false);
  if (isBound && srt_bind_acquire(socket, udp) == 0) return udp; // libsrt closes it
  close(udp);
  return -1;
}

bool SrtSocket::Listen(const std::string& address, uint16_t port, int callers) {
  addrinfo *found = nullptr, hints{}; // Without hints, "::" is refused where only the loopback has IPv6.
  hints.ai_socktype = SOCK_DGRAM;
  const char* const local = address.empty() ? "0.0.0.0" : address.c_str();
  if (getaddrinfo(local, std::to_string(port).c_str(), &hints, &found)) return false;
  listener = Bind(found->ai_addr, found->ai_addrlen, /*isListener=*/true);
  freeaddrinfo(found);
  return listener >= 0 && srt_listen(socket, callers) == 0;
}

bool SrtSocket::Call(const std::string& address, uint16_t port, const std::function<bool()>& isAborted) {
  addrinfo *found = nullptr, hints{};
  hints.ai_socktype = SOCK_DGRAM;
  if (getaddrinfo(address.c_str(), std::to_string(port).c_str(), &hints, &found)) return false;
  sockaddr_storage any{};
  any.ss_family = found->ai_family;
  const bool isBound = Bind(reinterpret_cast<const sockaddr*>(&any), found->ai_addrlen, /*isListener=*/false) >= 0;
  if (isBound) srt_connect(socket, found->ai_addr, int(found->ai_addrlen));
  freeaddrinfo(found);
  if (!isBound) return false;
  // libsrt gives up by itself. Only its events tell when: the state reads "broken" for a moment while it changes from
  // "connecting" to "connected".
  constexpr int PollMs = 10;
  const int outcome = SRT_EPOLL_OUT | SRT_EPOLL_ERR;
  const int poll = srt_epoll_create();
  srt_epoll_add_usock(poll, socket, &outcome);
  SRT_EPOLL_EVENT event;
  while (srt_epoll_uwait(poll, &event, 1, PollMs) == 0 && srt_getrejectreason(socket) == SRT_REJ_UNKNOWN &&
         !isAborted())
    continue;
  srt_epoll_release(poll);
  return IsConnected();
}

void SrtSocket::Send(std::string_view& bytes) {
  if (bytes.empty()) return;
  for (size_t allowed = Allowance(); !bytes.empty();) {
    const size_t size = std::min(bytes.size(), datagramBytes);
    const size_t onWire = size + HeaderBytes;
    isHeldBack |= onWire > allowed;
    if (onWire > allowed || srt_sendmsg2(socket, bytes.data(), int(size), nullptr) == SRT_ERROR) return;
    sentBytes += onWire;
    allowed -= onWire;
    bytes.remove_prefix(size);
  }
}

size_t SrtSocket::Allowance() {
  size_t packets = 0, underWay = 0;
  srt_getsndbuffer(socket, &packets, &underWay);
  underWay += packets * HeaderBytes;
  const auto now = Clock::now();
  const Milliseconds elapsed = now - lastMeasured;
  // One packet more or less must not matter to the result.
  const bool hasEnough = sentBytes - underWay - confirmedBytes >= 10 * FullPacketBytes;
  const bool isDue = elapsed >= Period && (hasEnough || elapsed >= 5 * Period);
  if (isDue) {
    lastMeasured = now;
    Measure(underWay, elapsed / Period);
  }
  // The receiver asks for lost packets only when it gets a later one, so one is sent now and then.
  return std::max(mostUnderWay - std::min(underWay, mostUnderWay), isDue ? FullPacketBytes : 0);
}

void SrtSocket::Measure(size_t underWay, double periods) {
  constexpr double Fading = 0.9, Unmeasured = 100; // the last is the round trip that libsrt begins with
  SRT_TRACEBSTATS figures;
  if (srt_bistats(socket, &figures, /*clear=*/1, /*instantaneous=*/1) == SRT_ERROR) return;
  const Milliseconds roundTrip(figures.msRTT);
  if (figures.msRTT != Unmeasured) leastRoundTrip = std::min(leastRoundTrip, roundTrip);
  FindLongerPath(roundTrip);
  const double arrived = double(CountArrived(underWay, size_t(figures.pktSndLoss + figures.pktSndDrop))) / periods;
  const double faded = drainedFrom ? mostArrived : mostArrived * std::pow(Fading, periods);
  mostArrived = std::max({arrived, faded, double(FullPacketBytes)});
  if (drainedFrom) {
    mostUnderWay = size_t(mostArrived * (roundTrip / 2 / Period)) + FullPacketBytes;
    return;
  }
  // The path may have become longer, so only half of the growth counts. Without a queue more is allowed, to find a fast
  // link sooner.
  const Milliseconds growth = roundTrip - std::min(leastRoundTrip, roundTrip);
  const Milliseconds allowed = roundTrip - growth / 2 + (growth > Queue / 2 ? Queue : 2 * Queue);
  mostUnderWay = size_t(mostArrived * (allowed / Period));
}

// The receiver also confirms lost packets, once it has given them up.
size_t SrtSocket::CountArrived(size_t underWay, size_t lostPackets) {
  const size_t confirmed = sentBytes - underWay - std::exchange(confirmedBytes, sentBytes - underWay);
  lostBytes += lostPackets * FullPacketBytes;
  const size_t givenUp = std::min(lostBytes, confirmed);
  lostBytes = std::min(lostBytes - givenUp, underWay);
  return confirmed - givenUp;
}

// While data wait for the link, the round trip may be long because of our own queue on it. So now and then only half as
// much is under way for a moment. Where that makes the round trip no shorter, the path has become longer.
void SrtSocket::FindLongerPath(Milliseconds roundTrip) {
  constexpr Milliseconds LeastDrain{500};
  const Milliseconds drain = std::max(LeastDrain, 2 * roundTrip), elapsed = lastMeasured - drainChanged;
  const auto change = [&](std::optional<Milliseconds> from) { drainedFrom = from, drainChanged = lastMeasured; };
  const bool mayBeOurs = std::exchange(isHeldBack, false) && roundTrip > leastRoundTrip + Queue / 2;
  if (!mayBeOurs) return change(std::nullopt);
  if (!drainedFrom) {
    if (elapsed > 3 * drain || roundTrip > leastRoundTrip + 2 * Queue) change(roundTrip);
  } else if (elapsed > drain) {
    if (roundTrip > *drainedFrom * 0.9) leastRoundTrip = roundTrip;
    change(std::nullopt);
  }
}

} // namespace orva::network
