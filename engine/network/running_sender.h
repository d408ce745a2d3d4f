// A RunningSender is a network sender from its start to its stop. It has the event loop, and takes packets from the
// feeding threads to it.
#pragma once

#include "engine/network/packet_batch.h"
#include "engine/network/sender.h"

#include <future>
#include <mutex>

namespace orva::network {

struct SessionSettings {
  std::string name;
  std::vector<Track> tracks;
  NetworkDelivery delivery;
};

// Every method may be called from any thread.
class RunningSender {
 public:
  RunningSender(const SenderKind& kind, SenderSettings settings, std::span<const SessionSettings> sessions,
                const NetworkServerCallbacks& callbacks);
  // Sends what has been fed, as far as that takes no waiting.
  ~RunningSender();

  // Call this once. The result may outlive this object, which makes it false when it is destroyed.
  std::future<bool> Start();
  // `packet.track` counts the tracks of its own medium. Returns false when the packet goes nowhere.
  bool Feed(uint32_t sessionNumber, bool isVideo, FedPacket packet);
  bool TakeKeyFrameRequest(uint32_t sessionNumber);
  const Traffic* FindTraffic(uint32_t sessionNumber, bool isVideo);

 private:
  struct Inlet {
    explicit Inlet(SessionInput input) : input(std::move(input)) {}
    SessionInput input;
    bool awaitsKeyFrame = false; // since the loop fell behind
  };
  struct Meter {
    Traffic* traffic;
    uint64_t lastBytes = 0;
  };

  void Open(std::function<void(bool)> done);
  bool Begin(bool isResumed, const std::function<void(bool)>& done);
  void FollowAdapter();
  void SendWaiting();
  void Measure();
  size_t IndexOf(uint32_t sessionNumber) const; // the count of sessions for one that isn't served

  const SenderKind& kind;
  const std::string adapter; // as it is named; a listener's may stand in its URL
  SenderSettings settings;
  std::deque<Session> sessions;
  std::deque<Inlet> inlets; // by index of the session
  std::mutex lock;          // guards `waiting` and each inlet's flag
  PacketBatch waiting;
  net::StandingTask sendWaiting{[this] { SendWaiting(); }};
  std::atomic<bool> isFailing = false;
  HostThread host;
  // These are used only on the loop.
  PacketBatch sending;
  std::unique_ptr<Sender> sender; // null while it can't begin at a later address of its adapter
  std::string bound;              // the address of its adapter that it has begun with
  std::optional<net::Timer> meterTimer;
  std::vector<Meter> meters;
  std::chrono::steady_clock::time_point lastMeasured;
  net::EventLoop loop{"orva-net-send"};
};

} // namespace orva::network
