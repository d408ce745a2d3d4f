/* A SIP video phone that shows a bouncing ball: sip_phone <registrar> <account> [peer]
 * It calls the peer, or else answers the first call, and ends with that call. The password is in SIP_PASSWORD. */
#include "live_scene.h"

/* NO_CALL shares a variable with the audio formats, and means that nobody has called yet. */
enum { SERVER = 0, CLIENT = 0, NO_CALL = -1 };

/* The callbacks write these and the main thread reads them, hence the atomic types. As a static,
   isOver starts at 0. */
static atomic_int offeredAudio = NO_CALL, isOver;
static atomic_uint framesSeen;

/* The main thread answers: the callbacks should not hold up the signalling. */
static void OnIncomingCall(void* chatter, uint32_t audioFormat, void* user) {
  (void)chatter, (void)user;
  /* One store does two things: it ends the wait in main, and it tells which audio format the
     sender should use. */
  offeredAudio = (int)audioFormat;
}

static void OnConnected(void* chatter, const char* peer, void* user) {
  (void)chatter, (void)user;
  printf("In a call with %s\n", peer);
}

static void OnDisconnected(void* chatter, const char* peer, void* user) {
  (void)chatter, (void)user;
  /* The line break first leaves the progress line, which main keeps rewriting with a carriage
     return. */
  printf("\nThe call with %s is over\n", peer);
  /* This only ends the feeding loop. The destroying is left to the main thread, outside the
     callback. */
  isOver = 1;
}

/* Called once the audio format is known, since the formats are set before the start. The unnamed
   last value fills whichever member follows gop, so the order of the members in Formats matters
   here. */
static void StartSender(void* sender, uint32_t audioFormat) {
  SetFormats(sender,
             (Formats){ORVA_VIDEO_H264, ORVA_COLOR_YV12, .bitRate = 1000000, .gop = 8 * FRAME_RATE, audioFormat});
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
  /* The callbacks need the chatter, so they come after its creation, but before we call or wait
     for a call. */
  Check(ORVA_REGISTER_SIP_INCOMING_CALL_CALLBACK(chatter, OnIncomingCall, NULL), "Registering a callback");
  Check(ORVA_REGISTER_SIP_PEER_CONNECTED_CALLBACK(chatter, OnConnected, NULL), "Registering a callback");
  Check(ORVA_REGISTER_SIP_PEER_DISCONNECTED_CALLBACK(chatter, OnDisconnected, NULL), "Registering a callback");
  Check(ORVA_CREATE_SIP_SENDER(chatter, SERVER, &sender), "Creating the sender");
  Check(ORVA_CREATE_SIP_RECEIVER(chatter, CLIENT, &receiver, ORVA_ENCODER_SOFTWARE, NO_WINDOW, NO_STRETCH,
                                 ORVA_ASPECT_DEFAULT),
        "Creating the receiver");
  StartCountingFrames(receiver, &framesSeen);

  /* The caller settles the audio format: we name one when we call, and take the offered one when
     we answer. */
  if (count > 3) {
    StartSender(sender, ORVA_AUDIO_G711_ULAW); /* every phone has this codec */
    Check(ORVA_START_SIP_CHAT(chatter, arguments[3]), "Calling");
  } else {
    /* The wait that follows looks every 50 ms whether OnIncomingCall has stored a format. */
    printf("Waiting for a call to sip:%s@%s\n", arguments[2], arguments[1]);
    while (offeredAudio == NO_CALL) nanosleep(&(struct timespec){.tv_nsec = 50000000}, NULL);
    /* As when calling, the sender is started before the call is taken up. */
    StartSender(sender, (uint32_t)offeredAudio);
    Check(ORVA_ACCEPT_SIP_CALL(chatter), "Answering");
  }

  struct timespec due = {0};
  /* The flag is read before each frame, so a call that is already over gets no frames at all. */
  for (int number = 1; !isOver; ++number, WaitForNextFrame(&due)) {
    FeedScene(sender, number);
    if (number % FRAME_RATE == 0) printf("\r%d frames fed, %u decoded", number, (unsigned)framesSeen);
    fflush(stdout);
  }

  /* The sender and the receiver were made from the chatter, so they are destroyed before it. */
  Check(ORVA_DESTROY_BROADCAST_CLIENT(receiver), "Destroying the receiver");
  Check(ORVA_DESTROY_BROADCAST_SERVER(sender), "Destroying the sender");
  Check(ORVA_DESTROY_SIP_CHATTER(chatter), "Destroying the chatter");
  return EXIT_SUCCESS;
}
