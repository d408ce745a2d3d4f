// This tests calls between two of our phones.
#include "include/orva/broadcast_client.h"
#include "include/orva/broadcast_server.h"
#include "tests/broadcast/sip/host.h"
#include "tests/support/library_log.h"
#include "tests/support/process.h"

#include <future>

namespace orva::test {
namespace {

TEST_F(SipTest, OneSenderAndReceiverServeCallAfterCallInEveryAudioFormat) {
  Phone alice({.user = "alice", .hertz = 600}), bob({.user = "bob", .hertz = 1000});
  bob.AnswerAll();
  // Each pair is what is set, and what the called side is told: formats without a code of their own travel as the
  // nearest.
  constexpr std::pair<uint32_t, uint32_t> formats[] = {{ORVA_AUDIO_AAC, ORVA_AUDIO_AAC},
                                                       {ORVA_AUDIO_PCM, ORVA_AUDIO_PCM},
                                                       {ORVA_AUDIO_AAC_ADTS, ORVA_AUDIO_AAC},
                                                       {ORVA_AUDIO_MP3, ORVA_AUDIO_PCM},
                                                       {ORVA_AUDIO_G726, ORVA_AUDIO_G726}};
  for (const auto& [format, offered] : formats) {
    SCOPED_TRACE(format);
    alice.SetAudio(format);
    bob.SetAudio(format);
    ASSERT_EQ(alice.Call("bob@10.77.0.1"), 0u);
    ASSERT_TRUE(alice.Told({"connected bob@10.77.0.1"}));
    ASSERT_TRUE(bob.Told({"incoming " + std::to_string(offered), "connected sip:alice@10.77.0.1"}));
    EXPECT_TRUE(alice.Sees() && bob.Sees());
    EXPECT_TRUE(alice.Hears(1000));
    EXPECT_TRUE(bob.Hears(600));
    ASSERT_EQ(bob.Stop(), 0u);
    ASSERT_TRUE(alice.Told({"disconnected"}) && bob.Told({"disconnected"}));
  }
}

TEST_F(SipTest, AudioAndVideoStayTogetherWhenOneIsFedLate) {
  Phone ann({.user = "ann", .framesOfAudioLag = 9}), bob({.user = "bob"});
  bob.AnswerAll();
  ASSERT_EQ(ann.Call("bob"), 0u);
  EXPECT_TRUE(bob.IsInSync());
}

// After each loss that is not made up for, the picture would stand still until a key frame has come.
TEST_F(SipTest, LostPacketsOfVideoAreSentAgain) {
  Phone alice({.user = "alice"}), bob({.user = "bob"});
  bob.AnswerAll();
  ASSERT_EQ(alice.Call("bob"), 0u);
  ASSERT_TRUE(bob.Sees());
  ASSERT_TRUE(PrivateNetwork::DropUdp(5));
  bob.Forget();
  constexpr size_t Judged = 8 * SyncMeter::Rate;
  ASSERT_TRUE(WaitUntil([&] { return bob.FramesSeen().size() > Judged; }, std::chrono::seconds(60)));
  const std::vector<int> numbers = bob.FramesSeen();
  EXPECT_EQ(std::ranges::adjacent_find(numbers, std::greater_equal()), numbers.end());
  const ptrdiff_t sent = numbers.back() - numbers.front() + 1;
  EXPECT_LT(sent - std::ssize(numbers), sent / 5) << testing::PrintToString(numbers);
}

TEST_F(SipTest, SenderAndReceiverMayStartInTheMiddleOfACall) {
  Phone alice({.user = "alice"}), bob({.user = "bob"});
  bob.AnswerAll();
  ASSERT_EQ(ORVA_STOP_BROADCAST_SERVER(alice.sender), 0u);
  ASSERT_EQ(alice.Call("bob"), 0u);
  ASSERT_TRUE(alice.Sees());
  ASSERT_EQ(ORVA_START_BROADCAST_SERVER(alice.sender, nullptr), 0u);
  EXPECT_TRUE(bob.Sees());
  EXPECT_TRUE(bob.Hears(1000));

  // The only key frame has passed, so the peer has to be asked for another.
  ASSERT_EQ(ORVA_START_BROADCAST_CLIENT(alice.receiver, 0, 0, 0), 0u);
  EXPECT_TRUE(alice.Sees());
}

TEST_F(SipTest, WhatTheSenderCannotSendIsStillReceived) {
  const LibraryLog log;
  Phone alice({.user = "alice", .hertz = 600, .video = ORVA_VIDEO_H265, .audio = ORVA_AUDIO_OPUS});
  Phone bob({.user = "bob", .audio = ORVA_AUDIO_OPUS});
  bob.AnswerAll();
  ASSERT_EQ(alice.Call("bob"), 0u);
  EXPECT_TRUE(bob.Sees());
  EXPECT_TRUE(alice.Hears(1000));
  EXPECT_EQ(log.Count("no video is sent"), 1u);
}

TEST_F(SipTest, CallsThatAreCancelledDeclinedOrMeetABusyLine) {
  const LibraryLog log;
  Phone alice({.user = "alice"}), bob({.user = "bob"}), carol({.user = "carol"});
  EXPECT_EQ(bob.Accept(), ORVA_STATUS_WRONG_STATE);

  ASSERT_EQ(alice.Call("bob"), 0u);
  ASSERT_TRUE(bob.Told({"incoming"}));
  EXPECT_EQ(alice.Call("carol"), ORVA_STATUS_WRONG_STATE);
  EXPECT_EQ(alice.Accept(), ORVA_STATUS_WRONG_STATE);
  ASSERT_EQ(carol.Call("bob"), 0u);
  EXPECT_TRUE(carol.Told({"disconnected bob"}));
  EXPECT_EQ(log.Count(".carol] event: 5, status: 486"), 1u);
  EXPECT_TRUE(WaitUntil([&] { return log.Count(".alice] event: 3, status: 180, ip: 10.77.0.1, stream: 1.0.3"); }));

  ASSERT_EQ(alice.Stop(), 0u);
  EXPECT_TRUE(alice.Told({"disconnected bob"}));
  EXPECT_TRUE(bob.Told({"disconnected sip:alice@10.77.0.1"}));
  EXPECT_EQ(bob.Accept(), ORVA_STATUS_WRONG_STATE);

  ASSERT_EQ(alice.Call("bob"), 0u);
  ASSERT_TRUE(bob.Told({"incoming"}));
  ASSERT_EQ(bob.Stop(), 0u);
  EXPECT_TRUE(alice.Told({"disconnected bob"}) && bob.Told({"disconnected"}));
  EXPECT_EQ(log.Count(".alice] event: 5, status: 480"), 1u);
  for (const Phone* phone : {&alice, &bob, &carol}) EXPECT_EQ(phone->Untold(), Phone::Events{});
}

TEST_F(SipTest, OnePhoneThatDeclinesLeavesTheOthersOfItsAccountRinging) {
  Phone alice({.user = "alice"}), desk({.user = "bob"}), gate({.user = "bob"});
  ASSERT_EQ(alice.Call("bob"), 0u);
  ASSERT_TRUE(desk.Told({"incoming"}) && gate.Told({"incoming"}));
  EXPECT_EQ(gate.Stop(), 0u);
  EXPECT_TRUE(gate.Told({"disconnected"}));
  EXPECT_FALSE(WaitUntil([&] { return !desk.Untold().empty() || !alice.Untold().empty(); }, std::chrono::seconds(1)));
  EXPECT_EQ(desk.Accept(), 0u);
  EXPECT_TRUE(alice.Told({"connected bob"}));
}

TEST_F(SipTest, ACallThatNobodyIsToldOfDoesNotKeepTheLine) {
  Phone alice({.user = "alice"}), dialer({.user = "bob"});
  ASSERT_EQ(ORVA_REGISTER_SIP_INCOMING_CALL_CALLBACK(dialer.chatter, nullptr, nullptr), 0u);
  ASSERT_EQ(alice.Call("bob"), 0u);
  EXPECT_TRUE(alice.Told({"disconnected bob"}));
  alice.AnswerAll();
  EXPECT_EQ(dialer.Call("alice"), 0u);
  EXPECT_TRUE(dialer.Told({"connected alice"}));
}

TEST_F(SipTest, ACallNeedsASenderAndAValidPeer) {
  Phone alice({.user = "alice"}), bob({.user = "bob"});
  for (const std::string peer : {"", "sips:bob@10.77.0.1", "tel:123", "sip:", "sip:bob@10.77.0.1?Subject=x",
                                 "bob\r\nSubject: x", "sip:bob@10.77.0.1>\r\nSubject: <x"})
    EXPECT_EQ(alice.Call(peer), ORVA_STATUS_INVALID_ARGUMENT) << peer;
  EXPECT_EQ(ORVA_START_SIP_CHAT(alice.chatter, nullptr), ORVA_STATUS_INVALID_ARGUMENT);
  EXPECT_EQ(ORVA_START_SIP_CHAT(alice.sender, "bob"), ORVA_STATUS_INVALID_ARGUMENT);
  void* made = nullptr;
  EXPECT_EQ(ORVA_CREATE_SIP_SENDER(bob.chatter, ORVA_BROADCAST_SERVERS, &made), ORVA_STATUS_INVALID_ARGUMENT);
  EXPECT_EQ(ORVA_CREATE_SIP_RECEIVER(bob.chatter, ORVA_CLIENT_COUNT, &made, 0, 0, 0, 0), ORVA_STATUS_INVALID_ARGUMENT);

  ASSERT_EQ(ORVA_DESTROY_BROADCAST_SERVER(bob.sender), 0u);
  EXPECT_EQ(bob.Call("alice"), ORVA_STATUS_NOT_USABLE);
  ASSERT_EQ(alice.Call("bob"), 0u);
  ASSERT_TRUE(bob.Told({"incoming"}));
  EXPECT_EQ(bob.Accept(), ORVA_STATUS_NOT_USABLE);

  // A sender without formats only listens.
  ASSERT_EQ(ORVA_CREATE_SIP_SENDER(bob.chatter, 0, &made), 0u);
  EXPECT_EQ(bob.Accept(), 0u);
  EXPECT_TRUE(bob.Sees());
  ORVA_DESTROY_BROADCAST_SERVER(made);
}

TEST_F(SipTest, StopAndDestroyInsideCallbacks) {
  Phone alice({.user = "alice"});
  const auto stop = [](Phone& phone) { EXPECT_EQ(phone.Stop(), 0u); };
  const auto destroy = [](Phone& phone) {
    EXPECT_EQ(ORVA_DESTROY_SIP_CHATTER(phone.chatter), 0u);
    EXPECT_EQ(ORVA_DESTROY_BROADCAST_CLIENT(phone.receiver), 0u);
    EXPECT_EQ(ORVA_DESTROY_BROADCAST_SERVER(phone.sender), 0u);
  };
  // A stop's callback is noted before the one from which it is called.
  const struct {
    const char* callback;
    Phone::Action action;
    Phone::Events ofCallee;
  } cases[] = {
      {"incoming", stop, {"disconnected", "incoming"}},
      {"incoming", destroy, {"incoming"}},
      {"connected", stop, {"incoming", "disconnected", "connected"}},
      {"connected", destroy, {"incoming", "connected"}},
      {"disconnected", stop, {"incoming", "connected", "disconnected"}},
      {"disconnected", destroy, {"incoming", "connected", "disconnected"}},
  };
  for (int number = 0; const auto& [callback, action, ofCallee] : cases) {
    SCOPED_TRACE(callback);
    const std::string user = "bob" + std::to_string(++number);
    Phone bob({.user = user});
    bob.AnswerAll();
    bob.On(callback, action);
    ASSERT_EQ(alice.Call(user), 0u);
    if (callback != std::string("incoming")) {
      ASSERT_TRUE(alice.Told({"connected"}));
    }
    if (callback == std::string("disconnected")) {
      ASSERT_TRUE(WaitUntil([&] { return bob.Untold().size() == 2; }));
      ASSERT_EQ(alice.Stop(), 0u);
    }
    EXPECT_TRUE(alice.Told({"disconnected"}));
    EXPECT_TRUE(bob.Told(ofCallee));
    ORVA_DESTROY_SIP_CHATTER(bob.chatter);
    EXPECT_TRUE(WaitUntil([] { return NamedThreadCount("orva-sip") == 1; }));
    EXPECT_EQ(bob.Untold(), Phone::Events{});
  }
}

TEST_F(SipTest, ACallbackThatIsStuckHoldsUpNeitherStopNorDestroy) {
  Phone alice({.user = "alice"}), bob({.user = "bob"});
  std::promise<void> entered, released;
  bob.On("incoming", [&](Phone&) {
    entered.set_value();
    released.get_future().wait();
  });
  ASSERT_EQ(alice.Call("bob"), 0u);
  entered.get_future().wait();
  EXPECT_EQ(bob.Stop(), 0u);
  EXPECT_EQ(ORVA_DESTROY_SIP_CHATTER(bob.chatter), 0u);
  released.set_value();
  EXPECT_TRUE(bob.Told({"disconnected", "incoming"}));
  EXPECT_TRUE(alice.Told({"disconnected"}));
  EXPECT_TRUE(WaitUntil([] { return NamedThreadCount("orva-sip") == 1; }));
}

} // namespace
} // namespace orva::test
