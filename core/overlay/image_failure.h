// These functions log the reasons why an image file is not loaded.
#pragma once

#include "companions/images/images.h"
#include "core/api/failure.h"

namespace orva {

// The caller picks the status, and `result` only picks the message, so both must come from the
// same failed load.
inline Status FailToLoad(Status failure, const std::string& fileName, images::Result result) {
  if (result == images::Result::TooLarge) return Fail(failure, "the image %s is too large", fileName);
  if (result == images::Result::UnsupportedDepth)
    return Fail(failure, "the image %s has a bit depth or layout that is not supported", fileName);
  // Every other result ends here, even Loaded, so a caller must rule out success first.
  return Fail(failure, "the image %s can't be read: %s", fileName, WhyUnreadable(fileName));
}

inline Status FailOnImageType(Status failure, const char* fileName) {
  return Fail(failure, "the extension of \"%s\" is not that of a supported image type", fileName);
}

} // namespace orva
