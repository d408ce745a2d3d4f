/*
 * Takes the frames of one stream through the steps before and after the host's callback, and
 * remembers the newest frame of each eye for snapshots and diagnostics. Attach, SetFormat and
 * Detach change the state under the lock and begin a new run. The other functions work on a copy
 * of the state, so the lock isn't held while pixels are processed or the host is called. Samples
 * are published with the number of their run.
 */
#include "core/view/decoded_view.h"

namespace orva {
namespace {

constexpr uint32_t StagesBeforeHost[] = {0, 1}, DisplayStage = 2;

} // namespace

void DecodedView::Attach(EngineHandle source, uint32_t stream, bool isStereo) {
  // The settings go to the source before the lock is taken, so frames in progress don't wait for
  // that.
  settings.Attach({source, source, stream});
  const std::lock_guard guard(lock);
  state.source = source;
  state.stream = stream;
  state.isStereo = isStereo;
  BeginRun();
}

void DecodedView::SetFormat(const FrameFormat& video, const PcmFormat& audio) {
  const std::lock_guard guard(lock);
  // A format that isn't packed is replaced by an empty one. Its frames then fail the length check
  // in Prepare and are only offered to the host.
  state.video = IsPackedFormat(video.colorSpace, video.width, video.height) ? video : FrameFormat();
  state.audio = audio;
  BeginRun();
}

void DecodedView::SetPixelAspect(double aspect) {
  overlay.SetPixelAspect(aspect);
  snapshots.SetPixelAspect(aspect);
}

void DecodedView::Detach() {
  settings.Detach();
  const std::lock_guard guard(lock);
  state = {};
  BeginRun();
}

// The caller must hold the lock. The counter isn't reset by Detach: attaching gives run 1, the
// format run 2, detaching 0 and the next attaching 3, so an old number never returns.
void DecodedView::BeginRun() {
  state.run = state.source >= 0 ? ++runs : 0;
  for (NewestSample* newest : {&newestVideo[0], &newestVideo[1], &newestAudio}) newest->Begin(state.run);
}

DecodedView::State DecodedView::Now() const {
  const std::lock_guard guard(lock);
  return state;
}

std::optional<PackedFrame> DecodedView::Prepare(std::span<uint8_t> bytes, double time, Eye eye) {
  const State now = Now();
  const PackedFrame frame = {now.video.colorSpace, now.video.width, now.video.height, bytes.data()};
  if (!now.run) return std::nullopt;
  // Empty input is refused separately, because it would match a format whose length is 0.
  if (bytes.empty() || bytes.size() != frame.Length()) {
    newestVideo[size_t(eye)].Publish(now.run, {}); // The buffer of the previous frame is about to be reused.
    return std::nullopt;
  }
  // The overlays must come after this, or their edges would be deinterlaced along with the video.
  deinterlacing.Apply(frame, eye);
  for (const uint32_t stage : StagesBeforeHost) overlay.Blend(frame, stage, time);
  // Only the address is published, not a copy. This happens before the host's callback, so a
  // snapshot taken from inside it finds this frame.
  newestVideo[size_t(eye)].Publish(now.run,
                                   {frame.colorSpace, frame.width, frame.height, frame.data, frame.Length(), time});
  return frame;
}

// The run is the snapshot queue's number, which PassFrame reads before Prepare. It is not
// State::run.
void DecodedView::Finish(uint64_t run, const PackedFrame& frame, double time, Eye eye, bool isDisplayed) {
  if (snapshots.HasRequests()) {
    FrameBuffer memory;
    // In stereo, requests wait for the right eye and are then served with a copy of the newest
    // left one. A left frame alone serves nothing.
    if (!Now().isStereo)
      snapshots.Serve(run, frame);
    else if (const SourceFrame left = eye == Eye::Right ? CopyNewest(Eye::Left, memory) : SourceFrame(); left.data)
      snapshots.Serve(run, left.Packed(), &frame);
  }
  if (!isDisplayed || !overlay.HasActiveObjects(DisplayStage)) return;
  // Snapshots and diagnostics that come later don't see this stage either.
  newestVideo[size_t(eye)].KeepIn(undisplayed[size_t(eye)]);
  // Blending changes the engine's buffer in place, so the clean frame has to be kept before this.
  overlay.Blend(frame, DisplayStage, time);
}

void DecodedView::KeepAudio(std::span<uint8_t> pcm, double time) {
  if (const uint64_t run = Now().run)
    newestAudio.Publish(run, {.data = pcm.data(), .length = uint32_t(pcm.size()), .time = time});
}

SourceFrame DecodedView::CopyNewest(Eye eye, FrameBuffer& memory) const {
  SourceFrame copy;
  newestVideo[size_t(eye)].Visit([&](const SourceFrame& frame, uint64_t) {
    if (!frame.data) return;
    // The description is copied first, and then its address is replaced by that of the copied
    // pixels. The result points into memory, which must outlive it.
    copy = frame;
    copy.data = memory.Hold(frame.colorSpace, frame.width, frame.height).data;
    std::copy_n(frame.data, frame.length, copy.data);
  });
  return copy;
}

// This works on copies, because encoding takes long, and the snapshot callbacks may ask for another snapshot.
std::optional<Status> DecodedView::SnapshotNow(const SnapshotJob& job) {
  if (!job.IsValid()) return status::InvalidArgument;
  FrameBuffer leftMemory, rightMemory;
  const SourceFrame left = CopyNewest(Eye::Left, leftMemory);
  if (!left.data) return status::NoFormat;
  if (!Now().isStereo) return snapshots.Take(job, left.Packed());
  const SourceFrame right = CopyNewest(Eye::Right, rightMemory);
  // A new frame can arrive between the two copies. If the left eye is from 2.00 and the right one
  // already from 2.04, they don't belong together and the result is empty.
  if (!right.data || right.time != left.time) return std::nullopt;
  const PackedFrame rightEye = right.Packed();
  return snapshots.Take(job, left.Packed(), &rightEye);
}

void DecodedView::DiagnoseAudio(double* left, double* right) const {
  DiagnoseAudioLevels(newestAudio, Now().audio, left, right);
}

} // namespace orva
