#pragma once

#include "engine/network/source/input.h"

namespace orva::source {

class ByteSource;

// This input has every protocol that libavformat speaks, chosen by the URL's scheme. With `bytes`, it reads those,
// and `format` is libav's name of their demuxer; null: found by probing.
std::unique_ptr<NetworkInput> MakeLibavInput(const InputRequest& request);
std::unique_ptr<NetworkInput> MakeLibavInput(const InputRequest& request, std::shared_ptr<ByteSource> bytes,
                                             const char* format);

} // namespace orva::source
