/* Raw video between two Orva hosts of a local network. Run it on two machines, or twice on one:
 *   ndi_demo send NAME [seconds]        offers moving frames with audio
 *   ndi_demo receive [image.jpg]        lists the senders, watches the first for three seconds, and takes a snapshot
 */
#include "check.h"
#include "scene.h"

#include <orva.h>

#include <stdatomic.h>
#include <time.h>
#include <unistd.h>

enum { SESSION = 0, STREAM = 0, WATCHED_SECONDS = 3 };

static void Send(const char* name, int seconds) {
  const uint32_t hasPtz = 0, flags = ORVA_BROADCAST_FLAG_NETWORK | ORVA_BROADCAST_FLAG_ENCODE;
  void* server = NULL;
  Check(ORVA_CREATE_BROADCAST_NDI_SERVER(0, name, "demo", &server, 0, hasPtz, NULL), "Creating the server");
  Check(
      ORVA_SET_VIDEO_BROADCAST_SERVER_PROPERTY(server, SESSION, ORVA_ENCODER_SOFTWARE, ORVA_VIDEO_RAW, ORVA_COLOR_RGB24,
                                               WIDTH, HEIGHT, FRAME_RATE, 0, 0, 0, 0, 0, 0, 0, 0, 0, flags),
      "Setting the video format");
  Check(ORVA_SET_AUDIO_BROADCAST_SERVER_PROPERTY(server, SESSION, ORVA_ENCODER_SOFTWARE, ORVA_AUDIO_PCM, CHANNELS, 16,
                                                 SAMPLE_RATE),
        "Setting the audio format");
  Check(ORVA_START_BROADCAST_SERVER(server, NULL), "Starting the server");
  printf("Sending as \"%s\" for %d seconds\n", name, seconds);

  const long second = 1000000000;
  const double now = 0;
  struct timespec due;
  clock_gettime(CLOCK_MONOTONIC, &due);
  for (int number = 0; number < seconds * FRAME_RATE; ++number) {
    const double timeInScene = (double)(number % FRAMES) / FRAME_RATE;
    PaintFrame(timeInScene);
    MakeAudio(timeInScene);
    /* ORVA_STATUS_REFUSED would only mean that a frame was dropped. */
    ORVA_SET_VIDEO_BROADCAST_SERVER_UNCOMPRESSION_BUFFER(server, SESSION, ORVA_COLOR_RGB24, WIDTH, HEIGHT,
                                                         (const uint8_t*)frame, sizeof frame, now);
    ORVA_SET_AUDIO_BROADCAST_SERVER_UNCOMPRESSION_BUFFER(server, SESSION, (const uint8_t*)audio, sizeof audio, now);
    due.tv_nsec += second / FRAME_RATE;
    due.tv_sec += due.tv_nsec / second;
    due.tv_nsec %= second;
    clock_nanosleep(CLOCK_MONOTONIC, TIMER_ABSTIME, &due, NULL);
  }
  Check(ORVA_DESTROY_BROADCAST_SERVER(server), "Destroying the server");
}

static uint32_t OnFrame(void* client, uint32_t stream, double time, uint8_t* pixels, uint32_t length, void* frames) {
  (void)client, (void)time, (void)pixels, (void)length;
  if (stream != ORVA_CLIENT_END_OF_STREAM) ++*(atomic_uint*)frames;
  return 0;
}

/* Returns the number of frames. */
static unsigned Receive(const char* image) {
  const uint32_t neverReconnect = 0, noDelay = 0, quality = 90, longestWait = 5000;
  const char *name = NULL, *group = NULL;
  void* client = NULL;
  for (uint32_t index = 0; ORVA_BROADCAST_NDI_CLIENT_ENUMERATION(&name, &group, index) == ORVA_STATUS_SUCCESS;
       ++index) {
    printf("Found \"%s\" in the group \"%s\"\n", name, group);
    if (!client) Check(ORVA_CREATE_BROADCAST_NDI_CLIENT(0, name, group, &client, 0, 0, 0, 0, 0), "Creating the client");
  }
  if (!client) return puts("Nobody is sending"), 0;

  atomic_uint frames = 0;
  Check(ORVA_REGISTER_VIDEO_DECODER_BROADCAST_CLIENT_CALLBACK(client, OnFrame, &frames), "Registering a callback");
  Check(ORVA_START_BROADCAST_CLIENT(client, 0, neverReconnect, noDelay), "Starting the client");
  sleep(WATCHED_SECONDS);
  Check(ORVA_SNAPSHOT_BROADCAST_CLIENT_JPG(client, STREAM, image, quality, 0, longestWait), "Taking a snapshot");
  Check(ORVA_DESTROY_BROADCAST_CLIENT(client), "Destroying the client");
  if (frames) printf("%u frames arrived; one is in %s\n", (unsigned)frames, image);
  return frames;
}

int main(int count, char** arguments) {
  if (count > 1 && strcmp(arguments[1], "receive") == 0)
    return Receive(count > 2 ? arguments[2] : "orva-ndi.jpg") ? EXIT_SUCCESS : EXIT_FAILURE;
  if (count < 3 || strcmp(arguments[1], "send") != 0)
    return fputs("usage: ndi_demo send NAME [seconds] | receive [image.jpg]\n", stderr), EXIT_FAILURE;
  Send(arguments[2], count > 3 ? atoi(arguments[3]) : 60);
  return EXIT_SUCCESS;
}
