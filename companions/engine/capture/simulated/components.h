// The components of scripted devices; card.h says how they are driven. Each factory answers null when no such device is
// wanted on this machine.
#pragma once

#include "companions/engine/component.h"

namespace orva::simulated {

// By the card's name its pictures; its sound and its encoders by that name with their endings. A card that is given a
// second and a third callback sends sound and H.264 through them; an encoder's second output has the raw pictures.
std::shared_ptr<Component> CreateCardPart(std::string_view name, const ComponentRequest& request);
std::shared_ptr<Component> CreateCamera(std::string_view name, const ComponentRequest& request);
std::shared_ptr<Component> CreateSoundCard(std::string_view name, const ComponentRequest& request); // also a camera's

} // namespace orva::simulated
