/** @file
 * Types and status codes that every area uses. See also the @ref conventions. */
#ifndef ORVA_COMMON_H
#define ORVA_COMMON_H

#include <stdint.h>
#ifndef __cplusplus
#include <uchar.h>
#endif

/** Marks a function that the library exports. */
#if defined(ORVA_BUILDING)
#define ORVA_API __attribute__((visibility("default")))
#else
#define ORVA_API
#endif

/** What functions return. */
enum {
  ORVA_STATUS_SUCCESS = 0,           /**< done */
  ORVA_STATUS_FAILED = 1,            /**< a codec, device or system call failed */
  ORVA_STATUS_NO_MEMORY = 2,         /**< memory or a thread could not be had */
  ORVA_STATUS_END = 3,               /**< end of an enumeration, or a component could not be created */
  ORVA_STATUS_NOT_USABLE = 4,        /**< not open, not started, or the object lacks that part */
  ORVA_STATUS_INVALID_ARGUMENT = 5,  /**< also a handle that is null, destroyed or of another kind */
  ORVA_STATUS_NOT_SUPPORTED = 6,     /**< a valid request that this format, device or machine can't serve */
  ORVA_STATUS_TIMED_OUT = 7,         /**< the wait ended before the work did */
  ORVA_STATUS_CLIP_REJECTED = 8,     /**< an animation clip was not accepted */
  ORVA_STATUS_NO_FORMAT = 9,         /**< the source is not running, or has no format yet */
  ORVA_STATUS_BUFFER_TOO_SMALL = 10, /**< the needed size is written back */
  ORVA_STATUS_WRONG_STATE = 11,      /**< not possible in the object's present state, or from this callback */
  ORVA_STATUS_NO_WRITER = 12,        /**< a file could not be created */
  ORVA_STATUS_REFUSED = 13,          /**< a peer or a sender has turned the request down */
  ORVA_STATUS_ALREADY_DONE = 14,     /**< there was nothing left to do */
  ORVA_STATUS_ALREADY_LOCKED = 15,   /**< the newest frame or audio block was handed out before */
  ORVA_STATUS_NO_ENCODER = 16        /**< an encoder could not be created */
};

#endif
