#include "engine/syntax/frame_check.h"

namespace orva {
namespace {

// A picture of MPEG-2 has a slice or more in each row of blocks, and none that lies in two rows. So a hole shows,
// unless it is inside of one slice.
class Mpeg2FrameCheck final : public FrameCheck {
 public:
  Result Look(Bytes packet) override {
    enum : uint8_t { Picture = 0, LastSlice = 0xAF, Sequence = 0xB3, Extension = 0xB5 };
    enum : uint8_t { SequenceExtension = 1, PictureExtension = 8 };
    int row = 0, lastRow = 0; // of the picture
    bool hasHole = false;
    for (Bytes unit = NextUnit(packet); !unit.empty(); unit = NextUnit(packet)) {
      const uint8_t extension = unit[0] == Extension && unit.size() > 3 ? unit[1] >> 4 : 0;
      if (unit[0] == Sequence && unit.size() > 3) height = (unit[2] & 15) << 8 | unit[3];
      if (extension == SequenceExtension) CountRows((unit[2] & 8) != 0);
      if (extension == PictureExtension) lastRow = (unit[3] & 3) == 3 ? rows : rows / 2; // or else it is a field
      if (unit[0] == Picture) hasHole |= row != lastRow, row = lastRow = 0;
      if (unit[0] == Picture || unit[0] > LastSlice) continue;
      hasHole |= unit[0] != row && unit[0] != row + 1;
      row = unit[0];
    }
    if (!rows) return Result::Unknown;
    return hasHole || row != lastRow ? Result::Damaged : Result::Whole;
  }

 private:
  // Very high pictures have more rows than the start codes can name.
  void CountRows(bool isProgressive) {
    constexpr int MostNamed = 175;
    rows = isProgressive ? (height + 15) / 16 : (height + 31) / 32 * 2;
    if (rows > MostNamed) rows = 0;
  }

  int height = 0;
  int rows = 0; // of a whole frame; 0: this is MPEG-1, or not known
};

} // namespace

std::unique_ptr<FrameCheck> CheckMpeg2Frames() { return std::make_unique<Mpeg2FrameCheck>(); }

} // namespace orva
