// BoardEncoder keeps the settings of the streams that a card encodes itself, and sends them to the card. The device
// lock guards it.
#pragma once

#include "core/api/status.h"
#include "core/encoder_settings.h"
#include "device/hardware/card.h"

namespace orva::device {

class BoardEncoder {
 public:
  void Preset(const Model& model);

  static bool IsStream(const Model& model, uint32_t stream);
  EncoderSettings Settings(uint32_t stream) const { return streams[stream].GetVideoSettings(); }
  // `input` is the size of the live format. The extended form also has the values that few hosts set.
  Status Set(const Hardware& parts, Size input, uint32_t stream, const EncoderSettings& values, bool isExtended);

  // The input has a new format. False means that the card refuses it.
  bool SetFormat(const Hardware& parts, Size input, double frameRate) const;

 private:
  std::array<CheckedEncoderSettings, StreamCount> streams;
};

// The function works out the size of a stream with these settings, and logs it with `purpose`.
Size SizeOfStream(const Model& model, uint32_t stream, Size input, const EncoderSettings& settings,
                  const char* purpose);
// A card's second stream starts at half the size.
constexpr uint32_t PresetScale(uint32_t stream) { return stream == 0 ? 0 : 2; }

} // namespace orva::device
