// The clients and publishers on libavformat have these options in common.
#pragma once

#include <cstdlib>
#include <map>
#include <string>

namespace orva {

using LibavOptions = std::map<std::string, std::string>;

// libavformat checks no certificate unless it is told to. It trusts the system's authorities, or those in the file that
// SSL_CERT_FILE names.
inline LibavOptions SecureOptions() {
  LibavOptions options = {{"tls_verify", "1"}};
  if (const char* authorities = std::getenv("SSL_CERT_FILE"); authorities && *authorities)
    options["ca_file"] = authorities;
  return options;
}

} // namespace orva
