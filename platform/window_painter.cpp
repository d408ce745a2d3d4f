/*
 * Frames go from a canvas in memory to a child of the host's window. Open connects and prepares
 * that child, Begin fits the canvas to the host's window, and Put sends it and waits for the
 * server. Put uses the canvas and memory that Begin has set up, so a Begin that returned a canvas
 * must come first. TakeLostFrame reads the events that Prepare has asked for.
 */
#include "platform/window_painter.h"

#include "platform/display_watch.h"
#include "platform/picture_window.h"
#include "platform/xcb_reply.h"

#include <algorithm>
#include <vector>

#include <sys/ipc.h>
#include <sys/shm.h>
#include <xcb/shm.h>
#include <xcb/xcb.h>

namespace orva::platform {
// The display server reads this memory itself where it can; one on another machine gets the pixels over the connection.
class WindowPainter::Pixels {
 public:
  Pixels(xcb_connection_t* connection, size_t bytes) : connection(connection), bytes(bytes) {
    if (!Share()) own.resize(bytes);
  }
  // The server is told to let go of the segment over the connection, so this must run before the
  // connection is closed.
  ~Pixels() {
    if (!shared) return;
    xcb_shm_detach(connection, segment);
    shmdt(shared);
  }
  uint8_t* Data() { return shared ? static_cast<uint8_t*>(shared) : own.data(); }
  size_t Bytes() const { return bytes; }
  // 0 stands for memory that isn't shared, and makes Put send the pixels in bands.
  uint32_t Segment() const { return shared ? segment : 0; }

 private:
  bool Share() {
    const xcb_query_extension_reply_t* extension = xcb_get_extension_data(connection, &xcb_shm_id);
    const int id = extension && extension->present ? shmget(IPC_PRIVATE, bytes, IPC_CREAT | 0600) : -1;
    if (id < 0) return false;
    void* memory = shmat(id, nullptr, 0);
    shmctl(id, IPC_RMID, nullptr); // goes with its last user, also after a crash
    if (intptr_t(memory) == -1) return false;
    segment = xcb_generate_id(connection);
    // The checked request waits for the server's answer. A server that can't attach the segment
    // refuses here, and the pixels then go into `own`. The last argument lets the server only
    // read.
    const auto refusal = Own(xcb_request_check(connection, xcb_shm_attach_checked(connection, segment, id, true)));
    if (refusal)
      shmdt(memory);
    else
      shared = memory;
    return shared;
  }

  xcb_connection_t* const connection;
  const size_t bytes;
  void* shared = nullptr;
  uint32_t segment = 0;
  std::vector<uint8_t> own;
};

std::unique_ptr<WindowPainter> WindowPainter::Open(uint32_t window) {
  if (!window) return nullptr;
  // The painter owns the connection from here on, so a failed Prepare closes it too.
  auto painter = std::make_unique<WindowPainter>(ConnectToDisplay(), window);
  if (!painter->Prepare()) return nullptr;
  return painter;
}

WindowPainter::WindowPainter(xcb_connection_t* connection, uint32_t window) : connection(connection), window(window) {}

WindowPainter::~WindowPainter() {
  // Members are destroyed after this body, when the connection has gone, but Pixels still needs it
  // to detach its segment.
  pixels.reset();
  xcb_disconnect(connection);
}

bool WindowPainter::Prepare() {
  if (xcb_connection_has_error(connection)) return false;
  picture = PictureWindow::In(window);
  if (!picture) return false;
  const auto geometry = Own(xcb_get_geometry_reply(connection, xcb_get_geometry(connection, picture->Id()), nullptr));
  if (!geometry || !PictureWindow::IsFit(geometry->depth)) return false;
  depth = geometry->depth;
  context = xcb_generate_id(connection);
  xcb_create_gc(connection, context, picture->Id(), 0, nullptr);
  // A resize is reported for the host's window, while the part that needs drawing again is
  // reported for the picture that covers it.
  const uint32_t resized = XCB_EVENT_MASK_STRUCTURE_NOTIFY, uncovered = XCB_EVENT_MASK_EXPOSURE;
  xcb_change_window_attributes(connection, window, XCB_CW_EVENT_MASK, &resized);
  xcb_change_window_attributes(connection, picture->Id(), XCB_CW_EVENT_MASK, &uncovered);
  return true;
}

const Canvas* WindowPainter::Begin() {
  // Both questions are sent before either answer is awaited, which saves a round trip for each
  // frame.
  const auto askedState = xcb_get_window_attributes(connection, window);
  const auto askedSize = xcb_get_geometry(connection, window);
  const auto state = Own(xcb_get_window_attributes_reply(connection, askedState, nullptr));
  const auto size = Own(xcb_get_geometry_reply(connection, askedSize, nullptr));
  if (!state || !size || state->map_state != XCB_MAP_STATE_VIEWABLE) return nullptr;
  const size_t bytes = Canvas::StrideFor(size->width) * size->height;
  // The memory only grows, so shrinking the window allocates nothing. A window of 100 by 50 has
  // rows of 144 * 4 = 576 bytes and needs 28800.
  if (!pixels || pixels->Bytes() < bytes) pixels = std::make_unique<Pixels>(connection, bytes);
  canvas = {pixels->Data(), size->width, size->height};
  return &canvas;
}

void WindowPainter::Put() {
  // The picture takes the canvas's size, even if the host's window has changed since Begin. It is
  // mapped before the pixels go out, because an unmapped window doesn't keep what is drawn in it.
  const uint32_t size[] = {canvas.width, canvas.height};
  xcb_configure_window(connection, picture->Id(), XCB_CONFIG_WINDOW_WIDTH | XCB_CONFIG_WINDOW_HEIGHT, size);
  xcb_map_window(connection, picture->Id());
  if (const uint32_t segment = pixels->Segment())
    xcb_shm_put_image(connection, picture->Id(), context, canvas.Stride() / Canvas::PixelBytes, canvas.height, 0, 0,
                      canvas.width, canvas.height, 0, 0, depth, XCB_IMAGE_FORMAT_Z_PIXMAP, false, segment, 0);
  else
    PutInBands();
  // The next frame may be drawn in the same memory, so the server must have finished reading this
  // one.
  WaitForServer(connection);
}

// A request has a largest size. The padding after each row goes along and falls outside the window.
void WindowPainter::PutInBands() {
  // The server gives its limit in units of 4 bytes. With 65535 units and a width of 1920, a row
  // has 7808 bytes and 33 rows fit, so 1080 rows take 32 full bands and one of 24.
  constexpr size_t UnitBytes = 4, HeadBytes = 64;
  const size_t stride = canvas.Stride(), largest = xcb_get_maximum_request_length(connection) * UnitBytes;
  // Past this check at least one row fits. With 0 rows the loop would not advance.
  if (largest < HeadBytes + stride) return;
  const uint32_t rows = uint32_t((largest - HeadBytes) / stride);
  for (uint32_t y = 0; y < canvas.height; y += rows) {
    const uint32_t band = std::min(rows, canvas.height - y);
    xcb_put_image(connection, XCB_IMAGE_FORMAT_Z_PIXMAP, picture->Id(), context, stride / Canvas::PixelBytes, band, 0,
                  y, 0, depth, band * stride, canvas.At(0, y));
  }
}

bool WindowPainter::TakeLostFrame() {
  constexpr uint8_t KindBits = 0x7F;
  bool isLost = false;
  // The whole queue is emptied without waiting, so many events together count as one lost frame.
  // Errors of unchecked requests arrive here as well and are dropped.
  while (const auto event = Own(xcb_poll_for_event(connection))) {
    // The top bit only tells that another client has sent the event.
    const uint8_t kind = event->response_type & KindBits;
    isLost = isLost || kind == XCB_EXPOSE || kind == XCB_CONFIGURE_NOTIFY;
  }
  return isLost;
}

} // namespace orva::platform
