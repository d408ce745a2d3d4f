/*
 * Feeds the sessions of a sender into a call's link. Opening checks each session's codecs,
 * prepares the audio conversion and claims the link last, because the link takes one sender at a
 * time; until that succeeds, packets are ignored. From then on a packet's stream time is moved to
 * the steady clock, video goes on as it is, and audio passes through a converter that yields
 * blocks with times of their own. What the link answers is counted in the session's traffic.
 */
#include "engine/network/call/call_sender.h"

#include "companions/log.h"
#include "engine/network/call/call_audio.h"
#include "engine/network/call/rtp_codecs.h"
#include "engine/ticks.h"

namespace orva::network {
namespace {

struct CallCodecs {
  bool (*carriesVideo)(uint32_t fourCc);
  call::AudioFormat (*chooseAudio)(const call::AudioFormat& ofSession);
};
// A WebRTC call may be negotiated before its sender is configured, so its codecs are fixed.
constexpr CallCodecs WebRtcCodecs = {[](uint32_t fourCc) { return fourCc == color::H264; }, call::WebRtcAudioFormat};
constexpr CallCodecs SipCodecs = {[](uint32_t fourCc) { return call::FindRtpVideoCodec(fourCc) != nullptr; },
                                  call::SipAudioFormat};

class CallSender final : public Sender {
 public:
  CallSender(const SenderContext& context, const CallCodecs& codecs)
      : link(context.settings.call), sessions(context.sessions), codecs(codecs), lanes(sessions.size()) {}

  ~CallSender() override {
    // A sender that was refused must not do this, since it would clear the sessions of the one
    // that is running.
    if (isSending) link->StopSending();
  }

  void Send(size_t sessionIndex, const StreamPacket& packet) override {
    if (!isSending) return;
    Session& session = sessions[sessionIndex];
    Lane& lane = lanes[sessionIndex];
    // The session's first packet, of either medium, fixes the offset for both, so that audio and
    // video keep their distance. With pts 5000 at tick 905000 the offset is 900000, and a later
    // pts of 15000 becomes 915000.
    if (!lane.toSteadyClock) lane.toSteadyClock = NowInTicks() - packet.pts;
    const int64_t time = packet.pts + *lane.toSteadyClock;
    if (session.tracks[packet.track].isVideo)
      return Pass(session.video, {session.number, /*isVideo=*/true, packet.isStartPoint, time, packet.data});
    if (packet.track != AudioTrackOf(session)) return;
    lane.audio->Add(packet.data, time, [&](Bytes block, int64_t blockTime) {
      Pass(session.audio, {.session = session.number, .time = blockTime, .data = block});
    });
  }

 private:
  struct Lane {
    std::optional<int64_t> toSteadyClock;
    std::optional<CallAudio> audio;
  };

  // Video is track 0 where there is one, so the first audio track is 1 then, and 0 otherwise.
  static uint32_t AudioTrackOf(const Session& session) { return session.HasVideo(); } // a call carries only the first

  bool Open() override {
    if (!link) return Refuse("it belongs to no chatter");
    // The link finds a format by session number, so the numbers 0 and 2 need three entries, the
    // middle one empty. The last session must have the highest number.
    std::vector<call::SessionFormat> formats(sessions.empty() ? 0 : sessions.back().number + 1);
    for (size_t index = 0; index < sessions.size(); ++index)
      if (!OpenLane(sessions[index], lanes[index], formats[sessions[index].number])) return false;
    isSending = link->StartSending(std::move(formats));
    return isSending || Refuse("another sender of its chatter is running");
  }

  bool OpenLane(const Session& session, Lane& lane, call::SessionFormat& format) const {
    if (session.HasVideo()) {
      const Track& video = session.tracks[0];
      if (!codecs.carriesVideo(video.codec->code)) return Refuse("a call can't carry this video codec");
      format.video = {video.codec->code, video.width, video.height, video.bitRate, video.frameRate};
    }
    if (session.tracks.size() <= AudioTrackOf(session)) return true;
    const Track& audio = session.tracks[AudioTrackOf(session)];
    const call::AudioFormat fed = {audio.codec->code, {audio.channels, audio.bitsPerSample, audio.sampleRate}};
    format.audio = codecs.chooseAudio(fed);
    return lane.audio.emplace(fed, *format.audio).Open() || Refuse("the audio can't be converted");
  }

  void Pass(Traffic& traffic, const call::MediaPacket& packet) {
    // Without a call the outcome is NoCall, which neither counter shows.
    const call::CallLink::Outcome outcome = link->Send(packet);
    if (outcome == call::CallLink::Outcome::Sent) traffic.sentBytes += packet.data.size();
    if (outcome == call::CallLink::Outcome::Dropped) ++traffic.droppedPackets;
  }

  static bool Refuse(const char* reason) {
    CompanionLog("[NETWORK] sender of a call: %s", reason);
    return false;
  }

  const std::shared_ptr<call::CallLink> link;
  std::deque<Session>& sessions;
  const CallCodecs& codecs;
  std::vector<Lane> lanes; // by index of the session
  bool isSending = false;
};

} // namespace

std::unique_ptr<Sender> CreateWebRtcSender(const SenderContext& context) {
  return std::make_unique<CallSender>(context, WebRtcCodecs);
}

std::unique_ptr<Sender> CreateSipSender(const SenderContext& context) {
  return std::make_unique<CallSender>(context, SipCodecs);
}

} // namespace orva::network
