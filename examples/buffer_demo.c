/* Converts, shrinks and turns a frame and saves it, and measures audio: buffer_demo <image.jpg>
 * These functions need no object, and work on the caller's thread. */
#include "check.h"
#include "scene.h"

enum { SMALL_WIDTH = WIDTH / 2, SMALL_HEIGHT = HEIGHT / 2, NO_MIRROR = 0, NO_FLIP = 0, NO_CROP = 0, OWN_SIZE = 0 };

/* YV12 has a byte of luma for each pixel and half as much chroma. Its pitch is that of the luma. */
static uint8_t large[WIDTH * HEIGHT * 3 / 2], small[sizeof large / 4], upright[sizeof small];

static void SaveUpright(const char* fileName) {
  const uint32_t rgbPitch = sizeof frame[0], jpegQuality = 90;
  const double degrees = 90;
  uint8_t* const rgb = (uint8_t*)frame;
  Check(ORVA_COLORSPACE_RGB24_TO_BGR24(rgb, WIDTH, HEIGHT, rgbPitch, rgb, WIDTH, HEIGHT, rgbPitch, NO_MIRROR, NO_FLIP),
        "Swapping red and blue");
  Check(ORVA_COLORSPACE_BGR24_TO_YV12(rgb, WIDTH, HEIGHT, rgbPitch, large, WIDTH, HEIGHT, WIDTH, NO_MIRROR, NO_FLIP),
        "Converting");
  Check(ORVA_RESIZE_VIDEO_BUFFER(ORVA_COLOR_YV12, large, WIDTH, HEIGHT, WIDTH, small, SMALL_WIDTH, SMALL_HEIGHT,
                                 SMALL_WIDTH),
        "Resizing");
  const uint32_t width = SMALL_HEIGHT, height = SMALL_WIDTH;
  Check(ORVA_ROTATE_VIDEO_BUFFER(ORVA_COLOR_YV12, small, SMALL_WIDTH, SMALL_HEIGHT, SMALL_WIDTH, upright, width, height,
                                 width, degrees, RESERVED, RESERVED, RESERVED),
        "Turning");
  Check(ORVA_SNAPSHOT_BUFFER_TO_JPG_EX(fileName, ORVA_COLOR_YV12, upright, width, height, RESERVED, NO_CROP, NO_CROP,
                                       NO_CROP, NO_CROP, OWN_SIZE, OWN_SIZE, jpegQuality, RESERVED, RESERVED, NULL,
                                       NULL, NULL, NULL),
        "Saving");
  printf("An image of %u x %u is in %s\n", width, height, fileName);
}

static void Measure(void) {
  const uint32_t left = 0;
  const uint8_t* const pcm = (const uint8_t*)audio;
  double decibels = 0, hertz = 0, amplitude = 0;
  Check(ORVA_GET_AUDIO_BUFFER_VOLUME_DB(pcm, sizeof audio, CHANNELS, SAMPLE_BITS, SAMPLE_RATE, left, &decibels),
        "Measuring the level");
  Check(ORVA_GET_AUDIO_BUFFER_FAST_FOURIER_TRANSFORM_DATA(pcm, sizeof audio, CHANNELS, SAMPLE_BITS, SAMPLE_RATE, left,
                                                          &hertz, &amplitude),
        "Finding the tone");
  printf("The audio has %.0f dB, mostly at %.0f Hz\n", decibels, hertz);
}

int main(int count, char** arguments) {
  PaintFrame(0);
  MakeAudio(0);
  SaveUpright(count > 1 ? arguments[1] : "orva-buffer.jpg");
  Measure();
  return EXIT_SUCCESS;
}
