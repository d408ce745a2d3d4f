#include "core/feed/feed.h"

#include "core/runtime/log.h"

namespace orva {

bool FeedSettings::IsComplete() const {
  constexpr double SlowestTimer = 0.001, FastestTimer = 1000;
  const FrameFormat& format = video.format;
  if (Tracks() && !IsPcmFormat(audio.format)) return false;
  if (!HasVideo()) return Tracks() > 0;
  const bool hasTimerRate = format.frameRate >= SlowestTimer && format.frameRate <= FastestTimer;
  return format.width && format.height && (hasTimerRate || !flags.HasVideoTimer());
}

Feed::Feed(const FeedSettings& settings, const FeedParts& parts)
    : settings(settings),
      videoTrack(parts, [this] { audio.Wake(); }),
      videoPreview(parts, preview, settings.video.format.colorSpace),
      audio(settings, parts, preview, videoTrack),
      video(settings, parts, videoTrack, videoPreview) {}

Status Feed::Open(const char* caller) {
  if (const Status failure = OpenPreview(caller)) return failure;
  if (!settings.flags.Encodes()) return status::Success;
  if (settings.HasVideo()) {
    const FrameFormat& format = settings.video.format;
    if (!IsPackedFormat(format.colorSpace, format.width, format.height)) return status::InvalidArgument;
    if (!videoTrack.OpenEncoder(settings)) return status::NoEncoder;
  }
  return SuccessIf(audio.OpenEncoders(), status::NoEncoder);
}

Status Feed::OpenPreview(const char* caller) {
  const VideoProperties& properties = settings.video;
  const bool hasAudio = settings.Tracks() > 0;
  if (settings.flags.Decodes()) {
    if (settings.HasVideo())
      preview.OpenVideoDecoder(properties.encoder.format, properties.encoder.type, properties.format,
                               settings.hdr.has_value());
    if (hasAudio) preview.OpenAudioDecoder(settings.audio.encoderFormat, settings.audio.format);
  }
  if (!settings.flags.Displays() || !properties.window.handle) return status::Success;

  FrameFormat shown = properties.format;
  shown.colorSpace = WorkColorSpace(shown.colorSpace);
  if (settings.HasVideo() && !preview.OpenDisplay(properties.window, shown)) {
    WriteLog("%s( Video: %08X ) FAIL!!", caller, NoComponent);
    return status::End;
  }
  if (settings.HasVideo() && !platform::IsWindow(properties.window.handle)) {
    WriteLog("%s( Attached.Window ) FAIL!!", caller);
    return status::InvalidArgument;
  }
  if (hasAudio && !preview.OpenAudioOutput(properties.window.handle, settings.audio.format, settings.soundRenderer)) {
    WriteLog("%s( Audio: %08X ) FAIL!!", caller, NoComponent);
    return status::End;
  }
  return status::Success;
}

bool Feed::StartThreads() {
  const std::lock_guard guard(lifeLock);
  try {
    return isStopping || ((!settings.HasVideo() || video.Start()) && audio.Start());
  } catch (const std::system_error&) {
    return false;
  }
}

void Feed::Stop() {
  {
    const std::lock_guard guard(lifeLock);
    isStopping = true;
  }
  video.Stop();
  videoTrack.Close();
  audio.Stop();
  preview.Close();
}

} // namespace orva
