#pragma once

#include "engine/network/source/input.h"

namespace orva::source {

// What a web server sends decides on the input: playlists have one of their own. So have local ones. All other URLs are
// left to libavformat.
std::unique_ptr<NetworkInput> MakeWebInput(const InputRequest& request);

} // namespace orva::source
