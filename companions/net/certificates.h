// Knows the certificates that the host trusts although no authority vouches for them, or they have another name. Most
// cameras have made theirs themselves.
#pragma once

#include <string>
#include <string_view>

namespace orva::net {

std::string FingerprintOf(std::string_view certificate); // SHA-256 in lower-case digits

// Tells whether ORVA_ONVIF_CERTIFICATES names the certificate, by a PEM file that has it or by its fingerprint.
bool IsTrustedByHost(const std::string& fingerprint);

} // namespace orva::net
