#include "platform/interpreter.h"

#include <atomic>
#include <dlfcn.h>

namespace orva::platform {
namespace {

struct Object;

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

bool IsMadeAtRunTime(const void* function) {
  Dl_info module;
  return function && dladdr(function, &module) == 0;
}

std::atomic<void (*)()> waitAtEnd = nullptr;

// Python calls this around each collection of garbage. Its last one but for the modules' comes when it has begun to
// end.
Object* OnCollection(Object*, Object*) {
  static const auto makeValue = Find<Object*(const char*, ...)>("Py_BuildValue");
  if (!IsRunning()) waitAtEnd.load()();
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

} // namespace

bool HasLostInterpreter(const void* function) {
  static const bool canRun = Find<int()>("Py_IsInitialized");
  return canRun && !IsRunning() && IsMadeAtRunTime(function);
}

void WaitAtInterpreterEnd(const void* function, void (*wait)()) {
  if (!waitAtEnd && IsRunning() && IsMadeAtRunTime(function) && !waitAtEnd.exchange(wait)) FollowCollections();
}

} // namespace orva::platform
