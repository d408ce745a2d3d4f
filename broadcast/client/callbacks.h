#pragma once

#include "core/api/host_callback.h"
#include "include/orva/broadcast_client.h"

namespace orva::client {

struct ClientCallbacks : HostCaller<void*>, std::enable_shared_from_this<ClientCallbacks> {
  using HostCaller::HostCaller;

  HostCallback<ORVA_CLIENT_MEDIA_INFO_CALLBACK> mediaInfo;
  HostCallback<ORVA_CLIENT_CONNECTED_CALLBACK> connected;
  HostCallback<ORVA_CLIENT_FAIL_CALLBACK> failed;
  HostCallback<ORVA_CLIENT_FILE_CALLBACK> recordDone, snapshotDone;
  HostCallback<ORVA_CLIENT_RECORD_FAIL_CALLBACK> recordFailed;
  HostCallback<ORVA_CLIENT_IMAGE_CALLBACK> snapshotStream;
  HostCallback<ORVA_CLIENT_REPLY_CALLBACK> visca, pelco;
  HostCallback<ORVA_CLIENT_VIDEO_CALLBACK> video;
  HostCallback<ORVA_CLIENT_3D_CALLBACK> stereoDecoder;
  HostCallback<ORVA_CLIENT_BUFFER_CALLBACK> audio, videoMetadata, audioMetadata, videoDecoder, audioDecoder;
};

} // namespace orva::client
