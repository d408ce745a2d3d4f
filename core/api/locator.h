// A Locator<T> is the object that an export's leading arguments address, together with those arguments for the log
// line. A module writes one small function for each way of addressing. Export and the export families work with any of
// them:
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

// An Address is a handle, a number, or a handle and the number of a session, stream or channel.
struct Address {
  const void* handle = nullptr;
  std::optional<uint32_t> number = std::nullopt;
  int numberDigits = 1; // The log shows at least this many digits.
  // When this is true the handle is valid, so the call is logged even if the number is out of range.
  bool hasOwner = false;
  Status failure = status::InvalidArgument; // The call returns this when there is no object.
  // This explains the failure, with %u for the number. Null means that the handle is at fault.
  const char* reason = nullptr;

  std::string Text() const;
  Status Refuse() const noexcept; // This logs why the call fails, and returns `failure`.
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

  // The result is a numbered part of the object. `find(T&, number)` returns a pointer, plain or shared. If it is null,
  // the call fails with `failure` and `reason`.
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

  // The result is a part of the object, under the same address. `select` is a pointer to a member, or a function that
  // returns a reference.
  template <class Select>
  auto Member(Select select) const {
    using Part = std::remove_reference_t<std::invoke_result_t<Select, T&>>;
    return Locator<Part>(object ? Share(&std::invoke(select, *object)) : nullptr, address);
  }

  // This writes "name( address, values )", with `format` for the values. It writes nothing for a null name or an
  // invalid handle.
  template <class... Values>
  void Log(const char* name, const char* format = nullptr, const Values&... values) const noexcept try {
    if (!name || !(object || address.hasOwner) || !log_detail::IsListening()) return;
    const std::string line = "%s( " + address.Text() + (format ? std::string(", ") + format : "") + " )";
    WriteLog(line.c_str(), name, values...);
  } catch (const std::bad_alloc&) { // The call itself may still succeed.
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

// A destroy uses this, because the handle is invalid from here on.
template <class T>
Locator<T> Withdraw(void* handle) {
  return {Handles<T>().Remove(handle), {.handle = handle}};
}

// The members of a pool are never freed, and so need no reference count. `object` may be null.
template <class T>
Locator<T> LocateInPool(T* object, uint32_t number, const char* reason) {
  return {std::shared_ptr<T>(std::shared_ptr<T>(), object), {.number = number, .reason = reason}};
}

} // namespace orva
