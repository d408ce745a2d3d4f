#pragma once

#include "engine/network/source/input.h"

namespace orva::source {

// Returns whether a file that begins so describes an RTP session. Those written by hand may lack the first line.
bool IsSdp(std::string_view url, std::string_view start);
// This input receives that session.
std::unique_ptr<NetworkInput> MakeSdpInput(const InputRequest& request, std::string text);
// This one has what is sent to the port of an "rtp:" URL.
std::unique_ptr<NetworkInput> MakeRtpUrlInput(const InputRequest& request);

} // namespace orva::source
