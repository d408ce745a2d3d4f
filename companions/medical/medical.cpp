/*
 * Gives the companion its shared time limit, failure reporting and local time; both forms of Fail
 * end in the one that logs and hands the result back, so a caller can log and return in one
 * statement.
 */
#include "companions/medical/medical.h"

#include "companions/log.h"
#include "companions/net/encoding.h"
#include "platform/program.h"

#include <algorithm>
#include <cstdlib>
#include <ctime>

namespace orva::medical {

std::chrono::milliseconds PeerTimeout() {
  constexpr uint32_t DefaultMs = 30000;
  const char* setting = std::getenv("ORVA_MEDICAL_TIMEOUT_MS");
  // An unset variable, a text that yields no number and 0 all select the default.
  const uint32_t wanted = net::ParseNumber<uint32_t>(setting ? setting : "").value_or(0);
  return std::chrono::milliseconds(wanted ? wanted : DefaultMs);
}

Result Fail(Result result, const std::string& what, const std::string& why) {
  std::string line = what + ": " + why;
  std::ranges::replace(line, '\n', ' '); // DCMTK stacks its reasons
  CompanionLog("Medical: %s", line.c_str());
  return result;
}

Result Fail(Result result, const Peer& peer, const std::string& why) {
  return Fail(result, peer.host + ":" + std::to_string(peer.port), why);
}

std::string LocalTimeText(const char* format) {
  const std::time_t now = std::chrono::system_clock::to_time_t(std::chrono::system_clock::now());
  const std::tm local = platform::LocalTimeAt(now);
  char text[64];
  // strftime returns 0 when the result doesn't fit into the buffer, which makes the text empty.
  return {text, std::strftime(text, sizeof text, format, &local)};
}

} // namespace orva::medical
