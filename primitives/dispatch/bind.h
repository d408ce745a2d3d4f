// The one way in which the names of this room are bound to code.
//
//   PRIM_BIND(PrimMirror8uC1, Mirror<1>)                          the same function at every level
//   PRIM_BIND(PrimRgbToYCbCr8uC3, RgbToYCbCrPacked<level>)        a function that depends on the level
//
// The name is declared in a header as `extern const PrimEntry<signature>`. The function may be an ordinary one or, for
// speed, one of a kernel header that each_build.h compiles for several instruction sets; the right build is chosen here.
// A template that takes the level must map levels that compute the same onto one instance, so that they share its code.
#pragma once

#include <span>

#include "primitives/dispatch/entry.h"

namespace orva {

namespace baseline {}
namespace ssse3 {}
namespace avx2 {}

// Every name bound in the program, for tests that must miss none.
std::span<const PrimName* const> PrimNames();

}  // namespace orva

#define PRIM_VARIANT(name, build, levelName, ...)                            \
  []() -> decltype(name)::Variant {                                          \
    using namespace build;                                                   \
    [[maybe_unused]] constexpr PrimLevel level = PrimLevel::levelName;       \
    return __VA_ARGS__;                                                      \
  }()

// The linker gathers the section's pointers into the array behind PrimNames.
#define PRIM_BIND(name, ...)                                                 \
  constinit const decltype(name) name{{#name}, {                             \
      PRIM_VARIANT(name, baseline, Generic, __VA_ARGS__),                    \
      PRIM_VARIANT(name, baseline, Sse2, __VA_ARGS__),                       \
      PRIM_VARIANT(name, baseline, Sse3, __VA_ARGS__),                       \
      PRIM_VARIANT(name, ssse3, Ssse3, __VA_ARGS__),                         \
      PRIM_VARIANT(name, ssse3, Sse41, __VA_ARGS__),                         \
      PRIM_VARIANT(name, ssse3, Avx, __VA_ARGS__),                           \
      PRIM_VARIANT(name, avx2, Sse41OnAvx2, __VA_ARGS__)}};                  \
  [[gnu::used, gnu::section("prim_names")]] static const PrimName* const name##Listed = &name;
