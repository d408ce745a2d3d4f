/* The library as a whole: log, configuration, version, capabilities and device lists. */
#ifndef ORVA_SYSTEM_H
#define ORVA_SYSTEM_H

#include "common.h"

#ifdef __cplusplus
extern "C" {
#endif

typedef void (*ORVA_DEBUG_FUNCTION)(const char* line);

/* The receiver gets every log line, whatever the debug level; null removes it. */
ORVA_API uint32_t ORVA_REGISTER_EXTERNAL_DEBUG_FUNCTION(ORVA_DEBUG_FUNCTION receiver);
ORVA_API uint32_t ORVA_SET_SYSTEM_DEBUG_LEVEL(uint32_t level);

/* Settings for the whole process; an object reads each when it needs it. The defaults are in brackets.
 *
 *   followsConsole [1]         1: a device with a window rests while the login session is not the active one (logind)
 *   capturesVideo [1]          capture cards deliver frames
 *   capturesAudio [1]          capture cards deliver audio
 *   opensMainStream [1]        devices open the main stream of their own encoder
 *   opensSecondStream [1]      and the second one
 *   noSignalPollTime [3000]    milliseconds between checks of an input without a signal
 *   usesDatabase [0]           1: open the database of recordings, at databasePath or as ORVA.DB3 beside the program
 *   snapshotFlag [0]           passed on to the snapshot writer
 *   prefersNewRenderer [1]     passed on to the displays
 *   usesWallClock [0]          timestamps count from 1601 in local time
 *   fileRendererFlag [1]       passed on to the file writer
 *   networkVariant [1]         which of the two component kinds RTSP servers and clients ask the engine for
 *   playlistDirectory, playlistName   for M3U8 recordings; null or empty: from the file's name
 *   waitsAfterCreate [1]       ORVA_CREATE waits a second for the driver when prefersNewRenderer is 0
 *   signalPollTime [1000]      milliseconds between checks of an input with a signal
 *   usesSoftMatting [0]        chroma keys work by hue, see ORVA_SET_OSD_BUFFER
 *
 * The reserved values have no effect. */
ORVA_API uint32_t ORVA_SET_SYSTEM_CONFIGURATION(
    int32_t followsConsole, int32_t capturesVideo, int32_t capturesAudio, int32_t opensMainStream,
    int32_t opensSecondStream, int32_t noSignalPollTime, int32_t usesDatabase, const char* databasePath,
    int32_t snapshotFlag, int32_t prefersNewRenderer, int32_t usesWallClock, int32_t fileRendererFlag,
    int32_t networkVariant, const char* playlistDirectory, const char* playlistName, int32_t reservedCr,
    int32_t waitsAfterCreate, int32_t reservedVr, int32_t reservedVm, int32_t reservedSg, int32_t signalPollTime,
    int32_t usesSoftMatting, int32_t reservedSn, int32_t reserved1, int32_t reserved2);

/* The last two numbers of the version 1.1.0.x.y; either pointer may be null. */
ORVA_API uint32_t ORVA_GET_VERSION(uint32_t* first, uint32_t* second);

/* Vendors: 0 software, 2 Intel, 3 AMD, 4 NVIDIA CUDA, 5 NVIDIA NVENC.
 * Codecs: 0 H.264, 1 MPEG-2, 2 H.264 3D, 3 H.264 VC, 5 H.265, 6 AV1.
 * ORVA_STATUS_SUCCESS when that vendor's encoder (decoder) takes the codec, else ORVA_STATUS_NOT_SUPPORTED. */
ORVA_API uint32_t ORVA_QUERY_ENCODER_TYPE_CAP(uint32_t card, uint32_t vendor, uint32_t codec, uint32_t value);
ORVA_API uint32_t ORVA_QUERY_DECODER_TYPE_CAP(uint32_t card, uint32_t vendor, uint32_t codec, uint32_t value);
/* How many encoders of a vendor are in use, on one card for vendors 3, 4 and 5. */
ORVA_API uint32_t ORVA_QUERY_ENCODER_STATUS(uint32_t card, uint32_t vendor, uint32_t* count);

/* Fills up to four lists with names that the library owns: video devices, audio devices, devices with an encoder of
 * their own, others. Each count holds the list's capacity on entry and the number found on return; any pointer may be
 * null. mode: 0 names only, 1 only devices that respond. */
ORVA_API uint32_t ORVA_DEVICE_ENUMERATION(const char** videoDevices, uint32_t* videoCount, const char** audioDevices,
                                          uint32_t* audioCount, const char** encoderDevices, uint32_t* encoderCount,
                                          const char** otherDevices, uint32_t* otherCount, uint32_t mode);
/* Splits entry `index` of a table of 64-bit values; either result may be null. */
ORVA_API uint32_t ORVA_GET_DEVICE_ENUMERATION_ITEM_INFO(uint32_t index, const void* table, uint32_t* high,
                                                        uint32_t* low);
ORVA_API uint32_t ORVA_SET_DEFAULT_CUSTOM_DEVICE(uint32_t first, uint32_t second);

#ifdef __cplusplus
}
#endif

#endif
