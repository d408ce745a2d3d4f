/* All examples share these names for common arguments, and what they do about a call that fails. */
#pragma once

#include <orva.h>

#include <stdio.h>
#include <stdlib.h>

enum { NO_WINDOW = 0, NO_STRETCH = 0, SQUARE_PIXELS = 0, RESERVED = 0 };
enum { WAIT = 0, LONGEST_WAIT = 30000 }; /* arguments for `noWait` and `milliseconds` */
enum { QUALITY = 8000 };                 /* the quality for ORVA_QUALITY_BEST; a constant bit rate ignores it */

static void Check(uint32_t status, const char* step) {
  if (status == ORVA_STATUS_SUCCESS) return;
  fprintf(stderr, "\n%s failed with status %u (ORVA_LOG=1 shows why)\n", step, status);
  exit(EXIT_FAILURE);
}
