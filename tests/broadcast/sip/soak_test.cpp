#include "tests/broadcast/sip/host.h"
#include "tests/support/process.h"

namespace orva::test {
namespace {

TEST_F(SipTest, AHundredCallsLeaveMemoryThreadsAndDescriptorsFlat) {
  Phone alice({.user = "alice"}), bob({.user = "bob", .transport = ORVA_SIP_TCP});
  alice.AnswerAll();
  bob.AnswerAll();
  const auto makeCalls = [&](int count) {
    for (int number = 0; number < count; ++number) {
      Phone &caller = number % 2 ? alice : bob, &callee = number % 2 ? bob : alice;
      ASSERT_EQ(caller.Call(callee.settings.user), 0u);
      ASSERT_TRUE(caller.Told({"connected"}) && callee.Told({"incoming", "connected"}));
      ASSERT_TRUE(alice.Sees());
      ASSERT_TRUE(bob.Hears(1000));
      ASSERT_TRUE(alice.Hears(1000));
      ASSERT_EQ((number % 4 < 2 ? caller : callee).Stop(), 0u);
      ASSERT_TRUE(caller.Told({"disconnected"}) && callee.Told({"disconnected"}));
    }
  };
  // SIP keeps a transaction for 32 seconds, and GLib an idle thread for 15.
  constexpr auto Settling = std::chrono::seconds(40);
  ASSERT_NO_FATAL_FAILURE(makeCalls(12));
  std::this_thread::sleep_for(Settling);
  const size_t heap = HeapBytes(), threads = ThreadCount(), files = OpenFileCount();

  ASSERT_NO_FATAL_FAILURE(makeCalls(100));
  std::this_thread::sleep_for(Settling);
  constexpr size_t Slack = 1536 << 10; // the caches of malloc and GLib are still filling
  EXPECT_TRUE(
      WaitUntil([&] { return HeapBytes() < heap + Slack && ThreadCount() <= threads && OpenFileCount() <= files; }));
  std::printf("heap %zu -> %zu bytes, threads %zu -> %zu, descriptors %zu -> %zu\n", heap, HeapBytes(), threads,
              ThreadCount(), files, OpenFileCount());
}

} // namespace
} // namespace orva::test
