// Uploads a video by the resumable upload protocol of the YouTube Data API v3. The video is private.
#pragma once

#include <functional>
#include <string>

namespace orva::upload {

struct Video {
  std::string fileName, accessToken, title;
};

// Uploads on the calling thread. `report` gets the share of the file that has been sent. Returns false, with a log
// line, when the upload fails.
bool UploadToYoutube(const Video& video, const std::function<void(double)>& report);

} // namespace orva::upload
