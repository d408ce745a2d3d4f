// These exports convert between the host's buffers and image files.
#include "companions/images/images.h"
#include "core/api/export.h"
#include "core/frame_checks.h"
#include "core/frame_planes.h"
#include "core/overlay/image_failure.h"
#include "engine/api/images.h"
#include "include/orva/utilities.h"

#include <algorithm>
#include <utility>

using namespace orva;

namespace {

// Snap hands the address of its own parameter to the engine as context1, so a Listener lives only
// until Snap returns.
struct Listener {
  ORVA_BUFFER_SNAPSHOT_DONE_CALLBACK done;
  void* user;
};

// The engine's callback is turned into the host's here. The host may pass a null callback, and
// done gets null in place of a device.
int NotifyListener(const char* fileName, uint8_t*, uint32_t, void* context, void*) {
  const Listener& listener = *static_cast<const Listener*>(context);
  if (listener.done) listener.done(nullptr, fileName, listener.user);
  return 1;
}

// This checks what both exports have in common, before the frame's size is used in any arithmetic.
bool IsValid(const SnapshotRequest& request) {
  const PackedFrame& frame = request.frame;
  // An empty name counts as no name. A length without a buffer is enough, because a host may ask
  // only how many bytes the image takes.
  if (!(request.fileName && *request.fileName) && !request.bufferLength)
    return Reject("there is neither a file name nor a length for the image");
  if (request.buffer && !request.bufferLength) return Reject("the image buffer has no length");
  if (!AreSet(frame.data) || !CheckFrameFormat(frame.colorSpace, frame.width, frame.height)) return false;
  // An empty crop stands for the whole frame, so it has no bounds to check. The frame's own size
  // has been checked by now.
  if (!request.crop.IsEmpty() && !LiesWithin(request.crop, frame.width, frame.height))
    return RejectCrop(request.crop, frame.width, frame.height);
  return IsInRange("quality", request.quality, 0, 100);
}

// These exports take packed RGB as blue first, under either code.
PackedFrame FrameOfHost(uint32_t colorSpace, const uint8_t* data, uint32_t width, uint32_t height) {
  // PackedFrame holds a writable pointer, hence the cast.
  return {BlueFirst(colorSpace), width, height, const_cast<uint8_t*>(data)};
}

// A loaded picture loses the padding of its rows. Any other pitch may have no meaning: hosts pass 0, or what they like.
void Pack(PackedFrame& frame, uint32_t pitch, FrameBuffer& memory) {
  // A row of 5 pixels has 15 bytes and is padded to 16, so a pitch of 16 leads to a copy. A row of
  // 4 pixels has 12 bytes either way and is left alone. The product relies on the width having
  // passed IsValid.
  const uint32_t rowBytes = frame.width * 3, paddedBytes = (rowBytes + 3) / 4 * 4;
  if (frame.colorSpace != color::Bgr24 || pitch == rowBytes || pitch != paddedBytes) return;
  const FrameView padded = PlanesInMemory(frame.colorSpace, frame.width, frame.height, frame.data, pitch);
  // The view of the padded rows must be made before this, because frame now gets the address of
  // the new memory. That memory belongs to the caller's FrameBuffer and has to outlive the frame.
  frame = memory.Hold(frame.colorSpace, frame.width, frame.height);
  CopyPlanes(padded, PlanesInMemory(frame.colorSpace, frame.width, frame.height, frame.data));
}

// Both snapshot exports end here and differ in the engine function they pass as take. The request
// comes by value, so the packed frame, the settled size and the callback can be filled in without
// touching the caller's.
Status Snap(bool (*take)(EngineHandle, const SnapshotRequest&), SnapshotRequest request, uint32_t pitch,
            Listener listener) {
  if (!IsValid(request)) return status::InvalidArgument;
  // This may own the pixels that the request points to, so it has to live until take has returned.
  FrameBuffer packed;
  Pack(request.frame, pitch, packed);
  // The output size is settled from the part that is saved. The crop in the request stays as it
  // was, empty or not.
  const Rect part = request.crop.IsEmpty() ? Rect{0, 0, request.frame.width, request.frame.height} : request.crop;
  SettleSnapshotSize(part.width, part.height, &request.outputWidth, &request.outputHeight);
  // The size is checked only now, because the host's values may have been replaced by settled
  // ones.
  if (!IsSnapshotSize(request.outputWidth, request.outputHeight))
    return Fail(status::InvalidArgument, "%u x %u is too large for a snapshot", request.outputWidth,
                request.outputHeight);
  // This stays 0 unless the engine reports a length, and 0 is taken below as a failure to encode
  // or write.
  uint32_t needed = 0;
  request.neededLength = &needed;
  request.done = NotifyListener;
  request.context1 = &listener;
  const bool isTaken = take(NoComponent, request);
  if (!needed) return Fail(status::Failed, "the image \"%s\" could not be encoded or written", request.fileName);
  // The host's length must be compared before it is overwritten below. With room for 5000 bytes
  // and an image of 8000, the snapshot is missed, the host's length becomes 8000, and TooSmall
  // still gets the old 5000. With a null buffer the length alone is a success, provided that take
  // succeeds.
  const bool isMissed = !isTaken || (request.buffer && *request.bufferLength < needed);
  const uint32_t capacity = request.bufferLength ? *request.bufferLength : 0;
  if (request.bufferLength) *request.bufferLength = needed;
  return isMissed ? TooSmall(request.buffer, capacity, needed) : status::Success;
}

} // namespace

// BMP has no quality, so 100 is passed to satisfy the range check in IsValid. The reserved
// arguments are ignored.
uint32_t ORVA_SNAPSHOT_BUFFER_TO_BMP_EX(const char* fileName, uint32_t colorSpace, const uint8_t* frame, uint32_t width,
                                        uint32_t height, uint32_t pitch, uint32_t cropX, uint32_t cropY,
                                        uint32_t cropWidth, uint32_t cropHeight, uint32_t outputWidth,
                                        uint32_t outputHeight, uint32_t /*reserved1*/, uint32_t /*reserved2*/,
                                        uint8_t* image, uint32_t* imageSize, ORVA_BUFFER_SNAPSHOT_DONE_CALLBACK done,
                                        void* user) {
  return Export([&] {
    return Snap(LUMSDK_OTHER_SNAPSHOT_BMP_EX,
                {fileName,
                 FrameOfHost(colorSpace, frame, width, height),
                 {cropX, cropY, cropWidth, cropHeight},
                 outputWidth,
                 outputHeight,
                 100,
                 image,
                 imageSize},
                pitch, {done, user});
  });
}

// This differs from the BMP export in the engine function and in the quality, which comes from the
// host and is refused above 100.
uint32_t ORVA_SNAPSHOT_BUFFER_TO_JPG_EX(const char* fileName, uint32_t colorSpace, const uint8_t* frame, uint32_t width,
                                        uint32_t height, uint32_t pitch, uint32_t cropX, uint32_t cropY,
                                        uint32_t cropWidth, uint32_t cropHeight, uint32_t outputWidth,
                                        uint32_t outputHeight, uint32_t quality, uint32_t /*reserved1*/,
                                        uint32_t /*reserved2*/, uint8_t* image, uint32_t* imageSize,
                                        ORVA_BUFFER_SNAPSHOT_DONE_CALLBACK done, void* user) {
  return Export([&] {
    return Snap(LUMSDK_OTHER_SNAPSHOT_JPG_EX,
                {fileName,
                 FrameOfHost(colorSpace, frame, width, height),
                 {cropX, cropY, cropWidth, cropHeight},
                 outputWidth,
                 outputHeight,
                 quality,
                 image,
                 imageSize},
                pitch, {done, user});
  });
}

// A host can call this twice, first with a null buffer to learn the size and then with enough
// memory. The color space, width, height and pitch are written only when the picture is copied.
uint32_t ORVA_LOAD_PICTURE_BUFFER(const char* fileName, uint32_t* colorSpace, uint8_t* buffer, uint32_t* size,
                                  uint32_t* width, uint32_t* height, uint32_t* pitch) {
  return Export([&] {
    // The buffer is left out here because null is a valid request for the size.
    if (!AreSet(fileName, colorSpace, size, width, height, pitch)) return status::InvalidArgument;
    // The name is judged before anything is loaded. An empty name is a failure, and any other name
    // that is refused counts as an unsupported type.
    if (!images::IsStillName(fileName))
      return FailOnImageType(*fileName ? status::NotSupported : status::Failed, fileName);
    images::Bitmap image;
    const images::Result result = images::Load(fileName, &image);
    if (result != images::Result::Loaded)
      return FailToLoad(result == images::Result::Unreadable ? status::Failed : status::NotSupported, fileName, result);
    const uint32_t needed = image.Height() * image.Pitch();
    // The needed size is stored in every case, and the comparison uses the value it replaces. If
    // the host offers 1000 bytes and 1200 are needed, *size becomes 1200 and TooSmall gets 1000.
    if (const uint32_t capacity = std::exchange(*size, needed); capacity < needed || !buffer)
      return TooSmall(buffer, capacity, needed);
    *colorSpace = image.BitsPerPixel() == 32 ? color::Bgra32 : color::Bgr24;
    *width = image.Width();
    *height = image.Height();
    *pitch = image.Pitch();
    // The rows keep the bitmap's pitch, so the host needs *pitch to find the start of each row.
    std::copy_n(image.Bits(), needed, buffer);
    return status::Success;
  });
}
