/* Gives a virtual desktop something to show: colored windows that glide over it until the display goes away. */
#include <math.h>
#include <stdlib.h>
#include <threads.h>
#include <xcb/xcb.h>

/* Covers the screen with one background window and moves five small ones over it along sine paths,
   each with a title bar. The windows form a tree, so moving a parent takes its title along. The
   loop has no end of its own: it runs until requests can no longer be sent. */
enum { WINDOWS = 5, WIDTH = 320, HEIGHT = 200, TITLE_HEIGHT = 28, STEPS_A_SECOND = 60 };
enum { BACKGROUND = 0x1E3250, PAPER = 0xF4F4F0, FRAME = 0x101010 };
static const uint32_t titleColors[WINDOWS] = {0xD03030, 0xE8A020, 0x30A050, 0x3070D0, 0x9040B0};

static xcb_window_t ShowWindow(xcb_connection_t* display, xcb_window_t parent, int width, int height, int border,
                               uint32_t color) {
  const xcb_window_t window = xcb_generate_id(display);
  /* XCB reads these values in the order of the mask's bits, so the background color must come
     before the border color. */
  const uint32_t colors[] = {color, FRAME};
  xcb_create_window(display, XCB_COPY_FROM_PARENT, window, parent, 0, 0, width, height, border,
                    XCB_WINDOW_CLASS_INPUT_OUTPUT, XCB_COPY_FROM_PARENT, XCB_CW_BACK_PIXEL | XCB_CW_BORDER_PIXEL,
                    colors);
  xcb_map_window(display, window);
  return window;
}

int main(void) {
  xcb_connection_t* display = xcb_connect(NULL, NULL);
  if (xcb_connection_has_error(display)) return EXIT_FAILURE;
  const xcb_screen_t* screen = xcb_setup_roots_iterator(xcb_get_setup(display)).data;
  const int width = screen->width_in_pixels, height = screen->height_in_pixels;
  const xcb_window_t desk = ShowWindow(display, screen->root, width, height, 0, BACKGROUND);
  xcb_window_t windows[WINDOWS];
  for (int i = 0; i < WINDOWS; ++i) {
    windows[i] = ShowWindow(display, desk, WIDTH, HEIGHT, 2, PAPER);
    ShowWindow(display, windows[i], WIDTH, TITLE_HEIGHT, 0, titleColors[i]);
  }
  /* Flushing sends the requests queued so far, at first those that create the windows. It returns
     0 or less once the connection has failed, which ends the loop. */
  for (double time = 0; xcb_flush(display) > 0; time += 1.0 / STEPS_A_SECOND) {
    for (int i = 0; i < WINDOWS; ++i) {
      /* The sine is scaled from -1..1 to 0..1, so a window stays on the screen apart from its
         border. On a screen of 1920 x 1080, window 0 starts at x = 1600 * 1 / 2 = 800 and y = 880
         * 2 / 2 = 880. */
      const uint32_t place[] = {(uint32_t)((width - WIDTH) * (1 + sin(time * 0.9 + i * 1.3)) / 2),
                                (uint32_t)((height - HEIGHT) * (1 + cos(time * 1.2 + i * 2.1)) / 2)};
      xcb_configure_window(display, windows[i], XCB_CONFIG_WINDOW_X | XCB_CONFIG_WINDOW_Y, place);
    }
    thrd_sleep(&(struct timespec){.tv_nsec = 1000000000 / STEPS_A_SECOND}, NULL);
  }
  xcb_disconnect(display);
  return EXIT_SUCCESS;
}
