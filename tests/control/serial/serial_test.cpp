// This tests serial ports at the exports, with a pseudo-terminal as the line.
#include "include/orva/serial.h"
#include "tests/support/forked_worker.h"
#include "tests/support/no_threads.h"
#include "tests/support/pseudo_terminal.h"
#include "tests/support/temporary_directory.h"
#include "tests/support/wait.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <filesystem>
#include <mutex>
#include <optional>
#include <thread>

#include <asm/termbits.h>
#include <sys/ioctl.h>

namespace orva::test {
namespace {

using Data = std::vector<uint8_t>;
constexpr int32_t Number = 1000;

class Serial : public testing::Test {
 protected:
  Serial() { line.BecomePort(Number); }
  ~Serial() override { ORVA_DESTROY_SERIAL_PORT(port); }

  uint32_t Open(uint32_t baudRate = 9600, uint32_t flow = ORVA_FLOW_NONE) {
    return ORVA_CREATE_SERIAL_PORT(Number, &port, baudRate, 8, ORVA_PARITY_NONE, ORVA_STOP_BITS_ONE, flow, 1);
  }
  uint32_t Send(const Data& data) { return ORVA_SEND_SERIAL_PORT_DATA(port, data.data(), uint32_t(data.size())); }

  termios2 Mode() const {
    termios2 mode{};
    ioctl(line.Descriptor(), TCGETS2, &mode);
    return mode;
  }

  void Listen() {
    const auto onData = [](void* port, int32_t number, const uint8_t* data, uint32_t size, void* user) {
      Serial& self = *static_cast<Serial*>(user);
      EXPECT_EQ(port, self.port);
      EXPECT_EQ(number, Number);
      const std::lock_guard guard(self.lock);
      std::copy_n(data, size, std::back_inserter(self.received));
    };
    ASSERT_EQ(ORVA_REGISTER_SERIAL_PORT_RECEIVED_DATA_CALLBACK(port, onData, this), 0u);
  }

  bool Receives(const Data& expected) {
    return WaitUntil([&] {
      const std::lock_guard guard(lock);
      return received == expected;
    });
  }

  PseudoTerminal line;
  void* port = nullptr;
  std::mutex lock;
  Data received;
};

TEST_F(Serial, EveryByteValuePassesUnchangedInBothDirections) {
  ASSERT_EQ(Open(), 0u);
  Listen();
  Data data(ORVA_SERIAL_MAX_DATA);
  for (size_t i = 0; i < data.size(); ++i) data[i] = uint8_t(i);
  line.Send(data);
  EXPECT_TRUE(Receives(data));
  std::ranges::reverse(data); // an echo would come first, and differ
  EXPECT_EQ(Send(data), 0u);
  EXPECT_EQ(line.Receive(data.size()), data);

  data.push_back(0);
  EXPECT_EQ(Send(data), ORVA_STATUS_INVALID_ARGUMENT);
  EXPECT_EQ(ORVA_SEND_SERIAL_PORT_DATA(port, data.data(), 0), ORVA_STATUS_INVALID_ARGUMENT);
}

TEST_F(Serial, RatesAreRoundedUpToStandardOnes) {
  const std::pair<uint32_t, uint32_t> rates[] = {{100, 110},    {110, 110},     {111, 300},      {9600, 9600},
                                                 {9601, 14400}, {56000, 56000}, {128001, 256000}};
  for (const auto& [asked, set] : rates) {
    ASSERT_EQ(Open(asked), 0u);
    EXPECT_EQ(Mode().c_ospeed, set) << asked;
    ASSERT_EQ(ORVA_DESTROY_SERIAL_PORT(port), 0u);
  }
}

// A pseudo-terminal forces eight bits and clears PARENB, but keeps the other flags.
TEST_F(Serial, SettingsReachTheLine) {
  ASSERT_EQ(ORVA_CREATE_SERIAL_PELCO_PORT(Number, 1, &port, 2500, 7, ORVA_PARITY_MARK, ORVA_STOP_BITS_TWO,
                                          ORVA_FLOW_RTS_CTS_AND_XON_XOFF, 0),
            0u);
  constexpr tcflag_t Expected = PARODD | CMSPAR | CSTOPB | CRTSCTS;
  EXPECT_EQ(Mode().c_cflag & Expected, Expected);
  EXPECT_EQ(Mode().c_iflag & (IXON | IXOFF), tcflag_t(IXON | IXOFF));
  EXPECT_EQ(Mode().c_ospeed, 2500u);
}

TEST_F(Serial, RefusesWhatItCannotOpen) {
  const struct {
    int32_t number;
    uint32_t dataBits, parity, stopBits, flow, status;
  } cases[] = {{Number, 8, 5, 0, 0, ORVA_STATUS_INVALID_ARGUMENT},
               {Number, 8, 0, 3, 0, ORVA_STATUS_INVALID_ARGUMENT},
               {Number, 8, 0, 0, 6, ORVA_STATUS_INVALID_ARGUMENT},
               {Number, 9, 0, 0, 0, ORVA_STATUS_NOT_SUPPORTED},
               {Number, 8, 0, 0, ORVA_FLOW_DTR_DSR, ORVA_STATUS_NOT_SUPPORTED},
               {Number, 8, 0, 0, ORVA_FLOW_DTR_DSR_AND_XON_XOFF, ORVA_STATUS_NOT_SUPPORTED},
               {Number + 1, 8, 0, 0, 0, ORVA_STATUS_NO_MEMORY}};
  for (const auto& c : cases) {
    EXPECT_EQ(ORVA_CREATE_SERIAL_PORT(c.number, &port, 9600, c.dataBits, c.parity, c.stopBits, c.flow, 0), c.status);
    EXPECT_EQ(port, nullptr);
  }
  ASSERT_EQ(Open(), 0u);
  EXPECT_EQ(Open(), ORVA_STATUS_NO_MEMORY) << "the port is in use";
}

TEST_F(Serial, IsClosedWhereTheProcessHasNoThreadToSpare) {
  ASSERT_EQ(Open(), 0u);
  {
    const NoThreads limit;
    ASSERT_EQ(ORVA_DESTROY_SERIAL_PORT(port), 0u);
  }
  EXPECT_EQ(Open(), 0u) << "the port is still in use";
}

TEST_F(Serial, EnumerationListsConfiguredPortsThatExist) {
  setenv("ORVA_SERIAL_PORTS", ("junk,999=/dev/absent,1000=" + line.Path()).c_str(), 1);
  int32_t numbers[400] = {};
  uint32_t count = 0;
  EXPECT_EQ(ORVA_SERIAL_PORT_ENUMERATION(numbers, &count), ORVA_STATUS_END);
  EXPECT_EQ(numbers[0], 0);
  ASSERT_EQ(ORVA_SERIAL_PORT_ENUMERATION(numbers, &count), 0u);
  EXPECT_EQ(numbers[count - 1], Number);
  EXPECT_EQ(std::ranges::count(numbers, 999), 0);
}

TEST_F(Serial, SignalsAreSentOrFail) {
  ASSERT_EQ(Open(9600, ORVA_FLOW_XON_XOFF), 0u);
  EXPECT_EQ(ORVA_SEND_SERIAL_PORT_SIGNAL(port, ORVA_SERIAL_XOFF), 0u);
  EXPECT_EQ(ORVA_SEND_SERIAL_PORT_SIGNAL(port, ORVA_SERIAL_XON), 0u);
  EXPECT_EQ(line.Receive(2), (Data{0x13, 0x11}));
  EXPECT_EQ(ORVA_SEND_SERIAL_PORT_SIGNAL(port, ORVA_SERIAL_DTR_ON), ORVA_STATUS_FAILED) << "it has no modem lines";
  EXPECT_EQ(ORVA_SEND_SERIAL_PORT_SIGNAL(port, 8), ORVA_STATUS_INVALID_ARGUMENT);
}

TEST_F(Serial, PelcoFramesCommandsAndPassesValidFrames) {
  ASSERT_EQ(ORVA_CREATE_SERIAL_PELCO_PORT(Number, 0xF0, &port, 2400, 8, 0, 0, 0, 1), 0u);
  Listen();
  const Data otherCamera = {0xFF, 0x01, 0x00, 0x04, 0x3F, 0x00, 0x44};
  EXPECT_EQ(Send({0xFF, 0x01, 0x00, 0x04, 0x3F, 0x00, 0x45}), ORVA_STATUS_INVALID_ARGUMENT);
  EXPECT_EQ(Send({0x00, 0x04, 0x3F}), ORVA_STATUS_INVALID_ARGUMENT);
  EXPECT_EQ(ORVA_SEND_SERIAL_PORT_SIGNAL(port, ORVA_SERIAL_XON), 0u);
  EXPECT_EQ(Send({0x00, 0x0A, 0x20, 0x21}), 0u);
  EXPECT_EQ(Send(otherCamera), 0u);
  EXPECT_EQ(line.Receive(7), (Data{0xFF, 0xF0, 0x00, 0x0A, 0x20, 0x21, 0x3B}));
  EXPECT_EQ(line.Receive(7), otherCamera);
  line.Send({0xFF, 0xF0, 0x00, 0x3B});
  EXPECT_TRUE(Receives({0xFF, 0xF0, 0x00, 0x3B}));
}

// A pseudo-terminal takes all at once, as the kernel does for a real line.
TEST_F(Serial, ASendReturnsWhenTheLineHasCarriedItAndNothingOvertakesIt) {
  constexpr uint32_t Rate = 2400, BitsPerFrame = 7 * 10;
  ASSERT_EQ(ORVA_CREATE_SERIAL_PELCO_PORT(Number, 1, &port, Rate, 8, 0, 0, 0, 0), 0u);
  const Data move = {0x00, 0x02, 0x20, 0x00}, stop = {0x00, 0x00, 0x00, 0x00};
  std::atomic<uint32_t> moves = 0;
  const auto begin = std::chrono::steady_clock::now();
  std::jthread joystick([&](const std::stop_token& end) {
    while (!end.stop_requested() && Send(move) == 0) ++moves;
  });
  ASSERT_TRUE(WaitUntil([&] { return moves >= 10; }));
  EXPECT_GE(std::chrono::steady_clock::now() - begin, std::chrono::milliseconds(10 * BitsPerFrame * 1000 / Rate));
  const uint32_t before = moves;
  EXPECT_EQ(Send(stop), 0u);
  EXPECT_LE(moves, before + 2) << "the stop has waited for moves that came later";
}

TEST_F(Serial, ALineThatIsHeldFailsTheSendAndDropsIt) {
  ASSERT_EQ(Open(115200, ORVA_FLOW_XON_XOFF), 0u);
  Listen();
  line.Send({0x13, 'x'});
  ASSERT_TRUE(Receives({'x'}));
  EXPECT_EQ(Send({1}), ORVA_STATUS_FAILED);
  line.Send({0x11, 'y'});
  ASSERT_TRUE(Receives({'x', 'y'}));
  EXPECT_EQ(Send({2}), 0u);
  EXPECT_EQ(line.Receive(1), Data{2});
}

TEST_F(Serial, AnAdapterThatDropsOutAndReturnsWorksAgain) {
  const TemporaryDirectory directory;
  const std::string path = directory.File("adapter");
  setenv("ORVA_SERIAL_PORTS", (std::to_string(Number) + "=" + path).c_str(), 1);
  std::optional<PseudoTerminal> adapter(std::in_place);
  std::filesystem::create_symlink(adapter->Path(), path);
  ASSERT_EQ(Open(), 0u);
  Listen();
  for (uint8_t time = 1; time <= 2; ++time) {
    std::filesystem::remove(path);
    adapter.reset();
    EXPECT_EQ(Send({0}), ORVA_STATUS_FAILED);
    adapter.emplace();
    std::filesystem::create_symlink(adapter->Path(), path);
    ASSERT_TRUE(WaitUntil([&] { return Send({time}) == 0; }));
    EXPECT_EQ(adapter->Receive(1), Data{time});
    adapter->Send({time});
    EXPECT_TRUE(Receives(time == 1 ? Data{1} : Data{1, 2}));
  }
}

TEST_F(Serial, PelcoCamerasShareTheirLine) {
  const auto open = [](uint8_t address, uint32_t baudRate) {
    void* camera = nullptr;
    (void)ORVA_CREATE_SERIAL_PELCO_PORT(Number, address, &camera, baudRate, 8, 0, 0, 0, 0);
    return camera;
  };
  port = open(1, 9600);
  void* const second = open(2, 9600);
  ASSERT_TRUE(port && second);
  EXPECT_EQ(open(3, 2400), nullptr) << "a line has one speed";
  Listen();
  const uint8_t command[] = {0x00, 0x08, 0x00, 0x20};
  EXPECT_EQ(ORVA_SEND_SERIAL_PORT_DATA(second, command, sizeof command), 0u);
  EXPECT_EQ(line.Receive(7), (Data{0xFF, 0x02, 0x00, 0x08, 0x00, 0x20, 0x2A}));
  ASSERT_EQ(ORVA_DESTROY_SERIAL_PORT(second), 0u);
  EXPECT_EQ(ORVA_SEND_SERIAL_PORT_DATA(port, command, sizeof command), 0u);
  EXPECT_EQ(line.Receive(7), (Data{0xFF, 0x01, 0x00, 0x08, 0x00, 0x20, 0x29}));
  line.Send({0xFF, 0x01, 0x00, 0x01});
  EXPECT_TRUE(Receives({0xFF, 0x01, 0x00, 0x01}));
  ASSERT_EQ(ORVA_DESTROY_SERIAL_PORT(port), 0u);
  EXPECT_EQ(Open(), 0u) << "the last one closes the line";
}

TEST_F(Serial, ADestroyInsideTheCallbackFreesThePort) {
  ASSERT_EQ(Open(), 0u);
  static std::atomic<int> calls;
  calls = 0;
  const auto destroy = [](void* port, int32_t, const uint8_t*, uint32_t, void*) {
    EXPECT_EQ(ORVA_DESTROY_SERIAL_PORT(port), 0u);
    ++calls;
  };
  ASSERT_EQ(ORVA_REGISTER_SERIAL_PORT_RECEIVED_DATA_CALLBACK(port, destroy, nullptr), 0u);
  line.Send(Data(3000, 1));
  ASSERT_TRUE(WaitUntil([&] { return calls > 0; }));
  EXPECT_EQ(Send({1}), ORVA_STATUS_INVALID_ARGUMENT);
  EXPECT_TRUE(WaitUntil([&] { return Open() == 0; }));
  EXPECT_EQ(calls, 1);
}

// Two handles share one thread, so a callback of one must not hold up the destroy of the other.
TEST_F(Serial, ACallbackThatWaitsForTheHostHoldsUpNoDestroyOfItsNeighbor) {
  void* cameras[2] = {};
  for (uint8_t i = 0; i < 2; ++i)
    ASSERT_EQ(ORVA_CREATE_SERIAL_PELCO_PORT(Number, i, &cameras[i], 9600, 8, 0, 0, 0, 0), 0u);
  static std::mutex hostLock;
  static std::atomic<bool> isWaiting, hasReturned;
  isWaiting = hasReturned = false;
  const auto wait = [](void*, int32_t, const uint8_t*, uint32_t, void*) {
    isWaiting = true;
    const std::lock_guard guard(hostLock);
    hasReturned = true;
  };
  ASSERT_EQ(ORVA_REGISTER_SERIAL_PORT_RECEIVED_DATA_CALLBACK(cameras[0], wait, nullptr), 0u);
  {
    const std::lock_guard guard(hostLock);
    line.Send({1});
    ASSERT_TRUE(WaitUntil([&] { return isWaiting.load(); }));
    for (void* const camera : cameras) EXPECT_EQ(ORVA_DESTROY_SERIAL_PORT(camera), 0u);
    EXPECT_FALSE(hasReturned);
  }
  EXPECT_TRUE(WaitUntil([&] { return Open() == 0; }));
}

TEST_F(Serial, ADestroyLetsASendFinishAndFreesThePort) {
  ASSERT_EQ(Open(300), 0u);
  uint32_t status = ORVA_STATUS_FAILED;
  std::thread sender([&] { status = Send({1, 2, 3, 4, 5, 6, 7, 8}); });
  EXPECT_EQ(line.Receive(8).size(), 8u); // which the line will have carried after 0.3 s
  EXPECT_EQ(ORVA_DESTROY_SERIAL_PORT(port), 0u);
  EXPECT_EQ(Open(), 0u);
  sender.join();
  EXPECT_EQ(status, 0u);
}

TEST_F(Serial, ADestroyFreesThePortThoughTheHostHasForkedMeanwhile) {
  ASSERT_EQ(Open(), 0u);
  const ForkedWorker worker;
  EXPECT_EQ(ORVA_DESTROY_SERIAL_PORT(port), 0u);
  EXPECT_EQ(Open(), 0u);
}

} // namespace
} // namespace orva::test
