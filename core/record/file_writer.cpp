/*
 * Writes one recording as a chain of files. Begin creates the first, and each packet is then
 * checked, given its time in the recording by `record.times`, and handed to the segmenter, which
 * decides where a file ends. BeginFile and PutIntoFile do the work on the files themselves. A
 * finished segment is handed off and completes on its own, while `unfinished` keeps a future for
 * it. `lock` guards the state; the private methods expect it to be held, and waits for a file's
 * opening or end on behalf of a caller happen without it.
 */
#include "core/record/file_writer.h"

#include "companions/medical/examination.h"
#include "core/api/host_callback.h"
#include "core/record/file_name.h"
#include "core/runtime/configuration.h"
#include "core/runtime/log.h"
#include "core/video_format.h"
#include "engine/containers/container.h"
#include "engine/stream_times.h"
#include "include/orva/media.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <functional>
#include <ranges>
#include <span>
#include <utility>

namespace orva {
namespace {

using namespace std::chrono_literals;

constexpr size_t LongestName = 2047;

// Infinite and far values become 0, and so does NaN, because its comparison is false. Converting
// them to an integer would be undefined.
int64_t TicksOrZero(double seconds) {
  const double ticks = seconds * TicksPerSecond;
  return std::abs(ticks) < double(FarthestTime) ? int64_t(ticks) : 0;
}

// Stamps count as signed: with B-frames the first frames are decoded before time 0.
bool HasTimes(const Packet& packet) { return IsTime(int64_t(packet.dts)) && IsTime(int64_t(packet.pts)); }

// 0 stands for an unknown period, so a missing frame rate never leads to a division by 0.
int64_t FramePeriod(const StreamFormat& format) { return format.frameRate > 0 ? TicksOrZero(1 / format.frameRate) : 0; }

// A limit of 0 asks without waiting. The future must be a valid one.
bool IsPending(const std::shared_future<void>& event) { return event.wait_for(0s) != std::future_status::ready; }

} // namespace

// ---- Opening

void CAVFileWriter::SetEncryptionKey(const char* key) {
  // Each file copies the key when it is created, so this must come before Begin. A close clears
  // it, and the next recording needs it again.
  const std::lock_guard guard(lock);
  encryptionKey = key ? key : "";
}

void CAVFileWriter::SetMediaCallback(MediaCallback callback) {
  const std::lock_guard guard(lock);
  media = std::move(callback);
}

// Begin clears both callbacks, so they have to be set after it.
void CAVFileWriter::SetDoneCallback(DoneCallback newDone, DoneCallback newLost) {
  const std::lock_guard guard(lock);
  done = std::move(newDone);
  lost = std::move(newLost);
}

// An unknown extension leaves the wanted format as it is. `kind` needs no initial value, because
// FindContainer sets it in either case.
uint32_t CAVFileWriter::CheckCreateParameters(const std::string& name, uint32_t videoFormat, uint32_t audioFormat) {
  Container kind;
  // The name may be nothing but an extension here.
  if (FindContainer(" " + name, &kind)) audioFormat = FormatOf(kind).AudioFor(audioFormat);
  WriteLog("CAVFileWriter::CheckCreateParameters( %08X, %08X, %08X ) SUCCESS!!", kind, videoFormat, audioFormat);
  return audioFormat;
}

bool CAVFileWriter::Begin(const FileRequest& wanted) {
  const std::lock_guard guard(lock);
  // A second Begin during a recording changes nothing, and its request is ignored.
  if (record.current.file) return true;
  record = {};
  // The files share this flag and may outlive the record, so each recording has one of its own.
  record.hasFailed = std::make_shared<std::atomic<bool>>(false);
  FileRequest& request = record.request = wanted;
  request.physicalObject = nullptr; // the caller's variable, for this call only
  request.isReadWhileItGrows = wanted.physicalObject;
  request.playlistDirectory = configuration.PlaylistDirectory();
  request.playlistName = configuration.PlaylistName();
  request.videoStreams = std::min(request.videoStreams, MaxStreams);
  request.audioStreams = std::min(request.audioStreams, MaxStreams);
  // A copy drops all other flags, so neither ideal times nor a timer count for it.
  if (HasFlag(PassThroughFlag)) request.flags = PassThroughFlag;
  if (request.name.size() > LongestName) WriteLog("CAVFileWriter::Create(): a name has %d bytes at most", LongestName);
  // The result is not needed: without a known extension the fallback container is used, which the
  // next lines log.
  FindContainer(ExpandTime(request.name, '$', platform::ReadLocalTime()), &container);
  if (FindExtension(request.name).empty())
    WriteLog("CAVFileWriter::Create(): %s has no extension that is known, and becomes an AVI file", request.name);
  if (!FormatOf(container).isDicom)
    request.examination = nullptr;
  else if (!request.examination)
    request.examination = std::make_shared<medical::Examination>(); // its first file settles it, the others keep it
  // Must come before CreateFile, which gives the callback to the file.
  if (!FormatOf(container).streamName) media = nullptr;
  done = lost = nullptr;
  const bool hasSegments = request.segmentKilobytes || request.segmentSeconds > 0;
  record.parts = std::make_shared<RecordParts>(request.name, hasSegments, CallbackScope::IsInsideAny());

  // The name is checked first, so that nothing is created for one that is empty or too long.
  if (request.name.empty() || request.name.size() > LongestName || !CreateFile(true, 0, wanted.physicalObject)) {
    record = {};
    WriteLog("CAVFileWriter::Create( %08X ) FAIL!!", NoComponent);
    return false;
  }
  record.times.SetOffsets(TicksOrZero(request.videoOffset), TicksOrZero(request.audioOffset));
  // Rules reads the request, the streams and the container, so all of them must be settled by now.
  segmenter.Start(Rules());
  WriteLog("CAVFileWriter::Create( %08X, %08X ) SUCCESS!!", record.current.file->Component(), container);
  return true;
}

bool CAVFileWriter::WaitUntilOpen(std::chrono::milliseconds limit) {
  const EngineHandle component = Component();
  // Only a definite failure gives false. A limit that has run out counts as success, and so does a
  // writer without a file.
  if (component < 0 || WaitForFile(component, limit) != FileOpening::Failed) return true;
  Abandon();
  return false;
}

void CAVFileWriter::Abandon() {
  std::unique_lock guard(lock);
  if (!record.current.file) return Reset();
  // Taken now, because Reset drops the file.
  const std::shared_future<void> gone = record.current.file->Finished();
  record.parts->MarkFinishing(false); // a new recording of this name waits for its end
  record.current.file->Discard();
  // CreateFile appends the future of each new file, so the last one belongs to the current file.
  unfinished.pop_back(); // Without a packet it uses nothing of this writer's, and its disk may hang for good.
  Reset();
  // The wait below may take all of Patience, and other calls must not be held up by it.
  guard.unlock();
  // The report of the file before comes first. So inside a callback, this would wait for itself.
  if (!CallbackScope::IsInsideAny()) gone.wait_for(Patience);
}

bool CAVFileWriter::CreateFile(bool isFirst, int64_t start, void** physicalObject) {
  const platform::LocalTime now = platform::ReadLocalTime();
  // The new file gets the futures of the one before, for its opening and its report, so that the
  // files can keep their order. `last` is a reference, and is read before newestFile changes
  // below.
  const auto& last = record.newestFile;
  const auto file = std::make_shared<RecordFile>(
      RecordFile::Target{.request = record.request,
                         .container = container,
                         .key = encryptionKey,
                         .name = record.parts->NameAt(now),
                         .time = now,
                         .isLaterSegment = !isFirst,
                         .start = start,
                         .media = media,
                         .lost = isFirst || record.isLosing ? nullptr : lost,
                         .writer = this,
                         .previousOpening = last ? last->Opened() : std::shared_future<void>(),
                         .previousReport = last ? last->Reported() : std::shared_future<void>(),
                         .previousBytes = media ? lastBytes : std::shared_future<void>(),
                         .hasRecordFailed = record.hasFailed},
      record.parts);
  // On failure `record.current` is untouched, so a running segment stays in use.
  if (!file->Create(streams, physicalObject)) {
    file->Discard();
    return false;
  }
  // Without this, the list would grow with every segment of a long recording.
  std::erase_if(unfinished, std::not_fn(IsPending));
  unfinished.push_back(file->Finished());
  // The next file gets this future, so that the host's stream can have the bytes of one file after
  // those of another.
  if (media) lastBytes = file->Finished();
  record.current = {file, start};
  // Unlike `current`, this outlasts the hand-off, for the name and for the result of Close.
  record.newestFile = file;
  return true;
}

// ---- Closing

CAVFileWriter::~CAVFileWriter() {
  Close(false);
  // In its own media callback the writer would wait for the very thread that it runs on.
  if (RecordFile::IsInMediaCallback(this)) return;
  // The files hold a pointer to this writer, so it must outlive them.
  for (const std::shared_future<void>& file : unfinished) file.wait();
}

void CAVFileWriter::HandOffCurrent() {
  if (record.current.file) record.current.file->HandOff(done, lost);
  record.current = {};
}

// Every call returned success, so only the log tells the host that a medium never came.
void CAVFileWriter::LogMissingMedia() const {
  const auto isMissing = [&](uint32_t first, uint32_t count, auto isSet) {
    const auto hasBegun = [&](uint32_t stream) { return record.times.HasBegun(first + stream); };
    // `isSet` is a pointer to a member: a stream counts as set if its width or sample rate isn't
    // 0. One stream that has begun is enough, so of two audio tracks a silent one isn't logged.
    return std::ranges::any_of(std::span(streams).first(count), isSet) &&
           std::ranges::none_of(std::views::iota(0u, count), hasBegun);
  };
  const bool lacksVideo = !IsAudioOnly() && isMissing(0, record.request.videoStreams, &StreamFormat::width);
  const bool lacksAudio = isMissing(stream_index::FirstAudio, record.request.audioStreams, &StreamFormat::sampleRate);
  if (!lacksVideo && !lacksAudio) return;
  // Completes "has no": if both are lacking, it reads "has no video and no audio".
  const char* missing = !lacksAudio ? "video" : lacksVideo ? "video and no audio" : "audio";
  WriteLog(
      "\"%s\" has no %s: none came, or only long before the first frame, or the recording was paused, or a callback's "
      "result kept it out",
      record.request.name, missing);
}

std::shared_ptr<FileClose> CAVFileWriter::Close(bool log) {
  if (log) WriteLog("CAVFileWriter::Destroy()");
  const std::lock_guard guard(lock);
  // Packets that still wait for a cut belong to this recording, and need a file that isn't handed
  // off yet.
  segmenter.AssignWaiting();
  // Read after the waiting packets are assigned, since they may have begun another file. It is
  // null when nothing was recorded.
  std::shared_ptr<FileClose> close = record.newestFile;
  // Needs the streams and times that Reset clears.
  if (record.newestFile) LogMissingMedia();
  if (record.parts) record.parts->MarkFinishing(bool(media));
  HandOffCurrent();
  Reset();
  return close;
}

// The list of unfinished files and `lastBytes` stay, because the destructor and a later streamed
// recording still need them.
void CAVFileWriter::Reset() {
  record = {};
  container = {};
  encryptionKey.clear();
  // Otherwise a slot that the next recording doesn't describe would keep its old format.
  std::ranges::fill(streams, StreamFormat());
  done = lost = nullptr;
  media = nullptr;
}

// ---- Segments

void CAVFileWriter::RequestSegment() {
  const std::lock_guard guard(lock);
  if (!HasFlag(PassThroughFlag)) segmenter.RequestCut(); // a copy is cut only where its file is full
}

void CAVFileWriter::ChangeFormats(const StreamFormat& format, uint32_t videoFormat, uint32_t audioFormat,
                                  uint32_t flags) {
  const std::lock_guard guard(lock);
  segmenter.AssignWaiting(); // in the format that it has
  // Only stream 0 changes, and further audio tracks keep their format.
  streams[0] = format;
  record.request.videoFormat = videoFormat;
  record.request.audioFormat = audioFormat;
  record.request.flags = flags;
  segmenter.Continue(Rules());
}

SegmentRules CAVFileWriter::Rules() const {
  const FileRequest& request = record.request;
  // The cast precedes the multiplication: 4194304 kilobytes are 4294967296 bytes, one more than 32
  // bits can hold.
  SegmentRules rules = {.isOneFile = RecordFile::GoesToDisc(record.request.name),
                        .mostBytes = FormatOf(container).fullBytes,
                        .bytes = uint64_t(request.segmentKilobytes) * 1024,
                        .duration = TicksOrZero(request.segmentSeconds),
                        .audioCodec = request.audioFormat};
  // For an audio container the video entries stay empty, as its video packets are dropped.
  for (uint32_t i = 0; i < request.videoStreams && !IsAudioOnly(); ++i)
    rules.video[i] = {streams[i].width != 0, FramePeriod(streams[i])};
  for (uint32_t i = 0; i < request.audioStreams; ++i) rules.audioFormats[i] = PcmOf(i);
  return rules;
}

// Returns the time in the recording that is 0 in a file which begins at `time`. Transport streams keep one timeline.
int64_t CAVFileWriter::StartOf(int64_t time) const { return FormatOf(container).keepsTimeline ? 0 : time; }

bool CAVFileWriter::BeginFile(uint32_t index, int64_t time) {
  // CreateFile replaces the current file, and this copy keeps the old one for its hand-off.
  const Segment before = record.current;
  if (!CreateFile(false, StartOf(time))) {
    const char* const medium = index < stream_index::FirstAudio ? "Video" : "Audio";
    WriteLog("CAVFileWriter::Set%sStreamBuffer( %08X ) FAIL!!", medium, NoComponent);
    return false;
  }
  // The old file is handed off only once the new one exists. There is thus a file for the packets
  // at any time.
  before.file->HandOff(done, lost);
  return true;
}

// Each file that waits for its disk has a thread and a queue, so a disk that hangs for hours must not get ever more.
bool CAVFileWriter::CanBeginFile() const {
  constexpr auto MostUnfinished = 12;
  // The file being written is in the list too, so with 11 earlier ones still pending no new one
  // may begin.
  return std::ranges::count_if(unfinished, IsPending) < MostUnfinished;
}

// ---- Packets

// A copy joins a running recording at any frame, but can only begin at a key frame.
bool CAVFileWriter::AwaitsKeyFrame() const {
  // Once stream 0 has begun, this is false for the rest of the recording.
  return HasFlag(PassThroughFlag) && streams[0].width && !IsAudioOnly() && !record.times.HasBegun(0);
}

bool CAVFileWriter::SetVideoStreamBuffer(uint32_t stream, Packet packet) {
  // An empty packet may have null data. Bad arguments are refused even when no file is open.
  if (stream >= MaxStreams || (packet.length && !packet.data) || !HasTimes(packet)) return false;
  const std::lock_guard guard(lock);
  // Packets outside a recording are dropped, and that is no loss to report.
  if (!record.current.file) return true;
  // A frame that is left out on purpose isn't an error, so the result only tells how the recording
  // is doing.
  if (IsAudioOnly() || (!packet.keyFrame && AwaitsKeyFrame())) return !record.isLosing;
  CountFrame(stream, packet);
  return Place(stream, std::nullopt, packet);
}

void CAVFileWriter::CountFrame(uint32_t stream, const Packet& packet) {
  VideoStream& its = record.video[stream];
  const int64_t time = int64_t(packet.pts);
  ++its.packets;
  if (!its.firstTime) its.firstTime = time;
  // With ideal times a gap counts as the frames that it should have held: at 25 frames per second,
  // a packet 0.2 seconds after the first has place 5 and makes the count 6. The outer max keeps
  // the count from falling when B-frames come with earlier times.
  const double place = TicksToSeconds(time - *its.firstTime) * streams[stream].frameRate;
  its.frames = HasFlag(ORVA_RECORD_VIDEO_IDEAL_TIME)
                   ? std::max(its.frames, uint64_t(std::llround(std::max(place, 0.0))) + 1)
                   : its.frames + 1;
}

bool CAVFileWriter::SetAudioStreamBuffer(uint32_t stream, Packet packet) {
  if (stream >= MaxStreams || (packet.length && !packet.data) || !HasTimes(packet)) return false;
  const std::lock_guard guard(lock);
  // Sound in front of a copy's first key frame is dropped, and reported as success.
  if (!record.current.file || AwaitsKeyFrame()) return true;
  // Taken before this packet is added, so it is the packet's start and not its end. At 192000
  // bytes per second, the packet after the first 96000 bytes starts at 0.5 seconds.
  const std::optional<int64_t> counted = CountedLength(stream);
  record.pcmBytes[stream] += PcmBytesOf(stream, packet.length);
  return Place(stream_index::FirstAudio + stream, counted, packet);
}

bool CAVFileWriter::SetMetadata(const uint8_t* data, uint32_t length, uint64_t stamp) {
  const Packet block = {const_cast<uint8_t*>(data), length, 1, stamp, stamp}; // it is only read
  if (!HasTimes(block) || (length && !data)) return false;
  const std::lock_guard guard(lock);
  if (!record.current.file) return true;
  const ContainerFormat& format = FormatOf(container);
  // A DICOM file refuses these blocks, whatever its structure has room for.
  if (format.structure->hasMetadata && !format.isDicom) return Place(stream_index::Metadata, std::nullopt, block);
  // PutDataIntoFile uses the same flag, so a recording logs at most one of the two messages.
  if (!std::exchange(record.hasLoggedLostData, true))
    WriteLog("CAVFileWriter: %s has no place for metadata", NameOfCurrent());
  return false;
}

bool CAVFileWriter::Place(uint32_t index, std::optional<int64_t> counted, Packet packet) {
  // Rewrites the packet's times, so the segmenter sees only those of the recording.
  record.times.Place(index, counted, &packet);
  const bool isWritten = segmenter.Assign(index, packet);
  // The files see the failure through the shared flag, also those that were handed off before.
  if (segmenter.HasFailed()) *record.hasFailed = true;
  // A packet that was accepted still gives false while the recording is losing others.
  return isWritten && !record.isLosing && !segmenter.HasFailed();
}

// Returns the length of the audio that a stream has brought so far, if its times are to follow from that.
std::optional<int64_t> CAVFileWriter::CountedLength(uint32_t audioStream) const {
  // The negated comparison below covers a stream without a format, whose rate is 0. Its packets
  // then keep their own times.
  const double rate = double(BytesPerSecond(audioStream));
  if (!HasFlag(ORVA_RECORD_AUDIO_IDEAL_TIME) || !(rate > 0)) return std::nullopt;
  return TicksOrZero(double(record.pcmBytes[audioStream]) / rate);
}

bool CAVFileWriter::PutIntoFile(uint32_t index, const Packet& given, bool isFirst) {
  if (index == stream_index::Metadata) return PutDataIntoFile(given, isFirst);
  // Complete may change the packet, so it gets a copy.
  Packet packet = given;
  // Works for both media only as long as FirstAudio is a multiple of MaxStreams.
  const uint32_t stream = index % MaxStreams;
  const bool isVideo = index < stream_index::FirstAudio;
  if (isVideo)
    record.video[stream].parameterSets.Complete(StreamFourCc(record.request.videoFormat, streams[stream].colorSpace),
                                                isFirst, &packet);
  const auto write = isVideo ? LUMSDK_FILE_SET_VIDEO_STREAM_BUFFER_EX : LUMSDK_FILE_SET_AUDIO_STREAM_BUFFER_EX;
  const EngineHandle component = record.current.file->Component();
  // A packet that the component took is lost all the same if the disc has failed.
  const bool isWritten = write(component, stream, packet) && !record.current.file->HasDiscFailed();
  // While all goes well the opening isn't asked about. After a refusal it decides whether the file
  // is given up.
  const FileOpening opening = isWritten && !record.isLosing ? FileOpening::Done : WaitForFile(component);
  // Becomes false again only when a packet is written and the file is known to be open.
  record.isLosing = !isWritten || opening != FileOpening::Done; // what waits for a file to open may still be lost
  if (opening == FileOpening::Failed) segmenter.GiveUpFile();
  // With video, only a video packet may ask for a cut when the file is full. Without it, the audio
  // does.
  const bool mayCut = isVideo || !streams[0].width || IsAudioOnly(); // else the cut may be awaiting this very packet
  if (mayCut && IsFileFull(component)) segmenter.RequestCut();
  return isWritten;
}

bool CAVFileWriter::PutDataIntoFile(const Packet& block, bool isFirst) {
  constexpr uint8_t Filler[4] = {};
  // A block from before the file's start is moved to that start. With a start of 100, a block at
  // 80 is written at 100; one at 250 keeps its time, and as the first it gets a filler at 100 in
  // front.
  const int64_t start = record.current.start, time = std::max(int64_t(block.dts), start);
  const EngineHandle component = record.current.file->Component();
  // The track begins with the file, except in a transport stream, whose tracks come as they like.
  if (isFirst && time > start && !FormatOf(container).structure->isTransportStream)
    LUMSDK_FILE_SET_METADATA(component, Filler, sizeof Filler, start);
  const bool isWritten = LUMSDK_FILE_SET_METADATA(component, block.data, block.length, time);
  if (!isWritten && !std::exchange(record.hasLoggedLostData, true))
    WriteLog("CAVFileWriter: %s has no place for metadata that come after its start", NameOfCurrent());
  return isWritten;
}

void CAVFileWriter::SetMetadataHeader(const MetadataHeader& header, bool wide) {
  // The lock is held only while the handle is read. The call itself may be slow, and must not stop
  // the packets.
  const auto set = wide ? LUMSDK_FILE_SET_METADATA_HEADER_W : LUMSDK_FILE_SET_METADATA_HEADER;
  set(Component(), header);
}

void CAVFileWriter::SetStartReference(uint32_t stream, uint64_t time) {
  const std::lock_guard guard(lock);
  // An unknown stream or a time out of range is ignored without a message.
  if (stream < MaxStreams && IsTime(int64_t(time))) record.times.SetStartReference(stream, time);
}

// ---- What has been written

bool CAVFileWriter::IsAudioOnly() const { return FormatOf(container).IsAudioOnly(); }

PcmFormat CAVFileWriter::PcmOf(uint32_t stream) const {
  const StreamFormat& format = streams[stream];
  return {format.channels, format.bitsPerSample, format.sampleRate};
}

uint64_t CAVFileWriter::BytesPerSecond(uint32_t stream) const {
  const StreamFormat& format = streams[stream];
  // 48000 Hz, 16 bits and 2 channels give 192000.
  return uint64_t(format.sampleRate) * format.bitsPerSample * format.channels / 8;
}

// Returns the size that the sound had before compression, taking each packet for one codec frame.
// With 1024 samples in a frame, 16 bits and 2 channels, a packet of any length counts as 4096
// bytes, but an empty one as 0.
uint64_t CAVFileWriter::PcmBytesOf(uint32_t stream, uint32_t length) const {
  const StreamFormat& format = streams[stream];
  if (record.request.audioFormat == audio::Pcm || !length) return length;
  const uint64_t samples = audio::FrameSamples(record.request.audioFormat, format.sampleRate);
  return samples * format.channels * format.bitsPerSample / 8;
}

bool CAVFileWriter::GetRecordedDuration(uint32_t stream, double* seconds, uint64_t* expectedBytes,
                                        uint64_t* pcmBytes) const {
  constexpr uint64_t PacketsBetweenCorrections = 20;
  const std::lock_guard guard(lock);
  // A device's ORVA_CHANNEL_CONSTANT_RATE is the same flag as a recorder's timer: the rate is constant in both.
  const bool countsBoth =
      HasFlag(ORVA_RECORD_AUDIO_IDEAL_TIME) && HasFlag(ORVA_RECORD_VIDEO_IDEAL_TIME | ORVA_RECORD_VIDEO_TIMER);
  // An audio track without a video stream of its own number is compared with the first video.
  const uint32_t videoStream = stream < record.request.videoStreams ? stream : 0;
  // The outputs stay untouched here, unlike with the false at the end.
  if (!countsBoth || stream >= MaxStreams || !(streams[videoStream].frameRate > 0)) return false;
  const VideoStream& video = record.video[videoStream];
  const double duration = double(video.frames) / streams[videoStream].frameRate;
  if (seconds) *seconds = duration;
  // 50 frames at 25 per second are 2 seconds, for which 384000 bytes are due at 192000 per second.
  if (expectedBytes) *expectedBytes = uint64_t(duration * double(BytesPerSecond(stream)));
  if (pcmBytes) *pcmBytes = record.pcmBytes[stream < record.request.audioStreams ? stream : 0];
  // The values are filled in each time, but true comes only when the packet count is a multiple of
  // 20, so that a correction can show its effect before the next.
  return video.packets % PacketsBetweenCorrections == 0;
}

// The handle is a snapshot: after the unlock, a cut may already have put another file in its
// place.
EngineHandle CAVFileWriter::Component() const {
  const std::lock_guard guard(lock);
  return record.current.file ? record.current.file->Component() : NoComponent;
}

std::string CAVFileWriter::FileName() const {
  const std::lock_guard guard(lock);
  return NameOfCurrent();
}

std::shared_ptr<medical::Examination> CAVFileWriter::Examination() const {
  const std::lock_guard guard(lock);
  return record.request.examination;
}

std::string CAVFileWriter::NameOfCurrent() const {
  // Before the first file exists only the requested name is known, with its placeholders.
  return record.newestFile ? record.newestFile->Name() : record.request.name;
}

} // namespace orva
