#include "engine/network/source/web_bytes.h"
#include "tests/support/allocation_count.h"
#include "tests/support/temporary_directory.h"

#include <gtest/gtest.h>

extern "C" {
#include <libavutil/error.h>
}

namespace orva::source {
namespace {

TEST(WebBytes, LackOfMemoryEndsTheLoadAlone) {
  const test::TemporaryDirectory directory;
  const std::string url = http_client::LocalUrl(directory.Write("a.ts", std::string(1 << 20, 'a')));
  const auto bytes = std::make_shared<WebBytes>(url, true);
  const std::string_view start = bytes->Start(nullptr);
  ASSERT_FALSE(start.empty());
  const int startBytes = int(start.size());
  uint8_t part[4 << 10];
  largestAllocation = 10'000;
  EXPECT_EQ(bytes->Read(part, nullptr), startBytes);
  EXPECT_EQ(bytes->Read(part, nullptr), AVERROR(EIO));
  largestAllocation = SIZE_MAX;
  bytes->Close();
}

} // namespace
} // namespace orva::source
