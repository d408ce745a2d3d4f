// This is the conversion for which the medical companion needs the engine.
#pragma once

#include "companions/medical/medical.h"

namespace orva {

// Wraps the file as it is. `progress` gets 0 to 1.
medical::Result ConvertMp4ToDicom(const std::string& mp4Path, const std::string& path,
                                  const std::function<void(double)>& progress);

} // namespace orva
