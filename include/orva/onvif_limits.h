/** @file
 * The limits that the ONVIF server and client share; see onvif.h. */
#ifndef ORVA_ONVIF_LIMITS_H
#define ORVA_ONVIF_LIMITS_H

#include "common.h"

#ifdef __cplusplus
extern "C" {
#endif

/** Sizes of ONVIF's texts and lists. */
enum {
  ORVA_ONVIF_TEXT_SIZE = 1024,     /**< Bytes of every text buffer; a longer text is cut. */
  ORVA_ONVIF_MAX_RESOLUTIONS = 16, /**< Entries of a list of widths or heights. */
  ORVA_ONVIF_MAX_TOUR_SPOTS = 64,  /**< Entries of each list of a tour. */
  ORVA_ONVIF_MAX_PRESETS = 16,     /**< Presets of each profile of a server. */
  ORVA_ONVIF_MAX_TOURS = 16        /**< Tours of each profile of a server. */
};

#ifdef __cplusplus
}
#endif

#endif
