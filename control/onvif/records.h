// These records are a camera's sources, encoders and profiles as the host sees them: the server's are set by the host,
// the client's are read from the camera.
#pragma once

#include "companions/onvif/client.h"
#include "core/api/export.h"
#include "include/orva/media.h"

namespace orva {

class CAVCommunicationBase : public HandleObject {
 public:
  struct Setting {
    uint32_t minimum = 0, maximum = 0, current = 0;
  };

  struct COM_VID_SRC_INFO {
    uint32_t width = 0, height = 0, frameRate = 0;
  };

  struct COM_AUD_SRC_INFO {
    uint32_t channels = 0, bitsPerSample = 0, sampleRate = 0; // kHz
  };

  struct COM_VID_ENC_OPTION {
    uint32_t encoding = ORVA_VIDEO_H264;
    std::vector<onvif::Resolution> resolutions;
    onvif::Resolution resolution; // the current one
    Setting frameRate, mode{1, 1, 1}, quality, bitrate, gop;
  };

  struct COM_AUD_ENC_OPTION {
    uint32_t encoding = ORVA_AUDIO_AAC;
    uint32_t channels = 0, bitsPerSample = 0, sampleRate = 0; // kHz
    Setting bitrate;
  };

  // A server's encoder is one option set; a camera's has one for each encoding.
  struct COM_VID_ENC_INFO {
    onvif::Reported<COM_VID_ENC_OPTION> options;
  };

  struct COM_AUD_ENC_INFO {
    onvif::Reported<COM_AUD_ENC_OPTION> options;
  };

  struct COM_PROFILE_INFO {
    std::optional<std::string> streamUri;
    uint32_t videoSource = 0, audioSource = 0, videoEncoder = 0, audioEncoder = 0; // indexes
  };

 protected:
  ~CAVCommunicationBase() = default;
};

} // namespace orva
