// This tests the desktop device on a Wayland desktop, as a host meets it: first on a real one, then with a stand-in for
// the portal, whose dialogs the test answers.
#include "tests/device/host.h"
#include "tests/support/child_process.h"
#include "tests/support/library_log.h"
#include "tests/support/media_file.h"
#include "tests/support/no_threads.h"
#include "tests/support/paths.h"
#include "tests/support/wayland_session.h"

#include <ctime>

#include <sys/socket.h>
#include <systemd/sd-bus.h>
#include <unistd.h>

namespace orva::test {
namespace {

// A host with one DESKTOP device. The constructor creates the device, registers the callbacks and
// runs it, and the destructor destroys it. The callbacks get pointers into this object, so it has
// to stay where it is for as long as the device exists. What they write is atomic or Shared
// because the test polls it meanwhile.
class Desktop {
 public:
  Desktop() : status(ORVA_CREATE("DESKTOP", 0, 0, &device, 0, 0)) {
    // Without a device nothing is registered or run, and status is all that a test can look at.
    if (status) return;
    ORVA_REGISTER_VIDEO_PREVIEW_CALLBACK(device, CountFrame, &frames);
    ORVA_REGISTER_FORMAT_CHANGED_CALLBACK(device, NoteFormat, &signals);
    ORVA_REGISTER_SIGNAL_REMOVED_CALLBACK(device, NoteRemoval, this);
    ORVA_RUN(device);
  }
  // The body of the destructor runs before the members go, so the counters and lists still exist
  // while the device is being destroyed.
  ~Desktop() { ORVA_DESTROY(device); }
  operator void*() const { return device; }

  // Returns a picture of the file that is recorded now.
  VideoTrack Record(const std::string& path) {
    // A frame is awaited first, so that the recording starts on a device that already delivers,
    // and ten more are awaited before it is stopped.
    EXPECT_TRUE(GoesOn(frames, 1));
    EXPECT_EQ(ORVA_START_RECORD(device, 0, path.c_str(), ORVA_CHANNEL_DEFAULT, 0, 0, 0, 0, nullptr), 0u);
    EXPECT_TRUE(GoesOn(frames, 10));
    EXPECT_EQ(ORVA_STOP_RECORD(device, 0, 0, LongestWait), 0u);
    // With no video track in the file, at(0) throws, which fails the test instead of reading past
    // the end.
    return ReadMediaFile(path).video.at(0);
  }

 private:
  // This has to be declared before status. Members are initialized in the order of their
  // declaration, and the initializer of status lets ORVA_CREATE write the handle here; declared
  // later, the handle would be overwritten with nullptr.
  void* device = nullptr;

 public:
  const uint32_t status;
  // This and the next two members are initialized before the body of the constructor registers the
  // callbacks that write to them.
  std::atomic<int> frames = 0;
  Shared<Texts> signals; // sizes, and "removed"
  std::atomic<std::chrono::steady_clock::time_point> removedAt = {};

 private:
  static uint32_t CountFrame(void*, double, uint8_t* frame, uint32_t, void* count) {
    // A call without a picture is not counted, so a test that waits for frames waits for real
    // ones.
    if (frame) ++*static_cast<std::atomic<int>*>(count);
    return 0;
  }
  static void NoteFormat(void*, uint32_t, uint32_t, uint32_t width, uint32_t height, uint32_t, double, uint32_t,
                         uint32_t, uint32_t, void* signals) {
    Note(*static_cast<Shared<Texts>*>(signals), std::to_string(width) + "x" + std::to_string(height));
  }
  static void NoteRemoval(void*, uint32_t, uint32_t, void* self) {
    Desktop& desktop = *static_cast<Desktop*>(self);
    // The time is stored before the note is added, so whoever has seen "removed" in signals finds
    // the time of that removal here, or of a later one.
    desktop.removedAt = std::chrono::steady_clock::now();
    Note(desktop.signals, "removed");
  }
};

class WaylandDesktop : public WithDirectory {
 protected:
  explicit WaylandDesktop(WaylandSession::Kind kind = WaylandSession::Sway) : session(kind) {}
  WaylandSession session;

  // On a slow machine the screen may be lost and found again meanwhile, which is reported, too.
  static bool IsReported(const Desktop& desktop, const std::string& signal) {
    return WaitUntil([&] {
      // Only the last note counts: after "1280x720", "removed", "1280x720" the size is reported
      // and the removal is not. A copy is examined, as the callbacks may add notes at the same
      // time.
      const Texts signals = desktop.signals.Get();
      return !signals.empty() && signals.back() == signal;
    });
  }
  // Returns when the device delivers the picture.
  bool ComesToShow(Desktop& desktop, int number) {
    // Each attempt makes a new recording under the same path and looks at its last picture. This
    // goes on until the number and the bars are right, since the first recordings may still show
    // what was on the screen before.
    return WaitUntil([&] {
      const VideoTrack video = desktop.Record(path);
      return ReadNumber(video.last) == number && HasBars(video.last);
    });
  }
};

TEST_F(WaylandDesktop, AStillScreenIsSharedByAllDevicesAndOverTheirRuns) {
  session.ShowNumber(5);
  EXPECT_TRUE(WaitUntil([] { // the portal may still be starting
    const char* listed[8] = {};
    uint32_t count = 8;
    ORVA_DEVICE_ENUMERATION(listed, &count, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, 1);
    // The count goes in as the room in the list and is then used as the number of entries. The
    // desktop has to be listed exactly once.
    return std::count(listed, listed + count, std::string_view("DESKTOP")) == 1;
  }));
  Desktop first, second;
  ASSERT_TRUE(IsReported(first, "1280x720"));
  EXPECT_TRUE(ComesToShow(first, 5));
  EXPECT_TRUE(ComesToShow(second, 5));
  // The second device has to go on while the first is stopped. The screen doesn't change, so the
  // first must show the same number again after its new run.
  ORVA_STOP(first);
  ASSERT_TRUE(GoesOn(second.frames, 30));
  ORVA_RUN(first);
  EXPECT_TRUE(ComesToShow(first, 5));
}

TEST_F(WaylandDesktop, AStillScreenIsSharedWithASecondProgram) {
  session.ShowNumber(5);
  Desktop first;
  ASSERT_TRUE(IsReported(first, "1280x720"));
  const std::time_t now = std::time(nullptr);
  // The host is handed a name with %Y and the name that is expected from it. tm_year counts from
  // 1900, so a value of 130 gives 2030.mp4.
  const std::string finished = directory.File(std::to_string(1900 + std::localtime(&now)->tm_year) + ".mp4");
  ChildProcess second(BuildPath("tests/device/plain_device_host ") + directory.File("%Y.mp4") + " " + finished + " 10");
  ASSERT_EQ(second.Wait(), 0) << "the line of plain_device_host.c";
  EXPECT_EQ(ReadNumber(ReadMediaFile(finished).video.at(0).last), 5);
}

TEST_F(WaylandDesktop, AScreenThatIsResizedOrTurnedIsANewFormat) {
  session.ShowNumber(5, 1280, 720, WaylandSession::Redrawn); // an empty screen would not be drawn anew
  Desktop desktop;
  EXPECT_TRUE(ComesToShow(desktop, 5));
  session.Command("output HEADLESS-1 resolution 800x600");
  ASSERT_TRUE(IsReported(desktop, "800x600"));
  session.ShowNumber(6, 800, 600, WaylandSession::Redrawn);
  EXPECT_TRUE(ComesToShow(desktop, 6));
  session.Command("output HEADLESS-1 transform 90");
  // A quarter turn swaps the sides, so 800x600 becomes 600x800, and the next number is drawn in
  // that size.
  ASSERT_TRUE(IsReported(desktop, "600x800"));
  session.ShowNumber(7, 600, 800, WaylandSession::Redrawn);
  EXPECT_TRUE(ComesToShow(desktop, 7));
}

TEST_F(WaylandDesktop, ADesktopThatEndsIsReported) {
  Desktop desktop;
  // The device has to deliver before the session ends, so that the removal is that of a screen it
  // really had.
  ASSERT_TRUE(GoesOn(desktop.frames, 1));
  session.End();
  EXPECT_TRUE(IsReported(desktop, "removed"));
}

class Gnome : public WaylandDesktop {
 protected:
  Gnome() : WaylandDesktop(WaylandSession::Gnome) {}
};

TEST_F(Gnome, ARecordingOutlastsItsLocksAndChangesOfTheMonitorButNotTheUsersStop) {
  const LibraryLog log;
  session.ShowNumber(5, 1280, 720, WaylandSession::Redrawn);
  Desktop desktop;
  session.Command("share");
  ASSERT_TRUE(GoesOn(desktop.frames, 1));
  // This one recording spans all the changes below, up to ORVA_STOP_RECORD, and its last picture
  // is examined at the end.
  ASSERT_EQ(
      ORVA_START_RECORD(desktop, 0, secondPath.c_str(), ORVA_CHANNEL_DEFAULT | ORVA_CHANNEL_KEEP, 0, 0, 0, 0, nullptr),
      0u);
  // The second round begins with a screen that has already been lost and found once.
  for (int time = 0; time < 2; ++time) {
    session.Command("lock");
    ASSERT_TRUE(IsReported(desktop, "removed"));
    session.Command("unlock");
    ASSERT_TRUE(IsReported(desktop, "1280x720"));
  }
  session.Command("unplug");
  ASSERT_TRUE(IsReported(desktop, "removed"));
  session.Command("plug");
  ASSERT_TRUE(IsReported(desktop, "1280x720"));
  session.Command("rotate 90");
  ASSERT_TRUE(IsReported(desktop, "720x1280"));
  session.Command("rotate 0");
  ASSERT_TRUE(IsReported(desktop, "1280x720"));

  constexpr char Ended[] = "THE DESKTOP HAS ENDED THE SHARING";
  constexpr std::chrono::seconds LongestGap{2}; // that isn't reported; a busy GNOME takes longer to share it again
  // The sharing may have ended before, so the message is counted now and one more than that is
  // awaited. Merely looking for it could find an old one.
  const size_t endings = log.Count(Ended);
  // The time is taken before the command, so that no removal caused by the command can seem older
  // than the change.
  const auto changed = std::chrono::steady_clock::now();
  session.Command("scale 1.25");
  session.ShowNumber(6, 1280, 720, WaylandSession::Redrawn);
  ASSERT_TRUE(WaitUntil([&] { return log.Count(Ended) > endings; })) << log.Text();
  EXPECT_TRUE(GoesOn(desktop.frames, 60));
  const auto removed = desktop.removedAt.load();
  // The last removal is either from before the change or came more than two seconds after it. One
  // that came half a second after the change would fail here.
  EXPECT_TRUE(removed < changed || removed > changed + LongestGap) << "a gap that short is none";

  session.Command("stop");
  ASSERT_TRUE(IsReported(desktop, "removed"));
  EXPECT_TRUE(log.Has("THE USER HAS ENDED THE SHARING"));
  ASSERT_EQ(ORVA_STOP_RECORD(desktop, 0, 0, LongestWait), 0u);
  // The 6 was drawn only after the scale had changed, so it proves that the recording went on
  // beyond that change. A 5 would mean that it had ended earlier.
  EXPECT_EQ(ReadNumber(ReadMediaFile(secondPath).video.at(0).last), 6);
}

// ---- The portal

// It answers on a bus of the test's own, as the user of a desktop would. Its PipeWire never sends a picture.
class Portal {
 public:
  // Shares and Refuses are sent to the client as the response code itself. NoAnswer is never sent:
  // it keeps a Start waiting until the answer is changed.
  static constexpr int NoAnswer = -1, Shares = 0, Refuses = 1;
  explicit Portal(int answer) : answer(answer) {}

  // A test may change this while the thread is serving, even for a request that is already
  // waiting.
  std::atomic<int> answer;
  std::atomic<bool> hangsUp = false, endsSharing = false; // once each
  Shared<Texts> tokens;                                   // what came with each request for a screen

 private:
  static constexpr char Name[] = "org.freedesktop.portal.Desktop", Root[] = "/org/freedesktop/portal/desktop",
                        Session[] = "/org/freedesktop/portal/desktop/session/1";

  // This runs on the portal's own thread, and the connection is used nowhere else. Tests reach it
  // only through the atomic members and read the tokens, so the bus needs no lock.
  void Serve(const std::stop_token& end) {
    sd_bus* bus = nullptr;
    EXPECT_GE(sd_bus_open_user(&bus), 0);
    // A fallback gets the calls to this path and to those beneath it, so sessions and requests
    // need no objects of their own.
    sd_bus_add_fallback(bus, nullptr, Root, OnCall, this);
    EXPECT_GE(sd_bus_request_name(bus, Name, 0), 0);
    // This is set only once the name is requested, as the constructor waits for it before a test
    // may open a device.
    isReady = true;
    while (!end.stop_requested()) {
      constexpr uint64_t Pause = 10'000; // microseconds
      // It waits only when there was nothing to process, and for 10 ms at most, so a changed
      // answer, a flag or the request to stop is noticed soon even on a silent bus.
      if (sd_bus_process(bus, nullptr) == 0) sd_bus_wait(bus, Pause);
      if (!startRequest.empty() && answer != NoAnswer) {
        // The number is that of the requests for a screen so far. The first Start is answered with
        // "token 1", which the client is expected to bring along with its second request.
        const std::string token = "token " + std::to_string(tokens.Get().size());
        // The exchange empties startRequest, so each Start is answered once. The cast turns the
        // atomic into the plain 32-bit number that "u" takes from a variable argument list. Two
        // entries follow: the token, and one stream with the number 42 and no properties.
        sd_bus_emit_signal(bus, std::exchange(startRequest, "").c_str(), "org.freedesktop.portal.Request", "Response",
                           "ua{sv}", uint32_t(answer), 2, "restore_token", "s", token.c_str(), "streams", "a(ua{sv})",
                           1, 42, 0);
      }
      if (pipeWire < 0) continue; // the client has not come so far
      // Because of the line above, a flag that is set too early stays set until there is a
      // connection. Setting pipeWire to -1 keeps the same descriptor from being closed again at
      // the end.
      if (hangsUp.exchange(false)) close(std::exchange(pipeWire, -1));
      if (endsSharing.exchange(false)) sd_bus_emit_signal(bus, Session, "org.freedesktop.portal.Session", "Closed", "");
    }
    sd_bus_flush_close_unref(bus);
    // If the client never came or was hung up on, this is -1, and close merely fails.
    close(pipeWire);
  }

  static int OnCall(sd_bus_message* call, void* portal, sd_bus_error*) {
    return static_cast<Portal*>(portal)->Answer(call);
  }

  int Answer(sd_bus_message* call) {
    const std::string_view method = sd_bus_message_get_member(call);
    if (method == "Get") return sd_bus_reply_method_return(call, "v", "u", 4); // its version
    if (method == "OpenPipeWireRemote") {
      int ends[2];
      // The portal keeps one end and never writes to it, so the client is connected but gets
      // nothing. Closing that end is what hangs up.
      socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends);
      pipeWire = ends[0];
      const int sent = sd_bus_reply_method_return(call, "h", ends[1]);
      // The message holds a duplicate of the descriptor, so this one is no longer needed and would
      // otherwise stay open.
      close(ends[1]);
      return sent;
    }
    // Each request gets a path of its own, ending in /request/1, /request/2 and so on, at which
    // its response is then signalled.
    const std::string request = Root + ("/request/" + std::to_string(++requests));
    // An entry is added even when no token came, as an empty text, so the size of the list is also
    // the number of requests for a screen.
    if (method == "SelectSources") tokens.Update([&](Texts& all) { all.push_back(ReadToken(call)); });
    // The reply goes out before the signal, so the client learns the path before the response
    // arrives there.
    const int sent = sd_bus_reply_method_return(call, "o", request.c_str());
    // Start stands for the dialog, so only its path is noted here and Serve answers it when the
    // test lets it. The other requests succeed at once.
    if (method == "Start")
      startRequest = request;
    else
      sd_bus_emit_signal(sd_bus_message_get_bus(call), request.c_str(), "org.freedesktop.portal.Request", "Response",
                         "ua{sv}", 0, 1, "session_handle", "s", Session);
    return sent;
  }

  // Reads past the session's path into the options and returns the restore token, or an empty text
  // if there is none. Every other value has to be skipped, or the entry could not be left for the
  // next one.
  static std::string ReadToken(sd_bus_message* call) {
    std::string token;
    const char *name = nullptr, *text = nullptr;
    sd_bus_message_skip(call, "o");
    sd_bus_message_enter_container(call, 'a', "{sv}");
    while (sd_bus_message_enter_container(call, 'e', "sv") > 0) {
      sd_bus_message_read(call, "s", &name);
      if (name == std::string_view("restore_token") && sd_bus_message_read(call, "v", "s", &text) > 0)
        token = text;
      else
        sd_bus_message_skip(call, "v");
      sd_bus_message_exit_container(call);
    }
    return token;
  }

  // This and the next line need no lock, since only the thread uses them once it runs.
  std::string startRequest;
  int requests = 0, pipeWire = -1;
  std::atomic<bool> isReady = false;
  // The thread starts as soon as it is initialized, so it has to come after everything that Serve
  // uses. In reverse it is the first of these to be destroyed, and a jthread stops and joins then,
  // while the others still exist.
  std::jthread thread{[this](const std::stop_token& end) { Serve(end); }};
  // This makes the constructor wait until the portal has asked for its name.
  const bool wasReady = WaitUntil([this] { return isReady.load(); });
};

// Gives each test a message bus of its own with no portal on it, and points the environment of
// this process to it. The members are initialized before the body of the constructor, so the
// daemon has been started when the loop there begins to try the connection.
class WaylandPortal : public WithDirectory {
 protected:
  WaylandPortal() {
    setenv("XDG_SESSION_TYPE", "wayland", 1);
    setenv("XDG_STATE_HOME", directory.Path().c_str(), 1);
    setenv("DBUS_SESSION_BUS_ADDRESS", ("unix:path=" + directory.File("bus")).c_str(), 1);
    // The daemon needs a moment until it listens, and only a connection that succeeds shows that
    // it does.
    EXPECT_TRUE(WaitUntil([] {
      sd_bus* client = nullptr;
      const bool isOpen = sd_bus_open_user(&client) >= 0;
      sd_bus_flush_close_unref(client);
      return isOpen;
    }));
  }
  ~WaylandPortal() override {
    // The environment belongs to the whole process, so later tests would otherwise look for a bus
    // that is gone.
    for (const char* name : {"XDG_SESSION_TYPE", "XDG_STATE_HOME", "DBUS_SESSION_BUS_ADDRESS"}) unsetenv(name);
  }
  // It starts no service of the machine by itself.
  const std::string configuration =
      directory.Write("bus.conf", "<busconfig><listen>unix:path=" + directory.File("bus") +
                                      "</listen><policy context='default'><allow send_destination='*'/><allow "
                                      "receive_sender='*'/><allow own='*'/></policy></busconfig>");
  // This has to come after configuration, whose initializer writes the file that the command line
  // names.
  ChildProcess bus{"dbus-daemon --nofork --config-file=" + configuration};
  const LibraryLog log;
};

// The pause before a lost screen is asked for again is a second.
void WaitForTimers() { std::this_thread::sleep_for(std::chrono::milliseconds(1500)); }

TEST_F(WaylandPortal, WithoutOneOrAgainstTheUsersWillNothingIsOpened) {
  EXPECT_EQ(Desktop().status, ORVA_STATUS_NOT_USABLE);
  EXPECT_TRUE(log.Has("THIS DESKTOP HAS NO PORTAL")) << log.Text();
  Portal portal(Portal::Refuses);
  EXPECT_EQ(Desktop().status, ORVA_STATUS_NOT_USABLE);
  EXPECT_TRUE(log.Has("THE USER DOES NOT SHARE THE SCREEN")) << log.Text();

  portal.answer = Portal::NoAnswer;
  const Desktop waiting;
  // The device is created although the user hasn't decided yet; the refusal comes only afterwards.
  EXPECT_EQ(waiting.status, 0u);
  portal.answer = Portal::Refuses;
  // The first of the two messages is from the refusal above.
  ASSERT_TRUE(WaitUntil([&] { return log.Count("THE USER DOES NOT SHARE THE SCREEN") == 2; }));
  WaitForTimers();
  // One request came from the refused device and one from the waiting one. A third would mean that
  // the user is asked again after saying no.
  EXPECT_EQ(portal.tokens.Get().size(), 2u);
  portal.answer = Portal::NoAnswer;
  const Desktop another; // its dialog is still open when it is destroyed
  EXPECT_EQ(portal.tokens.Get().size(), 3u);
}

TEST_F(WaylandPortal, TheDesktopOpensOnceThereAreThreadsForIt) {
  constexpr int MostDevices = 64;
  const Portal portal(Portal::Shares);
  {
    const NoThreads limit;
    // As many attempts fail as MostDevices says. If each of them kept a place, the one after the
    // loop would find none.
    for (int attempt = 0; attempt < MostDevices; ++attempt) ASSERT_NE(Desktop().status, 0u);
  }
  EXPECT_EQ(Desktop().status, 0u);
}

TEST_F(WaylandPortal, APortalThatEndsWithoutAnAnswerIsAskedAgain) {
  // The portal is built in place because it can't be moved: its thread holds a pointer to it.
  std::optional<Portal> portal(std::in_place, Portal::Shares);
  const Desktop desktop;
  ASSERT_EQ(desktop.status, 0u);
  // The answer is withheld before the hang-up, so that the request which follows is still open
  // when the portal ends.
  portal->answer = Portal::NoAnswer;
  portal->hangsUp = true;
  ASSERT_TRUE(Becomes(portal->tokens, {"", "token 1"}));
  portal.reset();
  const Portal next(Portal::Shares);
  // The new portal has issued nothing yet, so "token 1" must have been kept by the client from the
  // first one.
  EXPECT_TRUE(Becomes(next.tokens, {"token 1"}));
}

TEST_F(WaylandPortal, ALostScreenComesBackWithoutADialogButNotOneThatTheUserHasTakenBack) {
  Portal portal(Portal::Shares);
  const Desktop desktop;
  ASSERT_EQ(desktop.status, 0u);
  portal.hangsUp = true;
  ASSERT_TRUE(Becomes(portal.tokens, {"", "token 1"}));
  portal.endsSharing = true;
  ASSERT_TRUE(WaitUntil([&] { return log.Has("THE USER HAS ENDED THE SHARING"); }));
  WaitForTimers();
  // After the user has ended the sharing, the pause passes without a further request, unlike after
  // the hang-up.
  EXPECT_EQ(portal.tokens.Get().size(), 2u);
  const Desktop next;
  // The second request was answered with "token 2", and a device that the host opens anew does
  // bring it along.
  EXPECT_EQ(portal.tokens.Get(), (Texts{"", "token 1", "token 2"}));
}

} // namespace
} // namespace orva::test
