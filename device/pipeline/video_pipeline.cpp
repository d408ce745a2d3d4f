/*
 * Takes each captured frame through one pass under passLock: it splits off ancillary data, works
 * out the size, repairs fields and colors, and then serves host, snapshots, records, clones and
 * display in that order. They share one buffer, so whatever a step draws is seen by the steps
 * after it. The host's answer can end the pass early or keep the frame from clones or display.
 * Snapshot requests arrive outside this pass and are served within it.
 */
#include "companions/color_fix/color_fix.h"
#include "device/pipeline/attachments.h"
#include "device/pipeline/clone_view.h"
#include "device/pipeline/sample_paths.h"
#include "device/record/record_channels.h"
#include "engine/api/codec.h"

#include <cstring>

namespace orva::device {
namespace {

// The stages run in this order on the same pixels. What is blended at BeforeRecords shows in
// records, clones and display, but not in the host's preview or the snapshots.
enum Stage : uint32_t { BeforeHost, BeforeRecords, BeforeDisplays };
enum ColorFix : uint32_t { NoFix, CameraColors, HdrToSdr };

// Ancillary lines come ahead of the picture, and their size is whatever exceeds a whole frame. For
// Yuy2 at 1920 x 1080, a sample of 4162560 bytes minus 4147200 for the picture leaves 15360.
uint32_t AncillaryBytes(const CaptureFormat& captured, uint32_t length) {
  const FrameLayout& frames = captured.frames;
  const size_t frameBytes = FrameBytes(frames.colorSpace, frames.size.width, frames.size.height);
  return captured.ancillaryLines && length > frameBytes ? uint32_t(length - frameBytes) : 0;
}

// A frame of unknown size gets a width of 0, and then only the host sees it.
SourceFrame Describe(const FrameLayout& layout, uint8_t* data, uint32_t length, double time) {
  Size size = layout.size;
  const size_t expected = FrameBytes(layout.colorSpace, size.width, size.height);
  // A size that fits the actual length wins over the layout's. Failing that, a longer buffer keeps
  // the layout's size, since it still holds a whole frame, while a shorter one gets no size.
  if (length != expected)
    size = SizeByLength(layout.colorSpace, length).value_or(expected && length > expected ? size : Size{});
  return {layout.colorSpace, size.width, size.height, data, length, time};
}

// Yuy2 is required because InterleaveFields counts on two bytes per pixel.
bool HasStackedFields(const PathSetup& setup, const SourceFrame& frame) {
  const Model& model = setup.parts.model;
  return setup.format.video.interlaced == 1 && model.Is(UsbBridges) && model.Is(StacksFields) &&
         frame.colorSpace == color::Yuy2;
}

bool NeedsDeinterlacing(const PathSetup& setup) {
  const bool isScaled = setup.parts.model.Is(ScalesPreview) && setup.settings.fieldMode;
  return setup.format.video.interlaced && setup.settings.deinterlaceEnabled && !isScaled;
}

void FixColors(uint32_t kind, const SourceFrame& frame) {
  constexpr uint32_t Strength = 6;
  const uint32_t width = frame.width, height = frame.height, half = width / 2;
  uint8_t* const y = frame.data;
  // In Yv12 the V plane comes first, so `chroma` is V and U follows a quarter of the luma size
  // later: at 1920 x 1080, V begins at 2073600 and U at 2592000.
  uint8_t* const chroma = y + size_t(width) * height;
  if (kind == CameraColors && frame.colorSpace == color::Yv12) {
    uint8_t* const u = chroma + size_t(width) * height / 4;
    qvmf_ccvt_yv12_camera(width, height, y, u, chroma, width, half, half, y, u, chroma, width, half, half, Strength);
  } else if (kind == CameraColors && frame.colorSpace == color::Yuy2) {
    qvmf_ccvt_yuy2_camera(width, height, y, 2 * width, y, 2 * width, Strength);
  } else if (kind == HdrToSdr && frame.colorSpace == color::Nv12) {
    qvmf_ccvt_nv12_hdr2sdr(width, height, y, chroma, width, width, y, chroma, width, width);
  }
}

} // namespace

VideoPipeline::VideoPipeline(const Consumers& consumers, CAVAlphaBlender& overlay)
    : snapshots(consumers.host), consumers(consumers), overlay(overlay) {}

bool VideoPipeline::Process(const PathSetup& setup, const EngineSample& sample) {
  // This is read before the lock, so that a frame held up behind a slow pass still carries the
  // number that was valid when it arrived.
  const uint64_t runOfSnapshots = snapshots.Run();
  const std::lock_guard guard(passLock);
  const CallbackScope onFramePath(this);
  if (std::exchange(run, setup.run) != setup.run) frameCount = 0;
  const uint32_t ancillaryBytes = AncillaryBytes(setup.captured, sample.length);
  SourceFrame frame = Describe(setup.captured.frames, sample.data + ancillaryBytes, sample.length - ancillaryBytes,
                               setup.timeBase->Stamp(sample.time));
  frame.isFromRgb = setup.parts.model.family == family::Desktop;
  if (HasStackedFields(setup, frame)) InterleaveFields(frame);
  // The count restarts with each run, so frames 1, 3, 5 stop here and 2, 4, 6 go on. A stopped
  // frame can still be fetched through `newest`, but without deinterlacing, color fix or overlay.
  if (++frameCount % 2 && setup.captured.passesEverySecondFrame) {
    newest.Publish(setup.run, frame);
    return false;
  }
  if (NeedsDeinterlacing(setup)) LUMSDK_DI_DEINTERLACE(setup.parts.deinterlacer, frame.data, frame.length);
  FixColors(setup.settings.colorFixKind, frame);
  PassStage(BeforeHost, frame);
  newest.Publish(setup.run, frame); // Hosts may fetch the frame only now that it is complete.

  HostCallbacks& host = consumers.host;
  Steering steering = {
      host.Call(host.ancillaryData, frame.time, ancillaryBytes ? sample.data : nullptr, ancillaryBytes)};
  // Where a preview callback is set, its answer replaces that of the ancillary callback.
  if (host.videoPreview.IsSet()) steering = {host.Call(host.videoPreview, frame.time, frame.data, frame.length)};
  // Snapshots come before the test of Ends(), so they are served even from a frame that the host
  // ends.
  TakeSnapshots(runOfSnapshots, frame);
  return !steering.Ends() && Distribute(setup, frame, steering);
}

bool VideoPipeline::Distribute(const PathSetup& setup, const SourceFrame& frame, Steering steering) {
  PassStage(BeforeRecords, frame);
  consumers.records.RecordVideoFrame(setup.run, frame, setup.captured.shape, steering);
  // A hidden frame still goes to the clones unless they are skipped too; only then is the last
  // stage needless.
  if (steering.Hides() && steering.SkipsClones()) return false;
  PassStage(BeforeDisplays, frame);
  if (!steering.SkipsClones() && frame.width) consumers.clones.FeedClonesVideo(frame);
  return !steering.Hides();
}

// The card sends the odd lines in the upper half of the frame, and the even ones in the lower half.
void VideoPipeline::InterleaveFields(const SourceFrame& frame) {
  const size_t rowBytes = size_t(frame.width) * 2, fieldRows = frame.height / 2;
  if (!fieldRows) return;
  uint8_t* const evenRows = conversionBuffer.Reserve(fieldRows * rowBytes);
  std::memcpy(evenRows, frame.data + fieldRows * rowBytes, fieldRows * rowBytes);
  uint8_t* const interleaved = frame.data + frame.height % 2 * rowBytes;
  // Going from the last row up, each write lands on rows already read or saved. With four rows O0
  // O1 E0 E1, the first round puts O1 in row 3 and E1 in row 2, the second O0 in row 1 and E0 in
  // row 0.
  for (size_t row = fieldRows; row-- > 0;) {
    std::memcpy(interleaved + (2 * row + 1) * rowBytes, frame.data + row * rowBytes, rowBytes);
    std::memcpy(interleaved + 2 * row * rowBytes, evenRows + row * rowBytes, rowBytes);
  }
}

void VideoPipeline::PassStage(uint32_t stage, const SourceFrame& frame) {
  if (!frame.width) return;
  // Blending comes first, so attachments of a stage get the frame with that stage's overlay.
  if (overlay.HasActiveObjects(stage)) Blend(stage, frame);
  consumers.attachments.FeedFrame(stage, frame);
}

void VideoPipeline::Blend(uint32_t stage, const SourceFrame& frame) {
  newest.Visit([&](const SourceFrame&, uint64_t) { // Visit keeps hosts from fetching the frame while it changes.
    overlay.BlendFrame(frame, nullptr, false, stage, frame.time);
  });
}

void VideoPipeline::TakeSnapshots(uint64_t ofRun, const SourceFrame& frame) {
  if (!frame.width) return;
  // A device delivers packed RGB with blue first, whichever order was asked for.
  snapshots.Serve(ofRun, {BlueFirst(frame.colorSpace), frame.width, frame.height, frame.data});
}

// The job is a copy, so cutting its wait to 0 leaves the caller's request as it was. The order is
// placed all the same.
Status VideoPipeline::RequestSnapshot(SnapshotJob request) {
  // The next frame comes on this thread, so it can't wait for that.
  if (CallbackScope::IsInside(this)) request.waitMilliseconds = 0;
  return snapshots.Order(request);
}

} // namespace orva::device
