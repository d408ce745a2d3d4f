// Keeps the phone registered: renews in time, and tries again after every failure.
#pragma once

#include "companions/sip/request.h"

#include <future>

namespace orva::sip {

class Registration {
 public:
  // `onLogin` gets each outcome that differs from the one before.
  Registration(Agent& agent, StatusHandler onLogin, StatusHandler onLogout);

  void Start();
  void Stop();
  void Poll(); // several times a second
  bool IsResolving() const { return phase == Phase::Resolving; }
  bool IsIdle() const { return phase == Phase::Idle; }
  bool HasRegistered() const { return hasRegistered; } // once at least

 private:
  enum class Phase { Idle, Waiting, Resolving, Registering, Leaving };

  void Resolve();
  void Send(uint32_t seconds, Request::Handler onResponse);
  void OnResponse(int status, const sip_t* response);
  uint32_t GrantedSeconds(const sip_t& response) const;
  void Conclude(int status, Clock::duration untilNext);
  void TryAgain();
  void Fail(int status);

  Agent& agent;
  const StatusHandler onLogin, onLogout;
  Phase phase = Phase::Idle;
  Clock::time_point due; // the time of the next attempt
  std::chrono::seconds retryDelay;
  uint32_t askedSeconds;
  int lastStatus = 0;
  bool hasRegistered = false;
  size_t serverCount = 1, failures = 0; // after each, the next server is tried
  std::future<std::vector<std::string>> address;
  Leg leg;
  std::optional<Request> request;
};

} // namespace orva::sip
