// A text object shows a text on a box, which is rendered once.
#pragma once

#include "core/api/status.h"
#include "core/overlay/image.h"
#include "core/overlay/requests.h"
#include "platform/text.h"

namespace orva::overlay {

// A TextDesign has all that decides how a text looks, so equal designs give equal pixels.
struct TextDesign {
  platform::TextLine line;
  platform::TextBox box; // A side of 0 is measured.

  bool operator==(const TextDesign&) const = default;
};

Status CheckFonts(); // It fails when no font is installed.
bool IsValidStyle(const OverlayText& text);
bool IsValidLook(const OverlayTextLook& look);
platform::TextLine LineOf(const OverlayText& text, double pixelAspect);
TextDesign DesignText(const SignedRect& area, const OverlayText& text, const OverlayTextLook& look, double pixelAspect);

// The layer stays without a frame when the box has no size.
Status RenderText(const TextDesign& design, Layer* layer);

} // namespace orva::overlay
