/* Serves live video over RTSP on loopback, and receives and records it with a client: stream_demo <file.mp4> [seconds]
 */
#include "check.h"
#include "live_scene.h"

#include <orva.h>

#include <stdatomic.h>
#include <time.h>

enum { SESSION = 0, STREAM = 0, FIRST_PORT = 8554, PORTS = 100 };

struct Reception {
  const char* fileName;
  atomic_uint recordStatus, frames;
};

static uint32_t StartServer(uint32_t port, void** server) {
  const uint32_t sessions = 1, noHttpPort = 0, lowLatency = 0, constantRate = 1, quality = 8000, bitRate = 4000000;
  Check(ORVA_CREATE_BROADCAST_RTSP_SERVER(0, sessions, server, NULL, NULL, port, noHttpPort, lowLatency, NULL,
                                          "127.0.0.1"),
        "Creating the server");
  Check(ORVA_SET_VIDEO_BROADCAST_SERVER_PROPERTY(*server, SESSION, ORVA_ENCODER_SOFTWARE, ORVA_VIDEO_H264,
                                                 ORVA_COLOR_YV12, WIDTH, HEIGHT, FRAME_RATE, constantRate, quality,
                                                 bitRate, FRAME_RATE, 0, 0, 0, 0, 0,
                                                 ORVA_BROADCAST_FLAG_NETWORK | ORVA_BROADCAST_FLAG_ENCODE),
        "Setting the video format");
  Check(ORVA_SET_AUDIO_BROADCAST_SERVER_PROPERTY(*server, SESSION, ORVA_ENCODER_SOFTWARE, ORVA_AUDIO_AAC, CHANNELS, 16,
                                                 SAMPLE_RATE),
        "Setting the audio format");
  return ORVA_START_BROADCAST_SERVER(*server, NULL);
}

/* On the first port that is free. */
static void* Serve(char* url, size_t capacity) {
  for (uint32_t port = FIRST_PORT;; ++port) {
    void* server = NULL;
    const uint32_t status = StartServer(port, &server);
    if (status != ORVA_STATUS_REFUSED || port == FIRST_PORT + PORTS) {
      Check(status, "Starting the server");
      snprintf(url, capacity, "rtsp://127.0.0.1:%u/%d", port, SESSION);
      return server;
    }
    ORVA_DESTROY_BROADCAST_SERVER(server);
  }
}

/* A recording that is started here has the stream from its first frame. */
static void OnConnected(void* client, uint32_t stream, uint32_t videoFormat, uint32_t width, uint32_t height,
                        uint32_t reserved, double frameRate, uint32_t audioFormat, uint32_t channels, uint32_t bits,
                        uint32_t sampleRate, void* user) {
  (void)videoFormat, (void)reserved, (void)audioFormat, (void)bits;
  struct Reception* reception = user;
  if (!width || reception->recordStatus == ORVA_STATUS_SUCCESS) return;
  printf("\rThe client receives %u x %u at %.0f frames a second, and %u channels at %u Hz\n", width, height, frameRate,
         channels, sampleRate);
  reception->recordStatus =
      ORVA_START_BROADCAST_CLIENT_RECORD(client, stream, reception->fileName, 0, 0, 0, 0, 0, 0, NULL);
}

static uint32_t OnFrame(void* client, uint32_t stream, double time, uint8_t* yv12, uint32_t length, void* user) {
  (void)client, (void)time, (void)yv12, (void)length;
  if (stream != ORVA_CLIENT_END_OF_STREAM) ++((struct Reception*)user)->frames;
  return 0;
}

static void* Receive(const char* url, struct Reception* reception) {
  const uint32_t neverReconnect = 0, noDelay = 0;
  void* client = NULL;
  Check(ORVA_CREATE_BROADCAST_CLIENT(0, url, &client, ORVA_ENCODER_SOFTWARE, 0, 0, 0), "Creating the client");
  Check(ORVA_REGISTER_BROADCAST_CLIENT_CONNECTED_CALLBACK(client, OnConnected, reception), "Registering a callback");
  Check(ORVA_REGISTER_VIDEO_DECODER_BROADCAST_CLIENT_CALLBACK(client, OnFrame, reception), "Registering a callback");
  Check(ORVA_START_BROADCAST_CLIENT(client, ORVA_RTSP_TCP, neverReconnect, noDelay), "Starting the client");
  return client;
}

int main(int count, char** arguments) {
  struct Reception reception = {count > 1 ? arguments[1] : "orva-stream.mp4", ORVA_STATUS_WRONG_STATE, 0};
  const int frames = (count > 2 ? atoi(arguments[2]) : 10) * FRAME_RATE;
  char url[64];
  void* const server = Serve(url, sizeof url);
  printf("Serving %s; any player can join, such as: ffplay %s\n", url, url);
  void* const client = Receive(url, &reception);

  struct timespec due;
  clock_gettime(CLOCK_MONOTONIC, &due);
  for (int number = 1; number <= frames; ++number, WaitForNextFrame(&due)) {
    FeedScene(server, number);
    if (number % FRAME_RATE == 0) printf("\r%d frames fed, %u decoded", number, (unsigned)reception.frames);
    fflush(stdout);
  }

  const uint32_t longestWait = 30000;
  Check(reception.recordStatus, "Receiving and recording");
  Check(ORVA_STOP_BROADCAST_CLIENT_RECORD(client, STREAM, 0, longestWait), "Finishing the file");
  Check(ORVA_DESTROY_BROADCAST_CLIENT(client), "Destroying the client");
  Check(ORVA_DESTROY_BROADCAST_SERVER(server), "Destroying the server");
  printf("\nThe client's recording is in %s\n", reception.fileName);
  return EXIT_SUCCESS;
}
