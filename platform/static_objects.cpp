// While the process exits, threads of the host may still be in our functions, and ours finish files. So none of the
// library's static objects is ever destroyed: neither its own nor those that come with headers, such as Asio's. The
// linker gives it these two functions in place of the C library's (see CMakeLists.txt). Exit work is registered with
// std::atexit.
#include <cstdlib>

extern "C" {

using Destroy = void (*)(void* object);

extern void* __dso_handle;
int __real___cxa_atexit(Destroy destroy, void* object, void* module);
void _ZNSt8ios_base4InitD1Ev(void* object); // its last destructor flushes the host's std::cout

int __wrap___cxa_atexit(Destroy destroy, void* object, void* module) {
  return destroy == _ZNSt8ios_base4InitD1Ev ? __real___cxa_atexit(destroy, object, module) : 0;
}

int __wrap_atexit(void (*work)()) {
  const auto call = [](void* function) { reinterpret_cast<void (*)()>(function)(); };
  return __real___cxa_atexit(call, reinterpret_cast<void*>(work), &__dso_handle);
}
}
