// Receives an NDI sender of another Orva host, by the URL "ndi://name.group" or "ndi-hx://name.group".
#pragma once

#include "engine/network/source/input.h"

namespace orva::source {

std::unique_ptr<NetworkInput> MakeNdiInput(const InputRequest& request);

} // namespace orva::source
