// This tests connections that outlast outages.
#include "companions/net/tcp.h"
#include "companions/net/blocking_tcp.h"
#include "tests/support/faulty_link.h"

#include <future>
#include <optional>

#include <gtest/gtest.h>

namespace orva::net {
namespace {

using namespace std::literals;

// The kernel alone would try again 6, 13 and 26 s after the message.
TEST(TcpConnection, TriesAgainSoonAfterAnOutage) {
  test::FaultyLink link;
  if (!link.Enter()) GTEST_SKIP() << "no right to make a network namespace";
  constexpr uint16_t Port = 5000;
  std::promise<std::string> received;
  std::optional<EventLoop> there;
  std::unique_ptr<TcpListener> listener;
  std::unique_ptr<TcpConnection> accepted, connection;
  // The loop is made on the far side of the link, so that its thread and sockets belong there.
  link.RunThere([&] { there.emplace("there"); });
  there->Call([&] {
    listener = TcpListener::Open(*there, {link.There, Port}, [&](std::unique_ptr<TcpConnection> newcomer) {
      accepted = std::move(newcomer);
      accepted->SetHandlers({.onData = [&](std::string_view bytes) { received.set_value(std::string(bytes)); }});
    });
  });
  EventLoop here("here");
  BlockingTcp client(10s, [] { return false; });
  ASSERT_TRUE(client.Connect(link.There, Port, ""));
  here.Call([&] {
    // The blocking client only connects; the loop then takes over its socket. The link goes down
    // before the message is sent, so the first try is lost.
    connection = TcpConnection::Adopt(here, client.Release());
    connection->KeepRetrying();
    link.Set({.isDown = true});
    connection->Send("hello");
  });
  // After 15 s the kernel's next try would be the one at 26 s, 11 s away. The 8 s allowed below
  // therefore pass only if the connection tries sooner.
  std::this_thread::sleep_for(15s);
  link.Set({});
  std::future<std::string> message = received.get_future();
  EXPECT_EQ(message.wait_for(8s), std::future_status::ready);
  // Each connection is destroyed on the loop that it works on.
  here.Call([&] { connection.reset(); });
  there->Call([&] {
    accepted.reset();
    listener.reset();
  });
}

} // namespace
} // namespace orva::net
