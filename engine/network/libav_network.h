// The clients and publishers on libavformat have these options in common.
#pragma once

#include "companions/net/certificates.h"

#include <map>
#include <string>

namespace orva {

using LibavOptions = std::map<std::string, std::string>;

// libavformat checks no certificate unless it is told to.
inline LibavOptions SecureOptions() {
  LibavOptions options = {{"tls_verify", "1"}};
  if (const char* authorities = net::AuthoritiesFile()) options["ca_file"] = authorities;
  return options;
}

} // namespace orva
