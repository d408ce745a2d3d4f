/*
 * Checks the text that reaches a registered log receiver: its prefix, formatting, cutting and
 * independence of the level. The fixture's receiver appends to the shared `lines`, which SetUp
 * empties; TearDown removes the receiver and resets the level, as both would outlast the test.
 */
#include "core/runtime/log.h"
#include "include/orva/system.h"
#include "tests/support/german_locale.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace orva {
namespace {

std::vector<std::string> lines;

class LogTest : public testing::Test {
 protected:
  void SetUp() override {
    lines.clear();
    ORVA_REGISTER_EXTERNAL_DEBUG_FUNCTION([](const char* line) { lines.emplace_back(line); });
  }
  void TearDown() override {
    ORVA_REGISTER_EXTERNAL_DEBUG_FUNCTION(nullptr);
    ORVA_SET_SYSTEM_DEBUG_LEVEL(0);
  }
};

TEST_F(LogTest, FormatsEveryKindOfArgument) {
  const test::GermanLocale german; // The log has points all the same.
  WriteLog("%d %d %lld %08X %08X", -5, uint32_t(7), int64_t(-1) << 40, 0xAB, -2);
  // 2.0625 lies exactly between 2.062 and 2.063, and the tie goes to the even digit.
  WriteLog("%f %2.3f %s %ws %C%%", 1.5, 2.0625, "text", u"\u00e4\u4e2d", 'E');
  // The 8 is only a least width: the pointer keeps all twelve digits.
  WriteLog("[%08X] [%s]", reinterpret_cast<void*>(uintptr_t(0x7F00DEADBEEF)), static_cast<const char*>(nullptr));
  const std::vector<std::string> expected = {"[OV] -5 7 -1099511627776 000000AB FFFFFFFE\n",
                                             "[OV] 1.500000 2.062 text \u00e4\u4e2d E%\n",
                                             "[OV] [7F00DEADBEEF] [(null)]\n"};
  EXPECT_EQ(lines, expected);
}

TEST_F(LogTest, CutsWhatDoesNotFit) {
  WriteLog("%s", std::string(5000, 'x'));
  ASSERT_EQ(lines.size(), 1u);
  // The prefix and the newline are part of the 2047, so the cut has to leave room for the newline.
  EXPECT_EQ(lines[0].size(), 2047u);
  EXPECT_EQ(lines[0].back(), '\n');
}

TEST_F(LogTest, ReceiverGetsEveryLineWhateverTheLevel) {
  ORVA_SET_SYSTEM_DEBUG_LEVEL(1);
  WriteLog("still here");
  EXPECT_EQ(lines, (std::vector<std::string>{"[OV] ORVA_SET_SYSTEM_DEBUG_LEVEL( 00000001 )\n", "[OV] still here\n"}));
  ORVA_REGISTER_EXTERNAL_DEBUG_FUNCTION(nullptr);
  EXPECT_FALSE(log_detail::IsListening());
}

} // namespace
} // namespace orva
