/*
 * Turns the functions listed in export_list.inc into uniform Export records, which can be called
 * without knowing their signatures. Make deduces the parameter types, Describe pairs them with the
 * names in the declared text, and Bind wraps the function so that it takes a span of Arguments,
 * each converted by As. A caller must pass an Argument for each described parameter, as the span
 * is indexed unchecked.
 */
#include "include/orva.h"
#include "tests/api/sweep/sweep.h"

#include <sstream>

namespace orva::test {
namespace {

// The exact matches come first, as whatever is left counts as a callback or as memory: const void*
// and uint32_t* both give Memory.
template <class T>
constexpr Type TypeOf() {
  if (std::is_integral_v<T>) return Type::Integer;
  if (std::is_floating_point_v<T>) return Type::Real;
  if (std::is_same_v<T, const char*>) return Type::Text;
  if (std::is_same_v<T, const char16_t*>) return Type::WideText;
  if (std::is_same_v<T, void*>) return Type::Untyped;
  if (std::is_same_v<T, void**>) return Type::HandleResult;
  return std::is_function_v<std::remove_pointer_t<T>> ? Type::Callback : Type::Memory;
}

template <class T>
T As(const Argument& argument) {
  if constexpr (std::is_floating_point_v<T>)
    return argument.real;
  else
    return T(argument.word);
}

// `declared` is the text between the parentheses.
std::vector<Parameter> Describe(const char* declared, std::initializer_list<Type> types) {
  std::istringstream list(declared);
  std::vector<Parameter> parameters;
  for (const Type type : types) {
    std::string text;
    std::getline(list, text, ',');
    // "const char* fileName" leaves "fileName"; a text without space or star is kept whole, since
    // npos + 1 is 0. The list is split at commas, so no parameter may contain one itself.
    parameters.push_back({text.substr(text.find_last_of(" *") + 1), type});
  }
  return parameters;
}

template <class... Types, class Function, class... Tail>
Export Bind(const char* name, const char* declared, Function function, Tail... tail) {
  const auto call = [=]<size_t... Index>([[maybe_unused]] std::span<const Argument> arguments,
                                         std::index_sequence<Index...>) {
    return uint32_t(function(As<Types>(arguments[Index])..., tail...));
  };
  return {name, Describe(declared, {TypeOf<Types>()...}),
          [=](std::span<const Argument> arguments) { return call(arguments, std::index_sequence_for<Types...>()); }};
}

template <class Result, class... Types>
Export Make(const char* name, const char* declared, Result (*function)(Types...)) {
  return Bind<Types...>(name, declared, function);
}

// The variable arguments are zeros, enough for two items of any list.
template <class Result, class... Types>
Export Make(const char* name, const char* declared, Result (*function)(Types..., ...)) {
  constexpr uintptr_t Z = 0;
  // As uintptr_t, each zero fills a whole 64-bit argument, whether it is read as a pointer or a
  // number. The doubles are extra, since x86-64 Linux passes reals in registers of their own.
  return Bind<Types...>(name, declared, function, Z, Z, Z, Z, Z, Z, Z, Z, 0.0, 0.0, 0.0, 0.0);
}

} // namespace

const std::vector<Export>& AllExports() {
  struct Entry {
    Export (*make)();
  };
  static constexpr Entry entries[] = {
#define EXPORT(name, declared) {[] { return Make(#name, declared, name); }},
#include "export_list.inc"
  };
  // Built once, on the first call, and constant from then on, so pointers to its elements stay
  // valid.
  static const std::vector<Export> all = [] {
    std::vector<Export> made;
    for (const Entry& entry : entries) made.push_back(entry.make());
    return made;
  }();
  return all;
}

} // namespace orva::test
