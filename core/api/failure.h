// A call that fails logs why, in a line that begins with "FAIL!!". The line is written where the reason is known, and
// whoever passes the status on adds none:
//
//   if (!IsRunning()) return Fail(status::NoFormat, "the device is not running");
//   return SuccessIf(file.Close(), "%s could not be written", name);
//
// A check that returns bool logs before it returns false, and leaves the status to its caller:
//
//   if (!AreSet(buffer, size) || !IsBelow("channel", channel, Channels)) return status::InvalidArgument;
//   bool IsEven(int width) { return width % 2 == 0 || Reject("width %d is odd", width); }
//
// A reason names the argument with its value and what is allowed, or the state, or the file and what the system said.
// It never names a key or a password. These are no failures and have no reason: the end of an enumeration, a size
// query, or a poll without news.
#pragma once

#include "core/api/status.h"
#include "core/runtime/log.h"

#include <initializer_list>
#include <span>
#include <utility>

namespace orva {
namespace failure_detail {

// `failure` is Success when the status is not known yet. Neither function allocates memory, because they also report a
// lack of it.
[[gnu::cold]] void Log(Status failure, const char* reason, std::initializer_list<log_detail::Argument> values) noexcept;
[[gnu::cold]] void LogUnset(const char* names, size_t index, bool isPointer) noexcept;

template <class... Values>
bool AreNamedValuesSet(const char* names, const Values&... values) {
  size_t index = 0;
  const auto isSet = [&](const auto& value) {
    if (value) {
      ++index;
      return true;
    }
    LogUnset(names, index, std::is_pointer_v<std::remove_cvref_t<decltype(value)>>);
    return false;
  };
  return (... && isSet(values));
}

inline thread_local bool isQuiet = false;

} // namespace failure_detail

template <class... Values>
Status Fail(Status failure, const char* reason, const Values&... values) noexcept {
  failure_detail::Log(failure, reason, {values...});
  return failure;
}

// On a failure the result is status::Failed.
template <class... Values>
Status SuccessIf(bool isDone, const char* reason, const Values&... values) noexcept {
  return isDone ? status::Success : Fail(status::Failed, reason, values...);
}

// ---- Checks

template <class... Values>
bool Reject(const char* reason, const Values&... values) noexcept {
  failure_detail::Log(status::Success, reason, {values...});
  return false;
}

// The result is true when no pointer is null and no number is 0. This is a macro, so that the reason can name the
// argument.
#define AreSet(...) ::orva::failure_detail::AreNamedValuesSet(#__VA_ARGS__, __VA_ARGS__)

inline bool IsInRange(const char* name, int64_t value, int64_t lowest, int64_t highest) {
  return (value >= lowest && value <= highest) || Reject("%s is %lld, not %lld..%lld", name, value, lowest, highest);
}

inline bool IsBelow(const char* name, int64_t value, int64_t count) {
  return count ? IsInRange(name, value, 0, count - 1) : Reject("%s is %lld, but there are none", name, value);
}

inline bool HasBytes(std::span<const uint8_t> buffer) {
  return !buffer.empty() || Reject("the buffer is null, or its length is 0");
}

// A host that passes no buffer only asks for the size.
inline Status TooSmall(const void* buffer, uint32_t capacity, uint32_t needed) {
  if (!buffer) return status::BufferTooSmall;
  return Fail(status::BufferTooSmall, "the buffer holds %u bytes, %u are needed", capacity, needed);
}

// Nothing that `call` does is logged as a failure. This is for a call whose failure is expected, and is not what the
// host's call returns.
template <class Call>
auto Quietly(Call call) {
  struct Scope {
    const bool wasQuiet = std::exchange(failure_detail::isQuiet, true);
    ~Scope() { failure_detail::isQuiet = wasQuiet; }
  } const scope;
  return call();
}

// These functions are called after the attempt has failed. They return what the system says about the file, or
// otherwise the most likely reason.
std::string WhyUnreadable(const std::string& path);
std::string WhyUnwritable(const std::string& path);

} // namespace orva
