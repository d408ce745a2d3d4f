#include "engine/capture/wayland/shared_screen.h"

#include "companions/log.h"
#include "engine/capture/wayland/portal.h"
#include "engine/capture/wayland/redraw.h"
#include "engine/capture/wayland/restore_token.h"
#include "engine/capture/wayland/video_stream.h"
#include "platform/leavable_thread.h"

#include <condition_variable>
#include <cstdlib>
#include <mutex>
#include <shared_mutex>
#include <string_view>
#include <utility>

#include <libyuv/planar_functions.h>
#include <libyuv/rotate_argb.h>

namespace orva::wayland {
namespace {

using namespace std::chrono_literals;
using std::chrono::milliseconds;
using std::chrono::steady_clock;

// This is the newest picture of the screen, upright. A still screen sends no other, so it is kept. Each is good until
// the next one, or until it expires.
class NewestPicture {
 public:
  void Set(const VideoStream::Picture& picture) {
    const std::lock_guard guard(lock);
    const LibavFrame* from = &picture.view;
    if (picture.isFlipped) from = &Turn(*from, flipped, libyuv::kRotate0, true);
    Turn(*from, upright, libyuv::RotationMode(picture.quarterTurns * 90), false);
    end = steady_clock::time_point::max();
  }
  void ExpireIn(milliseconds time) {
    const std::lock_guard guard(lock);
    end = std::min(end, steady_clock::now() + time);
  }
  ScreenSize Size() const {
    const std::shared_lock guard(lock);
    return IsGood() ? ScreenSize{upright.view.width, upright.view.height} : ScreenSize{};
  }
  bool Read(const std::function<bool(const LibavFrame&)>& use) const {
    const std::shared_lock guard(lock);
    return IsGood() && use(upright.view);
  }

 private:
  struct Copy {
    std::vector<uint8_t> pixels;
    LibavFrame view;
  };

  static const LibavFrame& Turn(const LibavFrame& from, Copy& to, libyuv::RotationMode turn, bool flips) {
    const bool swapsSides = turn == libyuv::kRotate90 || turn == libyuv::kRotate270;
    const int width = int(from.width), height = int(from.height), stride = (swapsSides ? height : width) * 4;
    to.pixels.resize(size_t(width) * height * 4);
    to.view = {.format = from.format,
               .width = swapsSides ? from.height : from.width,
               .height = swapsSides ? from.width : from.height,
               .planes = {to.pixels.data()},
               .strides = {stride}};
    if (flips)
      libyuv::ARGBMirror(from.planes[0], from.strides[0], to.pixels.data(), stride, width, height);
    else
      libyuv::ARGBRotate(from.planes[0], from.strides[0], to.pixels.data(), stride, width, height, turn);
    return to.view;
  }

  bool IsGood() const { return upright.view.width && steady_clock::now() < end; }

  mutable std::shared_mutex lock; // guards the rest
  Copy flipped, upright;
  steady_clock::time_point end;
};

// This keeps up the session with the portal. Its thread owns it as well.
class Sharing : public std::enable_shared_from_this<Sharing> {
 public:
  void Begin() {
    const std::lock_guard guard(lock);
    if (state == State::Asking || state == State::Shared) return;
    thread.Join(platform::WithoutLimit); // it is past its last use of the lock
    thread = platform::LeavableThread("orva-screen", [self = shared_from_this()] { self->Serve(); });
    state = State::Asking; // only now: there may be no thread to be had
  }
  // Returns false when it is known by then that the screen is not shared.
  bool AwaitAnswer(milliseconds limit) {
    std::unique_lock guard(lock);
    changed.wait_for(guard, limit, [this] { return state != State::Asking; });
    return state != State::Over;
  }
  void End() {
    stop.Raise();
    thread.Join();
  }

  NewestPicture picture;

 private:
  enum class State { Idle, Asking, Shared, Over };
  // Closed: the desktop has ended the sharing, and would begin it again.
  enum class Outcome { Ended, Refused, Unavailable, Failed, Lost, Closed };

  void Serve() {
    constexpr milliseconds FirstPause = 1s, LongestPause = 30s;
    constexpr milliseconds LongestGap = 2s; // that is not reported: GNOME shares a changed monitor again at once
    milliseconds pause = FirstPause;
    bool wasShared = false, hasFailed = false;
    while (stop.Wait(0ms)) {
      const Outcome outcome = Share();
      if (outcome == Outcome::Lost || outcome == Outcome::Closed) {
        wasShared = true, hasFailed = false;
        pause = FirstPause;
      }
      if (outcome == Outcome::Closed) {
        picture.ExpireIn(LongestGap);
        continue;
      }
      // A portal fails once when a program has ended while its dialog was open.
      if (outcome == Outcome::Failed && !std::exchange(hasFailed, true)) continue;
      picture.ExpireIn(0ms);
      // A screen that has worked may come back, for example when the compositor is restarted. After a refusal, the user
      // is not asked again.
      const bool mayComeBack = outcome == Outcome::Lost || (outcome != Outcome::Refused && wasShared);
      if (!mayComeBack || !stop.Wait(pause)) break;
      pause = std::min(pause * 2, LongestPause);
    }
    SetState(State::Over);
  }

  // Shares the screen until that ends.
  Outcome Share() try {
    PortalSession session(stop);
    switch (Ask(session)) {
      case PortalSession::Answer::Closed:
        return Outcome::Closed;
      case PortalSession::Answer::Refused:
        return Outcome::Refused;
      case PortalSession::Answer::NoPortal:
        return Outcome::Unavailable;
      case PortalSession::Answer::Failed:
        return Outcome::Failed;
      case PortalSession::Answer::Granted:
        break;
    }
    hasPicture = false;
    const int connection = session.OpenPipeWire();
    const auto stream =
        connection < 0 ? nullptr : VideoStream::Open(connection, session.Node(), [this](const auto& next) {
          picture.Set(next);
          hasPicture = true;
          SetState(State::Shared);
        });
    return stream ? Follow(session, *stream) : Outcome::Unavailable;
  } catch (const std::exception& error) { // such as a lack of memory, which may pass
    CompanionLog("Capture( Desktop ) FAIL!! %s", error.what());
    return Outcome::Lost;
  }

  PortalSession::Answer Ask(PortalSession& session) {
    const RestoreToken kept(stop);
    std::string token = kept.Read();
    const PortalSession::Answer answer = session.Ask(&token, &monitor);
    if (answer == PortalSession::Answer::Granted) kept.Keep(token);
    return answer;
  }

  Outcome Follow(PortalSession& session, VideoStream& stream) {
    constexpr milliseconds LongestStart = 10s, TimeToClose = 1s;
    constexpr int MostRedraws = 10;
    const auto begin = steady_clock::now();
    auto endedAt = steady_clock::time_point::max();
    int redraws = 0;
    while (true) {
      const VideoStream::State state = stream.Process();
      if (state == VideoStream::State::Lost) return Outcome::Lost; // GNOME then closes the session, too
      switch (session.ReadMessages()) {
        case PortalSession::State::ClosedByUser:
          return Outcome::Refused;
        case PortalSession::State::ClosedByDesktop:
          return Outcome::Closed;
        case PortalSession::State::Lost:
          return Outcome::Lost;
        case PortalSession::State::Open:
          break;
      }
      const auto now = steady_clock::now();
      if (state == VideoStream::State::Starting && now > begin + LongestStart) {
        CompanionLog(
            "Capture( Desktop ) FAIL!! PIPEWIRE BRINGS NO PICTURE. ITS SESSION MANAGER, SUCH AS WirePlumber, "
            "MAY BE MISSING");
        return Outcome::Lost;
      }
      // When somebody ends the sharing, the stream ends before the session is closed.
      const bool hasEnded = state == VideoStream::State::Ended;
      if (hasEnded) endedAt = std::min(endedAt, now);
      if (hasEnded && now >= endedAt + TimeToClose) return Outcome::Lost;
      const bool mustRedraw = state == VideoStream::State::Streaming && !hasPicture && redraws < MostRedraws;
      if (mustRedraw) RedrawScreens(), ++redraws;
      const milliseconds longestWait = hasEnded ? 50ms : mustRedraw ? 200ms : 1s;
      if (!stop.Wait(longestWait, {session.File(), {stream.File(), short(hasEnded ? 0 : POLLIN), 0}}))
        return Outcome::Ended;
    }
  }

  void SetState(State next) {
    const std::lock_guard guard(lock);
    state = next;
    changed.notify_all();
  }

  bool hasPicture = false; // of the present session; belongs to the thread, like the monitor
  std::optional<Gnome::Monitor> monitor;
  platform::Interruption stop;
  std::mutex lock; // guards the rest
  std::condition_variable changed;
  State state = State::Idle;
  platform::LeavableThread thread;
};

class SharedScreen : public Screen {
 public:
  ~SharedScreen() override { sharing->End(); }

  ScreenSize Size() override { return sharing->picture.Size(); }
  std::unique_ptr<ScreenReader> CreateReader() override { return std::make_unique<Reader>(sharing); }

  bool Begin() {
    constexpr milliseconds UsualTimeWithoutDialog = 2s;
    sharing->Begin();
    return sharing->AwaitAnswer(UsualTimeWithoutDialog);
  }

 private:
  class Reader : public ScreenReader {
   public:
    explicit Reader(std::shared_ptr<Sharing> sharing) : sharing(std::move(sharing)) {}
    bool Read(const Use& use) override { return sharing->picture.Read(use); }

   private:
    const std::shared_ptr<Sharing> sharing;
  };

  const std::shared_ptr<Sharing> sharing = std::make_shared<Sharing>();
};

} // namespace

bool IsDesktop() {
  const char *display = std::getenv("WAYLAND_DISPLAY"), *session = std::getenv("XDG_SESSION_TYPE");
  return (display && *display) || (session && std::string_view(session) == "wayland");
}

std::shared_ptr<Screen> OpenScreen() {
  static std::mutex& lock = *new std::mutex; // guards `shared`
  static std::weak_ptr<SharedScreen>& shared = *new std::weak_ptr<SharedScreen>;
  std::shared_ptr<SharedScreen> screen;
  {
    const std::lock_guard guard(lock);
    screen = shared.lock();
    if (!screen) shared = screen = std::make_shared<SharedScreen>();
  }
  return screen->Begin() ? screen : nullptr;
}

} // namespace orva::wayland
