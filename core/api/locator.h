// Locator<T>: the object that an export's leading arguments address, and those arguments for its log line. A module
// writes one small function for each way of addressing; Export and the export families work with any of them:
//
//   Locator<Server> ServerOf(void* handle) { return Locate<Server>(handle); }
//   Locator<Session> SessionOf(void* handle, uint32_t n) {
//     return ServerOf(handle).Child(n, &Server::FindSession, "there is no session %u");
//   }
//
// A locator keeps its object alive, and converts to a locator of a base class.
#pragma once

#include "core/api/failure.h"
#include "core/api/handle_table.h"

#include <functional>
#include <optional>
#include <string>

namespace orva {

// A handle, a number, or a handle and the number of a session, stream or channel.
struct Address {
  const void* handle = nullptr;
  std::optional<uint32_t> number = std::nullopt;
  int numberDigits = 1; // the least that the log shows
  // The handle is valid, so that the call is logged even if the number is out of range.
  bool hasOwner = false;
  Status failure = status::InvalidArgument; // when there is no object
  const char* reason = nullptr;             // of the failure, with %u for the number; null: the handle is at fault

  std::string Text() const;
  Status Refuse() const noexcept; // logs why, and returns the failure
};

template <class T>
class Locator {
 public:
  Locator(std::shared_ptr<T> object, const Address& address) : object(std::move(object)), address(address) {}
  template <class Derived>
  requires std::convertible_to<Derived*, T*> Locator(Locator<Derived> other)
      : object(std::move(other.object)), address(other.address) {}

  explicit operator bool() const { return object != nullptr; }
  T& operator*() const { return *object; }
  T* operator->() const { return object.get(); }

  // A numbered part. `find(T&, number)` returns a pointer, plain or shared; null gives `failure` and `reason`.
  template <class Find>
  auto Child(uint32_t number, Find find, const char* reason, Status failure = status::InvalidArgument) const {
    using Pointer = std::decay_t<std::invoke_result_t<Find, T&, uint32_t>>;
    using Part = typename std::pointer_traits<Pointer>::element_type;
    Address extended = address;
    extended.number = number;
    if (!object) return Locator<Part>(nullptr, extended);
    extended.hasOwner = true;
    extended.failure = failure;
    extended.reason = reason;
    return Locator<Part>(Share(std::invoke(find, *object, number)), extended);
  }

  // A part under the same address. `select` is a pointer to a member, or a function that returns a reference.
  template <class Select>
  auto Member(Select select) const {
    using Part = std::remove_reference_t<std::invoke_result_t<Select, T&>>;
    return Locator<Part>(object ? Share(&std::invoke(select, *object)) : nullptr, address);
  }

  // Writes "name( address, values )", with `format` for the values; nothing for a null name or an invalid handle.
  template <class... Values>
  void Log(const char* name, const char* format = nullptr, const Values&... values) const noexcept try {
    if (!name || !(object || address.hasOwner) || !log_detail::IsListening()) return;
    const std::string line = "%s( " + address.Text() + (format ? std::string(", ") + format : "") + " )";
    WriteLog(line.c_str(), name, values...);
  } catch (const std::bad_alloc&) { // the call itself may still succeed
  }

  std::shared_ptr<T> object; // null: there is none at that address
  Address address;

 private:
  template <class Part>
  std::shared_ptr<Part> Share(Part* part) const {
    return part ? std::shared_ptr<Part>(object, part) : nullptr;
  }
  template <class Part>
  static std::shared_ptr<Part> Share(std::shared_ptr<Part> part) {
    return part;
  }
};

template <class T>
Locator<T> Locate(void* handle) {
  return {Handles<T>().Find(handle), {.handle = handle}};
}

// For a destroy: the handle is invalid from here on.
template <class T>
Locator<T> Withdraw(void* handle) {
  return {Handles<T>().Remove(handle), {.handle = handle}};
}

// For the members of a pool, which are never freed and so need no reference count. `object` may be null.
template <class T>
Locator<T> LocateInPool(T* object, uint32_t number, const char* reason) {
  return {std::shared_ptr<T>(std::shared_ptr<T>(), object), {.number = number, .reason = reason}};
}

} // namespace orva
