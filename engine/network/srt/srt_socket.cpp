#include "engine/network/srt/srt_socket.h"

#include "companions/net/encoding.h"

#include <algorithm>
#include <thread>
#include <utility>
#include <vector>

#include <linux/filter.h>
#include <netdb.h>
#include <netinet/in.h>
#include <unistd.h>

namespace orva::network {
namespace {

using namespace std::chrono_literals;
using Seconds = std::chrono::duration<double>;

constexpr Seconds MeasuringPeriod = 100ms;

struct OptionRow {
  const char* name;
  SRT_SOCKOPT option;
  enum { Text, Flag, Number, LongNumber, Microseconds } kind = Number; // libsrt takes milliseconds
};
constexpr OptionRow options[] = {{"streamid", SRTO_STREAMID, OptionRow::Text},
                                 {"srt_streamid", SRTO_STREAMID, OptionRow::Text},
                                 {"passphrase", SRTO_PASSPHRASE, OptionRow::Text},
                                 {"pbkeylen", SRTO_PBKEYLEN},
                                 {"enforced_encryption", SRTO_ENFORCEDENCRYPTION, OptionRow::Flag},
                                 {"kmrefreshrate", SRTO_KMREFRESHRATE},
                                 {"kmpreannounce", SRTO_KMPREANNOUNCE},
                                 {"latency", SRTO_LATENCY, OptionRow::Microseconds},
                                 {"tsbpddelay", SRTO_LATENCY, OptionRow::Microseconds},
                                 {"rcvlatency", SRTO_RCVLATENCY, OptionRow::Microseconds},
                                 {"peerlatency", SRTO_PEERLATENCY, OptionRow::Microseconds},
                                 {"snddropdelay", SRTO_SNDDROPDELAY, OptionRow::Microseconds},
                                 {"tlpktdrop", SRTO_TLPKTDROP, OptionRow::Flag},
                                 {"nakreport", SRTO_NAKREPORT, OptionRow::Flag},
                                 {"maxbw", SRTO_MAXBW, OptionRow::LongNumber},
                                 {"inputbw", SRTO_INPUTBW, OptionRow::LongNumber},
                                 {"oheadbw", SRTO_OHEADBW},
                                 {"mss", SRTO_MSS},
                                 {"ffs", SRTO_FC},
                                 {"sndbuf", SRTO_SNDBUF},
                                 {"ipttl", SRTO_IPTTL},
                                 {"iptos", SRTO_IPTOS},
                                 {"lossmaxttl", SRTO_LOSSMAXTTL},
                                 {"minversion", SRTO_MINVERSION},
                                 {"connect_timeout", SRTO_CONNTIMEO}};

// libsrt makes its buffers as large as the peer's handshake says: gigabytes for so many packets in flight, or for such
// a matrix of a packet filter, and less than it then writes for short datagrams. So the kernel lets only those pass
// whose sizes are in range, and that name no filter.
bool CheckHandshakes(int udp) {
  constexpr uint32_t ShortestDatagram = 576, LongestDatagram = 65535, MostInFlight = 1 << 17;
  constexpr uint32_t Packet = 8, Handshake = Packet + 16, Extensions = Handshake + 48; // behind the UDP header
  constexpr uint32_t DatagramBytes = Handshake + 12, PacketsInFlight = Handshake + 16;
  constexpr uint32_t HandshakeType = 0x8000, PacketFilter = 7, MostExtensions = 8;
  constexpr uint8_t Next = 0, Pass = 1, Drop = 2; // where a jump goes

  std::vector<sock_filter> steps = {BPF_STMT(BPF_LD | BPF_H | BPF_ABS, Packet),
                                    BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, HandshakeType, Next, Pass),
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
  for (uint32_t i = 0; i < MostExtensions; ++i) steps.insert(steps.end(), std::begin(extension), std::end(extension));
  steps.push_back(BPF_STMT(BPF_RET | BPF_K, 0));
  steps.push_back(BPF_STMT(BPF_RET | BPF_K, UINT32_MAX));
  for (size_t i = 0; i < steps.size(); ++i)
    for (uint8_t* jump : {&steps[i].jt, &steps[i].jf})
      if (*jump != Next) *jump = uint8_t(steps.size() - i - (*jump == Drop ? 3 : 2));

  const sock_fprog filter = {uint16_t(steps.size()), steps.data()};
  return setsockopt(udp, SOL_SOCKET, SO_ATTACH_FILTER, &filter, sizeof filter) == 0;
}

} // namespace

size_t SrtPace::Allowance(SRTSOCKET socket, Clock::time_point now) {
  SRT_TRACEBSTATS figures;
  if ((now - lastMeasured > MeasuringPeriod || !isMeasured) &&
      srt_bistats(socket, &figures, /*clear=*/1, /*instantaneous=*/1) == 0) {
    lastMeasured = now;
    Measure(figures, now);
  }
  // The receiver asks for what is missing only when it gets something later, so a little still leaves.
  if (isStalled) return lastMeasured == now ? TsDatagramBytes : 0;
  if (!rate) return SIZE_MAX;
  constexpr double LongestBurst = 0.03; // in seconds
  const Seconds sinceLast = now - std::exchange(lastAllowed, now);
  credit = std::min(credit + *rate * sinceLast.count(), *rate * LongestBurst + double(TsDatagramBytes));
  isHeld |= credit < double(TsDatagramBytes);
  return size_t(std::max(credit, 0.0));
}

void SrtPace::OnSent(size_t bytes) {
  sentBytes += int64_t(bytes);
  if (rate) credit -= double(bytes);
}

void SrtPace::Measure(const SRT_TRACEBSTATS& figures, Clock::time_point now) {
  constexpr std::chrono::milliseconds Interval = 300ms, LongestInterval = 1s, Window = 10s;
  constexpr double Unmeasured = 100; // what libsrt begins with
  if (figures.msRTT == Unmeasured) return;
  if (!std::exchange(isMeasured, true)) rate.reset();
  // Nothing is confirmed any more. What libsrt gets now would be too late when the link is back.
  constexpr int Margin = 200;
  isStalled = figures.msSndBuf > figures.msRTT + 2 * figures.msSndTsbPdDelay + Margin;
  shortest = std::min(shortest, figures.msRTT);
  sentPackets += figures.pktSent;
  lostPackets += figures.pktSndLoss;
  if (now < lastJudged + Interval + pause) return;
  if (sentPackets == 0 || now > lastJudged + LongestInterval + pause) { // the figures are from before a pause
    lastJudged = now;
    confirmedBytes = sentBytes - figures.byteSndBuf;
    shortest = LongestRoundTrip;
    sentPackets = lostPackets = 0;
    return;
  }

  const Seconds elapsed = now - std::exchange(lastJudged, now);
  const int64_t confirmed = sentBytes - figures.byteSndBuf;
  // What comes too late is confirmed as well, but has been reported as lost before.
  const double arrived =
      1 - std::min(std::exchange(lostPackets, 0) / std::max(std::exchange(sentPackets, 0), 1.0), 0.9);
  const double throughput = arrived * double(confirmed - std::exchange(confirmedBytes, confirmed)) / elapsed.count();
  if (now - windowStart > Window) {
    windowStart = now;
    highestThroughput = 0;
    leastBefore = std::exchange(least, LongestRoundTrip);
  }
  highestThroughput = std::max(highestThroughput, throughput);
  least = std::min(least, shortest);
  Judge(std::exchange(shortest, LongestRoundTrip) - std::min(least, leastBefore), figures.msSndTsbPdDelay);
}

void SrtPace::Judge(double queue, double latency) {
  constexpr double Cut = 0.8, Growth = 1.08, LeastLimit = 15, LeastRate = 10'000;
  constexpr int MostCuts = 6, MostQuiet = 10;
  const double limit = std::max(latency * 3 / 4, LeastLimit);
  pause = {};
  cuts = queue > limit ? cuts + 1 : 0;
  if (cuts > MostCuts) { // it isn't we who fill the way, or it has become longer
    least = leastBefore = LongestRoundTrip;
    rate.reset();
  } else if (cuts) {
    quiet = 0;
    rate = std::max(rate.value_or(highestThroughput) * Cut, LeastRate);
    pause = std::chrono::milliseconds(int(queue));
    credit = -*rate * Seconds(pause).count(); // until the queue has gone
  } else if (rate && queue < limit / 3) {
    quiet = isHeld ? 0 : quiet + 1;
    if (std::exchange(isHeld, false)) *rate *= Growth;
    if (quiet > MostQuiet) rate.reset();
  }
}

SrtSocket::SrtSocket() : socket(srt_create_socket()) {
  Set(SRTO_RCVSYN, false);
  Set(SRTO_SNDSYN, false);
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
    const bool isTime = row.kind == OptionRow::Microseconds && *number > 0; // -1 has a meaning of its own
    return Set(row.option, int(isTime ? *number / 1000 : *number));
  });
}

bool SrtSocket::Bind(const sockaddr* local, socklen_t size) {
  const int udp = ::socket(local->sa_family, SOCK_DGRAM | SOCK_CLOEXEC, 0);
  if (udp < 0) return false;
  if (local->sa_family == AF_INET6) {
    const int isOnlyIpv6 = 0; // "::" is for IPv4, too. libsrt 1.5.4 refuses to listen there unless it is told so.
    setsockopt(udp, IPPROTO_IPV6, IPV6_V6ONLY, &isOnlyIpv6, sizeof isOnlyIpv6);
    Set(SRTO_IPV6ONLY, isOnlyIpv6);
  }
  if (CheckHandshakes(udp) && bind(udp, local, size) == 0)
    return srt_bind_acquire(socket, udp) == 0; // libsrt closes it
  close(udp);
  return false;
}

bool SrtSocket::Listen(const std::string& address, uint16_t port, int callers) {
  addrinfo* found = nullptr;
  const char* const local = address.empty() ? "0.0.0.0" : address.c_str();
  if (getaddrinfo(local, std::to_string(port).c_str(), nullptr, &found)) return false;
  const bool isBound = Bind(found->ai_addr, found->ai_addrlen);
  freeaddrinfo(found);
  return isBound && srt_listen(socket, callers) == 0;
}

bool SrtSocket::Call(const std::string& address, uint16_t port, const std::function<bool()>& isAborted) {
  addrinfo *found = nullptr, hints{};
  hints.ai_socktype = SOCK_DGRAM;
  if (getaddrinfo(address.c_str(), std::to_string(port).c_str(), &hints, &found)) return false;
  sockaddr_storage any{};
  any.ss_family = found->ai_family;
  const bool isBound = Bind(reinterpret_cast<const sockaddr*>(&any), found->ai_addrlen);
  if (isBound) srt_connect(socket, found->ai_addr, int(found->ai_addrlen));
  freeaddrinfo(found);
  if (!isBound) return false;
  // libsrt gives up by itself.
  while (srt_getsockstate(socket) == SRTS_CONNECTING && srt_getrejectreason(socket) == SRT_REJ_UNKNOWN && !isAborted())
    std::this_thread::sleep_for(10ms);
  return IsConnected();
}

void SrtSocket::Send(std::string_view& bytes) {
  for (size_t allowed = pace.Allowance(socket, SrtPace::Clock::now()); !bytes.empty();) {
    const size_t size = std::min(bytes.size(), datagramBytes);
    if (size > allowed || srt_sendmsg2(socket, bytes.data(), int(size), nullptr) == SRT_ERROR) return;
    pace.OnSent(size);
    allowed -= size;
    bytes.remove_prefix(size);
  }
}

} // namespace orva::network
