/*
 * Offers a recording's video and audio packets to the host's callbacks first; what they don't
 * claim goes to the open writer, and video also to the writers of the followers. Open prepares and
 * publishes the writer, Close takes it back, and the calls in between work on a copy of the
 * pointer fetched under the lock. In a group several outputs share one writer, each in its own
 * slot, and creating and closing the file is left to the group.
 */
#include "recording/record_output.h"

#include <algorithm>
#include <utility>

namespace orva {
namespace {

void OnFileDone(uintptr_t, const char* fileName, void* context) {
  // The context is the address that Open stored in the writer, so the callbacks must outlive it.
  const auto& callbacks = *static_cast<RecorderCallbacks*>(context);
  callbacks.Call(callbacks.done, fileName);
}

void OnMuxedBytes(uintptr_t, double time, uint8_t* data, uint32_t length, void* context) {
  const auto& callbacks = *static_cast<RecorderCallbacks*>(context);
  callbacks.Offer(callbacks.media, time, {data, length});
}

FileRequest CompleteRequest(FileRequest request, const RecordSettings& settings) {
  request.videoFormat = settings.video.encoder.format;
  request.audioFormat = settings.audio.encoderFormat;
  request.audioStreams = settings.Tracks();
  request.flags = settings.flags.bits;
  // One and a half times the bit rate, computed in 64 bits and capped: 4,000,000 gives 6,000,000,
  // while 3,000,000,000 would give 4,500,000,000 and becomes UINT32_MAX.
  request.streamValue = uint32_t(std::min<uint64_t>(uint64_t(settings.video.encoder.bitRate) * 3 / 2, UINT32_MAX));
  return request;
}

} // namespace

bool RecordOutput::Open(std::shared_ptr<CAVFileWriter> writer, const RecordSettings& settings,
                        const RecordTarget& target) {
  const char* const streamName = StreamOnlyName(target.file.name);
  const bool writesFile = settings.flags.HasAny(ORVA_RECORD_FILE);
  hasMediaCallback = streamName && callbacks.media.IsSet() && !settings.flags.IsFailSafe();
  isGroupFile = target.groupWriter != nullptr;
  if (isGroupFile && writer->media2.function)
    hasMediaCallback = false; // the bytes go to one member, the first that asks
  slot = target.slot;
  // Success without an open writer. A group member always goes on, since its streams must be
  // described in the shared file.
  if (!writesFile && !hasMediaCallback && !isGroupFile) return true;

  DescribeStreams(*writer, settings);
  if (hasMediaCallback) writer->media2 = {OnMuxedBytes, &callbacks};
  if (!isGroupFile) {
    FileRequest request = CompleteRequest(target.file, settings);
    // Not null here: with no file and no group, the return above lets through just the case with a
    // media callback, which requires this name.
    if (!writesFile) request.name = streamName;
    if (!writer->SetEncryptionKey(target.key) || !writer->Create(request)) {
      writer->Destroy(true, 0, true);
      return false;
    }
    // Set after Create has succeeded, so the Destroy of a failed open can't report a finished file
    // through it.
    writer->done2 = {OnFileDone, &callbacks};
  }
  const std::lock_guard guard(lock);
  openWriter = std::move(writer);
  return true;
}

// In the file of a group a member has one video stream and one audio stream: the others belong to other members.
void RecordOutput::DescribeStreams(CAVFileWriter& writer, const RecordSettings& settings) const {
  const FrameFormat& format = settings.video.format;
  if (settings.HasVideo())
    writer.SetVideoFormat(slot, format.colorSpace, format.width, format.height, 0, format.frameRate);
  // With slot 2 and three tracks, a group member describes stream 2 alone; outside a group it
  // would be streams 2 to 4.
  for (uint32_t track = 0; track < std::min(settings.Tracks(), isGroupFile ? 1 : MaxTracks); ++track) {
    CAVBaseS::StreamFormat& stream = writer.streams[slot + track];
    stream.channels = settings.audio.format.channels;
    stream.bitsPerSample = settings.audio.format.bitsPerSample;
    stream.sampleRate = settings.audio.format.sampleRate;
  }
}

std::shared_ptr<FileClose> RecordOutput::Close() {
  std::shared_ptr<CAVFileWriter> writer;
  {
    const std::lock_guard guard(lock);
    // Later calls find no writer. One that fetched its copy before may still be using it and keeps
    // the object alive.
    writer.swap(openWriter);
    followers.reset();
  }
  // The end of the streams comes before the done callback, but never before the last muxed bytes.
  // Those of a group's file come when the group closes it.
  const bool bytesEndHere = hasMediaCallback && !isGroupFile;
  if (!bytesEndHere) callbacks.AnnounceEndOfStream(!hasMediaCallback);
  std::shared_ptr<FileClose> close;
  if (writer && !isGroupFile) writer->Destroy(true, 0, true, &close);
  if (bytesEndHere) callbacks.AnnounceEndOfStream(true);
  return close;
}

std::shared_ptr<CAVFileWriter> RecordOutput::Writer() const {
  const std::lock_guard guard(lock);
  return openWriter;
}

void RecordOutput::WriteVideo(const Packet& packet, double hostTime) {
  // A claimed packet ends here: neither the file nor the followers get it.
  if (callbacks.OfferVideo(hostTime, {packet.data, packet.length}, packet.keyFrame)) return;
  const auto writer = Writer();
  if (writer && !writer->SetVideoStreamBuffer(packet.data, slot, packet.length, packet.keyFrame,
                                              packet.presentationTime, packet.decodeTime))
    ReportFailure(ORVA_RECORD_FAIL_WRITE);
  PassOnToFollowers(packet);
}

void RecordOutput::PassOnToFollowers(const Packet& packet) {
  std::unique_lock guard(lock);
  // Copies the pointer, not the list. A published list is never altered, so the loop can read it
  // without the lock.
  const auto list = followers;
  guard.unlock();
  if (!list) return;
  for (const std::weak_ptr<RecordOutput>& entry : *list) {
    const std::shared_ptr<RecordOutput> follower = entry.lock();
    const auto writer = follower ? follower->Writer() : nullptr;
    // Written to stream 0, whatever this output's slot is, and a failure goes to the follower's
    // callbacks.
    if (writer && !writer->SetVideoStreamBuffer(packet.data, 0, packet.length, packet.keyFrame, packet.presentationTime,
                                                packet.decodeTime))
      follower->ReportFailure(ORVA_RECORD_FAIL_WRITE);
  }
}

void RecordOutput::AddFollower(std::weak_ptr<RecordOutput> follower) {
  std::vector list = {std::move(follower)};
  const std::lock_guard guard(lock);
  // Followers that are gone are left out, so the list doesn't keep growing.
  if (followers) std::ranges::copy_if(*followers, std::back_inserter(list), [](auto& kept) { return !kept.expired(); });
  followers = std::make_shared<const decltype(list)>(std::move(list));
}

void RecordOutput::WriteAudio(uint32_t track, std::span<const uint8_t> packet, const Stamp& stamp) {
  if (callbacks.OfferAudio(callbacks.audioMx, callbacks.audio, track, stamp.hostTime, packet)) return;
  const auto writer = Writer();
  if (!writer || (isGroupFile && track > 0)) return;
  if (!writer->SetAudioStreamBuffer(packet.data(), slot + track, uint32_t(packet.size()), stamp.time))
    ReportFailure(ORVA_RECORD_FAIL_WRITE);
}

bool RecordOutput::WriteData(std::span<const uint8_t> data, uint64_t time, uint32_t type) {
  const auto writer = Writer();
  // Without a writer there is nothing to fail, so the answer is true.
  return !writer || writer->SetMetadata(data.data(), uint32_t(data.size()), time, type);
}

void RecordOutput::WriteHeader(const MetadataHeader& header, bool isWide) {
  // A group's file is shared, so the header is left to the member in slot 0.
  if (const auto writer = Writer(); writer && slot == 0) writer->SetMetadataHeader(header, isWide);
}

void RecordOutput::ReportFailure(uint32_t failure) const {
  const auto writer = Writer();
  const std::string fileName = writer ? writer->FileName() : "";
  callbacks.Call(callbacks.fail, fileName.c_str(), failure);
}

void RecordOutput::SetStartReference(uint64_t time) {
  if (const auto writer = Writer()) writer->SetStartReference(slot, time);
}

void RecordOutput::RequestSegment() {
  if (const auto writer = Writer()) writer->RequestSegment();
}

std::optional<AudioBalance> RecordOutput::ReadAudioBalance(uint32_t track) const {
  const auto writer = Writer();
  AudioBalance balance;
  // In a group, track 1 of the member in slot 2 would read stream 3, which isn't its own.
  if (!writer || (isGroupFile && track > 0)) return std::nullopt;
  if (!writer->GetRecordedDuration(slot + track, &balance.videoSeconds, &balance.dueBytes, &balance.writtenBytes))
    return std::nullopt;
  return balance;
}

} // namespace orva
