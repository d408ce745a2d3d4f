// These exports look into compressed video.
#include "core/api/export.h"
#include "engine/api/codec.h"
#include "engine/syntax/stream_parser.h"
#include "include/orva/utilities.h"

using namespace orva;

// The size isn't checked here. The engine's answer alone decides between success and failure.
uint32_t ORVA_GET_H264_BUFFER_LAYER_ID(const uint8_t* buffer, uint32_t size, uint32_t* layer) {
  if (!AreSet(buffer, layer)) return status::InvalidArgument;
  return SuccessIf(LUMSDK_CODEC_GET_LAYER_ID(buffer, size, layer), "the %u bytes hold no H.264 slice", size);
}

uint32_t ORVA_GET_H264_BUFFER_COLOR_INFO(const uint8_t* buffer, uint32_t size, uint32_t* colorKind) {
  // A null buffer is accepted together with a size of 0, which makes an empty span.
  if ((size && !AreSet(buffer)) || !AreSet(colorKind)) return status::InvalidArgument;
  const std::optional<StreamColor> color = ParseVideoParams({buffer, size});
  // Without color information this is still a success and *colorKind keeps its value, so a host
  // should set a default before the call.
  if (!color) return status::Success;
  constexpr uint32_t Bt601Of625Lines = 5, Bt601Of525Lines = 6;
  // Every other matrix code is reported as BT.709, even 2 for unspecified and 9 for BT.2020.
  if (color->matrix == Bt601Of625Lines || color->matrix == Bt601Of525Lines)
    *colorKind = color->isFullRange ? ORVA_COLOR_KIND_BT601_FULL : ORVA_COLOR_KIND_BT601_LIMITED;
  else
    *colorKind = color->isFullRange ? ORVA_COLOR_KIND_BT709_FULL : ORVA_COLOR_KIND_BT709_LIMITED;
  return status::Success;
}
