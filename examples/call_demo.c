/* A WebRTC room with a member that sends live video to whoever calls it: call_demo <address of call.html> [seconds]
 * With seconds, or without a terminal, a second member makes that call, and the demo ends by itself. */
#include "live_scene.h"

#include <poll.h>
#include <unistd.h>

/* The main thread opens a room, joins it as the host, and feeds the scene to the host's sender one
   frame at a time until an end condition holds. A Member is handed as the user pointer to its own
   callbacks, which print and count, and the loop reads those counts to decide when a timed run may
   end. The guest calls host.id, so the host has to be logged in, with its sender started, before
   the guest joins. Teardown goes the other way: guest, sender, host, room. */
enum { SERVER = 0, FIRST_PORT = 8088, PORTS = 100, LOGIN_MILLISECONDS = 30000, LONGEST_SET_UP = 30 * FRAME_RATE };

/* The callbacks keep a pointer to this struct, so it must outlive the chatter and the receiver.
   Both members live in main, which calls Leave before it returns. */
struct Member {
  const char* name;
  uint32_t clientNumber;
  void *chatter, *receiver;
  int32_t id;
  atomic_uint frames, texts;
};

static void* OpenRoom(uint32_t* port) {
  void* room = NULL;
  uint32_t status = ORVA_STATUS_END;
  /* ORVA_STATUS_END moves on to the next port, from 8088 up to 8187. Any other status ends the
     search, and Check then tells success from failure. If all 100 ports give ORVA_STATUS_END, that
     status is what fails. */
  for (*port = FIRST_PORT; *port < FIRST_PORT + PORTS; ++*port)
    if ((status = ORVA_CREATE_WEBRTC_CHATROOM(*port, &room, ORVA_WEBRTC_NO_MEMBER_LIMIT)) != ORVA_STATUS_END) break;
  Check(status, "Opening the room");
  return room;
}

static void OnConnected(void* chatter, int32_t peer, uint32_t status, void* user) {
  const struct Member* self = user;
  printf("\r%s %s with member %d\n", self->name, status ? "could not get a call" : "is in a call", peer);
  /* Both members register this callback, so each greets the other. The host's greeting is what
     raises the guest's count of texts, which a timed run waits for. */
  if (status == ORVA_STATUS_SUCCESS) ORVA_SEND_WEBRTC_DATA(chatter, "Hello! You should see a ball and hear it bounce.");
}

static void OnDisconnected(void* chatter, int32_t peer, void* user) {
  (void)chatter;
  printf("\r%s's call with member %d has ended\n", ((struct Member*)user)->name, peer);
}

static void OnText(void* chatter, int32_t peer, const char* text, uint32_t length, void* user) {
  (void)chatter, (void)length;
  struct Member* self = user;
  printf("\r%s reads from member %d: ", self->name, peer);
  /* The cast keeps UTF-8 intact: where char is signed, a byte such as 0xC3 would be negative and
     turn into a space. */
  for (; *text; ++text) putchar((unsigned char)*text < ' ' ? ' ' : *text); /* a peer does not steer the terminal */
  putchar('\n');
  ++self->texts;
}

static void OnFile(void* chatter, int32_t peer, const char* path, void* user) {
  (void)chatter, (void)user;
  printf("\rMember %d has sent %s\n", peer, path);
}

static void Join(struct Member* self, uint32_t port) {
  Check(ORVA_CREATE_WEBRTC_CHATTER("127.0.0.1", port, self->name, &self->chatter, &self->id, LOGIN_MILLISECONDS, NULL,
                                   NULL, NULL, NULL),
        "Logging in");
  Check(ORVA_REGISTER_WEBRTC_PEER_CONNECTED_CALLBACK(self->chatter, OnConnected, self), "Registering a callback");
  Check(ORVA_REGISTER_WEBRTC_PEER_DISCONNECTED_CALLBACK(self->chatter, OnDisconnected, self), "Registering a callback");
  Check(ORVA_REGISTER_WEBRTC_RECEIVED_DATA_DONE_CALLBACK(self->chatter, OnText, self), "Registering a callback");
  Check(ORVA_REGISTER_WEBRTC_RECEIVED_FILE_DONE_CALLBACK(self->chatter, OnFile, self), "Registering a callback");
  Check(ORVA_CREATE_WEBRTC_RECEIVER(self->chatter, self->clientNumber, &self->receiver, ORVA_ENCODER_SOFTWARE,
                                    NO_WINDOW, NO_STRETCH, ORVA_ASPECT_DEFAULT),
        "Creating the receiver");
  StartCountingFrames(self->receiver, &self->frames);
}

/* The receiver was created on the chatter, so it goes first. */
static void Leave(struct Member* self) {
  Check(ORVA_DESTROY_BROADCAST_CLIENT(self->receiver), "Destroying the receiver");
  Check(ORVA_DESTROY_WEBRTC_CHATTER(self->chatter), "Destroying the chatter");
}

static void* StartSender(void* chatter) {
  const uint32_t sessions = 1;
  void* sender = NULL;
  Check(ORVA_CREATE_WEBRTC_SENDER(chatter, SERVER, sessions, &sender), "Creating the sender");
  /* Key frames may be rare: the peer asks for one when it needs it. */
  SetFormats(sender,
             (Formats){ORVA_VIDEO_H264, ORVA_COLOR_YV12, .bitRate = 1500000, .gop = 8 * FRAME_RATE, ORVA_AUDIO_OPUS});
  Check(ORVA_START_BROADCAST_SERVER(sender, NULL), "Starting the sender");
  return sender;
}

/* A timeout of 0 makes poll return at once, so the frames keep their pace. Input that has ended
   also counts as pressed. */
static int IsEnterPressed(void) { return poll(&(struct pollfd){STDIN_FILENO, POLLIN, 0}, 1, 0) > 0; }
static int HasSeenAndRead(struct Member* member) { return member->frames && member->texts; }

int main(int count, char** arguments) {
  /* An argument that atoi reads as 0 also means "until Enter", even without a terminal. */
  const int frames = (count > 2 ? atoi(arguments[2]) : isatty(STDIN_FILENO) ? 0 : 5) * FRAME_RATE; /* 0: until Enter */
  struct Member host = {.name = "Orva", .clientNumber = 0}, guest = {.name = "Guest", .clientNumber = 1};
  uint32_t port = 0;
  void* const room = OpenRoom(&port);
  Join(&host, port);
  void* const sender = StartSender(host.chatter);
  printf(
      "The room is open. To call Orva, open this address in a browser:\n\n  "
      "%s?room=ws://127.0.0.1:%u/&call=1\n\n",
      count > 1 ? arguments[1] : "http://127.0.0.1/call.html", port);
  if (frames) {
    Join(&guest, port);
    Check(ORVA_START_WEBRTC_CHAT(guest.chatter, host.id), "Calling");
  } else {
    printf("Enter ends the demo.\n");
  }

  struct timespec due = {0};
  for (int number = 1;; ++number, WaitForNextFrame(&due)) {
    FeedScene(sender, number);
    if (number % FRAME_RATE == 0) printf("\r%d frames fed, %u decoded", number, host.frames + guest.frames);
    fflush(stdout);
    /* A run of 5 seconds ends after 5 * FRAME_RATE frames if the guest has both a decoded frame
       and a text by then. Otherwise it goes on until it has, for at most 30 seconds more, since
       setting up the call takes time. */
    if (frames ? number >= frames + (HasSeenAndRead(&guest) ? 0 : LONGEST_SET_UP) : IsEnterPressed()) break;
  }

  putchar('\n');
  if (frames) {
    Check(HasSeenAndRead(&guest) ? ORVA_STATUS_SUCCESS : ORVA_STATUS_TIMED_OUT, "The call");
    Leave(&guest);
  }
  /* The sender was created on the host's chatter, so it must go before Leave destroys that. */
  Check(ORVA_DESTROY_BROADCAST_SERVER(sender), "Destroying the sender");
  Leave(&host);
  Check(ORVA_DESTROY_WEBRTC_CHATROOM(room), "Destroying the room");
  return EXIT_SUCCESS;
}
