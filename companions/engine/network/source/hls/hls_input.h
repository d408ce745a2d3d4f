#pragma once

#include "companions/engine/network/source/input.h"
#include "companions/http_client/download.h"

namespace orva::source {

struct LoadedPlaylist {
  std::string text, url; // the latter is where redirects have led to
  std::shared_ptr<http_client::DownloadSession> session;
};

// This input has the streams of HTTP live streaming. Its renditions load themselves, up to half a minute ahead.
std::unique_ptr<NetworkInput> MakeHlsInput(const InputRequest& request, LoadedPlaylist playlist);

} // namespace orva::source
