/*
 * Checks what a host feeds, passes it to the current feed, and keeps the properties from which the
 * next feed is built. An input call checks its arguments, copies the shared pointer to the feed
 * under the lock, and uses the feed after the lock is released, so a stop can replace the pointer
 * meanwhile without freeing the feed. PCM first passes through WholeSamples, where each source has
 * a stream number of its own. A subclass collects the stored properties with Settings when it
 * starts.
 */
#include "core/feed/feed_owner.h"

#include "core/frame_checks.h"
#include "core/runtime/log.h"
#include "engine/bitstream.h"

namespace orva {
namespace {

// The numbers of a host's streams of PCM
constexpr uint32_t PlainStream = 0, FirstPacketStream = 1, FirstMixingStream = FirstPacketStream + MaxTracks;

} // namespace

// ---- The feed

FeedSettings FeedOwner::Settings() const {
  // The mutex isn't recursive, so a subclass must not hold the lock when it calls this.
  const std::lock_guard guard(lock);
  return {.flags = FeedFlags::FromHost(flags),
          .video = {encoderSettings.GetVideoSettings(), frameFormat, window, flags},
          .audio = audio,
          .soundRenderer = soundRenderer,
          .hdr = std::nullopt,
          .logNumber = logNumber};
}

FeedParts FeedOwner::Parts(PacketSink& sink, Stamper& stamper) {
  return {sink, stamper, Observer(), *this, snapshots, noiseRemoval, logNumber};
}

void FeedOwner::SetFeed(std::shared_ptr<Feed> next) {
  // Drops the owner's reference to the previous feed. Were it the last one, that feed would be
  // destroyed here, under the lock.
  feed = std::move(next);
  if (!feed) return;
  hasLoggedDrop = false;
  // Settings() carries no volume, so a new feed gets the stored one here.
  ApplyVolume(volume);
}

std::shared_ptr<Feed> FeedOwner::CurrentFeed() const {
  const std::lock_guard guard(lock);
  return feed;
}

// ---- Input

// Hosts may feed over stops and starts, so this is no failure. But one that has forgotten the start must learn it.
template <class Use>
Status FeedOwner::WithFeed(Use use) {
  if (const auto current = CurrentFeed()) return use(*current);
  // The exchange lets just one of several racing threads write the line. SetFeed resets the flag
  // for each new feed.
  if (!hasLoggedDrop.exchange(true))
    WriteLog(
        "CH%02d: from here on input is dropped, because the recorder or session is not started, or had no "
        "properties at its start",
        logNumber);
  return status::Success;
}

template <class Use>
Status FeedOwner::WithVideo(Use use) {
  return WithFeed([&](Feed& current) { return current.settings.HasVideo() ? use(current.video) : status::Success; });
}

Status FeedOwner::SetVideoUncompressionBuffer(Eye eye, const FedFrame& fed, const FrameOptions& options) {
  CheckedFrame source;
  if (!CheckFedFrame(fed, &source)) return status::InvalidArgument;
  return WithVideo([&](VideoInput& video) { return video.FeedRaw(eye, source, options); });
}

Status FeedOwner::SetVideoStereoUncompressionBuffer(const FedFrame& fed, StereoLayout layout) {
  CheckedFrame left, right;
  // Both eyes are checked before either is fed, so a bad right one is found before the left one is
  // in.
  if (!CheckFedEye(fed, layout, Eye::Left, &left) || !CheckFedEye(fed, layout, Eye::Right, &right))
    return status::InvalidArgument;
  return WithVideo([&](VideoInput& video) {
    const Status failure = video.FeedRaw(Eye::Left, left, {});
    return failure ? failure : video.FeedRaw(Eye::Right, right, {});
  });
}

Status FeedOwner::CommitVideo3DUncompressionBuffer(const StereoCommit& commit) {
  return WithVideo([&](VideoInput& video) { return video.CommitPair(commit); });
}

Status FeedOwner::SetVideoCompressionBuffer(Bytes packet, bool isKeyFrame, const PacketInfo& info) {
  if (!HasBytes(packet)) return status::InvalidArgument;
  return WithVideo([&](VideoInput& video) { return video.FeedCompressed(packet, isKeyFrame, info); });
}

AudioProperties FeedOwner::AudioInForce() const {
  const std::lock_guard guard(lock);
  // A running feed keeps the audio properties it was started with, while `audio` may already hold
  // those for the next start. CurrentFeed would lock again, hence the direct access.
  return feed ? feed->settings.audio : audio;
}

template <class Use>
Status FeedOwner::WithPcm(uint32_t stream, PcmBytes pcm, const PcmFormat* format, Use use) {
  // Declared here so that what Join puts into it lives until `use` is done.
  std::vector<uint8_t> memory;
  const size_t bytesOfSample = (format ? *format : AudioInForce().format).FrameBytes();
  // Comes before the search for a feed, so it also happens while stopped. If nothing whole
  // results, the call succeeds without feeding.
  const PcmBytes whole = wholeSamples.Join(stream, pcm, bytesOfSample, memory);
  return whole.empty() ? status::Success : WithFeed([&](Feed& current) { return use(current, whole); });
}

Status FeedOwner::SetAudioUncompressionBuffer(const PcmFormat* format, Bytes pcm, double time, OnBacklog onBacklog) {
  if (!CheckFedPcm(pcm, format)) return status::InvalidArgument;
  return WithPcm(PlainStream, pcm, format,
                 [&](Feed& current, PcmBytes whole) { return current.audio.FeedPcm(whole, format, time, onBacklog); });
}

Status FeedOwner::SetAudioMixingUncompressionBuffer(uint32_t track, uint32_t input, const PcmFormat* format,
                                                    Bytes pcm) {
  if (!IsBelow("track", track, MaxTracks) || !IsBelow("the mixer input", input, AudioMixer::Inputs) ||
      !CheckFedPcm(pcm, format))
    return status::InvalidArgument;
  // Gives each pair of track and input its own stream: track 1, input 2 gets FirstMixingStream +
  // Inputs + 2. The numbers can't collide, because the check above keeps `input` below Inputs.
  return WithPcm(
      FirstMixingStream + track * AudioMixer::Inputs + input, pcm, format,
      [&](Feed& current, PcmBytes whole) { return current.audio.FeedMixingInput(track, input, whole, format); });
}

Status FeedOwner::MixAudioUncompressionBuffer(uint32_t track, bool keepInSync, double time) {
  if (!IsBelow("track", track, MaxTracks)) return status::InvalidArgument;
  return WithFeed([&](Feed& current) { return current.audio.Mix(track, keepInSync, time); });
}

Status FeedOwner::SetAudioCompressionBuffer(uint32_t track, Bytes packet, const PacketInfo& info) {
  if (!IsBelow("track", track, MaxTracks) || !HasBytes(packet)) return status::InvalidArgument;
  const auto feedPacket = [&](Feed& current, Bytes whole) { return current.audio.FeedCompressed(track, whole, info); };
  const bool isAac = StripAdtsHeader(packet).size() < packet.size(); // fed by mistake, which the log says
  // PCM packets may be cut inside a sample, so they are joined like plain PCM; the null format
  // means the sample size in force. A packet with an ADTS header goes on untouched, since sample
  // boundaries mean nothing in it.
  if (AudioInForce().encoderFormat == audio::Pcm && !isAac)
    return WithPcm(FirstPacketStream + track, packet, nullptr, feedPacket);
  return WithFeed([&](Feed& current) { return feedPacket(current, packet); });
}

// ---- Snapshots

Status FeedOwner::Snapshot(SnapshotKind kind, SnapshotJob job) {
  job.run = snapshots.Run();
  job.kind = kind;
  // Called without the lock, unlike AdaptAudio and ApplyVolume, so an override that reads guarded
  // state must take it.
  job.examination = Examination();
  if (Observer().Calls().IsCallingOnThisThread()) job.waitMilliseconds = 0; // this may be the thread that serves it
  return CurrentFeed() ? snapshots.Order(job)
                       : Fail(status::NotUsable, "a snapshot needs a recorder or session that is started");
}

// ---- Properties

Status FeedOwner::SetVideoProperty(const VideoProperties& properties) {
  const std::lock_guard guard(lock);
  if (feed) return Fail(status::Failed, "the video property can't be set between a start and its stop");
  // Comes first, so that after a failure the format, window and flags are still the old ones.
  if (const Status failure = encoderSettings.SetVideoProperty(properties.encoder)) return failure;
  frameFormat = properties.format;
  window = properties.window;
  flags = properties.flags;
  return status::Success;
}

Status FeedOwner::SetVideoDynamicProperty(uint32_t mode, uint32_t quality, uint32_t bitRate, uint32_t gop) {
  const auto current = CurrentFeed();
  if (!current) return Fail(status::Failed, "the dynamic property can only be set after the start");
  if (const Status failure = encoderSettings.SetVideoDynamicPropertyEx(mode, quality, bitRate, gop)) return failure;
  // The track gets the settings read back from the store, which the next start uses as well.
  return current->videoTrack.ChangeRate(encoderSettings.GetVideoSettings());
}

Status FeedOwner::SetAudioMxProperty(AudioProperties properties) {
  if (!IsInRange("the number of tracks", properties.tracks, 0, MaxTracks)) return status::InvalidArgument;
  // With 0 tracks, the encoder format and bit rate passed in are ignored and the stored ones stay;
  // the PCM format and the number of tracks are replaced even so.
  const bool setsEncoders = properties.tracks > 0;
  const std::lock_guard guard(lock);
  // Goes back to the host's own choice, not the adapted one: if X was set and adapted to Y, Keep
  // starts again from X.
  if (!setsEncoders || properties.encoderFormat == Keep) properties.encoderFormat = audio.hostFormat;
  if (!setsEncoders || properties.bitRate == Keep) properties.bitRate = audio.bitRate;
  // Must be saved before AdaptAudio, which may replace encoderFormat.
  properties.hostFormat = properties.encoderFormat;
  AdaptAudio(&properties);
  // Judges the format after adaptation, and before `audio` is touched, so a refusal leaves the old
  // properties.
  if (!IsInRange("the audio format", properties.encoderFormat, 0, audio::G726)) return status::InvalidArgument;
  audio = properties;
  return status::Success;
}

void FeedOwner::SetAudioVolume(int32_t newVolume) {
  const std::lock_guard guard(lock);
  volume = Volume(newVolume);
  if (feed) ApplyVolume(volume);
}

int32_t FeedOwner::GetAudioVolume() const {
  const std::lock_guard guard(lock);
  return volume.Value();
}

void FeedOwner::SetSoundRenderer(const SoundRenderer& renderer) {
  const std::lock_guard guard(lock);
  soundRenderer = renderer;
}

uint32_t FeedOwner::GetSoundRenderer() const {
  const std::lock_guard guard(lock);
  return soundRenderer.number;
}

// Needs a feed: SetFeed and SetAudioVolume make sure of one, under the lock, before they call
// this.
void FeedOwner::ApplyVolume(Volume newVolume) { feed->preview.settings.SetVolume(newVolume); }

} // namespace orva
