/* What the examples do about a call that fails. */
#pragma once

#include <orva.h>

#include <stdio.h>
#include <stdlib.h>

static void Check(uint32_t status, const char* step) {
  if (status == ORVA_STATUS_SUCCESS) return;
  fprintf(stderr, "\n%s failed with status %u (ORVA_LOG=1 shows why)\n", step, status);
  exit(EXIT_FAILURE);
}
