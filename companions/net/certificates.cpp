/*
 * Matches a certificate's fingerprint against the items of an environment variable, each of which
 * may be a fingerprint itself or the path of a PEM file. Variable and files are read anew on every
 * call.
 */
#include "companions/net/certificates.h"

#include "companions/net/encoding.h"

#include <algorithm>
#include <cstdlib>
#include <fstream>
#include <iterator>

namespace orva::net {
namespace {

bool IsInFile(const std::string& path, const std::string& fingerprint) {
  std::ifstream file(path, std::ios::binary);
  const std::string text{std::istreambuf_iterator(file), {}};
  constexpr std::string_view Begin = "-----BEGIN CERTIFICATE-----";
  // Each turn starts behind the last marker found, so a file with several certificates is searched
  // to its end. A block that doesn't decode is passed over.
  for (size_t at = 0; (at = text.find(Begin, at)) != text.npos;) {
    at += Begin.size();
    const auto certificate = FromBase64(text.substr(at, text.find("-----END", at) - at));
    if (certificate && FingerprintOf(*certificate) == fingerprint) return true;
  }
  return false;
}

} // namespace

const char* AuthoritiesFile() {
  const char* const setting = std::getenv("SSL_CERT_FILE");
  return setting && *setting ? setting : nullptr;
}

std::string FingerprintOf(std::string_view certificate) { return ToHex(Sha256(certificate)); }

bool IsTrustedByHost(const std::string& fingerprint) {
  const char* const setting = std::getenv("ORVA_ONVIF_CERTIFICATES");
  return std::ranges::any_of(Split(setting ? setting : "", ','), [&](std::string_view item) {
    std::string digits(item);
    // AB:CD thus matches abcd, while the path keeps its colons.
    std::erase(digits, ':');
    return EqualsIgnoringCase(digits, fingerprint) || IsInFile(std::string(item), fingerprint);
  });
}

} // namespace orva::net
