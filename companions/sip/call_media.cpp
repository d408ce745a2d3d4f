/*
 * Joins one call's negotiation to its running media. SDP goes out through Offer and Answer, and
 * what both sides can do becomes a pair of agreements, which Apply turns into running or stopped
 * streams. Apply cuts the link before it changes them, so the owner has to call StartSending
 * afterwards to let packets flow again. From then on the link reports the sender's formats to
 * OnSessions and hands packets to OnPacket, which pushes those that the agreement and the running
 * format both allow.
 */
#include "companions/sip/call_media.h"

#include "companions/log.h"
#include "companions/sip/rtp_stream.h"

namespace orva::sip {
namespace {

constexpr size_t Audio = 0, Video = 1;
constexpr const char* MediumNames[] = {"audio", "video"};

} // namespace

bool PrepareMedia() {
  call::RequireRoomForCall();
  return call::StartGStreamer({"rtpbin", "udpsrc", "multiudpsink"});
}

CallMedia::CallMedia(const std::string& address, std::shared_ptr<call::CallLink> link)
    : link(std::move(link)), origin{address, call::RandomSsrc() >> 1} {}

std::unique_ptr<CallMedia> CallMedia::Open(const std::string& address, const MediaFormat& format,
                                           std::shared_ptr<call::CallLink> link) try {
  call::RequireRoomForCall();
  std::unique_ptr<CallMedia> opened(new CallMedia(address, link));
  const RtpStream::Shared shared = {.link = link};
  for (const size_t index : {Audio, Video}) {
    Medium& medium = opened->media[index];
    medium.source = SourceOf(format, index == Video);
    // If either stream fails to open, the unfinished object is destroyed on the way out, and with
    // it a stream that did open.
    if (!(medium.stream = RtpStream::Open(address, shared))) return nullptr;
  }
  return opened;
} catch (const std::system_error& error) {
  CompanionLog("[SIP] no call: %s", error.what());
  return nullptr;
}

CallMedia::~CallMedia() {
  // The link is cut first, as it could otherwise call into streams that are already gone.
  Disconnect();
  for (Medium& medium : media) medium.stream.reset();
  link->SetIncomingSessions({});
}

// The version rises only with a change, or the peer would set its media up anew at each refresh of the session.
std::string CallMedia::Describe(SessionDescription description) {
  // Both texts are written with the same origin, so that they differ just where the descriptions
  // do: at version 4 an unchanged description goes out with 4 again, a changed one with 5.
  if (WriteSdp(origin, description) != WriteSdp(origin, ours)) ++origin.version;
  ours = std::move(description);
  return WriteSdp(origin, ours);
}

std::string CallMedia::Offer() {
  // Before the first description ours is empty, so the first loop has nothing to do and the second
  // makes the lines. Later the first loop updates the lines and the second adds none.
  SessionDescription offer = ours;
  // A later offer keeps the streams and their numbers, and lifts a hold.
  for (MediaDescription& description : offer) {
    const Medium& medium = media[description.kind == MediumNames[Video]];
    description.sends = medium.agreement && medium.agreement->canSend;
    description.receives = true;
  }
  // Phones expect an audio stream, even from a caller that has nothing to say.
  for (const Medium& medium : media)
    if (ours.empty() && (medium.source.codec || !medium.source.isVideo))
      offer.push_back(MakeOffer(medium.source, medium.stream->Port()));
  return Describe(std::move(offer));
}

bool CallMedia::TakeAnswer(std::string_view sdp) {
  const SessionDescription answer = ParseSdp(sdp).value_or(SessionDescription{});
  Agreements agreements;
  // Lines are paired by position, since an SDP answer keeps the order of the offer. A line of ours
  // with port 0 is a refused one, so nothing is agreed for it.
  for (size_t line = 0; line < std::min(ours.size(), answer.size()); ++line) {
    const size_t index = ours[line].kind == MediumNames[Video];
    if (ours[line].rtp.port) agreements[index] = Agree(media[index].source, answer[line], &ours[line]);
  }
  if (agreements[Audio] || agreements[Video]) return Apply(agreements);
  CompanionLog("[SIP] the answer is malformed, or accepts none of our streams");
  return false;
}

std::optional<std::string> CallMedia::Answer(const SessionDescription& offer) {
  SessionDescription answer;
  std::ranges::transform(offer, std::back_inserter(answer), MakeRefusal);
  Agreements agreements;
  for (const size_t index : {Audio, Video}) {
    const MediaDescription* const offered = FindUsableMedia(offer, index == Video);
    if (!offered) continue;
    const Medium& medium = media[index];
    agreements[index] = Agree(medium.source, *offered);
    answer[offered - offer.data()] = MakeAnswer(medium.source, *offered, *agreements[index], medium.stream->Port());
    if (medium.source.codec && !agreements[index]->canSend)
      CompanionLog("[SIP] no %s is sent: the peer does not offer the sender's format", MediumNames[index]);
  }
  if (!Apply(agreements)) return std::nullopt;
  return Describe(std::move(answer));
}

bool CallMedia::Apply(const Agreements& agreements) {
  if (agreements[Audio] == media[Audio].agreement && agreements[Video] == media[Video].agreement) return true;
  Disconnect();
  for (const size_t index : {Audio, Video}) {
    Medium& medium = media[index];
    // Streams that cannot go on are stopped before the link learns of the new formats, and Run
    // comes after that, so that packets of one format do not arrive announced as another.
    if (!agreements[index] || !medium.stream->CanContinue(*agreements[index])) medium.stream->Stop();
    medium.agreement = agreements[index];
  }
  AnnounceIncoming();
  bool isRunning = true;
  for (Medium& medium : media) {
    if (!medium.agreement || medium.stream->Run(*medium.agreement, medium.source)) continue;
    medium.agreement.reset();
    isRunning = false;
  }
  return isRunning;
}

void CallMedia::AnnounceIncoming() {
  const auto before = incoming;
  call::SessionFormat session;
  for (const size_t index : {Audio, Video}) {
    const std::optional<Agreement>& agreement = media[index].agreement;
    // A held stream stays announced: with receives false and incoming[Audio] set, comes is still
    // true. One that starts out without receiving is not announced until an agreement receives.
    const bool comes = agreement && (agreement->receives || incoming[index]);
    incoming[index] = comes ? std::optional(agreement->format) : std::nullopt;
    if (comes && index == Audio) session.audio = {agreement->codec->code, agreement->Pcm()};
    if (comes && index == Video) session.video = {.fourCc = agreement->codec->code};
  }
  if (incoming != before) link->SetIncomingSessions({session});
}

void CallMedia::StartSending() {
  if (std::exchange(isConnected, true)) return;
  link->SetKeyFrameNeeded([this](uint32_t) { media[Video].stream->RequestKeyFrame(); });
  link->Connect(this);
}

void CallMedia::Disconnect() {
  if (!std::exchange(isConnected, false)) return;
  link->Connect(nullptr);
  link->SetKeyFrameNeeded(nullptr);
}

void CallMedia::Poll() {
  for (Medium& medium : media) medium.stream->Poll();
}

std::chrono::steady_clock::time_point CallMedia::LastHeard() const {
  return std::max(media[Audio].stream->LastHeard(), media[Video].stream->LastHeard());
}

void CallMedia::OnSessions(const std::vector<call::SessionFormat>& sessions) {
  const call::SessionFormat sent = sessions.empty() ? call::SessionFormat{} : sessions[0];
  const call::RtpCodec* const running[] = {sent.audio ? call::FindRtpAudioCodec(sent.audio->code) : nullptr,
                                           sent.video ? call::FindRtpVideoCodec(sent.video->fourCc) : nullptr};
  for (const size_t index : {Audio, Video}) {
    const Source& agreed = media[index].source;
    const call::RtpCodec* const codec = running[index];
    // Where an audio codec's clockRate is 0, the codec alone does not settle the format, so the
    // PCM format has to match too.
    const bool isFit =
        codec && codec == agreed.codec && (index == Video || codec->clockRate || sent.audio->pcm == agreed.pcm);
    media[index].isSenderFit = isFit;
    if (codec && !isFit)
      CompanionLog("[SIP] no %s is sent: its format was changed during the call", MediumNames[index]);
  }
}

void CallMedia::OnPacket(const call::MediaPacket& packet) {
  Medium& medium = media[packet.isVideo];
  if (packet.session == 0 && medium.isSenderFit && medium.agreement && medium.agreement->sends)
    medium.stream->Push(packet);
}

} // namespace orva::sip
