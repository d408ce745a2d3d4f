// Makes the desktop draw its screens once more. Portals of wlroots send a picture only after a change, and the first
// one of a still screen only to the first program that captures it.
#pragma once

namespace orva::wayland {

// Puts a transparent pixel on each screen for a moment, where the compositor lets programs do so (wlr-layer-shell).
void RedrawScreens();

} // namespace orva::wayland
