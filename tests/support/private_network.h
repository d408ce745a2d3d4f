#pragma once

#include "tests/support/child_process.h"

#include <fcntl.h>
#include <sched.h>
#include <unistd.h>

namespace orva::test {

// Moves this thread, and the threads and programs that it starts, into a network of its own.
class PrivateNetwork {
 public:
  ~PrivateNetwork() {
    setns(home, CLONE_NEWNET);
    close(home);
  }
  bool Enter() {
    return unshare(CLONE_NEWNET) == 0 &&
           ChildProcess("sh -ec 'ip link set lo up multicast on; ip route add 224.0.0.0/4 dev lo src 127.0.0.1'")
                   .Wait() == 0;
  }
  // Drops so much of the datagrams that arrive, from now on.
  static bool DropUdp(int percent) {
    const std::string share = percent < 100 ? "numgen random mod 100 < " + std::to_string(percent) : "";
    return ChildProcess(
               "nft 'flush ruleset; table inet loss { chain in { type filter hook input priority 0; "
               "meta l4proto udp " +
               share + " drop; }; }'")
               .Wait() == 0;
  }

 private:
  const int home = open("/proc/thread-self/ns/net", O_RDONLY | O_CLOEXEC);
};

} // namespace orva::test
