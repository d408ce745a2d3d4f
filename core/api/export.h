// An exported function follows this pattern: it checks the arguments, logs the line, calls one method and returns that
// method's status.
//
//   uint32_t ORVA_CREATE_THING(void** handle) {
//     return Export([&] {
//       if (!AreSet(handle)) return status::InvalidArgument;
//       const auto thing = std::make_shared<Thing>();
//       if (const Status failure = thing->Create()) return failure;
//       *handle = Handles<Thing>().Add(thing);
//       return Logged(status::Success, "ORVA_CREATE_THING( %08X )", *handle);
//     });
//   }
//   uint32_t ORVA_GET_THING_SIZE(void* handle, uint32_t* size) {
//     if (!AreSet(size)) return status::InvalidArgument;
//     return Export(Locate<Thing>(handle), [&](Thing& thing) { *size = thing.Size(); });
//   }
//   uint32_t ORVA_DESTROY_THING(void* handle) {
//     return LoggedExport(__func__, Withdraw<Thing>(handle), [](Thing& thing) { thing.Destroy(); });
//   }
//
// Some exports exist for several kinds of object. They call the helpers in the *_family.h headers.
#pragma once

#include "core/api/locator.h"
#include "core/runtime/host_access.h"
#include "include/orva/common.h"

#include <exception>
#include <new>
#include <span>
#include <system_error>

namespace orva {

// `body` returns a Status, or void for success.
template <class Body, class... Arguments>
Status StatusOfCall(Body&& body, Arguments&... arguments) {
  if constexpr (std::is_void_v<std::invoke_result_t<Body, Arguments&...>>) {
    std::invoke(body, arguments...);
    return status::Success;
  } else {
    return std::invoke(body, arguments...);
  }
}

// No exception may leave an export, because the host may be written in any language.
template <class Body>
Status Export(Body&& body) noexcept {
  const HostVisit visit;
  try {
    return StatusOfCall(body);
  } catch (const std::bad_alloc&) {
    return Fail(status::NoMemory, "out of memory");
  } catch (const std::system_error& error) { // there is no thread to be had
    return Fail(error.code() == std::errc::resource_unavailable_try_again ? status::NoMemory : status::Failed, "%s",
                error.what());
  } catch (const std::exception& error) {
    return Fail(status::Failed, "%s", error.what());
  } catch (...) {
    return Fail(status::Failed, "an unknown exception");
  }
}

// `body` gets the object, and is not called if there is none.
template <class T, class Body>
Status Export(const Locator<T>& target, Body&& body) noexcept {
  return target ? Export([&] { return StatusOfCall(body, *target); }) : target.address.Refuse();
}

// The log line of many exports is just their name and the address.
template <class T, class Body>
Status LoggedExport(const char* name, const Locator<T>& target, Body&& body) noexcept {
  target.Log(name);
  return Export(target, body);
}

// A getter writes its line after the work, with the values that it has read.
template <class... Values>
Status Logged(Status result, const char* format, const Values&... values) {
  WriteLog(format, values...);
  return result;
}

// ---- Arguments

// An out-parameter may be null if it is optional.
template <class Result, class Value>
void Put(Result* result, const Value& value) {
  if (result) *result = value;
}

// A null buffer counts as an empty one.
inline std::span<const uint8_t> BytesAt(const uint8_t* buffer, uint32_t length) {
  return {buffer, buffer ? length : 0};
}

// A null text counts as an empty one.
inline const char* TextOrEmpty(const char* text) { return text ? text : ""; }

// An empty key counts as none.
inline const char* KeyOrNull(const char* key) { return key && *key ? key : nullptr; }
// The log may know no more of a key than its address. Its lines show that with %08X.
inline const void* KeyAddress(const char* key) { return KeyOrNull(key); }

} // namespace orva
