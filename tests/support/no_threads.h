// At the limit of threads that a container or a service manager sets, none can be started.
#pragma once

#include <cstddef>
#include <pthread.h>

namespace orva::test {

// This holds for the whole process while the object lives.
class NoThreads {
 public:
  NoThreads() {
    pthread_getattr_default_np(&attributes);
    pthread_attr_getstacksize(&attributes, &usualStack);
    SetStack(size_t(1) << 46); // more than there is
  }
  ~NoThreads() {
    SetStack(usualStack);
    pthread_attr_destroy(&attributes);
  }
  NoThreads(const NoThreads&) = delete;

 private:
  void SetStack(size_t bytes) {
    pthread_attr_setstacksize(&attributes, bytes);
    pthread_setattr_default_np(&attributes);
  }

  pthread_attr_t attributes;
  size_t usualStack = 0;
};

} // namespace orva::test
