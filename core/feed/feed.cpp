#include "core/feed/feed.h"

#include "core/runtime/log.h"

namespace orva {

Recording::Recording(const RecordSettings& settings, const RecorderParts& parts, bool isGroupMember)
    : settings(settings),
      timeline(settings, isGroupMember),
      output(parts.callbacks),
      videoTrack(output, [this] { audio.Wake(); }),
      videoPreview(parts, preview, settings.video.format.colorSpace),
      audio(settings, parts, timeline, output, preview, videoTrack),
      video(settings, parts, timeline, videoTrack, videoPreview) {}

// The file comes last, so that a start that fails leaves none behind.
uint32_t Recording::Open(std::shared_ptr<CAVFileWriter> writer, const RecordTarget& target) {
  if (const uint32_t failure = OpenPreview()) return failure;
  if (settings.flags.HasAny(ORVA_RECORD_ENCODE)) {
    const FrameFormat& format = settings.video.format;
    if (TakesVideo() && !IsPackedFormat(format.colorSpace, format.width, format.height)) return status::InvalidArgument;
    if ((TakesVideo() && !videoTrack.OpenEncoder(settings)) || !audio.OpenEncoders()) return status::NoEncoder;
  }
  if (settings.flags.Records() && !output.Open(std::move(writer), settings, target)) return status::NoWriter;
  if (!target.isGroupMember) timeline.Arm();
  return status::Success;
}

uint32_t Recording::OpenPreview() {
  const VideoProperties& properties = settings.video;
  const bool hasAudio = settings.Tracks() > 0;
  if (settings.flags.HasAny(ORVA_RECORD_DECODE)) {
    if (TakesVideo())
      preview.OpenVideoDecoder(properties.encoder.format, properties.encoder.type, properties.format,
                               settings.hdr.has_value());
    if (hasAudio) preview.OpenAudioDecoder(settings.audio.encoderFormat, settings.audio.format);
  }
  if (!settings.flags.HasAny(ORVA_RECORD_DISPLAY) || !properties.window.handle) return status::Success;

  FrameFormat shown = properties.format;
  shown.colorSpace = WorkColorSpace(shown.colorSpace);
  if (TakesVideo() && !preview.OpenDisplay(properties.window, shown)) {
    WriteLog("CAVShareRecorder::StartRecord( Video: %08X ) FAIL!!", NoComponent);
    return status::End;
  }
  if (hasAudio && !preview.OpenAudioOutput(properties.window.handle, settings.audio.format, settings.soundRenderer)) {
    WriteLog("CAVShareRecorder::StartRecord( Audio: %08X ) FAIL!!", NoComponent);
    return status::End;
  }
  return status::Success;
}

bool Recording::StartThreads() {
  const std::lock_guard guard(lifeLock);
  try {
    return isFinishing || ((!TakesVideo() || video.Start()) && audio.Start());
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
  audio.Stop();
  preview.Close();
  return settings.flags.Records() ? output.Close() : nullptr;
}

uint32_t Recording::FeedData(std::span<const uint8_t> data, uint32_t type, double time) {
  const std::optional<Stamp> stamp = settings.flags.IsFailSafe() ? std::nullopt : timeline.StampData(time);
  return !stamp || !stamp->IsForOutput() || output.WriteData(data, stamp->time, type) ? status::Success
                                                                                      : status::Failed;
}

} // namespace orva
