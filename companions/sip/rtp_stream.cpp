#include "companions/sip/rtp_stream.h"

#include "companions/log.h"
#include "engine/ticks.h"

#include <arpa/inet.h>
#include <gst/net/gstnetaddressmeta.h>
#include <sys/socket.h>

namespace orva::sip {
namespace {

using call::Ref;

constexpr guint LongestWaitForPacketMs = 100; // how long a missing packet is waited for
constexpr guint MostSources = 64;
constexpr uint32_t HeadersInRow = 10;      // see ShowAddress
constexpr int SocketBufferBytes = 4 << 20; // holds the burst of a key frame; the kernel grants what it may

// A depayloader needs these parameters of a=fmtp. The peer is not to set other fields of the caps.
constexpr const char* DepayloaderParameters[] = {
    "sprop-parameter-sets", "sprop-vps",  "sprop-sps",   "sprop-pps",        "config",          "mode",
    "streamtype",           "sizelength", "indexlength", "indexdeltalength", "constantduration"};

Ref<GSocket> Bind(const std::string& address, uint16_t port) {
  Ref<GSocket> socket(g_socket_new(G_SOCKET_FAMILY_IPV4, G_SOCKET_TYPE_DATAGRAM, G_SOCKET_PROTOCOL_UDP, nullptr));
  const Ref<GSocketAddress> local(g_inet_socket_address_new_from_string(address.c_str(), port));
  if (!socket || !g_socket_bind(socket.get(), local.get(), false, nullptr)) return nullptr;
  g_socket_set_option(socket.get(), IPPROTO_IP, IP_MTU_DISCOVER, IP_PMTUDISC_DONT, nullptr); // see AllowFragments
  for (const int option : {SO_RCVBUF, SO_SNDBUF})
    g_socket_set_option(socket.get(), SOL_SOCKET, option, SocketBufferBytes, nullptr);
  return socket;
}

// Drops what waits there. The limit is for a sender that never ends.
void Empty(GSocket* socket) {
  constexpr int MostWaiting = 1 << 16;
  for (int count = 0; count < MostWaiting && recv(g_socket_get_fd(socket), nullptr, 0, MSG_DONTWAIT) >= 0;) ++count;
}

uint16_t PortOf(GSocket* socket) {
  const Ref<GSocketAddress> local(g_socket_get_local_address(socket, nullptr));
  return local ? g_inet_socket_address_get_port(G_INET_SOCKET_ADDRESS(local.get())) : 0;
}

// Returns the sender, and hides it from the session: that would drop a source which goes on from another address.
SourceFilter::Sender TakeSender(GstBuffer* datagram) {
  static GSocketAddress* const anyPeer = g_inet_socket_address_new_from_string("0.0.0.0", 0);
  sockaddr_in native = {};
  if (GstNetAddressMeta* const meta = gst_buffer_get_net_address_meta(datagram)) {
    g_socket_address_to_native(meta->addr, &native, sizeof native, nullptr);
    g_set_object(&meta->addr, anyPeer);
  }
  return {native.sin_addr.s_addr, ntohs(native.sin_port)};
}

call::CapsRef IncomingCaps(const Agreement& agreement) {
  call::CapsRef caps = call::MakeRtpCaps(*agreement.codec, agreement.format.payloadType, agreement.Pcm());
  for (const char* name : DepayloaderParameters)
    if (const std::string value = agreement.format.Parameter(name); !value.empty() && g_str_is_ascii(value.c_str()))
      gst_caps_set_simple(caps.get(), name, G_TYPE_STRING, value.c_str(), nullptr);
  // A peer that has asked for neither gets these requests too: most heed them, and the others skip them.
  const char* const request = agreement.takesOnlyFir ? "rtcp-fb-ccm-fir" : "rtcp-fb-nack-pli";
  if (agreement.codec->isVideo) gst_caps_set_simple(caps.get(), request, G_TYPE_BOOLEAN, TRUE, nullptr);
  return caps;
}

} // namespace

// RTP has an even port and RTCP the next, which is where every peer looks for it.
std::unique_ptr<RtpStream> RtpStream::Open(const std::string& address, const Shared& shared) {
  constexpr int Attempts = 100;
  std::unique_ptr<RtpStream> stream(new RtpStream(shared));
  for (int attempt = 0; attempt < Attempts; ++attempt) {
    Ref<GSocket> first = Bind(address, 0);
    if (!first) break;
    const uint16_t port = PortOf(first.get());
    if (!(stream->sockets[1 - port % 2] = Bind(address, port ^ 1))) continue;
    stream->sockets[port % 2] = std::move(first);
    stream->port = port & ~1;
    return stream;
  }
  CompanionLog("[SIP] can't open RTP ports on %s", address.c_str());
  return nullptr;
}

bool RtpStream::CanContinue(const Agreement& next) const { return format == next.format; }

bool RtpStream::Run(const Agreement& agreement, const Source& sent) {
  {
    const std::lock_guard guard(lock);
    filter.Expect(agreement.rtp, agreement.rtcp, agreement.payloadTypes);
  }
  const bool isOnHold = agreement.rtp.address == "0.0.0.0"; // as RFC 2543 had it
  peer.reset(isOnHold ? nullptr
                      : g_inet_socket_address_new_from_string(agreement.rtp.address.c_str(), agreement.rtp.port));
  nextNumber.reset();
  headersLeft = HeadersInRow;
  nextLook = {};
  const bool isNew = !pipeline;
  if (!isNew || Build(agreement, sent)) {
    for (const auto& [sink, to] : {std::pair(sinks[Rtp], agreement.rtp), std::pair(sinks[Rtcp], agreement.rtcp)})
      g_object_set(sink, "clients", isOnHold ? "" : to.Text().c_str(), nullptr);
    if (!isNew || pipeline->Play()) return true;
  }
  CompanionLog("[SIP] can't set up the %s stream", agreement.codec->encodingName);
  Stop();
  return false;
}

bool RtpStream::Build(const Agreement& agreement, const Source& sent) {
  format = agreement.format;
  if (!(session = pipeline.emplace().Add("rtpbin"))) return false;
  g_object_set(session, "latency", agreement.takesNack ? call::LongestWaitForVideoPacket : LongestWaitForPacketMs,
               "do-lost", TRUE, "do-retransmission", gboolean(agreement.takesNack), "max-streams", MostSources,
               nullptr);
  call::PrepareRtpBin(session);
  shared.lipSync->Watch(session);
  const call::OwnedStructure description(
      gst_structure_new("application/x-rtp-source-sdes", "cname", G_TYPE_STRING, shared.name.c_str(), nullptr));
  g_object_set(session, "sdes", description.get(), nullptr);
  gst_util_set_object_arg(G_OBJECT(session), "rtp-profile", "avpf"); // else a PLI waits for the next report
  const std::shared_ptr<GstCaps> caps = IncomingCaps(agreement);
  call::OnSignal<GstCaps*(GstElement*, guint, guint)>(
      session, "request-pt-map", [caps](GstElement*, guint, guint) { return gst_caps_ref(caps.get()); });
  call::OnSignal<void(GstElement*, GstPad*)>(
      session, "pad-added", [this, codec = agreement.codec](GstElement*, GstPad* pad) { OnPadAdded(pad, *codec); });

  const Ref<GstPad> rtpSink(gst_element_request_pad_simple(session, "send_rtp_sink_0"));
  const call::OutgoingTrack::Settings settings = {.codec = agreement.codec,
                                                  .pcm = agreement.canSend ? sent.pcm : agreement.Pcm(),
                                                  .payloadType = format->payloadType,
                                                  .ssrc = call::RandomSsrc(),
                                                  .repeatsPackets = agreement.codec->isVideo,
                                                  .ofPackets = agreement.canSend ? sent.codec : nullptr};
  if (!(outgoing = call::OutgoingTrack::Make(*pipeline, shared.link, settings, rtpSink.get()))) return false;
  // Gateways expect 20 ms in every packet, however the host cuts its audio.
  if (!agreement.codec->isVideo) g_object_set(outgoing->Payloader(), "min-ptime", gint64(20 * GST_MSECOND), nullptr);
  const call::CapsRef rtcpCaps(gst_caps_new_empty_simple("application/x-rtcp"));
  call::HastenFeedback(session);
  return AddSink(Rtp, "send_rtp_src_0") && AddSink(Rtcp, "send_rtcp_src_0") &&
         AddSource(Rtp, caps.get(), "recv_rtp_sink_0") && AddSource(Rtcp, rtcpCaps.get(), "recv_rtcp_sink_0");
}

// We send from the ports on which we receive: NAT routers and most gateways let nothing else through.
bool RtpStream::AddSink(Channel channel, const char* sessionPad) {
  GstElement* const sink = sinks[channel] = pipeline->Add("multiudpsink");
  if (!sink) return false;
  g_object_set(sink, "socket", sockets[channel].get(), "close-socket", FALSE, "auto-multicast", FALSE, "sync", FALSE,
               "async", FALSE, nullptr);
  return gst_element_link_pads(session, sessionPad, sink, "sink");
}

bool RtpStream::AddSource(Channel channel, GstCaps* caps, const char* sessionPad) {
  GstElement* const source = pipeline->Add("udpsrc");
  if (!source) return false;
  g_object_set(source, "socket", sockets[channel].get(), "close-socket", FALSE, "caps", caps, nullptr);
  const Ref<GstPad> pad(gst_element_get_static_pad(source, "src"));
  call::AddProbe(pad.get(), GST_PAD_PROBE_TYPE_BUFFER,
                 [this, channel](GstPad*, GstPadProbeInfo* info) { return Filter(channel, info); });
  return gst_element_link_pads(source, "src", session, sessionPad);
}

GstPadProbeReturn RtpStream::Filter(Channel channel, GstPadProbeInfo* info) {
  GstBuffer* const datagram = gst_buffer_make_writable(GST_PAD_PROBE_INFO_BUFFER(info));
  info->data = datagram;
  SourceFilter::RtpHeader header = {};
  const bool isWhole = gst_buffer_extract(datagram, 0, header.data(), header.size()) == header.size();
  const SourceFilter::Sender sender = TakeSender(datagram);
  const std::lock_guard guard(lock);
  if (channel == Rtcp) return filter.AdmitsRtcp(sender, header) ? GST_PAD_PROBE_OK : GST_PAD_PROBE_DROP;
  if (!isWhole || !filter.AdmitsRtp(sender, header)) return GST_PAD_PROBE_DROP;
  // All packets get one number for the codec, so that the rtpbin has one pad for it.
  const uint8_t markerAndType = uint8_t((header[1] & 0x80) | format->payloadType);
  gst_buffer_fill(datagram, 1, &markerAndType, 1);
  return GST_PAD_PROBE_OK;
}

// A peer may go on under a new SSRC, as after a hold or a transfer; each gets a pad of its own.
void RtpStream::OnPadAdded(GstPad* pad, const call::RtpCodec& codec) {
  uint32_t ssrc = 0;
  if (std::sscanf(GST_PAD_NAME(pad), "recv_rtp_src_0_%u_", &ssrc) != 1) return;
  std::unique_ptr<call::IncomingTrack> track = call::IncomingTrack::Make(*pipeline, shared.link, 0, codec, pad);
  if (!track) return call::DiscardPackets(*pipeline, pad);
  const std::lock_guard guard(lock);
  incoming.push_back({ssrc, std::move(track)});
}

// Behind a NAT, a relay learns only from our packets where to send the peer's. It may believe only several in a row. So
// where the host has nothing to send, headers without media go out, with the numbers before that of the first packet to
// come. From then on zeros, which no receiver takes for RTP, keep the way through the NAT open.
void RtpStream::ShowAddress() {
  constexpr auto BetweenHeaders = std::chrono::milliseconds(200), BetweenZeros = std::chrono::milliseconds(5000);
  const auto now = SourceFilter::Clock::now();
  if (!peer || now < nextLook) return;
  GstStructure* found = nullptr;
  g_object_get(outgoing->Payloader(), "stats", &found, nullptr);
  const call::OwnedStructure stats(found);
  guint next = 0, firstTime = 0, source = 0;
  gst_structure_get(found, "seqnum", G_TYPE_UINT, &next, "timestamp-offset", G_TYPE_UINT, &firstTime, "ssrc",
                    G_TYPE_UINT, &source, nullptr);
  const std::optional<uint32_t> before = std::exchange(nextNumber, next);
  if (before && before != next) headersLeft = 0;
  nextLook = now + (headersLeft ? BetweenHeaders : BetweenZeros);
  if (before != next) return;
  SourceFilter::RtpHeader packet = {};
  if (headersLeft) {
    const guint64 time = gst_util_uint64_scale_int(guint64(NowInTicks()), gint(format->clockRate), TicksPerSecond);
    packet = {0x80, uint8_t(format->payloadType)};
    GST_WRITE_UINT16_BE(&packet[2], uint16_t(next - headersLeft--));
    GST_WRITE_UINT32_BE(&packet[4], firstTime + uint32_t(time));
    GST_WRITE_UINT32_BE(&packet[8], source);
  }
  g_socket_send_to(sockets[Rtp].get(), peer.get(), reinterpret_cast<const gchar*>(packet.data()), packet.size(),
                   nullptr, nullptr);
}

void RtpStream::Poll() {
  if (outgoing) ShowAddress();
  std::unique_lock guard(lock);
  if (incoming.size() < 2) return;
  const Incoming oldest = std::move(incoming.front());
  incoming.erase(incoming.begin());
  guard.unlock();
  g_signal_emit_by_name(session, "clear-ssrc", 0u, oldest.ssrc);
}

void RtpStream::Stop() {
  if (pipeline) pipeline->Stop();
  std::unique_lock guard(lock);
  std::vector<Incoming> tracks = std::exchange(incoming, {});
  guard.unlock();
  tracks.clear();
  outgoing.reset();
  pipeline.reset();
  format.reset();
  // The ports are open from the dial on. A gateway's ringing tone, for one, doesn't belong to the call.
  for (const auto& socket : sockets)
    if (socket) Empty(socket.get());
}

void RtpStream::RequestKeyFrame() {
  const std::lock_guard guard(lock);
  if (!incoming.empty()) incoming.back().track->RequestKeyFrame();
}

SourceFilter::Clock::time_point RtpStream::LastHeard() {
  const std::lock_guard guard(lock);
  return filter.LastHeard();
}

} // namespace orva::sip
