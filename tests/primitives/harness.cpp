/*
 * Runs checks of the primitives once for each level that the CPU supports. PrimChecks objects
 * record their names and register their tests as they are constructed; when such a test runs,
 * ChecksTest takes its checks one by one through AtEveryLevel, which switches the global
 * primLevel. Random input comes from one shared generator, so its values depend on the order of
 * the draws since the last seeding.
 */
#include "tests/primitives/harness.h"

#include <algorithm>
#include <cstdlib>
#include <random>
#include <set>
#include <string>

namespace orva::test {

namespace {

std::minstd_rand generator;

// These names have a check. The set is filled while the program starts.
std::set<std::string>& CheckedNames() {
  // Built on first use, because PrimChecks objects in other source files may be constructed before
  // the globals of this one.
  static std::set<std::string> names;
  return names;
}

// Indexed by the number of the level, so the order must follow PrimLevel.
constexpr const char* suffixes[primLevelCount] = {"_c", "_sse2", "_sse3", "_ssse3", "_sse41", "_avx", "_sse41 on AVX2"};

bool CanRun(PrimLevel level) {
  switch (level) {
    case PrimLevel::Ssse3:
    case PrimLevel::Sse41:
    case PrimLevel::Avx:
      return __builtin_cpu_supports("ssse3");
    case PrimLevel::Sse41OnAvx2:
      return __builtin_cpu_supports("avx2");
    default:
      return true;
  }
}

class ChecksTest : public testing::Test {
 public:
  explicit ChecksTest(std::vector<PrimCheck> checks) : checks(std::move(checks)) {}

  void TestBody() override {
    for (const PrimCheck& check : checks) {
      SCOPED_TRACE(check.name->name);
      AtEveryLevel([&](PrimLevel) {
        // Seeding here gives a check the same input at every level, whatever ran before it. After
        // a failure the loops go on, but no further check runs.
        generator.seed(1);
        if (!HasFailure()) check.run();
      });
    }
  }

 private:
  std::vector<PrimCheck> checks;
};

} // namespace

int Random(int low, int high) {
  // Both ends are included: 1 to 5 gives a remainder of 0 to 4, added to 1. The 64-bit span cannot
  // overflow; low must not exceed high.
  return static_cast<int>(low + static_cast<int64_t>(generator()) % (int64_t{high} - low + 1));
}

Planes::Planes(int count, int rowBytes, int height)
    : planes(static_cast<std::size_t>(count), Image(rowBytes, height)),
      pointers(planes.size()),
      steps(planes.size(), planes[0].Step()) {
  // The planes start as copies of one image, which gives them the same step and direction.
  // Refilling the rows makes their contents differ.
  for (Image& plane : planes)
    for (int y = 0; y < height; ++y) std::generate_n(plane.Row(y), rowBytes, RandomSample<uint8_t>);
}

Planes Planes::OfYCbCr(int width, int height, int rowsPerChroma) {
  Planes ycbcr(3, width, height);
  for (const std::size_t plane : {1, 2}) {
    // Halves round down but stay at least 1: 7 x 5 with two rows per chroma row gives 3 x 2, and
    // width 1 stays 1.
    ycbcr.planes[plane] = Image(std::max(width / 2, 1), std::max(height / rowsPerChroma, 1));
    ycbcr.steps[plane] = ycbcr.planes[plane].Step();
  }
  return ycbcr;
}

uint8_t* const* Planes::Data() {
  // Refreshed on each call, since in a copied Planes the stored pointers still lead to the
  // source's memory.
  std::transform(planes.begin(), planes.end(), pointers.begin(), [](Image& plane) { return plane.Data(); });
  return pointers.data();
}

const int* Planes::Steps() { return steps.data(); }

testing::AssertionResult Same(const Planes& actual, const Planes& expected) {
  for (std::size_t plane = 0; plane < actual.planes.size(); ++plane)
    if (auto same = Same(actual.planes[plane], expected.planes[plane]); !same) return same << " in plane " << plane;
  return testing::AssertionSuccess();
}

void ForEachSize(const std::function<void(int width, int height)>& check) {
  std::vector<int> widths;
  for (int width = 1; width <= 70; ++width) widths.push_back(width);
  for (int width : {127, 511, 513, 514, 1039}) widths.push_back(width);
  for (int width : widths) {
    const int height = Random(1, 5);
    SCOPED_TRACE(testing::Message() << width << " x " << height);
    check(width, height);
    if (testing::Test::HasFailure()) return;
  }
}

void ForEachCount(const std::function<void(int count)>& check) {
  for (int count : {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 15, 16, 17, 31, 32, 33, 40, 67, 150}) {
    SCOPED_TRACE(testing::Message() << "count " << count);
    check(count);
    if (testing::Test::HasFailure()) return;
  }
}

void AtEveryLevel(const std::function<void(PrimLevel level)>& body) {
  const PrimLevel before = primLevel;
  for (int level = 0; level < primLevelCount; ++level) {
    if (!CanRun(static_cast<PrimLevel>(level))) continue;
    SCOPED_TRACE(suffixes[level]);
    primLevel = static_cast<PrimLevel>(level);
    body(primLevel);
  }
  primLevel = before;
}

PrimChecks::PrimChecks(const char* testName, std::vector<PrimCheck> checks, std::source_location where) {
  // Recorded at registration, so EachHasACheck depends neither on test order nor on a filter.
  for (const PrimCheck& check : checks) CheckedNames().insert(check.name->name);
  testing::RegisterTest("Primitives", testName, nullptr, nullptr, where.file_name(), static_cast<int>(where.line()),
                        [checks]() -> testing::Test* { return new ChecksTest(checks); }); // GoogleTest owns it
}

TEST(PrimNames, EachHasACheck) {
  // Without names the loop below would pass without testing anything.
  ASSERT_FALSE(PrimNames().empty());
  for (const PrimName* name : PrimNames()) EXPECT_TRUE(CheckedNames().contains(name->name)) << name->name;
}

} // namespace orva::test
