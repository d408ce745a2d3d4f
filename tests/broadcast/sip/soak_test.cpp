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
  const auto settle = [&] {
    std::this_thread::sleep_for(std::chrono::seconds(40));
    alice.Forget();
    bob.Forget();
  };
  ASSERT_NO_FATAL_FAILURE(makeCalls(12));
  settle();
  const size_t threads = ThreadCount(), files = OpenFileCount();

  // A leak shows in every round; a queue or table that grows to its size on a busy machine, only in some.
  constexpr int Calls = 50, LeastRounds = 2, MostRounds = 5;
  constexpr ptrdiff_t MostBytesPerCall = 400;
  bool isFlat = false;
  for (int round = 0; round < (isFlat ? LeastRounds : MostRounds); ++round) {
    const size_t heap = HeapBytes();
    ASSERT_NO_FATAL_FAILURE(makeCalls(Calls));
    settle();
    const auto growth = ptrdiff_t(HeapBytes() - heap);
    std::printf("%d calls: heap %zu %+td bytes\n", Calls, heap, growth);
    isFlat |= growth < Calls * MostBytesPerCall;
  }
  EXPECT_TRUE(isFlat);
  EXPECT_TRUE(WaitUntil([&] { return ThreadCount() <= threads && OpenFileCount() <= files; }));
}

} // namespace
} // namespace orva::test
