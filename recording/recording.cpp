#include "recording/recording.h"

#include "core/runtime/log.h"
#include "include/orva/media.h"

#include <algorithm>

namespace orva {
namespace {

FileSink::Callbacks FileCallbacks(const RecorderCallbacks& host) {
  return {.done = [&host](const char* fileName) { host.Call(host.done, fileName); },
          .failure = [&host](const char* fileName, uint32_t failure) { host.Call(host.fail, fileName, failure); }};
}

FeedSettings InputSettings(FeedSettings settings) {
  if (settings.flags.HasAny(record_flag::PassThrough))
    settings.flags = {ORVA_RECORD_VIDEO_ONLY | ORVA_RECORD_AUDIO_ONLY};
  return settings;
}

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

// The followers are fail-safe recordings. Those of a device are the copies of its ChannelRecording, which also get
// audio and have timelines of their own.
void FollowedSink::AddFollower(std::weak_ptr<FileSink> follower) {
  std::vector list = {std::move(follower)};
  const std::lock_guard guard(followersLock);
  if (followers) std::ranges::copy_if(*followers, std::back_inserter(list), [](auto& kept) { return !kept.expired(); });
  followers = std::make_shared<const decltype(list)>(std::move(list));
}

void FollowedSink::PutVideo(const Packet& packet, const PacketInfo& info) {
  FileSink::PutVideo(packet, info);
  std::unique_lock guard(followersLock);
  const auto list = followers;
  guard.unlock();
  if (!list) return;
  for (const std::weak_ptr<FileSink>& entry : *list)
    if (const auto follower = entry.lock()) follower->PutVideo(packet, info);
}

Recording::Recording(const FeedSettings& settings, std::shared_ptr<GroupClock> group, RecorderCallbacks& callbacks,
                     const MakeParts& makeParts)
    : settings(settings),
      timeline(settings, std::move(group)),
      files(FileCallbacks(callbacks)),
      feed(InputSettings(settings), makeParts(files, timeline)),
      callbacks(callbacks) {}

// The file comes last, so that a start that fails leaves none behind.
Status Recording::Open(const FileTarget& target, std::shared_ptr<CAVFileWriter> writer) {
  if (!settings.flags.HasAny(ORVA_RECORD_FILE) && !target.file.name.empty() && !callbacks.media.IsSet())
    WriteLog("\"%s\" is not written, because the start had no flag ORVA_RECORD_FILE", target.file.name);
  if (const Status failure = feed.Open("CAVShareRecorder::StartRecord")) return failure;
  if (settings.flags.HasOutput() && !OpenFile(target, std::move(writer)))
    return Fail(status::NoWriter, "the file \"%s\" can't be created", target.file.name);
  if (!target.groupClock) timeline.Arm();
  return status::Success;
}

bool Recording::OpenFile(const FileTarget& target, std::shared_ptr<CAVFileWriter> writer) {
  if (settings.flags.HasAny(ORVA_RECORD_FILE) && target.file.name.empty()) return Reject("there is no file name");
  const MediaCallback media = [&host = callbacks](double time, uint8_t* data, uint32_t length) {
    host.Call(host.media, time, data, length);
  };
  if (files.Open(target, StreamsOf(settings), callbacks.media.IsSet() ? bytes.UntilEnd(media) : nullptr,
                 std::move(writer)) &&
      files.WaitUntilOpen(target.fileLimit))
    return true;
  CloseFile();
  return false;
}

// The end of the streams is announced before the done callback, but never before the last muxed bytes.
std::shared_ptr<FileClose> Recording::Finish() {
  endsSince = std::chrono::steady_clock::now();
  feed.Stop();
  if (!settings.flags.HasOutput()) return nullptr;
  const bool bytesEndHere = files.RouteOfMedia() == FileSink::MediaRoute::OwnFile;
  if (!bytesEndHere) AnnounceEndOfStream();
  const std::shared_ptr<FileClose> close = CloseFile();
  if (bytesEndHere) LeaveBytes();
  return close;
}

std::chrono::steady_clock::duration Recording::WaitForBytes() const {
  const std::chrono::steady_clock::time_point since = waitsSince;
  if (since == decltype(since)()) return {};
  return std::chrono::steady_clock::now() - since;
}

std::chrono::steady_clock::duration Recording::WaitForDisk() const {
  const std::chrono::steady_clock::time_point end = endsSince;
  const auto since = end == decltype(end)() ? std::nullopt : files.WritesSince();
  const auto wait = WaitForBytes();
  return since ? std::max(wait, std::chrono::steady_clock::now() - std::max(*since, end)) : wait;
}

void Recording::LeaveBytes() {
  if (bytes.End()) AnnounceEndOfStream();
}

std::shared_ptr<FileClose> Recording::CloseFile() {
  const FileSink::Closes closes = files.Close();
  waitsSince = std::chrono::steady_clock::now();
  FileSink::WaitForLastBytes(closes);
  waitsSince = std::chrono::steady_clock::time_point();
  return closes.empty() ? nullptr : closes[0];
}

void Recording::AnnounceEndOfStream() {
  callbacks.AnnounceEndOfPackets();
  // The bytes of a group's file end when the group closes it.
  if (files.RouteOfMedia() != FileSink::MediaRoute::GroupFile) callbacks.Offer(callbacks.media, 0, {});
  callbacks.AnnounceEndOfPreview();
}

Status Recording::FeedData(Bytes data, uint32_t type, double time) {
  const std::optional<Stamp> stamp = IsFailSafe() ? std::nullopt : timeline.StampData(time);
  return SuccessIf(!stamp || !stamp->IsForOutput() || files.PutMetadata(data, stamp->time),
                   "the file has not taken %u bytes of data of type %u", data.size(), type);
}

} // namespace orva
