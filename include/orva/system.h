/** @file
 * The library as a whole: log, configuration, version, capabilities and device lists. */
#ifndef ORVA_SYSTEM_H
#define ORVA_SYSTEM_H

#include "media.h"

#ifdef __cplusplus
extern "C" {
#endif

/** @name The log
 * It has a line for most calls and says why one has failed. With a receiver, every line goes there and nowhere else
 * until the process exits. Without one it goes to standard error if the environment variable `ORVA_LOG` is set, to any
 * value, when the library is loaded, and the debug level is #ORVA_DEBUG_ON.
 * @{ */

/** Debug levels. Mind that 0 means on. */
enum {
  ORVA_DEBUG_ON = 0, /**< the default */
  ORVA_DEBUG_OFF = 1 /**< as is every other value */
};

/** Receives a line of the log: on the thread that calls the library, or on one of the library for what its own threads
 * write. These wait for it 0.2 s at most, so that it may need a thread of yours there, such as that of a window. The
 * library may hold locks meanwhile. So the receiver must not call it, and on a thread of yours not wait for another
 * one that does.
 * @param line Begins with "[OV] " and ends with a newline; 2047 bytes at most. Valid until the function returns. */
typedef void (*ORVA_DEBUG_FUNCTION)(const char* line);

/** Sets the receiver of the log. It gets every line, whatever the debug level.
 * @param receiver Null removes it.
 * @return Always 0. */
ORVA_API uint32_t ORVA_REGISTER_EXTERNAL_DEBUG_FUNCTION(ORVA_DEBUG_FUNCTION receiver);

/** Switches the log on standard error on or off. There are no degrees, and a receiver is not affected.
 * @param level #ORVA_DEBUG_ON, which is 0, or #ORVA_DEBUG_OFF.
 * @return Always 0. */
ORVA_API uint32_t ORVA_SET_SYSTEM_DEBUG_LEVEL(uint32_t level);

/** @} */

/** @name Configuration and version
 * @{ */

/** Sets all 25 values of the configuration, for the whole process. An object reads each when it needs it, so set
 * them before creating any. There is no getter and no value that keeps a setting. The defaults stand in brackets
 * below; as a call they are:
 * @code
 *     ORVA_SET_SYSTEM_CONFIGURATION(1, 1, 1, 1, 1, 3000, 0, NULL, 0, 1, 0, 1, 1, NULL, NULL, 0, 1, 0, 0, 0, 1000,
 *                                   0, 0, 0, 0);
 * @endcode
 * @param followsConsole [1] 1: a device with a window ends its recordings and rests while the login session is not
 *   the active one (logind).
 * @param capturesVideo [1] 0: capture cards that are opened from now on deliver no raw frames. Not for cameras and
 *   the desktop.
 * @param capturesAudio [1] 0: they deliver no audio of their own. Not for cameras and sound cards.
 * @param opensMainStream [1] 0: they don't open the main stream of their own encoder.
 * @param opensSecondStream [1] 0: they don't open its second stream.
 * @param noSignalPollTime [3000] Milliseconds between checks of a capture card's input that has no signal; 10 at
 *   least. Cameras, sound cards and the desktop are always checked every 100.
 * @param usesDatabase [0] 1: numbered .JUX recordings are entered in a database, see jux.h. It is opened with the
 *   first object that needs it.
 * @param databasePath [null] The file of that database; null or empty: ORVA.DB3 beside your program. It is
 *   copied.
 * @param reservedBs [0] No effect.
 * @param prefersNewRenderer [1] No effect on displays, as there is one renderer; but see `waitsAfterCreate`.
 * @param usesWallClock [0] 1: the times of a device's frames and audio, and the time that stands for "now" in
 *   feeding calls, count from 1 January 1601 in local time. 0: those of a device count from the start of its run,
 *   and "now" is the machine's monotonic clock.
 * @param reservedFr [1] No effect.
 * @param networkVariant [1] Any other value than 1 keeps the side data of an RTSP stream from the client's metadata
 *   callbacks. No effect on servers.
 * @param playlistDirectory [null] Where M3U8 recordings put their segments, and where the player and the editing
 *   calls look for them. A relative path lies below the playlist's directory; null or empty: in that directory
 *   itself. It is copied.
 * @param playlistName [null] Those segments are called NAME_NUMBER.ts; null or empty: NAME is that of the playlist.
 *   It is copied.
 * @param reservedCr [0] No effect.
 * @param waitsAfterCreate [1] 1: ORVA_CREATE() waits a second for the driver, but only when `prefersNewRenderer` is
 *   0.
 * @param reservedVr,reservedVm,reservedSg [0] No effect.
 * @param signalPollTime [1000] Milliseconds between checks of a capture card's input that has a signal; 10 at
 *   least. Cameras, sound cards and the desktop are always checked every 1000.
 * @param usesSoftMatting [0] 1: chroma keys work by hue and with soft edges, see ORVA_SET_OSD_BUFFER().
 * @param reservedSn,reserved1,reserved2 [0] No effect.
 * @return Always 0. */
ORVA_API uint32_t ORVA_SET_SYSTEM_CONFIGURATION(
    int32_t followsConsole, int32_t capturesVideo, int32_t capturesAudio, int32_t opensMainStream,
    int32_t opensSecondStream, int32_t noSignalPollTime, int32_t usesDatabase, const char* databasePath,
    int32_t reservedBs, int32_t prefersNewRenderer, int32_t usesWallClock, int32_t reservedFr, int32_t networkVariant,
    const char* playlistDirectory, const char* playlistName, int32_t reservedCr, int32_t waitsAfterCreate,
    int32_t reservedVr, int32_t reservedVm, int32_t reservedSg, int32_t signalPollTime, int32_t usesSoftMatting,
    int32_t reservedSn, int32_t reserved1, int32_t reserved2);

/** Gives the last two numbers of the version 1.1.0.x.y.
 * @param[out] first,second x and y; either may be null.
 * @return Always 0. */
ORVA_API uint32_t ORVA_GET_VERSION(uint32_t* first, uint32_t* second);

/** @} */

/** @name Graphics cards
 * These paths have never run on real hardware.
 * @{ */

/** Asks whether a vendor's encoder takes a codec, by opening a small one on the card. The answer is not exact in two
 * cases. For #ORVA_ENCODER_SOFTWARE it is yes only for H.264, although H.265, AV1 and MPEG-2 always work too. For
 * #ORVA_ENCODER_INTEL it is no for AV1, and that of H.264 for every other codec, even for #ORVA_VIDEO_H264_3D,
 * which is encoded without a card.
 * @param card Which of the vendor's cards, from 0.
 * @param vendor An `ORVA_ENCODER_` value.
 * @param codec An `ORVA_VIDEO_` value.
 * @param reserved No effect.
 * @return 0 for yes, #ORVA_STATUS_NOT_SUPPORTED for no. */
ORVA_API uint32_t ORVA_QUERY_ENCODER_TYPE_CAP(uint32_t card, uint32_t vendor, uint32_t codec, uint32_t reserved);

/** Asks whether a vendor's decoder takes a codec. The answer is inferred from the card's encoder, so a card that
 * only decodes gets a no; and the two inexact cases of ORVA_QUERY_ENCODER_TYPE_CAP() hold here too.
 * @param card,vendor,codec,reserved As there.
 * @return As there. */
ORVA_API uint32_t ORVA_QUERY_DECODER_TYPE_CAP(uint32_t card, uint32_t vendor, uint32_t codec, uint32_t reserved);

/** Counts the video encoders of a vendor that this process has open.
 * @param card 0..15 for AMD and NVIDIA, which are counted by card; otherwise not used.
 * @param vendor An `ORVA_ENCODER_` value.
 * @param[out] count 0 for #ORVA_ENCODER_DEVICE and for an unknown vendor.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_QUERY_ENCODER_STATUS(uint32_t card, uint32_t vendor, uint32_t* count);

/** @} */

/** @name Devices
 * @{ */

/** What ORVA_DEVICE_ENUMERATION() lists. */
enum {
  ORVA_DEVICES_KNOWN = 0,     /**< all that the machine has, also those that don't respond */
  ORVA_DEVICES_RESPONDING = 1 /**< only devices that respond now */
};

/** Lists the names that ORVA_CREATE() can open. The machine's cameras appear as one "CAMERA" and its sound cards as
 * one "SOUNDCARD"; ORVA_CAMERA_ENUMERATION() and ORVA_SOUNDCARD_ENUMERATION() list them singly. The library owns
 * the names, which stay valid until the process ends. Any pointer may be null; a list is filled only if its count
 * is given.
 * @param[out] videoDevices Devices that deliver frames, "DESKTOP" among them.
 * @param[out] audioDevices Capture cards with audio, and "SOUNDCARD".
 * @param[out] encoderDevices Capture cards with an encoder of their own.
 * @param[out] otherDevices "KVM" and "HID".
 * @param[in,out] videoCount,audioCount,encoderCount,otherCount On entry how many pointers the list holds; on return
 *   the number of devices found, which may be higher.
 * @param mode #ORVA_DEVICES_KNOWN or #ORVA_DEVICES_RESPONDING.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_DEVICE_ENUMERATION(const char** videoDevices, uint32_t* videoCount, const char** audioDevices,
                                          uint32_t* audioCount, const char** encoderDevices, uint32_t* encoderCount,
                                          const char** otherDevices, uint32_t* otherCount, uint32_t mode);

/** Splits an entry of a table of 64-bit values, for programs whose language has no such type.
 * @param index Of the entry, from 0. It is not checked against the table's size.
 * @param table Your table.
 * @param[out] high,low The upper and the lower 32 bits; either may be null.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_GET_DEVICE_ENUMERATION_ITEM_INFO(uint32_t index, const void* table, uint32_t* high,
                                                        uint32_t* low);

/** Has no effect here. It chooses among the drivers of capture cards, and the library drives none.
 * @param reserved1,reserved2 No effect.
 * @return Always 0. */
ORVA_API uint32_t ORVA_SET_DEFAULT_CUSTOM_DEVICE(uint32_t reserved1, uint32_t reserved2);

/** @} */

#ifdef __cplusplus
}
#endif

#endif
