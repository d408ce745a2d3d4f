/* Feeds the scene in real time to a broadcast server: servers, publishers and the senders of calls are alike. */
#pragma once

#include "check.h"
#include "scene.h"

#include <stdatomic.h>
#include <time.h>

enum { SESSION = 0, STREAM = 0, NEVER_RECONNECT = 0, NO_DELAY = 0 };

typedef struct {
  uint32_t video, colorSpace, bitRate, gop, audio;
} Formats;

static inline void SetFormats(void* server, Formats formats) {
  Check(ORVA_SET_VIDEO_BROADCAST_SERVER_PROPERTY(
            server, SESSION, ORVA_ENCODER_SOFTWARE, formats.video, formats.colorSpace, WIDTH, HEIGHT, FRAME_RATE,
            ORVA_RATE_CONSTANT, QUALITY, formats.bitRate, formats.gop, SQUARE_PIXELS, SQUARE_PIXELS, NO_WINDOW,
            NO_STRETCH, ORVA_ASPECT_DEFAULT, ORVA_BROADCAST_FLAG_NETWORK | ORVA_BROADCAST_FLAG_ENCODE),
        "Setting the video format");
  Check(ORVA_SET_AUDIO_BROADCAST_SERVER_PROPERTY(server, SESSION, ORVA_ENCODER_SOFTWARE, formats.audio, CHANNELS,
                                                 SAMPLE_BITS, SAMPLE_RATE),
        "Setting the audio format");
}

/* A refusal only means that the network didn't take the last packet, as while a publisher reconnects. */
static inline void CheckFed(uint32_t status, const char* step) {
  if (status != ORVA_STATUS_REFUSED) Check(status, step);
}

/* Feeds the frame of that number and its audio. */
static inline void FeedScene(void* server, int number) {
  const double stamp = 1 + (double)number / FRAME_RATE; /* any origin will do, but a stamp of 0 means "now" */
  const double timeInScene = (double)(number % FRAMES) / FRAME_RATE;
  PaintFrame(timeInScene);
  CheckFed(ORVA_SET_VIDEO_BROADCAST_SERVER_UNCOMPRESSION_BUFFER(server, SESSION, ORVA_COLOR_RGB24, WIDTH, HEIGHT,
                                                                (const uint8_t*)frame, sizeof frame, stamp),
           "Feeding a frame");
  MakeAudio(timeInScene);
  CheckFed(
      ORVA_SET_AUDIO_BROADCAST_SERVER_UNCOMPRESSION_BUFFER(server, SESSION, (const uint8_t*)audio, sizeof audio, stamp),
      "Feeding audio");
}

/* `due` begins as all zeros. */
static inline void WaitForNextFrame(struct timespec* due) {
  const long second = 1000000000;
  if (!due->tv_sec) clock_gettime(CLOCK_MONOTONIC, due);
  due->tv_nsec += second / FRAME_RATE;
  due->tv_sec += due->tv_nsec / second;
  due->tv_nsec %= second;
  clock_nanosleep(CLOCK_MONOTONIC, TIMER_ABSTIME, due, NULL);
}

static inline void FeedSceneFor(void* server, int seconds) {
  struct timespec due = {0};
  for (int number = 0; number < seconds * FRAME_RATE; ++number, WaitForNextFrame(&due)) FeedScene(server, number);
}

/* This is the decoder callback of a client. It comes on a thread of the library, so `frames` is an atomic_uint. */
static inline uint32_t CountFrame(void* client, uint32_t stream, double time, uint8_t* pixels, uint32_t length,
                                  void* frames) {
  (void)client, (void)time, (void)pixels, (void)length;
  if (stream != ORVA_CLIENT_END_OF_STREAM) ++*(atomic_uint*)frames;
  return 0;
}

/* The transport matters only to RTSP. */
static inline void StartCountingFrames(void* client, atomic_uint* frames) {
  Check(ORVA_REGISTER_VIDEO_DECODER_BROADCAST_CLIENT_CALLBACK(client, CountFrame, frames), "Registering a callback");
  Check(ORVA_START_BROADCAST_CLIENT(client, ORVA_RTSP_TCP, NEVER_RECONNECT, NO_DELAY), "Starting the client");
}
