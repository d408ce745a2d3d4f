/*
 * Runs one session's side of a broadcast. StartBroadcast turns the stored properties into
 * settings, opens a feed and describes its streams to the engine's sender, yet no input reaches
 * that run until the server passes it to SetRun. From then on the delay calls, the quality reader
 * and the back channel work on a shared_ptr copy of the run or its feed, so a run that is replaced
 * meanwhile stays valid until they finish. One lock guards the name and the run. The delay
 * controls belong to the session, so they outlast a run.
 */
#include "broadcast/server/session.h"

#include "core/api/export.h"
#include "engine/api/frame_rate.h"
#include "include/orva/broadcast_server.h"
#include "include/orva/media.h"
#include "include/orva/ndi.h"

#include <algorithm>
#include <cstring>

namespace orva::broadcast {
namespace {

constexpr char StartName[] = "CAVShareBroadcaster::StartBroadcast";

// core/feed reads the flags of a session like those of a recorder.
constexpr std::pair<uint32_t, uint32_t> sameFlags[] = {
    {ORVA_BROADCAST_FLAG_NETWORK, ORVA_RECORD_FILE},
    {ORVA_BROADCAST_FLAG_ENCODE, ORVA_RECORD_ENCODE},
    {ORVA_BROADCAST_FLAG_DISPLAY, ORVA_RECORD_DISPLAY},
    {ORVA_BROADCAST_FLAG_DECODE, ORVA_RECORD_DECODE},
    {ORVA_BROADCAST_FLAG_VIDEO_ONLY, ORVA_RECORD_VIDEO_ONLY},
    {ORVA_BROADCAST_FLAG_AUDIO_ONLY, ORVA_RECORD_AUDIO_ONLY},
    {ORVA_BROADCAST_FLAG_VIDEO_USE_IDEAL_TIMESTAMP, ORVA_RECORD_VIDEO_IDEAL_TIME},
    {ORVA_BROADCAST_FLAG_AUDIO_USE_IDEAL_TIMESTAMP, ORVA_RECORD_AUDIO_IDEAL_TIME},
    {ORVA_BROADCAST_FLAG_VIDEO_TIMER, ORVA_RECORD_VIDEO_TIMER},
    {ORVA_BROADCAST_FLAG_AUDIO_TIMER, ORVA_RECORD_AUDIO_TIMER},
    {ORVA_BROADCAST_FLAG_ON_FEEDING_THREAD, ORVA_RECORD_ON_FEEDING_THREAD}};
// The bits are handed on without a conversion, so a pair that drifts apart has to stop the build.
static_assert(std::ranges::all_of(sameFlags, [](const auto& pair) { return pair.first == pair.second; }));

// Returns false where the host will feed packets of a codec that the protocol can't carry.
bool CanSendFedAudio(const FeedSettings& settings, const Protocol& protocol) {
  // An encoder makes a format that AdaptAudio has already fitted to the protocol, and without
  // tracks there is nothing to carry. That leaves only what the host feeds ready-made.
  return settings.flags.Encodes() || !settings.Tracks() || protocol.CarriesPacketsOf(settings.audio.hostFormat);
}

} // namespace

// The session keeps a reference to the server's settings, so these must outlive it. FeedOwner is
// constructed before the member callbacks, so its constructor may take the address of callbacks
// but not call through it.
CAVShareBroadcaster::CAVShareBroadcaster(void* serverHandle, const ServerSettings& server, uint32_t index)
    : FeedOwner(callbacks, index, Volume(0)), callbacks(serverHandle, index), server(server), index(index) {}

// ---- Start and stop

FeedSettings CAVShareBroadcaster::SettingsForStart() const {
  constexpr uint32_t OneDatagram = 1100; // SIP phones in packetization mode 0 can't put fragments together.
  FeedSettings settings = Settings();
  settings.takesAnyRawLayout = server.type == ServerType::Ndi;
  settings.isLive = true;
  settings.video.format.frameRate = ExactFrameRate(settings.video.format.frameRate);
  if (!settings.audio.tracks) settings.audio.format = {};
  // If the attached device input needs an encoder, this start uses Software in place of Device.
  // Only the copy changes, so the stored property still holds the host's choice.
  if (settings.video.encoder.type == uint32_t(EncoderType::Device) && deviceInput.NeedsEncoder())
    settings.video.encoder.type = uint32_t(EncoderType::Software);
  // B-frames are sent out of display order and make the receiver wait, which a live call can't
  // afford.
  if (server.call) settings.video.encoder.bFrames = settings.video.encoder.interleave = 0;
  if (server.type == ServerType::Sip) settings.mostSliceBytes = OneDatagram;
  return settings;
}

FeedSettings CAVShareBroadcaster::SettingsInForce() const {
  const std::shared_ptr<Feed> current = CurrentFeed();
  return current ? current->settings : SettingsForStart();
}

// `*opened` is written last, so a failure at any step leaves it alone, and the half-opened run is
// destroyed on return.
Status CAVShareBroadcaster::StartBroadcast(EngineHandle sender, std::shared_ptr<SessionRun>* opened) {
  // This has to come before SettingsForStart, which reads the stored property.
  if (server.type == ServerType::Ndi) ForceRawVideo();
  FeedSettings settings = SettingsForStart();
  // The host doesn't use this session.
  if (!settings.flags.bits && !Quietly([&] { return settings.IsComplete(); })) return status::Success;
  if (!settings.IsComplete()) return Fail(status::InvalidArgument, "session %u can't be started", index);
  if (!settings.flags.HasAny(ORVA_BROADCAST_FLAG_NETWORK)) {
    sender = NoComponent;
    settings.flags.bits |= ORVA_RECORD_FILE; // The callbacks get the packets all the same.
    WriteLog("Session %d is not sent, because its video property had no flag ORVA_BROADCAST_FLAG_NETWORK", index);
  }
  // The run gets the session's own delay controls by reference, so a later change to them can
  // reach a running sink. Parts is called while the run is constructed and is given its clock and
  // sink, which is why SessionRun declares both before the feed.
  const auto next = std::make_shared<SessionRun>(settings, sender, index, videoDelay, audioDelay,
                                                 std::bind_front(&CAVShareBroadcaster::Parts, this));
  if (const Status failure = next->feed.Open(StartName)) return failure;
  if (const Status failure = OpenBackChannel(*next)) return failure;
  // Only this copy may get the impossible format, because the feed works on with its own settings.
  FeedSettings sent = settings;
  if (sender != NoComponent && !CanSendFedAudio(settings, ProtocolOf(server.type))) {
    constexpr uint32_t NoFormat = UINT32_MAX; // makes the sender refuse the run
    WriteLog("Session %d: the protocol can't carry packets of audio format %d", index, settings.audio.hostFormat);
    sent.audio.encoderFormat = NoFormat;
  }
  next->sink.DescribeStreams(sent, {.isLowLatency = server.isLowLatency});
  // The lock covers the engine call too, since SetSessionProperty may rewrite the text from
  // another thread.
  if (const std::lock_guard guard(lock); name[0]) LUMSDK_NETWORK_SET_SESSION_NAME(sender, index, name);
  *opened = next;
  return status::Success;
}

// The getters report the raw format from now on.
void CAVShareBroadcaster::ForceRawVideo() {
  VideoProperties properties = GetVideoProperty();
  if (!(properties.flags & ORVA_BROADCAST_FLAG_ENCODE)) return;
  properties.encoder.format = video::Raw;
  (void)SetVideoProperty(properties); // These values have been accepted before.
}

// Success can also mean that no back channel was wanted: the protocol has none, the session
// doesn't display, or it has no window. Otherwise a failure to open it ends the start. The sound
// is mono with 16 bits at 8000 Hz, so a second takes 1 * 2 * 8000 = 16000 bytes.
Status CAVShareBroadcaster::OpenBackChannel(SessionRun& opened) const {
  constexpr PcmFormat Telephone = {1, 16, 8000};
  const FeedSettings& settings = opened.feed.settings;
  const WindowHandle window = settings.video.window.handle;
  const bool hasBackChannel = server.type == ServerType::Rtsp || server.type == ServerType::RtspRawUdp;
  if (!hasBackChannel || !settings.flags.Displays() || !window) return status::Success;
  if (opened.backChannel.OpenAudioOutput(window, Telephone, settings.soundRenderer)) return status::Success;
  WriteLog("%s( Audio.BC: %08X ) FAIL!!", StartName, NoComponent);
  return Fail(status::End, "sound renderer %u can't be opened for the back channel", settings.soundRenderer.number);
}

void CAVShareBroadcaster::SetRun(std::shared_ptr<SessionRun> next) {
  {
    const std::lock_guard guard(lock);
    run = std::move(next);
    // The feed pointer shares ownership of the whole run, so whoever holds just the feed also
    // keeps the sink and clock that it uses. The run and its feed change under one lock to stay in
    // step.
    SetFeed(run ? std::shared_ptr<Feed>(run, &run->feed) : nullptr);
  }
  snapshots.Clear();
}

std::shared_ptr<SessionRun> CAVShareBroadcaster::CurrentRun() const {
  const std::lock_guard guard(lock);
  return run;
}

void CAVShareBroadcaster::AnnounceEndOfStream() {
  callbacks.AnnounceEndOfPackets();
  callbacks.AnnounceEndOfPreview();
}

// ---- Properties

void CAVShareBroadcaster::AdaptAudio(AudioProperties* properties) const {
  properties->encoderFormat = ProtocolOf(server.type).AudioFormatFor(properties->encoderFormat);
}

Status CAVShareBroadcaster::SetVideoDynamicProperty(uint32_t mode, uint32_t quality, uint32_t bitRate, uint32_t gop) {
  // Keep asks for no change, so it must pass unclamped. Other lengths above the limit are lowered
  // to it, not refused.
  if (server.type == ServerType::NdiHx && gop != Keep) gop = std::min(gop, ORVA_NDI_HX_LONGEST_DYNAMIC_GOP);
  return FeedOwner::SetVideoDynamicProperty(mode, quality, bitRate, gop);
}

void CAVShareBroadcaster::ApplyVolume(Volume newVolume) {
  FeedOwner::ApplyVolume(newVolume);
  run->backChannel.settings.SetVolume(newVolume);
}

Status CAVShareBroadcaster::SetSessionProperty(const SessionProperty& property) {
  // This may be the name that the getter has handed out.
  const std::string_view newName = property.name ? property.name : "";
  if (!IsInRange("the length of the name", newName.size(), 0, LongestName)) return status::InvalidArgument;
  const std::lock_guard guard(lock);
  // The regions may overlap, which memcpy doesn't allow. The extra byte is the terminator, so the
  // longest name takes 2047 + 1 = 2048 bytes, exactly the array. A null name copies the terminator
  // alone and thereby clears the old name.
  std::memmove(name, newName.data(), newName.size() + 1);
  videoDelay.milliseconds = property.videoDelayMs;
  audioDelay.milliseconds = property.audioDelayMs;
  return status::Success;
}

CAVShareBroadcaster::SessionProperty CAVShareBroadcaster::GetSessionProperty() const {
  const std::lock_guard guard(lock);
  return {name[0] ? name : nullptr, videoDelay.milliseconds, audioDelay.milliseconds};
}

// ---- While it runs

Status CAVShareBroadcaster::ClearVideoDelay(bool holds, Bytes packet, bool isKeyFrame, double time) {
  using Gate = DelayControl::Gate;
  if (!HasBytes(packet)) return status::InvalidArgument;
  Gate held = Gate::Held;
  // A release only moves the gate from Held to AwaitsKeyFrame. If the exchange fails, it puts the
  // real state into `held`: Open means that nothing is left to release, and AwaitsKeyFrame means
  // that an earlier call began the release, so this packet is still fed and the host is told
  // RELEASING again.
  if (holds)
    videoDelay.gate = Gate::Held;
  else if (!videoDelay.gate.compare_exchange_strong(held, Gate::AwaitsKeyFrame) && held == Gate::Open)
    return status::Success;
  const auto current = CurrentFeed();
  if (!current || !current->settings.HasVideo()) return status::Success;
  const Status result = current->video.FeedCompressed(packet, isKeyFrame, {.hostTime = time, .bypassesDelay = true});
  return holds ? result : Status(ORVA_BROADCAST_STATUS_RELEASING);
}

Status CAVShareBroadcaster::ClearAudioDelay(uint32_t track, bool holds, Bytes packet, double time) {
  if (!HasBytes(packet) || !IsBelow("track", track, MaxTracks)) return status::InvalidArgument;
  const auto current = CurrentFeed();
  const uint32_t tracks = current ? current->settings.Tracks() : 0;
  // The number of tracks is known only during a run. With two tracks, track 2 is refused here, but
  // without a run it passes if it is below MaxTracks.
  if (tracks && !IsBelow("track", track, tracks)) return status::InvalidArgument;
  // One gate serves all tracks. Sound waits for no key frame, so a release opens the gate at once
  // and the packet isn't fed.
  audioDelay.gate = holds ? DelayControl::Gate::Held : DelayControl::Gate::Open;
  if (!tracks) return status::Success;
  return holds ? current->audio.FeedCompressed(track, packet, {.hostTime = time, .bypassesDelay = true})
               : status::Success;
}

NetworkSink::Quality CAVShareBroadcaster::ReadQuality(Medium medium) const {
  const auto current = CurrentRun();
  return current ? current->sink.ReadQuality(medium) : NetworkSink::Quality{};
}

void CAVShareBroadcaster::PlayBackChannel(PcmBytes pcm) {
  if (const auto current = CurrentRun()) current->backChannel.Play(pcm);
}

} // namespace orva::broadcast
