// A host may end its threads with pthread_cancel. That throws from the next wait or write of the thread. Where no
// exception may pass, as in our exports, it would end the process.
#pragma once

namespace orva::platform {

// While it exists, the calling thread goes on, and is ended only later.
class CancellationDelay {
 public:
  CancellationDelay();
  ~CancellationDelay();
  CancellationDelay(const CancellationDelay&) = delete;
  CancellationDelay& operator=(const CancellationDelay&) = delete;

 private:
  int stateBefore;
};

} // namespace orva::platform
