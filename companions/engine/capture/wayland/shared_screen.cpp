/*
 * Shares one Wayland screen among all who capture it in this process. OpenScreen hands out a
 * single SharedScreen for as long as somebody holds it, and that starts the thread of its Sharing.
 * The thread asks the portal, follows the video stream and puts each picture into a NewestPicture,
 * from which the readers take it at their own pace. Two locks keep this apart: one guards the
 * state that Begin and AwaitAnswer look at, the other the picture.
 */
#include "companions/engine/capture/wayland/shared_screen.h"

#include "companions/engine/capture/wayland/portal.h"
#include "companions/engine/capture/wayland/restore_token.h"
#include "companions/engine/capture/wayland/video_stream.h"
#include "platform/leavable_thread.h"

#include <condition_variable>
#include <cstdlib>
#include <mutex>
#include <shared_mutex>
#include <string_view>

#include <libyuv/planar_functions.h>
#include <libyuv/rotate_argb.h>

namespace orva::wayland {
namespace {

using namespace std::chrono_literals;
using std::chrono::milliseconds;
using std::chrono::steady_clock;

// This is the newest picture of the screen, upright. A still screen sends no other, so it is kept.
class NewestPicture {
 public:
  // Even an upright picture is copied, so nothing here points into the stream's memory afterwards.
  // The mirroring comes before the rotation, and swapping them would give another picture at 90 or
  // 270 degrees. Three quarter turns become 270.
  void Set(const VideoStream::Picture& picture) {
    const std::lock_guard guard(lock);
    const LibavFrame* from = &picture.view;
    if (picture.isFlipped) from = &Turn(*from, flipped, libyuv::kRotate0, true);
    Turn(*from, upright, libyuv::RotationMode(picture.quarterTurns * 90), false);
  }
  // A width of 0 marks that there is no picture: Read then returns false and Size gives 0 by 0.
  void Clear() {
    const std::lock_guard guard(lock);
    upright.view = {};
  }
  ScreenSize Size() const {
    const std::shared_lock guard(lock);
    return {upright.view.width, upright.view.height};
  }
  // `use` runs under the shared lock, so readers do not hold up each other, but the next Set waits
  // for them all. It must not keep the frame after it returns.
  bool Read(const std::function<bool(const LibavFrame&)>& use) const {
    const std::shared_lock guard(lock);
    return upright.view.width && use(upright.view);
  }

 private:
  struct Copy {
    std::vector<uint8_t> pixels;
    LibavFrame view;
  };

  // Pixels take 4 bytes. A picture of 1920x1080 turned by 90 degrees becomes 1080x1920 with a
  // stride of 4320. `from` must not be the view of `to`, whose memory may move in the resize. With
  // `flips`, the pixels are only mirrored, so `turn` has to be kRotate0.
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

  mutable std::shared_mutex lock; // guards the rest
  Copy flipped, upright;
};

// This keeps up the session with the portal. Its thread owns it as well.
class Sharing : public std::enable_shared_from_this<Sharing> {
 public:
  void Begin() {
    const std::lock_guard guard(lock);
    // Once it is Over, even after a refusal, another Begin asks anew.
    if (state == State::Asking || state == State::Shared) return;
    thread.Join(platform::WithoutLimit); // it is past its last use of the lock
    // Set before the thread starts, so that AwaitAnswer waits instead of seeing the Over of an
    // earlier run.
    state = State::Asking;
    thread = platform::LeavableThread("orva-screen", [self = shared_from_this()] { self->Serve(); });
  }
  // Returns false when it is known by then that the screen is not shared.
  bool AwaitAnswer(milliseconds limit) {
    std::unique_lock guard(lock);
    changed.wait_for(guard, limit, [this] { return state != State::Asking; });
    // Still Asking after the limit counts as true, since a dialog may be open and pictures may yet
    // come.
    return state != State::Over;
  }
  void End() {
    // The stop comes first: it ends the waits in which the thread spends its time, which the join
    // would otherwise sit through.
    stop.Raise();
    thread.Join();
  }

  NewestPicture picture;

 private:
  enum class State { Idle, Asking, Shared, Over };
  enum class Outcome { Ended, Refused, Unavailable, Lost };

  // After a loss the pauses are 1, 2, 4, 8, 16 and then 30 seconds for as long as the portal or
  // stream is unavailable; a new loss starts again at 1. The state does not change meanwhile, so
  // Begin starts no second thread. A first attempt that fails is not repeated.
  void Serve() {
    constexpr milliseconds FirstPause = 1s, LongestPause = 30s;
    milliseconds pause = FirstPause;
    bool wasShared = false;
    while (true) {
      const Outcome outcome = Share();
      picture.Clear();
      if (outcome == Outcome::Lost) wasShared = true, pause = FirstPause;
      // What has worked may come back, such as a compositor that starts anew. Nobody is asked again after a refusal.
      const bool mayComeBack = outcome == Outcome::Lost || (outcome == Outcome::Unavailable && wasShared);
      if (!mayComeBack || !stop.Wait(pause)) break;
      pause = std::min(pause * 2, LongestPause);
    }
    SetState(State::Over);
  }

  // Shares the screen until that ends.
  Outcome Share() {
    PortalSession session(stop);
    std::string token = ReadRestoreToken();
    const PortalSession::Answer answer = session.Ask(&token);
    if (answer == PortalSession::Answer::Refused) return Outcome::Refused;
    if (answer == PortalSession::Answer::Failed) return Outcome::Unavailable;
    // Kept before PipeWire is tried, so that the token is not lost if the connection fails.
    KeepRestoreToken(token);
    const int connection = session.OpenPipeWire();
    const auto stream =
        connection < 0 ? nullptr : VideoStream::Open(connection, session.Node(), [this](const auto& next) {
          // The picture is set before the state, so whoever AwaitAnswer wakes with Shared finds
          // one to read. A grant alone does not count as Shared.
          picture.Set(next);
          SetState(State::Shared);
        });
    return stream ? Follow(session, *stream) : Outcome::Unavailable;
  }

  Outcome Follow(PortalSession& session, VideoStream& stream) {
    constexpr milliseconds LongestStart = 10s, TimeToClose = 500ms;
    const auto begin = steady_clock::now();
    // The maximum means not lost yet, and the min below then keeps the first moment of loss. A
    // stream lost at 3.0 s gives Lost at about 3.5 s, unless the session is closed by the user
    // before that, which gives Refused and so no new attempt.
    auto lostSince = steady_clock::time_point::max();
    while (true) {
      const PortalSession::State sessionState = session.ReadMessages();
      if (sessionState == PortalSession::State::ClosedByUser) return Outcome::Refused;
      const VideoStream::State streamState = stream.Process();
      const auto now = steady_clock::now();
      if (sessionState == PortalSession::State::Lost) return Outcome::Lost;
      const bool isLost = streamState == VideoStream::State::Lost ||
                          (streamState == VideoStream::State::Starting && now > begin + LongestStart);
      // When the user ends the sharing, the stream ends before the session is closed.
      if (isLost) lostSince = std::min(lostSince, now);
      if (isLost && now >= lostSince + TimeToClose) return Outcome::Lost;
      // The limit of a second lets the time for starting run out even if nothing arrives. Once the
      // stream is lost, its input is no longer waited for, and the session is looked at every 50
      // ms.
      if (!stop.Wait(isLost ? 50ms : 1s, {session.File(), {stream.File(), short(isLost ? 0 : POLLIN), 0}}))
        return Outcome::Ended;
    }
  }

  void SetState(State next) {
    const std::lock_guard guard(lock);
    state = next;
    changed.notify_all();
  }

  Interruption stop;
  std::mutex lock; // guards the rest
  std::condition_variable changed;
  State state = State::Idle;
  platform::LeavableThread thread;
};

class SharedScreen : public Screen {
 public:
  // Readers hold the Sharing and not the screen, so they may outlive it; they find no picture once
  // the thread has cleared it.
  ~SharedScreen() override { sharing->End(); }

  ScreenSize Size() override { return sharing->picture.Size(); }
  std::unique_ptr<ScreenReader> CreateReader() override { return std::make_unique<Reader>(sharing); }

  bool Begin() {
    constexpr milliseconds UsualTimeWithoutDialog = 2s;
    sharing->Begin();
    // True may also mean that the user has not answered yet, and then Size is still 0 by 0.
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
  // Either variable is enough, and an empty WAYLAND_DISPLAY counts as unset.
  return (display && *display) || (session && std::string_view(session) == "wayland");
}

std::shared_ptr<Screen> OpenScreen() {
  // Neither object is ever destroyed, so both can still be used while the process exits. The weak
  // pointer lets the sharing end with its last holder.
  static std::mutex& lock = *new std::mutex; // guards `shared`
  static std::weak_ptr<SharedScreen>& shared = *new std::weak_ptr<SharedScreen>;
  std::shared_ptr<SharedScreen> screen;
  {
    const std::lock_guard guard(lock);
    screen = shared.lock();
    if (!screen) shared = screen = std::make_shared<SharedScreen>();
  }
  // Begin may wait 2 seconds, so it runs outside the lock and other callers are not held up.
  return screen->Begin() ? screen : nullptr;
}

} // namespace orva::wayland
