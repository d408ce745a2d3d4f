#pragma once

#include "companions/engine/network/source/input.h"

namespace orva::source {

// This input has every protocol that libavformat speaks, chosen by the URL's scheme.
std::unique_ptr<NetworkInput> MakeLibavInput(const InputRequest& request);

} // namespace orva::source
