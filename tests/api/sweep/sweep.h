// The parts of the sweep over all exports: the list of them, the arguments to try, and an object of each kind.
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

// Every function that the public headers declare.
const std::vector<Export>& AllExports();

// ---- Arguments

// Every key and password has this in it.
inline constexpr char Secret[] = "sesame";

// First an ordinary value, then the hostile ones. None claims more memory than there is: no call could notice that.
std::vector<Argument> ArgumentsFor(const Export& function, size_t position);
// Makes the memory behind the arguments as it was before any call.
void ResetMemory();

// ---- Objects

struct Kind {
  const char* name;
  const char* parameter; // an export is of the first kind whose `parameter` begins the name of its first one,
  const char* inTheName; // and which has this in its name
  void* (*create)();     // null: the kind has no handles
  void (*start)(void*);  // null: it has only one state
  uint32_t (*destroy)(void*);
};

std::span<const Kind> AllKinds();
const Kind* KindOf(const Export& function); // null: it takes a handle of an unknown kind
void RunDevice(void* device);               // and waits until it has a signal
void WriteSourceFiles();                    // that the objects and arguments name, into the working directory

} // namespace orva::test
