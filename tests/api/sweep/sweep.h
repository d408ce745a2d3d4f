// The sweep over all exports has these parts: the list of them, the arguments to try, and an object of each kind.
#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <vector>

namespace orva::test {

enum class Type { Integer, Real, Text, WideText, Callback, Untyped, HandleResult, Memory };

struct Parameter {
  std::string name;
  Type type;
};

struct Argument {
  uint64_t word = 0; // an integer or an address
  double real = 0;
  std::string shown = {};
};

struct Export {
  std::string name;
  std::vector<Parameter> parameters;
  std::function<uint32_t(std::span<const Argument>)> call;

  bool Has(const char* part) const { return name.find(part) != name.npos; }
};

// Returns every function that the public headers declare.
const std::vector<Export>& AllExports();

// ---- Arguments

// Every key and password has this in it.
inline constexpr char Secret[] = "sesame";

// Returns first an ordinary value, then the hostile ones. None claims more memory than there is: no call could notice
// that.
std::vector<Argument> ArgumentsFor(const Export& function, size_t position);
// Makes the memory behind the arguments as it was before any call.
void ResetMemory();

// ---- Objects

struct Kind {
  const char* name;
  const char* parameter; // the name of an export's first parameter begins with this,
  const char* inTheName; // and the export's own name contains this; the first kind that fits counts
  void* (*create)();     // null when the kind has no handles
  void (*start)(void*);  // null when the kind has only one state
  uint32_t (*destroy)(void*);
};

std::span<const Kind> AllKinds();
const Kind* KindOf(const Export& function); // returns null for a handle of an unknown kind
void RunDevice(void* device);               // returns when the device has a signal
void WriteSourceFiles(); // writes the files that the objects and arguments name into the working directory

} // namespace orva::test
