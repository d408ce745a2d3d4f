// This is the component of a FileSourceName, and its calls.
#include "companions/log.h"
#include "engine/codecs/hardware.h"
#include "engine/file/frame_numbers.h"
#include "engine/file/track_player.h"
#include "engine/source/copied_audio.h"
#include "engine/source/presenting_component.h"
#include "platform/leavable_thread.h"

namespace orva {
namespace {

using namespace source;
using Files = std::vector<std::shared_ptr<SourceFile>>;

// The members of a synchronized recording share a time line, and one that began later must stay later. Files whose
// times have nothing to do with each other start together.
void AlignOrigins(const Files& files) {
  constexpr int64_t LongestDelay = 60 * TicksPerSecond;
  const int64_t earliest = std::ranges::min(files, {}, &SourceFile::Origin)->Origin();
  for (const auto& file : files)
    if (const int64_t delay = file->Origin() - earliest; delay && delay <= LongestDelay) file->SetOrigin(earliest);
}

class FileSource final : public PresentingComponent, public std::enable_shared_from_this<FileSource> {
 public:
  FileSource(Files files, const FileSourceRecord& record, const SourceVariant& variant);

  bool Run() override { return Run(std::nullopt); }
  void Stop() override { clock.Stop(); }
  void Close() override;

  bool Run(const std::optional<PlayRange>& range);
  bool Seek(int64_t position, PositionUnit unit);
  int64_t Position(PositionUnit unit);
  int64_t Length(MediaLength kind);
  bool ReadPacket(StreamKind kind, uint64_t number, FilePacket* out);

  const Files files;
  std::vector<FileDescription> descriptions; // of what is delivered
  PlayClock clock;

 private:
  bool StartThreads();

  const std::shared_ptr<void> context;
  std::vector<std::unique_ptr<TrackPlayer>> players;
  FrameNumbers frameNumbers;
  // In live recordings, several frames may have the same time. A host that steps through them is at the one that it
  // asked for.
  std::mutex soughtLock;
  std::pair<int64_t, uint64_t> soughtFrame = {NoTime, 0}; // its time and number

  std::mutex threadLock; // guards the next two
  std::vector<platform::LeavableThread> threads;
  bool isClosed = false;

  std::mutex packetLock; // guards the readers
  std::optional<NumberedPackets> packetReaders[TrackKinds];
};

FileSource::FileSource(Files opened, const FileSourceRecord& record, const SourceVariant& variant)
    : files(std::move(opened)), context(record.context), frameNumbers(files[0]) {
  // Frame threads would hold back the newest frames of a growing file, and a set keeps the cores busy as it is.
  using Threads = VideoDecoder::Threads;
  const Threads decoding = files.size() > 2 ? Threads::One : files[0]->IsGrowing() ? Threads::Slices : Threads::Frames;
  for (uint32_t index = 0; index < files.size(); ++index) {
    presenters.push_back(std::make_unique<Presenter>(record.files[index].window,
                                                     variant.isStereo ? record.rightEyeWindow : SourceWindow()));
    FrameShape shape; // each half of a stereo frame is an upright picture
    if (files[index]->Video() && !variant.isStereo)
      shape = ShapeOf(files[index]->Header(), files[index]->Description().video);
    presenters.back()->SetPixelAspect(shape.pixelAspect);
    FileDescription& description = descriptions.emplace_back(files[index]->Description());
    description.video = shape.Upright(description.video);
    description.pixelAspect = shape.pixelAspect;
    description.isTurned = shape.isTransposed;
    const auto setup = [&](SampleCallback callback) {
      return TrackSetup{files[index], clock, *presenters[index], callback, context.get(), index, shape};
    };
    if (files[index]->Video())
      players.push_back(MakeVideoPlayer(setup(record.videoCallback), variant.vendor, decoding, variant.isStereo));
    if (files[index]->Audio()) players.push_back(MakeAudioPlayer(setup(record.audioCallback)));
  }
}

bool FileSource::StartThreads() {
  const std::lock_guard guard(threadLock);
  try {
    while (!isClosed && threads.size() < players.size()) {
      TrackPlayer& player = *players[threads.size()];
      threads.emplace_back(player.ThreadName(), [self = shared_from_this(), &player] { player.Run(); });
    }
  } catch (const std::system_error& error) {
    CompanionLog("File source: no thread: %s", error.what());
    return false;
  }
  return !isClosed;
}

void FileSource::Close() {
  clock.Close();
  std::unique_lock guard(threadLock);
  isClosed = true;
  std::vector<platform::LeavableThread> ending = std::move(threads);
  guard.unlock();
  if (const platform::LeavableThread counting = frameNumbers.Close()) ending.push_back(counting);
  for (const auto& presenter : presenters) presenter->audio->Close(); // a player may be waiting for its device
  platform::JoinAll(ending);
  ClosePresenters();
}

bool FileSource::Run(const std::optional<PlayRange>& range) {
  if (!StartThreads()) return false;
  clock.Run(range);
  return true;
}

bool FileSource::Seek(int64_t position, PositionUnit unit) {
  position = std::max<int64_t>(position, 0);
  const std::optional<int64_t> time = unit == PositionUnit::Ticks ? position : frameNumbers.TimeOf(uint64_t(position));
  if (!time || !StartThreads()) return false;
  const int64_t start = std::clamp<int64_t>(*time, 0, Length(MediaLength::Duration));
  clock.Seek(start);
  const std::lock_guard guard(soughtLock);
  soughtFrame = {unit == PositionUnit::Frames ? start : NoTime, uint64_t(position)};
  return true;
}

int64_t FileSource::Position(PositionUnit unit) {
  const int64_t time = clock.Position(Length(MediaLength::Duration));
  if (unit == PositionUnit::Ticks) return time;
  const uint64_t last = frameNumbers.FrameAt(time);
  const std::lock_guard guard(soughtLock);
  return int64_t(time == soughtFrame.first ? std::min(last, soughtFrame.second) : last);
}

int64_t FileSource::Length(MediaLength kind) {
  if (kind != MediaLength::Duration) return files[0]->Length(kind);
  int64_t longest = 0;
  for (const auto& file : files) longest = std::max(longest, file->Duration());
  return longest;
}

bool FileSource::ReadPacket(StreamKind kind, uint64_t number, FilePacket* out) {
  const std::lock_guard guard(packetLock);
  std::optional<NumberedPackets>& reader = packetReaders[size_t(kind)];
  if (!reader) reader.emplace(files[0], kind);
  const SourcePacket* packet = number < files[0]->PacketCount(kind) ? reader->Get(number) : nullptr;
  if (!packet) return false;
  SourcePacket copy = packet->Share();
  if (kind == StreamKind::Audio) MakeSelfContained(*files[0]->Audio(), copy);
  out->bytes.assign(copy.Data().begin(), copy.Data().end());
  out->isKeyFrame = packet->IsKeyFrame();
  out->pts = packet->Pts();
  out->dts = packet->Dts();
  out->duration = packet->Duration();
  return true;
}

// This is for calls that cannot fail on a file source.
template <class Call>
bool OnSource(EngineHandle handle, Call call) {
  return With<FileSource>(handle, [&](FileSource& source) {
    call(source);
    return true;
  });
}

} // namespace

void* FindGrowingFile(const std::string& path) { return containers::GrowingFiles::All().FindAt(path); }
bool IsGrowing(void* growingFile) { return containers::GrowingFiles::All().Find(growingFile) != nullptr; }

// The files are opened here and not in Open, to tell a bad file from other failures. Callers need not try other
// indexes.
EngineHandle LUMSDK_CREATE(const char* name, uint32_t index, const FileSourceRecord& record) {
  bool isFileRefused = false;
  const auto factory = [&](const ComponentRequest& request, const FileSourceRecord&) -> std::shared_ptr<Component> {
    const std::optional<FileSourceName> source = FileSourceName::Read(request.name);
    if (!source || record.files.empty()) return nullptr;
    const SourceVariant& variant = source->variant;
    if (variant.vendor != Vendor::Software && !HasGraphicsCard(variant.vendor)) {
      CompanionLog("LUMSDK_CREATE( %s ) FAIL!! THIS MACHINE HAS NO GRAPHICS CARD FOR IT", name);
      return nullptr;
    }
    Files files;
    for (const FileSourceRecord::File& file : record.files) {
      const auto shared = FirstFileOf(record.sharedSource);
      if ((isFileRefused = !files.emplace_back(shared ? shared : SourceFile::Open(file.location)))) return nullptr;
    }
    AlignOrigins(files);
    return std::make_shared<FileSource>(std::move(files), record, variant);
  };
  const EngineHandle handle = CreateComponent(name, index, record, factory);
  return isFileRefused ? SourceRefused : handle;
}

std::shared_ptr<SourceFile> source::FirstFileOf(EngineHandle handle) {
  std::shared_ptr<SourceFile> file;
  OnSource(handle, [&](FileSource& source) { file = source.files[0]; });
  return file;
}

bool LUMSDK_FILE_GET_STREAM_FORMATS(EngineHandle handle, uint32_t file, FileDescription* description) {
  return With<FileSource>(handle, [&](FileSource& source) {
    if (file < source.files.size()) *description = source.descriptions[file];
    return file < source.files.size();
  });
}

bool LUMSDK_FILE_GET_MEDIA_LENGTH(EngineHandle handle, int64_t* length, MediaLength kind) {
  return OnSource(handle, [&](FileSource& source) { *length = source.Length(kind); });
}

bool LUMSDK_FILE_GET_METADATA_HEADER_EX(EngineHandle handle, FileHeader* header) {
  return OnSource(handle, [&](FileSource& source) { *header = source.files[0]->Header(); });
}

bool LUMSDK_FILE_GET_VIDEO_STREAM_BUFFER(EngineHandle handle, uint64_t number, FilePacket* packet) {
  return With<FileSource>(handle, [&](auto& source) { return source.ReadPacket(StreamKind::Video, number, packet); });
}

bool LUMSDK_FILE_GET_AUDIO_STREAM_BUFFER(EngineHandle handle, uint64_t number, FilePacket* packet) {
  return With<FileSource>(handle, [&](auto& source) { return source.ReadPacket(StreamKind::Audio, number, packet); });
}

bool LUMSDK_FILE_GET_METADATA(EngineHandle handle, uint64_t number, FilePacket* packet) {
  return With<FileSource>(handle, [&](auto& source) { return source.ReadPacket(StreamKind::Data, number, packet); });
}

bool LUMSDK_FILE_RUN_RANGE(EngineHandle handle, const PlayRange& range) {
  return With<FileSource>(handle, [&](auto& source) { return range.start >= 0 && source.Run(range); });
}

bool LUMSDK_PAUSE(EngineHandle handle) {
  return OnSource(handle, [](FileSource& source) { source.clock.Pause(); });
}

bool LUMSDK_FILE_IS_RUNNING(EngineHandle handle) {
  return With<FileSource>(handle, [](auto& source) { return source.clock.IsRunning(); });
}

bool LUMSDK_FILE_SET_LOOP_COUNT(EngineHandle handle, int32_t count) {
  return OnSource(handle, [&](FileSource& source) { source.clock.SetLoops(count); });
}

bool LUMSDK_FILE_GET_MEDIA_POSITION(EngineHandle handle, int64_t* position, PositionUnit unit) {
  return With<FileSource>(handle, [&](FileSource& source) {
    if (unit == PositionUnit::Frames && !source.files[0]->Video()) return false;
    *position = source.Position(unit);
    return true;
  });
}

bool LUMSDK_FILE_SET_MEDIA_POSITION(EngineHandle handle, int64_t position, PositionUnit unit) {
  return With<FileSource>(handle, [&](auto& source) { return source.Seek(position, unit); });
}

bool LUMSDK_FILE_IS_STILL_SEEKING(EngineHandle handle, std::chrono::milliseconds patience) {
  return With<FileSource>(handle, [&](auto& source) { return source.clock.IsStillSeeking(patience); });
}

bool LUMSDK_FILE_SET_MEDIA_PLAYBACK_RATE(EngineHandle handle, double rate) {
  return rate >= SlowestPlayback && rate <= FastestPlayback &&
         OnSource(handle, [&](FileSource& source) { source.clock.SetRate(rate); });
}

bool LUMSDK_FILE_GET_MEDIA_PLAYBACK_RATE(EngineHandle handle, double* rate) {
  return OnSource(handle, [&](FileSource& source) { *rate = source.clock.Rate(); });
}

} // namespace orva
