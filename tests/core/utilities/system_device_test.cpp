/*
 * Covers three unrelated helpers: switching USB devices, listing sound renderers and mapping
 * points between quadrilaterals. The device test points the library at a made-up tree of ports and
 * judges the calls by their results and by the authorized files in that tree.
 */
#include "companions/device_control/device_control.h"
#include "include/orva/utilities.h"
#include "tests/support/temporary_directory.h"

#include <gtest/gtest.h>

#include <cmath>

namespace orva::test {
namespace {

TEST(HardwareDevice, OnlyTheDevicesAskedForAreSwitched) {
  const TemporaryDirectory directory;
  usbDeviceDirectory = directory.Path();
  // Two devices share their ids, and one name is the beginning of another, so a name has to match
  // as a whole.
  const std::string devices[][4] = {
      {"1-1", "1a2b", "0001", "Camera"}, {"1-2", "1a2b", "0001", "Camera 2"}, {"1-3", "1a2b", "0002", ""}};
  for (const auto& [port, vendor, product, name] : devices) {
    std::filesystem::create_directory(directory.File(port));
    directory.Write(port + "/idVendor", vendor + "\n"), directory.Write(port + "/idProduct", product + "\n");
    directory.Write(port + "/product", name + "\n"), directory.Write(port + "/authorized", "1");
  }
  const auto states = [&] {
    std::string text;
    for (const auto& device : devices) text += char(ReadFile(directory.File(device[0] + "/authorized")).at(0));
    return text;
  };
  EXPECT_EQ(ORVA_SYSTEM_DISABLE_HARDWARE_DEVICE(0x1A2B, 1, nullptr), 0u);
  EXPECT_EQ(states(), "001");
  EXPECT_EQ(ORVA_SYSTEM_ENABLE_HARDWARE_DEVICE(0x1A2B, 1, "Camera"), 0u); // the name goes before the ids
  EXPECT_EQ(ORVA_SYSTEM_DISABLE_HARDWARE_DEVICE(0x1A2B, 2, ""), 1u);
  // A name is compared and not followed as a path: port 1-3 must still read 1 at the end.
  EXPECT_EQ(ORVA_SYSTEM_DISABLE_HARDWARE_DEVICE(0, 0, "../1-3"), 1u);
  EXPECT_EQ(ORVA_SYSTEM_ENABLE_HARDWARE_DEVICE(0x1A2B, 3, nullptr), 1u);
  EXPECT_EQ(ORVA_SYSTEM_RECOVER_HARDWARE_DEVICE(0x1A2B, 1, 0, 0), 1u);
  EXPECT_EQ(states(), "101");
}

TEST(SoundRenderers, TheListEndsWithoutAName) {
  const char* name = "stale";
  const char16_t* wideName = u"stale";
  uint32_t index = 0;
  for (; ORVA_SOUNDRENDERER_ENUMERATION(&name, index) == 0; ++index) {
    ASSERT_EQ(ORVA_SOUNDRENDERER_ENUMERATION_W(&wideName, index), 0u);
    EXPECT_EQ(wideName[0], char16_t(name[0]));
  }
  // This also holds without any renderer: the loop then ends at index 0, and both stale names must
  // have been cleared.
  EXPECT_EQ(ORVA_SOUNDRENDERER_ENUMERATION_W(&wideName, index), 3u);
  EXPECT_TRUE(!name && !wideName);
  EXPECT_EQ(ORVA_SOUNDRENDERER_ENUMERATION(nullptr, 0), 5u);
}

TEST(QuadMapping, TakesCornersToCornersAndTheCenterToTheCrossingOfTheDiagonals) {
  // The diagonals of the trapezium run from (30, 0) to (120, 90) and from (90, 0) to (0, 90) and
  // meet at (60, 30); the average of its corners would be (60, 45).
  const double square[8] = {10, 10, 30, 10, 30, 30, 10, 30}, trapezium[8] = {30, 0, 90, 0, 120, 90, 0, 90};
  const double cases[][4] = {{10, 10, 30, 0}, {30, 10, 90, 0}, {30, 30, 120, 90}, {10, 30, 0, 90}, {20, 20, 60, 30}};
  double mapped[2];
  for (const auto& points : cases) {
    ASSERT_EQ(ORVA_MATRIX_QUAD_MAPPING(square, trapezium, points, mapped), 0u);
    EXPECT_LT(std::hypot(mapped[0] - points[2], mapped[1] - points[3]), 1e-4);
    ASSERT_EQ(ORVA_MATRIX_QUAD_MAPPING(trapezium, square, points + 2, mapped), 0u);
    EXPECT_LT(std::hypot(mapped[0] - points[0], mapped[1] - points[1]), 1e-4);
  }
  // The first three corners lie on one line, so no mapping exists.
  const double flat[8] = {0, 0, 1, 1, 2, 2, 0, 5};
  EXPECT_EQ(ORVA_MATRIX_QUAD_MAPPING(flat, square, cases[0], mapped), 1u);
  EXPECT_EQ(ORVA_MATRIX_QUAD_MAPPING(square, square, nullptr, mapped), 5u);
}

} // namespace
} // namespace orva::test
