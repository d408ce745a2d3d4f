// The test writes every byte of this HTTP peer on loopback. It closes the connection after each reply.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <thread>

namespace orva::test {

class ScriptedCamera {
 public:
  struct Request {
    std::string head, body, operation;
  };
  // Returns the raw reply, which is sent in pieces; nothing leaves the connection open and silent.
  using Script = std::function<std::optional<std::string>(const Request&)>;

  explicit ScriptedCamera(Script script);
  ~ScriptedCamera();

  const uint16_t port;
  std::atomic<int> requestCount = 0;

 private:
  void Serve(const Script& script);

  const int listener;
  std::thread thread;
};

std::string HttpReply(const std::string& body, const std::string& statusAndFields = "200 OK");

} // namespace orva::test
