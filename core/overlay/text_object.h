// Text objects: a text on a box, rendered once.
#pragma once

#include "core/api/status.h"
#include "core/overlay/image.h"
#include "core/overlay/requests.h"
#include "platform/text.h"

namespace orva::overlay {

// All that decides how a text looks: equal designs give equal pixels.
struct TextDesign {
  platform::TextLine line;
  platform::TextBox box; // a side of 0 is to be measured

  bool operator==(const TextDesign&) const = default;
};

bool IsValidStyle(const OverlayText& text);
bool IsValidLook(const OverlayTextLook& look);
platform::TextLine LineOf(const OverlayText& text);
TextDesign DesignText(const SignedRect& area, const OverlayText& text, const OverlayTextLook& look);

// Returns a status. The layer stays without a frame when the box has no size.
Status RenderText(const TextDesign& design, Layer* layer);

} // namespace orva::overlay
