#include "recording/recording.h"

#include "core/log.h"

namespace orva {

Recording::Recording(const RecordSettings& settings, const RecorderParts& parts, bool isGroupMember)
    : settings(settings),
      timeLine(settings, isGroupMember),
      output(parts.callbacks),
      videoTrack(output, [this] { sound.Wake(); }),
      videoPreview(parts, preview, settings.video.format.colourSpace),
      sound(settings, parts, timeLine, output, preview, videoTrack),
      video(settings, parts, timeLine, videoTrack, videoPreview) {}

// The file comes last, so that a start that fails leaves none behind.
uint32_t Recording::Open(std::shared_ptr<CAVFileWriter> writer, const RecordTarget& target) {
  if (const uint32_t failure = OpenPreview()) return failure;
  if (settings.flags.HasAny(ORVA_RECORD_ENCODE)) {
    const PictureFormat& format = settings.video.format;
    if (TakesPictures() && !IsPictureFormat(format.colourSpace, format.width, format.height))
      return status::InvalidArgument;
    if ((TakesPictures() && !videoTrack.OpenEncoder(settings)) || !sound.OpenEncoders()) return status::NoEncoder;
  }
  if (settings.flags.Records() && !output.Open(std::move(writer), settings, target)) return status::NoWriter;
  if (!target.isGroupMember) timeLine.Arm();
  return status::Success;
}

uint32_t Recording::OpenPreview() {
  const VideoProperties& pictures = settings.video;
  const bool hasSound = settings.Tracks() > 0;
  if (settings.flags.HasAny(ORVA_RECORD_DECODE)) {
    if (TakesPictures())
      preview.OpenVideoDecoder(pictures.encoder.format, pictures.encoder.type, pictures.format,
                               settings.hdr.has_value());
    if (hasSound) preview.OpenAudioDecoder(settings.audio.encoderFormat, settings.audio.format);
  }
  if (!settings.flags.HasAny(ORVA_RECORD_DISPLAY) || !pictures.window.handle) return status::Success;

  PictureFormat shown = pictures.format;
  shown.colourSpace = WorkColourSpace(shown.colourSpace);
  if (TakesPictures() && !preview.OpenDisplay(pictures.window, shown)) {
    WriteLog("CAVShareRecorder::StartRecord( Video: %08X ) FAIL!!", NoComponent);
    return status::End;
  }
  if (hasSound && !preview.OpenSoundOutput(pictures.window.handle, settings.audio.format, settings.soundRenderer)) {
    WriteLog("CAVShareRecorder::StartRecord( Audio: %08X ) FAIL!!", NoComponent);
    return status::End;
  }
  return status::Success;
}

bool Recording::StartThreads() {
  const std::lock_guard guard(lifeLock);
  try {
    return isFinishing || ((!TakesPictures() || video.Start()) && sound.Start());
  } catch (const std::system_error&) {
    return false;
  }
}

std::shared_ptr<FileClose> Recording::Finish() {
  {
    const std::lock_guard guard(lifeLock);
    isFinishing = true;
  }
  video.Stop();
  videoTrack.Close();
  sound.Stop();
  preview.Close();
  return settings.flags.Records() ? output.Close() : nullptr;
}

uint32_t Recording::FeedData(std::span<const uint8_t> data, uint32_t type, double time) {
  const std::optional<Stamp> stamp = settings.flags.IsFailSafe() ? std::nullopt : timeLine.StampData(time);
  return !stamp || !stamp->IsForOutput() || output.WriteData(data, stamp->time, type) ? status::Success
                                                                                      : status::Failed;
}

} // namespace orva
