/* Sends live video to where many viewers can fetch it (docs/many_viewers.md): publish_demo TARGET [seconds [key]]
 * The target is rtmp://server/application/name, srt://server:port, a directory for HLS files, or "flv" to serve
 * HTTP-FLV at http://127.0.0.1:8081/live/0. The key encrypts SRT and HLS. */
#include "live_scene.h"

enum { SERVER = 0, RTMP_PORT = 1936, HTTP_PORT = 8081 };

static int HasScheme(const char* target, const char* scheme) { return strncmp(target, scheme, strlen(scheme)) == 0; }

static uint32_t Create(const char* target, void** server) {
  const uint32_t timeoutMs = 10000, latencyMs = 500, overheadPercent = 25;
  const uint32_t sessions = 1, segmentMs = 2000, playlistSegments = 6;
  if (HasScheme(target, "rtmp://") || HasScheme(target, "rtmps://"))
    return ORVA_CREATE_BROADCAST_RTMP_WEB_PORTAL_SERVER(SERVER, target, server, NULL, NULL, timeoutMs);
  if (HasScheme(target, "srt://"))
    return ORVA_CREATE_BROADCAST_TS_OVER_SRT_WEB_PORTAL_SERVER(
        SERVER, target, server, RESERVED, NULL, RESERVED, NULL, NULL, RESERVED, RESERVED, RESERVED, ORVA_TS_PMT_PID,
        RESERVED, ORVA_TS_VIDEO_PID, ORVA_TS_AUDIO_PID, RESERVED, RESERVED, RESERVED, latencyMs, overheadPercent);
  if (strcmp(target, "flv") == 0)
    return ORVA_CREATE_BROADCAST_RTMP_SERVER(SERVER, sessions, server, NULL, NULL, RTMP_PORT, HTTP_PORT, NULL, NULL);
  return ORVA_CREATE_BROADCAST_HLS_SERVER(SERVER, sessions, server, target, "show", segmentMs, RESERVED,
                                          playlistSegments, RESERVED, NULL, RESERVED, RESERVED);
}

int main(int count, char** arguments) {
  if (count < 2)
    return fputs("usage: publish_demo rtmp://... | srt://... | DIRECTORY | flv [seconds [key]]\n", stderr),
           EXIT_FAILURE;
  void* server = NULL;
  Check(Create(arguments[1], &server), "Creating the publisher");
  /* Viewers join, and HLS segments end, at key frames. */
  SetFormats(server,
             (Formats){ORVA_VIDEO_H264, ORVA_COLOR_YV12, .bitRate = 3000000, .gop = FRAME_RATE, ORVA_AUDIO_AAC_ADTS});
  Check(ORVA_START_BROADCAST_SERVER(server, count > 3 ? arguments[3] : NULL), "Connecting");
  FeedSceneFor(server, count > 2 ? atoi(arguments[2]) : 600);
  Check(ORVA_DESTROY_BROADCAST_SERVER(server), "Destroying the publisher");
  return EXIT_SUCCESS;
}
