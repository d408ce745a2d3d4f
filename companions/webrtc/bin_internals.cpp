#include "companions/webrtc/bin_internals.h"

#include "companions/webrtc/certificate.h"
#include "companions/webrtc/peer_sources.h"
#include "companions/webrtc/properties.h"
#include "engine/network/call/lip_sync.h"
#include "engine/network/call/pipeline.h"
#include "engine/network/call/rtp_header.h"

#include <atomic>
#include <map>
#include <mutex>
#include <set>
#include <stdexcept>

namespace orva::webrtc {
namespace {

using call::AddProbe;
using call::IsMadeBy;
using call::OnSignal;
using call::Ref;
using PadHandler = void(GstElement*, GstPad*);

// Returns the first item that `matches`, with a reference.
template <class T, class Predicate>
Ref<T> FindIn(GstIterator* items, Predicate matches) {
  const call::Owned<GstIterator, gst_iterator_free> iterator(items);
  for (;;) {
    GValue value = G_VALUE_INIT;
    const GstIteratorResult result = gst_iterator_next(items, &value);
    if (result == GST_ITERATOR_RESYNC) {
      gst_iterator_resync(items);
      continue;
    }
    if (result != GST_ITERATOR_OK) return nullptr;
    Ref<T> item(static_cast<T*>(g_value_dup_object(&value)));
    g_value_unset(&value);
    if (matches(item.get())) return item;
  }
}

Ref<GstElement> FindElement(GstElement* bin, const char* factory) {
  return FindIn<GstElement>(gst_bin_iterate_recurse(GST_BIN(bin)),
                            [&](GstElement* element) { return IsMadeBy(element, factory); });
}

// webrtcbin has a bin for each direction of a data channel, around one of these.
bool IsInChannelElement(GstElement* element) { return IsMadeBy(element, "appsrc") || IsMadeBy(element, "appsink"); }

// SCTP has no empty messages, and sctpenc fails on one. RFC 8831 sends a zero in its place.
void PadEmptyMessages(GstElement*, GstPad* pad) {
  if (!GST_PAD_IS_SINK(pad)) return;
  AddProbe(pad, GST_PAD_PROBE_TYPE_BUFFER, [](GstPad*, GstPadProbeInfo* info) {
    if (gst_buffer_get_size(GST_PAD_PROBE_INFO_BUFFER(info))) return GST_PAD_PROBE_OK;
    info->data = gst_buffer_append(GST_PAD_PROBE_INFO_BUFFER(info), gst_buffer_new_memdup("", 1));
    return GST_PAD_PROBE_OK;
  });
}

// sctpdec takes nothing more from the network, not even media, once a message can't be delivered. That happens whenever
// a channel is closed before webrtcbin has answered its opening.
void OutliveFailures(GstElement*, GstPad* pad) {
  AddProbe(pad, GST_PAD_PROBE_TYPE_BUFFER, [](GstPad* source, GstPadProbeInfo* info) {
    const Ref<GstPad> channel(gst_pad_get_peer(source));
    if (!channel) return GST_PAD_PROBE_DROP;
    gst_pad_chain(channel.get(), GST_PAD_PROBE_INFO_BUFFER(info));
    GST_PAD_PROBE_INFO_FLOW_RETURN(info) = GST_FLOW_OK;
    return GST_PAD_PROBE_HANDLED;
  });
}

} // namespace

struct BinInternals::Shared {
  void SetRtxSources(GstElement* rtxSender) {
    const call::OwnedStructure map(gst_structure_new_empty("application/x-rtp-ssrc-map"));
    const std::lock_guard guard(lock);
    for (const auto& [ssrc, rtxSsrc] : rtxSources)
      gst_structure_set(map.get(), std::to_string(ssrc).c_str(), G_TYPE_UINT, rtxSsrc, nullptr);
    g_object_set(rtxSender, "ssrc-map", map.get(), nullptr);
  }

  std::atomic<uint64_t> packetsReceived = 0, acknowledgements = 0;
  PeerSources sources;
  std::mutex lock;                         // guards the rest
  std::map<uint32_t, uint32_t> rtxSources; // ours, by the source whose packets they repeat
};

BinInternals::BinInternals(net::EventLoop& loop, GstElement* webrtcbin)
    : webrtcbin(webrtcbin),
      rtpbin(gst_bin_get_by_name(GST_BIN(webrtcbin), "rtpbin")),
      mailbox(loop),
      shared(std::make_shared<Shared>()) {
  if (!rtpbin) throw std::runtime_error("webrtcbin has no element rtpbin"); // without its filters no call is safe
  WatchSources();
  WatchElements();
}

void BinInternals::WatchSources() {
  g_object_set(rtpbin.get(), "max-streams", guint(8 * MostSessions), nullptr); // each has threads of its own
  call::PrepareRtpBin(rtpbin.get());
  std::make_shared<call::LipSync>()->Watch(rtpbin.get());
  OnSignal<PadHandler>(rtpbin.get(), "pad-added", [shared = shared](GstElement*, GstPad* pad) {
    const auto filter = [&](const char* prefix, auto pass) {
      if (!g_str_has_prefix(GST_PAD_NAME(pad), prefix)) return;
      AddProbe(pad, GST_PAD_PROBE_TYPE_BUFFER, [shared, pass](GstPad*, GstPadProbeInfo* info) {
        GstBuffer* buffer = GST_PAD_PROBE_INFO_BUFFER(info);
        const bool isAdmitted = pass(shared->sources, buffer);
        info->data = buffer;
        return isAdmitted ? GST_PAD_PROBE_OK : GST_PAD_PROBE_DROP;
      });
    };
    filter("recv_rtp_sink", [](PeerSources& sources, GstBuffer*& rtp) { return sources.Admit(rtp); });
    filter("recv_rtcp_sink", [](PeerSources& sources, GstBuffer*& rtcp) { return sources.RenumberFromPeer(rtcp); });
    filter("send_rtcp_src", [](PeerSources& sources, GstBuffer*& rtcp) { return sources.RenumberToPeer(rtcp); });
  });
  // webrtcbin gives every jitter buffer the setting of the last section, so that video would never ask for a packet.
  OnSignal<void(GstElement*, GstElement*, guint, guint)>(
      rtpbin.get(), "new-jitterbuffer", [shared = shared](GstElement*, GstElement* buffer, guint, guint ssrc) {
        const bool isVideo = shared->sources.KindOf(ssrc) == MediaKind::Video;
        g_object_set(buffer, "do-retransmission", isVideo, nullptr);
        if (isVideo) g_object_set(buffer, "latency", call::LongestWaitForVideoPacket, nullptr);
      });
}

void BinInternals::WatchElements() {
  const auto count = [shared = shared](GstPad*, GstPadProbeInfo*) {
    ++shared->packetsReceived;
    return GST_PAD_PROBE_OK;
  };
  const auto countAcknowledgements = [shared = shared](GstPad*, GstPadProbeInfo* info) {
    constexpr gsize HeaderBytes = 12;
    constexpr uint8_t Sack = 3; // is the first chunk of its packet
    uint8_t chunk = 0;
    gst_buffer_extract(GST_PAD_PROBE_INFO_BUFFER(info), HeaderBytes, &chunk, sizeof chunk);
    if (chunk == Sack) ++shared->acknowledgements;
    return GST_PAD_PROBE_OK;
  };
  const auto onUnlinked = [this, home = mailbox.GetAddress()](GstPad* pad, GstPad*) {
    if (const std::shared_ptr element = Ref<GstElement>(gst_pad_get_parent_element(pad)))
      home.Post([this, element] { RemoveChannelElement(element); });
  };
  OnSignal<void(GstBin*, GstBin*, GstElement*)>(
      webrtcbin, "deep-element-added",
      [=, shared = shared, &certificate = OwnCertificate()](GstBin*, GstBin* parent, GstElement* added) {
        const auto onlyPad = [](void* element) {
          return FindIn<GstPad>(gst_element_iterate_pads(GST_ELEMENT(element)), [](GstPad*) { return true; });
        };
        if (IsMadeBy(added, "dtlsdec")) g_object_set(added, "pem", certificate.pem.c_str(), nullptr);
        if (IsMadeBy(added, "nicesrc")) AddProbe(onlyPad(added).get(), GST_PAD_PROBE_TYPE_BUFFER, count);
        // Only announced sources are admitted. One on probation would hold back the first packet that the peer repeats.
        if (IsMadeBy(added, "rtpsession")) g_object_set(added, "probation", guint(0), nullptr);
        if (IsMadeBy(added, "rtprtxsend")) KeepRtxSources(shared, added);
        if (IsMadeBy(added, "sctpenc")) OnSignal<PadHandler>(added, "pad-added", PadEmptyMessages);
        if (IsMadeBy(added, "sctpdec")) OnSignal<PadHandler>(added, "pad-added", OutliveFailures);
        if (IsMadeBy(added, "sctpdec"))
          AddProbe(onlyPad(added).get(), GST_PAD_PROBE_TYPE_BUFFER, countAcknowledgements);
        if (IsInChannelElement(added)) OnSignal<void(GstPad*, GstPad*)>(onlyPad(parent).get(), "unlinked", onUnlinked);
      });
}

// The element chooses the source of what it repeats when it meets a track's first packet. By then webrtcbin may have
// replaced the announced ones by others, as it does with each description and each new source of the peer.
void BinInternals::KeepRtxSources(const std::shared_ptr<Shared>& shared, GstElement* rtxSender) {
  const Ref<GstPad> pad(gst_element_get_static_pad(rtxSender, "sink"));
  constexpr auto Packets = GstPadProbeType(GST_PAD_PROBE_TYPE_BUFFER | GST_PAD_PROBE_TYPE_BUFFER_LIST);
  AddProbe(pad.get(), Packets, [shared, rtxSender, met = std::set<uint32_t>()](GstPad*, GstPadProbeInfo* info) mutable {
    GstBuffer* first = info->type & GST_PAD_PROBE_TYPE_BUFFER
                           ? GST_PAD_PROBE_INFO_BUFFER(info)
                           : gst_buffer_list_get(GST_PAD_PROBE_INFO_BUFFER_LIST(info), 0);
    if (met.insert(call::RtpHeader(first).source).second) shared->SetRtxSources(rtxSender);
    return GST_PAD_PROBE_OK;
  });
}

// A data channel that has closed would leave its two elements, and a thread, until the call ends.
void BinInternals::RemoveChannelElement(std::shared_ptr<GstElement> element) {
  constexpr size_t MostKept = 64;
  const call::CallbackFence fence;
  if (!gst_object_has_as_parent(GST_OBJECT(element.get()), GST_OBJECT(webrtcbin))) return;
  gst_element_set_locked_state(element.get(), true);
  gst_element_set_state(element.get(), GST_STATE_NULL);
  gst_bin_remove(GST_BIN(webrtcbin), element.get());
  removed.push_back(std::move(element));
  if (removed.size() > MostKept) removed.pop_front();
}

uint64_t BinInternals::PacketsReceived() const { return shared->packetsReceived; }

uint64_t BinInternals::Acknowledgements() const { return shared->acknowledgements; }

Ref<GObject> BinInternals::RtpSession() const {
  GObject* session = nullptr;
  g_signal_emit_by_name(rtpbin.get(), "get-internal-session", guint(0), &session);
  return Ref<GObject>(session);
}

Ref<GstPad> BinInternals::SinkPad(size_t section) const {
  return FindIn<GstPad>(gst_element_iterate_sink_pads(webrtcbin),
                        [&](GstPad* pad) { return SectionOf(pad) == section; });
}

size_t BinInternals::SectionOf(GstPad* pad) {
  const Ref<GObject> transceiver(GetProperty<GObject*>(pad, "transceiver"));
  return transceiver ? GetProperty<guint>(transceiver.get(), "mlineindex") : SIZE_MAX;
}

void BinInternals::RenumberSources(Description& remote) const { shared->sources.Renumber(remote); }

void BinInternals::AdmitSources(const Description& remote) { shared->sources.Set(remote); }

void BinInternals::AnnounceRtxSources(const Description& local) {
  const std::lock_guard guard(shared->lock);
  for (const Section& section : local.sections)
    if (section.ssrc && section.rtxSsrc) shared->rtxSources[*section.ssrc] = *section.rtxSsrc;
}

void BinInternals::ReportPathEstimate() const { PathEstimate::Report(shared->sources.path, RtpSession().get()); }

void BinInternals::HastenFeedback() const { call::HastenFeedback(rtpbin.get()); }

void BinInternals::ReserveSection(size_t section) {
  if (GST_CHECK_VERSION(1, 26, 0)) return;
  const Ref<GstPad> pad(gst_element_request_pad_simple(webrtcbin, ("sink_" + std::to_string(section)).c_str()));
  if (pad) gst_element_release_request_pad(webrtcbin, pad.get());
}

// sctpenc holds its sink pads while SCTP has no room, and lets go of them only when it is flushed.
void BinInternals::DropUnsentData() const {
  const Ref<GstElement> encoder = FindElement(webrtcbin, "sctpenc");
  if (!encoder) return;
  const call::CallbackFence fence;
  const Ref<GstPad> pad(gst_element_get_static_pad(encoder.get(), "src"));
  gst_pad_send_event(pad.get(), gst_event_new_flush_start());
}

} // namespace orva::webrtc
