// These 400 connections come from 127.0.0.2, which is more than a server has places for. Each sends the request, then
// the next one after the first reply, and reads on. Neither may hold a zero or an apostrophe.
#pragma once

#include "tests/support/child_process.h"
#include "tests/support/wait.h"

#include <gtest/gtest.h>

namespace orva::test {

class Flood {
 public:
  Flood(uint16_t port, const std::string& request, const std::string& next = "")
      : process("python3 -uc '" + std::string(Script) + "' " + std::to_string(port) + " '" + request + "' '" + next +
                "'") {
    EXPECT_TRUE(WaitUntil([&] { return process.Output().find("done") != std::string::npos; })) << process.Output();
  }

 private:
  static constexpr const char* Script = R"(
import os, resource, select, socket, sys
resource.setrlimit(resource.RLIMIT_NOFILE, (1000, 1000))
poll, peers, answered = select.poll(), {}, set()
for i in range(400):
  peer = socket.create_connection(("127.0.0.1", int(sys.argv[1])), source_address=("127.0.0.2", 0))
  peer.send(os.fsencode(sys.argv[2]))
  peers[peer.fileno()] = peer
  poll.register(peer, select.POLLIN)
print("done")
while peers:
  for number, events in poll.poll():
    try:
      more = peers[number].recv(65536)
      if more and number not in answered: peers[number].send(os.fsencode(sys.argv[3]))
    except OSError: more = b""
    answered.add(number)
    if not more: poll.unregister(number); peers.pop(number).close()
)";
  const ChildProcess process;
};

} // namespace orva::test
