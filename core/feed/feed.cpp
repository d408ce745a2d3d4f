#include "core/feed/feed.h"

#include "core/frame_checks.h"
#include "core/runtime/log.h"
#include "platform/window.h"

namespace orva {

bool FeedSettings::IsComplete() const {
  constexpr double SlowestTimer = 0.001, FastestTimer = 1000;
  const FrameFormat& format = video.format;
  if (Tracks() && !IsPcmFormat(audio.format))
    return Reject("the audio property is not set, or %u channels of %u bits at %u Hz are no PCM format",
                  audio.format.channels, audio.format.bitsPerSample, audio.format.sampleRate);
  if (!HasVideo())
    return Tracks() > 0 || Reject("flags %08X and the properties leave neither video nor audio", flags.bits);
  if (!format.width || !format.height)
    return Reject("the video property is not set: the size is %u x %u", format.width, format.height);
  const bool hasTimerRate = format.frameRate >= SlowestTimer && format.frameRate <= FastestTimer;
  return hasTimerRate || !flags.HasVideoTimer() ||
         Reject("the frame rate is %.3f, not %.3f..%.0f", format.frameRate, SlowestTimer, FastestTimer);
}

Feed::Feed(const FeedSettings& settings, const FeedParts& parts)
    : settings(settings),
      videoTrack(
          parts, [this] { audio.Wake(); }, [this](const Stamp& latest) { audio.FollowVideo(latest); }),
      videoPreview(parts, preview, settings.video.format.colorSpace, settings.isLive),
      audio(settings, parts, preview, videoTrack),
      video(settings, parts, videoTrack, videoPreview) {}

Status Feed::Open(const char* caller) {
  if (const Status failure = OpenPreview(caller)) return failure;
  if (!settings.flags.Encodes()) return status::Success;
  if (settings.HasVideo()) {
    const FrameFormat& format = settings.video.format;
    if (!CheckFrameFormat(format.colorSpace, format.width, format.height)) return status::InvalidArgument;
    if (!videoTrack.OpenEncoder(settings))
      return Fail(status::NoEncoder, "no encoder of type %u takes format %u at %u x %u with these settings",
                  settings.video.encoder.type, settings.video.encoder.format, format.width, format.height);
  }
  if (audio.OpenEncoders()) return status::Success;
  const PcmFormat& pcm = settings.audio.format;
  return Fail(status::NoEncoder, "no encoder of audio format %u takes %u channels of %u bits at %u Hz",
              settings.audio.encoderFormat, pcm.channels, pcm.bitsPerSample, pcm.sampleRate);
}

Status Feed::OpenPreview(const char* caller) {
  const VideoProperties& properties = settings.video;
  const bool hasAudio = settings.Tracks() > 0;
  if (settings.flags.Decodes()) {
    if (settings.HasVideo())
      preview.OpenVideoDecoder(properties.encoder.format, properties.encoder.type, properties.format);
    if (hasAudio) preview.OpenAudioDecoder(settings.audio.encoderFormat, settings.audio.format);
  }
  if (!settings.flags.Displays() || !properties.window.handle) return status::Success;

  FrameFormat shown = properties.format;
  shown.colorSpace = WorkColorSpace(shown.colorSpace);
  if (settings.HasVideo() && !preview.OpenDisplay(properties.window, shown)) {
    WriteLog("%s( Video: %08X ) FAIL!!", caller, NoComponent);
    return Fail(status::End, "the video can't be shown in window %08X", properties.window.handle);
  }
  if (settings.HasVideo() && !platform::IsWindow(properties.window.handle)) {
    WriteLog("%s( Attached.Window ) FAIL!!", caller);
    return Fail(status::InvalidArgument, "%08X is no window", properties.window.handle);
  }
  if (hasAudio && !preview.OpenAudioOutput(properties.window.handle, settings.audio.format, settings.soundRenderer)) {
    WriteLog("%s( Audio: %08X ) FAIL!!", caller, NoComponent);
    return Fail(status::End, "sound renderer %u can't be opened", settings.soundRenderer.number);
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
  audio.Stop(); // before the video that the encoder still holds: a file needs the audio of its time by then
  videoTrack.Close();
  audio.LogDroppedInput();
  preview.Close();
}

} // namespace orva
