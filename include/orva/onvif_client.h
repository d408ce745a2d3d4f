/** @file
 * The ONVIF client, which reads and controls a network camera. The units and conventions of onvif.h hold.
 *
 *     create -> register the callback -> start -> connected callback -> read, set, move -> stop -> destroy
 *
 * It gives the address of a stream; ORVA_CREATE_BROADCAST_CLIENT() receives that. Sample rates are in Hz throughout
 * the client. */
#ifndef ORVA_ONVIF_CLIENT_H
#define ORVA_ONVIF_CLIENT_H

#include "media.h"
#include "onvif_limits.h"

#ifdef __cplusplus
extern "C" {
#endif

/** @name Create, start, stop
 * @{ */

/** A special count in the connected callback. */
enum { ORVA_ONVIF_NOT_REPORTED = -1 /**< The camera did not report that list. */ };

/** Reports what the camera offers, once after each start, on the client's own thread. All counts are
 * #ORVA_ONVIF_NOT_REPORTED if it can't be reached or refuses the login. What it doesn't answer within 10 s costs
 * nothing else. A recorder with many channels may need minutes for them; the options of its encoders are read for two
 * minutes at most. A camera that has only the Media2 service reports its profiles alone. The texts are valid during the
 * call.
 * @param client Where it comes from.
 * @param videoSourceCount,audioSourceCount,videoEncoderCount,audioEncoderCount,profileCount How many it has, or
 *   #ORVA_ONVIF_NOT_REPORTED.
 * @param ptzCount Likewise, the profiles with PTZ.
 * @param name,location,manufacturer,model,hardwareId,firmwareVersion,serialNumber What the camera says of itself;
 *   never null.
 * @param user As registered. */
typedef void (*ORVA_ONVIF_CONNECTED_CALLBACK)(void* client, int32_t videoSourceCount, int32_t audioSourceCount,
                                              int32_t videoEncoderCount, int32_t audioEncoderCount,
                                              int32_t profileCount, int32_t ptzCount, const char* name,
                                              const char* location, const char* manufacturer, const char* model,
                                              const char* hardwareId, const char* firmwareVersion,
                                              const char* serialNumber, void* user);

/** Creates a client. Nothing is contacted yet.
 *
 * Over HTTPS the camera needs a certificate that the system trusts and that has its name. Few have one, so the
 * environment variable `ORVA_ONVIF_CERTIFICATES` names others: PEM files and SHA-256 fingerprints, with commas between
 * them. It is read with every request, and the log shows the fingerprint of a camera that is refused. It also counts
 * for the camera's `rtsps://` streams.
 * @param address "host", "host:port" or the URL of the device service. Requests go to no other host, whatever the
 *   camera says.
 * @param[out] client The new handle, for ORVA_DESTROY_COMMUNICATION_CLIENT().
 * @param user,password The login; each may be null for the default account's.
 * @return #ORVA_STATUS_END when the address has none of these forms. */
ORVA_API uint32_t ORVA_CREATE_COMMUNICATION_ONVIF_CLIENT(const char* address, void** client, const char* user,
                                                         const char* password);

/** Stops the client and frees it.
 * @param client From ORVA_CREATE_COMMUNICATION_ONVIF_CLIENT().
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_DESTROY_COMMUNICATION_CLIENT(void* client);

/** Begins to read what the camera offers, and returns at once. It first does what ORVA_STOP_COMMUNICATION_CLIENT()
 * does.
 * @param client From ORVA_CREATE_COMMUNICATION_ONVIF_CLIENT().
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_START_COMMUNICATION_CLIENT(void* client);

/** Forgets what was read, and cancels the calls that wait for the camera.
 * @param client From ORVA_CREATE_COMMUNICATION_ONVIF_CLIENT().
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_STOP_COMMUNICATION_CLIENT(void* client);

/** Registers for the outcome of each start.
 * @param client From ORVA_CREATE_COMMUNICATION_ONVIF_CLIENT().
 * @param callback,user The callback, or null for none, and its last argument.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_COMMUNICATION_CLIENT_CONNECTED_CALLBACK(void* client,
                                                                        ORVA_ONVIF_CONNECTED_CALLBACK callback,
                                                                        void* user);

/** @} */

/** @name What the camera offers
 * These return what the start has read, without asking the camera. Until the connected callback every index is out
 * of range.
 * @{ */

/** Describes a video source.
 * @param client,index The client, and which one, below the count in the connected callback.
 * @param[out] width,height In pixels.
 * @param[out] frameRate Frames a second.
 * @return #ORVA_STATUS_WRONG_STATE when the camera did not report that list. */
ORVA_API uint32_t ORVA_GET_COMMUNICATION_CLIENT_VIDEO_SOURCE_INFO(void* client, int32_t index, uint32_t* width,
                                                                  uint32_t* height, uint32_t* frameRate);

/** Describes an audio source.
 * @param client,index The client, and which one, below the count in the connected callback.
 * @param[out] channels All that ONVIF tells.
 * @param[out] bitsPerSample,sampleRate Always 8 times the channels, and 0.
 * @return #ORVA_STATUS_WRONG_STATE when the camera did not report that list. */
ORVA_API uint32_t ORVA_GET_COMMUNICATION_CLIENT_AUDIO_SOURCE_INFO(void* client, int32_t index, uint32_t* channels,
                                                                  uint32_t* bitsPerSample, uint32_t* sampleRate);

/** Counts the option sets of a video encoder.
 * @param client,index The client, and which one, below the count in the connected callback.
 * @param[out] optionCount One for each encoding that it offers, in the order JPEG, MPEG-4, H.264.
 * @param[out] reserved Is set to 0.
 * @return #ORVA_STATUS_WRONG_STATE when the camera did not report its encoders or their options. */
ORVA_API uint32_t ORVA_GET_COMMUNICATION_CLIENT_VIDEO_ENCODER_INFO(void* client, int32_t index, int32_t* optionCount,
                                                                   uint32_t* reserved);

/** Counts the option sets of an audio encoder.
 * @param client,index The client, and which one, below the count in the connected callback.
 * @param[out] optionCount One for each encoding that it offers.
 * @param[out] reserved Is set to 0.
 * @return #ORVA_STATUS_WRONG_STATE when the camera did not report its encoders or their options. */
ORVA_API uint32_t ORVA_GET_COMMUNICATION_CLIENT_AUDIO_ENCODER_INFO(void* client, int32_t index, int32_t* optionCount,
                                                                   uint32_t* reserved);

/** Describes an option set of a video encoder. The current values are those at the start.
 * @param client,index The client, and which one, below the count in the connected callback.
 * @param option Below the count of ORVA_GET_COMMUNICATION_CLIENT_VIDEO_ENCODER_INFO().
 * @param[out] encoding Always #ORVA_VIDEO_H264.
 * @param[out] widths,heights The sizes on offer, in pixels. Each list needs #ORVA_ONVIF_MAX_RESOLUTIONS entries.
 * @param[out] widthCount,heightCount How many are written; both are the same.
 * @param[out] width,height The current size.
 * @param[out] minFrameRate,maxFrameRate,frameRate Frames a second.
 * @param[out] minMode,maxMode,mode Always 0, 2 and 1.
 * @param[out] minQuality,maxQuality,quality On the camera's scale.
 * @param[out] minBitrate,maxBitrate,bitrate In bit/s.
 * @param[out] minGop,maxGop,gop Frames from key frame to key frame.
 * @return #ORVA_STATUS_WRONG_STATE when the camera did not report its encoders or their options. */
ORVA_API uint32_t ORVA_GET_COMMUNICATION_CLIENT_VIDEO_ENCODER_OPTION_INFO(
    void* client, int32_t index, int32_t option, uint32_t* encoding, uint32_t* widths, int32_t* widthCount,
    uint32_t* width, uint32_t* heights, int32_t* heightCount, uint32_t* height, uint32_t* minFrameRate,
    uint32_t* maxFrameRate, uint32_t* frameRate, uint32_t* minMode, uint32_t* maxMode, uint32_t* mode,
    uint32_t* minQuality, uint32_t* maxQuality, uint32_t* quality, uint32_t* minBitrate, uint32_t* maxBitrate,
    uint32_t* bitrate, uint32_t* minGop, uint32_t* maxGop, uint32_t* gop);

/** Describes an option set of an audio encoder. Each list receives one entry, the value at the start.
 * @param client,index The client, and which one, below the count in the connected callback.
 * @param option Below the count of ORVA_GET_COMMUNICATION_CLIENT_AUDIO_ENCODER_INFO().
 * @param[out] encoding Always #ORVA_AUDIO_AAC.
 * @param[out] channelList,channels,bitsList,bitsPerSample Always 0: ONVIF doesn't tell them.
 * @param[out] channelCount,bitsCount,sampleRateCount Always 1.
 * @param[out] sampleRateList,sampleRate In Hz.
 * @param[out] minBitrate,maxBitrate,bitrate In bit/s.
 * @return #ORVA_STATUS_WRONG_STATE when the camera did not report its encoders or their options. */
ORVA_API uint32_t ORVA_GET_COMMUNICATION_CLIENT_AUDIO_ENCODER_OPTION_INFO(
    void* client, int32_t index, int32_t option, uint32_t* encoding, uint32_t* channelList, int32_t* channelCount,
    uint32_t* channels, uint32_t* bitsList, int32_t* bitsCount, uint32_t* bitsPerSample, uint32_t* sampleRateList,
    int32_t* sampleRateCount, uint32_t* sampleRate, uint32_t* minBitrate, uint32_t* maxBitrate, uint32_t* bitrate);

/** Describes a profile.
 * @param client,profile The client, and the camera's profile from 0.
 * @param[out] streamUri The address of its stream, or null if the camera gave none. Where the camera names itself, it
 *   has the host that the client was created for. The port is the camera's own, so a router must forward that one. The
 *   text is valid until the next start, stop or destroy.
 * @param[out] videoSource,audioSource,videoEncoder,audioEncoder The indexes of its parts; 0 for one that it lacks.
 * @return #ORVA_STATUS_WRONG_STATE when the camera did not report its profiles. */
ORVA_API uint32_t ORVA_GET_COMMUNICATION_CLIENT_PROFILE_INFO(void* client, int32_t profile, const char** streamUri,
                                                             uint32_t* videoSource, uint32_t* audioSource,
                                                             uint32_t* videoEncoder, uint32_t* audioEncoder);

/** @} */

/** @name The encoders of a profile
 * @anchor onvif_request_statuses
 * From here on the calls ask the camera and wait for its answer. The statuses of a request:
 * - #ORVA_STATUS_FAILED: the camera refused or was silent for 10 s, the profile lacks that part, or a stop came
 *   between.
 * - #ORVA_STATUS_WRONG_STATE: the camera did not report its profiles.
 * - #ORVA_STATUS_INVALID_ARGUMENT: also a profile, preset or tour that it doesn't have; every profile until the
 *   connected callback.
 * @{ */

/** Reads the settings that a profile's video encoder has now.
 * @param client,profile The client, and the camera's profile from 0.
 * @param[out] encoding,mode Always #ORVA_VIDEO_H264 and 1.
 * @param[out] width,height,frameRate,quality,bitrate,gop As for
 *   ORVA_SET_COMMUNICATION_CLIENT_PROFILE_VIDEO_PROPERTY().
 * @return The @ref onvif_request_statuses "statuses of a request". */
ORVA_API uint32_t ORVA_GET_COMMUNICATION_CLIENT_PROFILE_VIDEO_PROPERTY(void* client, int32_t profile,
                                                                       uint32_t* encoding, uint32_t* width,
                                                                       uint32_t* height, uint32_t* frameRate,
                                                                       uint32_t* mode, uint32_t* quality,
                                                                       uint32_t* bitrate, uint32_t* gop);

/** Sets a profile's video encoder to H.264 with these values; its option sets give their ranges.
 * @param client,profile The client, and the camera's profile from 0.
 * @param encoding,mode No effect.
 * @param width,height In pixels.
 * @param frameRate Frames a second.
 * @param quality On the camera's scale.
 * @param bitrate In bit/s.
 * @param gop Frames from key frame to key frame.
 * @return The @ref onvif_request_statuses "statuses of a request". */
ORVA_API uint32_t ORVA_SET_COMMUNICATION_CLIENT_PROFILE_VIDEO_PROPERTY(void* client, int32_t profile, uint32_t encoding,
                                                                       uint32_t width, uint32_t height,
                                                                       uint32_t frameRate, uint32_t mode,
                                                                       uint32_t quality, uint32_t bitrate,
                                                                       uint32_t gop);

/** Reads the settings that a profile's audio encoder has now.
 * @param client,profile The client, and the camera's profile from 0.
 * @param[out] encoding Always #ORVA_AUDIO_AAC.
 * @param[out] channels,bitsPerSample The channels of its source, and 8 times that.
 * @param[out] sampleRate,bitrate In Hz and bit/s.
 * @return The @ref onvif_request_statuses "statuses of a request". */
ORVA_API uint32_t ORVA_GET_COMMUNICATION_CLIENT_PROFILE_AUDIO_PROPERTY(void* client, int32_t profile,
                                                                       uint32_t* encoding, uint32_t* channels,
                                                                       uint32_t* bitsPerSample, uint32_t* sampleRate,
                                                                       uint32_t* bitrate);

/** Sets a profile's audio encoder to AAC with these values.
 * @param client,profile The client, and the camera's profile from 0.
 * @param encoding,channels,bitsPerSample No effect.
 * @param sampleRate In Hz, rounded down to whole kHz.
 * @param bitrate In bit/s.
 * @return The @ref onvif_request_statuses "statuses of a request". */
ORVA_API uint32_t ORVA_SET_COMMUNICATION_CLIENT_PROFILE_AUDIO_PROPERTY(void* client, int32_t profile, uint32_t encoding,
                                                                       uint32_t channels, uint32_t bitsPerSample,
                                                                       uint32_t sampleRate, uint32_t bitrate);

/** @} */

/** @name PTZ
 * The number of a preset or tour is its place in the profile's list. The first call that needs this list reads it, and
 * after that only ORVA_GET_COMMUNICATION_CLIENT_PTZ_INFO() does. Where a camera has sorted in a new one, the numbers
 * change then.
 *
 * Moves need 0 for an axis that the camera lacks, but its speed may be any.
 * @{ */

/** What to do with a tour. */
enum {
  ORVA_ONVIF_TOUR_START = 0, /**< Run it. */
  ORVA_ONVIF_TOUR_STOP = 1,  /**< End it. */
  ORVA_ONVIF_TOUR_PAUSE = 2  /**< Interrupt it. */
};

#define ORVA_ONVIF_NO_PRESET 0xFFFFFFFFu /**< In a camera's tour: a spot that is not a preset. */

/** Reads a profile's limits, and its lists of presets and tours anew.
 * @param client,profile The client, and the camera's profile from 0.
 * @param[out] presetCount,tourCount The lengths of the lists.
 * @param[out] minPan,maxPan,minTilt,maxTilt,minZoom,maxZoom The limits of positions; written only if the camera has
 *   absolute moves.
 * @param[out] minPanSpeed,maxPanSpeed,minTiltSpeed,maxTiltSpeed,minZoomSpeed,maxZoomSpeed The limits of speeds; pan
 *   and tilt have the same. All speeds are 0 if the camera has presets, but tells no limits.
 * @param[out] defaultPanSpeed,defaultTiltSpeed,defaultZoomSpeed The camera's default speeds.
 * @return The @ref onvif_request_statuses "statuses of a request". */
ORVA_API uint32_t ORVA_GET_COMMUNICATION_CLIENT_PTZ_INFO(
    void* client, int32_t profile, int32_t* presetCount, int32_t* tourCount, double* minPan, double* maxPan,
    double* minTilt, double* maxTilt, double* minZoom, double* maxZoom, double* minPanSpeed, double* maxPanSpeed,
    double* defaultPanSpeed, double* minTiltSpeed, double* maxTiltSpeed, double* defaultTiltSpeed, double* minZoomSpeed,
    double* maxZoomSpeed, double* defaultZoomSpeed);

/** Stores the present position as home.
 * @param client,profile The client, and the camera's profile from 0.
 * @return The @ref onvif_request_statuses "statuses of a request". */
ORVA_API uint32_t ORVA_SET_COMMUNICATION_CLIENT_PTZ_HOME(void* client, int32_t profile);

/** Stores the present position as a preset.
 * @param client,profile The client, and the camera's profile from 0.
 * @param preset The one to replace; the number after the last adds one.
 * @param name What the camera shows for it. If it is empty, the camera may choose one.
 * @return The @ref onvif_request_statuses "statuses of a request". */
ORVA_API uint32_t ORVA_SET_COMMUNICATION_CLIENT_PTZ_PRESET(void* client, int32_t profile, uint32_t preset,
                                                           const char* name);

/** Reads the name of a preset.
 * @param client,profile The client, and the camera's profile from 0.
 * @param preset From 0.
 * @param[out] name Gets the text; empty when the request fails.
 * @return The @ref onvif_request_statuses "statuses of a request". */
ORVA_API uint32_t ORVA_GET_COMMUNICATION_CLIENT_PTZ_PRESET(void* client, int32_t profile, uint32_t preset,
                                                           char name[ORVA_ONVIF_TEXT_SIZE]);

/** Stores a tour.
 * @param client,profile The client, and the camera's profile from 0.
 * @param tour The one to replace; the number after the last adds one.
 * @param name What the camera shows for it.
 * @param presets For each spot the number of its preset.
 * @param panTiltSpeeds,zoomSpeeds,staySeconds For each spot the speeds on the way there (0 for the camera's
 *   defaults), and how long the camera stays.
 * @param spotCount The entries of each list, 0..#ORVA_ONVIF_MAX_TOUR_SPOTS. With 0 the lists may be null.
 * @return The @ref onvif_request_statuses "statuses of a request". */
ORVA_API uint32_t ORVA_SET_COMMUNICATION_CLIENT_PTZ_TOUR(void* client, int32_t profile, uint32_t tour, const char* name,
                                                         const uint32_t* presets, const double* panTiltSpeeds,
                                                         const double* zoomSpeeds, const double* staySeconds,
                                                         uint32_t spotCount);

/** Reads a tour.
 * @param client,profile The client, and the camera's profile from 0.
 * @param tour From 0.
 * @param[out] name Gets the text; empty when the request fails.
 * @param[out] presets,panTiltSpeeds,zoomSpeeds,staySeconds As for ORVA_SET_COMMUNICATION_CLIENT_PTZ_TOUR(); each
 *   list needs #ORVA_ONVIF_MAX_TOUR_SPOTS entries. A preset may be #ORVA_ONVIF_NO_PRESET.
 * @param[out] spotCount How many are written.
 * @return The @ref onvif_request_statuses "statuses of a request". */
ORVA_API uint32_t ORVA_GET_COMMUNICATION_CLIENT_PTZ_TOUR(void* client, int32_t profile, uint32_t tour,
                                                         char name[ORVA_ONVIF_TEXT_SIZE], uint32_t* presets,
                                                         double* panTiltSpeeds, double* zoomSpeeds, double* staySeconds,
                                                         uint32_t* spotCount);

/** Moves to the home position.
 * @param client,profile The client, and the camera's profile from 0.
 * @param panSpeed,tiltSpeed,zoomSpeed Within the limits of ORVA_GET_COMMUNICATION_CLIENT_PTZ_INFO(); 0 for the
 *   camera's default.
 * @return The @ref onvif_request_statuses "statuses of a request". */
ORVA_API uint32_t ORVA_GOTO_COMMUNICATION_CLIENT_PTZ_HOME(void* client, int32_t profile, double panSpeed,
                                                          double tiltSpeed, double zoomSpeed);

/** Moves to a preset.
 * @param client,profile The client, and the camera's profile from 0.
 * @param preset From 0.
 * @param panSpeed,tiltSpeed,zoomSpeed Within the limits of ORVA_GET_COMMUNICATION_CLIENT_PTZ_INFO(); 0 for the
 *   camera's default.
 * @return The @ref onvif_request_statuses "statuses of a request". */
ORVA_API uint32_t ORVA_GOTO_COMMUNICATION_CLIENT_PTZ_PRESET(void* client, int32_t profile, uint32_t preset,
                                                            double panSpeed, double tiltSpeed, double zoomSpeed);

/** Starts, stops or pauses the profile's tour that was last set or read, else its first.
 * @param client,profile The client, and the camera's profile from 0.
 * @param operation #ORVA_ONVIF_TOUR_START, #ORVA_ONVIF_TOUR_STOP or #ORVA_ONVIF_TOUR_PAUSE.
 * @return The @ref onvif_request_statuses "statuses of a request". */
ORVA_API uint32_t ORVA_GOTO_COMMUNICATION_CLIENT_PTZ_TOUR(void* client, int32_t profile, uint32_t operation);

/** Moves until the next move or stop, or the camera's own time-out.
 * @param client,profile The client, and the camera's profile from 0.
 * @param pan,tilt,zoom Velocities, -1..1.
 * @return The @ref onvif_request_statuses "statuses of a request". */
ORVA_API uint32_t ORVA_MOVE_COMMUNICATION_CLIENT_PTZ_CONTINUOUS(void* client, int32_t profile, double pan, double tilt,
                                                                double zoom);

/** Moves by a distance.
 * @param client,profile The client, and the camera's profile from 0.
 * @param pan,tilt,zoom -1..1.
 * @param panSpeed,tiltSpeed,zoomSpeed Within the limits of ORVA_GET_COMMUNICATION_CLIENT_PTZ_INFO(); 0 for the
 *   camera's default.
 * @return The @ref onvif_request_statuses "statuses of a request". */
ORVA_API uint32_t ORVA_MOVE_COMMUNICATION_CLIENT_PTZ_RELATIVE(void* client, int32_t profile, double pan, double tilt,
                                                              double zoom, double panSpeed, double tiltSpeed,
                                                              double zoomSpeed);

/** Moves to a position.
 * @param client,profile The client, and the camera's profile from 0.
 * @param pan,tilt,zoom Within the limits of ORVA_GET_COMMUNICATION_CLIENT_PTZ_INFO().
 * @param panSpeed,tiltSpeed,zoomSpeed Within the limits of ORVA_GET_COMMUNICATION_CLIENT_PTZ_INFO(); 0 for the
 *   camera's default.
 * @return The @ref onvif_request_statuses "statuses of a request". */
ORVA_API uint32_t ORVA_MOVE_COMMUNICATION_CLIENT_PTZ_ABSOLUTE(void* client, int32_t profile, double pan, double tilt,
                                                              double zoom, double panSpeed, double tiltSpeed,
                                                              double zoomSpeed);

/** Stops all axes.
 * @param client,profile The client, and the camera's profile from 0.
 * @return The @ref onvif_request_statuses "statuses of a request". */
ORVA_API uint32_t ORVA_MOVE_COMMUNICATION_CLIENT_PTZ_STOP(void* client, int32_t profile);

/** @} */

/** @name Custom properties
 * Only an Orva server answers these. They need no start.
 * @{ */

/** Reads a property from the server's #ORVA_ONVIF_GET_PROPERTY_CALLBACK.
 * @param client From ORVA_CREATE_COMMUNICATION_ONVIF_CLIENT().
 * @param name Any text on which both programs agree.
 * @param[out] value Gets the text; empty when the request fails.
 * @return #ORVA_STATUS_FAILED when the device refuses or is silent for 10 s. */
ORVA_API uint32_t ORVA_GET_COMMUNICATION_CLIENT_CUSTOM_PROPERTY(void* client, const char* name,
                                                                char value[ORVA_ONVIF_TEXT_SIZE]);

/** Passes a property to the server's #ORVA_ONVIF_SET_PROPERTY_CALLBACK.
 * @param client From ORVA_CREATE_COMMUNICATION_ONVIF_CLIENT().
 * @param name,value Any texts on which both programs agree.
 * @return #ORVA_STATUS_FAILED when the device refuses or is silent for 10 s. */
ORVA_API uint32_t ORVA_SET_COMMUNICATION_CLIENT_CUSTOM_PROPERTY(void* client, const char* name, const char* value);

/** @} */

#ifdef __cplusplus
}
#endif

#endif
