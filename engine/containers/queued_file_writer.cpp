// A QueuedFileWriter is the component behind a FileWriterName. Feeding threads check a packet and queue it; all that
// may wait for a disk happens on the writer's own thread, from the file's opening to its closing. This is the path of a
// packet from a feeding thread to the disk:
//
//   QueuedFileWriter -> WriteQueue | PcmToAac -> ContainerWriter -> Interleaver -> Muxer -> ByteSink -> file, callback
//
// Everything right of the bar runs on the writer's thread.
#include "companions/log.h"
#include "engine/api/file_writer.h"
#include "engine/component.h"
#include "engine/component_names.h"
#include "engine/containers/container_writer.h"
#include "engine/containers/growing_files.h"
#include "engine/containers/listed_file.h"
#include "engine/containers/pcm_to_aac.h"
#include "engine/containers/write_queue.h"
#include "engine/stream_times.h"
#include "platform/program.h"
#include "platform/thread_pool.h"
#include "platform/whole_file.h"

#include <atomic>

namespace orva {
namespace {

using namespace containers;

platform::ThreadPool& FileThreads() {
  static auto& pool = *new platform::ThreadPool("orva-file");
  return pool;
}

thread_local const void* writerOfThread = nullptr;

FileTags ReadTags(const MetadataHeader& header, bool wide) {
  constexpr size_t LargestThumbnail = 16 << 20;
  const auto text = [&](size_t index) -> std::string {
    const uintptr_t value = header.values[index];
    if (!value) return "";
    return wide ? platform::Utf8(reinterpret_cast<const char16_t*>(value)) : reinterpret_cast<const char*>(value);
  };
  FileTags tags;
  tags.picture = header.picture;
  tags.origin = header.origin;
  tags.thumbnail = header.thumbnail;
  // A copy has its texts already. An empty one takes back what an earlier header has said.
  for (size_t i = 0; i < std::size(FileTags::Names); ++i) tags.origin.texts.try_emplace(FileTags::Names[i], text(i));
  const std::string image = text(std::size(FileTags::Names));
  if (!image.empty() && platform::ReadWholeFile(image, LargestThumbnail, &tags.thumbnail) != platform::FileRead::Done) {
    CompanionLog("File writer: the thumbnail %s can't be read", image.c_str());
    tags.thumbnail.clear();
  }
  return tags;
}

// The queue holds some twenty seconds of compressed video, and has a share for each frame size so that raw frames fit.
// Offline nothing is lost while it is full, so it is small enough for the CPU's cache.
size_t QueueBytes(const Tracks& tracks, bool isOffline) {
  constexpr size_t Most = 512 << 20, RawFrames = 16;
  const size_t base = (isOffline ? 4 : 32) << 20;
  size_t bytes = base, largestFrame = 0;
  for (const std::optional<Track>& track : tracks) {
    if (!track || track->kind != Track::Kind::Video) continue;
    const bool isRaw = !track->IsCompressedVideo();
    const size_t frame = FrameBytes(isRaw ? track->codec : color::Yuy2, track->width, track->height);
    bytes += frame * (isRaw ? RawFrames : 2);
    largestFrame = std::max(largestFrame, frame);
  }
  return std::min(bytes, std::max(Most, base + 2 * largestFrame));
}

// This is the place of a file that lies where its name says.
class NamedPlace final : public FilePlace {
 public:
  bool Open(platform::OutputFile* file, std::string* path) override {
    if (path->empty() || file->Open(*path)) return true;
    CompanionLog("File writer: %s: %s", path->c_str(), file->ErrorText().c_str());
    return false;
  }
  void Begin() override {}
  bool HasTime() const override { return false; }
  void Leave(bool) override {}
};

class QueuedFileWriter final : public Component,
                               public std::enable_shared_from_this<QueuedFileWriter>,
                               private WriterOwner {
 public:
  QueuedFileWriter(FilePlan plan, const FileWriterRecord& record)
      : callback(record.callback),
        context(record.context),
        isPlaced(record.place),
        place(isPlaced ? record.place : std::make_shared<NamedPlace>()),
        playlistDirectory(record.playlistDirectory ? record.playlistDirectory : ""),
        playlistName(record.playlistName ? record.playlistName : ""),
        queue(record.isOffline),
        plan(std::move(plan)) {}

  bool Open() override { return isPlaced || (Run() && opening.get()); }
  bool Run() override;
  void Close() override;
  bool HasFailed() const override { return hasFailed; }

  FileOpening WaitForFile(std::chrono::milliseconds limit) const;
  bool Discard();
  bool SetEncryptKey(const char* key);
  bool SetVideoStream(uint32_t stream, FrameFormat format);
  bool SetVideoAspect(uint32_t stream, uint32_t x, uint32_t y);
  bool SetAudioStream(uint32_t stream, uint32_t audioFormat, const PcmFormat& pcm);
  bool SetAacCore(uint32_t stream, const AacCore& core);
  bool GetPhysicalObject(void** object);
  bool SetFailsafeDuration(uint64_t duration);
  bool SetMetadataHeader(const MetadataHeader& header, bool wide);
  bool Enqueue(uint32_t slot, const Packet& packet);
  void AwaitRoom() { queue.AwaitRoom(); }
  bool IsFull() const { return isFull; }

 private:
  struct Input {
    bool hasKeyFrame = false; // frames can be decoded from here on
    bool hasLostPacket = false;
    bool isRefused = false;
  };

  bool SetTrack(uint32_t slot, const Track& track, bool isValid);
  bool Refuse(const char* what, const std::string& reason = "");
  void MakeFile();
  bool OpenFile();
  bool EmptyQueue();
  template <class Write>
  bool PassOn(std::optional<TrackPacket> packet, Write write);
  void DropPackets();

  FileTags TakeTags() override;
  void RefuseTrack(uint32_t track) override;
  bool WantsBytes() const override { return callback; }
  bool HasTime() const override;
  bool HasRoom() const override { return !IsOverdue() && queue.HasRoom(); }
  bool IsOverdue() const override;
  void TakeBytes(int64_t time, std::span<uint8_t> bytes) override;

  const SampleCallback callback;
  void* const context;
  const bool isPlaced; // by the owner, who then waits for nothing
  const std::shared_ptr<FilePlace> place;
  const std::string playlistDirectory, playlistName;
  WriteQueue queue;
  std::future<void> writing;
  std::promise<bool> opened;
  const std::shared_future<bool> opening = opened.get_future();

  // ---- Only the writer's thread uses these
  platform::OutputFile file;
  ListedFile listing; // empty unless the container is listed

  std::atomic<std::chrono::steady_clock::time_point> endedAt = {}; // not set: packets may still come
  std::atomic<bool> hasFailed = false, isDestroyed = false;
  std::atomic<bool> isFailing = false; // the file takes nothing at the moment
  std::atomic<bool> isFull = false;
  std::atomic<bool> isRefused = false; // something was asked for that the file can't do

  std::mutex lock; // guards the members below; never held while the queue is waited for or the callback runs
  FilePlan plan;
  std::array<Input, TrackSlots> inputs;
  FileTags tags;
  void* growingFile = nullptr;
  bool isRunning = false; // a packet has come: the plan stays as it is
  bool areTagsTaken = false;
};

bool QueuedFileWriter::Run() {
  try {
    writing = FileThreads().Run([self = shared_from_this()] { self->MakeFile(); });
    return true;
  } catch (const std::system_error&) {
    return Refuse("a thread");
  }
}

FileOpening QueuedFileWriter::WaitForFile(std::chrono::milliseconds limit) const {
  if (opening.wait_for(limit) != std::future_status::ready) return FileOpening::UnderWay;
  return opening.get() ? FileOpening::Done : FileOpening::Failed;
}

void QueuedFileWriter::Close() {
  endedAt = std::chrono::steady_clock::now();
  queue.End();
  if (!writing.valid()) GrowingFiles::All().Finish(growingFile);
  if (isPlaced) return;
  if (writerOfThread == this)
    isDestroyed = true; // from inside the callback: the file is finished when that has returned
  else if (writing.valid())
    writing.wait();
}

// ---- Before the first packet

bool QueuedFileWriter::Refuse(const char* what, const std::string& reason) {
  CompanionLog("File writer: %s (%s) can't have %s%s%s", plan.path.c_str(), plan.format.structure->muxer, what,
               reason.empty() ? "" : ": ", reason.c_str());
  isRefused = true;
  return false;
}

bool QueuedFileWriter::Discard() {
  const std::lock_guard guard(lock);
  if (!isRunning) isRefused = true;
  return !isRunning;
}

bool QueuedFileWriter::SetEncryptKey(const char* key) {
  const std::lock_guard guard(lock);
  if (isRunning) return false;
  plan.key = key ? key : "";
  // Segments that go to a callback alone have no playlist that would name the key.
  const bool takesKey = plan.format.takesKey && !(plan.format.isPlaylist && plan.path.empty());
  return plan.key.empty() || takesKey || Refuse("a key");
}

bool QueuedFileWriter::SetTrack(uint32_t slot, const Track& track, bool isValid) {
  const std::lock_guard guard(lock);
  if (isRunning) return false;
  Tracks tracks = plan.tracks;
  if (isValid) tracks[slot] = track;
  std::string reason = !isValid ? "its format is invalid" : WhyNotHeld(plan.format, tracks);
  if (reason.empty() && plan.dicom && !(HasVideo(tracks) && FitsDicom(track))) reason = "DICOM doesn't allow it";
  if (!reason.empty())
    return Refuse(track.kind == Track::Kind::Video ? "this video stream" : "this audio stream", reason);
  plan.tracks = std::move(tracks);
  return true;
}

bool QueuedFileWriter::SetVideoStream(uint32_t stream, FrameFormat format) {
  auto& [fourCc, width, height, frameRate] = format;
  constexpr double SlowestRate = 1.0 / 3600, FastestRate = 1000, RateWhenUnknown = 60;
  if (!(frameRate >= SlowestRate && frameRate <= FastestRate)) frameRate = RateWhenUnknown;
  const Track track = {Track::Kind::Video, fourCc, width, height, frameRate};
  return SetTrack(stream, track, stream < StreamsOfAKind && FrameBytes(color::Y800, width, height));
}

bool QueuedFileWriter::SetVideoAspect(uint32_t stream, uint32_t x, uint32_t y) {
  const std::lock_guard guard(lock);
  if (isRunning || stream >= StreamsOfAKind || !plan.tracks[stream]) return false;
  plan.tracks[stream]->aspectX = x;
  plan.tracks[stream]->aspectY = y;
  return true;
}

bool QueuedFileWriter::SetAudioStream(uint32_t stream, uint32_t format, const PcmFormat& pcm) {
  const auto [channels, bitsPerSample, sampleRate] = pcm;
  constexpr uint32_t MostChannels = 64;
  const Track track = {.kind = Track::Kind::Audio,
                       .codec = format,
                       .channels = channels,
                       .bitsPerSample = bitsPerSample,
                       .sampleRate = sampleRate};
  const bool isAac = format == audio::Aac || format == audio::AacAdts;
  const bool isValid = channels && channels <= MostChannels && sampleRate && sampleRate <= PcmFormat::HighestRate &&
                       (!isAac || MakeAacHeader(sampleRate, channels)[0]);
  return SetTrack(FirstAudioTrack + stream, track, stream < StreamsOfAKind && isValid);
}

bool QueuedFileWriter::SetAacCore(uint32_t stream, const AacCore& core) {
  const std::lock_guard guard(lock);
  if (isRunning || stream >= StreamsOfAKind || !plan.tracks[FirstAudioTrack + stream]) return false;
  Track& track = *plan.tracks[FirstAudioTrack + stream];
  track.parameterSets = core.Configuration(track.Pcm());
  return true;
}

bool QueuedFileWriter::GetPhysicalObject(void** object) {
  const std::lock_guard guard(lock);
  if (isRunning || !object || plan.dicom) return false;
  if (!growingFile) growingFile = GrowingFiles::All().Add(plan.path);
  *object = growingFile;
  return true;
}

bool QueuedFileWriter::SetFailsafeDuration(uint64_t duration) {
  const std::lock_guard guard(lock);
  if (isRunning || !IsTime(int64_t(duration))) return false;
  plan.syncInterval = std::max(int64_t(duration), TicksPerSecond);
  return true;
}

bool QueuedFileWriter::SetMetadataHeader(const MetadataHeader& header, bool wide) {
  FileTags newTags = ReadTags(header, wide);
  const std::lock_guard guard(lock);
  if (areTagsTaken && !plan.format.HasHeaderAtEnd()) {
    CompanionLog("File writer: %s: the header is written already", plan.path.c_str());
    return false;
  }
  tags = std::move(newTags);
  return true;
}

// ---- Feeding

bool QueuedFileWriter::Enqueue(uint32_t slot, const Packet& packet) {
  if (!IsTime(int64_t(packet.pts)) || !IsTime(int64_t(packet.dts))) return false;
  std::unique_lock guard(lock);
  const std::optional<Track>& track = plan.tracks[slot];
  Input& input = inputs[slot];
  if (!track || input.isRefused || isRefused || (!packet.data && packet.length)) return false;
  const Bytes data = {packet.data, packet.length};
  if (data.empty()) {
    const bool saysEnd = plan.isOffline && track->kind == Track::Kind::Video && input.hasKeyFrame;
    guard.unlock();
    return !saysEnd || queue.Push({slot, false, int64_t(packet.dts), int64_t(packet.pts)});
  }
  const bool isRawVideo = track->kind == Track::Kind::Video && !track->IsCompressedVideo();
  if (isRawVideo && data.size() != FrameBytes(track->codec, track->width, track->height)) return false;
  // A file begins with a key frame. After a loss it goes on with one, and what lies between is lost as well.
  const bool isKeyFrame = packet.keyFrame || !track->IsCompressedVideo();
  if (!isKeyFrame && !input.hasKeyFrame) return !input.hasLostPacket;
  if (!isRunning) isRunning = queue.Allocate(QueueBytes(plan.tracks, plan.isOffline));
  input.hasKeyFrame = true;
  // The file is losing packets until all inputs go on again.
  const bool isLosing =
      std::ranges::any_of(inputs, [](const Input& its) { return its.hasLostPacket && !its.hasKeyFrame; });
  const bool hasMemory = isRunning;
  guard.unlock();

  if (hasMemory && queue.Push({slot, isKeyFrame, int64_t(packet.dts), int64_t(packet.pts), 0, data}))
    return !isFailing && !isLosing;
  guard.lock();
  if (!input.hasLostPacket)
    CompanionLog("File writer: %s: %s", plan.path.c_str(), hasMemory ? "the disk doesn't keep up" : "out of memory");
  input.hasKeyFrame = !track->IsCompressedVideo(); // other tracks go on with the next packet
  input.hasLostPacket = true;
  hasFailed = true; // the file goes on, but its stop must not report it as complete
  return false;
}

// ---- The writer's thread

void QueuedFileWriter::MakeFile() {
  writerOfThread = this;
  const auto attempt = [&](auto step) {
    try {
      return (this->*step)();
    } catch (const std::exception& error) {
      CompanionLog("File writer: %s", error.what());
      return false;
    }
  };
  const bool isOpen = attempt(&QueuedFileWriter::OpenFile);
  if (!isOpen) isFailing = hasFailed = true;
  opened.set_value(isOpen);
  if (isOpen && !attempt(&QueuedFileWriter::EmptyQueue)) isFailing = hasFailed = true;
  DropPackets();
  std::unique_lock guard(lock);
  GrowingFiles::All().Finish(growingFile);
  guard.unlock();
  // A start that was refused leaves the directory as it was.
  if (file.IsNew()) file.Delete(plan.path);
  file = {};
  place->Leave(!hasFailed);
  writerOfThread = nullptr;
}

bool QueuedFileWriter::OpenFile() {
  if (plan.dicom && !plan.dicom->Open()) return Refuse("these DICOM settings");
  std::string path = plan.path;
  if (!place->Open(&file, &path)) return false;
  if (file.IsOpen()) file.SyncWhileWriting();
  std::unique_lock guard(lock);
  plan.path = path; // now, because a refusal below removes the file
  guard.unlock();
  std::optional<SegmentLocation> segments;
  if (plan.format.isPlaylist && !path.empty()) segments.emplace(path, playlistDirectory, playlistName);
  if (segments && !platform::MakeWritableDirectory(segments->directory)) return Refuse("the folder for its pieces");
  const bool isListed = plan.format.isListed && !path.empty() && listing.Attach(path);
  guard.lock();
  if (isListed && !growingFile) growingFile = GrowingFiles::All().Add(path);
  plan.segments = std::move(segments);
  return true;
}

// There is no file for the packets that still come. The thread runs until the last one, because its owner must not hear
// of the end before that.
void QueuedFileWriter::DropPackets() {
  while (queue.Front()) queue.Pop();
}

// Passes on this packet and all that follow. When memory runs out, what has been written can still be finished, and the
// recording goes on in another file.
template <class Write>
bool QueuedFileWriter::PassOn(std::optional<TrackPacket> packet, Write write) try {
  for (; packet; packet = queue.Front()) {
    isFailing = !write(*packet);
    queue.Pop();
  }
  return true;
} catch (const std::bad_alloc&) {
  CompanionLog("File writer: %s: out of memory", plan.path.c_str());
  isFailing = isFull = true;
  return false;
}

bool QueuedFileWriter::EmptyQueue() {
  const std::optional<TrackPacket> first = queue.Front();
  std::unique_lock guard(lock);
  if (isRefused) return true;
  FilePlan settled = plan;
  const Tracks tracks = plan.tracks;
  const std::string path = plan.path;
  const std::shared_ptr<GrowingFile> growing = GrowingFiles::All().Find(growingFile);
  guard.unlock();
  if (settled.dicom && !HasVideo(tracks)) throw std::invalid_argument("a DICOM recording needs video");
  if (settled.dicom && !first) throw std::invalid_argument("a DICOM recording needs frames"); // an older file stays
  place->Begin();
  settled.tracks = StoredTracks(settled.format, tracks);
  if (!settled.segments) settled.growing = growing;
  PcmToAac audio(tracks, settled.tracks);
  if (audio.IsNeeded()) settled.isLaterSegment = false; // the audio begins with the priming of an encoder of its own
  ContainerWriter writer(std::move(settled), std::move(file), *this);
  if (growing) growing->Begin(path); // only now: a player would have opened an older file of that name
  const PcmToAac::Sink write = [&](const TrackPacket& next) { return writer.Add(next); };
  bool isListed = true; // a missing row is reported at the end: the file is worth finishing without it
  const bool isTaken = PassOn(first, [&](const TrackPacket& packet) {
    if (!listing.Add(tracks, packet)) isListed = false;
    isFull = writer.IsFull();
    return audio.Add(packet, write);
  });
  const bool isDrained = isTaken && audio.Drain(write), isFinished = writer.Finish();
  return listing.Finish() && isListed && isDrained && isFinished;
}

FileTags QueuedFileWriter::TakeTags() {
  const std::lock_guard guard(lock);
  areTagsTaken = true;
  return tags;
}

void QueuedFileWriter::RefuseTrack(uint32_t track) {
  const std::lock_guard guard(lock);
  inputs[track].isRefused = true;
}

// A full disk may be waited for, unless the host waits for the file's end: it may make space only then, or await the
// bytes of the next file.
bool QueuedFileWriter::HasTime() const {
  return !callback && endedAt.load() != decltype(endedAt)::value_type() && !IsOverdue() && place->HasTime();
}

bool QueuedFileWriter::IsOverdue() const {
  constexpr std::chrono::seconds LongestWait{20};
  const std::chrono::steady_clock::time_point end = endedAt;
  return end != decltype(end)() && std::chrono::steady_clock::now() - end >= LongestWait;
}

void QueuedFileWriter::TakeBytes(int64_t time, std::span<uint8_t> bytes) {
  if (isDestroyed) return;
  callback(double(std::max<int64_t>(time, 0)) / TicksPerSecond, bytes.data(), uint32_t(bytes.size()), 0, context);
}

FilePlan MakePlan(const std::string& name, const ContainerFormat& format, const FileWriterRecord& record) {
  FilePlan plan = {
      .format = format, .isLaterSegment = record.isLaterSegment, .isOffline = record.isOffline, .start = record.start};
  std::error_code ignored;
  if (!record.callback || !IsBareExtension(name)) plan.path = std::filesystem::absolute(name, ignored);
  if (record.isLaterSegment && format.structure->whenContinued) plan.format.structure = format.structure->whenContinued;
  if (record.callback || record.failSafe || (record.isReadWhileItGrows && !format.isDicom)) plan.format.Fragment();
  if (record.failSafe) plan.syncInterval = TicksPerSecond;
  if (format.isDicom)
    plan.dicom = std::make_shared<DicomEnvelope>(record.examination ? record.examination
                                                                    : std::make_shared<medical::Examination>());
  if (format.structure->hasMetadata && !plan.dicom) plan.tracks[MetadataTrack] = Track();
  return plan;
}

std::shared_ptr<Component> CreateQueuedFileWriter(const ComponentRequest& request, const FileWriterRecord& record) {
  const std::optional<FileWriterName> writerName = FileWriterName::Read(request.name);
  if (!writerName) return nullptr;

  const std::string& name = writerName->path;
  const ContainerFormat format = FindContainerFormat(name);
  if (record.callback && !format.streamName) {
    CompanionLog("File writer: %s: this container is not written to a callback", name.c_str());
    return nullptr;
  }
  return std::make_shared<QueuedFileWriter>(MakePlan(name, format, record), record);
}

} // namespace

// ---- The engine's calls

EngineHandle LUMSDK_CREATE(const char* name, uint32_t index, const FileWriterRecord& record) {
  return CreateComponent(name, index, record, CreateQueuedFileWriter);
}

bool LUMSDK_FILE_SET_ENCRYPT_KEY(EngineHandle handle, const char* key) {
  return With<QueuedFileWriter>(handle, [&](auto& file) { return file.SetEncryptKey(key); });
}

bool LUMSDK_FILE_SET_VIDEO_STREAM_FORMAT_EX(EngineHandle handle, uint32_t stream, uint32_t fourCc, uint32_t width,
                                            uint32_t height, double frameRate) {
  const FrameFormat format = {fourCc, width, height, frameRate};
  return With<QueuedFileWriter>(handle, [&](auto& file) { return file.SetVideoStream(stream, format); });
}

bool LUMSDK_FILE_SET_VIDEO_ASPECT(EngineHandle handle, uint32_t stream, uint32_t x, uint32_t y) {
  return With<QueuedFileWriter>(handle, [&](auto& file) { return file.SetVideoAspect(stream, x, y); });
}

bool LUMSDK_FILE_SET_AUDIO_STREAM_FORMAT_EX(EngineHandle handle, uint32_t stream, uint32_t audioFormat,
                                            uint32_t channels, uint32_t bitsPerSample, uint32_t sampleRate) {
  const PcmFormat pcm = {channels, bitsPerSample, sampleRate};
  return With<QueuedFileWriter>(handle, [&](auto& file) { return file.SetAudioStream(stream, audioFormat, pcm); });
}

bool LUMSDK_FILE_SET_AAC_CORE(EngineHandle handle, uint32_t stream, const AacCore& core) {
  return With<QueuedFileWriter>(handle, [&](auto& file) { return file.SetAacCore(stream, core); });
}

bool LUMSDK_FILE_GET_PHYSICAL_OBJECT(EngineHandle handle, void** object) {
  return With<QueuedFileWriter>(handle, [&](auto& file) { return file.GetPhysicalObject(object); });
}

bool LUMSDK_FILE_SET_FAILSAFE_DURATION(EngineHandle handle, uint64_t duration) {
  return With<QueuedFileWriter>(handle, [&](auto& file) { return file.SetFailsafeDuration(duration); });
}

bool LUMSDK_FILE_SET_VIDEO_STREAM_BUFFER_EX(EngineHandle handle, uint32_t stream, const Packet& packet) {
  return stream < StreamsOfAKind &&
         With<QueuedFileWriter>(handle, [&](auto& file) { return file.Enqueue(stream, packet); });
}

bool LUMSDK_FILE_SET_AUDIO_STREAM_BUFFER_EX(EngineHandle handle, uint32_t stream, const Packet& packet) {
  return stream < StreamsOfAKind &&
         With<QueuedFileWriter>(handle, [&](auto& file) { return file.Enqueue(FirstAudioTrack + stream, packet); });
}

bool LUMSDK_FILE_SET_METADATA(EngineHandle handle, const uint8_t* data, uint32_t length, uint64_t time) {
  const Packet packet = {const_cast<uint8_t*>(data), length, /*keyFrame=*/1, time, time}; // only read
  return With<QueuedFileWriter>(handle, [&](auto& file) { return file.Enqueue(MetadataTrack, packet); });
}

bool LUMSDK_FILE_SET_METADATA_HEADER(EngineHandle handle, const MetadataHeader& header) {
  return With<QueuedFileWriter>(handle, [&](auto& file) { return file.SetMetadataHeader(header, /*wide=*/false); });
}

bool LUMSDK_FILE_SET_METADATA_HEADER_W(EngineHandle handle, const MetadataHeader& header) {
  return With<QueuedFileWriter>(handle, [&](auto& file) { return file.SetMetadataHeader(header, /*wide=*/true); });
}

FileOpening WaitForFile(EngineHandle handle, std::chrono::milliseconds limit) {
  FileOpening state = FileOpening::Failed;
  With<QueuedFileWriter>(handle, [&](auto& file) {
    state = file.WaitForFile(limit);
    return true;
  });
  return state;
}

void AwaitRoom(EngineHandle handle) {
  With<QueuedFileWriter>(handle, [](auto& file) {
    file.AwaitRoom();
    return true;
  });
}

bool IsFileFull(EngineHandle handle) {
  return With<QueuedFileWriter>(handle, [](auto& file) { return file.IsFull(); });
}

bool DiscardFile(EngineHandle handle) {
  return With<QueuedFileWriter>(handle, [](auto& file) { return file.Discard(); });
}

} // namespace orva
