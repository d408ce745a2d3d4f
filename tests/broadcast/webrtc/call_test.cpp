// This tests calls between two chatters.
#include "tests/broadcast/webrtc/host.h"
#include "tests/support/media_file.h"
#include "tests/support/paths.h"
#include "tests/support/process.h"

#include <csignal>

#include <glib.h>
#include <sys/mount.h>

namespace orva::test::webrtc {
namespace {

using Lines = std::vector<std::string>;

// The file is compared byte by byte. One that can't be opened reads as empty, so for empty content
// it is the wait for the "file" event before this check that shows the file has arrived.
bool HasContent(const std::string& path, const std::string& content) {
  std::ostringstream found;
  found << std::ifstream(path, std::ios::binary).rdbuf();
  return found.view() == content;
}

// Ann starts the first call and Bob the second, while senders, receivers and chatters stay the
// same, so anything left over from one call would show up in the next.
TEST_F(WebRtcCall, CarriesMediaAndTextsBothWaysCallAfterCall) {
  Chatter ann(*room, "Ann"), bob(*room, "Bob");
  const Sender annSends(ann), bobSends(bob);
  const Receiver annSees(ann), bobSees(bob);
  const std::string longest(ORVA_WEBRTC_TEXT_BYTES - 1, 'x');
  for (const size_t round : {1, 2}) {
    ASSERT_TRUE(round == 1 ? ann.Call(bob) : bob.Call(ann));
    // The empty text has to arrive as an event of its own, and the longest one uses all but one
    // byte of the limit. "end" goes last, so waiting for it also covers the three before it.
    for (const std::string& text : {std::string("Grüße"), std::string(), longest, std::string("end")})
      EXPECT_EQ(ORVA_SEND_WEBRTC_DATA(ann, text.c_str()), 0u);
    EXPECT_EQ(ORVA_SEND_WEBRTC_DATA(bob, "back"), 0u);
    EXPECT_TRUE(annSees.Plays());
    EXPECT_TRUE(bobSees.Plays());
    // WaitFor counts the lines since the chatter was made, not since the last wait. The second
    // round therefore has to ask for two of them.
    ASSERT_TRUE(bob.WaitFor("data 1 end", round));
    ASSERT_TRUE(ann.WaitFor("data 2 back", round));
    ASSERT_TRUE(bob.HangUp(ann));
  }
  const Lines texts = bob.Of("data ");
  ASSERT_EQ(texts.size(), 8u);
  EXPECT_TRUE(Lines(texts.begin(), texts.begin() + 4) ==
              (Lines{"data 1 Grüße", "data 1 ", "data 1 " + longest, "data 1 end"}));
  // Two rounds of four texts make eight reports, all with status 0 and the id of Bob, who logged
  // in second.
  EXPECT_EQ(ann.Of("data-sent"), Lines(8, "data-sent 2 0"));
}

TEST_F(WebRtcCall, StoresNobodysPictureUnderTheNameOfTheOneBefore) {
  Chatter clinic(*room, "Clinic"), first(*room, "First"), second(*room, "Second");
  const Receiver clinicSees(clinic);
  const TemporaryDirectory stills;
  // Each snapshot gets a file name of its own, so the names found at the end tell which request
  // produced a picture.
  const auto snap = [&](const char* name, uint32_t milliseconds) {
    return ORVA_SNAPSHOT_BROADCAST_CLIENT_JPG(clinicSees, 0, stills.File(name).c_str(), 90, 0, milliseconds);
  };
  ASSERT_TRUE(first.Call(clinic)); // without a camera
  // The first caller has no Sender, so no frame can come within the 100 ms. The next request has
  // no time to wait and is accepted, although there is nothing to store yet. If it outlived the
  // call, the second caller's picture would end up in next.jpg.
  EXPECT_EQ(snap("late.jpg", 100), ORVA_STATUS_TIMED_OUT);
  EXPECT_EQ(snap("next.jpg", 0), 0u);
  ASSERT_TRUE(first.HangUp(clinic));
  EXPECT_EQ(snap("between.jpg", 0), ORVA_STATUS_NOT_USABLE);
  const Sender secondSends(second);
  ASSERT_TRUE(second.Call(clinic));
  EXPECT_EQ(snap("second.jpg", 60000), 0u);
  EXPECT_EQ(stills.Names(), std::vector<std::string>{"second.jpg"});
}

TEST_F(WebRtcCall, PlaysTheSessionThatWasChosenBeforeItsMediaCame) {
  Chatter ann(*room, "Ann"), bob(*room, "Bob");
  const Receiver bobSees(bob);
  // Session 0 is fed from tick 2 * Rate on, two seconds after session 1. The receiver thus has to
  // stay with its choice while only the other session has media.
  const Sender annSends(ann, 2, {.firstSession = 2 * Sender::Rate});
  ASSERT_EQ(ORVA_SET_BROADCAST_CLIENT_OUTPUT_STREAMS(bobSees, 0, 0, 1, 0, 0, 0), 0u);
  ASSERT_TRUE(ann.Call(bob));
  EXPECT_TRUE(bobSees.Plays(0));
}

// The first sender reports tell the receiver what belongs together.
TEST_F(WebRtcCall, KeepsAudioAndVideoTogetherWhenOneIsFedLate) {
  Chatter ann(*room, "Ann"), bob(*room, "Bob");
  // The late kind starts nine ticks behind the other, but its content and timestamps start from
  // the beginning. Frame n and block n therefore carry the same time although they are fed nine
  // ticks apart, and the receiver has to line them up again.
  const Sender audioLags(ann, 1, {.audio = 9}), pictureLags(bob, 1, {.video = 9});
  const Receiver annSees(ann), bobSees(bob);
  ASSERT_TRUE(ann.Call(bob));
  EXPECT_TRUE(annSees.IsInSync());
  EXPECT_TRUE(bobSees.IsInSync());
}

TEST_F(WebRtcCall, PassesFilesIntactAndInOrderWithLittleMemory) {
  Chatter ann(*room, "Ann"), bob(*room, "Bob");
  const std::string large = Noise(100'000'000), small = Noise(70'001, 2);
  // Between the good files are a missing one and a directory. Both have to fail with status 1
  // without stopping those behind them, which gives the results 0 1 0 0 1 0 in the order of
  // sending. The last path is the same file as the fourth.
  const std::string paths[] = {
      ann.directory.Write("large.bin", large),    ann.directory.File("missing"), ann.directory.Write("empty", ""),
      ann.directory.Write("small.tar.gz", small), ann.directory.Path(),          ann.directory.File("small.tar.gz")};
  ASSERT_TRUE(ann.Call(bob));
  std::atomic<size_t> mostHeap = 0;
  // Measured after the contents have been made, so that they count on both sides of the comparison
  // below.
  const size_t heap = HeapBytes();
  // The action runs on the thread that delivers Bob's events while the test goes on, hence the
  // atomic.
  bob.On("progress", [&] { mostHeap = std::max<size_t>(mostHeap, HeapBytes()); });
  for (const std::string& path : paths) EXPECT_EQ(ORVA_SEND_WEBRTC_FILE(ann, path.c_str()), 0u);
  // Bob sends at the same time, so files also cross each other within one call.
  EXPECT_EQ(ORVA_SEND_WEBRTC_FILE(bob, paths[3].c_str()), 0u);

  ASSERT_TRUE(ann.WaitFor("file-sent", std::size(paths), 250s));
  EXPECT_EQ(ann.Of("file-sent"), (Lines{"file-sent 2 0", "file-sent 2 1", "file-sent 2 0", "file-sent 2 0",
                                        "file-sent 2 1", "file-sent 2 0"}));
  // The name small.tar.gz is taken when it comes for the second time, so a number is put before
  // the last extension and the first copy stays as it was.
  const std::pair<std::string, std::string> stored[] = {
      {"large.bin", large}, {"empty", ""}, {"small.tar.gz", small}, {"small.tar (2).gz", small}};
  for (const auto& [name, content] : stored) {
    EXPECT_TRUE(bob.WaitFor("file 1 " + bob.received + "/" + name));
    EXPECT_TRUE(HasContent(bob.received + "/" + name, content)) << name;
  }
  EXPECT_EQ(bob.Of("progress 1 100000000 100000000").size(), 1u);
  // Both chatters live in this process, so the heap covers the sending and the receiving side. A
  // growth below 30 MB shows that neither holds the file of 100 MB as a whole.
  EXPECT_LT(mostHeap, heap + 30'000'000);
  ASSERT_TRUE(ann.WaitFor("file 2"));
  EXPECT_TRUE(HasContent(ann.received + "/small.tar.gz", small));
}

// Each file has a data channel of its own, for which GStreamer runs a thread.
TEST_F(WebRtcCall, KeepsNoThreadsForFilesThatHavePassed) {
  constexpr size_t Files = 30;
  Chatter ann(*room, "Ann"), bob(*room, "Bob");
  const std::string path = ann.directory.Write("small", "small");
  ASSERT_TRUE(ann.Call(bob));
  size_t threads = 0;
  for (size_t file = 1; file <= Files; ++file) {
    ORVA_SEND_WEBRTC_FILE(ann, path.c_str());
    ASSERT_TRUE(ann.WaitFor("file-sent 2 0", file));
    // The first file sets the mark, since by then the threads of the call itself are running.
    if (file == 1) threads = ThreadCount();
  }
  // If each file kept one thread, the other 29 would add 29. The limit is 15 more than after the
  // first file, which leaves room for threads that come and go. They may end a little after
  // "file-sent", so the count is polled.
  EXPECT_TRUE(WaitUntil([&] { return ThreadCount() < threads + Files / 2; })) << threads << " -> " << ThreadCount();
}

TEST_F(WebRtcCall, LeavesNothingOfAFileThatBreaksOff) {
  Chatter ann(*room, "Ann"), bob(*room, "Bob");
  const std::string path = ann.directory.Write("video.mp4", "");
  // Resizing gives the file its length without writing any data, so a gigabyte costs next to
  // nothing here, yet takes long enough to send that the call ends in the middle of it.
  std::filesystem::resize_file(path, 1'000'000'000);
  ASSERT_TRUE(ann.Call(bob));
  ORVA_SEND_WEBRTC_FILE(ann, path.c_str());
  ORVA_SEND_WEBRTC_FILE(ann, path.c_str());
  // Three progress lines show that the first file is under way, while the second is still waiting
  // behind it. Hanging up has to report both as failed.
  ASSERT_TRUE(bob.WaitFor("progress", 3));
  ASSERT_TRUE(bob.HangUp(ann));
  EXPECT_EQ(ann.Of("file-sent"), Lines(2, "file-sent 2 1"));
  EXPECT_TRUE(std::filesystem::is_empty(bob.received));
  EXPECT_TRUE(bob.Of("file ").empty());
}

TEST_F(WebRtcCall, LetsNoFileFillTheDisk) {
  // The mount made below must not reach the rest of the system. The new namespace belongs to this
  // thread and to those started from it later, so it has to come before the chatters are made, or
  // their threads would not see the small disk.
  ASSERT_EQ(unshare(CLONE_NEWNS), 0);
  ASSERT_EQ(mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr), 0);
  Chatter ann(*room, "Ann"), bob(*room, "Bob");
  // A mount needs an existing directory, so the test can't leave it to the chatter to make this
  // one.
  std::filesystem::create_directory(bob.received);
  ASSERT_EQ(mount("small", bob.received.c_str(), "tmpfs", 0, "size=4000k"), 0);
  ASSERT_TRUE(ann.Call(bob));
  // Each file alone is smaller than the 4000 KB of the disk, yet the one of 3800 is refused, so
  // some space has to stay free. 3400 passes, and then 400 more would make 3800 again and is
  // refused too. The 3400 also show that the first attempt has left nothing behind.
  for (const size_t kilobytes : {3800, 3400, 400})
    ORVA_SEND_WEBRTC_FILE(ann, ann.directory.Write(std::to_string(kilobytes), Noise(kilobytes << 10)).c_str());
  EXPECT_TRUE(ann.WaitFor("file-sent", 3));
  EXPECT_EQ(ann.Of("file-sent"), (Lines{"file-sent 2 1", "file-sent 2 0", "file-sent 2 1"}));
  // Detaching works even while something still has a file open there.
  umount2(bob.received.c_str(), MNT_DETACH);
}

TEST_F(WebRtcCall, HoldsOneCallAtATime) {
  Chatter ann(*room, "Ann"), bob(*room, "Bob"), cat(*room, "Cat");
  ASSERT_TRUE(ann.WaitFor("login 3") && bob.WaitFor("login 3"));
  // Without a call these functions still return 0. What became of the text and the file is told by
  // events, with -1 in place of a peer's id.
  EXPECT_EQ(ORVA_STOP_WEBRTC_CHAT(ann), 0u);
  EXPECT_EQ(ORVA_SEND_WEBRTC_DATA(ann, "to nobody"), 0u);
  EXPECT_EQ(ORVA_SEND_WEBRTC_FILE(ann, "/proc/self/exe"), 0u);
  // Ann can call neither herself nor an id that nobody has. Both attempts are accepted and then
  // answered by a "connected" event with status 13.
  for (const int32_t nobody : {ann.id, 99}) EXPECT_EQ(ORVA_START_WEBRTC_CHAT(ann, nobody), 0u);
  ASSERT_TRUE(ann.WaitFor("connected", 2));
  // The empty prefix matches every line, so this also proves that nothing else was reported.
  EXPECT_EQ(ann.Of(""), (Lines{"login 2 Bob", "login 3 Cat", "data-sent -1 1", "file-sent -1 1", "connected 1 13",
                               "connected 99 13"}));

  // They call each other at once.
  ORVA_START_WEBRTC_CHAT(ann, bob.id);
  ORVA_START_WEBRTC_CHAT(bob, ann.id);
  ORVA_SEND_WEBRTC_DATA(ann, "early");
  ORVA_SEND_WEBRTC_DATA(bob, "early");
  ASSERT_TRUE(bob.WaitFor("data 1 early") && ann.WaitFor("data 2 early"));
  // Ann is busy, so Cat's call to her and hers to Cat both end with status 13, while the call with
  // Bob goes on.
  ORVA_START_WEBRTC_CHAT(cat, ann.id);
  ASSERT_TRUE(cat.WaitFor("connected 1 13"));
  ORVA_START_WEBRTC_CHAT(ann, cat.id);
  ASSERT_TRUE(ann.WaitFor("connected 3 13"));
  EXPECT_EQ(ann.Of("connected 2"), Lines{"connected 2 0"});
  EXPECT_EQ(bob.Of("connected"), Lines{"connected 1 0"});
  EXPECT_TRUE(ann.Of("disconnected").empty());

  // The answers to the calls that were given up arrive during the last.
  for (int count = 0; count < 3; ++count) ORVA_STOP_WEBRTC_CHAT(ann), ORVA_START_WEBRTC_CHAT(ann, bob.id);
  for (int count = 0; count < 2000; ++count) ORVA_SEND_WEBRTC_DATA(ann, "soon");
  ORVA_SEND_WEBRTC_DATA(ann, "at last");
  EXPECT_TRUE(bob.WaitFor("data 1 at last"));
  EXPECT_EQ(bob.Of("data 1 soon").size(), 2000u);
}

// Nearly every lost packet is repeated in time, also the first one.
TEST_F(WebRtcCall, DoesNotFreezeWhenFewPacketsAreLost) {
  Chatter ann(*room, "Ann"), bob(*room, "Bob");
  const Sender sender(ann);
  const Receiver receiver(bob);
  ASSERT_TRUE(ann.Call(bob));
  // Packets are dropped only once a frame has come through, so that setting up the call is not
  // part of what is measured.
  ASSERT_TRUE(WaitUntil([&] { return !receiver.Seen().numbers.empty(); }));
  DropUdp(1);
  constexpr size_t Judged = 10 * Sender::Rate;
  ASSERT_TRUE(WaitUntil([&] { return receiver.Seen().numbers.size() > Judged; }, 60s));
  const std::vector<int> numbers = receiver.Seen().numbers;
  // The numbers missing between the first and the last frame: for 100 to 399 with 297 frames seen,
  // 399 - 100 + 1 - 297 = 3. Half a second's worth may be missing over ten seconds.
  EXPECT_LE(numbers.back() - numbers.front() + 1 - std::ssize(numbers), Sender::Rate / 2)
      << testing::PrintToString(numbers);
}

TEST_F(WebRtcCall, RecoversItsVideoUnderLossAndReportsIt) {
  Chatter ann(*room, "Ann"), bob(*room, "Bob");
  const Sender sender(ann);
  const Receiver receiver(bob);
  ASSERT_TRUE(ann.Call(bob));
  ASSERT_TRUE(receiver.Plays());
  DropUdp(5);
  const int first = receiver.Seen().numbers.back();
  ASSERT_TRUE(WaitUntil(
      [&] {
        // Seen copies the whole session, which grows with each frame, so it isn't asked without a
        // pause.
        std::this_thread::sleep_for(100ms);
        return receiver.Seen().numbers.back() > first + 8 * Sender::Rate;
      },
      60s));
  const std::vector<int> numbers = receiver.Seen().numbers;
  int lastAudio = numbers[0]; // a damaged frame shows an old number, or any
  for (size_t at = 1; at < numbers.size(); ++at) {
    // Only a number that is one above its predecessor counts as read correctly. In 10, 11, 3, 13,
    // 14 the 3 and the 13 are passed over, and 14 is compared with 11. The gap between two such
    // frames may not exceed two seconds.
    if (numbers[at] != numbers[at - 1] + 1) continue;
    EXPECT_LE(numbers[at] - lastAudio, 2 * Sender::Rate) << "after frame " << lastAudio;
    lastAudio = numbers[at];
  }
  // Without this the loop would also pass if it had hardly found any frames to compare.
  EXPECT_GT(lastAudio, first + 6 * Sender::Rate);

  const auto showsLoss = [](const std::string& line) {
    unsigned rate, loss, roundTrip;
    // The limits lie around what is known here: the sender aims at a bit rate of 800'000, and 5
    // percent of the packets are dropped.
    return sscanf(line.c_str(), "quality %u %u %u", &rate, &loss, &roundTrip) == 3 && rate > 100'000 &&
           rate < 3'000'000 && loss >= 2 && loss <= 10 && roundTrip < 5000;
  };
  EXPECT_TRUE(WaitUntil([&] { return std::ranges::count_if(ann.Of("quality"), showsLoss) > 4; }))
      << testing::PrintToString(ann.Of("quality"));

  // Retransmissions can't make up for this much, so only a key frame helps.
  DropUdp(100);
  // The report of a total loss shows that the outage has taken effect before the packets are let
  // through again.
  EXPECT_TRUE(ann.WaitFor("quality 0 100"));
  DropUdp(0);
  EXPECT_TRUE(receiver.Plays());
}

TEST_F(WebRtcCall, TellsAnIdlePeerFromOneThatHasVanished) {
  Chatter ann(*room, "Ann"), bob(*room, "Bob");
  // A RawMember reads its socket only inside Await, so once its constructor is done it falls
  // silent. It logs in third, which gives it the id 3 that is used below.
  RawMember mute(*room);
  ASSERT_TRUE(ann.Call(bob));
  Chatter cat(*room, "Cat");
  ORVA_START_WEBRTC_CHAT(cat, mute.id);
  // Neither side sends media or texts, and the call has to outlast that.
  std::this_thread::sleep_for(13s);
  EXPECT_TRUE(ann.Of("disconnected").empty() && bob.Of("disconnected").empty());
  DropUdp(100);
  // Texts that the peer no longer takes must not hold up the end of the call.
  const std::string text(ORVA_WEBRTC_TEXT_BYTES - 1, 'a');
  for (int count = 0; count < 100; ++count) ORVA_SEND_WEBRTC_DATA(ann, text.c_str());
  EXPECT_TRUE(ann.WaitFor("disconnected 2"));
  EXPECT_TRUE(bob.WaitFor("disconnected 1"));
  // This member answers neither the call nor the room's pings.
  EXPECT_TRUE(cat.WaitFor("connected 3 13"));
  EXPECT_TRUE(room->WaitFor("logout 3"));
  DropUdp(0);
  // Only UDP was dropped, so both are still members of the room, which they reach over TCP, and
  // can call again.
  EXPECT_TRUE(ann.Call(bob));
}

TEST_F(WebRtcCall, MayBeStoppedAndDestroyedInsideItsCallbacks) {
  Chatter ann(*room, "Ann"), bob(*room, "Bob");
  const Sender sender(ann);
  const Receiver receiver(bob);
  // Actions run inside the library's callback, on its thread. Each call in here would hang if it
  // waited for that same thread.
  ann.On("data 2 stop", [&] { EXPECT_EQ(ORVA_STOP_WEBRTC_CHAT(ann), 0u); });
  // Ending the first call leads to the next one from within the callback. The second "connected 1
  // 0" that Bob waits for comes from this start.
  ann.On("disconnected", [&] {
    std::vector<char> value(ORVA_WEBRTC_TEXT_BYTES);
    EXPECT_EQ(ORVA_GET_WEBRTC_CHATROOM_CUSTOM_PROPERTY(ann, "any", value.data()), 0u);
    EXPECT_EQ(ORVA_START_WEBRTC_CHAT(ann, bob.id), 0u);
  });
  ann.On("data 2 destroy", [&] { EXPECT_EQ(ORVA_DESTROY_WEBRTC_CHATTER(ann), 0u); });
  // Ann's destruction logs her out, and that in turn destroys the room from within its own
  // callback.
  room->On("logout", [&] { EXPECT_EQ(ORVA_DESTROY_WEBRTC_CHATROOM(*room), 0u); });
  ASSERT_TRUE(ann.Call(bob));
  ORVA_SEND_WEBRTC_DATA(bob, "stop");
  ASSERT_TRUE(bob.WaitFor("connected 1 0", 2));
  EXPECT_TRUE(receiver.Plays());
  ORVA_SEND_WEBRTC_DATA(bob, "destroy");
  ORVA_SEND_WEBRTC_DATA(bob, "too late");
  EXPECT_TRUE(bob.WaitFor("disconnected 1", 2));
  // With the room gone, Bob finds himself in the wrong state.
  EXPECT_TRUE(WaitUntil([&] { return ORVA_STOP_WEBRTC_CHAT(bob) == ORVA_STATUS_WRONG_STATE; }));
  // Bob's event thread is the one that remains. Those of Ann and the room have to end although
  // each was destroyed from its own callback.
  EXPECT_TRUE(
      WaitUntil([] { return NamedThreadCount("orva-rtc-event") == 1 && !NamedThreadCount("orva-room-event"); }));
  EXPECT_EQ(ann.Of("data "), (Lines{"data 2 stop", "data 2 destroy"}));
}

// The host holds the default context and does not serve it, so whatever relied on that context would never run. The
// machine has nothing but loopback.
TEST(WebRtcHost, KeepsItsMainLoopAndSignalsToItself) {
  PrivateNetwork network;
  if (!network.Enter()) GTEST_SKIP() << "no right to make a network namespace";
  // While this thread owns the default context, no other thread can run it.
  ASSERT_TRUE(g_main_context_acquire(nullptr));
  // GLib prints its warnings to stderr. The block below ends before the output is read, so what is
  // printed during destruction counts as well.
  testing::internal::CaptureStderr();
  {
    const Room room;
    Chatter ann(room, "Ann"), bob(room, "Bob");
    const Sender sender(ann);
    const Receiver receiver(bob);
    EXPECT_TRUE(ann.Call(bob) && receiver.Plays());
    EXPECT_FALSE(g_main_context_pending(nullptr));

    GMainLoop* const loop = g_main_loop_new(nullptr, false);
    const std::jthread other([&] {
      EXPECT_TRUE(ann.HangUp(bob) && bob.Call(ann) && receiver.Plays());
      // Quitting a loop that doesn't run yet has no effect, since g_main_loop_run would start it
      // afterwards and never return.
      EXPECT_TRUE(WaitUntil([&] { return g_main_loop_is_running(loop); }));
      g_main_loop_quit(loop);
    });
    g_main_loop_run(loop);
    g_main_loop_unref(loop);
  }
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
  g_main_context_release(nullptr);
  // signal returns the handler that was set before, which shows whether the library has touched
  // it.
  EXPECT_EQ(signal(SIGPIPE, SIG_DFL), SIG_DFL);
}

// It offers its data section in the older form, and prefers VP8.
TEST_F(WebRtcCall, TalksToAiortcInBothDirections) {
  Chatter ann(*room, "Ann");
  const Sender sender(ann);
  const Receiver receiver(ann);
  // Peer 2 calls Ann, and peer 3 is called by her. The ids keep rising with each login, so the
  // second process gets 3 although the first has gone.
  for (const int32_t peer : {2, 3}) {
    SCOPED_TRACE(peer);
    // The receiver lives through both rounds, so the second must not count the green frames of the
    // first.
    const size_t before = receiver.Seen().greenFrames;
    const ChildProcess aiortc("/usr/bin/python3 " + SourcePath("tests/broadcast/webrtc/peers/aiortc_peer.py") + " " +
                              std::to_string(room->port) + (peer == 2 ? " call" : ""));
    ASSERT_TRUE(ann.WaitFor(Line("login", peer)));
    if (peer == 3) ORVA_START_WEBRTC_CHAT(ann, peer);
    ASSERT_TRUE(ann.WaitFor(Line("connected", peer, "0"))) << aiortc.Output();
    ORVA_SEND_WEBRTC_DATA(ann, "Grüße");
    EXPECT_TRUE(ann.WaitFor(Line("data", peer, "Grüße"))) << aiortc.Output();
    EXPECT_TRUE(WaitUntil([&] { return aiortc.Output().find("playing") != std::string::npos; })) << aiortc.Output();
    EXPECT_TRUE(WaitUntil([&] { return receiver.Seen().greenFrames > before + Sender::Rate; })) << aiortc.Output();
    ORVA_STOP_WEBRTC_CHAT(ann);
    EXPECT_TRUE(ann.WaitFor(Line("disconnected", peer)));
  }
}

// Nothing tells the two that a path has died.
TEST_F(WebRtcCall, MovesToAnotherPathWhenItsOwnHasDied) {
  // A second address on the same device gives the call another path. It has to be there before the
  // chatters look for their addresses.
  ASSERT_EQ(ChildProcess("ip address add 10.78.0.1/24 dev near").Wait(), 0);
  Chatter ann(*room, "Ann"), bob(*room, "Bob");
  const Sender annSends(ann), bobSends(bob);
  const Receiver annSees(ann), bobSees(bob);
  ASSERT_TRUE(ann.Call(bob));
  LoseEachAdapter([&] {
    EXPECT_TRUE(annSees.Plays());
    EXPECT_TRUE(bobSees.Plays());
  });
  EXPECT_TRUE(ann.Of("disconnected").empty());
}

TEST_F(WebRtcCall, ATextFailsWhenThePeerOpensNoChannel) {
  Chatter ann(*room, "Ann");
  const ChildProcess deaf("/usr/bin/python3 " + SourcePath("tests/broadcast/webrtc/peers/aiortc_peer.py") + " " +
                          std::to_string(room->port) + " deaf");
  ASSERT_TRUE(ann.WaitFor("login 2")) << deaf.Output();
  ORVA_START_WEBRTC_CHAT(ann, 2);
  // This text is sent before the call is connected and the next one after it. Both have to fail
  // with status 1, and the call itself has to go on.
  ORVA_SEND_WEBRTC_DATA(ann, "lost");
  ASSERT_TRUE(ann.WaitFor("connected 2 0")) << deaf.Output();
  ASSERT_TRUE(ann.WaitFor("data-sent 2 1")) << deaf.Output();
  ORVA_SEND_WEBRTC_DATA(ann, "lost, too");
  EXPECT_TRUE(ann.WaitFor("data-sent 2 1", 2));
  EXPECT_TRUE(ann.Of("disconnected").empty());
}

// Its caps have to fit our offer, or it sends nothing.
TEST_F(WebRtcCall, SeesHearsAndRecordsWebrtcbin) {
  Chatter ann(*room, "Ann");
  const Receiver receiver(ann);
  const ChildProcess webrtcbin("/usr/bin/python3 " + SourcePath("tests/broadcast/webrtc/peers/webrtcbin_peer.py") +
                               " " + std::to_string(room->port));
  ASSERT_TRUE(ann.WaitFor("login 2")) << webrtcbin.Output();
  ORVA_START_WEBRTC_CHAT(ann, 2);
  ASSERT_TRUE(ann.WaitFor("connected 2 0")) << webrtcbin.Output();
  EXPECT_TRUE(receiver.Hears(1000)) << webrtcbin.Output();
  // The count is taken once, when the lambda is made. Both uses below measure from there, so the
  // recording runs until 120 frames have come since then, not since its own start.
  const auto seesMore = [&, before = receiver.Seen().greenFrames](size_t frames) {
    return WaitUntil([&] { return receiver.Seen().greenFrames > before + frames; }, 60s);
  };
  ASSERT_TRUE(seesMore(1));

  // The frames of the recording are even, although they came in another order.
  const std::string path = ann.directory.File("call.mp4");
  ASSERT_EQ(ORVA_START_BROADCAST_CLIENT_RECORD(receiver, 0, path.c_str(), 0, 0, 0, 0, 0, 0, nullptr), 0u);
  EXPECT_TRUE(seesMore(120));
  EXPECT_EQ(ORVA_STOP_BROADCAST_CLIENT_RECORD(receiver, 0, 0, 60000), 0u);
  const MediaFile file = ReadMediaFile(path);
  ASSERT_EQ(file.video.size(), 1u);
  std::vector<double> steps;
  for (size_t index = 1; index < file.video[0].frames.size(); ++index)
    steps.push_back(file.video[0].frames[index].time - file.video[0].frames[index - 1].time);
  ASSERT_GT(steps.size(), 30u);
  std::ranges::sort(steps);
  // A lost frame makes a step longer, which the lower quarter of the sorted steps doesn't notice.
  // Frames stored with uneven times would produce many short steps and pull it below 1/30 s.
  EXPECT_NEAR(steps[steps.size() / 4], 1. / 30, 0.01) << testing::PrintToString(steps);
}

} // namespace
} // namespace orva::test::webrtc
