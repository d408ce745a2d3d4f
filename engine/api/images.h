// These routines work on single frames and need no component: snapshots, conversion, scaling, rotation and warp.
#pragma once

#include "engine/api/frame_view.h"
#include "engine/api/handles.h"

#include <memory>
#include <string_view>

namespace orva {
namespace medical {
class Examination;
}

// ---- Snapshots: synchronous; the file type follows from the name

using SnapshotDone = int (*)(const char* fileName, uint8_t* data, uint32_t length, void* context1, void* context2);

struct SnapshotRequest {
  const char* fileName = nullptr;             // null or empty: only to the buffer
  PackedFrame frame;                          // only read
  Rect crop = {};                             // empty: the whole frame; else inside it
  uint32_t outputWidth = 0, outputHeight = 0; // 0 = its own size
  uint32_t quality = 80;                      // 0..100, not for BMP

  uint8_t* buffer = nullptr;        // receives the encoded image too
  uint32_t* bufferLength = nullptr; // in: capacity, out: bytes of the encoded image; 0 when it failed or didn't fit
  SnapshotDone done = nullptr;      // called before the call returns
  void* context1 = nullptr;
  void* context2 = nullptr;
  uint32_t* neededLength = nullptr; // out: bytes of the encoded image, whether they fit or not
  std::shared_ptr<medical::Examination> examination = nullptr; // of a DICOM image; null: its own
};
// A side of 0 follows from the other one, so that the image keeps its shape. Both of 0 become its own size.
void SettleSnapshotSize(double ownWidth, double ownHeight, uint32_t* width, uint32_t* height);

inline bool IsSnapshotSize(uint32_t width, uint32_t height) {
  constexpr uint64_t mostPixels = 16384 * 8192;
  return FrameBytes(color::Y800, width, height) && uint64_t(width) * height <= mostPixels;
}
bool LUMSDK_OTHER_SNAPSHOT_BMP_EX(EngineHandle handle, const SnapshotRequest& request); // BMP, DCM
bool LUMSDK_OTHER_SNAPSHOT_JPG_EX(EngineHandle handle, const SnapshotRequest& request); // JPG, PNG, TIF, DCM, WEBP
// Tells whether they make a DICOM image under this name: the second if `isPhoto`, else the first.
bool IsDicomName(std::string_view fileName, bool isPhoto);

// ---- Conversion and geometry

class FrameScaler;
// Converts and scales any raw layout into any other. It keeps its tables for the next frame of the same sizes, so only
// one thread at a time may use it.
class FrameConverter {
 public:
  FrameConverter();
  ~FrameConverter();
  bool Convert(const FrameView& from, const FrameView& to);

 private:
  std::unique_ptr<FrameScaler> scaler;
};
// These work within one layout, rotation and warp in those of 8 bits. What the frame leaves uncovered becomes black,
// and transparent where there is an alpha byte.
bool RESIZE_MMX(const FrameView& from, const FrameView& to);
// Returns the smallest even size that holds the turned frame.
bool ROTATE_BOUNDARY_MMX(uint32_t width, uint32_t height, uint32_t* rotatedWidth, uint32_t* rotatedHeight,
                         double degrees);
bool ROTATE_MMX(const FrameView& from, const FrameView& to, double degrees); // clockwise, centre onto centre
// `corners` has x and y of the places in `to` that the corners of `from` go to: top left, top right, bottom right,
// bottom left.
bool WARP_MMX(const FrameView& from, const FrameView& to, const int32_t (&corners)[8]);

} // namespace orva
