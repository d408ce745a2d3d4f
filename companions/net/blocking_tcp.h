// This TCP client blocks, so it needs a thread of its own. Every wait but that for a name server has a
// time-out, and ends within 50 ms of an abort.
#pragma once

#include "companions/net/endpoint.h"
#include "companions/net/event_loop.h"

#include <memory>
#include <string>
#include <string_view>
#include <utility>

namespace orva::net {

using AbortCheck = std::function<bool()>;

// A peer that can't be reached doesn't notice that its connection has been closed. It may wait for minutes, and refuse
// the next connection meanwhile, as media servers do for a stream that is still being published. So the old connection
// is kept, and reset as soon as the peer can be reached again.
class LostPeer {
 public:
  LostPeer() = default;
  ~LostPeer(); // leaves the rest to the kernel
  LostPeer(const LostPeer&) = delete;

  void Keep(int connection);
  void Reset();

 private:
  int kept = -1;
};

class BlockingTcp {
 public:
  BlockingTcp(Milliseconds timeout, AbortCheck isAborted) : timeout(timeout), isAborted(std::move(isAborted)) {}
  virtual ~BlockingTcp() { Close(); }
  BlockingTcp(const BlockingTcp&) = delete;
  BlockingTcp& operator=(const BlockingTcp&) = delete;

  // Ends the earlier connection, if there is one. `adapter` is a numeric address, or empty. Of the host's addresses the
  // first that answers is taken. The lookup of a name can't be aborted, and the time-out begins after it: a name server
  // that is down may cost ten seconds and more, and the next one may still know the host.
  virtual bool Connect(const std::string& host, uint16_t port, const std::string& adapter);
  void Adopt(int accepted); // a socket that doesn't block
  // With the connections to the same peer before and after.
  void ShareLostPeer(std::shared_ptr<LostPeer> shared) { lostPeer = std::move(shared); }
  virtual bool Send(std::string_view bytes);
  // These two append to `bytes`, and return false when the connection has ended.
  bool Receive(std::string& bytes);                  // waits for at least one byte
  virtual bool ReceiveAvailable(std::string& bytes); // doesn't wait
  bool ReceiveAll(void* bytes, size_t size);         // exactly `size` bytes; the time-out is that of each pause
  void Close();
  int Release() { return std::exchange(descriptor, -1); } // the caller closes it

  int Descriptor() const { return descriptor; }
  virtual std::string ErrorText() const; // of the last call that failed

 protected:
  bool WaitFor(short events);

 private:
  int BeginConnect(const Endpoint& remote, const std::string& adapter);
  bool Fail(int reason);

  const Milliseconds timeout;
  const AbortCheck isAborted;
  std::shared_ptr<LostPeer> lostPeer;
  int descriptor = -1, error = 0;
};

} // namespace orva::net
