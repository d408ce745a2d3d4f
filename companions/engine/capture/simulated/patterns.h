// What a scripted card sends: a picture that tells its number and a tone that tells the time.
//
// The top quarter of the picture holds the number as 16 black or white blocks, the lowest bit left. Below lie a red, a
// green and a blue bar, and on them a white square that moves to the right. In the first tenth of each second the lower
// right corner is white and the sound is a loud 1000 Hz, else a soft 250 Hz.
#pragma once

#include "companions/engine/capture/capture.h"

namespace orva::simulated {

class PicturePattern {
 public:
  struct Layout {
    VideoFormat format;
    bool isInterlaced = false, hasStackedFields = false;
    uint32_t ancillaryLines = 0; // in front of a YUY2 picture and part of its height; line n is filled with n + 1
    PictureControls controls;
    bool operator==(const Layout&) const = default;
  };

  void Draw(const Layout& wanted, uint64_t number, double time, uint8_t* frame);

 private:
  // Every row of a picture is put together of these. They are two rows high, which is what 4:2:0 needs.
  enum Strip { Black, White, Bars, StripCount };
  void PaintStrips();
  void DrawField(const RawPicture& field, uint64_t number, uint32_t parity, bool isFlashing) const;
  void Fill(const RawPicture& field, Strip strip, double left, double top, double right, double bottom) const;

  Layout layout;
  std::vector<uint8_t> strips[StripCount];
};

// One second of sound, played round and round.
class TonePattern {
 public:
  explicit TonePattern(const HostPcm& format);
  void Copy(uint64_t firstFrame, size_t frames, uint8_t* to) const;

 private:
  const size_t frameBytes;
  std::vector<uint8_t> second;
};

} // namespace orva::simulated
