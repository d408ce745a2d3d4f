#include "broadcast/client/stream_recording.h"

#include "core/api/failure.h"
#include "core/runtime/log.h"
#include "core/video_format.h"
#include "engine/containers/audio_framing.h"
#include "include/orva/media.h"
#include "platform/time_until.h"

namespace orva::client {
namespace {

constexpr bool IsAac(uint32_t format) { return format == audio::Aac || format == audio::AacAdts; }

// Each frame of these states its channels, and players follow it.
constexpr bool HasFreeChannels(uint32_t format) {
  return format == audio::Ac3 || format == audio::Mp2 || format == audio::Mp3;
}

// Returns whether a file that was made for one format can go on with the audio of another.
bool HoldsAudioOf(const NetworkFormat& file, const NetworkFormat& format) {
  if (!format.pcm.IsSet()) return true; // there is none to write
  PcmFormat held = file.pcm;
  if (held.IsSet() && HasFreeChannels(format.audioFormat)) held.channels = format.pcm.channels;
  return format.audioFormat == file.audioFormat && format.pcm == held;
}

// Returns the received format if the files can hold it. What the source has decoded is compressed again.
uint32_t AudioToWrite(const FileTarget& target, uint32_t videoFormat, const NetworkFormat& format) {
  const auto fit = [&](uint32_t wanted) { return FileSink::FitAudioFormat(target, videoFormat, wanted); };
  const uint32_t asReceived = fit(format.isAudioDecoded ? audio::Aac : format.audioFormat);
  return !format.pcm.IsSet() || FileSink::CanHoldAudio(target, asReceived, format.pcm) ? asReceived : fit(audio::Aac);
}

struct Failure {
  std::string fileName;
  uint32_t code;
};

// The sink reports a refused packet on the writing thread, which holds the recording's lock, so the report is held
// back. It reports a lost file on that file's thread, when the recording may be gone.
thread_local std::vector<Failure>* heldFailures = nullptr;

class HeldFailures {
 public:
  HeldFailures() { heldFailures = &failures; }
  ~HeldFailures() { heldFailures = nullptr; }
  const std::vector<Failure>& Release() {
    heldFailures = nullptr;
    return failures;
  }

 private:
  std::vector<Failure> failures;
};

} // namespace

StreamRecording::StreamRecording(const std::shared_ptr<ClientCallbacks>& host, uint32_t stream)
    : host(host),
      stream(stream),
      files({.done = [host, stream](const char* name) { host->CallEvenWhenClosed(host->recordDone, stream, name); },
             .failure =
                 [host, stream](const char* name, uint32_t code) {
                   if (heldFailures) return heldFailures->push_back({name, code});
                   host->CallEvenWhenClosed(host->recordFailed, stream, name, code);
                 }}) {}

template <class Work>
void StreamRecording::WhileActive(Work work) {
  WithLock([&] {
    if (active) work();
  });
}

template <class Work>
void StreamRecording::WithLock(Work work) {
  HeldFailures held;
  {
    const std::lock_guard guard(lock);
    work();
  }
  for (const Failure& failure : held.Release())
    host->Call(host->recordFailed, stream, failure.fileName.c_str(), failure.code);
}

void StreamRecording::SetFormat(const NetworkFormat& newFormat) {
  WithLock([&] {
    ReleaseAudio(WaitingAudio::Always);
    const bool wasHeld = active && HoldsAudioOf(active->format, format);
    format = newFormat;
    if (active && !(wasHeld && HoldsAudioOf(active->format, format))) active->takesAudio = FitAudio();
  });
}

void StreamRecording::Interrupt() {
  WithLock([&] {
    ReleaseAudio(WaitingAudio::Always);
    ++run;
  });
}

void StreamRecording::Detach() {
  const std::lock_guard guard(lock);
  Close();
  audio.Clear();
  format = {};
}

// ---- Start and stop

// This sets the recording up for the current format. The result is empty when the format can't be recorded.
std::optional<FileStreams> StreamRecording::Prepare() {
  if (format.width && !format.videoCodec && !format.isRaw) return std::nullopt;
  const uint32_t videoFormat = format.isRaw ? video::Raw : VideoFormatOf(format.videoCodec);
  active->format = format;
  active->writtenAudio = AudioToWrite(active->request.target, videoFormat, format);
  active->takesAudio = FitAudio();
  if (!active->takesAudio) return std::nullopt;
  WriteLog("CAVShareReceiver::StartRecord( [%08X, %d, %d, %2.3f], [%08X %d %d %d] )", videoFormat, format.width,
           format.height, format.frameRate, format.audioFormat, format.pcm.channels, format.pcm.bitsPerSample,
           format.pcm.sampleRate);
  return FileStreams{.flags = ORVA_RECORD_FILE | (format.width ? 0 : uint32_t(ORVA_RECORD_AUDIO_ONLY)),
                     .format = {.colorSpace = format.ColorSpace(),
                                .width = format.width,
                                .height = format.height,
                                .frameRate = format.frameRate,
                                .channels = format.pcm.channels,
                                .bitsPerSample = format.pcm.bitsPerSample,
                                .sampleRate = format.pcm.sampleRate},
                     .videoFormat = videoFormat,
                     .audioFormat = active->writtenAudio};
}

// Converts the received audio to that of the file, if need be. Returns false when that isn't possible.
bool StreamRecording::FitAudio() {
  const uint32_t received = format.audioFormat, written = active->writtenAudio;
  if (active->transcoder) active->transcoder->Drain();
  active->transcoder.reset();
  const bool isHeld = HoldsAudioOf(active->format, format), hasVideo = active->format.width != 0;
  const bool keepsPace = written != audio::Pcm || !hasVideo; // PCM has to be kept in step with the video
  const bool isCopied = (written == received && keepsPace) || (IsAac(written) && IsAac(received));
  if (!format.pcm.IsSet() || (isHeld && isCopied)) return true;
  const bool isDescribed = HasFreeChannels(received) || received == audio::AacAdts; // by its frames, for the decoder
  if (!isHeld && !(active->format.pcm.IsSet() && isDescribed)) return false;
  active->transcoder = std::make_unique<AudioTranscoder>(active->format.pcm, files, stream);
  return active->transcoder->Open(received, written);
}

// The reception needs the lock, so the disk is waited for without it.
Status StreamRecording::Start(const RecordRequest& request) {
  const std::lock_guard turn(starts);
  std::unique_lock guard(lock);
  Close();
  if (format == NetworkFormat{}) return Fail(status::WrongState, "stream %u is not connected", stream);
  active = {request, format, std::make_unique<SourceTimeline>(format.frameRate, format.width != 0)};
  const std::optional<FileStreams> streams = Prepare();
  if (!streams || !files.Open(request.target, *streams)) {
    Close();
    return streams ? Fail(status::Failed, "the file \"%s\" can't be created", request.target.file.name)
                   : Fail(status::Failed, "the codec of stream %u can't be recorded", stream);
  }
  const SourceTimeline* const begun = active->timeline.get();
  guard.unlock();
  const bool areOpen = files.WaitUntilOpen();
  guard.lock();
  const bool isCurrent = active && active->timeline.get() == begun;
  if (isCurrent && areOpen) active->timeline->Arm(); // only now, since a packet would replace an older file
  if (areOpen) return status::Success;
  if (isCurrent) Close();
  return Fail(status::Failed, "the file \"%s\" can't be created", request.target.file.name);
}

void StreamRecording::Close() {
  const auto close = [this] {
    // The audio of the last frames still waits for the next ones.
    if (active) ReleaseAudio(audio.IsAlone() ? WaitingAudio::Always : EndOfFrames());
    if (active && active->transcoder) active->transcoder->Drain();
    if (std::exchange(active, std::nullopt)) (void)files.Close();
  };
  if (heldFailures) return close();
  const HeldFailures unreported; // The result of the close tells of these failures.
  close();
}

Status StreamRecording::Stop(bool noWait, uint32_t milliseconds) {
  std::unique_lock guard(lock);
  // A callback, or a stop that didn't wait, may have ended the recording while its files are still to be reported.
  const bool wasActive = active.has_value();
  Close();
  const FileSink::Closes closes = files.Close(); // those of the latest close
  guard.unlock();
  Status result = status::Success;
  const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(milliseconds); // for all files
  for (const auto& close : closes)
    if (!noWait && milliseconds && result == status::Success && (wasActive || !close->Wait(0)))
      result = close->WaitForStatus(uint32_t(platform::TimeUntil(end).count()), [this] { return host->IsStuck(); });
  return result;
}

void StreamRecording::Pause(uint64_t now) {
  WhileActive([&] {
    if (audio.IsAlone()) ReleaseAudio(WaitingAudio::Always);
    active->timeline->Pause(now);
  });
}

void StreamRecording::Resume(uint64_t now) {
  WhileActive([&] {
    if (audio.IsAlone()) ReleaseAudio(WaitingAudio::Always); // it belongs into the pause
    active->timeline->Resume(now);
  });
}

void StreamRecording::Segment() {
  WhileActive([&] { files.RequestSegment(); });
}

// ---- Packets

// Video packets carry their own frame size. Everything else is written once, in the file's header, and so is the size
// in that of a DICOM file.
bool StreamRecording::FitsFile() const {
  const NetworkFormat& file = active->format;
  const bool hasSameSize = format.width == file.width && format.height == file.height;
  return format.videoCodec == file.videoCodec && !format.width == !file.width && HoldsAudioOf(file, format) &&
         (hasSameSize || !files.Examination());
}

// The recording ends when the new format can't be recorded.
bool StreamRecording::ContinueInNewFile() {
  const std::optional<FileStreams> streams = Prepare();
  if (!streams) {
    WriteLog("CAVShareReceiver::Record( %d ) FAIL!! THE NEW CODEC CANNOT BE RECORDED", stream);
    const std::string name = active->request.target.file.name;
    Close();
    heldFailures->push_back({name, ORVA_RECORD_FAIL_WRITE});
    return false;
  }
  files.ChangeStreams(*streams);
  active->timeline->SetHasVideo(format.width != 0);
  return true;
}

void StreamRecording::TakeVideo(const ReceivedPacket& received) {
  Packet packet = PacketOf(received.data, received.isKeyFrame, received.dts);
  packet.pts = received.pts;
  WithLock([&] {
    const uint64_t audioEnd = WaitingAudio::EndBefore(packet);
    audio.NoteVideo();
    if (active && received.isKeyFrame && !FitsFile()) {
      ReleaseAudio(audioEnd); // It belongs to the old file.
      if (!ContinueInNewFile()) return;
    }
    if (active && active->timeline->RetimeVideo(run, &packet).place) files.PutVideo(packet);
    ReleaseAudio(audioEnd);
  });
}

void StreamRecording::TakeAudio(const ReceivedPacket& received) {
  WithLock([&] {
    if (active && !format.width && !FitsFile() && !ContinueInNewFile()) return;
    audio.Put(received.data, received.pts);
    ReleaseAudio(format.width ? 0 : WaitingAudio::Always);
  });
}

uint64_t StreamRecording::EndOfFrames() const { return uint64_t(SecondsToTicks(active->timeline->SectionEnd())); }

void StreamRecording::ReleaseAudio(uint64_t end) {
  while (const auto packet = audio.TakeBefore(end)) StampAudio(PacketOf(packet->bytes, true, packet->time));
}

void StreamRecording::StampAudio(Packet packet) {
  if (!active || !active->takesAudio) return;
  const std::optional<SourceTimeline::Place> place = active->timeline->RetimeAudio(run, &packet, audio.IsAlone());
  if (!place) return;
  if (active->transcoder)
    return active->transcoder->Transcode(BytesOf(packet), {.time = place->time, .section = place->section});
  // The writer takes an encoder's priming off the times. The sender has done that already.
  packet.dts += audio::PrimingSamples(format.audioFormat) * TicksPerSecond / format.pcm.sampleRate;
  packet.pts = packet.dts;
  files.PutAudio(0, packet);
}

void StreamRecording::TakeMetadata(int64_t time, Bytes data) {
  WhileActive([&] {
    if (!active->request.recordsMetadata || !format.width) return;
    if (const auto place = active->timeline->PlaceAudio({run, TicksToSeconds(time)}, 0))
      files.PutMetadata(data, place->time);
  });
}

} // namespace orva::client
