// What the host feeds to a recorder. It is checked in any state; a record that has no use for it drops it.
#include "recording/share_recorder.h"

namespace orva {
namespace {

bool IsSound(PcmBytes pcm, const PcmFormat* format) { return !pcm.empty() && (!format || format->IsSet()); }

} // namespace

// ---- Pictures

std::shared_ptr<Recording> CAVShareRecorder::CurrentWithPictures() const {
  std::shared_ptr<Recording> recording = Current();
  return recording && recording->TakesPictures() ? recording : nullptr;
}

uint32_t CAVShareRecorder::SetVideoUncompressionBuffer(Eye eye, const FedPicture& fed, bool makeKeyFrame, double time) {
  SourcePicture source;
  if (!CheckFedPicture(fed, &source)) return status::InvalidArgument;
  const auto recording = CurrentWithPictures();
  return recording ? recording->video.FeedRaw(eye, source, makeKeyFrame, time) : status::Success;
}

uint32_t CAVShareRecorder::SetVideoStereoUncompressionBuffer(const FedPicture& fed, StereoLayout layout) {
  SourcePicture left, right;
  if (!CheckFedEye(fed, layout, Eye::Left, &left) || !CheckFedEye(fed, layout, Eye::Right, &right))
    return status::InvalidArgument;
  const auto recording = CurrentWithPictures();
  if (!recording) return status::Success;
  if (const uint32_t failure = recording->video.FeedRaw(Eye::Left, left, false, 0)) return failure;
  return recording->video.FeedRaw(Eye::Right, right, false, 0);
}

uint32_t CAVShareRecorder::CommitVideo3DUncompressionBuffer(const StereoCommit& commit) {
  const auto recording = CurrentWithPictures();
  return recording ? recording->video.CommitPair(commit) : status::Success;
}

uint32_t CAVShareRecorder::SetVideoCompressionBuffer(Bytes sample, bool isKeyFrame, double time) {
  if (sample.empty()) return status::InvalidArgument;
  const auto recording = CurrentWithPictures();
  return recording ? recording->video.FeedCompressed(sample, isKeyFrame, time) : status::Success;
}

// ---- Sound

uint32_t CAVShareRecorder::SetAudioUncompressionBuffer(const PcmFormat* format, Bytes pcm, double time) {
  if (!IsSound(pcm, format)) return status::InvalidArgument;
  const auto recording = Current();
  return recording ? recording->sound.FeedPcm(pcm, format, time) : status::Success;
}

uint32_t CAVShareRecorder::SetAudioMixingUncompressionBuffer(uint32_t track, uint32_t input, const PcmFormat* format,
                                                             Bytes pcm) {
  if (track >= MaxTracks || input >= SoundMixer::Inputs || !IsSound(pcm, format)) return status::InvalidArgument;
  const auto recording = Current();
  return recording ? recording->sound.FeedMixingInput(track, input, pcm, format) : status::Success;
}

uint32_t CAVShareRecorder::MixAudioUncompressionBuffer(uint32_t track, bool keepInStep, double time) {
  if (track >= MaxTracks) return status::InvalidArgument;
  const auto recording = Current();
  return recording ? recording->sound.Mix(track, keepInStep, time) : status::Success;
}

uint32_t CAVShareRecorder::SetAudioCompressionBuffer(uint32_t track, Bytes sample, double time) {
  if (track >= MaxTracks || sample.empty()) return status::InvalidArgument;
  const auto recording = Current();
  return recording ? recording->sound.FeedCompressed(track, sample, time) : status::Success;
}

// ---- Metadata

void CAVShareRecorder::SetMetadataHeader(const MetadataHeader& header, bool isWide) {
  if (const auto recording = Current()) recording->output.WriteHeader(header, isWide);
}

uint32_t CAVShareRecorder::SetMetadataDataBuffer(Bytes data, uint32_t type, double time) {
  if (data.empty()) return status::InvalidArgument;
  const auto recording = Current();
  return recording ? recording->FeedData(data, type, time) : status::Success;
}

} // namespace orva
