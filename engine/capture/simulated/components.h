// These are the components of scripted devices; card.h says how they are driven. Each factory returns null when no such
// device is wanted on this machine.
#pragma once

#include "engine/api/capture.h"
#include "engine/component.h"
#include "engine/component_names.h"

namespace orva::simulated {

// A card that is given a second and a third callback sends audio and H.264 through them; an encoder's second output
// carries the raw frames.
std::shared_ptr<Component> CreateCardPart(const CaptureName& name, uint32_t index, const CaptureRecord& record);
std::shared_ptr<Component> CreateCamera(std::string_view name, uint32_t index, const CaptureRecord& record);
std::shared_ptr<Component> CreateSoundCard(std::string_view name, uint32_t index,
                                           const CaptureRecord& record); // also a camera's

} // namespace orva::simulated
