// This tests a device and its window: windows that don't exist, and the login session, played by a stand-in for logind
// on a bus of the test's own.
#include "tests/device/host.h"
#include "tests/support/child_process.h"
#include "tests/support/library_log.h"
#include "tests/support/virtual_display.h"

#include <filesystem>
#include <systemd/sd-bus.h>

namespace orva::test {
namespace {

// Owns the name org.freedesktop.login1 on a private bus, so a client that opens the system bus
// finds this object there. Nothing is answered in the background: calls wait until the test's own
// thread runs ServeClient, while Set, Request and Forge push signals at once.
class Logind {
 public:
  explicit Logind(const std::string& socket) : daemon("dbus-daemon --session --nofork --address=unix:path=" + socket) {
    // The variable has to be set before anything opens the system bus, here as well as in a device
    // created later. The daemon needs a moment to make its socket, so opening is repeated until it
    // succeeds.
    setenv("DBUS_SYSTEM_BUS_ADDRESS", ("unix:path=" + socket).c_str(), 1);
    EXPECT_TRUE(WaitUntil([&] { return sd_bus_open_system(&bus) >= 0; })) << daemon.Output();
    EXPECT_GE(sd_bus_request_name(bus, "org.freedesktop.login1", 0), 0);
    // A fallback also gets the calls for each path below this one, so OnCall serves both the
    // manager and the session object.
    sd_bus_add_fallback(bus, nullptr, "/org/freedesktop/login1", OnCall, this);
  }
  // The body runs before the members are destroyed, so the daemon is still there to take what is
  // flushed. A variable left behind would send later tests to a dead socket.
  ~Logind() {
    sd_bus_flush_close_unref(bus);
    unsetenv("DBUS_SYSTEM_BUS_ADDRESS");
  }

  // Answers until a new client has read the session's properties.
  bool ServeClient() {
    // Without this the name of an earlier client would end the wait at once, for instance for the
    // second device of a loop.
    client.clear();
    return WaitUntil([&] {
             // One round handles at most one message. GetSession therefore takes a round of its
             // own, and only GetAll, which fills in the client, ends the wait.
             sd_bus_process(bus, nullptr);
             return !client.empty();
           }) &&
           sd_bus_flush(bus) >= 0;
  }
  void Set(const char* property, bool value, const char* path = OwnSession) {
    // The array holds two entries, the fixed State and the given property. The last 0 is the
    // length of the list of invalidated names.
    sd_bus_emit_signal(bus, path, Properties, "PropertiesChanged", "sa{sv}as", Session, 2, "State", "s", "online",
                       property, "b", int(value), 0);
    sd_bus_flush(bus);
  }
  void Request(const char* signal) {
    sd_bus_emit_signal(bus, OwnSession, Session, signal, "");
    sd_bus_flush(bus);
  }
  // Another program on the bus tells the client that its session has left the console.
  void Forge() {
    // A connection of its own gives the signal a sender that doesn't own the login name. The
    // signal is addressed to the client directly, so the bus delivers it whatever the client
    // subscribed to. ServeClient must have learned the client's name before.
    sd_bus* stranger = nullptr;
    sd_bus_message* signal = nullptr;
    ASSERT_GE(sd_bus_open_system(&stranger), 0);
    sd_bus_message_new_signal(stranger, &signal, OwnSession, Properties, "PropertiesChanged");
    sd_bus_message_set_destination(signal, client.c_str());
    sd_bus_message_append(signal, "sa{sv}as", Session, 1, "Active", "b", 0, 0);
    EXPECT_GE(sd_bus_send(stranger, signal, nullptr), 0);
    sd_bus_message_unref(signal);
    EXPECT_GE(sd_bus_request_name(stranger, "org.example.Stranger", 0), 0); // by now the bus has passed it on
    sd_bus_flush_close_unref(stranger);
  }

  static constexpr char OwnSession[] = "/org/freedesktop/login1/session/c26",
                        OtherSession[] = "/org/freedesktop/login1/session/c3";

 private:
  static constexpr char Session[] = "org.freedesktop.login1.Session", Properties[] = "org.freedesktop.DBus.Properties";

  // Returning 0 leaves a call unhandled, so that sd-bus goes on looking for a handler. A session
  // starts out active and unlocked.
  static int OnCall(sd_bus_message* call, void* logind, sd_bus_error*) {
    if (sd_bus_message_is_method_call(call, "org.freedesktop.login1.Manager", "GetSession"))
      return sd_bus_reply_method_return(call, "o", OwnSession);
    if (!sd_bus_message_is_method_call(call, Properties, "GetAll")) return 0;
    static_cast<Logind*>(logind)->client = sd_bus_message_get_sender(call);
    return sd_bus_reply_method_return(call, "a{sv}", 4, "Id", "s", "c26", "User", "(uo)", 1000, "/user", "Active", "b",
                                      1, "LockedHint", "b", 0);
  }

  ChildProcess daemon;
  sd_bus* bus = nullptr;
  std::string client;
};

// The display is declared first, so it is up before the window opens and goes after it.
class Console : public WithDirectory {
 protected:
  const VirtualDisplay display{320, 180};
  const TestWindow window{0, 0, 320, 180};
  const LibraryLog log;
};

TEST_F(Console, ADeviceFollowsItsLoginSession) {
  Logind logind(directory.File("bus"));
  // Counted with the bus running but before the card exists, so that the count at the end shows
  // whether the card's threads are gone.
  const size_t threads = ThreadsAtRest();
  Card card(Small, PlainCard, window.Handle());
  ASSERT_TRUE(logind.ServeClient());
  card.Run();
  ASSERT_EQ(card.Record(0, path), 0u);

  // The first two signals must change nothing: one has the wrong sender, the other concerns
  // another session.
  logind.Forge();
  logind.Set("Active", false, Logind::OtherSession);
  logind.Request("Lock");
  logind.Set("LockedHint", true);
  logind.Set("LockedHint", false);
  // The unlocking was sent last, so once it is in the log the signals before it have been dealt
  // with too. Two WTS_ lines in all then mean one lock and one unlock, and none for the forged
  // signal or the other session.
  ASSERT_TRUE(WaitUntil([&] { return log.Count("WTS_SESSION_UNLOCK( 001A )"); }));
  EXPECT_EQ(std::pair(log.Count("WTS_SESSION_LOCK( 001A )"), log.Count("WTS_")), std::pair(size_t(1), size_t(2)));
  ASSERT_TRUE(GoesOn(card.channels[0].frames, 2));

  // Losing the console finishes the recording, whose path is reported, and stops the device. Its
  // return brings the frames back without another call to Run.
  logind.Set("Active", false);
  ASSERT_TRUE(Becomes(card.channels[0].done, {path}));
  EXPECT_TRUE(WaitUntil([&] { return !card.IsRunning(); }));
  logind.Set("Active", true);
  EXPECT_TRUE(GoesOn(card.frames, 2));
  card.Destroy();
  EXPECT_TRUE(WaitUntil([&] { return ThreadCount() <= threads; }));
}

TEST_F(Console, EachKindOfDeviceRestsWhileTheConsoleIsAwayIfTheHostWantsIt) {
  Logind logind(directory.File("bus"));
  for (const char* name : {PlainCard, "DK5917 USB", "CAMERA"}) {
    SCOPED_TRACE(name);
    // Declared before the card, so the flag outlives the callback that writes to it.
    std::atomic<bool> isMissed = false;
    Card card(Small, name, window.Handle());
    ASSERT_TRUE(logind.ServeClient());
    ASSERT_EQ(ORVA_SET_VIDEO_MIRROR(card, 1, 0), 0u);
    card.Run();
    ORVA_REGISTER_NO_SIGNAL_DETECTED_CALLBACK(
        card, [](void*, uint32_t, uint32_t, void* missed) { *static_cast<std::atomic<bool>*>(missed) = true; },
        &isMissed);
    logind.Set("Active", false);
    ASSERT_TRUE(WaitUntil([&] { return !card.IsRunning(); }));
    card.Script("card out"); // another user may have taken it meanwhile
    logind.Set("Active", true);
    ASSERT_TRUE(WaitUntil([&] { return isMissed.load(); }));
    card.Script("card in");
    EXPECT_TRUE(GoesOn(card.frames, 2) && GoesOn(card.blocks, 2));
    // Frames that reach a callback don't show that the window is drawn again, so a point of the
    // screen is compared as well.
    EXPECT_TRUE(WaitUntil([&] { return IsNear(window.Screenshot().At(30, 100), BarColors[2], 40); }));
  }
  Card heedless(Small, PlainCard, window.Handle(), {.followsConsole = 0});
  ASSERT_TRUE(logind.ServeClient());
  heedless.Run();
  // The devices of the loop have logged this line too, so one more than before is awaited. Only
  // then does a running device show that it ignored the news.
  const size_t disconnects = log.Count("WTS_CONSOLE_DISCONNECT");
  logind.Set("Active", false);
  ASSERT_TRUE(WaitUntil([&] { return log.Count("WTS_CONSOLE_DISCONNECT") > disconnects; }));
  EXPECT_TRUE(heedless.IsRunning());
}

TEST_F(Console, ALogindThatNeverAnswersHoldsNothingUp) {
  // ServeClient isn't called here. The name has an owner, so the client's call gets neither an
  // answer nor an error.
  const Logind logind(directory.File("bus"));
  Card card(Small, PlainCard, window.Handle());
  card.Run();
  EXPECT_TRUE(GoesOn(card.frames, 2));
}

TEST_F(Console, AWindowThatDoesNotExistIsRefused) {
  const uintptr_t missing = window.Handle() + 1000;
  void* handle = nullptr;
  {
    Card card(Small, PlainCard, window.Handle());
    EXPECT_EQ(ORVA_CREATE_CLONE(card, missing, &handle, 0, 0), ORVA_STATUS_INVALID_ARGUMENT);
    EXPECT_EQ(log.Count("CAVManagerClone::Create() FAIL!!"), 1u);
    ASSERT_EQ(ORVA_CREATE_CLONE(card, window.Handle(), &handle, 0, 0), 0u);
    ORVA_DESTROY(handle);
    // Just one destruction is logged, that of the clone that was made, and none for the refused
    // one.
    EXPECT_EQ(log.Count("CAVManagerClone::Destroy()"), 1u);
  }
  EXPECT_EQ(ORVA_CREATE(PlainCard, 0, missing, &handle, 0, 0), ORVA_STATUS_INVALID_ARGUMENT);
  EXPECT_EQ(log.Count("CAVLive::Create( GU3925 PCI, 0 ) FAIL!!"), 1u);
  const Card again; // the refusal has left the card free
}

} // namespace
} // namespace orva::test
