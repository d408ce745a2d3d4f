// This is the screen of a Wayland desktop, which the user shares through the desktop's portal.
#pragma once

#include "engine/capture/screen.h"

namespace orva::wayland {

bool IsDesktop(); // this process belongs to a Wayland session, though it may have an X11 display for its windows as
                  // well

// All devices of the process have one session, as two on one screen would share its pictures. The dialog that asks for
// permission may be open for long, so this returns after a moment, and the screen then has no size until the user
// agrees. It has none either while the desktop is locked, or has gone for a while. A user who refuses, or who ends the
// sharing, is asked again only by another call of this. Null: there is nothing to share, or the user has refused by
// now; the log says which.
std::shared_ptr<Screen> OpenScreen();

} // namespace orva::wayland
