// With C-MOVE the files come on associations that the archive opens to our port, where anybody else may call too. Each
// caller has a thread of its own, so that a slow one delays no other.
#pragma once

#include "companions/medical/dicom/association.h"

#include <condition_variable>
#include <list>
#include <mutex>
#include <optional>
#include <thread>

namespace orva::medical {

// Lets threads do a part of their work on another one, which waits for it at a descriptor.
class Handover {
 public:
  Handover();
  ~Handover();
  Handover(const Handover&) = delete;
  Handover& operator=(const Handover&) = delete;

  // Returns when the work is done, or with Cancelled after Close.
  Result Run(const std::function<Result()>& work);
  void Close();

  int Descriptor() const { return wakeUp; } // it can be read when there is work
  void Serve();                             // does all work that waits

 private:
  struct Job {
    const std::function<Result()>& work;
    std::optional<Result> result = {};
  };
  const int wakeUp;
  std::mutex lock; // guards the rest
  std::condition_variable isDone;
  std::list<Job*> jobs;
  bool isClosed = false;
};

class Receiver {
 public:
  // Serves one message of a sender, on that sender's thread. Anything but Done ends its association. One that has
  // proven to be trusted keeps its place, however many others call.
  using ServeMessage = std::function<Result(Association& sender, std::atomic<bool>& isTrusted)>;

  Receiver(Association& archive, ServeMessage serve); // that association has the port
  ~Receiver();                                        // ends all associations

  Handover handover; // the senders' threads use it, and that of the retrieval serves it

 private:
  struct Caller;
  void Listen();
  void Welcome(int socket);
  void Serve(Caller& caller, int socket);
  void DismissOneOfTooMany();
  void RemoveFinished();

  Association& archive;
  const ServeMessage serve;
  std::atomic<bool> isClosed = false;
  std::list<Caller> callers; // only the listening thread touches the list
  std::thread listener;
};

} // namespace orva::medical
