/* ONVIF: a server that makes the host a network camera, a client for other cameras, and a scanner that finds them.
 *
 * A server or client that is given no account uses the default one: the environment variables ORVA_ONVIF_USER and
 * ORVA_ONVIF_PASSWORD, each "kiwi" when it is not set. Give every server that others can reach an account of its own.
 *
 * Indexes and numbers count from 0; one that is out of range gives ORVA_STATUS_INVALID_ARGUMENT. Results may be null
 * unless stated. Bit rates are in bit/s (ONVIF carries whole kbit/s), frame rates in frames a second, a GOP in frames;
 * quality is on the device's own scale. `mode` is the rate-control mode, which ONVIF does not carry. Velocities and
 * distances of PTZ moves are -1 to 1 (left to right, down to up, out to in); positions and speeds have the device's
 * limits. PTZ values travel in single precision and must be finite. */
#ifndef ORVA_ONVIF_H
#define ORVA_ONVIF_H

#include "common.h"
#include "media.h"

#ifdef __cplusplus
extern "C" {
#endif

enum {
  ORVA_ONVIF_TEXT_SIZE = 1024,     /* bytes of every text buffer; a longer text is cut */
  ORVA_ONVIF_MAX_RESOLUTIONS = 16, /* entries of a list of widths or heights */
  ORVA_ONVIF_MAX_TOUR_SPOTS = 64,  /* entries of each list of a tour */
  ORVA_ONVIF_MAX_PRESETS = 16,     /* of each profile of a server */
  ORVA_ONVIF_MAX_TOURS = 16
};
enum { ORVA_ONVIF_TOUR_START = 0, ORVA_ONVIF_TOUR_STOP = 1, ORVA_ONVIF_TOUR_PAUSE = 2 };
#define ORVA_ONVIF_NO_PRESET 0xFFFFFFFFu /* in a camera's tour: a spot that is not a preset */

/* ---- Server
 *
 * The server describes streams that the host serves itself, and passes on what clients ask for. Describe everything
 * before the first start: later setters change only what the getters return. Clients log in with a WS-Security
 * UsernameToken (digest, clock within 300 s) or with HTTP Digest. */

/* Every count is 1 to 65535. name and location (2047 bytes at most, blanks become dots) are what discovery shows. Each
 * text may be null for a default. The account counts only if both user and password are given. adapter: the name or the
 * IPv4 address of the only adapter to serve, or null for all. */
ORVA_API uint32_t ORVA_CREATE_COMMUNICATION_ONVIF_SERVER(uint32_t videoSourceCount, uint32_t audioSourceCount,
                                                         uint32_t videoEncoderCount, uint32_t audioEncoderCount,
                                                         uint32_t profileCount, void** server, const char* name,
                                                         const char* location, const char* manufacturer,
                                                         const char* model, const char* hardwareId,
                                                         const char* firmwareVersion, const char* serialNumber,
                                                         const char* user, const char* password, const char* adapter);
ORVA_API uint32_t ORVA_DESTROY_COMMUNICATION_SERVER(void* server);
/* Serves http://<address>:<port>/onvif/device_service, and answers discovery from the local subnets. port: 1 to 65535.
 * ORVA_STATUS_END: the port or the adapter can't be had, or the server runs on another port. */
ORVA_API uint32_t ORVA_START_COMMUNICATION_SERVER(void* server, uint32_t port);
/* Presets, tours and what clients have set are kept for the next start. */
ORVA_API uint32_t ORVA_STOP_COMMUNICATION_SERVER(void* server);

/* The getters of the sources need all three results. sampleRate is in kHz throughout the server. */
ORVA_API uint32_t ORVA_SET_COMMUNICATION_SERVER_VIDEO_SOURCE(void* server, uint32_t index, uint32_t width,
                                                             uint32_t height, uint32_t frameRate);
ORVA_API uint32_t ORVA_GET_COMMUNICATION_SERVER_VIDEO_SOURCE(void* server, uint32_t index, uint32_t* width,
                                                             uint32_t* height, uint32_t* frameRate);
ORVA_API uint32_t ORVA_SET_COMMUNICATION_SERVER_AUDIO_SOURCE(void* server, uint32_t index, uint32_t channels,
                                                             uint32_t bitsPerSample, uint32_t sampleRate);
ORVA_API uint32_t ORVA_GET_COMMUNICATION_SERVER_AUDIO_SOURCE(void* server, uint32_t index, uint32_t* channels,
                                                             uint32_t* bitsPerSample, uint32_t* sampleRate);

/* encoding: ORVA_VIDEO_H264, _H264_3D or _H264_VC; all are announced as H.264. Clients may choose values between each
 * minimum and maximum. An encoder without a width, height or frame rate is not announced. The getter returns what the
 * host has set, not what clients have. */
ORVA_API uint32_t ORVA_SET_COMMUNICATION_SERVER_VIDEO_ENCODER(
    void* server, uint32_t index, uint32_t encoding, uint32_t width, uint32_t height, uint32_t minFrameRate,
    uint32_t maxFrameRate, uint32_t frameRate, uint32_t minMode, uint32_t maxMode, uint32_t mode, uint32_t minQuality,
    uint32_t maxQuality, uint32_t quality, uint32_t minBitrate, uint32_t maxBitrate, uint32_t bitrate, uint32_t minGop,
    uint32_t maxGop, uint32_t gop);
ORVA_API uint32_t ORVA_GET_COMMUNICATION_SERVER_VIDEO_ENCODER(
    void* server, uint32_t index, uint32_t* encoding, uint32_t* width, uint32_t* height, uint32_t* minFrameRate,
    uint32_t* maxFrameRate, uint32_t* frameRate, uint32_t* minMode, uint32_t* maxMode, uint32_t* mode,
    uint32_t* minQuality, uint32_t* maxQuality, uint32_t* quality, uint32_t* minBitrate, uint32_t* maxBitrate,
    uint32_t* bitrate, uint32_t* minGop, uint32_t* maxGop, uint32_t* gop);
/* encoding: ORVA_AUDIO_AAC, _AAC_ADTS, _G711_ALAW or _G711_ULAW. An encoder without channels, bits or a sample rate is
 * not announced. */
ORVA_API uint32_t ORVA_SET_COMMUNICATION_SERVER_AUDIO_ENCODER(void* server, uint32_t index, uint32_t encoding,
                                                              uint32_t channels, uint32_t bitsPerSample,
                                                              uint32_t sampleRate, uint32_t minBitrate,
                                                              uint32_t maxBitrate, uint32_t bitrate);
ORVA_API uint32_t ORVA_GET_COMMUNICATION_SERVER_AUDIO_ENCODER(void* server, uint32_t index, uint32_t* encoding,
                                                              uint32_t* channels, uint32_t* bitsPerSample,
                                                              uint32_t* sampleRate, uint32_t* minBitrate,
                                                              uint32_t* maxBitrate, uint32_t* bitrate);
/* The same for the one decoder: index 0, encoding ORVA_AUDIO_G711_ULAW. */
ORVA_API uint32_t ORVA_SET_COMMUNICATION_SERVER_AUDIO_DECODER(void* server, uint32_t index, uint32_t encoding,
                                                              uint32_t channels, uint32_t bitsPerSample,
                                                              uint32_t sampleRate, uint32_t minBitrate,
                                                              uint32_t maxBitrate, uint32_t bitrate);
ORVA_API uint32_t ORVA_GET_COMMUNICATION_SERVER_AUDIO_DECODER(void* server, uint32_t index, uint32_t* encoding,
                                                              uint32_t* channels, uint32_t* bitsPerSample,
                                                              uint32_t* sampleRate, uint32_t* minBitrate,
                                                              uint32_t* maxBitrate, uint32_t* bitrate);

/* streamUri goes to clients as it is, so it needs an address that they can reach. The getter's text (null before the
 * profile is set) is valid until the profile is set again or the server is destroyed. */
ORVA_API uint32_t ORVA_SET_COMMUNICATION_SERVER_PROFILE(void* server, uint32_t index, const char* streamUri,
                                                        uint32_t videoSource, uint32_t audioSource,
                                                        uint32_t videoEncoder, uint32_t audioEncoder);
ORVA_API uint32_t ORVA_GET_COMMUNICATION_SERVER_PROFILE(void* server, uint32_t index, const char** streamUri,
                                                        uint32_t* videoSource, uint32_t* audioSource,
                                                        uint32_t* videoEncoder, uint32_t* audioEncoder);

/* Gives the profile a PTZ node, whose number in the callbacks is the profile's index. */
ORVA_API uint32_t ORVA_SET_COMMUNICATION_SERVER_PTZ(void* server, uint32_t profile, double minPan, double maxPan,
                                                    double minTilt, double maxTilt, double minZoom, double maxZoom,
                                                    double minPanTiltSpeed, double maxPanTiltSpeed,
                                                    double defaultPanTiltSpeed, double minZoomSpeed,
                                                    double maxZoomSpeed, double defaultZoomSpeed);
ORVA_API uint32_t ORVA_GET_COMMUNICATION_SERVER_PTZ(void* server, uint32_t profile, double* minPan, double* maxPan,
                                                    double* minTilt, double* maxTilt, double* minZoom, double* maxZoom,
                                                    double* minPanTiltSpeed, double* maxPanTiltSpeed,
                                                    double* defaultPanTiltSpeed, double* minZoomSpeed,
                                                    double* maxZoomSpeed, double* defaultZoomSpeed);
/* Announce a preset or tour that the host has kept, at any time. Each call takes the lowest number that is free, so
 * load them in order; `reserved` only goes to the log. A tour has spotCount entries in each list. ORVA_STATUS_FAILED:
 * all numbers are in use. */
ORVA_API uint32_t ORVA_LOAD_COMMUNICATION_SERVER_PTZ_LOCAL_PRESET(void* server, uint32_t profile, uint32_t reserved,
                                                                  const char* name);
ORVA_API uint32_t ORVA_LOAD_COMMUNICATION_SERVER_PTZ_LOCAL_TOUR(void* server, uint32_t profile, uint32_t reserved,
                                                                const char* name, const uint32_t* presets,
                                                                const double* panTiltSpeeds, const double* zoomSpeeds,
                                                                const double* staySeconds, uint32_t spotCount);

/* The server's callbacks come one at a time on its own thread, before the client gets its answer, and only with values
 * inside the announced limits. Texts and lists are valid during the call. */

/* Custom properties are two operations of Orva's own, for Orva's client. The host writes the value into `value`. */
typedef void (*ORVA_ONVIF_GET_PROPERTY_CALLBACK)(void* server, const char* name, char value[ORVA_ONVIF_TEXT_SIZE],
                                                 void* user);
typedef void (*ORVA_ONVIF_SET_PROPERTY_CALLBACK)(void* server, const char* name, const char* value, void* user);
/* encoding is always ORVA_VIDEO_H264; mode is what the host has set. */
typedef void (*ORVA_ONVIF_VIDEO_SETUP_CALLBACK)(void* server, uint32_t encoder, uint32_t encoding, uint32_t width,
                                                uint32_t height, uint32_t frameRate, uint32_t mode, uint32_t quality,
                                                uint32_t bitrate, uint32_t gop, void* user);
/* encoding is always ORVA_AUDIO_AAC, although clients can't change what the host has set. channels and bitsPerSample
 * are those of the audio source with the encoder's index, or the encoder's own if there is no such source. */
typedef void (*ORVA_ONVIF_AUDIO_SETUP_CALLBACK)(void* server, uint32_t encoder, uint32_t encoding, uint32_t channels,
                                                uint32_t bitsPerSample, uint32_t sampleRate, uint32_t bitrate,
                                                void* user);
typedef void (*ORVA_ONVIF_NODE_CALLBACK)(void* server, uint32_t node, void* user);
typedef void (*ORVA_ONVIF_SET_PRESET_CALLBACK)(void* server, uint32_t node, uint32_t preset, const char* name,
                                               void* user);
typedef void (*ORVA_ONVIF_SET_TOUR_CALLBACK)(void* server, uint32_t node, uint32_t tour, const char* name,
                                             const uint32_t* presets, const double* panTiltSpeeds,
                                             const double* zoomSpeeds, const double* staySeconds, uint32_t spotCount,
                                             void* user);
typedef void (*ORVA_ONVIF_GOTO_HOME_CALLBACK)(void* server, uint32_t node, double panSpeed, double tiltSpeed,
                                              double zoomSpeed, void* user);
typedef void (*ORVA_ONVIF_GOTO_PRESET_CALLBACK)(void* server, uint32_t node, uint32_t preset, double panSpeed,
                                                double tiltSpeed, double zoomSpeed, void* user);
typedef void (*ORVA_ONVIF_GOTO_TOUR_CALLBACK)(void* server, uint32_t node, uint32_t tour, void* user);
typedef void (*ORVA_ONVIF_VELOCITY_CALLBACK)(void* server, uint32_t node, double pan, double tilt, double zoom,
                                             void* user);
typedef void (*ORVA_ONVIF_MOVE_CALLBACK)(void* server, uint32_t node, double pan, double tilt, double zoom,
                                         double panSpeed, double tiltSpeed, double zoomSpeed, void* user);

ORVA_API uint32_t ORVA_REGISTER_COMMUNICATION_SERVER_GET_CUSTOM_PROPERTY_CALLBACK(
    void* server, ORVA_ONVIF_GET_PROPERTY_CALLBACK callback, void* user);
ORVA_API uint32_t ORVA_REGISTER_COMMUNICATION_SERVER_SET_CUSTOM_PROPERTY_CALLBACK(
    void* server, ORVA_ONVIF_SET_PROPERTY_CALLBACK callback, void* user);
/* A client has changed an encoder. */
ORVA_API uint32_t ORVA_REGISTER_COMMUNICATION_SERVER_PROFILE_VIDEO_SETUP_CALLBACK(
    void* server, ORVA_ONVIF_VIDEO_SETUP_CALLBACK callback, void* user);
ORVA_API uint32_t ORVA_REGISTER_COMMUNICATION_SERVER_PROFILE_AUDIO_SETUP_CALLBACK(
    void* server, ORVA_ONVIF_AUDIO_SETUP_CALLBACK callback, void* user);
/* The host stores the present position as home, or as that preset. It is not told when a preset is removed. */
ORVA_API uint32_t ORVA_REGISTER_COMMUNICATION_SERVER_PTZ_SET_HOME_CALLBACK(void* server,
                                                                           ORVA_ONVIF_NODE_CALLBACK callback,
                                                                           void* user);
ORVA_API uint32_t ORVA_REGISTER_COMMUNICATION_SERVER_PTZ_SET_PRESET_CALLBACK(void* server,
                                                                             ORVA_ONVIF_SET_PRESET_CALLBACK callback,
                                                                             void* user);
/* A client has changed a tour, or has removed one of its presets. */
ORVA_API uint32_t ORVA_REGISTER_COMMUNICATION_SERVER_PTZ_SET_TOUR_CALLBACK(void* server,
                                                                           ORVA_ONVIF_SET_TOUR_CALLBACK callback,
                                                                           void* user);
ORVA_API uint32_t ORVA_REGISTER_COMMUNICATION_SERVER_PTZ_GOTO_HOME_CALLBACK(void* server,
                                                                            ORVA_ONVIF_GOTO_HOME_CALLBACK callback,
                                                                            void* user);
ORVA_API uint32_t ORVA_REGISTER_COMMUNICATION_SERVER_PTZ_GOTO_PRESET_CALLBACK(void* server,
                                                                              ORVA_ONVIF_GOTO_PRESET_CALLBACK callback,
                                                                              void* user);
/* The host runs the tour until the next move or stop. */
ORVA_API uint32_t ORVA_REGISTER_COMMUNICATION_SERVER_PTZ_GOTO_TOUR_CALLBACK(void* server,
                                                                            ORVA_ONVIF_GOTO_TOUR_CALLBACK callback,
                                                                            void* user);
/* The host moves at these velocities until the next move or stop. */
ORVA_API uint32_t ORVA_REGISTER_COMMUNICATION_SERVER_PTZ_MOVE_CONTINUOUS_CALLBACK(void* server,
                                                                                  ORVA_ONVIF_VELOCITY_CALLBACK callback,
                                                                                  void* user);
/* By a distance, and to a position. An axis that an absolute move leaves out has the position that clients last asked
 * for. */
ORVA_API uint32_t ORVA_REGISTER_COMMUNICATION_SERVER_PTZ_MOVE_RELATIVE_CALLBACK(void* server,
                                                                                ORVA_ONVIF_MOVE_CALLBACK callback,
                                                                                void* user);
ORVA_API uint32_t ORVA_REGISTER_COMMUNICATION_SERVER_PTZ_MOVE_ABSOLUTE_CALLBACK(void* server,
                                                                                ORVA_ONVIF_MOVE_CALLBACK callback,
                                                                                void* user);
/* All axes stop. Also comes when a tour is stopped or paused, and when a continuous move has a time-out and either that
 * or the server ends. */
ORVA_API uint32_t ORVA_REGISTER_COMMUNICATION_SERVER_PTZ_MOVE_STOP_CALLBACK(void* server,
                                                                            ORVA_ONVIF_NODE_CALLBACK callback,
                                                                            void* user);

/* ---- Client
 *
 * A start reads what the camera offers, and the _INFO getters return that. Until then every index is out of range.
 * ORVA_STATUS_WRONG_STATE: the camera did not report that list. The other calls ask the camera and wait for its answer;
 * ORVA_STATUS_FAILED: it refused, was silent for 10 s, or the profile lacks that part. */

/* Once after each start, on the client's own thread. A count is -1 if the camera did not report it; all are -1 if it
 * can't be reached or refuses the login. ptzCount: the profiles with PTZ. The texts are valid during the call. */
typedef void (*ORVA_ONVIF_CONNECTED_CALLBACK)(void* client, int32_t videoSourceCount, int32_t audioSourceCount,
                                              int32_t videoEncoderCount, int32_t audioEncoderCount,
                                              int32_t profileCount, int32_t ptzCount, const char* name,
                                              const char* location, const char* manufacturer, const char* model,
                                              const char* hardwareId, const char* firmwareVersion,
                                              const char* serialNumber, void* user);

/* address: "host", "host:port" or the URL of the device service; requests go to no other host, whatever the camera
 * says. user and password may each be null for the default account's. ORVA_STATUS_END: the address is none of these. */
ORVA_API uint32_t ORVA_CREATE_COMMUNICATION_ONVIF_CLIENT(const char* address, void** client, const char* user,
                                                         const char* password);
ORVA_API uint32_t ORVA_DESTROY_COMMUNICATION_CLIENT(void* client);
/* Both forget what was read before, and cancel the calls that wait for the camera. The start returns at once. */
ORVA_API uint32_t ORVA_START_COMMUNICATION_CLIENT(void* client);
ORVA_API uint32_t ORVA_STOP_COMMUNICATION_CLIENT(void* client);
ORVA_API uint32_t ORVA_REGISTER_COMMUNICATION_CLIENT_CONNECTED_CALLBACK(void* client,
                                                                        ORVA_ONVIF_CONNECTED_CALLBACK callback,
                                                                        void* user);

ORVA_API uint32_t ORVA_GET_COMMUNICATION_CLIENT_VIDEO_SOURCE_INFO(void* client, int32_t index, uint32_t* width,
                                                                  uint32_t* height, uint32_t* frameRate);
/* ONVIF tells only the channels: bitsPerSample is 8 times that, and sampleRate 0. */
ORVA_API uint32_t ORVA_GET_COMMUNICATION_CLIENT_AUDIO_SOURCE_INFO(void* client, int32_t index, uint32_t* channels,
                                                                  uint32_t* bitsPerSample, uint32_t* sampleRate);
/* An encoder has one option set for each encoding that it offers; for video in the order JPEG, MPEG-4, H.264.
 * `reserved` is set to 0. */
ORVA_API uint32_t ORVA_GET_COMMUNICATION_CLIENT_VIDEO_ENCODER_INFO(void* client, int32_t index, int32_t* optionCount,
                                                                   uint32_t* reserved);
ORVA_API uint32_t ORVA_GET_COMMUNICATION_CLIENT_AUDIO_ENCODER_INFO(void* client, int32_t index, int32_t* optionCount,
                                                                   uint32_t* reserved);
/* encoding is always ORVA_VIDEO_H264, and mode 1 of 0 to 2. widths and heights receive up to ORVA_ONVIF_MAX_RESOLUTIONS
 * entries. The current values are those at the start. */
ORVA_API uint32_t ORVA_GET_COMMUNICATION_CLIENT_VIDEO_ENCODER_OPTION_INFO(
    void* client, int32_t index, int32_t option, uint32_t* encoding, uint32_t* widths, int32_t* widthCount,
    uint32_t* width, uint32_t* heights, int32_t* heightCount, uint32_t* height, uint32_t* minFrameRate,
    uint32_t* maxFrameRate, uint32_t* frameRate, uint32_t* minMode, uint32_t* maxMode, uint32_t* mode,
    uint32_t* minQuality, uint32_t* maxQuality, uint32_t* quality, uint32_t* minBitrate, uint32_t* maxBitrate,
    uint32_t* bitrate, uint32_t* minGop, uint32_t* maxGop, uint32_t* gop);
/* encoding is always ORVA_AUDIO_AAC; channels and bits are 0. Each list receives one entry, the current value. Sample
 * rates are in Hz throughout the client. */
ORVA_API uint32_t ORVA_GET_COMMUNICATION_CLIENT_AUDIO_ENCODER_OPTION_INFO(
    void* client, int32_t index, int32_t option, uint32_t* encoding, uint32_t* channelList, int32_t* channelCount,
    uint32_t* channels, uint32_t* bitsList, int32_t* bitsCount, uint32_t* bitsPerSample, uint32_t* sampleRateList,
    int32_t* sampleRateCount, uint32_t* sampleRate, uint32_t* minBitrate, uint32_t* maxBitrate, uint32_t* bitrate);
/* streamUri (null if the camera gave none) is valid until the next start, stop or destroy. The index of a part that the
 * profile lacks is 0. */
ORVA_API uint32_t ORVA_GET_COMMUNICATION_CLIENT_PROFILE_INFO(void* client, int32_t profile, const char** streamUri,
                                                             uint32_t* videoSource, uint32_t* audioSource,
                                                             uint32_t* videoEncoder, uint32_t* audioEncoder);

/* The profile's encoders as they are now. The getters return ORVA_VIDEO_H264 with mode 1, and ORVA_AUDIO_AAC with the
 * source's channels and 8 times that as bits. The setters always ask for H.264 and AAC, and ignore encoding, mode,
 * channels and bitsPerSample. */
ORVA_API uint32_t ORVA_GET_COMMUNICATION_CLIENT_PROFILE_VIDEO_PROPERTY(void* client, int32_t profile,
                                                                       uint32_t* encoding, uint32_t* width,
                                                                       uint32_t* height, uint32_t* frameRate,
                                                                       uint32_t* mode, uint32_t* quality,
                                                                       uint32_t* bitrate, uint32_t* gop);
ORVA_API uint32_t ORVA_SET_COMMUNICATION_CLIENT_PROFILE_VIDEO_PROPERTY(void* client, int32_t profile, uint32_t encoding,
                                                                       uint32_t width, uint32_t height,
                                                                       uint32_t frameRate, uint32_t mode,
                                                                       uint32_t quality, uint32_t bitrate,
                                                                       uint32_t gop);
ORVA_API uint32_t ORVA_GET_COMMUNICATION_CLIENT_PROFILE_AUDIO_PROPERTY(void* client, int32_t profile,
                                                                       uint32_t* encoding, uint32_t* channels,
                                                                       uint32_t* bitsPerSample, uint32_t* sampleRate,
                                                                       uint32_t* bitrate);
ORVA_API uint32_t ORVA_SET_COMMUNICATION_CLIENT_PROFILE_AUDIO_PROPERTY(void* client, int32_t profile, uint32_t encoding,
                                                                       uint32_t channels, uint32_t bitsPerSample,
                                                                       uint32_t sampleRate, uint32_t bitrate);

/* Reads the profile's limits, and its lists of presets and tours anew. A preset's or tour's number is its place in that
 * list. The six limits of the position are written only if the camera has absolute moves. */
ORVA_API uint32_t ORVA_GET_COMMUNICATION_CLIENT_PTZ_INFO(
    void* client, int32_t profile, int32_t* presetCount, int32_t* tourCount, double* minPan, double* maxPan,
    double* minTilt, double* maxTilt, double* minZoom, double* maxZoom, double* minPanSpeed, double* maxPanSpeed,
    double* defaultPanSpeed, double* minTiltSpeed, double* maxTiltSpeed, double* defaultTiltSpeed, double* minZoomSpeed,
    double* maxZoomSpeed, double* defaultZoomSpeed);
/* Store the present position as home, or as a preset; the number after the last adds one. */
ORVA_API uint32_t ORVA_SET_COMMUNICATION_CLIENT_PTZ_HOME(void* client, int32_t profile);
ORVA_API uint32_t ORVA_SET_COMMUNICATION_CLIENT_PTZ_PRESET(void* client, int32_t profile, uint32_t preset,
                                                           const char* name);
ORVA_API uint32_t ORVA_GET_COMMUNICATION_CLIENT_PTZ_PRESET(void* client, int32_t profile, uint32_t preset,
                                                           char name[ORVA_ONVIF_TEXT_SIZE]);
/* The number after the last adds a tour. The getter's lists need ORVA_ONVIF_MAX_TOUR_SPOTS entries. */
ORVA_API uint32_t ORVA_SET_COMMUNICATION_CLIENT_PTZ_TOUR(void* client, int32_t profile, uint32_t tour, const char* name,
                                                         const uint32_t* presets, const double* panTiltSpeeds,
                                                         const double* zoomSpeeds, const double* staySeconds,
                                                         uint32_t spotCount);
ORVA_API uint32_t ORVA_GET_COMMUNICATION_CLIENT_PTZ_TOUR(void* client, int32_t profile, uint32_t tour,
                                                         char name[ORVA_ONVIF_TEXT_SIZE], uint32_t* presets,
                                                         double* panTiltSpeeds, double* zoomSpeeds, double* staySeconds,
                                                         uint32_t* spotCount);
ORVA_API uint32_t ORVA_GOTO_COMMUNICATION_CLIENT_PTZ_HOME(void* client, int32_t profile, double panSpeed,
                                                          double tiltSpeed, double zoomSpeed);
ORVA_API uint32_t ORVA_GOTO_COMMUNICATION_CLIENT_PTZ_PRESET(void* client, int32_t profile, uint32_t preset,
                                                            double panSpeed, double tiltSpeed, double zoomSpeed);
/* operation: ORVA_ONVIF_TOUR_START, _STOP or _PAUSE, on the profile's tour that was last set or read, else its first.
 */
ORVA_API uint32_t ORVA_GOTO_COMMUNICATION_CLIENT_PTZ_TOUR(void* client, int32_t profile, uint32_t operation);
/* At these velocities until the next move or stop, or the camera's own time-out. */
ORVA_API uint32_t ORVA_MOVE_COMMUNICATION_CLIENT_PTZ_CONTINUOUS(void* client, int32_t profile, double pan, double tilt,
                                                                double zoom);
ORVA_API uint32_t ORVA_MOVE_COMMUNICATION_CLIENT_PTZ_RELATIVE(void* client, int32_t profile, double pan, double tilt,
                                                              double zoom, double panSpeed, double tiltSpeed,
                                                              double zoomSpeed);
ORVA_API uint32_t ORVA_MOVE_COMMUNICATION_CLIENT_PTZ_ABSOLUTE(void* client, int32_t profile, double pan, double tilt,
                                                              double zoom, double panSpeed, double tiltSpeed,
                                                              double zoomSpeed);
ORVA_API uint32_t ORVA_MOVE_COMMUNICATION_CLIENT_PTZ_STOP(void* client, int32_t profile);

/* Only an Orva server answers these. They need no start. */
ORVA_API uint32_t ORVA_GET_COMMUNICATION_CLIENT_CUSTOM_PROPERTY(void* client, const char* name,
                                                                char value[ORVA_ONVIF_TEXT_SIZE]);
ORVA_API uint32_t ORVA_SET_COMMUNICATION_CLIENT_CUSTOM_PROPERTY(void* client, const char* name, const char* value);

/* ---- Scanner ("emulator"): finds the cameras on the local IPv4 networks with WS-Discovery. */

/* Three seconds after the start, on the scanner's own thread. */
typedef void (*ORVA_ONVIF_SCAN_DONE_CALLBACK)(void* scanner, int32_t deviceCount, void* user);

/* `reserved` only goes to the log: discovery always uses UDP port 3702. */
ORVA_API uint32_t ORVA_CREATE_COMMUNICATION_ONVIF_EMULATOR(void** scanner, uint32_t reserved);
ORVA_API uint32_t ORVA_DESTROY_COMMUNICATION_EMULATOR(void* scanner);
/* Both end a running scan and forget its results. ORVA_STATUS_FAILED: no adapter takes a multicast probe. */
ORVA_API uint32_t ORVA_START_COMMUNICATION_EMULATOR(void* scanner);
ORVA_API uint32_t ORVA_STOP_COMMUNICATION_EMULATOR(void* scanner);
ORVA_API uint32_t ORVA_REGISTER_COMMUNICATION_EMULATOR_SCAN_DONE_CALLBACK(void* scanner,
                                                                          ORVA_ONVIF_SCAN_DONE_CALLBACK callback,
                                                                          void* user);
/* Needs all three results. serviceUrl is the address for a client. The texts are valid until the next start, stop or
 * destroy. ORVA_STATUS_WRONG_STATE: no scan has finished. */
ORVA_API uint32_t ORVA_GET_COMMUNICATION_EMULATOR_SERVER_INFO(void* scanner, int32_t index, const char** serviceUrl,
                                                              uint32_t* port, const char** name);

#ifdef __cplusplus
}
#endif

#endif
