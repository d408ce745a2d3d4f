#include "engine/syntax/unit_editor.h"

#include <gtest/gtest.h>

namespace orva {
namespace {

// The header of a slice says where its data begins. In a damaged file that is behind its end.
TEST(UnitEditor, APlaceBehindTheEndIsReached) {
  const uint8_t unit[] = {0x26, 1, 0xAB};
  std::vector<uint8_t> out;
  UnitEditor editor(unit, /*headerBytes=*/2, out);
  editor.CopyTo(4);
  editor.SkipTo(8);
  editor.CopyTo(12);
  editor.SkipTo(24);
  editor.CopyAlignedData();
  EXPECT_EQ(out, std::vector<uint8_t>{0xA0});
}

} // namespace
} // namespace orva
