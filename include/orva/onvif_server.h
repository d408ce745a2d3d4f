/** @file
 * The ONVIF server, which makes your program a network camera. The units and conventions of onvif.h hold.
 *
 *     create -> set sources, encoders, profiles and PTZ -> register callbacks -> start -> stop -> destroy
 *
 * The server describes streams that your program serves itself, usually with ORVA_CREATE_BROADCAST_RTSP_SERVER(), and
 * passes on what clients ask for. Describe everything before the first start: later setters change only what the
 * getters return. Clients log in with a WS-Security UsernameToken (digest, clock within 300 s) or with HTTP Digest.
 * Sample rates are in kHz throughout the server. */
#ifndef ORVA_ONVIF_SERVER_H
#define ORVA_ONVIF_SERVER_H

#include "media.h"
#include "onvif_limits.h"

#ifdef __cplusplus
extern "C" {
#endif

/** @name Create, start, stop
 * @{ */

/** Creates a server. Each text may be null for a default.
 * @param videoSourceCount,audioSourceCount,videoEncoderCount,audioEncoderCount,profileCount Each 1..65535.
 * @param[out] server The new handle, for ORVA_DESTROY_COMMUNICATION_SERVER().
 * @param name,location What discovery shows; 2047 bytes at most, and blanks become dots. The defaults are
 *   "Onvif.Communication.Server" and "ORVA".
 * @param manufacturer,model,hardwareId,firmwareVersion,serialNumber The device information. The defaults are
 *   "ORVA", "Onvif.Communication.Server", "1.0", "1.0" and "00000000".
 * @param user,password The login of clients. It counts only if both are given.
 * @param adapter The name or the IPv4 address of the only adapter to serve, or null for all.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_CREATE_COMMUNICATION_ONVIF_SERVER(uint32_t videoSourceCount, uint32_t audioSourceCount,
                                                         uint32_t videoEncoderCount, uint32_t audioEncoderCount,
                                                         uint32_t profileCount, void** server, const char* name,
                                                         const char* location, const char* manufacturer,
                                                         const char* model, const char* hardwareId,
                                                         const char* firmwareVersion, const char* serialNumber,
                                                         const char* user, const char* password, const char* adapter);

/** Stops the server and frees it.
 * @param server From ORVA_CREATE_COMMUNICATION_ONVIF_SERVER().
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_DESTROY_COMMUNICATION_SERVER(void* server);

/** Serves `http://<address>:<port>/onvif/device_service`, and answers discovery from the local subnets.
 * @param server From ORVA_CREATE_COMMUNICATION_ONVIF_SERVER().
 * @param port TCP, 1..65535.
 * @return 0 also when it runs on this port already; #ORVA_STATUS_END when the port or the adapter can't be had, the
 *   server runs on another port, or the last stop still waits for a callback. */
ORVA_API uint32_t ORVA_START_COMMUNICATION_SERVER(void* server, uint32_t port);

/** Stops serving. Presets, tours and what clients have set are kept for the next start.
 * @param server From ORVA_CREATE_COMMUNICATION_ONVIF_SERVER().
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_STOP_COMMUNICATION_SERVER(void* server);

/** @} */

/** @name Sources, encoders and profiles
 * @{ */

/** Describes a video source.
 * @param server,index The server, and which one, below the count that the create got.
 * @param width,height In pixels.
 * @param frameRate Frames a second.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_SET_COMMUNICATION_SERVER_VIDEO_SOURCE(void* server, uint32_t index, uint32_t width,
                                                             uint32_t height, uint32_t frameRate);

/** Reads what ORVA_SET_COMMUNICATION_SERVER_VIDEO_SOURCE() has set.
 * @param server,index The server, and which one, below the count that the create got.
 * @param[out] width,height,frameRate As there; none may be null.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_GET_COMMUNICATION_SERVER_VIDEO_SOURCE(void* server, uint32_t index, uint32_t* width,
                                                             uint32_t* height, uint32_t* frameRate);

/** Describes an audio source.
 * @param server,index The server, and which one, below the count that the create got.
 * @param channels What clients are told.
 * @param bitsPerSample,sampleRate The rate is in kHz. ONVIF announces neither.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_SET_COMMUNICATION_SERVER_AUDIO_SOURCE(void* server, uint32_t index, uint32_t channels,
                                                             uint32_t bitsPerSample, uint32_t sampleRate);

/** Reads what ORVA_SET_COMMUNICATION_SERVER_AUDIO_SOURCE() has set.
 * @param server,index The server, and which one, below the count that the create got.
 * @param[out] channels,bitsPerSample,sampleRate As there; none may be null.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_GET_COMMUNICATION_SERVER_AUDIO_SOURCE(void* server, uint32_t index, uint32_t* channels,
                                                             uint32_t* bitsPerSample, uint32_t* sampleRate);

/** Describes a video encoder. Clients may choose values between each minimum and maximum. An encoder without a
 * width, height or frame rate is not announced.
 * @param server,index The server, and which one, below the count that the create got.
 * @param encoding #ORVA_VIDEO_H264, #ORVA_VIDEO_H264_3D or #ORVA_VIDEO_H264_VC; all are announced as H.264.
 * @param width,height In pixels: the one size that it offers.
 * @param minFrameRate,maxFrameRate,frameRate Frames a second.
 * @param minMode,maxMode,mode `ORVA_RATE_...` values, which clients never see.
 * @param minQuality,maxQuality,quality On a scale of your choice.
 * @param minBitrate,maxBitrate,bitrate In bit/s.
 * @param minGop,maxGop,gop Frames from key frame to key frame.
 * @return #ORVA_STATUS_INVALID_ARGUMENT also for another encoding. */
ORVA_API uint32_t ORVA_SET_COMMUNICATION_SERVER_VIDEO_ENCODER(
    void* server, uint32_t index, uint32_t encoding, uint32_t width, uint32_t height, uint32_t minFrameRate,
    uint32_t maxFrameRate, uint32_t frameRate, uint32_t minMode, uint32_t maxMode, uint32_t mode, uint32_t minQuality,
    uint32_t maxQuality, uint32_t quality, uint32_t minBitrate, uint32_t maxBitrate, uint32_t bitrate, uint32_t minGop,
    uint32_t maxGop, uint32_t gop);

/** Reads what ORVA_SET_COMMUNICATION_SERVER_VIDEO_ENCODER() has set, not what clients have.
 * @param server,index The server, and which one, below the count that the create got.
 * @param[out] encoding,width,height,minFrameRate,maxFrameRate,frameRate,minMode,maxMode,mode As there.
 * @param[out] minQuality,maxQuality,quality,minBitrate,maxBitrate,bitrate,minGop,maxGop,gop As there.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_GET_COMMUNICATION_SERVER_VIDEO_ENCODER(
    void* server, uint32_t index, uint32_t* encoding, uint32_t* width, uint32_t* height, uint32_t* minFrameRate,
    uint32_t* maxFrameRate, uint32_t* frameRate, uint32_t* minMode, uint32_t* maxMode, uint32_t* mode,
    uint32_t* minQuality, uint32_t* maxQuality, uint32_t* quality, uint32_t* minBitrate, uint32_t* maxBitrate,
    uint32_t* bitrate, uint32_t* minGop, uint32_t* maxGop, uint32_t* gop);

/** Describes an audio encoder. One without channels, bits or a sample rate is not announced.
 * @param server,index The server, and which one, below the count that the create got.
 * @param encoding #ORVA_AUDIO_AAC, #ORVA_AUDIO_AAC_ADTS, #ORVA_AUDIO_G711_ALAW or #ORVA_AUDIO_G711_ULAW.
 * @param channels,bitsPerSample,sampleRate Of its PCM; the rate is in kHz.
 * @param minBitrate,maxBitrate,bitrate In bit/s. Clients are offered the first two.
 * @return #ORVA_STATUS_INVALID_ARGUMENT also for another encoding. */
ORVA_API uint32_t ORVA_SET_COMMUNICATION_SERVER_AUDIO_ENCODER(void* server, uint32_t index, uint32_t encoding,
                                                              uint32_t channels, uint32_t bitsPerSample,
                                                              uint32_t sampleRate, uint32_t minBitrate,
                                                              uint32_t maxBitrate, uint32_t bitrate);

/** Reads what ORVA_SET_COMMUNICATION_SERVER_AUDIO_ENCODER() has set, not what clients have.
 * @param server,index The server, and which one, below the count that the create got.
 * @param[out] encoding,channels,bitsPerSample,sampleRate,minBitrate,maxBitrate,bitrate As there.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_GET_COMMUNICATION_SERVER_AUDIO_ENCODER(void* server, uint32_t index, uint32_t* encoding,
                                                              uint32_t* channels, uint32_t* bitsPerSample,
                                                              uint32_t* sampleRate, uint32_t* minBitrate,
                                                              uint32_t* maxBitrate, uint32_t* bitrate);

/** Describes the one audio decoder, which stands for a back channel.
 * @param server From ORVA_CREATE_COMMUNICATION_ONVIF_SERVER().
 * @param index Always 0.
 * @param encoding Always #ORVA_AUDIO_G711_ULAW.
 * @param channels,bitsPerSample,sampleRate,minBitrate,maxBitrate,bitrate As for
 *   ORVA_SET_COMMUNICATION_SERVER_AUDIO_ENCODER().
 * @return #ORVA_STATUS_INVALID_ARGUMENT also for another encoding. */
ORVA_API uint32_t ORVA_SET_COMMUNICATION_SERVER_AUDIO_DECODER(void* server, uint32_t index, uint32_t encoding,
                                                              uint32_t channels, uint32_t bitsPerSample,
                                                              uint32_t sampleRate, uint32_t minBitrate,
                                                              uint32_t maxBitrate, uint32_t bitrate);

/** Reads what ORVA_SET_COMMUNICATION_SERVER_AUDIO_DECODER() has set.
 * @param server From ORVA_CREATE_COMMUNICATION_ONVIF_SERVER().
 * @param index Always 0.
 * @param[out] encoding,channels,bitsPerSample,sampleRate,minBitrate,maxBitrate,bitrate As there.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_GET_COMMUNICATION_SERVER_AUDIO_DECODER(void* server, uint32_t index, uint32_t* encoding,
                                                              uint32_t* channels, uint32_t* bitsPerSample,
                                                              uint32_t* sampleRate, uint32_t* minBitrate,
                                                              uint32_t* maxBitrate, uint32_t* bitrate);

/** Describes a profile: one stream, and the parts that it comes from.
 * @param server,index The server, and which one, below the count that the create got.
 * @param streamUri Goes to clients as it is, so it needs an address that they can reach.
 * @param videoSource,audioSource,videoEncoder,audioEncoder The indexes of its parts.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_SET_COMMUNICATION_SERVER_PROFILE(void* server, uint32_t index, const char* streamUri,
                                                        uint32_t videoSource, uint32_t audioSource,
                                                        uint32_t videoEncoder, uint32_t audioEncoder);

/** Reads what ORVA_SET_COMMUNICATION_SERVER_PROFILE() has set.
 * @param server,index The server, and which one, below the count that the create got.
 * @param[out] streamUri Null before the profile is set. The text is valid until it is set again or the server is
 *   destroyed.
 * @param[out] videoSource,audioSource,videoEncoder,audioEncoder The indexes of its parts.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_GET_COMMUNICATION_SERVER_PROFILE(void* server, uint32_t index, const char** streamUri,
                                                        uint32_t* videoSource, uint32_t* audioSource,
                                                        uint32_t* videoEncoder, uint32_t* audioEncoder);

/** @} */

/** @name PTZ
 * @{ */

/** Gives a profile a PTZ node, whose number in the callbacks is the profile's index.
 * @param server,profile The server, and its profile from 0.
 * @param minPan,maxPan,minTilt,maxTilt,minZoom,maxZoom The limits of positions, in units of your choice.
 *   Usual are -1..1, and 0..1 for the zoom.
 * @param minPanTiltSpeed,maxPanTiltSpeed,minZoomSpeed,maxZoomSpeed The limits of speeds, usually 0..1.
 * @param defaultPanTiltSpeed,defaultZoomSpeed For moves that name none.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_SET_COMMUNICATION_SERVER_PTZ(void* server, uint32_t profile, double minPan, double maxPan,
                                                    double minTilt, double maxTilt, double minZoom, double maxZoom,
                                                    double minPanTiltSpeed, double maxPanTiltSpeed,
                                                    double defaultPanTiltSpeed, double minZoomSpeed,
                                                    double maxZoomSpeed, double defaultZoomSpeed);

/** Reads what ORVA_SET_COMMUNICATION_SERVER_PTZ() has set.
 * @param server,profile The server, and its profile from 0.
 * @param[out] minPan,maxPan,minTilt,maxTilt,minZoom,maxZoom,minPanTiltSpeed,maxPanTiltSpeed As there.
 * @param[out] defaultPanTiltSpeed,minZoomSpeed,maxZoomSpeed,defaultZoomSpeed As there.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_GET_COMMUNICATION_SERVER_PTZ(void* server, uint32_t profile, double* minPan, double* maxPan,
                                                    double* minTilt, double* maxTilt, double* minZoom, double* maxZoom,
                                                    double* minPanTiltSpeed, double* maxPanTiltSpeed,
                                                    double* defaultPanTiltSpeed, double* minZoomSpeed,
                                                    double* maxZoomSpeed, double* defaultZoomSpeed);

/** Announces a preset that your program has kept, at any time.
 * @param server,profile The server, and its profile from 0.
 * @param number What #ORVA_ONVIF_SET_PRESET_CALLBACK called it, so that clients find it again after a restart. When the
 *   number is in use or too high, the preset takes the lowest one that is free.
 * @param name What clients show.
 * @return #ORVA_STATUS_FAILED when all #ORVA_ONVIF_MAX_PRESETS numbers are in use. */
ORVA_API uint32_t ORVA_LOAD_COMMUNICATION_SERVER_PTZ_LOCAL_PRESET(void* server, uint32_t profile, uint32_t number,
                                                                  const char* name);

/** Announces a tour that your program has kept, at any time.
 * @param server,profile The server, and its profile from 0.
 * @param number As for ORVA_LOAD_COMMUNICATION_SERVER_PTZ_LOCAL_PRESET(), from #ORVA_ONVIF_SET_TOUR_CALLBACK.
 * @param name What clients show.
 * @param presets For each spot the number of its preset, below #ORVA_ONVIF_MAX_PRESETS.
 * @param panTiltSpeeds,zoomSpeeds,staySeconds For each spot the speeds on the way there, and how long the camera
 *   stays.
 * @param spotCount The entries of each list, 0..#ORVA_ONVIF_MAX_TOUR_SPOTS. With 0 the lists may be null.
 * @return #ORVA_STATUS_FAILED when all #ORVA_ONVIF_MAX_TOURS numbers are in use. */
ORVA_API uint32_t ORVA_LOAD_COMMUNICATION_SERVER_PTZ_LOCAL_TOUR(void* server, uint32_t profile, uint32_t number,
                                                                const char* name, const uint32_t* presets,
                                                                const double* panTiltSpeeds, const double* zoomSpeeds,
                                                                const double* staySeconds, uint32_t spotCount);

/** @} */

/** @name Callbacks
 * They come one at a time on the server's own thread, before the client gets its answer, and only with values
 * inside the announced limits. Texts and lists are valid during the call.
 * @{ */

/** Answers ORVA_GET_COMMUNICATION_CLIENT_CUSTOM_PROPERTY().
 * @param server Where it comes from.
 * @param name As the client sent it.
 * @param[out] value All zero; takes the value and its terminator.
 * @param user As registered. */
typedef void (*ORVA_ONVIF_GET_PROPERTY_CALLBACK)(void* server, const char* name, char value[ORVA_ONVIF_TEXT_SIZE],
                                                 void* user);

/** Gets the texts of ORVA_SET_COMMUNICATION_CLIENT_CUSTOM_PROPERTY().
 * @param server Where it comes from.
 * @param name,value As the client sent them.
 * @param user As registered. */
typedef void (*ORVA_ONVIF_SET_PROPERTY_CALLBACK)(void* server, const char* name, const char* value, void* user);

/** Gets the settings that a client has chosen for a video encoder. Your program applies them to its stream.
 * @param server Where it comes from.
 * @param encoder Its index.
 * @param encoding Always #ORVA_VIDEO_H264.
 * @param width,height,frameRate,quality,bitrate,gop In the units of ORVA_SET_COMMUNICATION_SERVER_VIDEO_ENCODER().
 * @param mode What your program has set.
 * @param user As registered. */
typedef void (*ORVA_ONVIF_VIDEO_SETUP_CALLBACK)(void* server, uint32_t encoder, uint32_t encoding, uint32_t width,
                                                uint32_t height, uint32_t frameRate, uint32_t mode, uint32_t quality,
                                                uint32_t bitrate, uint32_t gop, void* user);

/** Gets the settings that a client has chosen for an audio encoder. Your program applies them to its stream.
 * @param server Where it comes from.
 * @param encoder Its index.
 * @param encoding Always #ORVA_AUDIO_AAC, although clients can't change what your program has set.
 * @param channels,bitsPerSample Those of the audio source with the encoder's index, or the encoder's own if there
 *   is no such source.
 * @param sampleRate,bitrate In kHz and bit/s.
 * @param user As registered. */
typedef void (*ORVA_ONVIF_AUDIO_SETUP_CALLBACK)(void* server, uint32_t encoder, uint32_t encoding, uint32_t channels,
                                                uint32_t bitsPerSample, uint32_t sampleRate, uint32_t bitrate,
                                                void* user);

/** Gets a PTZ request without values: set home, or stop.
 * @param server,node The server, and the index of the profile whose PTZ node is meant.
 * @param user As registered. */
typedef void (*ORVA_ONVIF_NODE_CALLBACK)(void* server, uint32_t node, void* user);

/** Asks your program to store the present position as a preset.
 * @param server,node The server, and the index of the profile whose PTZ node is meant.
 * @param preset Below #ORVA_ONVIF_MAX_PRESETS.
 * @param name What clients show.
 * @param user As registered. */
typedef void (*ORVA_ONVIF_SET_PRESET_CALLBACK)(void* server, uint32_t node, uint32_t preset, const char* name,
                                               void* user);

/** Gets a tour as it is now, for your program to store.
 * @param server,node The server, and the index of the profile whose PTZ node is meant.
 * @param tour Below #ORVA_ONVIF_MAX_TOURS.
 * @param name,presets,panTiltSpeeds,zoomSpeeds,staySeconds,spotCount As for
 *   ORVA_LOAD_COMMUNICATION_SERVER_PTZ_LOCAL_TOUR().
 * @param user As registered. */
typedef void (*ORVA_ONVIF_SET_TOUR_CALLBACK)(void* server, uint32_t node, uint32_t tour, const char* name,
                                             const uint32_t* presets, const double* panTiltSpeeds,
                                             const double* zoomSpeeds, const double* staySeconds, uint32_t spotCount,
                                             void* user);

/** Asks your program to move to the home position.
 * @param server,node The server, and the index of the profile whose PTZ node is meant.
 * @param panSpeed,tiltSpeed,zoomSpeed Within the node's limits; its defaults if the client names none.
 * @param user As registered. */
typedef void (*ORVA_ONVIF_GOTO_HOME_CALLBACK)(void* server, uint32_t node, double panSpeed, double tiltSpeed,
                                              double zoomSpeed, void* user);

/** Asks your program to move to a preset.
 * @param server,node The server, and the index of the profile whose PTZ node is meant.
 * @param preset Below #ORVA_ONVIF_MAX_PRESETS.
 * @param panSpeed,tiltSpeed,zoomSpeed Within the node's limits; its defaults if the client names none.
 * @param user As registered. */
typedef void (*ORVA_ONVIF_GOTO_PRESET_CALLBACK)(void* server, uint32_t node, uint32_t preset, double panSpeed,
                                                double tiltSpeed, double zoomSpeed, void* user);

/** Asks your program to run a tour until the next move or stop.
 * @param server,node The server, and the index of the profile whose PTZ node is meant.
 * @param tour Below #ORVA_ONVIF_MAX_TOURS.
 * @param user As registered. */
typedef void (*ORVA_ONVIF_GOTO_TOUR_CALLBACK)(void* server, uint32_t node, uint32_t tour, void* user);

/** Asks your program to move until the next move or stop.
 * @param server,node The server, and the index of the profile whose PTZ node is meant.
 * @param pan,tilt,zoom Velocities, -1..1.
 * @param user As registered. */
typedef void (*ORVA_ONVIF_VELOCITY_CALLBACK)(void* server, uint32_t node, double pan, double tilt, double zoom,
                                             void* user);

/** Asks your program to move by a distance or to a position.
 * @param server,node The server, and the index of the profile whose PTZ node is meant.
 * @param pan,tilt,zoom Distances, -1..1, or a position within the node's limits, where NaN means not to move that axis.
 * @param panSpeed,tiltSpeed,zoomSpeed Within the node's limits; its defaults if the client names none.
 * @param user As registered. */
typedef void (*ORVA_ONVIF_MOVE_CALLBACK)(void* server, uint32_t node, double pan, double tilt, double zoom,
                                         double panSpeed, double tiltSpeed, double zoomSpeed, void* user);

/** Registers for requests to read a property. Custom properties are two operations of Orva's own, for Orva's client.
 * Without the callback every property is empty.
 * @param server From ORVA_CREATE_COMMUNICATION_ONVIF_SERVER().
 * @param callback,user The callback, or null for none, and its last argument.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_COMMUNICATION_SERVER_GET_CUSTOM_PROPERTY_CALLBACK(
    void* server, ORVA_ONVIF_GET_PROPERTY_CALLBACK callback, void* user);

/** Registers for requests of Orva's client to set a property.
 * @param server From ORVA_CREATE_COMMUNICATION_ONVIF_SERVER().
 * @param callback,user The callback, or null for none, and its last argument.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_COMMUNICATION_SERVER_SET_CUSTOM_PROPERTY_CALLBACK(
    void* server, ORVA_ONVIF_SET_PROPERTY_CALLBACK callback, void* user);

/** Registers for a client's changes to a video encoder.
 * @param server From ORVA_CREATE_COMMUNICATION_ONVIF_SERVER().
 * @param callback,user The callback, or null for none, and its last argument.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_COMMUNICATION_SERVER_PROFILE_VIDEO_SETUP_CALLBACK(
    void* server, ORVA_ONVIF_VIDEO_SETUP_CALLBACK callback, void* user);

/** Registers for a client's changes to an audio encoder.
 * @param server From ORVA_CREATE_COMMUNICATION_ONVIF_SERVER().
 * @param callback,user The callback, or null for none, and its last argument.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_COMMUNICATION_SERVER_PROFILE_AUDIO_SETUP_CALLBACK(
    void* server, ORVA_ONVIF_AUDIO_SETUP_CALLBACK callback, void* user);

/** Registers for requests to store the present position as home.
 * @param server From ORVA_CREATE_COMMUNICATION_ONVIF_SERVER().
 * @param callback,user The callback, or null for none, and its last argument.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_COMMUNICATION_SERVER_PTZ_SET_HOME_CALLBACK(void* server,
                                                                           ORVA_ONVIF_NODE_CALLBACK callback,
                                                                           void* user);

/** Registers for requests to store a preset. Your program is not told when one is removed.
 * @param server From ORVA_CREATE_COMMUNICATION_ONVIF_SERVER().
 * @param callback,user The callback, or null for none, and its last argument.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_COMMUNICATION_SERVER_PTZ_SET_PRESET_CALLBACK(void* server,
                                                                             ORVA_ONVIF_SET_PRESET_CALLBACK callback,
                                                                             void* user);

/** Registers for tours that a client has changed, or of whose presets it has removed one. Nothing is reported when a
 * tour is removed.
 * @param server From ORVA_CREATE_COMMUNICATION_ONVIF_SERVER().
 * @param callback,user The callback, or null for none, and its last argument.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_COMMUNICATION_SERVER_PTZ_SET_TOUR_CALLBACK(void* server,
                                                                           ORVA_ONVIF_SET_TOUR_CALLBACK callback,
                                                                           void* user);

/** Registers for moves to the home position.
 * @param server From ORVA_CREATE_COMMUNICATION_ONVIF_SERVER().
 * @param callback,user The callback, or null for none, and its last argument.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_COMMUNICATION_SERVER_PTZ_GOTO_HOME_CALLBACK(void* server,
                                                                            ORVA_ONVIF_GOTO_HOME_CALLBACK callback,
                                                                            void* user);

/** Registers for moves to a preset.
 * @param server From ORVA_CREATE_COMMUNICATION_ONVIF_SERVER().
 * @param callback,user The callback, or null for none, and its last argument.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_COMMUNICATION_SERVER_PTZ_GOTO_PRESET_CALLBACK(void* server,
                                                                              ORVA_ONVIF_GOTO_PRESET_CALLBACK callback,
                                                                              void* user);

/** Registers for the starts of tours.
 * @param server From ORVA_CREATE_COMMUNICATION_ONVIF_SERVER().
 * @param callback,user The callback, or null for none, and its last argument.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_COMMUNICATION_SERVER_PTZ_GOTO_TOUR_CALLBACK(void* server,
                                                                            ORVA_ONVIF_GOTO_TOUR_CALLBACK callback,
                                                                            void* user);

/** Registers for moves at a velocity. One that the client doesn't stop ends with a request to stop, after the time that
 * the client has given, or else after 10 s.
 * @param server From ORVA_CREATE_COMMUNICATION_ONVIF_SERVER().
 * @param callback,user The callback, or null for none, and its last argument.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_COMMUNICATION_SERVER_PTZ_MOVE_CONTINUOUS_CALLBACK(void* server,
                                                                                  ORVA_ONVIF_VELOCITY_CALLBACK callback,
                                                                                  void* user);

/** Registers for moves by a distance.
 * @param server From ORVA_CREATE_COMMUNICATION_ONVIF_SERVER().
 * @param callback,user The callback, or null for none, and its last argument.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_COMMUNICATION_SERVER_PTZ_MOVE_RELATIVE_CALLBACK(void* server,
                                                                                ORVA_ONVIF_MOVE_CALLBACK callback,
                                                                                void* user);

/** Registers for moves to a position. An axis that the client leaves out is NaN and has to stay where it is: test each
 * with `isnan`.
 * @param server From ORVA_CREATE_COMMUNICATION_ONVIF_SERVER().
 * @param callback,user The callback, or null for none, and its last argument.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_COMMUNICATION_SERVER_PTZ_MOVE_ABSOLUTE_CALLBACK(void* server,
                                                                                ORVA_ONVIF_MOVE_CALLBACK callback,
                                                                                void* user);

/** Registers for requests to stop. They mean all axes, even if the client has named one. It also comes when a running
 * tour is stopped, paused or removed. It ends a continuous move when its time is over, before a move of another kind,
 * and when the server stops, which doesn't end a tour.
 * @param server From ORVA_CREATE_COMMUNICATION_ONVIF_SERVER().
 * @param callback,user The callback, or null for none, and its last argument.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_COMMUNICATION_SERVER_PTZ_MOVE_STOP_CALLBACK(void* server,
                                                                            ORVA_ONVIF_NODE_CALLBACK callback,
                                                                            void* user);

/** @} */

#ifdef __cplusplus
}
#endif

#endif
