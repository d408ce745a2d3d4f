/* The scene as live input of a broadcast server. */
#pragma once

#include "check.h"
#include "scene.h"

#include <time.h>

/* The frame of that number and its audio, to the first session. */
static void FeedScene(void* server, int number) {
  const double stamp = 1 + (double)number / FRAME_RATE; /* any origin will do, but a stamp of 0 means "now" */
  const double timeInScene = (double)(number % FRAMES) / FRAME_RATE;
  PaintFrame(timeInScene);
  Check(ORVA_SET_VIDEO_BROADCAST_SERVER_UNCOMPRESSION_BUFFER(server, 0, ORVA_COLOR_RGB24, WIDTH, HEIGHT,
                                                             (const uint8_t*)frame, sizeof frame, stamp),
        "Feeding a frame");
  MakeAudio(timeInScene);
  Check(ORVA_SET_AUDIO_BROADCAST_SERVER_UNCOMPRESSION_BUFFER(server, 0, (const uint8_t*)audio, sizeof audio, stamp),
        "Feeding audio");
}

static void WaitForNextFrame(struct timespec* due) {
  const long second = 1000000000;
  due->tv_nsec += second / FRAME_RATE;
  due->tv_sec += due->tv_nsec / second;
  due->tv_nsec %= second;
  clock_nanosleep(CLOCK_MONOTONIC, TIMER_ABSTIME, due, NULL);
}
