// This is the deleter for a C library's objects: std::unique_ptr<cairo_t, FreeWith<cairo_destroy>>.
#pragma once

namespace orva {

template <auto Free>
struct FreeWith {
  template <class T>
  void operator()(T* object) const {
    Free(object);
  }
};

} // namespace orva
