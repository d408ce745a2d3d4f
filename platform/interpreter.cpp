#include "platform/interpreter.h"

#include <algorithm>
#include <atomic>
#include <dlfcn.h>
#include <filesystem>
#include <mutex>
#include <string>
#include <system_error>
#include <vector>

namespace orva::platform {
namespace {

struct Object;

std::atomic<void (*)()> waitAtEnd = nullptr;

bool IsMadeAtRunTime(const void* function) {
  Dl_info module;
  return function && dladdr(function, &module) == 0;
}

// ---- Python

// These are functions and structures of Python's stable interface, which is the same in all versions. A process has
// them or not, and nothing here links them.
struct Method {
  const char* name;
  Object* (*function)(Object* self, Object* arguments);
  int flags;
  const char* description;
};
constexpr int TakesArguments = 1;

template <class Function>
Function* Find(const char* name) {
  return reinterpret_cast<Function*>(dlsym(RTLD_DEFAULT, name));
}

bool IsRunning() {
  static const auto isInitialized = Find<int()>("Py_IsInitialized");
  return isInitialized && isInitialized();
}

// Python calls this around each collection of garbage. Its last one but for the modules' comes when it has begun to
// end.
Object* OnCollection(Object*, Object*) {
  static const auto makeValue = Find<Object*(const char*, ...)>("Py_BuildValue");
  static const auto saveThread = Find<void*()>("PyEval_SaveThread");
  static const auto restoreThread = Find<void(void*)>("PyEval_RestoreThread");
  if (!IsRunning()) {
    void* const state = saveThread(); // Threads that wait for the lock of the interpreter now learn of its end.
    waitAtEnd.load()();
    restoreThread(state);
  }
  return makeValue(""); // None
}

void FollowCollections() {
  static Method method = {"orva_on_collection", OnCollection, TakesArguments, nullptr};
  const auto lock = Find<int()>("PyGILState_Ensure");
  const auto unlock = Find<void(int)>("PyGILState_Release");
  const auto import = Find<Object*(const char*)>("PyImport_ImportModule");
  const auto getAttribute = Find<Object*(Object*, const char*)>("PyObject_GetAttrString");
  const auto makeFunction = Find<Object*(Method*, Object*, Object*)>("PyCFunction_NewEx");
  const auto append = Find<int(Object*, Object*)>("PyList_Append");
  const auto release = Find<void(Object*)>("Py_DecRef"); // takes null, too
  const auto clearError = Find<void()>("PyErr_Clear");
  if (!lock || !unlock || !import || !getAttribute || !makeFunction || !append || !release || !clearError) return;
  const int state = lock();
  Object* const collector = import("gc");
  Object* const callbacks = collector ? getAttribute(collector, "callbacks") : nullptr;
  Object* const function = callbacks ? makeFunction(&method, nullptr, nullptr) : nullptr;
  if (function) append(callbacks, function);
  release(function);
  release(callbacks);
  release(collector);
  clearError();
  unlock(state);
}

// ---- Node

// An environment is the program of one thread. What makes functions for it has a fixed stock of them, and hands out
// those of an environment that has ended again.
struct NodeEnvironments {
  struct Function {
    void* environment; // V8's isolate
    const void* address;
    bool operator==(const Function&) const = default;
  };
  std::mutex lock; // It guards both lists.
  std::vector<Function> functions;
  std::vector<const void*> lost;
  std::atomic<bool> haveLost = false;
};

NodeEnvironments& Environments() {
  static auto& environments = *new NodeEnvironments;
  return environments;
}

void OnEnvironmentEnd(void* ending) {
  NodeEnvironments& node = Environments();
  std::unique_lock guard(node.lock);
  for (const auto& [environment, address] : node.functions)
    if (environment == ending) node.lost.push_back(address);
  std::erase_if(node.functions, [&](const auto& function) { return function.environment == ending; });
  node.haveLost = true;
  guard.unlock();
  waitAtEnd.load()();
}

void FollowEnvironment(const void* function) {
  static const auto findEnvironment = Find<void*()>("_ZN2v87Isolate13TryGetCurrentEv");
  static const auto addHook = // node::AddEnvironmentCleanupHook
      Find<void(void*, void (*)(void*), void*)>("_ZN4node25AddEnvironmentCleanupHookEPN2v87IsolateEPFvPvES3_");
  void* const environment = function && findEnvironment && addHook ? findEnvironment() : nullptr;
  if (!environment) return;
  NodeEnvironments& node = Environments();
  std::unique_lock guard(node.lock);
  std::erase(node.lost, function);
  const bool isKnown = std::ranges::count(node.functions, environment, &NodeEnvironments::Function::environment);
  const NodeEnvironments::Function made = {environment, function};
  if (!std::ranges::count(node.functions, made)) node.functions.push_back(made);
  guard.unlock();
  if (!isKnown) addHook(environment, OnEnvironmentEnd, environment);
}

bool HasLostEnvironment(const void* function) {
  NodeEnvironments& node = Environments();
  if (!node.haveLost) return false;
  const std::lock_guard guard(node.lock);
  return std::ranges::count(node.lost, function);
}

} // namespace

bool HasLostInterpreter(const void* function) {
  static const bool isPython = Find<int()>("Py_IsInitialized");
  return (isPython && !IsRunning() && IsMadeAtRunTime(function)) || HasLostEnvironment(function);
}

void FollowInterpreterOfHost(const void* function, void (*wait)()) {
  waitAtEnd = wait;
  FollowEnvironment(function);
}

void FollowInterpreterOfCall(const void* function) {
  static std::atomic<bool> isFollowed = false;
  if (!isFollowed && IsRunning() && IsMadeAtRunTime(function) && !isFollowed.exchange(true)) FollowCollections();
}

void RunAtEndOfProgram(void (*work)()) {
  std::error_code failure;
  const std::string program = std::filesystem::read_symlink("/proc/self/exe", failure).filename();
  for (const auto& [interpreter, function] : {std::pair{"python", "Py_AtExit"}, {"ruby", "ruby_vm_at_exit"}})
    if (const auto atEnd = program.starts_with(interpreter) ? Find<void(void (*)())>(function) : nullptr) atEnd(work);
}

} // namespace orva::platform
