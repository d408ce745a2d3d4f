/*
 * Plays a camera over plain sockets: one thread accepts a connection, reads the whole request,
 * hands it to the script and sends back the raw reply. The constructor listens before it starts
 * that thread, so a client can connect at once. The destructor shuts the listener down to end the
 * accept loop, and joins before it closes the descriptor.
 */
#include "tests/control/onvif/scripted_camera.h"

#include "tests/control/onvif/hosts.h"

#include <arpa/inet.h>
#include <unistd.h>

namespace orva::test {
namespace {

std::string Between(const std::string& text, std::string_view start, char end) {
  const size_t at = text.find(start);
  // If the end is missing, the count is larger than what is left and substr returns the rest.
  return at == text.npos ? "" : text.substr(at + start.size(), text.find(end, at + start.size()) - at - start.size());
}

ScriptedCamera::Request ReadRequest(int connection) {
  ScriptedCamera::Request request;
  char byte;
  while (!request.head.ends_with("\r\n\r\n") && read(connection, &byte, 1) == 1) request.head += byte;
  request.body.resize(size_t(atoi(Between(request.head, "Content-Length: ", '\r').c_str())));
  recv(connection, request.body.data(), request.body.size(), MSG_WAITALL);
  const std::string action = Between(request.head, "action=\"", '"');
  // Without a slash, npos + 1 is 0 and the whole action remains.
  request.operation = action.substr(action.rfind('/') + 1);
  return request;
}

} // namespace

ScriptedCamera::ScriptedCamera(Script script)
    : port(FreePort()), listener(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
  const sockaddr_in address{AF_INET, htons(port), {htonl(INADDR_LOOPBACK)}, {}};
  EXPECT_EQ(bind(listener, reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
  listen(listener, 16);
  thread = std::thread([this, script] { Serve(script); });
}

ScriptedCamera::~ScriptedCamera() {
  shutdown(listener, SHUT_RDWR);
  thread.join();
  close(listener);
}

void ScriptedCamera::Serve(const Script& script) {
  std::vector<int> silent;
  for (int connection; (connection = accept4(listener, nullptr, nullptr, SOCK_CLOEXEC)) >= 0;) {
    const Request request = ReadRequest(connection);
    KeepForValidation(request.body);
    const std::optional<std::string> reply = script(request);
    ++requestCount;
    if (!reply) {
      // Held open until the accept loop ends.
      silent.push_back(connection);
      continue;
    }
    // A reply of 100 bytes leaves as 7, 56 and 37, so the client must join the pieces.
    for (size_t sent = 0, piece = 7; sent < reply->size(); sent += piece, piece *= 8) {
      send(connection, reply->data() + sent, std::min(piece, reply->size() - sent), MSG_NOSIGNAL);
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    close(connection);
  }
  for (const int connection : silent) close(connection);
}

std::string HttpReply(const std::string& body, const std::string& statusAndFields) {
  return "HTTP/1.1 " + statusAndFields + "\r\nConnection: close\r\nContent-Length: " + std::to_string(body.size()) +
         "\r\n\r\n" + body;
}

} // namespace orva::test
