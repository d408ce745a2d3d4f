// A Sender is a protocol's side of a network sender. A new protocol brings a class of its own and a row in kinds.cpp.
#pragma once

#include "companions/net/authentication.h"
#include "companions/net/url.h"
#include "engine/network/host_thread.h"
#include "engine/network/stream.h"

#include <deque>

namespace orva::network {

struct SenderSettings {
  net::Url url;         // of a portal, without its login
  std::string adapter;  // numeric once the sender runs
  net::Account account; // no user: no login
  std::string key, serverName;
  std::string location, baseName; // see StreamingFolder
  uint32_t sessionCount = 1;      // with those that have no format
  uint32_t segmentMs = 0, playlistSegments = 0;
  uint16_t port = 0, httpPort = 0;
  std::chrono::seconds sessionTimeout{60};
  net::Milliseconds timeout{10'000};
  uint32_t srtLatencyMs = 0, srtOverheadPercent = 0;
  TransportStreamPids pids;
  std::shared_ptr<call::CallLink> call;

  bool HasLogin() const { return !account.user.empty(); }
  // A portal listens here: at the URL's address, or else on the adapter.
  net::Endpoint ListeningEndpoint() const;
};

// This outlives its sender.
struct SenderContext {
  net::EventLoop& loop;
  SenderSettings& settings;
  std::deque<Session>& sessions; // those that have tracks
  HostThread& host;
  std::atomic<bool>& isFailing; // while set, the host is told that its packets go nowhere
  bool isResumed = false;       // the same has run before, at another address
};

// A sender is made, called and destroyed on the loop.
class Sender {
 public:
  virtual ~Sender() = default;

  // Returns false, after a log line, to refuse the run: the sender is not to be used then. Else it calls `done`, at
  // once or later and on any thread, where false refuses the run as well.
  virtual bool Start(const std::function<void(bool hasStarted)>& done) {
    if (!Open()) return false;
    done(true);
    return true;
  }
  virtual void Send(size_t sessionIndex, const StreamPacket& packet) = 0;
  virtual void SendHeld() {} // is called every second

 protected:
  virtual bool Open() { return true; } // for those that start at once
};

struct SenderKind {
  enum Protection : uint32_t { ChecksLogin = 1, Encrypts = 2, IgnoresLogin = 4 };

  NetworkSenderKind kind;
  const char* name;
  const char* schemes; // that a portal's URL may have, between commas; null for a server
  Carriage carriage;
  uint32_t protection;
  std::unique_ptr<Sender> (*create)(const SenderContext& context);
};
const SenderKind* FindSenderKind(NetworkSenderKind kind);

// These return false, with a log line, when the kind can't do what it is asked for.
bool TakesUrl(const SenderKind& kind, const net::Url& url);
bool CanServe(const SenderKind& kind, const SenderSettings& settings, const std::deque<Session>& sessions);

} // namespace orva::network
