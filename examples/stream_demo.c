/* Serves live video over RTSP on loopback, and receives and records it with a client: stream_demo <file.mp4> [seconds]
 */
#include "live_scene.h"

/* Serve tries the ports 8554 to 8654, the last one included. */
enum { SERVER = 0, CLIENT = 0, FIRST_PORT = 8554, PORTS = 100 };

/* OnConnected and the frame counting write here while main reads, hence the atomic members. It
   lies on main's stack and has to outlive the client. */
struct Reception {
  const char* fileName;
  atomic_uint recordStatus, frames;
};

/* Only the status of the start is returned, so that Serve can move on from a refused port; a
   failed creation goes to Check at once. The handle is set even when the start is refused, and is
   then the caller's to destroy. */
static uint32_t StartServer(uint32_t port, void** server) {
  const uint32_t sessions = 1, noHttpPort = 0, lowLatency = 0;
  Check(ORVA_CREATE_BROADCAST_RTSP_SERVER(SERVER, sessions, server, NULL, NULL, port, noHttpPort, lowLatency, NULL,
                                          "127.0.0.1"),
        "Creating the server");
  SetFormats(*server,
             (Formats){ORVA_VIDEO_H264, ORVA_COLOR_YV12, .bitRate = 4000000, .gop = FRAME_RATE, ORVA_AUDIO_AAC});
  return ORVA_START_BROADCAST_SERVER(*server, NULL);
}

/* The server takes the first port that is free. */
static void* Serve(char* url, size_t capacity) {
  /* The loop has no condition, because it is left by the return inside. */
  for (uint32_t port = FIRST_PORT;; ++port) {
    void* server = NULL;
    const uint32_t status = StartServer(port, &server);
    /* Only a refusal leads to the next port, and not even that on the last one. If 8554 is refused
       and 8555 starts, the URL names 8555; any other failure ends in Check. */
    if (status != ORVA_STATUS_REFUSED || port == FIRST_PORT + PORTS) {
      Check(status, "Starting the server");
      snprintf(url, capacity, "rtsp://127.0.0.1:%u/%d", port, SESSION);
      return server;
    }
    /* Each round creates a new server, so the refused one is given up first. */
    ORVA_DESTROY_BROADCAST_SERVER(server);
  }
}

/* A recording that is started here has the stream from its first frame. */
static void OnConnected(void* client, uint32_t stream, uint32_t videoFormat, uint32_t width, uint32_t height,
                        uint32_t reserved, double frameRate, uint32_t audioFormat, uint32_t channels, uint32_t bits,
                        uint32_t sampleRate, void* user) {
  (void)videoFormat, (void)reserved, (void)audioFormat, (void)bits;
  struct Reception* reception = user;
  /* Without a width there is no video to record yet. Once a recording runs, further calls change
     nothing, but after a failed start the next call tries again. */
  if (!width || reception->recordStatus == ORVA_STATUS_SUCCESS) return;
  printf("\rThe client receives %u x %u at %.0f frames a second, and %u channels at %u Hz\n", width, height, frameRate,
         channels, sampleRate);
  const uint32_t noSegments = 0, noMetadata = 0;
  const double noOffset = 0;
  /* The status is kept, not checked, as main checks it when the feeding is done. */
  reception->recordStatus = ORVA_START_BROADCAST_CLIENT_RECORD(client, stream, reception->fileName, noOffset, noOffset,
                                                               noSegments, noSegments, noMetadata, noMetadata, NULL);
}

static void* Receive(const char* url, struct Reception* reception) {
  void* client = NULL;
  Check(ORVA_CREATE_BROADCAST_CLIENT(CLIENT, url, &client, ORVA_ENCODER_SOFTWARE, NO_WINDOW, NO_STRETCH,
                                     ORVA_ASPECT_DEFAULT),
        "Creating the client");
  Check(ORVA_REGISTER_BROADCAST_CLIENT_CONNECTED_CALLBACK(client, OnConnected, reception), "Registering a callback");
  StartCountingFrames(client, &reception->frames);
  return client;
}

int main(int count, char** arguments) {
  /* The wrong state stands until OnConnected starts a recording, so a client that never connects
     shows up as a failure at the end. */
  struct Reception reception = {count > 1 ? arguments[1] : "orva-stream.mp4", ORVA_STATUS_WRONG_STATE, 0};
  /* Ten seconds unless a number is given. Text that atoi reads as 0 feeds no frames. */
  const int frames = (count > 2 ? atoi(arguments[2]) : 10) * FRAME_RATE;
  char url[64];
  /* Serve comes first, because it writes the URL that the client needs. */
  void* const server = Serve(url, sizeof url);
  printf("Serving %s; any player can join, such as: ffplay %s\n", url, url);
  void* const client = Receive(url, &reception);

  struct timespec due = {0};
  for (int number = 1; number <= frames; ++number, WaitForNextFrame(&due)) {
    FeedScene(server, number);
    if (number % FRAME_RATE == 0) printf("\r%d frames fed, %u decoded", number, (unsigned)reception.frames);
    fflush(stdout);
  }

  /* Checked before the stop, for there is nothing to finish if no recording ever began. */
  Check(reception.recordStatus, "Receiving and recording");
  Check(ORVA_STOP_BROADCAST_CLIENT_RECORD(client, STREAM, WAIT, LONGEST_WAIT), "Finishing the file");
  /* The client goes before the server that it receives from. */
  Check(ORVA_DESTROY_BROADCAST_CLIENT(client), "Destroying the client");
  Check(ORVA_DESTROY_BROADCAST_SERVER(server), "Destroying the server");
  printf("\nThe client's recording is in %s\n", reception.fileName);
  return EXIT_SUCCESS;
}
