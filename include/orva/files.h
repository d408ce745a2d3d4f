/* Recorded files. */
#ifndef ORVA_FILES_H
#define ORVA_FILES_H

#include "media.h"

#ifdef __cplusplus
extern "C" {
#endif

/* Opens the files of a synchronized recording, 2 to 16, as a set and returns the formats of the first and the length of
 * the longest; any of these pointers may be null. Each file takes four arguments: const char* fileName, uintptr_t
 * window, uint32_t stretch, uint32_t displayMode. The library has no player yet: the windows and decoderType
 * (ORVA_ENCODER_...) are not used. ORVA_STATUS_END when a file can't be read. */
ORVA_API uint32_t ORVA_OPEN_SYNCHRONIZED_FILE(void** file, uint32_t count, uint32_t decoderType, uint32_t* videoFormat,
                                              uint32_t* width, uint32_t* height, double* frameRate,
                                              uint32_t* audioFormat, uint32_t* channels, uint32_t* bits,
                                              uint32_t* sampleRate, double* seconds, ...);
/* Of one file of the set; 0 for a stream that it doesn't have. */
ORVA_API uint32_t ORVA_GET_SYNCHRONIZED_FILE_INFO(void* file, uint32_t index, uint32_t* videoFourCc, uint32_t* width,
                                                  uint32_t* height, double* frameRate, uint32_t* audioFormat,
                                                  uint32_t* channels, uint32_t* bits, uint32_t* sampleRate);
ORVA_API uint32_t ORVA_DESTROY_FILE(void* file);

#ifdef __cplusplus
}
#endif

#endif
