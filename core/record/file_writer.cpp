#include "core/record/file_writer.h"

#include "companions/engine/containers/container.h"
#include "core/record/file_name.h"
#include "core/record/old_segments.h"
#include "core/runtime/log.h"
#include "core/video_format.h"

#include <algorithm>
#include <cmath>
#include <filesystem>
#include <ranges>
#include <span>
#include <utility>

namespace orva {
namespace {

constexpr size_t LongestName = 2047;
constexpr int64_t LongestWaitForSound = 3 * TicksPerSecond; // that belongs to the previous file
constexpr int64_t FarthestTime = int64_t(1) << 58;          // some 900 years: sums of such times can't overflow

int64_t TicksOrZero(double seconds) {
  const double ticks = seconds * TicksPerSecond;
  return std::abs(ticks) < double(FarthestTime) ? int64_t(ticks) : 0;
}

// Stamps count as signed: with B-frames the first frames are decoded before time 0.
bool IsTime(uint64_t stamp) { return int64_t(stamp) > -FarthestTime && int64_t(stamp) < FarthestTime; }
bool HasTimes(const Packet& packet) { return IsTime(packet.decodeTime) && IsTime(packet.presentationTime); }

int64_t FramePeriod(const StreamFormat& format) { return format.frameRate > 0 ? TicksOrZero(1 / format.frameRate) : 0; }

} // namespace

// ---- Opening

void CAVFileWriter::SetEncryptionKey(const char* key) {
  const std::lock_guard guard(lock);
  encryptionKey = key ? key : "";
}

void CAVFileWriter::SetMediaCallback(MediaCallback callback) {
  const std::lock_guard guard(lock);
  media = std::move(callback);
}

void CAVFileWriter::SetDoneCallback(DoneCallback newDone, DoneCallback newLost) {
  const std::lock_guard guard(lock);
  done = std::move(newDone);
  lost = std::move(newLost);
}

void CAVFileWriter::CheckCreateParameters(const char* name, uint32_t* videoFormat, uint32_t* audioFormat) {
  Container kind;
  // The name may be nothing but an extension here.
  if (FindContainer(std::string(" ") + (name ? name : ""), &kind)) *audioFormat = FormatOf(kind).AudioFor(*audioFormat);
  WriteLog("CAVFileWriter::CheckCreateParameters( %08X, %08X, %08X ) SUCCESS!!", kind, *videoFormat, *audioFormat);
  const std::lock_guard guard(lock);
  if (!record.current.file) container = kind;
}

bool CAVFileWriter::Create(const FileRequest& wanted) {
  const std::lock_guard guard(lock);
  if (record.current.file) return true;
  record = {};
  record.hasFailed = std::make_shared<std::atomic<bool>>(false);
  FileRequest& request = record.request = wanted;
  request.physicalObject = nullptr; // the caller's variable, for this call only
  request.videoStreams = std::min(request.videoStreams, MaxStreams);
  request.audioStreams = std::min(request.audioStreams, MaxStreams);
  if (HasFlag(record_flag::PassThrough)) request.flags = record_flag::PassThrough;
  record.name = ExpandTime(request.name, '$', platform::ReadLocalTime());
  FindContainer(record.name, &container);
  if (FindExtension(record.name).empty())
    WriteLog("CAVFileWriter::Create(): %s has no extension that is known, and becomes an AVI file", record.name);
  if (!FormatOf(container).streamName) media = nullptr;
  done = lost = nullptr;
  std::error_code ignored;
  record.replacesRecording = !FormatOf(container).isListed && std::filesystem::exists(record.name, ignored);

  if (record.name.empty() || record.name.size() > LongestName || !OpenFile(true)) {
    WriteLog("CAVFileWriter::Create( %08X ) FAIL!!", NoComponent);
    return false;
  }
  const EngineHandle renderer = record.current.file->Renderer();
  if (wanted.physicalObject) LUMSDK_FILE_GET_PHYSICAL_OBJECT(renderer, wanted.physicalObject);
  if (request.failSafe)
    LUMSDK_FILE_SET_FAILSAFE_DURATION(renderer, TicksOrZero(request.failSafeSeconds[0]),
                                      TicksOrZero(request.failSafeSeconds[1]));
  if (request.segmentKilobytes || request.segmentSeconds > 0) SetOldSegmentsAside();
  WriteLog("CAVFileWriter::Create( %08X, %08X ) SUCCESS!!", renderer, container);
  return true;
}

std::shared_future<void> CAVFileWriter::LastReport() const {
  return record.newestFile ? record.newestFile->Reported() : std::shared_future<void>();
}

// Opens the current file name with the key and the formats. A codec that the container cannot hold fails here, and not
// on every packet.
bool CAVFileWriter::OpenFile(bool isFirst) {
  auto file = std::make_shared<RecordFile>(RecordFile::Target{.name = record.name,
                                                              .container = container,
                                                              .isWide = isFirst && record.request.wideTransportStream,
                                                              .isFailSafe = isFirst && record.request.failSafe,
                                                              .isLaterSegment = !isFirst,
                                                              .isOffline = record.request.isOffline,
                                                              .start = FileStart(),
                                                              .media = media,
                                                              .writer = this,
                                                              .previous = lastFinished,
                                                              .previousReport = LastReport(),
                                                              .hasRecordFailed = record.hasFailed});
  if (!file->Open()) return false;
  const EngineHandle renderer = file->Renderer();
  if (!LUMSDK_FILE_SET_ENCRYPT_KEY(renderer, encryptionKey.empty() ? nullptr : encryptionKey.c_str())) return false;
  if (!SetVideoFormats(renderer) || !SetAudioFormats(renderer)) return false;
  record.times.SetLongestGap(LongestGap());
  lastFinished = file->Finished();
  record.current.start = FileStart();
  record.current.file = record.newestFile = std::move(file);
  return true;
}

// A gap in all streams costs nothing, unless it has to be filled with silence: an hour of that is 690 MB.
int64_t CAVFileWriter::LongestGap() const {
  constexpr double Free = 3600, Filled = 10;
  const bool hasAudio = std::ranges::any_of(streams, &StreamFormat::sampleRate);
  double seconds = hasAudio && record.request.audioFormat == audio::Pcm ? Filled : Free;
  for (const StreamFormat& format : streams)
    if (format.frameRate > 0) seconds = std::max(seconds, std::min(2 / format.frameRate, 2 * Free)); // time lapse
  return TicksOrZero(seconds);
}

bool CAVFileWriter::SetVideoFormats(EngineHandle renderer) const {
  constexpr uint32_t StreamFlags = 0x6000000, ConstantRate = 0x8000000, Stereo = 0x20000000, CompressedBits = 24;
  const FileRequest& request = record.request;
  uint32_t flags = StreamFlags;
  if (HasFlag(record_flag::VideoTimesFromCount | record_flag::ConstantRateFormat)) flags |= ConstantRate;
  if (request.videoFormat == video::H264Stereo) flags |= Stereo;
  for (uint32_t i = 0; i < request.videoStreams && !IsAudioOnly(); ++i) {
    const StreamFormat& format = streams[i];
    if (!format.width || !format.height) continue;
    const uint32_t fourCc = StreamFourCc(request.videoFormat, format.colorSpace);
    const ColorSpaceLayout* raw = FindColorSpace(fourCc);
    if (!LUMSDK_FILE_SET_VIDEO_STREAM_FORMAT_EX(renderer, i, fourCc, format.width, format.height,
                                                raw ? raw->bitsPerPixel : CompressedBits, format.frameRate, flags,
                                                request.streamValue) ||
        !LUMSDK_FILE_SET_VIDEO_ASPECT(renderer, i, format.aspectX, format.aspectY))
      return false;
  }
  return true;
}

bool CAVFileWriter::SetAudioFormats(EngineHandle renderer) const {
  for (uint32_t i = 0; i < record.request.audioStreams; ++i) {
    const StreamFormat& format = streams[i];
    if (!format.channels || !format.bitsPerSample || !format.sampleRate) continue;
    if (!LUMSDK_FILE_SET_AUDIO_STREAM_FORMAT_EX(renderer, i, record.request.audioFormat, format.channels,
                                                format.bitsPerSample, format.sampleRate))
      return false;
  }
  return true;
}

// ---- Closing

CAVFileWriter::~CAVFileWriter() {
  Close(false);
  if (lastFinished.valid() && !RecordFile::IsInMediaCallback(this)) lastFinished.wait();
}

void CAVFileWriter::HandOff(Segment& segment) {
  if (segment.file) segment.file->HandOff(done, lost);
  segment = {};
}

// The host has heard nothing of these, since every call returned success.
void CAVFileWriter::LogMissingMedia() const {
  const auto isMissing = [&](uint32_t first, uint32_t count, auto isSet) {
    const auto hasBegun = [&](uint32_t stream) { return record.times.HasBegun(first + stream); };
    return std::ranges::any_of(std::span(streams).first(count), isSet) &&
           std::ranges::none_of(std::views::iota(0u, count), hasBegun);
  };
  const bool lacksVideo = !IsAudioOnly() && isMissing(0, record.request.videoStreams, &StreamFormat::width);
  const bool lacksAudio = isMissing(stream_index::FirstAudio, record.request.audioStreams, &StreamFormat::sampleRate);
  if (!lacksVideo && !lacksAudio) return;
  const char* missing = !lacksAudio ? "video" : lacksVideo ? "video and no audio" : "audio";
  WriteLog("\"%s\" has no %s: none came, or the recording was paused, or the result of a callback kept it out",
           record.request.name, missing);
}

std::shared_ptr<FileClose> CAVFileWriter::Close(bool log) {
  if (log) WriteLog("CAVFileWriter::Destroy()");
  const std::lock_guard guard(lock);
  WriteAllWaiting();
  std::shared_ptr<FileClose> close = record.newestFile;
  if (record.newestFile) LogMissingMedia();
  HandOff(record.previous);
  HandOff(record.current);
  record = {};
  container = {};
  encryptionKey.clear();
  std::ranges::fill(streams, StreamFormat());
  done = lost = nullptr;
  media = nullptr;
  return close;
}

bool CAVFileWriter::WaitForClose(const std::shared_ptr<FileClose>& close, bool noWait, uint32_t milliseconds) {
  if (!close) return true;
  if (close->CallsBackMedia()) return close->Wait(FileClose::NoTimeLimit);
  return noWait || !milliseconds || close->Wait(milliseconds);
}

bool CAVFileWriter::Destroy(bool noWait, uint32_t milliseconds, bool log, std::shared_ptr<FileClose>* close) {
  const std::shared_ptr<FileClose> begun = Close(log);
  if (close) *close = begun;
  return WaitForClose(begun, noWait, milliseconds);
}

// ---- Segments

void CAVFileWriter::RequestSegment() {
  const std::lock_guard guard(lock);
  record.isSegmentRequested = true;
}

void CAVFileWriter::ChangeFormats(const StreamFormat& format, uint32_t videoFormat, uint32_t audioFormat,
                                  uint32_t flags) {
  const std::lock_guard guard(lock);
  WriteAllWaiting(); // in the format that it has
  streams[0] = format;
  record.request.videoFormat = videoFormat;
  record.request.audioFormat = audioFormat;
  record.request.flags = flags;
  record.hasNewFormats = true;
}

bool CAVFileWriter::IsSegmentDue(uint32_t index, int64_t time, uint32_t length) const {
  const Segment& current = record.current;
  if (record.hasSegmentFailed || record.hasNewFormats) return true;
  if (current.file->IsOnDisc() || HasFlag(record_flag::PassThrough) || !current.hasStream[index]) return false;
  // There would be no place for what is still to come into the previous file.
  if (IsPreviousNeeded(time, stream_index::FirstAudio) || AwaitsSound(time)) return false;
  if (record.isSegmentRequested) return true;
  const uint64_t bytes = current.bytes + record.waiting.BytesBefore(time) + length;
  if (const uint64_t fullBytes = FormatOf(container).fullBytes; fullBytes && bytes >= fullBytes) return true;
  if (const uint64_t kilobytes = record.request.segmentKilobytes) return bytes >= kilobytes * 1024;
  return DurationsUntil(index, time) > record.durationsBefore;
}

// Files are cut at whole multiples of their duration from the start of the recording, so that their lengths don't add
// up to a drift. A cut on request and a gap in the times change nothing about that.
int64_t CAVFileWriter::DurationsUntil(uint32_t index, int64_t time) const {
  constexpr int64_t Rounding = 10; // timestamps were rounded from seconds
  const int64_t duration = TicksOrZero(record.request.segmentSeconds);
  return duration > 0 ? (time + Rounding - record.times.Start(index)) / duration : 0;
}

// A new recording must not look like the continuation of the one that it replaces.
void CAVFileWriter::SetOldSegmentsAside() {
  if (std::exchange(record.replacesRecording, false)) RenameOldSegments(record.name);
}

// Returns a name that no file of this or an earlier recording has.
std::string CAVFileWriter::NextSegmentName() const {
  const std::string& nameTemplate = record.request.name;
  if (media && IsBareExtension(nameTemplate)) return nameTemplate;
  const std::string expanded = ExpandTime(nameTemplate, '$', platform::ReadLocalTime());
  if (expanded != nameTemplate && FileClaim::IsFree(expanded)) return expanded;
  uint32_t number = record.segmentNumber + 1;
  while (!FileClaim::IsFree(NumberedName(expanded, number))) ++number;
  return NumberedName(expanded, number);
}

// The new file begins at `time` in the recording. When the result is false, no file is open.
bool CAVFileWriter::ContinueInNextSegment(const char* caller, uint32_t index, int64_t time) {
  SetOldSegmentsAside();
  record.name = NextSegmentName(); // while the last file still has the name that it was started with
  HandOff(record.previous);
  record.previous = std::exchange(record.current, {});
  record.cutTime = time;
  record.durationsBefore = DurationsUntil(index, time);
  record.isSegmentRequested = false;
  if (std::exchange(record.hasNewFormats, false)) HandOff(record.previous); // nothing in them fits there
  record.hasSegmentFailed = !OpenFile(false);
  if (record.hasSegmentFailed) {
    *record.hasFailed = true;
    HandOff(record.previous);
    WriteLog("CAVFileWriter::%s( %08X ) FAIL!!", caller, NoComponent);
    return false;
  }
  ++record.segmentNumber;
  return true;
}

// The stream has not come to the cut yet. Its first sound may still wait for the video of its time.
bool CAVFileWriter::IsBehind(uint32_t index) const {
  if (record.current.hasStream[index]) return false;
  const WaitingPackets::Entry* oldest = record.previous.file ? record.waiting.Oldest(index) : nullptr;
  return record.previous.hasStream[index] || (oldest && SpanOf(index, oldest->packet).begin < record.cutTime);
}

// The current file is written at `time`. A stream that is not there much later has probably ended.
bool CAVFileWriter::IsPreviousNeeded(int64_t time, uint32_t streamsEnd) const {
  constexpr int64_t LongestWaitForKeyFrame = 20 * TicksPerSecond;
  const auto isAwaited = [&](uint32_t index) {
    const int64_t longestWait = index < stream_index::FirstAudio ? LongestWaitForKeyFrame : LongestWaitForSound;
    return MayBegin(index, time) || (IsBehind(index) && time - record.cutTime <= longestWait);
  };
  return std::ranges::any_of(std::views::iota(0u, streamsEnd), isAwaited);
}

// The first sound may come after the first cut.
bool CAVFileWriter::MayBegin(uint32_t index, int64_t time) const {
  const bool isSound = index >= stream_index::FirstAudio && index < stream_index::Metadata;
  const uint32_t stream = index % MaxStreams;
  return isSound && stream < record.request.audioStreams && PcmOf(stream).IsSet() && !record.times.HasBegun(index) &&
         time <= LongestWaitForSound;
}

// Sound is as late as its source makes it. A cut waits for it, but hardly longer than that, because it may have ended.
bool CAVFileWriter::AwaitsSound(int64_t time) const {
  constexpr int64_t Patience = TicksPerSecond / 2;
  const auto isAwaited = [&](uint32_t stream) {
    const uint32_t index = stream_index::FirstAudio + stream;
    const std::optional<uint32_t> video = VideoOf(index);
    const int64_t lag = video ? std::min(record.video[*video].soundLag, LongestWaitForSound) : 0;
    return video && (IsBehind(index) || MayBegin(index, time)) && time - record.cutTime <= lag + Patience;
  };
  return record.previous.file && std::ranges::any_of(std::views::iota(0u, MaxStreams), isAwaited);
}

// ---- Packets

// Returns the time in the recording that is 0 in the current file. Transport streams keep one timeline.
int64_t CAVFileWriter::FileStart() const { return FormatOf(container).keepsTimeline ? 0 : record.cutTime; }

// No stream can begin before its file, so one that is to come earlier makes the others later.
int64_t CAVFileWriter::OffsetOf(uint32_t index) const {
  const int64_t video = TicksOrZero(record.request.videoOffset), audio = TicksOrZero(record.request.audioOffset);
  const int64_t common = -std::min({video, audio, int64_t(0)});
  if (index == stream_index::Metadata) return common;
  return common + (index < stream_index::FirstAudio ? video : audio);
}

// Returns the length of the audio that a stream has brought so far, if its times are to follow from that.
std::optional<int64_t> CAVFileWriter::CountedLength(uint32_t audioStream) const {
  const double rate = double(BytesPerSecond(audioStream));
  if (!HasFlag(record_flag::AudioTimesFromBytes) || !(rate > 0)) return std::nullopt;
  return TicksOrZero(double(record.pcmBytes[audioStream]) / rate);
}

// A host's own encoder may send its parameter sets only once. A segment that began without them could not be played.
void CAVFileWriter::MakeSelfContained(uint32_t stream, Packet* keyFrame) {
  const uint32_t codec = StreamFourCc(record.request.videoFormat, streams[stream].colorSpace);
  if (codec != color::H264 && codec != color::H265) return;
  std::vector<uint8_t>& known = record.video[stream].parameterSets;
  const Bytes frame(keyFrame->data, keyFrame->length);
  const bool hasOwn = FindParameterSets(codec, frame, record.scratch);
  if (hasOwn) known = record.scratch;
  if (hasOwn || record.current.hasStream[stream]) return;
  record.scratch = known;
  record.scratch.insert(record.scratch.end(), frame.begin(), frame.end());
  keyFrame->data = record.scratch.data();
  keyFrame->length = uint32_t(record.scratch.size());
}

// A copy joins a running recording at any frame, but can only begin at a key frame.
bool CAVFileWriter::AwaitsKeyFrame() const {
  return HasFlag(record_flag::PassThrough) && streams[0].width && !IsAudioOnly() && !record.times.HasBegun(0);
}

bool CAVFileWriter::SetVideoStreamBuffer(uint32_t stream, Packet packet) {
  if (stream >= MaxStreams || (packet.length && !packet.data) || !HasTimes(packet)) return false;
  const std::lock_guard guard(lock);
  if (!record.current.file && !record.hasSegmentFailed) return true;
  if (IsAudioOnly() || (!packet.keyFrame && AwaitsKeyFrame())) return true;
  if (!HasFlag(record_flag::VideoTimesFromCount) || !(streams[stream].frameRate > 0)) return WriteVideo(stream, packet);
  record.video[stream].count.Add(packet);
  return WriteCountedFrames(stream, false);
}

bool CAVFileWriter::WriteCountedFrames(uint32_t stream, bool isAtEnd) {
  bool isWritten = true;
  while (const std::optional<Packet> frame = record.video[stream].count.Take(streams[stream].frameRate, isAtEnd))
    isWritten &= WriteVideo(stream, *frame);
  return isWritten;
}

bool CAVFileWriter::WriteVideo(uint32_t stream, Packet packet) {
  record.times.Place(stream, std::nullopt, &packet);
  VideoStream& video = record.video[stream];
  ++video.frames;
  const int64_t shown = int64_t(packet.presentationTime), decoded = int64_t(packet.decodeTime);
  if (video.soundTime > decoded) video.soundLead = std::max(video.soundLead, video.soundTime - decoded);

  const bool isOlderSoundWritten = WriteWhatPrecedes(stream, decoded);
  const bool isCut = packet.keyFrame && IsSegmentDue(stream, shown, packet.length);
  const bool beginsFile =
      isCut || (packet.keyFrame && IsBehind(stream) && shown >= record.cutTime - FramePeriod(streams[stream]));
  const bool isSoundWritten = (!beginsFile || WriteWhatPrecedes(stream, shown)) && isOlderSoundWritten;
  if (isCut) ContinueInNextSegment("SetVideoStreamBuffer", stream, shown);
  if (record.hasSegmentFailed) return false;
  if (beginsFile) video.fileStart = shown;

  if (packet.keyFrame) MakeSelfContained(stream, &packet);
  const bool staysBehind = !beginsFile && IsBehind(stream);
  return Write(staysBehind ? record.previous : record.current, stream, packet) && isSoundWritten;
}

bool CAVFileWriter::SetAudioStreamBuffer(uint32_t stream, Packet packet) {
  if (stream >= MaxStreams || (packet.length && !packet.data) || !HasTimes(packet)) return false;
  const std::lock_guard guard(lock);
  if ((!record.current.file && !record.hasSegmentFailed) || AwaitsKeyFrame()) return true;
  const uint32_t index = stream_index::FirstAudio + stream;
  record.times.Place(index, CountedLength(stream), &packet);
  record.pcmBytes[stream] += PcmBytesOf(stream, packet.length);
  return WriteWhenDue(index, packet) && !record.hasSegmentFailed;
}

bool CAVFileWriter::Write(Segment& segment, uint32_t index, Packet packet) {
  segment.hasStream.set(index);
  segment.bytes += packet.length;
  if (record.previous.file && &segment == &record.current &&
      !IsPreviousNeeded(int64_t(packet.decodeTime), stream_index::Metadata))
    HandOff(record.previous);

  packet.decodeTime += uint64_t(OffsetOf(index));
  packet.presentationTime += uint64_t(OffsetOf(index));
  const bool isVideo = index < stream_index::FirstAudio;
  const auto write = isVideo ? LUMSDK_FILE_SET_VIDEO_STREAM_BUFFER_EX : LUMSDK_FILE_SET_AUDIO_STREAM_BUFFER_EX;
  return write(segment.file->Renderer(), index % MaxStreams, packet) && !segment.file->HasDiscFailed();
}

bool CAVFileWriter::SetMetadata(const uint8_t* data, uint32_t length, uint64_t stamp, uint32_t type) {
  constexpr uint32_t index = stream_index::Metadata;
  Packet block = {const_cast<uint8_t*>(data), length, 1, stamp, stamp}; // it is only read
  if (!HasTimes(block) || (length && !data)) return false;
  const std::lock_guard guard(lock);
  if (!record.current.file) return !record.hasSegmentFailed;
  const ContainerFormat& format = FormatOf(container);
  if (!format.structure->hasMetadata || format.isDicom) return false;
  record.times.Place(index, std::nullopt, &block);
  return WriteWhenDue(index, block, type);
}

void CAVFileWriter::SetMetadataHeader(const MetadataHeader& header, bool wide) {
  const auto set = wide ? LUMSDK_FILE_SET_METADATA_HEADER_W : LUMSDK_FILE_SET_METADATA_HEADER;
  set(Renderer(), header);
}

void CAVFileWriter::SetStartReference(uint32_t stream, uint64_t time) {
  const std::lock_guard guard(lock);
  if (stream < MaxStreams && IsTime(time)) record.times.SetStartReference(stream, time);
}

// ---- What has been written

bool CAVFileWriter::IsAudioOnly() const { return FormatOf(container).IsAudioOnly(); }

PcmFormat CAVFileWriter::PcmOf(uint32_t stream) const {
  const StreamFormat& format = streams[stream];
  return {format.channels, format.bitsPerSample, format.sampleRate};
}

uint64_t CAVFileWriter::BytesPerSecond(uint32_t stream) const {
  const StreamFormat& format = streams[stream];
  return uint64_t(format.sampleRate) * format.bitsPerSample * format.channels / 8;
}

uint64_t CAVFileWriter::PcmBytesOf(uint32_t stream, uint32_t length) const {
  const StreamFormat& format = streams[stream];
  if (record.request.audioFormat == audio::Pcm || !length) return length;
  const uint64_t samples = audio::FrameSamples(record.request.audioFormat, format.sampleRate);
  return samples * format.channels * format.bitsPerSample / 8;
}

bool CAVFileWriter::GetRecordedDuration(uint32_t stream, double* seconds, uint64_t* expectedBytes,
                                        uint64_t* pcmBytes) const {
  constexpr uint64_t FramesBetweenCorrections = 20;
  const std::lock_guard guard(lock);
  const bool countsBoth = HasFlag(record_flag::AudioTimesFromBytes) &&
                          HasFlag(record_flag::VideoTimesFromCount | record_flag::ConstantRateFormat);
  const uint32_t videoStream = stream < record.request.videoStreams ? stream : 0;
  if (!countsBoth || stream >= MaxStreams || !(streams[videoStream].frameRate > 0)) return false;
  const uint64_t frames = record.video[videoStream].frames;
  const double duration = double(frames) / streams[videoStream].frameRate;
  if (seconds) *seconds = duration;
  if (expectedBytes) *expectedBytes = uint64_t(duration * double(BytesPerSecond(stream)));
  if (pcmBytes) *pcmBytes = record.pcmBytes[stream < record.request.audioStreams ? stream : 0];
  return frames % FramesBetweenCorrections == 0;
}

EngineHandle CAVFileWriter::Renderer() const {
  const std::lock_guard guard(lock);
  return record.current.file ? record.current.file->Renderer() : NoComponent;
}

std::string CAVFileWriter::FileName() const {
  const std::lock_guard guard(lock);
  return record.name;
}

} // namespace orva
