// Some cards take a data file byte by byte through their properties.
//
// A file begins with the sixteen bytes 00 11 22 ... FF. The rest is the data with its two halves exchanged, the longer
// one first in the file, and each half combined by exclusive-or with a mask of its own.
#pragma once

#include "core/api/status.h"
#include "device/hardware/card.h"

namespace orva::device {

inline constexpr uint8_t FirstPartMask = 0x5A, SecondPartMask = 0xA5;

bool IsUpload(const Hardware& parts, uint32_t property);
Status UploadDataFile(EngineHandle video, uint32_t property, const char* path);

} // namespace orva::device
