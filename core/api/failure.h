// A call that fails logs why, in a line that begins with "FAIL!!". The line is written where the reason is known, and
// whoever passes the status on adds none:
//
//   if (channel >= Channels) return Fail(status::InvalidArgument, "channel %d is not 0..3", channel);
#pragma once

#include "core/api/status.h"
#include "core/runtime/log.h"

namespace orva {

template <class... Values>
Status Fail(Status failure, const char* reason, const Values&... values) noexcept try {
  if (log_detail::IsListening()) WriteLog((std::string("FAIL!! (status %d) ") + reason).c_str(), failure, values...);
  return failure;
} catch (const std::bad_alloc&) {
  return failure;
}

} // namespace orva
