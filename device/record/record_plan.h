// RecordPlan: what a recording will be. It is worked out at the start from the source, the channel's settings and the
// host's request.
#pragma once

#include "core/encoder_settings.h"
#include "core/record/file_sink.h"
#include "device/pipeline/sample_paths.h"

namespace orva::device {

struct RecordPlan {
  uint32_t flags = 0;
  StreamFormat format;     // zeros for a stream that is left out
  EncoderSettings encoder; // its crop is the one in force
  uint32_t audioFormat = 0, audioBitRate = 0;
  double shape = 0;        // of what is encoded, as it is to be seen: width by height
  uint32_t sourceRate = 0; // frames a second, before the encoder leaves any out
  bool isFromRgb = false;
  std::optional<ColorMetadata> colorMetadata;

  bool IsOnBoard() const { return encoder.type == uint32_t(EncoderType::Device); }
  PcmFormat Audio() const { return {format.channels, format.bitsPerSample, format.sampleRate}; }
};

// The result is empty when the crop is not inside the frame. `onBoard` are the settings of the channel's stream of the
// card.
std::optional<RecordPlan> PlanRecord(const PathSetup& source, uint32_t channel,
                                     const CheckedEncoderSettings& channelSettings, const EncoderSettings& onBoard,
                                     uint32_t flags);

// These are the channel's settings, with the type and format that its frames will really be encoded with.
EncoderSettings EncoderInForce(const Hardware& parts, uint32_t channel, const CheckedEncoderSettings& channelSettings);

ColorMetadata ReadColorMetadata(EngineHandle video);

} // namespace orva::device
