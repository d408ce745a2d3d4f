// Whom the host trusts: authorities, and certificates for which none of these vouches, or that have another name. Most
// cameras have made theirs themselves.
#pragma once

#include <string>
#include <string_view>

namespace orva::net {

// Returns the file that SSL_CERT_FILE names, or null: the system's authorities count. libcurl, GnuTLS and libavformat
// each have to be told.
const char* AuthoritiesFile();

std::string FingerprintOf(std::string_view certificate); // SHA-256 in lower-case digits

// Tells whether ORVA_ONVIF_CERTIFICATES names the certificate, by a PEM file that has it or by its fingerprint.
bool IsTrustedByHost(const std::string& fingerprint);

} // namespace orva::net
