#pragma once

#include "companions/http_client/download.h"
#include "engine/network/source/input.h"

namespace orva::source {

struct LoadedPlaylist {
  std::string text, url; // the latter is where redirects have led to
  std::shared_ptr<http_client::DownloadSession> session;
};

// This input has the streams of HTTP live streaming. Its renditions load themselves, up to half a minute ahead.
std::unique_ptr<NetworkInput> MakeHlsInput(const InputRequest& request, LoadedPlaylist playlist);

} // namespace orva::source
