/* Records five seconds of moving frames, a tone and a line of text: record_demo <file.mp4> */
#include "check.h"
#include "scene.h"

#include <orva.h>

#include <stdio.h>
#include <stdlib.h>

enum { RECORDER = 0 };

static void OnFailure(uint32_t recorder, const char* fileName, uint32_t failure, void* firstFailure) {
  (void)recorder, (void)fileName;
  *(uint32_t*)firstFailure = failure;
}

static void ShowText(int second) {
  const uint32_t white = 0xFFFFFFFF, clear = 0, black = 0xFF000000, outlineWidth = 5, opaque = 255;
  char text[64];
  snprintf(text, sizeof text, "Recorded with Orva  0:%02d", second);
  Check(ORVA_SET_OSD_SHARE_RECORD_TEXT_EX(RECORDER, 0, 40, 30, 0, 0, text, "DejaVu Sans", ORVA_FONT_BOLD, 36, white,
                                          clear, black, outlineWidth, opaque, 0, 0, ORVA_TEXT_ALIGN_LEFT, 0, 0),
        "Setting the text");
}

static void StartRecord(const char* fileName) {
  const uint32_t constantRate = 1, quality = 8000, bitRate = 4000000;
  Check(ORVA_SET_VIDEO_SHARE_RECORD_PROPERTY(RECORDER, ORVA_ENCODER_SOFTWARE, ORVA_VIDEO_H264, ORVA_COLOR_YV12, WIDTH,
                                             HEIGHT, FRAME_RATE, constantRate, quality, bitRate, FRAME_RATE, 0, 0, 0, 0,
                                             0),
        "Setting the video format");
  Check(
      ORVA_SET_AUDIO_SHARE_RECORD_PROPERTY(RECORDER, ORVA_ENCODER_SOFTWARE, ORVA_AUDIO_AAC, CHANNELS, 16, SAMPLE_RATE),
      "Setting the audio format");
  const uint32_t flags = ORVA_RECORD_FILE | ORVA_RECORD_ENCODE | ORVA_RECORD_ON_FEEDING_THREAD;
  Check(ORVA_START_SHARE_RECORD(RECORDER, fileName, flags, 0, 0, 0, 0, NULL), "Starting the recording");
}

static void Feed(int number) {
  const double time = (double)number / FRAME_RATE;
  const double stamp = 1 + time; /* any origin will do, but a stamp of 0 means "now" */
  if (number % FRAME_RATE == 0) ShowText(number / FRAME_RATE);
  PaintFrame(time);
  Check(ORVA_SET_VIDEO_SHARE_RECORD_UNCOMPRESSION_BUFFER(RECORDER, ORVA_COLOR_RGB24, WIDTH, HEIGHT,
                                                         (const uint8_t*)frame, sizeof frame, stamp),
        "Feeding a frame");
  MakeAudio(time);
  Check(ORVA_SET_AUDIO_SHARE_RECORD_UNCOMPRESSION_BUFFER(RECORDER, (const uint8_t*)audio, sizeof audio, stamp),
        "Feeding audio");
}

int main(int count, char** arguments) {
  const char* fileName = count > 1 ? arguments[1] : "orva-demo.mp4";
  uint32_t failure = 0;
  Check(ORVA_REGISTER_SHARE_RECORD_FAIL_CALLBACK(RECORDER, OnFailure, &failure), "Registering a callback");
  StartRecord(fileName);
  for (int number = 0; number < FRAMES; ++number) {
    Feed(number);
    if ((number + 1) % (FRAMES / 10) == 0) printf("\rRecording: %3d %%", (number + 1) * 100 / FRAMES);
    fflush(stdout);
  }
  const uint32_t longestWait = 30000;
  Check(ORVA_STOP_SHARE_RECORD(RECORDER, 0, longestWait), "Finishing the file");
  Check(failure, "Recording");
  printf("\nThe video is in %s\n", fileName);
  return EXIT_SUCCESS;
}
