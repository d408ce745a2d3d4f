// This publisher pushes ASF to a Windows Media server's publishing point over HTTP (MS-WMHTTP).
#pragma once

#include "engine/network/sender.h"

namespace orva::network {

std::unique_ptr<Sender> CreateMmsPublisher(const SenderContext& context);

} // namespace orva::network
