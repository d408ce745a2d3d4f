/*
 * Accepts the associations that others open to the archive association's port and serves each on
 * its own thread. One listening thread accepts callers, makes room when there are too many and
 * joins those that have finished. Threads are told to stop only through flags, which each caller's
 * peer reports as an abort.
 */
#include "companions/medical/dicom/receiver.h"

#include "platform/thread.h"

#include <algorithm>

#include <poll.h>
#include <sys/socket.h>

namespace orva::medical {

struct Receiver::Caller {
  // The peer is a copy, so aborting one caller leaves the archive's own peer alone. The callback
  // keeps `this`, so a Caller must not move; a list guarantees that.
  explicit Caller(const Receiver& receiver) : peer(receiver.archive.peer) {
    peer.isAborted = [this, &receiver] {
      return isDismissed || receiver.isClosed || receiver.archive.peer.isAborted();
    };
  }

  Peer peer;
  std::atomic<bool> isTrusted = false, isDismissed = false, isFinished = false;
  std::thread thread;
};

Receiver::Receiver(Association& archive, ServeMessage serve)
    : archive(archive), serve(std::move(serve)), listener([this] { Listen(); }) {}

Receiver::~Receiver() {
  isClosed = true;
  listener.join();
}

void Receiver::Listen() {
  constexpr int CheckMs = 50;
  constexpr size_t MostThreads = 128;
  platform::NameThread("orva-dicom");
  while (!isClosed) {
    // At 128 threads the descriptor is -1, which poll ignores: it just waits 50 ms, and new
    // callers stay in the queue. Dismissed callers count until their threads end.
    pollfd port{callers.size() < MostThreads ? archive.ListeningSocket() : -1, POLLIN, 0};
    poll(&port, 1, CheckMs);
    RemoveFinished();
    const int socket = port.revents ? accept4(port.fd, nullptr, nullptr, SOCK_CLOEXEC | SOCK_NONBLOCK) : -1;
    if (socket >= 0) Welcome(socket);
  }
  for (Caller& caller : callers) caller.thread.join();
}

void Receiver::Welcome(int socket) {
  DismissOneOfTooMany();
  Caller& caller = callers.emplace_back(*this);
  try {
    // If no thread can be started, nobody has taken over the socket, so it is closed here.
    caller.thread = std::thread([this, &caller, socket] { Serve(caller, socket); });
  } catch (const std::system_error& error) {
    (void)Fail(Result::Failed, archive.peer, error.what());
    close(socket);
    callers.pop_back();
  }
}

// Of those that have not proven to be trusted, the one that has been here longest is closed.
void Receiver::DismissOneOfTooMany() {
  constexpr ptrdiff_t MostCallers = 64;
  const auto isPresent = [](const Caller& caller) { return !caller.isDismissed; };
  const auto isStranger = [](const Caller& caller) { return !caller.isDismissed && !caller.isTrusted; };
  // At 64 callers one stranger has to go, but if all are trusted, nobody does.
  if (std::ranges::count_if(callers, isPresent) < MostCallers) return;
  if (const auto first = std::ranges::find_if(callers, isStranger); first != callers.end()) first->isDismissed = true;
}

void Receiver::Serve(Caller& caller, int socket) {
  platform::NameThread("orva-dicom");
  try {
    Association association(caller.peer);
    Result result = association.Accept(archive, socket);
    while (result == Result::Done) result = serve(association, caller.isTrusted);
  } catch (const std::exception& error) {
    (void)Fail(Result::Failed, archive.peer, error.what());
  }
  // This comes last, since the listening thread may then join this thread and erase `caller`.
  caller.isFinished = true;
}

void Receiver::RemoveFinished() {
  for (auto caller = callers.begin(); caller != callers.end();) {
    const auto next = std::next(caller);
    if (caller->isFinished) {
      // Erasing a thread that has not been joined would terminate the program.
      caller->thread.join();
      callers.erase(caller);
    }
    caller = next;
  }
}

} // namespace orva::medical
