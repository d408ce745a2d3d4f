// This tests the list of the machine's adapters.
#include "companions/net/adapters.h"

#include "companions/net/blocking_udp.h"

#include <algorithm>
#include <cerrno>
#include <cstddef>
#include <thread>
#include <tuple>

#include <gtest/gtest.h>
#include <linux/filter.h>
#include <linux/seccomp.h>
#include <poll.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/syscall.h>

namespace orva::net {
namespace {

// Denies this thread what systemd denies a service with "RestrictAddressFamilies=AF_UNIX AF_INET AF_INET6".
bool DenyNetlink() {
  // A call other than socket() jumps 3 rules ahead to ALLOW. For socket() the first argument is
  // loaded: AF_NETLINK falls through to the error, and another family jumps over it to ALLOW.
  sock_filter rules[] = {BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, nr)),
                         BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, SYS_socket, 0, 3),
                         BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, args[0])),
                         BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, AF_NETLINK, 0, 1),
                         BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ERRNO | EAFNOSUPPORT),
                         BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW)};
  const sock_fprog program = {std::size(rules), rules};
  // Without the first call an unprivileged thread may not install a filter. The last one proves
  // that the filter works. A filter cannot be removed again, so callers need a thread of their own
  // for this.
  return prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0) == 0 && prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &program) == 0 &&
         socket(AF_NETLINK, SOCK_RAW, 0) < 0;
}

TEST(Adapters, AreListedInAHardenedService) {
  std::vector<Adapter> listed;
  // Only this thread is restricted, so the test can compare its list with one made without the
  // filter. If the ASSERT fails, it leaves just the lambda, and the list stays empty.
  std::thread([&] {
    ASSERT_TRUE(DenyNetlink());
    listed = ListAdapters();
  }).join();
  EXPECT_EQ(listed, ListAdapters());
  const auto loopback = std::ranges::find(listed, "127.0.0.1", &Adapter::address);
  ASSERT_NE(loopback, listed.end());
  EXPECT_EQ(std::tuple(loopback->name, loopback->prefixLength, loopback->isLoopback), std::tuple("lo", 8u, true));
}

TEST(Adapters, OneCanBeChosenForAGroupInAHardenedService) {
  std::unique_ptr<BlockingUdp> receiver, ipv6Receiver;
  std::thread([&] {
    ASSERT_TRUE(DenyNetlink());
    receiver = BlockingUdp::Open({"239.1.1.1", 0}, "127.0.0.1");
    ipv6Receiver = BlockingUdp::Open({"ff05::1:1", 0}, "::1");
  }).join();
  ASSERT_TRUE(receiver);
  const auto sender = BlockingUdp::Open({"127.0.0.1", 0});
  // Port 0 let the system choose, so the sender has to ask the receiver for its port.
  sender->Send({"239.1.1.1", receiver->Port()}, "hello");
  pollfd wanted = {receiver->Descriptor(), POLLIN, 0};
  EXPECT_EQ(poll(&wanted, 1, 5000), 1);
  EXPECT_TRUE(ipv6Receiver || !BlockingUdp::Open({"::1", 0})); // there may be no IPv6
}

TEST(BlockingUdp, OfAGroupItTakesTheSenderThatTheUrlNames) {
  // The socket is closed again at once. It only finds a free port that the URL can name.
  const uint16_t port = BlockingUdp::Open({"127.0.0.1", 0})->Port();
  const auto listen = [&](const std::string& sender) {
    return BlockingUdp::Listen(*ParseUrl("rtp://" + sender + "@239.1.1.1:" + std::to_string(port)), "127.0.0.1");
  };
  for (const auto& [sender, first] :
       {std::pair("127.0.0.3", "127.0.0.3"), {"localhost", "127.0.0.1"}, {"0.0.0.0", "127.0.0.2"}}) {
    const auto receiver = listen(sender);
    ASSERT_TRUE(receiver) << sender;
    // Each datagram holds its sender's address as text, so the bytes received tell who was let
    // through.
    for (const char* address : {"127.0.0.2", "127.0.0.3", "127.0.0.1"})
      BlockingUdp::Open({address, 0})->Send({"239.1.1.1", port}, address);
    pollfd wanted = {receiver->Descriptor(), POLLIN, 0};
    ASSERT_EQ(poll(&wanted, 1, 5000), 1) << sender;
    EXPECT_EQ(receiver->Receive().value().bytes, first);
  }
  EXPECT_FALSE(listen("[::1]")); // nobody of IPv6 can send there
}

} // namespace
} // namespace orva::net
