// This tests VISCA on a pseudo-terminal. Plain ports and Pelco-D are tested at the exports, in tests/control/serial/.
#include "companions/serial/serial.h"
#include "tests/support/pseudo_terminal.h"
#include "tests/support/wait.h"

#include <gtest/gtest.h>

#include <mutex>

namespace orva::serial {
namespace {

using Data = std::vector<uint8_t>;

TEST(Visca, AddsWhatACommandLacks) {
  const test::PseudoTerminal camera;
  const ConnectionPtr connection = TyViscaCreateConnection(2, camera.Path(), 9600);
  ASSERT_TRUE(connection);
  const std::pair<Data, Data> cases[] = {
      {{0x01, 0x04, 0x07, 0x02}, {0x82, 0x01, 0x04, 0x07, 0x02, 0xFF}},
      {{0x09, 0x04, 0x47, 0xFF}, {0x82, 0x09, 0x04, 0x47, 0xFF}},
      {{0x88, 0x30, 0x01, 0xFF}, {0x88, 0x30, 0x01, 0xFF}},
  };
  EXPECT_EQ(TyViscaSend_ViscaCommand(*connection, {}), Result::BadCommand);
  EXPECT_EQ(TyViscaSend_ViscaCommand(*connection, Data(257, 1)), Result::BadCommand);
  for (const auto& [command, packet] : cases) {
    EXPECT_EQ(TyViscaSend_ViscaCommand(*connection, command), Result::Success);
    EXPECT_EQ(camera.Receive(packet.size()), packet);
  }
}

TEST(Visca, DeliversWholeRepliesHoweverTheLineCutsThem) {
  const test::PseudoTerminal camera;
  camera.BecomePort(7);
  std::mutex lock;
  std::vector<Data> replies;
  const auto haveCome = [&](size_t count) {
    return test::WaitUntil([&] {
      const std::lock_guard guard(lock);
      return replies.size() >= count;
    });
  };
  const ConnectionPtr connection = TyViscaCreateConnection(1, "com7", 38400);
  ASSERT_TRUE(connection);
  TyViscaRegisterReceivedDataCallback(*connection, [&](Bytes reply) {
    const std::lock_guard guard(lock);
    replies.emplace_back(reply.begin(), reply.end());
  });
  camera.Send({0x90, 0x41, 0xFF, 0x90, 0x51, 0xFF, 0x90, 0x50});
  ASSERT_TRUE(haveCome(2));
  camera.Send({0x02, 0xFF});
  ASSERT_TRUE(haveCome(3));
  EXPECT_EQ(replies, (std::vector<Data>{{0x90, 0x41, 0xFF}, {0x90, 0x51, 0xFF}, {0x90, 0x50, 0x02, 0xFF}}));
}

TEST(Visca, RefusesWhatIsNoPortOrNoAddress) {
  for (const char* port : {"", "COM", "COM0", "ttyS0", "/dev/null"})
    EXPECT_FALSE(TyViscaCreateConnection(1, port, 9600));
  const test::PseudoTerminal camera;
  const ConnectionPtr connection = TyViscaCreateConnection(9, camera.Path(), 9600);
  ASSERT_TRUE(connection);
  EXPECT_EQ(TyViscaSend_ViscaCommand(*connection, Data{0x01, 0x06, 0x04}), Result::BadCommand);
}

} // namespace
} // namespace orva::serial
