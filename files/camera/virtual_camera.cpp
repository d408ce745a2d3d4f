#include "files/camera/virtual_camera.h"

#include "core/api/export.h"
#include "core/audio/audio_mixer.h"
#include "core/feed/frame_fitter.h"
#include "core/runtime/clock.h"
#include "files/camera/ring.h"

#include <utility>

namespace orva {
namespace {

using camera::Ring;

constexpr uint32_t Stages[] = {0, 1, 2};

bool IsCameraFormat(const FrameFormat& format) {
  constexpr uint32_t yuv[] = {color::Yv12, color::I420, color::Nv12, color::Yuy2, color::Uyvy};
  return (IsPackedRgb(format.colorSpace) || std::ranges::count(yuv, format.colorSpace)) &&
         IsPackedFormat(format.colorSpace, format.width, format.height);
}

int64_t TicksOrNow(double seconds) {
  const int64_t ticks = SecondsToTicks(seconds);
  return ticks ? ticks : int64_t(ORVA_QUERY_SYSTEM_TIME());
}

struct Workspace {
  FrameFitter fitter;
  FrameBuffer buffer;
};

} // namespace

struct CAVVirtualCamera::Run {
  explicit Run(const Formats& formats) : formats(formats), mixer(formats.audio) {}

  camera::SlotHeader Header() const {
    const FrameFormat& f = formats.video;
    const ColorSpaceLayout* layout = f.width && f.height ? FindColorSpace(f.colorSpace) : nullptr;
    return {.colorSpace = f.colorSpace,
            .width = f.width,
            .height = f.height,
            .bitsPerPixel = layout ? layout->bitsPerPixel : 0,
            .frameRate = f.frameRate,
            .frameNumber = video.Count(),
            .videoTime = video.Time(),
            .videoCapacity = uint32_t(FrameBytes(f.colorSpace, f.width, f.height)),
            .channels = formats.audio.channels,
            .bitsPerSample = formats.audio.bitsPerSample,
            .sampleRate = formats.audio.sampleRate,
            .blockNumber = audio.Count(),
            .audioTime = audio.Time(),
            .audioCapacity = BytesPerSecond(formats.audio),
            .length = 0,
            .holdsData = 0};
  }

  void Write(Ring& ring, std::span<const uint8_t> data, int64_t time) {
    int64_t base = 0;
    if (timeBase.compare_exchange_strong(base, time)) base = time;
    ring.Write(data, time - base, [this] { return Header(); });
  }

  // A slot holds a second; a longer block takes several.
  void WriteAudio(PcmBytes pcm, int64_t time) {
    const size_t second = BytesPerSecond(formats.audio);
    for (size_t done = 0; done < pcm.size(); done += second, time += TicksPerSecond)
      Write(audio, pcm.subspan(done, std::min(second, pcm.size() - done)), time);
  }

  // A feeding thread takes the workspace out while it uses it; a second one at the same time makes its own.
  std::unique_ptr<Workspace> SwapWorkspace(std::unique_ptr<Workspace> other) {
    const std::lock_guard guard(workspaceLock);
    return std::exchange(workspace, std::move(other));
  }

  const Formats formats;
  Ring video{Ring::Video}, audio{Ring::Audio};
  std::atomic<int64_t> timeBase = 0; // the time of the first data of either stream

  std::mutex workspaceLock;
  std::unique_ptr<Workspace> workspace;

  std::mutex audioLock; // guards the next two
  PcmConverter converter;
  AudioMixer mixer;
};

// ---- Properties, start and stop

Status CAVVirtualCamera::SetVideoProperty(const FrameFormat& format) {
  const std::lock_guard guard(lock);
  formats.video = format;
  return SuccessIf(IsCameraFormat(format) && format.frameRate != 0, status::InvalidArgument);
}

Status CAVVirtualCamera::SetAudioProperty(const PcmFormat& format) {
  const std::lock_guard guard(lock);
  formats.audio = format;
  return SuccessIf(format.IsValid(), status::InvalidArgument);
}

CAVVirtualCamera::Formats CAVVirtualCamera::GetFormats() const {
  const std::lock_guard guard(lock);
  return formats;
}

Status CAVVirtualCamera::Start() {
  const Formats wanted = GetFormats();
  const bool hasVideo = wanted.video.width && wanted.video.height, hasAudio = wanted.audio.IsSet();
  if ((hasVideo && !IsCameraFormat(wanted.video)) || (hasAudio && !wanted.audio.IsValid()))
    return Logged(status::InvalidArgument, "CAVVirtualCamera::Start() FAIL!! A FORMAT WAS REFUSED");
  std::unique_lock guard(lock);
  run.reset(); // its rings would be in the way
  guard.unlock();
  const auto next = std::make_shared<Run>(wanted);
  const camera::SlotHeader empty = next->Header();
  if ((hasVideo && !next->video.Open(number, empty.videoCapacity, empty)) ||
      (hasAudio && !next->audio.Open(number, empty.audioCapacity, empty))) {
    Destroy();
    return status::NoMemory;
  }
  guard.lock();
  run = next;
  return status::Success;
}

void CAVVirtualCamera::Destroy() {
  {
    const std::lock_guard guard(lock);
    run.reset();
    formats = {};
  }
  snapshots.Clear();
}

std::shared_ptr<CAVVirtualCamera::Run> CAVVirtualCamera::VideoRun() const {
  const std::lock_guard guard(lock);
  return run && run->video.IsOpen() ? run : nullptr;
}

std::shared_ptr<CAVVirtualCamera::Run> CAVVirtualCamera::AudioRun() const {
  const std::lock_guard guard(lock);
  return run && run->audio.IsOpen() ? run : nullptr;
}

// ---- Video

bool CAVVirtualCamera::HasOverlays() const {
  return std::ranges::any_of(Stages, [this](uint32_t stage) { return HasActiveObjects(stage); });
}

Status CAVVirtualCamera::SetVideoUncompressionBuffer(const FedFrame& fed, double seconds) {
  const std::shared_ptr<Run> current = VideoRun();
  if (!current) return status::NotUsable;
  CheckedFrame source;
  if (!CheckFedFrame(fed, &source))
    return Logged(status::InvalidArgument,
                  "CAVVirtualCamera::SetVideoUncompressionBuffer() FAIL!! THE FRAME DOES NOT FIT ITS BUFFER");
  const int64_t time = TicksOrNow(seconds);
  const FrameFormat& format = current->formats.video;
  PackedFrame frame = {format.colorSpace, format.width, format.height, const_cast<uint8_t*>(fed.data)};
  const bool isReady = source.IsPlain() && fed.colorSpace == format.colorSpace && source.planes.width == format.width &&
                       source.planes.height == format.height && fed.length == frame.Length();
  std::unique_ptr<Workspace> work;
  if (!isReady || HasOverlays()) {
    if (!(work = current->SwapWorkspace(nullptr))) work = std::make_unique<Workspace>();
    frame = work->buffer.Hold(format.colorSpace, format.width, format.height);
    // From RGB to RGB the rows keep their order in memory, as they do for a frame that is ready.
    const FrameView target = IsPackedRgb(fed.colorSpace)
                                 ? PlanesInMemory(frame.colorSpace, frame.width, frame.height, frame.data)
                                 : frame.Planes();
    if (!work->fitter.Fit(source, target)) return status::Failed;
    for (const uint32_t stage : Stages) Blend(frame, stage, TicksToSeconds(time));
  }
  snapshots.Serve(frame);
  current->Write(current->video, {frame.data, frame.Length()}, time);
  if (work) current->SwapWorkspace(std::move(work));
  return status::Success;
}

Status CAVVirtualCamera::Snapshot(const SnapshotJob& job) {
  return VideoRun() ? snapshots.Order(job) : status::NotUsable;
}

// ---- Audio

Status CAVVirtualCamera::SetAudioUncompressionBuffer(const PcmFormat* format, PcmBytes pcm, double seconds) {
  const std::shared_ptr<Run> current = AudioRun();
  if (!current) return status::NotUsable;
  if (pcm.empty() || (format && !format->IsSet())) return status::InvalidArgument;
  const PcmFormat& own = current->formats.audio;
  const std::lock_guard guard(current->audioLock);
  if (const Status failure = current->converter.Convert(&pcm, format ? *format : own, own)) return failure;
  current->WriteAudio(pcm, TicksOrNow(seconds));
  return status::Success;
}

Status CAVVirtualCamera::SetAudioMxMixingUncompressionBuffer(uint32_t input, const PcmFormat* format, PcmBytes pcm) {
  const std::shared_ptr<Run> current = AudioRun();
  if (!current) return status::NotUsable;
  if (pcm.empty() || (format && !format->IsSet()) || input >= AudioMixer::Inputs) return status::InvalidArgument;
  const std::lock_guard guard(current->audioLock);
  return current->mixer.Add(input, pcm, format ? *format : current->formats.audio);
}

Status CAVVirtualCamera::SetAudioMxUncompressionBuffer(double seconds) {
  const std::shared_ptr<Run> current = AudioRun();
  if (!current) return status::NotUsable;
  const std::lock_guard guard(current->audioLock);
  current->WriteAudio(current->mixer.Mix(), TicksOrNow(seconds));
  return status::Success;
}

} // namespace orva
