/*
 * Leads one webrtcbin through offers and answers, and checks the peer's certificate before its
 * pads and channels are handed on. Signals arrive on GStreamer's threads and are posted to the
 * loop's thread, which alone touches the descriptions. Our own description grows by sections that
 * are never removed or reordered; webrtcbin then fills in what it chooses, and the text for the
 * peer is made from the result. The peer's description is matched to ours section by section, and
 * webrtcbin gets a simplified copy of either. New source pads stay blocked until their receiver
 * releases them, or until the connection stops.
 */
#include "companions/webrtc/connection.h"

#include "companions/log.h"
#include "companions/net/encoding.h"
#include "companions/webrtc/certificate.h"
#include "companions/webrtc/gst_webrtc.h"
#include "companions/webrtc/properties.h"
#include "engine/network/call/tracks.h"

#include <csignal>
#include <mutex>
#include <utility>

namespace orva::webrtc {
namespace {

using call::AddRef;
using call::OnSignal;
using call::Ref;
using OwnedDescription = call::Owned<GstWebRTCSessionDescription, gst_webrtc_session_description_free>;

constexpr uint32_t H264PayloadType = 96, RtxPayloadType = 97, OpusPayloadType = 111, MostCandidates = 100;
// The offered profile is Constrained Baseline, which every browser accepts. They decode the other profiles all the
// same.
constexpr char OfferedProfile[] = "42e01f";

// Runs one of webrtcbin's actions on its thread, and waits for it. Returns null when it fails.
call::OwnedStructure RunAction(GstElement* webrtcbin, const char* action, gpointer argument) {
  const call::Owned<GstPromise, gst_promise_unref> promise(gst_promise_new());
  call::PassFence();
  g_signal_emit_by_name(webrtcbin, action, argument, promise.get());
  // This blocks the caller until webrtcbin's thread has replied, so it must not be called on that
  // thread. A promise that was interrupted or has expired counts as a failure.
  if (gst_promise_wait(promise.get()) != GST_PROMISE_RESULT_REPLIED) return nullptr;
  call::PassFence();
  const GstStructure* reply = gst_promise_get_reply(promise.get());
  // Setting a description succeeds without any reply. An empty structure stands for that, so that
  // null can only mean failure.
  if (!reply) return call::OwnedStructure(gst_structure_new_empty("done"));
  GError* error = nullptr;
  // A reply without an "error" field is a success. It belongs to the promise, which is released on
  // return, so the caller gets a copy.
  if (!gst_structure_get(reply, "error", G_TYPE_ERROR, &error, nullptr))
    return call::OwnedStructure(gst_structure_copy(reply));
  CompanionLog("[WEBRTC] %s failed: %s", action, call::OwnedError(error)->message);
  return nullptr;
}

// The first use of these elements loads libraries and makes the process's certificate, which takes a second that no
// call should wait for. Debian's libsrtp also starts NSPR, which ignores SIGPIPE for the whole process.
bool LoadElements() {
  const auto names = {"webrtcbin", "nicesrc",    "dtlssrtpdec", "srtpenc",
                      "sctpenc",   "rtph264pay", "rtpopuspay",  "appsrc"};
  if (!call::StartGStreamer(names)) return false;
  struct sigaction ofHost {};
  // This only reads the host's handling of the signal, which is put back after the elements have
  // been made.
  sigaction(SIGPIPE, nullptr, &ofHost);
  // Making one instance is enough to load what an element needs. It starts with a floating
  // reference, which is sunk and then dropped to destroy it.
  for (const char* name : names)
    if (GstElement* element = gst_element_factory_make(name, nullptr)) gst_object_unref(gst_object_ref_sink(element));
  sigaction(SIGPIPE, &ofHost, nullptr);
  return true;
}

// It throws instead of returning null because the constructor passes the pointer on to the next
// member at once.
GstElement* AddWebRtcBin(call::Pipeline& pipeline) {
  GstElement* const added = pipeline.Add("webrtcbin");
  if (!added) throw std::runtime_error("webrtcbin does not load");
  return added;
}

// A later description keeps the transport and the sections of the one before.
bool Continues(const Description& next, const Description& before) {
  const auto isSame = [](const Section& a, const Section& b) { return a.kind == b.kind && a.mid == b.mid; };
  // The sizes are compared first, since std::equal does not check where `next` ends. Audio and
  // video may be followed by audio, video and data, but not by audio and data. Anything continues
  // an empty description.
  return next.sections.size() >= before.sections.size() &&
         std::equal(before.sections.begin(), before.sections.end(), next.sections.begin(), isSame);
}

// Returns a payload type for a section that we reject. Video and audio get different ones.
uint32_t UnusedPayloadType(const Description& description, MediaKind kind) {
  constexpr uint32_t First = 36, Last = 62;
  const auto isUsed = [&](uint32_t type) {
    return std::ranges::any_of(description.sections, [&](const Section& section) {
      return section.payloadType == type || section.rtxPayloadType == type;
    });
  };
  // Video tries even numbers from 36 and audio odd ones from 37, and steps of two keep them apart.
  // If the offer uses 36 and 38, rejected video gets 40.
  uint32_t type = First + (kind == MediaKind::Audio);
  while (type < Last && isUsed(type)) type += 2;
  return type;
}

} // namespace

// Holds back the packets of new pads until they have somewhere to go. The pipeline can't stop while one is held.
class Connection::PadGate {
 public:
  void Hold(GstPad* pad) {
    const std::lock_guard guard(lock);
    // Once the gate is open for good, a stop may be under way, and nobody would release a pad that
    // was blocked now.
    if (isOpen) return;
    // For a blocking probe, OK means that the pad stays blocked. Data flows again only when the
    // probe is removed.
    const auto hold = [](GstPad*, GstPadProbeInfo*) { return GST_PAD_PROBE_OK; };
    held.emplace_back(AddRef(pad), call::AddProbe(pad, GST_PAD_PROBE_TYPE_BLOCK_DOWNSTREAM, hold));
  }

  void Release(GstPad* pad) {
    const std::lock_guard guard(lock);
    // Unblock returns true so that it can take part in the condition: the matching entry is
    // unblocked and erased in one pass. A second release of the same pad finds no entry and does
    // nothing.
    std::erase_if(held, [&](const auto& each) { return each.first.get() == pad && Unblock(each); });
  }

  void OpenForGood() {
    const std::lock_guard guard(lock);
    isOpen = true;
    // The list is emptied as it is walked, so a release that comes later does not remove a probe
    // twice.
    for (const auto& each : std::exchange(held, {})) Unblock(each);
  }

 private:
  using Held = std::pair<Ref<GstPad>, gulong>;

  static bool Unblock(const Held& held) {
    call::PassFence();
    gst_pad_remove_probe(held.first.get(), held.second);
    return true;
  }

  std::mutex lock; // guards the rest
  std::vector<Held> held;
  bool isOpen = false;
};

// The demand for room is made at each call, but the loading is tried once, and its result is kept
// for the process even if it is false.
bool Connection::IsAvailable() {
  call::RequireRoomForCall();
  static const bool isLoaded = LoadElements();
  return isLoaded;
}

// The order of the members matters: the pipeline's error handler needs the mailbox's address, and
// the internals need webrtcbin. The error handler posts to the loop, so that onFailed runs on the
// thread that the handlers are promised.
Connection::Connection(net::EventLoop& loop, const IceServers& iceServers, Handlers handlers)
    : handlers(std::move(handlers)),
      mailbox(loop),
      gate(std::make_shared<PadGate>()),
      pipeline([this, home = mailbox.GetAddress()] { home.Post([this] { this->handlers.onFailed("an error"); }); }),
      webrtcbin(AddWebRtcBin(pipeline)),
      internals(loop, webrtcbin),
      origin(call::RandomSsrc()) {
  // The inbox is shared by the channels of this connection. It is set up before the signals are
  // connected, and these before the pipeline plays, so that no early pad or channel is missed.
  inbox->loop = mailbox.GetAddress();
  inbox->onOverflow = [this] { this->handlers.onFailed("the peer sends data faster than it can be taken"); };
  // This puts all sections on one transport. AddCandidate relies on it when it gives webrtcbin
  // index 0, whatever the section.
  g_object_set(webrtcbin, "bundle-policy", GST_WEBRTC_BUNDLE_POLICY_MAX_BUNDLE, nullptr);
  ConfigureIce(webrtcbin, iceServers);
  WatchTransport();
  WatchPadsAndChannels();
  if (!pipeline.Play()) throw std::runtime_error("webrtcbin does not start");
}

void Connection::Stop() {
  // This must come before the pipeline stops, which would otherwise wait for a blocked pad. Pads
  // that appear during the stop are no longer held either.
  gate->OpenForGood();
  internals.DropUnsentData();
  pipeline.Stop();
}

void Connection::WatchTransport() {
  const Mailbox::Address home = mailbox.GetAddress();
  OnSignal<void(GstElement*, guint, const char*)>(
      webrtcbin, "on-ice-candidate", [this, home](GstElement*, guint, const char* candidate) {
        if (!*candidate) return; // the end of them, from GStreamer 1.24 on; not every peer knows it
        // The text belongs to the signal and may be gone when the task runs, so the task takes a
        // copy.
        home.Post([this, text = std::string(candidate)] { handlers.onCandidate(text); });
      });
  OnSignal<void(GObject*, GParamSpec*)>(webrtcbin, "notify::connection-state", [this, home](GObject* bin, GParamSpec*) {
    const auto state = GetProperty<GstWebRTCPeerConnectionState>(bin, "connection-state");
    // A pad or a channel may have led to the check already, in which case this one returns at
    // once.
    if (state == GST_WEBRTC_PEER_CONNECTION_STATE_CONNECTED) home.Post([this] { Authenticate(); });
  });
}

void Connection::WatchPadsAndChannels() {
  const Mailbox::Address home = mailbox.GetAddress();
  OnSignal<void(GstElement*, GstPad*)>(webrtcbin, "pad-added", [this, home, gate = gate](GstElement*, GstPad* added) {
    // The sink pads that AddTransceiver requests raise this signal too, and are not the peer's
    // media.
    if (!GST_PAD_IS_SRC(added)) return;
    // The pad is blocked here, on the thread that adds it. If that were left to the posted task,
    // packets could run into a pad that is not linked yet.
    gate->Hold(added);
    // The task and `release` share ownership of the gate and the pad, so the handler may keep
    // `release` for as long as it likes.
    home.Post([this, gate, pad = std::shared_ptr<GstPad>(AddRef(added))] {
      const auto release = [gate, pad] { gate->Release(pad.get()); };
      // If the check fails, nobody gets `release`, and the pad stays blocked until Stop opens the
      // gate.
      if (Authenticate()) handlers.onSourcePad(BinInternals::SectionOf(pad.get()), pad.get(), release);
    });
  });
  OnSignal<void(GstElement*, GstWebRTCDataChannel*)>(
      webrtcbin, "on-data-channel", [this, home, inbox = inbox](GstElement*, GstWebRTCDataChannel* opened) {
        // The channel is watched at once, on the signal's thread, as the capture is evaluated when
        // the task is made. Only handing it over waits for the loop and the check.
        home.Post([this, channel = DataChannel::Watch(AddRef(opened), inbox)] {
          if (Authenticate()) handlers.onChannel(channel);
        });
      });
}

// All sections share one transport. It is known by the data section, or else by the first one, which has media then.
std::string Connection::PeerFingerprint() const {
  // A null object gives null, so the lookups below can be chained without a test after each.
  const auto get = [](gpointer object, const char* name) {
    return Ref<GObject>(object ? GetProperty<GObject*>(object, name) : nullptr);
  };
  Ref<GObject> end = get(webrtcbin, "sctp-transport");
  if (!end) end = get(get(internals.SinkPad(0).get(), "transceiver").get(), "receiver");
  const Ref<GObject> transport = get(end.get(), "transport");
  const call::OwnedText pem(transport ? GetProperty<char*>(transport.get(), "remote-certificate") : nullptr);
  // Base64 has no '-', so the content stays in one piece. Without a certificate there are fewer
  // than three parts, and the result is an empty string.
  const auto parts = net::Split(pem ? pem.get() : "", '-'); // BEGIN CERTIFICATE, the content, END CERTIFICATE
  const auto certificate = parts.size() < 3 ? std::nullopt : net::FromBase64(parts[1]);
  return certificate ? net::ToHex(net::Sha256(*certificate)) : "";
}

// webrtcbin accepts any certificate. Without this check, an attacker on the path could pose as the peer.
bool Connection::Authenticate() {
  // The connected state, a new pad and a new channel all lead here, and whichever comes first does
  // the check. onConnected runs before this returns, and so before the caller hands on its pad or
  // channel.
  if (isAuthenticated) return true;
  std::string announced = remote.fingerprint;
  std::erase(announced, ':');
  // An empty announcement is refused first, because it would equal the empty fingerprint of a peer
  // that has shown no certificate yet.
  isAuthenticated = !announced.empty() && net::EqualsIgnoringCase(PeerFingerprint(), announced);
  if (isAuthenticated)
    handlers.onConnected();
  else
    handlers.onFailed("the peer's certificate is not the one it announced");
  return isAuthenticated;
}

// Two sessions on a new call give audio, video, audio, video, data. If three are wanted later,
// another audio and video follow the data section, since existing sections keep their places.
// Asking for fewer removes none.
std::optional<std::string> Connection::MakeOffer(uint32_t sessions) {
  // The first section carries the bundle. It is audio, since some browsers reject H.264, and would get no call.
  while (local.Count(MediaKind::Video) < sessions) {
    AddTransceiver({.kind = MediaKind::Audio, .payloadType = OpusPayloadType});
    AddTransceiver({.kind = MediaKind::Video,
                    .payloadType = H264PayloadType,
                    .rtxPayloadType = RtxPayloadType,
                    .profile = OfferedProfile});
  }
  if (!local.Count(MediaKind::Data)) local.sections.push_back({.kind = MediaKind::Data});
  awaitsAnswer = true;
  return Describe(/*isOffer=*/true) ? std::optional(FormatForPeer()) : std::nullopt;
}

bool Connection::TakeAnswer(const Description& answer) {
  // The wait ends even when the answer is refused below.
  awaitsAnswer = false;
  if (answer.sections.size() == local.sections.size() && answer.setup != "actpass") {
    // The two ends take opposite roles: a peer that is "active" starts the handshake, which makes
    // us "passive". "actpass" would leave the choice open, which only an offer may do.
    role = answer.setup == "active" ? "passive" : "active";
    return SetRemote(answer, /*isOffer=*/false);
  }
  CompanionLog("[WEBRTC] the answer does not fit the offer");
  return false;
}

std::optional<std::string> Connection::AnswerOffer(const Description& offer) {
  if (!Continues(offer, local)) {
    CompanionLog("[WEBRTC] the offer does not continue the call");
    return std::nullopt;
  }
  while (local.sections.size() < offer.sections.size()) AddAnsweringSection(offer);
  // This comes before the loop because it fills `remote`, and marks as unusable the sections whose
  // payload type is not ours. The answer passes that on to the peer.
  if (!SetRemote(offer, /*isOffer=*/true)) return std::nullopt;
  for (size_t index = 0; index < local.sections.size(); ++index) {
    const Section& theirs = remote.sections[index];
    Section& ours = local.sections[index];
    ours.isUsable = theirs.isUsable;
    ours.foreignCodec = theirs.foreignCodec;
    // Directions are seen from each end, so what they receive is what we may send, and the other
    // way round.
    ours.sends = theirs.receives;
    ours.receives = theirs.sends;
    ours.midExtension = theirs.midExtension;
  }
  return Describe(/*isOffer=*/false) ? std::optional(FormatForPeer()) : std::nullopt;
}

void Connection::AddAnsweringSection(const Description& offer) {
  // The number of our sections is the index of the next one to add, so repeated calls walk through
  // the offer in order. The offer must have more sections than we do.
  const Section& offered = offer.sections[local.sections.size()];
  if (offered.kind == MediaKind::Data) {
    internals.ReserveSection(local.sections.size());
    local.sections.push_back({.kind = offered.kind, .mid = offered.mid, .usesSctpMap = offered.usesSctpMap});
  } else if (offered.isUsable) {
    AddTransceiver(offered);
  } else {
    // A rejected section still takes a place, so that later ones keep their index. Its payload
    // type is one that no section of the offer uses, so it can't be confused with real media.
    AddTransceiver({.kind = offered.kind, .mid = offered.mid, .payloadType = UnusedPayloadType(offer, offered.kind)});
  }
}

void Connection::AddTransceiver(Section section) {
  const bool isVideo = section.kind == MediaKind::Video;
  section.ssrc = call::RandomSsrc();
  // Only video has a second source for retransmissions, in line with "do-nack" below, which asks
  // for lost packets of video alone.
  section.rtxSsrc = isVideo ? std::optional(call::RandomSsrc()) : std::nullopt;
  const call::CapsRef caps = call::MakeRtpCaps(*call::FindRtpCodec(isVideo ? "H264" : "OPUS"), section.payloadType);
  gst_caps_set_simple(caps.get(), "ssrc", G_TYPE_UINT, *section.ssrc, nullptr);
  if (isVideo) gst_caps_set_simple(caps.get(), "packetization-mode", G_TYPE_STRING, "1", nullptr);
  // The pad brings a transceiver with it, and is connected only if it has got caps before the descriptions are
  // exchanged.
  const std::string name = "sink_" + std::to_string(local.sections.size());
  // The pad is numbered by its section, which is not in the list yet: with two sections there, the
  // next gets "sink_2". That keeps webrtcbin's order the same as ours.
  const Ref<GstPad> pad(
      gst_element_request_pad(webrtcbin, gst_element_get_pad_template(webrtcbin, "sink_%u"), name.c_str(), caps.get()));
  if (!pad) throw std::runtime_error("webrtcbin takes no more media");
  const Ref<GObject> transceiver(GetProperty<GObject*>(pad.get(), "transceiver"));
  g_object_set(transceiver.get(), "codec-preferences", caps.get(), "do-nack", gboolean(isVideo), nullptr);
  // GStreamer requires the start of the stream before its caps.
  gst_pad_send_event(pad.get(), gst_event_new_stream_start(name.c_str()));
  gst_pad_send_event(pad.get(), gst_event_new_caps(caps.get()));
  // The section is added last, so the list is unchanged if the request for a pad throws.
  local.sections.push_back(std::move(section));
}

// Completes our description with what webrtcbin chooses, and makes it webrtcbin's own.
bool Connection::Describe(bool isOffer) {
  const auto reply = RunAction(webrtcbin, isOffer ? "create-offer" : "create-answer", nullptr);
  GstWebRTCSessionDescription* created = nullptr;
  if (!reply || !gst_structure_get(reply.get(), isOffer ? "offer" : "answer", GST_TYPE_WEBRTC_SESSION_DESCRIPTION,
                                   &created, nullptr))
    return false;
  const call::OwnedText text(gst_sdp_message_as_text(OwnedDescription(created)->sdp));
  const std::optional<Description> chosen = ParseDescription(text.get());
  // The code below pairs sections by index, so webrtcbin must return the same kinds in the same
  // order, with none rejected.
  if (!chosen || !std::ranges::equal(chosen->sections, local.sections, {}, &Section::kind, &Section::kind) ||
      !std::ranges::all_of(chosen->sections, &Section::isUsable)) {
    CompanionLog("[WEBRTC] webrtcbin does not take all sections");
    return false;
  }
  // The first credentials are kept for the whole call, as new ones would mean a restart of ICE.
  if (local.iceUser.empty()) {
    local.iceUser = chosen->iceUser;
    local.icePassword = chosen->icePassword;
  }
  local.fingerprint = OwnCertificate().fingerprint; // webrtcbin would also count the private key in
  // The first answer settles our role unless TakeAnswer has done so. If the peer answered our
  // offer as "active", we are "passive", and we say so again when we answer an offer of the peer
  // later.
  if (!isOffer && role.empty()) role = chosen->setup;
  local.setup = isOffer ? chosen->setup : role;
  for (size_t index = 0; index < local.sections.size(); ++index)
    local.sections[index].mid = chosen->sections[index].mid;
  // The number is raised before any text is made, so webrtcbin and the peer see the same version.
  ++version;
  internals.AnnounceRtxSources(local);
  return SetDescription("set-local-description", isOffer, local);
}

bool Connection::SetRemote(const Description& description, bool isOffer) {
  const bool isFirst = remote.sections.empty();
  // The comparison is with our own sections, which already include those added for this exchange.
  // A later description must also keep the ICE user and the fingerprint, since Authenticate does
  // not repeat its check once it has passed.
  if (!Continues(description, local) ||
      (!isFirst && (description.iceUser != remote.iceUser || description.fingerprint != remote.fingerprint))) {
    CompanionLog("[WEBRTC] the peer's description does not continue the call");
    return false;
  }
  remote = description;
  // From here there are two copies: `remote` records what the peer can really take, while `shown`
  // is what webrtcbin is told.
  Description shown = remote;
  for (size_t index = 0; index < local.sections.size(); ++index) {
    Section& theirs = remote.sections[index];
    const Section& ours = local.sections[index];
    // If we have 96 for video and the peer answers with 102, the section counts as rejected, and
    // nothing flows either way.
    if (theirs.payloadType != ours.payloadType) theirs.isUsable = theirs.sends = theirs.receives = false;
    // webrtcbin gets a plain section with our payload type in its place, so that its sections
    // still line up with ours.
    if (!theirs.isUsable) shown.sections[index] = {.kind = ours.kind, .mid = ours.mid, .payloadType = ours.payloadType};
    // A different type for retransmissions costs only those; the section itself stays usable.
    if (theirs.rtxPayloadType != ours.rtxPayloadType) shown.sections[index].rtxPayloadType.reset();
  }
  internals.RenumberSources(shown);
  if (!SetDescription("set-remote-description", isOffer, shown)) return false;
  // Candidates in later descriptions are passed over, since the transport stays the same. They are
  // added after the description that they belong to has been set.
  if (isFirst)
    for (const std::string& candidate : description.candidates) AddCandidate(candidate, remote.transportSection);
  return true;
}

bool Connection::SetDescription(const char* action, bool isOffer, const Description& description) {
  // The changes are made to a copy for webrtcbin. The peer's text comes from `local`, which still
  // says what is rejected and in which direction media may go.
  Description shown = description;
  for (Section& section : shown.sections) {
    section.isUsable = section.sends = section.receives = true;
    section.usesSctpMap = false;
    section.foreignCodec.reset();
    section.midExtension.reset();
    section.profile.clear(); // in the caps it would stop video of any other profile, without a message
  }
  const std::string text = FormatDescription(shown, origin, version);
  GstSDPMessage* message = nullptr;
  gst_sdp_message_new_from_text(text.c_str(), &message);
  // The new description takes ownership of the message, and frees it with itself.
  const OwnedDescription parsed(
      gst_webrtc_session_description_new(isOffer ? GST_WEBRTC_SDP_TYPE_OFFER : GST_WEBRTC_SDP_TYPE_ANSWER, message));
  if (!RunAction(webrtcbin, action, parsed.get())) return false;
  // An answer from either side completes the exchange, and `remote` then holds the peer's current
  // description.
  if (!isOffer) internals.AdmitSources(remote);
  return true;
}

std::string Connection::FormatForPeer() const { return FormatDescription(local, origin, version); }

void Connection::AddCandidate(std::string_view candidate, size_t section) {
  const std::optional<std::string> checked = CheckCandidate(candidate);
  // Only candidates that pass the first two tests are counted, over the whole connection and with
  // those from the description. The 100th is still added, and the 101st is dropped.
  if (checked && section == remote.transportSection && ++candidateCount <= MostCandidates)
    g_signal_emit_by_name(webrtcbin, "add-ice-candidate", guint(0), checked->c_str());
}

std::shared_ptr<DataChannel> Connection::OpenChannel(const char* label, std::optional<int> id) {
  const call::OwnedStructure options(gst_structure_new_empty("options"));
  // With "negotiated", both ends open the channel themselves under the same number. The test is
  // for the presence of an id, so 0 is a valid one.
  if (id) gst_structure_set(options.get(), "negotiated", G_TYPE_BOOLEAN, true, "id", G_TYPE_INT, *id, nullptr);
  GstWebRTCDataChannel* channel = nullptr;
  g_signal_emit_by_name(webrtcbin, "create-data-channel", label, options.get(), &channel);
  // The signal returns a reference that is ours, and Ref takes it over without adding another.
  return channel ? DataChannel::Watch(Ref<GstWebRTCDataChannel>(channel), inbox) : nullptr;
}

} // namespace orva::webrtc
