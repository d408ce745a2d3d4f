/* Appears as an ONVIF camera with PTZ, and prints what clients ask for, until standard input ends.
 *
 *   ORVA_ONVIF_USER=admin ORVA_ONVIF_PASSWORD=... onvif_camera PORT rtsp://address/of/the/stream
 */
#include "check.h"

static void OnVideoSetup(void* server, uint32_t encoder, uint32_t encoding, uint32_t width, uint32_t height,
                         uint32_t frameRate, uint32_t mode, uint32_t quality, uint32_t bitrate, uint32_t gop,
                         void* user) {
  (void)server, (void)encoder, (void)encoding, (void)mode, (void)quality, (void)user;
  printf("encode %ux%u at %u frames/s and %u bit/s, a key frame every %u\n", width, height, frameRate, bitrate, gop);
}

static void OnMove(void* server, uint32_t node, double pan, double tilt, double zoom, void* user) {
  (void)server, (void)node, (void)user;
  printf("move: pan %g, tilt %g, zoom %g\n", pan, tilt, zoom);
}

static void OnStop(void* server, uint32_t node, void* user) { OnMove(server, node, 0, 0, 0, user); }

int main(int count, char** arguments) {
  if (count != 3) return fprintf(stderr, "usage: %s PORT STREAM_URI\n", arguments[0]), EXIT_FAILURE;
  setvbuf(stdout, NULL, _IOLBF, 0);
  void* server = NULL;
  Check(ORVA_CREATE_COMMUNICATION_ONVIF_SERVER(1, 1, 1, 1, 1, &server, "Orva example", NULL, NULL, NULL, NULL, NULL,
                                               NULL, NULL, NULL, NULL),
        "create");
  Check(ORVA_SET_COMMUNICATION_SERVER_VIDEO_SOURCE(server, 0, 1280, 720, 30), "video source");
  /* Minimum, maximum and current value of the frame rate, mode, quality, bit rate and GOP. */
  Check(ORVA_SET_COMMUNICATION_SERVER_VIDEO_ENCODER(server, 0, ORVA_VIDEO_H264, 1280, 720, 1, 60, 30, 1, 1, 1, 1, 100,
                                                    80, 500000, 8000000, 4000000, 1, 120, 30),
        "video encoder");
  Check(ORVA_SET_COMMUNICATION_SERVER_PROFILE(server, 0, arguments[2], 0, 0, 0, 0), "profile");
  /* The limits of pan, tilt and zoom; then minimum, maximum and default of the two speeds. */
  Check(ORVA_SET_COMMUNICATION_SERVER_PTZ(server, 0, -1, 1, -1, 1, 0, 1, 0, 1, 0.5, 0, 1, 0.5), "PTZ");
  ORVA_REGISTER_COMMUNICATION_SERVER_PROFILE_VIDEO_SETUP_CALLBACK(server, OnVideoSetup, NULL);
  ORVA_REGISTER_COMMUNICATION_SERVER_PTZ_MOVE_CONTINUOUS_CALLBACK(server, OnMove, NULL);
  ORVA_REGISTER_COMMUNICATION_SERVER_PTZ_MOVE_STOP_CALLBACK(server, OnStop, NULL);
  Check(ORVA_START_COMMUNICATION_SERVER(server, (uint32_t)atoi(arguments[1])), "start");
  while (getchar() != EOF) continue;
  Check(ORVA_DESTROY_COMMUNICATION_SERVER(server), "destroy");
  return EXIT_SUCCESS;
}
