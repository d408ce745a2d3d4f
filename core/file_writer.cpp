/*
 * Writes video, sound and metadata samples through the engine's renderer and can split a recording
 * into a chain of files. Create settles name, container and formats and opens the renderer. Unless
 * samples are passed through, the video and sound calls then check whether a new file is due, and
 * PlaceInFile turns the sample's time into one within the file by the clock of its stream. Closing
 * moves the renderer handle into a job with a thread of its own, so that the next file can open
 * while the last is being finished. Clocks and counters have no lock, so input calls must not
 * overlap.
 */
#include "core/file_writer.h"

#include "core/clock.h"
#include "core/configuration.h"
#include "core/disc_drive.h"
#include "core/encoder.h"
#include "core/log.h"
#include "core/open_files.h"

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <cstring>
#include <filesystem>
#include <mutex>
#include <thread>

namespace orva {
namespace {

constexpr uint32_t Instances = 64; // indexes that are tried until one is free
constexpr uint32_t NoTimeLimit = 0xFFFFFFFF;
constexpr size_t LongestName = 2047;
constexpr uint64_t Second = 10000000; // of 100 ns

// Zero and negative offsets or durations give 0 ticks; 0.5 s gives 5000000.
uint64_t Ticks(double seconds) { return seconds > 0 ? uint64_t(seconds * double(Second)) : 0; }

// The four containers whose muxed bytes can be called back.
bool CanCallBack(Container kind) {
  return kind == Container::Mp4 || kind == Container::Flv || kind == Container::Ts || kind == Container::M3u8;
}

// ".TS" and the like: the muxed stream without a file.
bool IsBareEnding(const std::string& name) {
  // Five characters are enough for the longest ending, ".M3U8". Such a name is neither claimed in
  // open_files nor changed for a new segment.
  return name.size() <= 5 && name[0] == '.' && name.find('/') == std::string::npos;
}

struct StreamFourCc {
  uint32_t fourCc, bitsPerPixel;
};
StreamFourCc StreamFormat(uint32_t videoFormat, uint32_t colourSpace) {
  switch (videoFormat) {
    case video::H264:
    case video::H264Stereo:
    case video::H264Vc:
      return {colour::H264, 24};
    case video::Mpeg2:
      return {colour::Mpg2, 24};
    case video::H265:
      return {colour::H265, 24};
    case video::Av1:
      return {colour::Av01, 24};
  }
  const uint32_t raw = RawColourSpace(videoFormat, colourSpace);
  const ColourSpaceLayout* layout = raw == NoColourSpace ? nullptr : FindColourSpace(raw);
  // Zeros mean that no layout is known; SetVideoFormats then leaves the stream out.
  return layout ? StreamFourCc{raw, layout->bitsPerPixel} : StreamFourCc{0, 0};
}

} // namespace

// ---- Closing
// ---------------------------------------------------------------------------------------------------------

// Ties close threads to their writer: the writer may go as soon as the count is 0, the threads keep this alive.
struct CAVFileWriter::PendingCloses {
  std::mutex lock; // guards count
  std::condition_variable changed;
  uint32_t count = 0;

  void Add(int change) {
    {
      const std::lock_guard guard(lock);
      count += uint32_t(change);
    }
    changed.notify_all();
  }
  void WaitForAll() {
    std::unique_lock guard(lock);
    // The count is tested under the lock before sleeping, so a writer without pending closes
    // returns at once and a change made earlier isn't missed.
    changed.wait(guard, [&] { return count == 0; });
  }
};

// Everything that finishing a file needs. It never touches the writer.
struct CAVFileWriter::CloseJob : FileClose {
  std::string name;
  char discDrive;
  EngineHandle renderer;
  Container container;
  platform::LocalTime closeTime;
  DeviceDoneCallback done1, done3;
  RecorderDoneCallback done2;
  std::shared_ptr<PendingCloses> pending;

  std::mutex lock; // guards isDone
  std::condition_variable changed;
  bool isDone = false;

  bool Wait(uint32_t milliseconds) override {
    std::unique_lock guard(lock);
    // A job that finished before the call gives true at once. After a time-out the job runs on,
    // and Wait may be called again.
    const auto finished = [&] { return isDone; };
    if (milliseconds != NoTimeLimit) return changed.wait_for(guard, std::chrono::milliseconds(milliseconds), finished);
    changed.wait(guard, finished);
    return true;
  }

  void Run() {
    // The order matters. The renderer goes first, so that the rename finds a file the engine is
    // done with. The name is released after the rename, so that no other writer can claim it in
    // between. The count falls before Report, so a done callback may still run, with the job's own
    // copies, after the writer's destructor has returned.
    LUMSDK_DESTROY(renderer);
    Rename();
    open_files::Release(name);
    pending->Add(-1);
    Report();
    if (discDrive) disc::CloseFile(discDrive);
    {
      const std::lock_guard guard(lock);
      // Set last: when Wait returns true, the rename and the done callbacks are over as well.
      isDone = true;
    }
    changed.notify_all();
  }

  void Rename() const {
    // Create has already filled the '$' placeholders with the opening time; '%' takes the closing
    // time. Opened at 9 and closed at 10, "cap$h%h.ts" is written as "cap09%h.ts" and ends as
    // "cap0910.ts". If the move fails, the recording keeps the name it was written under.
    const std::string finalName = ExpandTime(name, '%', closeTime);
    if (container == Container::Jux || finalName == name) return;
    const bool moved = platform::MoveFileWithoutReplacing(name, finalName);
    WriteLog(moved ? "FileCloseThread( %s )" : "FileCloseThread( %s ) FAIL!!", finalName);
  }

  // The host hears the name under which it started the file.
  void Report() const {
    if (done1.function) done1.function(done1.handle, done1.number, name.c_str(), done1.user);
    if (done2.function) done2.function(done2.number, name.c_str(), done2.user);
    if (done3.function) done3.function(done3.handle, done3.number, name.c_str(), done3.user);
  }
};

std::shared_ptr<FileClose> CAVFileWriter::HandOff() {
  auto job = std::make_shared<CloseJob>();
  job->name = currentName;
  job->discDrive = discDrive;
  job->renderer = renderer;
  job->container = container;
  job->closeTime = platform::ReadLocalTime();
  job->done1 = done1, job->done2 = done2, job->done3 = done3;
  job->pending = pendingCloses;
  // From here on the job alone owns the handle, and the writer counts as having no open file.
  renderer = NoComponent;
  open_files::MarkFinishing(currentName);
  // Counted before the thread starts; otherwise WaitForAll could see 0 while this job has yet to
  // run.
  pendingCloses->Add(+1);
  try {
    std::thread([job] { job->Run(); }).detach();
  } catch (const std::system_error&) {
    job->Run(); // no thread to be had: the file is finished all the same
  }
  return job;
}

CAVFileWriter::CAVFileWriter() : pendingCloses(std::make_shared<PendingCloses>()) {}

CAVFileWriter::~CAVFileWriter() {
  // This doesn't wait for the file unless a media callback is set. The next line does, and covers
  // the files of earlier segments too.
  Destroy(true, 0, false);
  pendingCloses->WaitForAll();
}

uint32_t CAVFileWriter::Destroy(bool noWait, uint32_t milliseconds, bool log, std::shared_ptr<FileClose>* close) {
  if (log) WriteLog("CAVFileWriter::Destroy()");
  if (close) close->reset();
  uint32_t result = 1;
  if (renderer >= 0) {
    // The renderer was opened with this writer as the context of its callback. The writer must
    // therefore live, and Reset must not clear media1 and media2, until the job has destroyed the
    // renderer; noWait and the time-out don't count in this case.
    const bool callsBack = HasMediaCallback(); // the last bytes come while the file is finished
    const std::shared_ptr<FileClose> job = HandOff();
    const bool waits = callsBack || (!noWait && milliseconds);
    const bool finished = waits && job->Wait(callsBack ? NoTimeLimit : milliseconds);
    if (waits && !finished) result = 0;
    // With noWait or a time-out of 0 the result is 1 although the file may still be in work; the
    // job handed out here lets the caller wait for it later.
    if (close && !finished) *close = job;
  }
  // Runs even when no file was open. It forgets the key, the media callbacks and the stream
  // formats, which have to be set again before the next Create.
  Reset();
  return result;
}

void CAVFileWriter::ResetStreams() {
  std::fill_n(pcmBytes, MaxStreams, 0);
  std::fill_n(videoClocks, MaxStreams, StreamClock());
  std::fill_n(audioClocks, MaxStreams, StreamClock());
  std::fill_n(startReference, MaxStreams, 0);
  metadataClock = {};
  segmentVideoBytes = segmentAudioBytes = 0;
  segmentNumber = 0;
  // With hasFileOrigin false the old fileOrigin no longer counts: the next first sample replaces
  // it.
  segmentRequested = segmentFailed = hasFileOrigin = false;
}

void CAVFileWriter::Reset() {
  ResetStreams();
  currentName.clear();
  encryptionKey.clear();
  hasEncryptionKey = isKeyRefused = false;
  discDrive = 0;
  container = Container::Avi;
  request = {};
  std::fill_n(aacFrameBytes, MaxStreams, 0);
  std::fill_n(streams, MaxStreams, StreamFormat());
  done1 = done3 = {};
  done2 = {};
  media1 = {};
  media2 = {};
}

// ---- Opening
// ---------------------------------------------------------------------------------------------------------

uint32_t CAVFileWriter::SetEncryptionKey(const char* key) {
  constexpr size_t LongestKey = 63;
  hasEncryptionKey = key != nullptr;
  encryptionKey = key ? key : "";
  isKeyRefused = encryptionKey.size() > LongestKey; // a shortened key would be another key: the file is refused instead
  return !isKeyRefused;
}

// The space takes the place of the rest of the name, because EndsWith wants something before the
// ending: "MP4" is looked up as " MP4". With an unknown ending the container becomes Avi and the
// audio format stays as passed. Otherwise the caller's audio format may be overwritten, and the
// sound has to be delivered in the new one.
uint32_t CAVFileWriter::CheckCreateParameters(const char* name, uint32_t* videoFormat, uint32_t* audioFormat) {
  // The name may be nothing but an ending here.
  const bool isKnown = FindContainer(std::string(" ") + (name ? name : ""), &container);
  uint32_t& format = *audioFormat;
  if (isKnown) switch (container) {
      case Container::Avi:
      case Container::Wma:
      case Container::Wav:
      case Container::Dcm:
        format = audio::Pcm;
        break;
      case Container::Mp4:
      case Container::Mov:
      case Container::Asf:
      case Container::Wmv:
        // An MP4 track describes its AAC once in its header, so the frames go in without ADTS
        // headers.
        if (format == audio::AacAdts) format = audio::Aac;
        break;
      case Container::Flv:
      case Container::Ts:
      case Container::M3u8:
        // Transport streams commonly carry AAC with an ADTS header on each frame. PCM is turned
        // into this format too, so the caller has to encode it.
        if (format == audio::Pcm || format == audio::Aac) format = audio::AacAdts;
        break;
      case Container::Mp3:
        format = audio::Mp3;
        break;
      case Container::Jux:
        break;
    }
  WriteLog("CAVFileWriter::CheckCreateParameters( %08X, %08X, %08X ) SUCCESS!!", container, *videoFormat, format);
  return 1;
}

uint32_t CAVFileWriter::Create(const FileRequest& newRequest) {
  // An open file stays as it is: the new request is not looked at, although the result is 1.
  if (renderer >= 0) return 1;
  if (newRequest.name.empty() || newRequest.name.size() > LongestName || isKeyRefused) return 0;
  request = newRequest;
  request.videoStreams = std::min(request.videoStreams, MaxStreams);
  request.audioStreams = std::min(request.audioStreams, MaxStreams);
  nameTemplate = request.name;
  currentName = ExpandTime(nameTemplate, '$', platform::ReadLocalTime());
  // The container comes from the expanded name, and the check of the media callbacks and FindDisc
  // both use it, so these steps must keep their order.
  FindContainer(currentName, &container);
  if (!CanCallBack(container)) media1 = {}, media2 = {};
  if (!FindDisc()) return 0;

  // This also clears the start references, so one that was set before Create would be lost.
  ResetStreams();
  done1 = done3 = {};
  done2 = {};
  renderer = OpenRenderer(request.failSafe, request.wideTransportStream);
  if (renderer < 0) {
    WriteLog("CAVFileWriter::Create( %08X ) FAIL!!", renderer);
    renderer = NoComponent;
    return 0;
  }
  if (request.physicalObject) LUMSDK_FILE_GET_PHYSICAL_OBJECT(renderer, request.physicalObject);
  request.physicalObject = nullptr; // the caller's variable, for this call only
  if (request.failSafe)
    LUMSDK_FILE_SET_FAILSAFE_DURATION(renderer, Ticks(request.failSafeSeconds[0]), Ticks(request.failSafeSeconds[1]));
  const bool isAac = request.audioFormat == audio::Aac || request.audioFormat == audio::AacAdts;
  // The channel counts must be in `streams` before Create. A 0 makes SetAudioStreamBuffer count
  // the bytes it is given.
  for (uint32_t i = 0; i < MaxStreams; ++i) aacFrameBytes[i] = isAac ? AacFrameBytes(streams[i].channels) : 0;
  WriteLog("CAVFileWriter::Create( %08X, %08X ) SUCCESS!!", renderer, container);
  return 1;
}

// A name such as "E:\cap.ts" goes to the disc in drive E when its burning driver is started. False: not on a disc.
bool CAVFileWriter::FindDisc() {
  const std::string& name = currentName;
  const bool hasDrive = name.size() > 3 && name[1] == ':' && name[2] == '\\' && std::isalpha(uint8_t(name[0]));
  discDrive = 0;
  if (!hasDrive || !disc::IsStarted(name[0])) return true;
  // The one case that fails: a started disc drive takes FLV and TS only, so "E:\cap.mp4" is
  // refused there. Ordinary paths return true above with discDrive 0.
  if (container != Container::Flv && container != Container::Ts) return false;
  discDrive = name[0];
  disc::CreateFile(discDrive, name.c_str() + 2);
  return true;
}

// Opens currentName with the key and formats of the record; negative when that can't be done.
EngineHandle CAVFileWriter::OpenRenderer(bool failSafe, bool wide) {
  const bool isFile = !discDrive && !IsBareEnding(currentName);
  // The claim keeps two writers off the same file. It is given back below when opening fails, and
  // otherwise by CloseJob::Run once the file is finished.
  if (isFile && !open_files::Claim(currentName)) return NoComponent;

  std::string name = "Tolvek Brisan File Renderer ";
  name += discDrive ? (container == Container::Flv ? ".FLV" : ".TS") : currentName;
  if (!discDrive && wide && container == Container::Ts) name += "_W";
  // These copies must live until LUMSDK_CREATE has returned, since the record only points into
  // them.
  const std::string playlistFolder = configuration.PlaylistFolder(), playlistName = configuration.PlaylistName();
  RendererRecord record;
  // The condition covers both terms: 0 for a disc or without FR, -1 otherwise.
  record.flag = discDrive || !configuration.FR ? 0 : -1;
  if (discDrive) {
    record.callback = on_process_file_burning_writer_buffer;
    // The letter travels in bits 24 to 31: 'E' is 0x45 and gives 0x45000000, which the callback
    // shifts back. The cast to uint8_t keeps a negative char from filling the higher bits.
    record.context = reinterpret_cast<void*>(uintptr_t(uint8_t(discDrive)) << 24);
  } else if (HasMediaCallback()) {
    record.callback = on_process_file_writer_buffer;
    record.context = this;
  } else {
    record.failSafe = failSafe;
  }
  if (container == Container::M3u8) {
    record.playlistFolder = playlistFolder.empty() ? nullptr : playlistFolder.c_str();
    record.playlistName = playlistName.empty() ? nullptr : playlistName.c_str();
  }

  EngineHandle handle = NoComponent;
  for (uint32_t index = 0; index < Instances && handle < 0; ++index)
    handle = LUMSDK_CREATE(name.c_str(), index, record);
  if (handle >= 0 && PrepareRenderer(handle)) return handle;
  LUMSDK_DESTROY(handle);
  if (isFile) open_files::Release(currentName);
  return NoComponent;
}

bool CAVFileWriter::PrepareRenderer(EngineHandle handle) {
  // Called without a key too, with null. A refusal matters only when there is a key: the file then
  // fails to open instead of being written without it.
  const bool isKeyTaken = LUMSDK_FILE_SET_ENCRYPT_KEY(handle, hasEncryptionKey ? encryptionKey.c_str() : nullptr);
  return (isKeyTaken || !hasEncryptionKey) && SetVideoFormats(handle) && SetAudioFormats(handle);
}

bool CAVFileWriter::SetVideoFormats(EngineHandle handle) {
  constexpr uint32_t StreamFlags = 0x6000000, ConstantRate = 0x8000000, Stereo = 0x20000000;
  uint32_t flags = StreamFlags;
  if (request.flags & (record_flag::VideoTimesFromCount | record_flag::ConstantRateFormat)) flags |= ConstantRate;
  if (request.videoFormat == video::H264Stereo) flags |= Stereo;
  if (IsSoundOnly()) return true;
  for (uint32_t i = 0; i < request.videoStreams; ++i) {
    const CAVBaseS::StreamFormat& format = streams[i];
    // A stream without a size or a known colour space is left out and the file still opens; only a
    // refusal by the engine makes it fail.
    if (!format.width || !format.height) continue;
    // The orva:: is needed, as inside the class the plain name means the type
    // CAVBaseS::StreamFormat.
    const StreamFourCc code = orva::StreamFormat(request.videoFormat, format.colourSpace);
    if (!code.bitsPerPixel) continue;
    if (!LUMSDK_FILE_SET_VIDEO_STREAM_FORMAT_EX(handle, i, code.fourCc, format.width, format.height, code.bitsPerPixel,
                                                format.frameRate, flags, request.streamValue))
      return false;
  }
  return true;
}

bool CAVFileWriter::SetAudioFormats(EngineHandle handle) {
  constexpr uint32_t writable[] = {audio::Pcm, audio::Aac, audio::AacAdts, audio::Mp2, audio::Mp3};
  // With another audio format the file opens without sound streams instead of being refused.
  if (std::find(std::begin(writable), std::end(writable), request.audioFormat) == std::end(writable)) return true;
  for (uint32_t i = 0; i < request.audioStreams; ++i) {
    const CAVBaseS::StreamFormat& format = streams[i];
    if (!format.channels || !format.bitsPerSample || !format.sampleRate) continue;
    if (!LUMSDK_FILE_SET_AUDIO_STREAM_FORMAT_EX(handle, i, request.audioFormat, format.channels, format.bitsPerSample,
                                                format.sampleRate))
      return false;
  }
  return true;
}

int CAVFileWriter::on_process_file_writer_buffer(double time, uint8_t* data, uint32_t length, uint32_t, void* writer) {
  const DeviceMediaCallback& first = static_cast<CAVFileWriter*>(writer)->media1;
  const RecorderMediaCallback& second = static_cast<CAVFileWriter*>(writer)->media2;
  if (first.function) first.function(first.handle, first.number, time, data, length, first.user);
  if (second.function) second.function(second.number, time, data, length, second.user);
  return 1;
}

int CAVFileWriter::on_process_file_burning_writer_buffer(double, uint8_t* data, uint32_t length, uint32_t,
                                                         void* context) {
  const char drive = char(uintptr_t(context) >> 24);
  const int result = disc::WriteFile(drive, data, length);
  if (result != 1)
    WriteLog("on_process_file_burning_writer_buffer( %C, %08X, bytes = %d, returns = %d )", drive,
             uint32_t(uintptr_t(context) & 0xFFFFFF), length, result);
  return 1;
}

// ---- Segments
// --------------------------------------------------------------------------------------------------------

bool CAVFileWriter::SegmentIsDue(const StreamClock& clock, uint64_t time, uint32_t length) const {
  // The file must hold a sample of the deciding stream before it can be cut; otherwise a request
  // or a tiny limit could leave a file without any. Disc recordings are not cut.
  if (discDrive || !clock.blocks) return false;
  if (segmentRequested) return true;
  // The incoming sample is counted in, so the cut comes before the sample that would reach the
  // limit. With a size limit set, segmentSeconds has no effect.
  if (request.segmentKilobytes)
    return segmentVideoBytes + segmentAudioBytes + length >= uint64_t(request.segmentKilobytes) * 1024;
  // Cut at whole multiples from the start of the recording, so that the lengths of the files don't add up to a drift.
  const uint64_t duration = Ticks(request.segmentSeconds);
  // With 60 s the first cut is due 60 s after the start. If the key frame only comes at 61.5 s,
  // the second is still due at 120 s, not at 121.5 s.
  return duration && time >= clock.start && time - clock.start >= (segmentNumber + 1) * duration;
}

// A name that no file of this or an earlier recording has.
std::string CAVFileWriter::NextSegmentName() const {
  // currentName counts as used even when it could not be opened, so the next try after a failure
  // takes another name. When exists() reports an error, the file counts as absent.
  const auto isUsed = [&](const std::string& name) {
    std::error_code error;
    return name == currentName || open_files::IsTaken(name) || std::filesystem::exists(name, error);
  };
  const std::string expanded = ExpandTime(nameTemplate, '$', platform::ReadLocalTime());
  if (expanded != nameTemplate && !isUsed(expanded)) return expanded;
  // Reached when the template has no time in it or the expanded name is taken. For "cap.ts" the
  // first cut gives "cap.1.ts", or "cap.2.ts" if that one is used.
  uint32_t number = segmentNumber + 1;
  while (isUsed(NumberedName(expanded, number))) ++number;
  return NumberedName(expanded, number);
}

// `stamp`: of the sample that opens the new file. False leaves no file open; the next key frame tries again.
bool CAVFileWriter::ContinueInNextSegment(const char* caller, uint64_t stamp) {
  if (renderer >= 0) {
    // Must come before currentName changes, because the job takes the name of the old file from
    // it.
    const std::shared_ptr<FileClose> close = HandOff();
    if (HasMediaCallback()) close->Wait(NoTimeLimit); // the bytes of two files must not mix
  }
  segmentRequested = false;
  if (!IsBareEnding(currentName)) currentName = NextSegmentName();
  renderer = OpenRenderer(false, false);
  // On failure the clocks and segmentNumber stay untouched, so that a later try carries on from
  // the same place in the recording.
  segmentFailed = renderer < 0;
  if (segmentFailed) {
    WriteLog("CAVFileWriter::%s( %08X ) FAIL!!", caller, renderer);
    return false;
  }
  // With blocks at 0 the next sample of a stream counts as the first of the new file. The other
  // fields and pcmBytes stay: transport streams keep their zero, cuts are measured from the start
  // of the recording, and times made from counts run on.
  const auto startFile = [](StreamClock& clock) { clock.blocks = clock.last = clock.end = 0; };
  std::for_each(videoClocks, videoClocks + MaxStreams, startFile);
  std::for_each(audioClocks, audioClocks + MaxStreams, startFile);
  startFile(metadataClock);
  segmentVideoBytes = segmentAudioBytes = 0;
  ++segmentNumber;
  fileOrigin = stamp;
  return true;
}

// ---- Samples
// ---------------------------------------------------------------------------------------------------------

// How far behind the start of the file a stream begins. In the same breath it sets the stream's zero.
uint64_t CAVFileWriter::FirstSampleDelay(StreamClock& clock, uint64_t stamp, uint32_t stream) {
  constexpr uint64_t Overlap = Second / 10;        // sound comes in blocks that may begin before the picture
  constexpr uint64_t AnotherClock = 3600 * Second; // no stream starts an hour late: these times can't be compared
  if (!hasFileOrigin) fileOrigin = stamp, hasFileOrigin = true;
  // The reference is a system time and 0 means none. The delay is then the time that has passed
  // until this first sample arrived, whatever its stamp says. Later files go by stamps alone.
  if (segmentNumber == 0 && startReference[stream]) {
    const uint64_t now = ORVA_QUERY_SYSTEM_TIME();
    return now > startReference[stream] ? now - startReference[stream] : 0;
  }
  if (stamp >= fileOrigin) return stamp - fileOrigin < AnotherClock ? stamp - fileOrigin : 0;
  // If the file begins at 5.00 s and sound at 4.96 s, the base rises by 0.04 s (400000 ticks). The
  // sound up to 5.00 s is placed at 0, and what follows is level with the picture. A stream that
  // begins earlier still keeps its own zero and gets no delay.
  if (fileOrigin - stamp <= Overlap) clock.base += fileOrigin - stamp;
  return 0;
}

// `time` is what the stream's time line says, `stamp` what the owner passed: they differ when times are made from
// counts.
CAVFileWriter::PlacedTime CAVFileWriter::PlaceInFile(StreamClock& clock, uint64_t time, uint64_t stamp, uint32_t stream,
                                                     double offset) {
  const bool isFirst = clock.blocks == 0;
  // A time that steps back is raised to the one before: 4.98 s after 5.00 s counts as 5.00 s.
  if (!isFirst) time = std::max(time, clock.last);
  clock.last = time;
  if (isFirst && segmentNumber == 0) clock.start = time;
  // If the second file opens at 60 s, an MP4 takes 60 s as its base and starts at 0 again, while a
  // transport stream keeps the base of the first file and goes on at 60 s.
  const bool runsOn = container == Container::Ts && segmentNumber > 0; // transport streams keep one time line
  if (isFirst && !runsOn) {
    clock.base = time;
    clock.delay = FirstSampleDelay(clock, stamp, stream);
  }
  const uint64_t relative = time > clock.base ? time - clock.base : 0;
  clock.end = relative + Ticks(offset);
  ++clock.blocks;
  ++clock.recordBlocks;
  return {relative, isFirst ? clock.delay + Ticks(offset) : 0};
}

uint32_t CAVFileWriter::SetVideoStreamBuffer(const uint8_t* data, uint32_t stream, uint32_t length, uint32_t keyFrame,
                                             uint64_t presentationTime, uint64_t decodeTime) {
  if (stream >= MaxStreams) return 0;
  // A file can't start with a picture that needs earlier ones, so after a failed segment the
  // frames are refused until a key frame comes.
  const bool isReopening = segmentFailed && keyFrame;
  if (renderer < 0 && !isReopening) return !segmentFailed;
  if (IsSoundOnly()) return 1;
  if (request.flags & record_flag::PassThrough)
    return uint32_t(LUMSDK_FILE_SET_VIDEO_STREAM_BUFFER_EX(renderer, stream, data, length, keyFrame, 0,
                                                           presentationTime, decodeTime));

  StreamClock& clock = videoClocks[stream];
  // Kept before decodeTime may be replaced below: a time made from a count can't be compared with
  // other streams, the owner's stamp can. The distance to the presentation time is saved for the
  // same reason and added again at the end.
  const uint64_t stamp = decodeTime;
  const uint64_t reordering = presentationTime > decodeTime ? presentationTime - decodeTime : 0; // with B-frames
  const double frameRate = streams[stream].frameRate;
  // Frame 50 at 25 frames per second gets 2 s, or 20000000 ticks. recordBlocks counts over all
  // segments, so these times don't start again with a new file.
  if (request.flags & record_flag::VideoTimesFromCount && frameRate > 0)
    decodeTime = uint64_t(double(clock.recordBlocks) * double(Second) / frameRate);
  if (isReopening || (keyFrame && SegmentIsDue(clock, decodeTime, length)))
    if (!ContinueInNextSegment("SetVideoStreamBuffer", stamp)) return 0;

  const PlacedTime placed = PlaceInFile(clock, decodeTime, stamp, stream, request.videoOffset);
  segmentVideoBytes += length;
  const uint64_t time = container == Container::Avi ? std::max<uint64_t>(placed.time, 1) : placed.time;
  return uint32_t(LUMSDK_FILE_SET_VIDEO_STREAM_BUFFER_EX(renderer, stream, data, length, keyFrame, placed.delay,
                                                         time + reordering, time));
}

uint32_t CAVFileWriter::SetAudioStreamBuffer(const uint8_t* data, uint32_t stream, uint32_t length, uint64_t time) {
  if (stream >= MaxStreams) return 0;
  // Where sound doesn't decide, it can't open a file after a failed segment either: its blocks
  // return 0 until a video key frame has done so.
  const bool decidesSegments = request.flags & record_flag::AudioDecidesSegments || IsSoundOnly();
  const bool isReopening = segmentFailed && decidesSegments;
  if (renderer < 0 && !isReopening) return !segmentFailed;
  if (request.flags & record_flag::PassThrough)
    return uint32_t(LUMSDK_FILE_SET_AUDIO_STREAM_BUFFER_EX(renderer, stream, data, length, 0, time));

  StreamClock& clock = audioClocks[stream];
  const uint64_t stamp = time;
  const uint64_t bytesPerSecond = BytesPerSecond(stream);
  // At 192000 bytes per second, 96000 bytes already written put this block at 0.5 s, or 5000000
  // ticks.
  if (request.flags & record_flag::AudioTimesFromBytes && bytesPerSecond)
    time = uint64_t(double(pcmBytes[stream]) * double(Second) / double(bytesPerSecond));
  if (isReopening || (decidesSegments && SegmentIsDue(clock, time, length)))
    if (!ContinueInNextSegment("SetAudioStreamBuffer", stamp)) return 0;

  const PlacedTime placed = PlaceInFile(clock, time, stamp, stream, request.audioOffset);
  segmentAudioBytes += length;
  // For AAC the PCM size of one frame is added in place of the packed length, so each call has to
  // bring exactly one frame for the count to stay true.
  pcmBytes[stream] += aacFrameBytes[stream] ? aacFrameBytes[stream] : length;
  return uint32_t(LUMSDK_FILE_SET_AUDIO_STREAM_BUFFER_EX(renderer, stream, data, length, placed.delay, placed.time));
}

uint32_t CAVFileWriter::SetMetadata(const uint8_t* data, uint32_t length, uint64_t time, uint32_t type) {
  if (renderer < 0) return !segmentFailed;
  // Must be read before PlaceInFile, which counts the sample.
  const bool isFirst = metadataClock.blocks == 0;
  const PlacedTime placed = PlaceInFile(metadataClock, time, time, 0, 0);
  // This engine call has no parameter for a delay, so the delay is added to the time of every
  // sample, not only the first.
  const uint64_t place = placed.time + metadataClock.delay;
  constexpr uint8_t filler[4] = {};
  if (isFirst && place)
    LUMSDK_FILE_SET_METADATA(renderer, filler, sizeof filler, 0, type); // the track begins with the file
  return uint32_t(LUMSDK_FILE_SET_METADATA(renderer, data, length, place, type));
}

void CAVFileWriter::SetMetadataHeader(const MetadataHeader& header, bool wide) {
  wide ? LUMSDK_FILE_SET_METADATA_HEADER_W(renderer, header) : LUMSDK_FILE_SET_METADATA_HEADER(renderer, header);
}

uint64_t CAVFileWriter::BytesPerSecond(uint32_t stream) const {
  const CAVBaseS::StreamFormat& format = streams[stream];
  // 48000 Hz, 16 bits and 2 channels give 192000. The first factor is widened so that the product
  // can't overflow 32 bits. The result is 0 while a format isn't set, which SetAudioStreamBuffer
  // checks before it divides.
  return uint64_t(format.sampleRate) * format.bitsPerSample * format.channels / 8;
}

uint32_t CAVFileWriter::GetRecordedDuration(uint32_t stream, double* seconds, uint64_t* expectedBytes,
                                            uint64_t* pcm) const {
  // The comparison needs sound timed by bytes and video timed by count or at a constant rate.
  // Otherwise the result is 0 and the output values stay untouched.
  const bool countsBoth = request.flags & record_flag::AudioTimesFromBytes &&
                          request.flags & (record_flag::VideoTimesFromCount | record_flag::ConstantRateFormat);
  const uint32_t videoStream = stream < request.videoStreams ? stream : 0;
  if (!countsBoth || stream >= MaxStreams || streams[videoStream].frameRate <= 0) return 0;
  const uint64_t frames = videoClocks[videoStream].recordBlocks;
  const double duration = double(frames) / streams[videoStream].frameRate;
  if (seconds) *seconds = duration;
  if (expectedBytes) *expectedBytes = uint64_t(duration * double(BytesPerSecond(stream)));
  if (pcm) *pcm = pcmBytes[stream < request.audioStreams ? stream : 0];
  // The values above are filled in whatever is returned here. 500 frames at 25 per second give 20
  // s, 3840000 expected bytes at 192000 per second, and the result 1; with 501 frames it is 0.
  return frames % 20 == 0;
}

} // namespace orva
