// These are hosts of the ONVIF server and client, and what their tests share.
#pragma once

#include "include/orva/onvif_client.h"
#include "include/orva/onvif_server.h"
#include "tests/support/tcp_peer.h"
#include "tests/support/wait.h"

#include <gmock/gmock.h>

#include <functional>
#include <mutex>
#include <sstream>

namespace orva::test {

template <class... Values>
std::string Words(const Values&... values) {
  std::ostringstream text;
  ((text << ' ' << values), ...);
  return text.str().substr(1);
}

// This keeps what callbacks have been told, one line each.
class Events {
 public:
  void Add(std::string line);
  std::vector<std::string> Take();
  std::vector<std::string> Await(); // waits until there is one

 private:
  std::mutex lock;
  std::vector<std::string> lines;
};

// This is a server with the account admin/secret. Profile 0 has video encoder 0, AAC and PTZ; profile 1 has video
// encoder 2 and G.711. Video encoder 1 is never set, so that announced places and indexes differ.
class HostCamera {
 public:
  explicit HostCamera(const char* adapter = "lo", const std::string& streamUri = "rtsp://camera/main?a=1&b=2");
  ~HostCamera() { ORVA_DESTROY_COMMUNICATION_SERVER(server); }

  void* server = nullptr;
  const uint16_t port = FreePort();
  Events events;
  std::function<void()> insideSetHome;
};

class HostClient {
 public:
  explicit HostClient(const std::string& address, const char* user = "admin", const char* password = "secret");
  explicit HostClient(uint16_t port) : HostClient("127.0.0.1:" + std::to_string(port)) {}
  ~HostClient() { ORVA_DESTROY_COMMUNICATION_CLIENT(client); }

  std::string Connect(); // returns the arguments of the connected callback
  operator void*() const { return client; }

  Events events;

 private:
  void* client = nullptr;
};

inline constexpr const char* NotConnected = "-1 -1 -1 -1 -1 -1       ";

std::string OutputOf(const std::string& command);
// Writes the message into the directory that ORVA_TEST_SOAP_DIRECTORY names, if it does, for a schema validator.
void KeepForValidation(const std::string& message);

} // namespace orva::test
