/*
 * Carries one recording from its opened file to its last frame. Open readies the feed and then the
 * file; from then on the feed's packets go to the file sink, and the sink reports back to the host
 * through the owner's callbacks. At the end, Drain stops the feed and AnnounceEnd tells the host
 * that packets, media bytes and previews are over. A fail-safe recording takes the same path with
 * an idle feed and is filled by CopyVideo instead.
 */
#include "recording/recording.h"

#include "core/runtime/log.h"
#include "include/orva/media.h"

namespace orva {
namespace {

// Both lambdas hold a reference to the host's callbacks, so the RecorderCallbacks must outlive the
// file sink.
FileSink::Callbacks FileCallbacks(const RecorderCallbacks& host) {
  return {.done = [&host](const char* fileName) { host.Call(host.done, fileName); },
          .failure = [&host](const char* fileName, uint32_t failure) { host.Call(host.fail, fileName, failure); }};
}

// The two "only" flags together rule out each other's stream, which leaves the feed of a
// pass-through recording without video and audio. The member `settings` keeps the flags as they
// were for the file.
FeedSettings InputSettings(FeedSettings settings) {
  if (settings.flags.HasAny(PassThroughFlag)) settings.flags = {ORVA_RECORD_VIDEO_ONLY | ORVA_RECORD_AUDIO_ONLY};
  return settings;
}

// A stream that the recording lacks is described by default values, so stale host settings for it
// don't get into the file's format.
FileStreams StreamsOf(const FeedSettings& settings) {
  const FrameFormat video = settings.HasVideo() ? settings.video.format : FrameFormat{};
  const PcmFormat audio = settings.Tracks() ? settings.audio.format : PcmFormat{};
  return {.flags = settings.flags.bits,
          .format = {.colorSpace = video.colorSpace,
                     .width = video.width,
                     .height = video.height,
                     .frameRate = video.frameRate,
                     .channels = audio.channels,
                     .bitsPerSample = audio.bitsPerSample,
                     .sampleRate = audio.sampleRate,
                     .aspectX = settings.video.encoder.aspect[0],
                     .aspectY = settings.video.encoder.aspect[1]},
          .videoFormat = settings.video.encoder.format,
          .audioFormat = settings.audio.encoderFormat,
          .audioTracks = settings.Tracks()};
}

} // namespace

// Members are initialized in the order of their declaration, so isOfGroup reads `group` before
// timeline moves it away. `owner` means the parameter here; the member of that name is made only
// after feed.
Recording::Recording(const FeedSettings& settings, std::shared_ptr<GroupClock> group, const Owner& owner,
                     std::weak_ptr<StagedRecording> earlier)
    : StagedRecording(FileCallbacks(owner.callbacks), std::move(earlier)),
      settings(settings),
      isOfGroup(group != nullptr),
      timeline(settings, std::move(group)),
      feed(InputSettings(settings), owner.makeParts(files, timeline)),
      owner(owner) {}

// The file comes last, so that a start that fails leaves none behind.
Status Recording::Open(const FileTarget& target) {
  if (!settings.flags.HasAny(ORVA_RECORD_FILE) && !target.file.name.empty() && !owner.callbacks.media.IsSet())
    WriteLog("\"%s\" is not written, because the start had no flag ORVA_RECORD_FILE", target.file.name);
  if (const Status failure = feed.Open("CAVShareRecorder::StartRecord")) return failure;
  if (settings.flags.HasOutput() && !OpenFile(target))
    return Fail(status::NoWriter, "the file \"%s\" can't be created", target.file.name);
  // A group's recording runs on the shared clock and is not armed here. A lone one is armed only
  // now, when its file is open.
  if (!isOfGroup) timeline.Arm();
  return status::Success;
}

bool Recording::OpenFile(const FileTarget& target) {
  // Without ORVA_RECORD_FILE an empty name is fine, since the output may go to the media callback
  // alone.
  if (settings.flags.HasAny(ORVA_RECORD_FILE) && target.file.name.empty()) return Reject("there is no file name");
  MediaCallback media;
  if (owner.callbacks.media.IsSet())
    media = [&host = owner.callbacks](double time, uint8_t* data, uint32_t length) {
      host.Call(host.media, time, data, length);
    };
  return OpenFiles(target, StreamsOf(settings), std::move(media)) && files.WaitUntilOpen(target.fileLimit);
}

// The followed recording's packets go straight to the file, past feed and timeline. The result is
// false for every packet, whatever becomes of it.
bool Recording::CopyVideo(uint64_t, Packet packet) {
  files.PutVideo(packet);
  return false;
}

// The feed stops first, so that no frame can follow once the owner drops its snapshots. The
// library services are released last, because the feed needs them until it has ended.
void Recording::Drain() {
  feed.Stop();
  owner.onLastFrame();
  services.reset();
}

void Recording::AnnounceEnd(FileSink::MediaRoute route) {
  if (!settings.flags.HasOutput()) return;
  RecorderCallbacks& callbacks = owner.callbacks;
  callbacks.AnnounceEndOfPackets();
  // An empty block at time 0 marks the end of the media bytes. It is left out when the route is
  // the group's file.
  if (route != FileSink::MediaRoute::GroupFile) callbacks.Offer(callbacks.media, 0, {});
  callbacks.AnnounceEndOfPreview();
}

// Data that gets no stamp, or one that is not for output, is dropped with Success, as is all data
// for a fail-safe recording. Only a refused write is a failure.
Status Recording::FeedData(Bytes data, uint32_t type, double time) {
  const std::optional<Stamp> stamp = IsFailSafe() ? std::nullopt : timeline.StampData(time);
  return SuccessIf(!stamp || !stamp->IsForOutput() || files.PutMetadata(data, stamp->time),
                   "the file has not taken %u bytes of data of type %u", data.size(), type);
}

} // namespace orva
