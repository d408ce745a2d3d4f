// Players and virtual cameras share their overlay exports. The FILE and the VIRTUAL_CAMERA name of each are one
// function, which takes either handle. So both kinds of object are also kept in the handle table of this base class.
#pragma once

#include "core/api/handle_table.h"
#include "core/overlay/alpha_blender.h"

namespace orva {

class OverlayOwner : public HandleObject, public CAVAlphaBlender {};

} // namespace orva
