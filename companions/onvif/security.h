// Writes and checks the WS-Security UsernameToken with a password digest, and makes identifiers of hashes and random
// numbers.
#pragma once

#include "companions/onvif/description.h"
#include "companions/onvif/xml.h"

#include <set>
#include <utility>

namespace orva::onvif {

std::string RandomUuid();                     // "urn:uuid:..."
std::string UuidOf(std::string_view subject); // the same for the same subject

void WriteUsernameToken(Writer header, const Account& account, UtcTime created);

// Admits each token once. Only one thread at a time may use a checker.
class TokenChecker {
 public:
  static constexpr std::chrono::seconds ClockTolerance{300};

  explicit TokenChecker(size_t capacity = 32768) : capacity(capacity) {}
  // Returns why the token is refused, or null.
  const char* Refusal(Element token, const Account& account, UtcTime now);

 private:
  const size_t capacity;
  // The digest stands for nonce plus Created. The nonce alone would not do: real clients reuse it.
  std::set<std::pair<UtcTime, std::string>> admitted;
  UtcTime newestForgotten; // a token that is no newer may be a replay
};

} // namespace orva::onvif
