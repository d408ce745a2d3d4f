// With C-MOVE the files come on associations that the archive opens to our port, where anybody else may call too. Each
// caller has a thread of its own, so that a slow one delays no other.
#pragma once

#include "companions/medical/dicom/association.h"

#include <list>
#include <thread>

namespace orva::medical {

class Receiver {
 public:
  // Serves one message of a sender, on that sender's thread. Anything but Done ends its association. One that has
  // proven to be trusted keeps its place, however many others call.
  using ServeMessage = std::function<Result(Association& sender, std::atomic<bool>& isTrusted)>;

  Receiver(Association& archive, ServeMessage serve); // that association has the port
  ~Receiver();                                        // ends all associations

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
