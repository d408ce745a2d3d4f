/** @file
 * ONVIF: a server that makes your program a network camera (onvif_server.h), a client for other cameras
 * (onvif_client.h), and a scanner that finds them.
 *
 * A server or client that is given no account uses the default one: the environment variables `ORVA_ONVIF_USER` and
 * `ORVA_ONVIF_PASSWORD`, each "kiwi" when it is not set. Give every server that others can reach an account of its
 * own.
 *
 * Indexes and numbers count from 0; one that is out of range gives #ORVA_STATUS_INVALID_ARGUMENT. Results may be
 * null unless stated. Bit rates are in bit/s (ONVIF carries whole kbit/s), frame rates in frames a second, a GOP in
 * frames; quality is on the device's own scale. `mode` is the rate-control mode, which ONVIF does not carry.
 * Velocities and distances of PTZ moves are -1 to 1 (left to right, down to up, out to in); positions and speeds
 * have the device's limits. PTZ values travel in single precision and must be finite, else the call gives
 * #ORVA_STATUS_INVALID_ARGUMENT. */
#ifndef ORVA_ONVIF_H
#define ORVA_ONVIF_H

#include "common.h"
#include "media.h"
#include "onvif_client.h"
#include "onvif_server.h"

#ifdef __cplusplus
extern "C" {
#endif

/** @name Scanner
 * The scanner ("emulator") finds the cameras on the local IPv4 networks with WS-Discovery.
 * @{ */

/** Reports the end of a scan, three seconds after its start, on the scanner's own thread.
 * @param scanner Where it comes from.
 * @param deviceCount How many cameras have answered.
 * @param user As registered. */
typedef void (*ORVA_ONVIF_SCAN_DONE_CALLBACK)(void* scanner, int32_t deviceCount, void* user);

/** Creates a scanner.
 * @param[out] scanner The new handle, for ORVA_DESTROY_COMMUNICATION_EMULATOR().
 * @param reserved Only goes to the log: discovery always uses UDP port 3702.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_CREATE_COMMUNICATION_ONVIF_EMULATOR(void** scanner, uint32_t reserved);

/** Ends a running scan and frees the scanner.
 * @param scanner From ORVA_CREATE_COMMUNICATION_ONVIF_EMULATOR().
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_DESTROY_COMMUNICATION_EMULATOR(void* scanner);

/** Begins a scan, and returns at once. It ends a running scan and forgets the results of the last.
 * @param scanner From ORVA_CREATE_COMMUNICATION_ONVIF_EMULATOR().
 * @return #ORVA_STATUS_FAILED when no adapter takes a multicast probe. */
ORVA_API uint32_t ORVA_START_COMMUNICATION_EMULATOR(void* scanner);

/** Ends a running scan without its callback, and forgets the results.
 * @param scanner From ORVA_CREATE_COMMUNICATION_ONVIF_EMULATOR().
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_STOP_COMMUNICATION_EMULATOR(void* scanner);

/** Registers for the end of each scan.
 * @param scanner From ORVA_CREATE_COMMUNICATION_ONVIF_EMULATOR().
 * @param callback,user The callback, or null for none, and its last argument.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_COMMUNICATION_EMULATOR_SCAN_DONE_CALLBACK(void* scanner,
                                                                          ORVA_ONVIF_SCAN_DONE_CALLBACK callback,
                                                                          void* user);

/** Describes a camera that the scan has found. It needs all three results; the texts are valid until the next start,
 * stop or destroy.
 * @param scanner From ORVA_CREATE_COMMUNICATION_ONVIF_EMULATOR().
 * @param index Below the callback's `deviceCount`.
 * @param[out] serviceUrl The address for ORVA_CREATE_COMMUNICATION_ONVIF_CLIENT().
 * @param[out] port The TCP port of that address.
 * @param[out] name What the camera calls itself.
 * @return #ORVA_STATUS_WRONG_STATE when no scan has finished. */
ORVA_API uint32_t ORVA_GET_COMMUNICATION_EMULATOR_SERVER_INFO(void* scanner, int32_t index, const char** serviceUrl,
                                                              uint32_t* port, const char** name);

/** @} */

#ifdef __cplusplus
}
#endif

#endif
