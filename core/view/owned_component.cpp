/*
 * Destroys the handle, which is NoComponent after it was moved away.
 */
#include "core/view/owned_component.h"

#include "engine/engine.h"

namespace orva {

OwnedComponent::~OwnedComponent() { LUMSDK_DESTROY(handle); }

} // namespace orva
