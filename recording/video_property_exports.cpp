// These exports read and change the video properties of a recorder.
#include "core/feed/feed_family.h"
#include "include/orva/recording.h"
#include "recording/pool.h"

using namespace orva;

namespace {

// Common body of the four setters below. The value is handed to the preview of the current feed
// and is not checked here. Without a current feed it is logged and kept nowhere, and the status of
// the inner call is dropped, so the host does not learn of a refusal by the preview.
Status SetAdjustment(const char* name, PictureAdjustment what, uint32_t record, uint32_t value) {
  return Export(RecorderOf(record), [&](CAVShareRecorder& recorder) {
    WriteLog("%s( %d, %d )", name, record, value);
    if (const auto current = recorder.CurrentFeed())
      (void)Quietly([&] { return current->preview.settings.SetAdjustment(what, value); });
  });
}

// Common body of the four getters below. The pointer is checked before the recorder is looked up,
// so a null gives InvalidArgument whatever the record number is. Without a current feed nothing is
// written, and the caller's variable keeps the value it had.
Status GetAdjustment(const char* name, PictureAdjustment what, uint32_t record, uint32_t* value) {
  if (!AreSet(value)) return status::InvalidArgument;
  return Export(RecorderOf(record), [&](CAVShareRecorder& recorder) {
    if (const auto current = recorder.CurrentFeed())
      (void)Quietly([&] { return current->preview.settings.GetAdjustment(what, value); });
    // Logged after the reading, unlike in the setter, because the line prints the value that was
    // just read.
    WriteLog("%s( %d, %d )", name, record, *value);
  });
}

} // namespace

// The arguments go on in the order of the signature. Nearly all of them are uint32_t, so the
// compiler would accept two that changed places; keep this list, the getter's and the one that
// PlainVideo expects in step.
uint32_t ORVA_SET_VIDEO_SHARE_RECORD_PROPERTY(uint32_t record, uint32_t encoderType, uint32_t encoderFormat,
                                              uint32_t colorSpace, uint32_t width, uint32_t height, double frameRate,
                                              uint32_t mode, uint32_t quality, uint32_t bitRate, uint32_t gop,
                                              uint32_t aspectX, uint32_t aspectY, uintptr_t window, uint32_t stretch,
                                              uint32_t displayMode) {
  return feed::SetVideo<feed::PlainVideo>(__func__, RecorderOf(record), encoderType, encoderFormat, colorSpace, width,
                                          height, frameRate, mode, quality, bitRate, gop, aspectX, aspectY, window,
                                          stretch, displayMode);
}

// Mirrors the setter with a pointer for each value. The pointers are passed on as they come,
// without a check at this level.
uint32_t ORVA_GET_VIDEO_SHARE_RECORD_PROPERTY(uint32_t record, uint32_t* encoderType, uint32_t* encoderFormat,
                                              uint32_t* colorSpace, uint32_t* width, uint32_t* height,
                                              double* frameRate, uint32_t* mode, uint32_t* quality, uint32_t* bitRate,
                                              uint32_t* gop, uint32_t* aspectX, uint32_t* aspectY, uintptr_t* window,
                                              uint32_t* stretch, uint32_t* displayMode) {
  return feed::GetVideo<feed::PlainVideo>(__func__, RecorderOf(record), encoderType, encoderFormat, colorSpace, width,
                                          height, frameRate, mode, quality, bitRate, gop, aspectX, aspectY, window,
                                          stretch, displayMode);
}

// Takes what the plain setter takes and more: gpu comes before the encoder type, profile to
// complexity sit between the frame rate and the mode, and bFrames to cbr between gop and the
// aspect ratio. ExtendedVideo instead of PlainVideo selects the longer list.
uint32_t ORVA_SET_VIDEO_SHARE_RECORD_PROPERTY_EX(
    uint32_t record, uint32_t gpu, uint32_t encoderType, uint32_t encoderFormat, uint32_t colorSpace, uint32_t width,
    uint32_t height, double frameRate, uint32_t profile, uint32_t level, uint32_t entropy, uint32_t complexity,
    uint32_t mode, uint32_t quality, uint32_t bitRate, uint32_t gop, uint32_t bFrames, uint32_t interleave,
    uint32_t slices, uint32_t layers, uint32_t sceneCut, uint32_t multiThread, uint32_t rateControl1,
    uint32_t rateControl2, uint32_t qp1, uint32_t qp2, uint32_t vbv1, uint32_t vbv2, uint32_t cbr, uint32_t aspectX,
    uint32_t aspectY, uintptr_t window, uint32_t stretch, uint32_t displayMode) {
  return feed::SetVideo<feed::ExtendedVideo>(__func__, RecorderOf(record), gpu, encoderType, encoderFormat, colorSpace,
                                             width, height, frameRate, profile, level, entropy, complexity, mode,
                                             quality, bitRate, gop, bFrames, interleave, slices, layers, sceneCut,
                                             multiThread, rateControl1, rateControl2, qp1, qp2, vbv1, vbv2, cbr,
                                             aspectX, aspectY, window, stretch, displayMode);
}

// Has to follow the order of the extended setter name by name, since a shifted pointer would still
// compile and put a value into the wrong variable of the host.
uint32_t ORVA_GET_VIDEO_SHARE_RECORD_PROPERTY_EX(
    uint32_t record, uint32_t* gpu, uint32_t* encoderType, uint32_t* encoderFormat, uint32_t* colorSpace,
    uint32_t* width, uint32_t* height, double* frameRate, uint32_t* profile, uint32_t* level, uint32_t* entropy,
    uint32_t* complexity, uint32_t* mode, uint32_t* quality, uint32_t* bitRate, uint32_t* gop, uint32_t* bFrames,
    uint32_t* interleave, uint32_t* slices, uint32_t* layers, uint32_t* sceneCut, uint32_t* multiThread,
    uint32_t* rateControl1, uint32_t* rateControl2, uint32_t* qp1, uint32_t* qp2, uint32_t* vbv1, uint32_t* vbv2,
    uint32_t* cbr, uint32_t* aspectX, uint32_t* aspectY, uintptr_t* window, uint32_t* stretch, uint32_t* displayMode) {
  return feed::GetVideo<feed::ExtendedVideo>(__func__, RecorderOf(record), gpu, encoderType, encoderFormat, colorSpace,
                                             width, height, frameRate, profile, level, entropy, complexity, mode,
                                             quality, bitRate, gop, bFrames, interleave, slices, layers, sceneCut,
                                             multiThread, rateControl1, rateControl2, qp1, qp2, vbv1, vbv2, cbr,
                                             aspectX, aspectY, window, stretch, displayMode);
}

// Carries only mode, quality, bit rate and gop, the same four values that VideoTrack::ChangeRate
// gives to its encoder; size, colour space and frame rate are not part of it.
uint32_t ORVA_SET_VIDEO_SHARE_RECORD_DYNAMIC_PROPERTY_EX(uint32_t record, uint32_t mode, uint32_t quality,
                                                         uint32_t bitRate, uint32_t gop) {
  return feed::SetDynamicVideo(__func__, RecorderOf(record), mode, quality, bitRate, gop);
}

// Returns the four values in the order in which the dynamic setter takes them.
uint32_t ORVA_GET_VIDEO_SHARE_RECORD_DYNAMIC_PROPERTY_EX(uint32_t record, uint32_t* mode, uint32_t* quality,
                                                         uint32_t* bitRate, uint32_t* gop) {
  return feed::GetDynamicVideo(__func__, RecorderOf(record), mode, quality, bitRate, gop);
}

uint32_t ORVA_SET_VIDEO_SHARE_RECORD_HDR(uint32_t record, uint32_t hdr, uint32_t displayHdr, void* device) {
  // The device is required for any value of hdr, so a call with hdr 0 and no device is refused as
  // well, before the recorder is looked up.
  if (!AreSet(device)) return status::InvalidArgument;
  return Export(RecorderOf(record), [&](CAVShareRecorder& recorder) {
    const Status result = recorder.SetVideoHDR(hdr, device);
    // Written after the call and whatever its result, so a refused setting leaves a line in the
    // log too. The value of displayHdr is used nowhere but here.
    WriteLog("ORVA_SET_VIDEO_SHARE_RECORD_HDR( %d, %d, %d, %08X )", record, hdr, displayHdr, device);
    return result;
  });
}

uint32_t ORVA_GET_VIDEO_SHARE_RECORD_HDR(uint32_t record, uint32_t* hdr, uint32_t* displayHdrIsOn,
                                         uint32_t* displayHdrIsSupported) {
  // All three pointers must be set, although the two for the display only ever receive 0.
  if (!AreSet(hdr, displayHdrIsOn, displayHdrIsSupported)) return status::InvalidArgument;
  return Export(RecorderOf(record), [&](CAVShareRecorder& recorder) {
    *hdr = recorder.GetVideoHDR();
    *displayHdrIsOn = *displayHdrIsSupported = 0; // X11 has no HDR mode.
    // Reads the values back through the pointers, so it has to stay below the assignments.
    WriteLog("ORVA_GET_VIDEO_SHARE_RECORD_HDR( %d, %d, %d, %d )", record, *hdr, *displayHdrIsOn,
             *displayHdrIsSupported);
  });
}

// __func__ is taken here and not in the helper, where it would put the helper's name into the log
// instead of the export's.
uint32_t ORVA_SET_VIDEO_SHARE_RECORD_BRIGHTNESS(uint32_t record, uint32_t value) {
  return SetAdjustment(__func__, PictureAdjustment::Brightness, record, value);
}

// As with the three getters after it, Success does not prove that a value was written: a recorder
// without a current feed leaves the variable alone. A host should give it a value first.
uint32_t ORVA_GET_VIDEO_SHARE_RECORD_BRIGHTNESS(uint32_t record, uint32_t* value) {
  return GetAdjustment(__func__, PictureAdjustment::Brightness, record, value);
}

uint32_t ORVA_SET_VIDEO_SHARE_RECORD_CONTRAST(uint32_t record, uint32_t value) {
  return SetAdjustment(__func__, PictureAdjustment::Contrast, record, value);
}

uint32_t ORVA_GET_VIDEO_SHARE_RECORD_CONTRAST(uint32_t record, uint32_t* value) {
  return GetAdjustment(__func__, PictureAdjustment::Contrast, record, value);
}

// Only the enumerator tells these exports apart, so a new adjustment needs an enumerator and two
// such one-line functions, one to set and one to read.
uint32_t ORVA_SET_VIDEO_SHARE_RECORD_HUE(uint32_t record, uint32_t value) {
  return SetAdjustment(__func__, PictureAdjustment::Hue, record, value);
}

uint32_t ORVA_GET_VIDEO_SHARE_RECORD_HUE(uint32_t record, uint32_t* value) {
  return GetAdjustment(__func__, PictureAdjustment::Hue, record, value);
}

uint32_t ORVA_SET_VIDEO_SHARE_RECORD_SATURATION(uint32_t record, uint32_t value) {
  return SetAdjustment(__func__, PictureAdjustment::Saturation, record, value);
}

// The enumerator must be the one that the matching setter uses, or the host reads back another
// adjustment than it set.
uint32_t ORVA_GET_VIDEO_SHARE_RECORD_SATURATION(uint32_t record, uint32_t* value) {
  return GetAdjustment(__func__, PictureAdjustment::Saturation, record, value);
}
