// Pictures keep their shape in frames of another one.
#pragma once

#include "engine/api/shapes.h"
#include "engine/libav_frame.h"

namespace orva {

// Returns the middle of a frame, in which a picture that is so much wider than the frame keeps its shape. All around it
// is black.
LibavFrame WithBlackEdges(const LibavFrame& frame, double widening);

} // namespace orva
