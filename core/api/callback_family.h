// Exports that register a callback are one call of this helper:
//
//   return RegisterCallback(__func__, SessionOf(server, n).Member(&Session::callbacks), &SessionCallbacks::video,
//                           callback, user);
#pragma once

#include "core/api/export.h"
#include "core/api/host_callback.h"

namespace orva {

// This logs "name( address, callback, user )", unless `name` is null, and stores the callback and its user pointer.
// `slot` selects the HostCallback in the located object: it is a pointer to a member, or a function that returns a
// reference. `then` gets the object afterwards, and may return a status.
template <class T, class Slot, class Function, class Then>
Status RegisterCallback(const char* name, Locator<T> target, Slot slot, Function callback, void* user, Then then) {
  target.address.numberDigits = 2;
  target.Log(name, "%08X, %08X", callback, user);
  return Export(target, [&](T& object) {
    std::invoke(slot, object).Set(callback, user);
    return StatusOfCall(then, object);
  });
}

template <class T, class Slot, class Function>
Status RegisterCallback(const char* name, Locator<T> target, Slot slot, Function callback, void* user) {
  return RegisterCallback(name, std::move(target), slot, callback, user, [](T&) {});
}

} // namespace orva
