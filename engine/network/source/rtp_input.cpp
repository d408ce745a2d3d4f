/*
 * Moves RTP packets from UDP sockets or a connection's channels into the media of the routes, and
 * hands out their finished packets under stream numbers that outlast a session. Wait and
 * TakeInterleaved put datagrams in, and TakeReady takes packets out. The routes must be set up
 * before BeginSession, which gives their streams numbers and marks those left without a route. The
 * list of streams only grows, so a number stays valid across sessions.
 */
#include "engine/network/source/rtp_input.h"

#include "companions/bytes.h"
#include "companions/log.h"
#include "companions/redact.h"

#include <algorithm>

#include <poll.h>

namespace orva::source {
namespace {

using namespace std::chrono_literals;

constexpr Ticks ReorderLimit = 100ms, LowLatencyReorderLimit = 20ms, AbortCheckPeriod = 50ms;

// The synchronization source stands at byte 8 of an RTP packet, but at byte 4 of an RTCP report. A
// packet too short for it gives 0, which matches no route, as the caller compares only where the
// route's own number isn't 0.
uint32_t SourceOf(std::string_view packet, bool isReport) {
  const size_t at = isReport ? 4 : 8;
  return packet.size() < at + 4 ? 0 : ReadBigEndian(packet.substr(at, 4));
}

} // namespace

// The header of a container inside RTP may come later.
bool RtpInput::MayHaveMoreStreams() const {
  return std::ranges::any_of(routes, [](const MediumRoute& route) { return route.medium->HasOwnTimes(); });
}

// A container's streams show up only once its header has been read, so probing then gets at least
// 300 ms, even if the caller wants less.
Ticks RtpInput::ProbeTime(Ticks forFormats) const {
  return MayHaveMoreStreams() ? std::max<Ticks>(forFormats, 300ms) : forFormats;
}

bool RtpInput::Fail(const std::string& reason) const {
  if (!request.isClosed())
    CompanionLog("NetworkSource( %s ) FAIL!! %s", RedactUrl(request.url).c_str(), reason.c_str());
  return false;
}

// With an ordered connection the limit is zero: a gap there can't be filled later, so waiting
// would only add delay.
std::unique_ptr<RtpMedium> RtpInput::OpenMedium(const SdpMedium& medium, bool isOrdered) {
  const Ticks limit = request.connection.isLowLatency ? LowLatencyReorderLimit : ReorderLimit;
  return RtpMedium::Open(medium, isOrdered ? Ticks() : limit, times);
}

// The result points into routes, so it must not be kept while routes are added or removed.
const MediumRoute* RtpInput::RouteOf(int stream) const {
  const auto hasIt = [&](const MediumRoute& route) { return std::ranges::count(route.streams, stream) != 0; };
  const auto route = std::ranges::find_if(routes, hasIt);
  return route == routes.end() ? nullptr : &*route;
}

// A medium that the session before had, too, gets its number again.
int RtpInput::TakeNumberFor(StreamKind kind) {
  // If the session before had video as 0 and audio as 1, and the new one lists audio first, audio
  // still gets 1. A number that a route holds is skipped, so two audio media never share one.
  for (int number = 0; number < int(streams.size()); ++number)
    if (streams[size_t(number)].kind == kind && !RouteOf(number)) return number;
  streams.emplace_back();
  return int(streams.size()) - 1;
}

void RtpInput::BeginSession() {
  ++session;
  // This has to come before the loop below, which takes each number without a route for a stream
  // that is gone.
  UpdateStreams();
  if (MayHaveMoreStreams()) return;
  for (int number = 0; number < int(streams.size()); ++number)
    if (!RouteOf(number)) streams[size_t(number)].kind = StreamKind::Other; // so nobody waits for it
}

void RtpInput::UpdateStreams() {
  for (MediumRoute& route : routes) {
    const std::vector<StreamInfo>& found = route.medium->Streams();
    for (size_t index = 0; index < found.size(); ++index) {
      // Numbers are added at the end as the medium finds streams, so position in route.streams
      // equals the medium's own index. TakeReady relies on that.
      if (index == route.streams.size()) route.streams.push_back(TakeNumberFor(found[index].kind));
      // The reference is taken only now, since TakeNumberFor may grow streams and move its
      // elements.
      StreamInfo& stream = streams[size_t(route.streams[index])];
      if (stream.parameters == found[index].parameters) continue;
      stream = found[index];
      // The assignment above has overwritten the id with the medium's, so the input's number is
      // put back.
      stream.id = route.streams[index];
    }
  }
}

// Asks the routes in their order and returns the first packet that is ready. Callers repeat it to
// get the rest.
bool RtpInput::TakeReady(InputPacket& packet) {
  const int64_t now = NowInTicks();
  for (MediumRoute& route : routes) {
    const bool isReady = route.medium->Next(packet, now);
    // Noted even when no packet is ready, and never reset, as EndStatus reports it afterwards.
    hasHadTooMuch |= route.medium->HasHadTooMuch();
    if (!isReady) continue;
    // The packet may belong to a stream that the medium has just found. Without this, the lookup
    // below could go past the end of route.streams.
    UpdateStreams();
    packet.libav->stream_index = route.streams[size_t(packet.Stream())];
    packet.session = session;
    packet.hasDts = route.medium->HasOwnTimes();
    packet.isOnOneLine = !packet.hasDts;
    return true;
  }
  return false;
}

// Packets and reports go the same way, since the receiver tells them apart itself. A channel that
// no route has is ignored and still gives true.
bool RtpInput::TakeInterleaved(uint8_t channel, std::string_view packet) {
  for (MediumRoute& route : routes) {
    if (route.channels[0] != channel && route.channels[1] != channel) continue;
    route.medium->Take(packet, "", NowInTicks());
    if (route.medium->HasHadTooMuch()) return false;
  }
  return true;
}

bool RtpInput::Wait(std::optional<int> other) {
  int64_t due = NowInTicks() + AbortCheckPeriod.count();
  std::vector<pollfd> wanted;
  if (other) wanted.push_back({*other, POLLIN, 0});
  for (const MediumRoute& route : routes) {
    due = std::min(due, route.medium->NextDue());
    for (const auto& socket : route.sockets)
      if (socket) wanted.push_back({socket->Descriptor(), POLLIN, 0});
  }
  wanted.push_back({request.closing, POLLIN, 0});
  // Rounded up to whole milliseconds: 1.2 ms becomes 2. Rounding down would wake poll before the
  // packet is due, and the caller would spin. A time already past gives 0.
  const int64_t wait = std::max<int64_t>(due - NowInTicks() + TicksPerMillisecond - 1, 0) / TicksPerMillisecond;
  if (poll(wanted.data(), wanted.size(), int(wait)) < 0) return false;
  for (MediumRoute& route : routes)
    for (const size_t which : {0, 1})
      if (route.sockets[which]) TakeFromSocket(route, which);
  // The other descriptor was put in first, so it is at index 0. Errors and hang-ups count as well,
  // so that the caller reads and notices them.
  return other && wanted[0].revents;
}

void RtpInput::TakeFromSocket(MediumRoute& route, size_t which) {
  constexpr int MostAtOnce = 64; // before the packets are passed on
  for (int count = 0; count < MostAtOnce; ++count) {
    const std::optional<net::BlockingUdp::Datagram> datagram = route.sockets[which]->Receive();
    if (!datagram) return;
    // A packet with the agreed source passes whatever its address. Others need the sender filter
    // of their own socket, which is separate for media and reports.
    const bool isAgreed = route.ssrc && SourceOf(datagram->bytes, /*isReport=*/which == 1) == route.ssrc;
    if (!isAgreed && !route.senders[which].Admit(datagram->sender, datagram->port)) continue;
    route.medium->Take(datagram->bytes, datagram->sender, NowInTicks());
    // Only admitted datagrams get here, so strangers can't make a silent sender look alive.
    lastHeard = Clock::now();
  }
}

bool RtpInput::HasMedia() const {
  return std::ranges::any_of(routes,
                             [](const MediumRoute& route) { return route.medium->Receiver().LastArrival() != 0; });
}

} // namespace orva::source
