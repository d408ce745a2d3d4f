// This is the conversion for which the medical companion needs the engine.
#pragma once

#include "companions/medical/dicom_files.h"

namespace orva {

// Wraps the file as it is. `progress` gets 0 to 1.
medical::Result ConvertMp4ToDicom(const std::string& mp4Path, const std::string& path,
                                  const std::function<void(double)>& progress);

// Renders one frame of an image or a video. It has the size that the file states; a video that players turn is turned.
medical::Result RenderDicomFrame(const std::string& path, uint32_t frame, medical::Image* bgr);

} // namespace orva
