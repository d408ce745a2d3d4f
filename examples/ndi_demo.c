/* Raw video between two programs with Orva in a local network. Run it on two machines, or twice on one:
 *   ndi_demo send NAME [seconds]        offers moving frames with audio
 *   ndi_demo receive [image.jpg]        lists the senders, watches the first for three seconds, and takes a snapshot
 */
#include "live_scene.h"

enum { SERVER = 0, CLIENT = 0, WATCHED_SECONDS = 3 };

static void Send(const char* name, int seconds) {
  const uint32_t hasPtz = 0;
  void* server = NULL;
  Check(ORVA_CREATE_BROADCAST_NDI_SERVER(SERVER, name, "demo", &server, RESERVED, hasPtz, NULL), "Creating the server");
  SetFormats(server, (Formats){ORVA_VIDEO_RAW, ORVA_COLOR_RGB24, .audio = ORVA_AUDIO_PCM});
  Check(ORVA_START_BROADCAST_SERVER(server, NULL), "Starting the server");
  printf("Sending as \"%s\" for %d seconds\n", name, seconds);
  FeedSceneFor(server, seconds);
  Check(ORVA_DESTROY_BROADCAST_SERVER(server), "Destroying the server");
}

/* Returns null when there is no sender. */
static void* CreateClientOfFirstSender(void) {
  const char *name = NULL, *group = NULL;
  void* client = NULL;
  for (uint32_t index = 0; ORVA_BROADCAST_NDI_CLIENT_ENUMERATION(&name, &group, index) == ORVA_STATUS_SUCCESS;
       ++index) {
    printf("Found \"%s\" in the group \"%s\"\n", name, group);
    if (client) continue;
    Check(ORVA_CREATE_BROADCAST_NDI_CLIENT(CLIENT, name, group, &client, RESERVED, ORVA_ENCODER_SOFTWARE, NO_WINDOW,
                                           NO_STRETCH, ORVA_ASPECT_DEFAULT),
          "Creating the client");
  }
  return client;
}

/* Returns the number of frames. */
static unsigned Receive(const char* image) {
  const uint32_t jpegQuality = 90;
  void* const client = CreateClientOfFirstSender();
  if (!client) {
    puts("Nobody is sending");
    return 0;
  }

  atomic_uint frames = 0;
  StartCountingFrames(client, &frames);
  nanosleep(&(struct timespec){.tv_sec = WATCHED_SECONDS}, NULL);
  Check(ORVA_SNAPSHOT_BROADCAST_CLIENT_JPG(client, STREAM, image, jpegQuality, WAIT, LONGEST_WAIT),
        "Taking a snapshot");
  Check(ORVA_DESTROY_BROADCAST_CLIENT(client), "Destroying the client");
  if (frames) printf("%u frames arrived; one is in %s\n", (unsigned)frames, image);
  return frames;
}

int main(int count, char** arguments) {
  if (count > 1 && strcmp(arguments[1], "receive") == 0)
    return Receive(count > 2 ? arguments[2] : "orva-ndi.jpg") ? EXIT_SUCCESS : EXIT_FAILURE;
  if (count < 3 || strcmp(arguments[1], "send") != 0) {
    fputs("usage: ndi_demo send NAME [seconds] | receive [image.jpg]\n", stderr);
    return EXIT_FAILURE;
  }
  Send(arguments[2], count > 3 ? atoi(arguments[3]) : 60);
  return EXIT_SUCCESS;
}
