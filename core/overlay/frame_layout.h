// This finds the planes of a frame that a source delivers, for every color space that can be blended.
#pragma once

#include "core/overlay/image.h"
#include "engine/api/color_space.h"
#include "engine/api/frame_view.h"

#include <array>
#include <optional>

namespace orva::overlay {

// These are the planes of one frame in the order Y, Cb, Cr, with the top row first whichever way they lie in memory.
// Widths count bytes.
struct FramePlanes {
  const ColorSpaceLayout* layout;
  std::array<Plane, 3> planes;
};

// The result is empty for an unknown color space, or a frame that is too short for its size. Sizes that halved chroma
// doesn't divide are taken, too: the last column and row then have none of their own.
std::optional<FramePlanes> LocatePlanes(const SourceFrame& frame);

} // namespace orva::overlay
