// Players and virtual cameras share their overlay exports: the FILE and the VIRTUAL_CAMERA name of each is one
// function, which takes either handle. So both are also kept in the table of this base class.
#pragma once

#include "core/api/handle_table.h"
#include "core/overlay/alpha_blender.h"

namespace orva {

class OverlayOwner : public HandleObject, public CAVAlphaBlender {};

} // namespace orva
