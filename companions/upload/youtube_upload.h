// Uploads a video by the resumable upload protocol of the YouTube Data API v3. The video is private.
#pragma once

#include <functional>
#include <string>

namespace orva::upload {

struct Video {
  std::string fileName, accessToken, title;
};

// On the calling thread. `report` gets the share of the file that has been sent. False with a log line.
bool UploadToYoutube(const Video& video, const std::function<void(double)>& report);

} // namespace orva::upload
