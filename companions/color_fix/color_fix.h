// Fixes the colors of frames, on any thread. Strides are in bytes; source and destination may be the same frame. The
// functions that return a value return 1, or 0 for a null plane or an odd size.
#pragma once

#include "engine/api/frame_view.h"

#include <cstdint>

namespace orva {

// Livens up the flat frame of a camera: each step of strength (0..20) adds 1 % of contrast and 3 % of saturation.
int qvmf_ccvt_yv12_camera(uint32_t width, uint32_t height, const uint8_t* y, const uint8_t* u, const uint8_t* v,
                          uint32_t yStride, uint32_t uStride, uint32_t vStride, uint8_t* toY, uint8_t* toU,
                          uint8_t* toV, uint32_t toYStride, uint32_t toUStride, uint32_t toVStride, uint32_t strength);
int qvmf_ccvt_yuy2_camera(uint32_t width, uint32_t height, const uint8_t* from, uint32_t stride, uint8_t* to,
                          uint32_t toStride, uint32_t strength);

// Maps HDR10 (perceptual quantizer, BT.2020), as a card delivers it in 8 bits, to BT.709.
int qvmf_ccvt_nv12_hdr2sdr(uint32_t width, uint32_t height, const uint8_t* y, const uint8_t* uv, uint32_t yStride,
                           uint32_t uvStride, uint8_t* toY, uint8_t* toUv, uint32_t toYStride, uint32_t toUvStride);

// The two kinds of HDR video: the perceptual quantizer of SMPTE ST 2084, and the hybrid log-gamma of ARIB STD-B67.
enum class HdrCurve { Pq, Hlg };
// Maps a YV12 frame with the colors of BT.2020 to BT.709, in place.
void MapHdrToSdr(const FrameView& frame, HdrCurve curve);

} // namespace orva
