// Speaks to the toolkit of the host's windows. Nothing is loaded for that: without GTK in the process there is nothing
// to do.
#pragma once

namespace orva::platform {

// GTK collects what it asks of the display server until the host's callback has returned, the creation of a window
// included. This sends it on the thread that runs GTK, while another thread has to wait until that one sends it.
// Returns whether something may be on its way.
bool SendToolkitRequests();

} // namespace orva::platform
