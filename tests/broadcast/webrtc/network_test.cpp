// In these tests the peers are some distance apart, and packets get lost.
#include "tests/broadcast/webrtc/host.h"
#include "tests/support/faulty_link.h"

#include <ranges>

namespace orva::test::webrtc {
namespace {

constexpr LinkFaults Lossy = {.delay = 10, .loss = 1, .reorder = 1};

testing::AssertionResult AreWholeAndInOrder(const Receiver::Session& seen) {
  const auto place = std::ranges::adjacent_find(seen.numbers, std::greater_equal());
  if (place == seen.numbers.end() && seen.numbers[0] >= 0 && seen.haveTimesRisen) return testing::AssertionSuccess();
  return testing::AssertionFailure() << "have times risen: " << seen.haveTimesRisen << ", frames "
                                     << testing::PrintToString(seen.numbers);
}

// After such an outage each side has long been silent for the other, and TCP waits for seconds before it tries again.
TEST(WebRtcNetwork, ShowsOnlyWholeFramesAndGoesOnInSyncAfterAnOutage) {
  FaultyLink link;
  if (!link.Enter()) GTEST_SKIP() << "no right to make a network namespace";
  Room room;
  room.address = FaultyLink::Here;
  Chatter ann(room, "Ann");
  std::optional<Chatter> bob;
  std::optional<Sender> sender;
  std::optional<Receiver> receiver;
  link.RunThere([&] {
    bob.emplace(room, "Bob");
    receiver.emplace(*bob);
  });
  sender.emplace(ann);
  link.Set(Lossy);
  ASSERT_TRUE(ann.Call(*bob));
  const auto shows = [&](size_t more, std::chrono::seconds limit) {
    return WaitUntil(
        [&, goal = receiver->Seen().numbers.size() + more] { return receiver->Seen().numbers.size() >= goal; }, limit);
  };
  ASSERT_TRUE(shows(8 * Sender::Rate, 60s));
  link.Set({.isDown = true});
  std::this_thread::sleep_for(13s);
  link.Set(Lossy);
  EXPECT_TRUE(shows(Sender::Rate / 2, 5s));
  EXPECT_TRUE(AreWholeAndInOrder(receiver->Seen()));
  EXPECT_TRUE(receiver->IsInSync());
  EXPECT_TRUE(ann.Of("disconnected").empty() && bob->Of("disconnected").empty());
}

TEST(WebRtcNetwork, ASilentCallYieldsToItsPeerWhoHasJoinedAnew) {
  FaultyLink link;
  if (!link.Enter()) GTEST_SKIP() << "no right to make a network namespace";
  Room room;
  room.address = FaultyLink::Here;
  Chatter ann(room, "Ann");
  std::optional<Chatter> bob;
  link.RunThere([&] { bob.emplace(room, "Bob"); });
  ASSERT_TRUE(bob->Call(ann));
  Chatter cat(room, "Cat"), again(room, "Bob");
  const auto isRefused = [&](Chatter& caller) {
    const size_t before = caller.Of("connected 1 13").size();
    return ORVA_START_WEBRTC_CHAT(caller, ann.id) == 0 && caller.WaitFor("connected 1 13", before + 1);
  };
  EXPECT_TRUE(isRefused(again)); // Bob is still there
  link.Set({.isDown = true});
  std::this_thread::sleep_for(6s);
  EXPECT_TRUE(isRefused(cat));
  EXPECT_TRUE(again.Call(ann));
  EXPECT_TRUE(ann.WaitFor("disconnected 2"));
}

// The room is farther away than the two are from each other, so their media overtake the descriptions. Neither sender
// exists when the call is made, and the one that was called has more sessions.
TEST(WebRtcNetwork, TakesInSessionsThatStartDuringTheCall) {
  FaultyLink link;
  if (!link.Enter()) GTEST_SKIP() << "no right to make a network namespace";
  std::optional<Room> room;
  link.RunThere([&] { room.emplace(); });
  room->address = FaultyLink::There;
  link.Set({.delay = 200});
  Chatter ann(*room, "Ann"), bob(*room, "Bob");
  ASSERT_TRUE(ann.Call(bob));
  const Receiver annSees(ann), bobSees(bob);
  const auto select = [](const Receiver& receiver, int sessions) {
    const auto hasFailed = [&](int session) {
      return ORVA_SET_BROADCAST_CLIENT_OUTPUT_STREAMS(receiver, session, 2 * session, 2 * session + 1, 0, 0, 0) != 0;
    };
    return WaitUntil([&] { return std::ranges::none_of(std::views::iota(0, sessions), hasFailed); });
  };
  const Sender annSends(ann, 2);
  ASSERT_TRUE(select(bobSees, 2));
  EXPECT_TRUE(bobSees.Plays(1));
  const Sender bobSends(bob, 3);
  ASSERT_TRUE(select(annSees, 3));
  for (const uint32_t session : {0, 1, 2}) EXPECT_TRUE(annSees.Plays(session)) << session;
  for (const uint32_t session : {0, 1}) EXPECT_TRUE(bobSees.Plays(session)) << session;
}

} // namespace
} // namespace orva::test::webrtc
