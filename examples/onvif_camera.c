/* Appears as an ONVIF camera with PTZ, and prints what clients ask for, until standard input ends. With the number of a
 * serial port it passes their moves on to the Pelco-D camera there.
 *
 *   ORVA_ONVIF_USER=admin ORVA_ONVIF_PASSWORD=... onvif_camera PORT rtsp://address/of/the/stream [SERIAL_PORT]
 */
#include "check.h"

#include <math.h>

/* FIRST is the index of the camera's one video source, encoder, profile and PTZ head. The size and
   rate only describe the video to clients: no frame is made here, as the profile just carries the
   address of a stream that comes from elsewhere. */
enum { FIRST = 0, WIDTH = 1280, HEIGHT = 720, FRAME_RATE = 30 };
/* Each direction is a bit of its own, so pan, tilt and zoom fit together in one byte. FASTEST
   isn't a direction but the top of the speed scale, 63. */
enum { RIGHT = 0x02, LEFT = 0x04, UP = 0x08, DOWN = 0x10, TELE = 0x20, WIDE = 0x40, FASTEST = 0x3F }; /* Pelco-D */

static void OnVideoSetup(void* server, uint32_t encoder, uint32_t encoding, uint32_t width, uint32_t height,
                         uint32_t frameRate, uint32_t mode, uint32_t quality, uint32_t bitrate, uint32_t gop,
                         void* user) {
  (void)server, (void)encoder, (void)encoding, (void)mode, (void)quality, (void)user;
  printf("encode %ux%u at %u frames/s and %u bit/s, a key frame every %u\n", width, height, frameRate, bitrate, gop);
}

/* An axis at rest yields 0 and so adds no bit. Opposite bits of one axis can't meet, because one
   of the two at most is chosen. */
static uint8_t Direction(double speed, uint8_t forward, uint8_t back) {
  return speed > 0 ? forward : speed < 0 ? back : 0;
}
/* The sign is dropped, since Direction has it already. The size is held to 1 and the fraction cut
   off: -0.5 gives 31 (from 31.5), and 1 or more gives 63. */
static uint8_t Speed(double speed) { return (uint8_t)(fmin(fabs(speed), 1) * FASTEST); }

/* The last argument is the pointer that main registered. It is null when no serial port was named,
   and then moves are only printed. */
static void OnMove(void* server, uint32_t node, double pan, double tilt, double zoom, void* serialPort) {
  (void)server, (void)node;
  printf("move: pan %g, tilt %g, zoom %g\n", pan, tilt, zoom);
  const uint8_t directions = Direction(pan, RIGHT, LEFT) | Direction(tilt, UP, DOWN) | Direction(zoom, TELE, WIDE);
  /* Pan 1 with tilt -0.5 and zoom 0 becomes {0, 0x12, 63, 31}, as 0x12 is RIGHT and DOWN. Zoom has
     a direction but no speed byte. The device address isn't among these bytes; the port was given
     it when it was opened. */
  const uint8_t command[] = {0, directions, Speed(pan), Speed(tilt)};
  if (serialPort && ORVA_SEND_SERIAL_PORT_DATA(serialPort, command, sizeof command) != ORVA_STATUS_SUCCESS)
    puts("The serial port didn't take it");
}

/* With three zeros OnMove sends no direction bits and no speeds, four zero bytes, which is how
   Pelco-D says stop. */
static void OnStop(void* server, uint32_t node, void* serialPort) { OnMove(server, node, 0, 0, 0, serialPort); }

static void* OpenPelcoPort(int32_t number) {
  /* The Pelco camera has to be set to this address and to the line settings below, for the command
     line offers no choice of them. */
  const uint8_t address = 1;
  const uint32_t baudRate = 9600, dataBits = 8;
  void* port = NULL;
  Check(ORVA_CREATE_SERIAL_PELCO_PORT(number, address, &port, baudRate, dataBits, ORVA_PARITY_NONE, ORVA_STOP_BITS_ONE,
                                      ORVA_FLOW_NONE, RESERVED),
        "Opening the serial port");
  return port;
}

static void* CreateCamera(const char* streamUri) {
  /* The server is made with one of each part, which is why FIRST is the only index used in the
     calls that follow. */
  const uint32_t ofEachPart = 1;
  void* server = NULL;
  Check(ORVA_CREATE_COMMUNICATION_ONVIF_SERVER(ofEachPart, ofEachPart, ofEachPart, ofEachPart, ofEachPart, &server,
                                               "Orva example", NULL, NULL, NULL, NULL, NULL, NULL, NULL, NULL, NULL),
        "Creating the server");
  Check(ORVA_SET_COMMUNICATION_SERVER_VIDEO_SOURCE(server, FIRST, WIDTH, HEIGHT, FRAME_RATE), "Describing the source");
  /* Clients may pick values between the least and the most. The GOP now in force equals the frame
     rate, so there is one key frame a second. */
  Check(
      ORVA_SET_COMMUNICATION_SERVER_VIDEO_ENCODER(server, FIRST, ORVA_VIDEO_H264, WIDTH, HEIGHT, /* least, most, now: */
                                                  1, 60, FRAME_RATE,                             /* frames a second */
                                                  ORVA_RATE_CONSTANT, ORVA_RATE_CONSTANT, ORVA_RATE_CONSTANT, /* mode */
                                                  1, 100, 80,               /* quality */
                                                  500000, 8000000, 4000000, /* bit rate */
                                                  1, 120, FRAME_RATE),      /* GOP */
      "Describing the encoder");
  Check(ORVA_SET_COMMUNICATION_SERVER_PROFILE(server, FIRST, streamUri, FIRST, FIRST, FIRST, FIRST),
        "Describing the profile");
  Check(ORVA_SET_COMMUNICATION_SERVER_PTZ(server, FIRST, -1, 1, -1, 1, 0, 1, /* the limits of pan, tilt and zoom */
                                          0, 1, 0.5, 0, 1, 0.5), /* least, most and usual of the two speeds */
        "Describing the PTZ head");
  return server;
}

int main(int count, char** arguments) {
  if (count < 3) {
    fprintf(stderr, "usage: %s PORT STREAM_URI [SERIAL_PORT]\n", arguments[0]);
    return EXIT_FAILURE;
  }
  /* Line buffering makes each request show up at once, even when the output goes to a file or a
     pipe. */
  setvbuf(stdout, NULL, _IOLBF, 0);
  /* The port is opened before the callbacks are registered, because its pointer is handed to them. */
  void* const serialPort = count > 3 ? OpenPelcoPort(atoi(arguments[3])) : NULL;
  void* const server = CreateCamera(arguments[2]);
  const char* const step = "Registering a callback";
  Check(ORVA_REGISTER_COMMUNICATION_SERVER_PROFILE_VIDEO_SETUP_CALLBACK(server, OnVideoSetup, NULL), step);
  Check(ORVA_REGISTER_COMMUNICATION_SERVER_PTZ_MOVE_CONTINUOUS_CALLBACK(server, OnMove, serialPort), step);
  Check(ORVA_REGISTER_COMMUNICATION_SERVER_PTZ_MOVE_STOP_CALLBACK(server, OnStop, serialPort), step);
  /* Starting comes last, so that no client can ask for something before the callbacks are in
     place. */
  Check(ORVA_START_COMMUNICATION_SERVER(server, (uint32_t)atoi(arguments[1])), "Starting the server");
  while (getchar() != EOF) continue;
  /* The server goes before the serial port: as long as it lives, OnMove and OnStop may still write
     to that port. */
  Check(ORVA_DESTROY_COMMUNICATION_SERVER(server), "Destroying the server");
  if (serialPort) Check(ORVA_DESTROY_SERIAL_PORT(serialPort), "Closing the serial port");
  return EXIT_SUCCESS;
}
