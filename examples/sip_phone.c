/* A SIP video phone that shows a bouncing ball: sip_phone <registrar> <account> [peer]
 * It calls the peer, or else answers the first call, and ends with that call. The password is in SIP_PASSWORD. */
#include "check.h"
#include "live_scene.h"

#include <orva.h>

#include <stdatomic.h>
#include <time.h>

enum { SESSION = 0, NO_CALL = -1 };

static atomic_int offeredAudio = NO_CALL, isOver, framesSeen;

/* The main thread answers: the callbacks should not hold up the signalling. */
static void OnIncomingCall(void* chatter, uint32_t audioFormat, void* user) {
  (void)chatter, (void)user;
  offeredAudio = (int)audioFormat;
}

static void OnConnected(void* chatter, const char* peer, void* user) {
  (void)chatter, (void)user;
  printf("In a call with %s\n", peer);
}

static void OnDisconnected(void* chatter, const char* peer, void* user) {
  (void)chatter, (void)user;
  printf("The call with %s is over; %d of its frames were decoded\n", peer, (int)framesSeen);
  isOver = 1;
}

static uint32_t OnFrame(void* client, uint32_t stream, double time, uint8_t* yv12, uint32_t length, void* user) {
  (void)client, (void)time, (void)yv12, (void)length, (void)user;
  if (stream != ORVA_CLIENT_END_OF_STREAM) ++framesSeen;
  return 0;
}

static void StartSender(void* sender, uint32_t audioFormat) {
  const uint32_t constantRate = 1, quality = 8000, bitRate = 1000000, gop = 10 * FRAME_RATE;
  Check(
      ORVA_SET_VIDEO_BROADCAST_SERVER_PROPERTY(sender, SESSION, ORVA_ENCODER_SOFTWARE, ORVA_VIDEO_H264, ORVA_COLOR_YV12,
                                               WIDTH, HEIGHT, FRAME_RATE, constantRate, quality, bitRate, gop, 0, 0, 0,
                                               0, 0, ORVA_BROADCAST_FLAG_NETWORK | ORVA_BROADCAST_FLAG_ENCODE),
      "Setting the video format");
  Check(ORVA_SET_AUDIO_BROADCAST_SERVER_PROPERTY(sender, SESSION, ORVA_ENCODER_SOFTWARE, audioFormat, CHANNELS, 16,
                                                 SAMPLE_RATE),
        "Setting the audio format");
  Check(ORVA_START_BROADCAST_SERVER(sender, NULL), "Starting the sender");
}

int main(int count, char** arguments) {
  const char* const password = getenv("SIP_PASSWORD");
  if (count < 3 || !password) {
    fprintf(stderr, "usage: SIP_PASSWORD=... %s <registrar> <account> [peer]\n", arguments[0]);
    return EXIT_FAILURE;
  }
  const uint32_t defaultPort = 0, anyPort = 0, timeout = 10000;
  void *chatter = NULL, *sender = NULL, *receiver = NULL;
  Check(ORVA_CREATE_SIP_CHATTER(arguments[1], NULL, defaultPort, "Orva", arguments[2], password, &chatter, NULL,
                                anyPort, timeout, ORVA_SIP_UDP),
        "Registering");
  Check(ORVA_REGISTER_SIP_INCOMING_CALL_CALLBACK(chatter, OnIncomingCall, NULL), "Registering a callback");
  Check(ORVA_REGISTER_SIP_PEER_CONNECTED_CALLBACK(chatter, OnConnected, NULL), "Registering a callback");
  Check(ORVA_REGISTER_SIP_PEER_DISCONNECTED_CALLBACK(chatter, OnDisconnected, NULL), "Registering a callback");
  Check(ORVA_CREATE_SIP_SENDER(chatter, 0, &sender), "Creating the sender");
  Check(ORVA_CREATE_SIP_RECEIVER(chatter, 0, &receiver, ORVA_ENCODER_SOFTWARE, 0, 0, 0), "Creating the receiver");
  Check(ORVA_REGISTER_VIDEO_DECODER_BROADCAST_CLIENT_CALLBACK(receiver, OnFrame, NULL), "Registering a callback");
  Check(ORVA_START_BROADCAST_CLIENT(receiver, 0, 0, 0), "Starting the receiver");

  if (count > 3) {
    StartSender(sender, ORVA_AUDIO_G711_ULAW); /* which every phone has */
    Check(ORVA_START_SIP_CHAT(chatter, arguments[3]), "Calling");
  } else {
    printf("Waiting for a call to sip:%s@%s\n", arguments[2], arguments[1]);
    while (offeredAudio == NO_CALL) nanosleep(&(struct timespec){.tv_nsec = 50000000}, NULL);
    StartSender(sender, (uint32_t)offeredAudio);
    Check(ORVA_ACCEPT_SIP_CALL(chatter), "Answering");
  }

  struct timespec due;
  clock_gettime(CLOCK_MONOTONIC, &due);
  for (int number = 1; !isOver; ++number, WaitForNextFrame(&due)) FeedScene(sender, number);

  Check(ORVA_DESTROY_BROADCAST_CLIENT(receiver), "Destroying the receiver");
  Check(ORVA_DESTROY_BROADCAST_SERVER(sender), "Destroying the sender");
  Check(ORVA_DESTROY_SIP_CHATTER(chatter), "Destroying the chatter");
  return EXIT_SUCCESS;
}
