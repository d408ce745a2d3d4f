// This tests what a peer learns of the end of its connection, and whom a relay serves.
#include "companions/net/tcp_relay.h"
#include "tests/support/child_process.h"
#include "tests/support/tcp_peer.h"

#include <gtest/gtest.h>
#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

namespace orva::net {
namespace {

using namespace std::literals;

// It reads nothing, so that what is sent to it soon stays unconfirmed, as when the network has failed.
class SilentServer {
 public:
  SilentServer() {
    const sockaddr_in address{AF_INET, htons(port), {htonl(INADDR_LOOPBACK)}, {}};
    if (bind(listener, reinterpret_cast<const sockaddr*>(&address), sizeof address) || listen(listener, 4))
      throw std::runtime_error("no port");
  }
  ~SilentServer() {
    for (const int each : {listener, connection}) close(each);
  }
  void Accept() {
    close(connection);
    connection = accept(listener, nullptr, nullptr);
  }
  // Returns which of these events come within the time.
  short Await(short events, std::chrono::milliseconds time) const {
    pollfd wanted{connection, events, 0};
    poll(&wanted, 1, int(time.count()));
    return wanted.revents;
  }

  const uint16_t port = test::FreePort();

 private:
  const int listener = socket(AF_INET, SOCK_STREAM, 0);
  int connection = -1;
};

TEST(BlockingTcp, ALostPeerIsToldOfTheEndOnceItAnswersAgain) {
  constexpr auto Long = 30s;
  const auto lostPeer = std::make_shared<LostPeer>();
  SilentServer server;
  BlockingTcp client(200ms, [] { return false; });
  client.ShareLostPeer(lostPeer);
  ASSERT_TRUE(client.Connect("127.0.0.1", server.port, ""));
  server.Accept();
  ASSERT_FALSE(client.Send(std::string(64 << 20, 'x')));
  client.Close();
  EXPECT_EQ(server.Await(POLLRDHUP, 100ms), 0);
  ASSERT_TRUE(client.Connect("127.0.0.1", server.port, ""));
  EXPECT_TRUE(server.Await(POLLRDHUP, Long) & POLLERR);

  server.Accept();
  client.Close();
  EXPECT_EQ(server.Await(POLLRDHUP, Long), POLLRDHUP) << "a healthy connection ends in the usual way";
}

TEST(TcpRelay, ServesOnlyItsOwnProcess) {
  constexpr int StillConnected = 124; // what the program "timeout" returns
  SilentServer server;
  const TcpRelay relay("127.0.0.1", server.port, "", 1s, nullptr);
  const std::string address = "/dev/tcp/127.0.0.1/" + std::to_string(relay.Port());
  EXPECT_NE(test::ChildProcess("timeout 5 bash -c 'cat < " + address + "'").Wait(), StillConnected);
  test::TcpPeer own(relay.Port());
  ASSERT_TRUE(own.Send("hello"));
  server.Accept();
  EXPECT_EQ(server.Await(POLLIN, 30s), POLLIN);
}

} // namespace
} // namespace orva::net
