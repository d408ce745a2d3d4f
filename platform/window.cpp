#include "platform/window.h"

#include "platform/display_watch.h"
#include "platform/free_with.h"
#include "platform/leavable_thread.h"
#include "platform/toolkit.h"
#include "platform/xcb_reply.h"

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <map>
#include <memory>
#include <mutex>
#include <thread>
#include <utility>
#include <vector>

#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>
#include <xcb/xcb.h>

namespace orva::platform {
namespace {

// Turns the size changes of one X11 window into messages. Without a display it does nothing.
class SizeWatcher {
 public:
  explicit SizeWatcher(WindowHandle window) {
    auto link = std::make_shared<Link>();
    if (link->wake < 0 || xcb_connection_has_error(link->connection)) return;
    const uint32_t events = XCB_EVENT_MASK_STRUCTURE_NOTIFY;
    xcb_generic_error_t* error = xcb_request_check(
        link->connection,
        xcb_change_window_attributes_checked(link->connection, xcb_window_t(window), XCB_CW_EVENT_MASK, &events));
    const bool isWindow = !error;
    free(error); // xcb allocates its replies with malloc
    if (!isWindow) return;
    this->link = link;
    thread = LeavableThread("orva-window", [link] { Watch(*link); });
  }

  // A thread that is inside a handler has been waited for already, and is left behind.
  void End(bool isInsideHandler) {
    const LeavableThread ending = std::exchange(thread, {});
    if (!ending) return;
    eventfd_write(link->wake, 1);
    if (!isInsideHandler) ending.Join(WithoutLimit);
  }
  ~SizeWatcher() { End(false); }

 private:
  struct Link {
    xcb_connection_t* const connection = ConnectToDisplay();
    const int wake = eventfd(0, EFD_CLOEXEC);
    ~Link() {
      xcb_disconnect(connection);
      if (wake >= 0) close(wake);
    }
  };

  static void Watch(const Link& link) {
    pollfd files[] = {{xcb_get_file_descriptor(link.connection), POLLIN, 0}, {link.wake, POLLIN, 0}};
    while (!xcb_connection_has_error(link.connection) && !files[1].revents) {
      while (xcb_generic_event_t* event = xcb_poll_for_event(link.connection)) {
        if ((event->response_type & 0x7F) == XCB_CONFIGURE_NOTIFY)
          Report(*reinterpret_cast<xcb_configure_notify_event_t*>(event));
        free(event);
      }
      poll(files, std::size(files), -1);
    }
  }

  static void Report(const xcb_configure_notify_event_t& event) {
    SendWindowMessage(event.window, {window_message::Size, 0, intptr_t(event.height) << 16 | event.width});
  }

  std::shared_ptr<Link> link;
  LeavableThread thread;
};

struct Listening {
  WindowHandle window;
  WindowHandler handler;
  std::shared_ptr<SizeWatcher> watcher; // one for all listeners of a window
  std::vector<std::thread::id> callers; // threads inside the handler
};

struct Listeners {
  std::mutex lock; // guards all members, and the watcher and callers of each listener
  std::condition_variable callEnded;
  std::map<uint64_t, std::shared_ptr<Listening>, std::greater<>> byNumber; // the latest first
  uint64_t lastNumber = 0;
  std::map<WindowHandle, int> messagesUnderWay;
};

Listeners& TheListeners() {
  static Listeners& listeners = *new Listeners; // objects of the host may still listen while statics are destroyed
  return listeners;
}

uint64_t AddListener(WindowHandle window, WindowHandler handler) {
  Listeners& listeners = TheListeners();
  auto listening = std::make_shared<Listening>(Listening{window, std::move(handler), nullptr, {}});
  const std::lock_guard guard(listeners.lock);
  for (const auto& [number, other] : listeners.byNumber)
    if (other->window == window) listening->watcher = other->watcher;
  if (!listening->watcher) listening->watcher = std::make_shared<SizeWatcher>(window);
  listeners.byNumber.emplace(++listeners.lastNumber, std::move(listening));
  return listeners.lastNumber;
}

bool HasWindow(xcb_connection_t* connection, xcb_window_t window) {
  return Own(xcb_get_window_attributes_reply(connection, xcb_get_window_attributes(connection, window), nullptr)) !=
         nullptr;
}

} // namespace

WindowListener::WindowListener(WindowHandle window, WindowHandler handler)
    : number(AddListener(window, std::move(handler))) {}

WindowListener::~WindowListener() {
  Listeners& listeners = TheListeners();
  std::unique_lock guard(listeners.lock);
  const std::shared_ptr<Listening> listening = std::move(listeners.byNumber.extract(number).mapped());
  const auto isHere = [](std::thread::id caller) { return caller == std::this_thread::get_id(); };
  listeners.callEnded.wait_for(guard, Patience, [&] { return std::ranges::all_of(listening->callers, isHere); });

  const std::shared_ptr<SizeWatcher> watcher = std::move(listening->watcher);
  if (watcher.use_count() > 1) return;
  const bool isInsideHandler = listeners.messagesUnderWay.contains(listening->window);
  guard.unlock();
  watcher->End(isInsideHandler);
}

bool IsWindow(WindowHandle window) {
  constexpr auto LongestWait = std::chrono::milliseconds(500), Pause = std::chrono::milliseconds(10);
  if (window != xcb_window_t(window)) return false;
  const std::unique_ptr<xcb_connection_t, FreeWith<xcb_disconnect>> connection(ConnectToDisplay());
  if (HasWindow(connection.get(), xcb_window_t(window))) return true;
  if (xcb_connection_has_error(connection.get()) || !SendToolkitRequests()) return false;
  const auto end = std::chrono::steady_clock::now() + LongestWait;
  bool exists = false;
  while (!exists && std::chrono::steady_clock::now() < end) {
    std::this_thread::sleep_for(Pause);
    exists = HasWindow(connection.get(), xcb_window_t(window));
  }
  return exists;
}

void SendWindowMessage(WindowHandle window, const WindowMessage& message) {
  Listeners& listeners = TheListeners();
  std::unique_lock guard(listeners.lock);
  // Handlers may add and remove listeners, so the place in the list is looked up again after each.
  for (auto next = listeners.byNumber.begin(); next != listeners.byNumber.end();) {
    const auto [number, listening] = *next;
    if (listening->window == window) {
      ++listeners.messagesUnderWay[window];
      listening->callers.push_back(std::this_thread::get_id());
      guard.unlock();
      listening->handler(message);
      guard.lock();
      listening->callers.erase(std::ranges::find(listening->callers, std::this_thread::get_id()));
      if (--listeners.messagesUnderWay[window] == 0) listeners.messagesUnderWay.erase(window);
      listeners.callEnded.notify_all();
    }
    next = listeners.byNumber.upper_bound(number);
  }
}

} // namespace orva::platform
