/* The examples that feed their own buffers take their video and audio from here. */
#pragma once

#include <math.h>
#include <stdint.h>
#include <string.h>

enum { WIDTH = 1280, HEIGHT = 720, FRAME_RATE = 30, FRAMES = 5 * FRAME_RATE };
enum { CHANNELS = 2, SAMPLE_BITS = 16, SAMPLE_RATE = 48000, SAMPLES_A_FRAME = SAMPLE_RATE / FRAME_RATE };

#define TURN 6.283185307179586

static uint8_t frame[HEIGHT][WIDTH][3];
static int16_t audio[SAMPLES_A_FRAME][CHANNELS];

/* Paints a ball that bounces once a second in front of a sky whose colors drift. */
static inline void PaintFrame(double time) {
  const int radius = 60;
  const int ballX = radius + (int)((WIDTH - 2 * radius) * time * FRAME_RATE / FRAMES);
  const int ballY = HEIGHT - radius - (int)(HEIGHT * 0.55 * fabs(sin(time * TURN / 2)));
  const uint8_t ball[3] = {255, 200, 40};
  const uint8_t blue = (uint8_t)(180 + 60 * sin(time));
  for (int y = 0; y < HEIGHT; ++y) {
    for (int x = 0; x < WIDTH; ++x) {
      const uint8_t sky[3] = {(uint8_t)(120 * x / WIDTH), (uint8_t)(40 + 140 * y / HEIGHT), blue};
      const int isInBall = (x - ballX) * (x - ballX) + (y - ballY) * (y - ballY) < radius * radius;
      memcpy(frame[y][x], isInBall ? ball : sky, sizeof sky);
    }
  }
}

/* Makes a tone that is struck with every bounce and dies away. */
static inline void MakeAudio(double time) {
  for (int i = 0; i < SAMPLES_A_FRAME; ++i) {
    const double now = time + (double)i / SAMPLE_RATE;
    const double loudness = 2000 + 12000 * exp(-4 * fmod(now, 1));
    audio[i][0] = audio[i][1] = (int16_t)(loudness * sin(TURN * 440 * now));
  }
}
