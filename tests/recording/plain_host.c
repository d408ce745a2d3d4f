/* This host in plain C knows nothing of the library but orva.h. It records 1920x1080 frames in one color space: */
#include "orva.h"

#include <stdlib.h>
#include <string.h>

/* Feeds painted frames and silence to the library and returns the combined status as its exit
   code. main finds the layout by the first argument, fills a buffer for it and hands that to
   RecordFrames, which repaints it for each frame. The frame number is painted as bars, so a reader
   of the file can tell the frames apart. */
enum { Record = 63, Width = 1920, Height = 1080, Rate = 60, SampleRate = 48000, Black = 16, White = 235, Gray = 128 };

struct Layout {
  const char* name;
  /* pixelBytes is the step from pixel to pixel in the first plane, length the size of the whole
     frame: 1920 * 1080 * 3 / 2 = 3,110,400 bytes for YV12. */
  uint32_t colorSpace, pixelBytes, length;
  uint8_t black[3], white[3]; /* a pixel of the first plane */
  uint8_t chroma[2];          /* fills the rest of the frame */
};

static const struct Layout layouts[] = {
    {"YUY2", ORVA_COLOR_YUY2, 2, Width* Height * 2, {Black, Gray}, {White, Gray}, {0}},
    {"YV12", ORVA_COLOR_YV12, 1, Width* Height * 3 / 2, {Black}, {White}, {Gray, Gray}},
    {"NV12", ORVA_COLOR_NV12, 1, Width* Height * 3 / 2, {Black}, {White}, {Gray, Gray}},
    {"RGB24", ORVA_COLOR_RGB24, 3, Width* Height * 3, {0, 0, 0}, {255, 255, 255}, {0}},
    {"P010", ORVA_COLOR_P010, 2, Width* Height * 3, {0, Black}, {0, White}, {0, Gray}},
};

/* Bar n of 16, each 120 pixels wide, is white where bit n of the number is set: 5 makes the bars 0
   and 2 white, counted from the left. The other rows are copies of the first. */
static void Paint(const struct Layout* layout, uint8_t* frame, int rows, int number) {
  const size_t rowBytes = (size_t)Width * layout->pixelBytes;
  for (int x = 0; x < Width; ++x)
    memcpy(frame + x * layout->pixelBytes, number >> (x * 16 / Width) & 1 ? layout->white : layout->black,
           layout->pixelBytes);
  for (int y = 1; y < rows; ++y) memcpy(frame + y * rowBytes, frame, rowBytes);
}

static uint32_t RecordFrames(const struct Layout* layout, uint8_t* frame, const char* file, int frames) {
  /* 800 samples for each of two channels, which is the 1/60 s that a frame lasts. */
  static const int16_t silence[SampleRate / Rate * 2];
  const uint32_t flags = ORVA_RECORD_FILE | ORVA_RECORD_ENCODE | ORVA_RECORD_DISPLAY | ORVA_RECORD_ON_FEEDING_THREAD;
  /* The results are joined by OR, so a single failure is enough to make the returned status
     non-zero. */
  uint32_t status =
      ORVA_SET_VIDEO_SHARE_RECORD_PROPERTY(Record, ORVA_ENCODER_SOFTWARE, ORVA_VIDEO_H264, layout->colorSpace, Width,
                                           Height, Rate, ORVA_KEEP, ORVA_KEEP, ORVA_KEEP, ORVA_KEEP, 0, 0, 0, 0, 0);
  status |= ORVA_SET_AUDIO_SHARE_RECORD_PROPERTY(Record, ORVA_ENCODER_SOFTWARE, ORVA_AUDIO_AAC, 2, 16, SampleRate);
  status |= ORVA_START_SHARE_RECORD(Record, file, flags, 0, 0, 0, 0, NULL);
  for (int i = 0; i < frames; ++i) {
    const double time = (double)i / Rate;
    /* Only the upper quarter changes; the rest keeps the black that main has painted for number 0. */
    Paint(layout, frame, Height / 4, i);
    status |= ORVA_SET_VIDEO_SHARE_RECORD_UNCOMPRESSION_BUFFER(Record, layout->colorSpace, Width, Height, frame,
                                                               layout->length, time);
    status |= ORVA_SET_AUDIO_SHARE_RECORD_UNCOMPRESSION_BUFFER(Record, (const uint8_t*)silence, sizeof silence, time);
  }
  return status; /* there is no stop: the library finishes the file when it is unloaded */
}

int main(int count, char** arguments) {
  for (size_t i = 0; count == 4 && i < sizeof layouts / sizeof *layouts; ++i) {
    const struct Layout* layout = &layouts[i];
    if (strcmp(layout->name, arguments[1])) continue;
    uint8_t* frame = malloc(layout->length);
    /* This fills the whole buffer and Paint then covers the first plane, so the order matters. */
    for (uint32_t at = 0; at < layout->length; ++at) frame[at] = layout->chroma[at % 2];
    Paint(layout, frame, Height, 0);
    const uint32_t status = RecordFrames(layout, frame, arguments[2], atoi(arguments[3]));
    free(frame);
    return (int)status;
  }
  return EXIT_FAILURE;
}
