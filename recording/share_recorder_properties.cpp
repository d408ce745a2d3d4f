/*
 * Keeps the properties of a recorder and passes on the few that a running recording can take. The
 * setters store their values under the lock, and a start collects them through SettingsFor, as the
 * getters for video and audio do. Only the dynamic video rate and the volume reach the current
 * recording at once. HDR may also switch the display of the window, and displayBeforeHdr then
 * holds what is needed to switch it back.
 */
#include "core/record/record_member.h"
#include "core/view/volume.h"
#include "recording/share_recorder.h"

#include <algorithm>
#include <utility>

namespace orva {

uint32_t CAVShareRecorder::SetVideoProperty(const VideoProperties& properties) {
  const std::lock_guard guard(lock);
  if (current) return status::Failed;
  // The encoder's settings are the only ones that can be refused, so they go first; on failure,
  // format and window keep their old values.
  if (const uint32_t failure = encoderSettings.SetVideoProperty(properties.encoder, nullptr, nullptr)) return failure;
  frameFormat = properties.format;
  window = properties.window;
  return status::Success;
}

VideoProperties CAVShareRecorder::GetVideoProperty() const { return SettingsFor(0).video; }

uint32_t CAVShareRecorder::SetVideoDynamicProperty(uint32_t mode, uint32_t quality, uint32_t bitRate, uint32_t gop) {
  const auto recording = Current();
  if (!recording) return status::Failed;
  // The new rate is stored before it is applied, so it stays set for later recordings even if the
  // running one refuses it.
  if (const uint32_t failure = encoderSettings.SetVideoDynamicPropertyEx(mode, quality, bitRate, gop)) return failure;
  return recording->videoTrack.ChangeRate(encoderSettings.GetVideoSettings());
}

uint32_t CAVShareRecorder::SetVideoHDR(uint32_t value, bool switchesDisplay, void* device) {
  uint32_t metadata[std::tuple_size_v<ColorMetadata>] = {};
  if (!readDeviceColorMetadata || !readDeviceColorMetadata(device, metadata)) return status::InvalidArgument;
  const std::lock_guard guard(lock);
  if (!switchesDisplay) RestoreDisplayHdr();
  // The state is stored only once. A second call that switches the display would otherwise store
  // the HDR state itself, and the display could not return to what it was before the first.
  if (switchesDisplay && !displayBeforeHdr)
    ORVA_ENABLE_DISPLAY_HDR_OF_WINDOW_AND_STORE_STATUS(window.handle, &displayBeforeHdr);
  hdrValue = value;
  hdrMetadata = std::to_array(metadata);
  return status::Success;
}

CAVShareRecorder::Hdr CAVShareRecorder::GetVideoHDR() const {
  const std::lock_guard guard(lock);
  Hdr hdr = {hdrValue};
  ORVA_GET_DISPLAY_HDR_OF_WINDOW(window.handle, &hdr.isDisplaySupported, &hdr.isDisplayOn);
  return hdr;
}

// Under the lock.
void CAVShareRecorder::ForgetHdr() {
  RestoreDisplayHdr();
  hdrValue = 0;
  hdrMetadata = {};
}

// Under the lock.
void CAVShareRecorder::RestoreDisplayHdr() {
  // The stored state is cleared as it is handed over, so each switch is undone once and a further
  // call does nothing.
  if (displayBeforeHdr) ORVA_RESTORE_DISPLAY_HDR_STATUS(std::exchange(displayBeforeHdr, nullptr));
}

uint32_t CAVShareRecorder::SetAudioMxProperty(AudioProperties properties) {
  constexpr uint32_t AacBits = 16;
  if (properties.tracks > MaxTracks) return status::InvalidArgument;
  // With 0 tracks only the format is set: the encoder's format and bit rate keep their present
  // values, whatever the caller passed.
  const bool setsEncoders = properties.tracks > 0;
  if (setsEncoders && properties.encoderFormat != Keep && properties.encoderFormat > audio::G726)
    return status::InvalidArgument;
  const std::lock_guard guard(lock);
  if (!setsEncoders || properties.encoderFormat == Keep) properties.encoderFormat = audio.encoderFormat;
  if (!setsEncoders || properties.bitRate == Keep) properties.bitRate = audio.bitRate;
  // This follows the replacement of Keep, so it also applies to AAC from an earlier call: Keep
  // with 24 bits is then stored as 16.
  if (properties.encoderFormat == audio::Aac || properties.encoderFormat == audio::AacAdts)
    properties.format.bitsPerSample = AacBits;
  audio = properties;
  return status::Success;
}

AudioProperties CAVShareRecorder::GetAudioMxProperty() const { return SettingsFor(0).audio; }

void CAVShareRecorder::SetAudioVolume(int32_t newVolume) {
  const std::lock_guard guard(lock);
  volume = Volume(newVolume);
  ApplyVolume();
}

int32_t CAVShareRecorder::GetAudioVolume() const {
  const std::lock_guard guard(lock);
  return volume.Value();
}

// Under the lock.
void CAVShareRecorder::ApplyVolume() {
  // Without a current recording the volume is only stored.
  if (current) current->preview.settings.SetVolume(volume);
}

} // namespace orva
