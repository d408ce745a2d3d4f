// The test signal of a scripted card has frames that show their number, and a tone that marks the seconds.
//
// The top quarter of a frame holds the number as 16 black or white blocks, lowest bit left. Below are a red, a green
// and a blue bar, and on them a white square that moves to the right. In the first tenth of each second the lower right
// corner is white and the audio is a loud 1000 Hz tone, otherwise a soft one of 250 Hz.
#pragma once

#include "engine/capture/capture.h"

namespace orva::simulated {

class VideoPattern {
 public:
  struct Layout {
    FrameFormat format;
    bool isInterlaced = false, hasStackedFields = false;
    uint32_t ancillaryLines = 0; // in front of a YUY2 frame and part of its height; line n is filled with n + 1
    PictureControls controls;
    bool operator==(const Layout&) const = default;
  };

  void Draw(const Layout& wanted, uint64_t number, double time, uint8_t* frame);

 private:
  // Every row of a frame is put together of these. They are two rows high, which is what 4:2:0 needs.
  enum Strip { Black, White, Bars, StripCount };
  void PaintStrips();
  void DrawField(const LibavFrame& field, uint64_t number, uint32_t parity, bool isFlashing) const;
  void Fill(const LibavFrame& field, Strip strip, double left, double top, double right, double bottom) const;

  Layout layout;
  std::vector<uint8_t> strips[StripCount];
};

// A TonePattern is one second of audio, which is played round and round.
class TonePattern {
 public:
  explicit TonePattern(const PcmFormat& format);
  void Copy(uint64_t firstFrame, size_t frames, uint8_t* to) const;

 private:
  const size_t frameBytes;
  std::vector<uint8_t> second;
};

} // namespace orva::simulated
