// All names of this module are bound to code in one way. A header declares the name,
//
//   extern const PrimEntry<signature> PrimMirror8uC1;
//
// and one line beside the code binds it at every level:
//
//   PRIM_BIND(PrimMirror8uC1, Mirror<1>)                                     code from a kernel header (each_build.h)
//   PRIM_BIND_BASELINE(PrimResizeCubicVert8u, CubicDown<uint8_t, RealOf<level>>)      code that is compiled once
//
// The expression may use `level`. Levels that compute the same should come to the same instance of a template, so that
// they share its code. A new level is a constant of PrimLevel and a line of PRIM_BIND_BUILDS.
#pragma once

#include <span>
#include <type_traits>

#include "primitives/dispatch/entry.h"

namespace orva {

namespace baseline {}
namespace ssse3 {}
namespace avx2 {}

// The generic level computes floating-point formulas in double precision, all others in single.
template <PrimLevel level>
using RealOf = std::conditional_t<level == PrimLevel::Generic, double, float>;

// Binds a function that calls other names. It gets its level as a first argument, to call them at the same.
template <PrimLevel level, auto function, class Result, class... Arguments>
Result WithLevel(Arguments... arguments) {
  return function(level, arguments...);
}

// Returns every name bound in the program, for tests that must miss none.
std::span<const PrimName* const> PrimNames();

} // namespace orva

// clang-format off
#define PRIM_VARIANT(name, build, levelName, ...)                            \
  []() -> decltype(name)::Variant {                                          \
    using namespace build;                                                   \
    [[maybe_unused]] constexpr PrimLevel level = PrimLevel::levelName;       \
    return __VA_ARGS__;                                                      \
  }()

// The linker gathers the section's pointers into the array behind PrimNames.
#define PRIM_BIND_BUILDS(name, withSse2, withSsse3, withAvx2, ...)           \
  constinit const decltype(name) name{{#name}, {                             \
      PRIM_VARIANT(name, withSse2, Generic, __VA_ARGS__),                    \
      PRIM_VARIANT(name, withSse2, Sse2, __VA_ARGS__),                       \
      PRIM_VARIANT(name, withSse2, Sse3, __VA_ARGS__),                       \
      PRIM_VARIANT(name, withSsse3, Ssse3, __VA_ARGS__),                     \
      PRIM_VARIANT(name, withSsse3, Sse41, __VA_ARGS__),                     \
      PRIM_VARIANT(name, withSsse3, Avx, __VA_ARGS__),                       \
      PRIM_VARIANT(name, withAvx2, Sse41OnAvx2, __VA_ARGS__)}};              \
  [[gnu::used, gnu::section("prim_names")]] static const PrimName* const name##Listed = &name;
// clang-format on

#define PRIM_BIND(name, ...) PRIM_BIND_BUILDS(name, baseline, ssse3, avx2, __VA_ARGS__)
#define PRIM_BIND_BASELINE(name, ...) PRIM_BIND_BUILDS(name, baseline, baseline, baseline, __VA_ARGS__)
