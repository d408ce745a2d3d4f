// What the host feeds to a recorder. It is checked in any state; a recording that has no use for it drops it.
#include "recording/share_recorder.h"

namespace orva {
namespace {

// A null format stands for the recorder's own and passes. A format that is given must be set.
bool IsAudio(PcmBytes pcm, const PcmFormat* format) { return !pcm.empty() && (!format || format->IsSet()); }

} // namespace

// ---- Video

std::shared_ptr<Recording> CAVShareRecorder::CurrentWithVideo() const {
  // Null means either that the recorder is stopped or that its recording takes no video. The
  // callers treat both alike: they drop the input and report Success.
  std::shared_ptr<Recording> recording = Current();
  return recording && recording->TakesVideo() ? recording : nullptr;
}

uint32_t CAVShareRecorder::SetVideoUncompressionBuffer(Eye eye, const FedFrame& fed, bool makeKeyFrame, double time) {
  CheckedFrame source;
  // The check comes before the look at the recording, so a malformed frame is InvalidArgument even
  // while stopped, when a good one is dropped with Success.
  if (!CheckFedFrame(fed, &source)) return status::InvalidArgument;
  const auto recording = CurrentWithVideo();
  return recording ? recording->video.FeedRaw(eye, source, makeKeyFrame, time) : status::Success;
}

uint32_t CAVShareRecorder::SetVideoStereoUncompressionBuffer(const FedFrame& fed, StereoLayout layout) {
  CheckedFrame left, right;
  // Both eyes are checked before either is fed, so a bad right half can't leave a left one waiting
  // without its partner.
  if (!CheckFedEye(fed, layout, Eye::Left, &left) || !CheckFedEye(fed, layout, Eye::Right, &right))
    return status::InvalidArgument;
  const auto recording = CurrentWithVideo();
  if (!recording) return status::Success;
  // Both eyes go in with time 0 and without a request for a key frame. If the right one is refused
  // by the recording, the left one has already been fed.
  if (const uint32_t failure = recording->video.FeedRaw(Eye::Left, left, false, 0)) return failure;
  return recording->video.FeedRaw(Eye::Right, right, false, 0);
}

uint32_t CAVShareRecorder::CommitVideo3DUncompressionBuffer(const StereoCommit& commit) {
  // The commit isn't checked here but handed on as it is. Without a recording that takes video it
  // does nothing and succeeds.
  const auto recording = CurrentWithVideo();
  return recording ? recording->video.CommitPair(commit) : status::Success;
}

uint32_t CAVShareRecorder::SetVideoCompressionBuffer(Bytes packet, bool isKeyFrame, double time) {
  // Only an empty packet is refused. Whether it is a key frame is taken from the host's word, not
  // read from the bytes.
  if (packet.empty()) return status::InvalidArgument;
  const auto recording = CurrentWithVideo();
  return recording ? recording->video.FeedCompressed(packet, isKeyFrame, time) : status::Success;
}

// ---- Audio

uint32_t CAVShareRecorder::SetAudioUncompressionBuffer(const PcmFormat* format, Bytes pcm, double time) {
  if (!IsAudio(pcm, format)) return status::InvalidArgument;
  const auto recording = Current();
  return recording ? recording->audio.FeedPcm(pcm, format, time) : status::Success;
}

uint32_t CAVShareRecorder::SetAudioMixingUncompressionBuffer(uint32_t track, uint32_t input, const PcmFormat* format,
                                                             Bytes pcm) {
  // These are the fixed limits, which hold in any state, so a track equal to MaxTracks is refused
  // even while stopped. Whether the current recording has the track is decided further on.
  if (track >= MaxTracks || input >= AudioMixer::Inputs || !IsAudio(pcm, format)) return status::InvalidArgument;
  const auto recording = Current();
  return recording ? recording->audio.FeedMixingInput(track, input, pcm, format) : status::Success;
}

uint32_t CAVShareRecorder::MixAudioUncompressionBuffer(uint32_t track, bool keepInSync, double time) {
  if (track >= MaxTracks) return status::InvalidArgument;
  const auto recording = Current();
  // This is the second half of mixing: SetAudioMixingUncompressionBuffer collects the inputs of a
  // track, and this call takes out their mix and gives it its time.
  return recording ? recording->audio.Mix(track, keepInSync, time) : status::Success;
}

uint32_t CAVShareRecorder::SetAudioCompressionBuffer(uint32_t track, Bytes packet, double time) {
  if (track >= MaxTracks || packet.empty()) return status::InvalidArgument;
  const auto recording = Current();
  return recording ? recording->audio.FeedCompressed(track, packet, time) : status::Success;
}

// ---- Metadata

void CAVShareRecorder::SetMetadataHeader(const MetadataHeader& header, bool isWide) {
  // A header that is set while the recorder is stopped is lost; it is not kept for the next
  // recording.
  if (const auto recording = Current()) recording->output.WriteHeader(header, isWide);
}

uint32_t CAVShareRecorder::SetMetadataDataBuffer(Bytes data, uint32_t type, double time) {
  if (data.empty()) return status::InvalidArgument;
  const auto recording = Current();
  return recording ? recording->FeedData(data, type, time) : status::Success;
}

} // namespace orva
