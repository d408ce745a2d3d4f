// These exports key the host's own frames by color. Hosts call them for every frame, so they write no log line.
#include "core/api/export.h"
#include "core/overlay/chroma_key.h"
#include "include/orva/overlay.h"

using namespace orva;

// The number names an entry of the pool, which stays locked while it works: calls with the same
// number wait for one another, and others run side by side. Success does not mean that the outputs
// were written. With an alpha of 0, no key color or a 32-bit source, valid calls succeed and leave
// them as they were.
uint32_t ORVA_CALCULATE_CHROMAKEY(uint32_t keyer, uint32_t colorSpace, const uint8_t* buffer, uint32_t width,
                                  uint32_t height, uint32_t stride, uint32_t cropX, uint32_t cropY, uint32_t cropWidth,
                                  uint32_t cropHeight, uint8_t* alphaPlane, uint8_t* yPlane, uint8_t* uPlane,
                                  uint8_t* vPlane, uint8_t* bgra, int32_t targetWidth, int32_t targetHeight,
                                  uint32_t outputStride, uint32_t alpha, uint32_t keyColor, int32_t keyThreshold,
                                  uint32_t cleanUpLevel, uint32_t removeSpill, int32_t spillThreshold,
                                  uint32_t /*reservedColorSpace*/, uint8_t* /*reservedFrame*/,
                                  uint32_t /*reservedLength*/) {
  return Export([&] {
    if (!IsBelow("keyer", keyer, overlay::PooledKeyers)) return status::InvalidArgument;
    // A target side of 0 keeps the size of the crop, and a negative one mirrors. A crop without
    // width or height means the whole buffer.
    const OverlayBuffer request{.target = {0, 0, targetWidth, targetHeight},
                                .source = {colorSpace, buffer, width, height, stride},
                                .crop = {cropX, cropY, cropWidth, cropHeight},
                                .alpha = alpha,
                                .key = {keyColor, keyThreshold, cleanUpLevel, removeSpill, spillThreshold}};
    return overlay::CalculateChromaKey(keyer, request, {alphaPlane, yPlane, uPlane, vPlane, bgra, outputStride});
  });
}

// Here the number is only checked. The bands take the pool's entries from 0 up, so they also wait
// for single calls that use those numbers.
uint32_t ORVA_CALCULATE_CHROMAKEY_MT(uint32_t keyer, uint32_t colorSpace, const uint8_t* buffer, uint32_t width,
                                     uint32_t height, uint32_t stride, uint32_t /*reservedCropX*/,
                                     uint32_t /*reservedCropY*/, uint32_t /*reservedCropWidth*/,
                                     uint32_t /*reservedCropHeight*/, uint8_t* alphaPlane, uint8_t* /*reservedY*/,
                                     uint8_t* /*reservedU*/, uint8_t* /*reservedV*/, uint8_t* bgra,
                                     int32_t /*reservedWidth*/, int32_t /*reservedHeight*/, uint32_t /*reservedStride*/,
                                     uint32_t alpha, uint32_t keyColor, int32_t keyThreshold, uint32_t cleanUpLevel,
                                     uint32_t removeSpill, int32_t spillThreshold, uint32_t frameColorSpace,
                                     uint8_t* frame, uint32_t frameLength, uint32_t threads) {
  return Export([&] {
    if (!IsBelow("keyer", keyer, overlay::PooledKeyers)) return status::InvalidArgument;
    // Each band sets a crop of its own, and the empty target keeps that crop at its size.
    const OverlayBuffer request{.target = {},
                                .source = {colorSpace, buffer, width, height, stride},
                                .alpha = alpha,
                                .key = {keyColor, keyThreshold, cleanUpLevel, removeSpill, spillThreshold}};
    // The frame's length also determines its stride. A null frame or a length of 0 leaves out the
    // blending.
    return overlay::CalculateChromaKeyInBands(request, {.alpha = alphaPlane, .bgra = bgra},
                                              {frameColorSpace, width, height, frame, frameLength}, threads);
  });
}
