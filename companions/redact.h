// Keeps the secrets that URLs carry out of the log.
#pragma once

#include <string>
#include <string_view>

namespace orva {

// The text with "***" in place of these parts of every URL in it: the login before the host, the values of the query,
// and the stream key, which is the last part of an RTMP path.
std::string RedactUrls(std::string_view text);

} // namespace orva
