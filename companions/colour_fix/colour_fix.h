// Colour fixes for every frame of a capture device. Steps are in bytes; source and destination may be the same frame.
// Each answers 1, or 0 for a null plane or an odd size. Safe from any thread.
#pragma once

#include <cstdint>

namespace orva {

// Livens up the flat picture of a camera: each step of strength (0..20) adds 1 % of contrast and 3 % of saturation.
int qvmf_ccvt_yv12_camera(uint32_t width, uint32_t height, const uint8_t* y, const uint8_t* u, const uint8_t* v,
                          uint32_t yStep, uint32_t uStep, uint32_t vStep, uint8_t* toY, uint8_t* toU, uint8_t* toV,
                          uint32_t toYStep, uint32_t toUStep, uint32_t toVStep, uint32_t strength);
int qvmf_ccvt_yuy2_camera(uint32_t width, uint32_t height, const uint8_t* from, uint32_t step, uint8_t* to,
                          uint32_t toStep, uint32_t strength);

// Tone mapping: HDR10 (perceptual quantiser, BT.2020) as a card delivers it in 8 bits, to BT.709.
int qvmf_ccvt_nv12_hdr2sdr(uint32_t width, uint32_t height, const uint8_t* y, const uint8_t* uv, uint32_t yStep,
                           uint32_t uvStep, uint8_t* toY, uint8_t* toUv, uint32_t toYStep, uint32_t toUvStep);

} // namespace orva
