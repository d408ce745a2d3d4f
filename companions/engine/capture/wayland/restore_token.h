// The portal gives a token with each session. Whoever shows it next time gets the same screen without a dialog.
#pragma once

#include <string>

namespace orva::wayland {

// It is kept for each user and each host program, in a file that only the user can read.
std::string ReadRestoreToken(); // empty: there is none
void KeepRestoreToken(const std::string& token);

} // namespace orva::wayland
