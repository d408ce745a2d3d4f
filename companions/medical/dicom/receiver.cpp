#include "companions/medical/dicom/receiver.h"

#include "platform/thread.h"

#include <algorithm>

#include <poll.h>
#include <sys/eventfd.h>
#include <sys/socket.h>

namespace orva::medical {

// ---- Handover

Handover::Handover() : wakeUp(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {}
Handover::~Handover() { close(wakeUp); }

Result Handover::Run(const std::function<Result()>& work) {
  Job job{work};
  std::unique_lock guard(lock);
  if (isClosed) return Result::Cancelled;
  jobs.push_back(&job);
  eventfd_write(wakeUp, 1);
  isDone.wait(guard, [&] { return job.result.has_value(); });
  return *job.result;
}

void Handover::Serve() {
  eventfd_t ignored;
  eventfd_read(wakeUp, &ignored);
  std::unique_lock guard(lock);
  while (!jobs.empty()) {
    Job& job = *jobs.front();
    jobs.pop_front();
    guard.unlock();
    const auto finish = [&](Result result) {
      guard.lock();
      job.result = result;
      isDone.notify_all();
    };
    try {
      finish(job.work());
    } catch (...) {
      finish(Result::Failed);
      throw;
    }
  }
}

void Handover::Close() {
  const std::lock_guard guard(lock);
  isClosed = true;
  for (Job* job : jobs) job->result = Result::Cancelled;
  jobs.clear();
  isDone.notify_all();
}

// ---- Receiver

struct Receiver::Caller {
  explicit Caller(const Receiver& receiver) : peer(receiver.archive.peer) {
    peer.isAborted = [this, &receiver] {
      return isDismissed || receiver.isClosed || receiver.archive.peer.isAborted();
    };
  }

  Peer peer;
  std::atomic<bool> isDismissed = false, isFinished = false;
  std::atomic<bool> knowsTitles = false, isTrusted = false;
  int Rank() const { return knowsTitles + isTrusted; }
  std::thread thread;
};

Receiver::Receiver(Association& archive, ServeMessage serve)
    : archive(archive), serve(std::move(serve)), listener([this] { Listen(); }) {}

Receiver::~Receiver() {
  isClosed = true;
  handover.Close();
  listener.join();
}

void Receiver::Listen() {
  constexpr int CheckMs = 50;
  constexpr size_t MostThreads = 128;
  platform::NameThread("orva-dicom");
  while (!isClosed) {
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
    caller.thread = std::thread([this, &caller, socket] { Serve(caller, socket); });
  } catch (const std::system_error& error) {
    (void)Fail(Result::Failed, archive.peer, error.what());
    close(socket);
    callers.pop_back();
  }
}

// The connection that has waited longest without getting as far as the others is closed.
void Receiver::DismissOneOfTooMany() {
  constexpr size_t MostCallers = 64;
  size_t count = 0;
  Caller* last = nullptr;
  for (Caller& caller : callers) {
    if (caller.isDismissed) continue;
    ++count;
    if (!last || caller.Rank() < last->Rank()) last = &caller;
  }
  if (count >= MostCallers && !last->isTrusted) last->isDismissed = true;
}

void Receiver::Serve(Caller& caller, int socket) {
  platform::NameThread("orva-dicom");
  try {
    Association association(caller.peer);
    Result result = association.Accept(archive, socket);
    caller.knowsTitles = result == Result::Done;
    while (result == Result::Done) result = serve(association, caller.isTrusted);
  } catch (const std::exception& error) {
    (void)Fail(Result::Failed, archive.peer, error.what());
  }
  caller.isFinished = true;
}

void Receiver::RemoveFinished() {
  for (auto caller = callers.begin(); caller != callers.end();) {
    const auto next = std::next(caller);
    if (caller->isFinished) {
      caller->thread.join();
      callers.erase(caller);
    }
    caller = next;
  }
}

} // namespace orva::medical
