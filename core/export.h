// The pattern of an exported function: check the arguments, log the line, call one method, return its status.
//
//   uint32_t ORVA_SET_SOMETHING(void* handle, uint32_t value) {
//     return Export([&]() -> uint32_t {
//       if (!handle || value > 7) return status::InvalidArgument;
//       WriteLog("ORVA_SET_SOMETHING( %08X, %d )", handle, value);
//       return static_cast<CAVManager*>(handle)->SetSomething(value);
//     });
//   }
#pragma once

#include "core/log.h"
#include "core/status.h"
#include "include/orva.h"

#include <new>

namespace orva {

// No exception leaves an export: the host may be written in any language.
template <class Body>
uint32_t Export(Body&& body) noexcept {
  try {
    return body();
  } catch (const std::bad_alloc&) {
    return status::NoMemory;
  } catch (...) {
    return status::Failed;
  }
}

// An empty key is none.
inline const char* KeyOrNull(const char* key) { return key && *key ? key : nullptr; }

} // namespace orva
