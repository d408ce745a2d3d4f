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
  // The address 2 gives the first byte 0x80 + 2 = 0x82, and 0xFF ends a packet. The second command
  // already has its end, and the third, which begins with the broadcast byte 0x88, goes out
  // unchanged.
  const std::pair<Data, Data> cases[] = {
      {{0x01, 0x04, 0x07, 0x02}, {0x82, 0x01, 0x04, 0x07, 0x02, 0xFF}},
      {{0x09, 0x04, 0x47, 0xFF}, {0x82, 0x09, 0x04, 0x47, 0xFF}},
      {{0x88, 0x30, 0x01, 0xFF}, {0x88, 0x30, 0x01, 0xFF}},
  };
  // An empty command and one of 257 bytes are refused before the good ones are sent, so bytes that
  // leaked from them would spoil the first Receive below.
  EXPECT_EQ(TyViscaSend_ViscaCommand(*connection, {}), Result::BadCommand);
  EXPECT_EQ(TyViscaSend_ViscaCommand(*connection, Data(257, 1)), Result::BadCommand);
  for (const auto& [command, packet] : cases) {
    EXPECT_EQ(TyViscaSend_ViscaCommand(*connection, command), Result::Success);
    EXPECT_EQ(camera.Receive(packet.size()), packet);
  }
}

// Gathers replies under a lock, because the callback can run while the test's thread compares. The
// callback keeps a pointer to this object, so declare it before the connection, which is then
// destroyed first.
struct Replies {
  // Waits until the whole list matches, in order. It returns at the first match, so it doesn't
  // notice a surplus reply that comes later.
  bool Have(const std::vector<Data>& expected) {
    return test::WaitUntil([&] {
      const std::lock_guard guard(lock);
      return replies == expected;
    });
  }
  void Collect(const ConnectionPtr& connection) {
    TyViscaRegisterReceivedDataCallback(*connection, [this](Bytes reply) {
      const std::lock_guard guard(lock);
      replies.emplace_back(reply.begin(), reply.end());
    });
  }

 private:
  std::mutex lock;
  std::vector<Data> replies;
};

TEST(Visca, DeliversWholeRepliesHoweverTheLineCutsThem) {
  const test::PseudoTerminal camera;
  camera.BecomePort(7);
  Replies replies;
  const ConnectionPtr connection = TyViscaCreateConnection(1, "com7", 38400);
  ASSERT_TRUE(connection);
  replies.Collect(connection);
  // Two whole replies and the start of a third: the third must be held back until its 0xFF arrives
  // with the next piece.
  camera.Send({0x90, 0x41, 0xFF, 0x90, 0x51, 0xFF, 0x90, 0x50});
  ASSERT_TRUE(replies.Have({{0x90, 0x41, 0xFF}, {0x90, 0x51, 0xFF}}));
  camera.Send({0x02, 0xFF});
  EXPECT_TRUE(replies.Have({{0x90, 0x41, 0xFF}, {0x90, 0x51, 0xFF}, {0x90, 0x50, 0x02, 0xFF}}));
}

TEST(Visca, CamerasOnOneLineGetTheirOwnRepliesAndShareTheOthers) {
  const test::PseudoTerminal line;
  Replies first, second;
  const ConnectionPtr firstCamera = TyViscaCreateConnection(1, line.Path(), 9600),
                      secondCamera = TyViscaCreateConnection(2, line.Path(), 9600);
  ASSERT_TRUE(firstCamera && secondCamera);
  first.Collect(firstCamera);
  second.Collect(secondCamera);
  const Data command = {0x01, 0x06, 0x04};
  EXPECT_EQ(TyViscaSend_ViscaCommand(*secondCamera, command), Result::Success);
  EXPECT_EQ(TyViscaSend_ViscaCommand(*firstCamera, command), Result::Success);
  // The packets leave in the order of the calls, five bytes each, and don't mix.
  EXPECT_EQ(line.Receive(10), (Data{0x82, 0x01, 0x06, 0x04, 0xFF, 0x81, 0x01, 0x06, 0x04, 0xFF}));
  // A reply begins with 0x80 plus 16 times the sender's address: 0x90 is camera 1 and 0xA0 camera
  // 2. Both connections get the broadcast 0x88 and 0xB0, as no connection here has address 3.
  line.Send({0x88, 0x30, 0x03, 0xFF, 0xA0, 0x41, 0xFF, 0x90, 0x42, 0xFF, 0xB0, 0x41, 0xFF});
  EXPECT_TRUE(first.Have({{0x88, 0x30, 0x03, 0xFF}, {0x90, 0x42, 0xFF}, {0xB0, 0x41, 0xFF}}));
  EXPECT_TRUE(second.Have({{0x88, 0x30, 0x03, 0xFF}, {0xA0, 0x41, 0xFF}, {0xB0, 0x41, 0xFF}}));
}

TEST(Visca, RefusesWhatIsNoPortOrNoAddress) {
  // The last one can be opened, but is no terminal.
  for (const char* port : {"", "COM", "COM0", "ttyS0", "/dev/null"})
    EXPECT_FALSE(TyViscaCreateConnection(1, port, 9600));
  const test::PseudoTerminal camera;
  // VISCA addresses devices 1 to 7. A 9 is refused only when a command is sent, not when the
  // connection is made.
  const ConnectionPtr connection = TyViscaCreateConnection(9, camera.Path(), 9600);
  ASSERT_TRUE(connection);
  EXPECT_EQ(TyViscaSend_ViscaCommand(*connection, Data{0x01, 0x06, 0x04}), Result::BadCommand);
}

} // namespace
} // namespace orva::serial
