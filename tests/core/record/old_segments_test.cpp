/*
 * Checks how OldSegments moves the numbered files of an earlier recording out of the way of the
 * next one. Each test fills a temporary directory with empty files, builds OldSegments from the
 * plain file name, and calls Rename for the first few and RenameAll for the rest. The directory's
 * names, sorted as text, are then compared with what should be left.
 */
#include "core/record/old_segments.h"
#include "tests/support/temporary_directory.h"

#include <optional>
#include <thread>

#include <gtest/gtest.h>

namespace orva::test {
namespace {

using Names = std::vector<std::string>;

class OldSegmentsTest : public testing::Test {
 protected:
  void Write(const Names& names) const {
    for (const std::string& name : names) directory.Write(name, "");
  }

  const TemporaryDirectory directory;
};

TEST_F(OldSegmentsTest, GetNamesThatNoOlderRecordingHas) {
  // A cleaner has deleted the first ones of the older recording.
  const Names others = {"a.0.mp4", "a.01.mp4", "a.1.mp4.txt", "a.1.ts", "a.mp4", "a1.mp4", "b.1.mp4"};
  Write(others);
  // a.old.7.mp4 already uses the prefix a.old, so these three must become a.old2.
  Write({"a.old.7.mp4", "a.1.mp4", "a.2.mp4", "a.10.mp4"});
  OldSegments segments(directory.File("a.mp4"));
  const auto isOther = [&](const std::string& name) { return std::ranges::count(others, name) > 0; };
  const auto found = [&] {
    Names names = directory.Names();
    std::erase_if(names, isOther);
    return names;
  };
  // The order is by number: 1 and 2 go first, although a.10.mp4 sorts before a.2.mp4 as text.
  segments.Rename(2);
  EXPECT_EQ(found(), (Names{"a.10.mp4", "a.old.7.mp4", "a.old2.1.mp4", "a.old2.2.mp4"}));
  segments.RenameAll();
  EXPECT_EQ(found(), (Names{"a.old.7.mp4", "a.old2.1.mp4", "a.old2.10.mp4", "a.old2.2.mp4"}));
  // A file of others that was renamed would show up in found(), one that was lost only in this
  // count.
  EXPECT_EQ(directory.Names().size(), others.size() + 4);
}

TEST_F(OldSegmentsTest, StayAwayWhenDeletedAndKeepTheirNamesWhileTheyAreWritten) {
  Write({"a.1.mp4", "a.2.mp4", "a.3.mp4", "a.4.mp4"});
  const FileClaim::Owner recording = FileClaim::NobodyElse();
  // The claim lives until the test ends, so a.3.mp4 is still taken when RenameAll comes to it.
  const std::optional<FileClaim> third = FileClaim::ForFile(directory.File("a.3.mp4"), recording);
  recording->MarkFinishing(/*callsBack=*/false);
  OldSegments segments(directory.File("a.mp4"));
  segments.Rename(1);
  std::filesystem::remove(directory.File("a.2.mp4"));
  segments.RenameAll();
  EXPECT_EQ(directory.Names(), (Names{"a.3.mp4", "a.old.1.mp4", "a.old.4.mp4"}));
}

TEST_F(OldSegmentsTest, StayApartFromThoseOfARecordingThatIsOverSoon) {
  Write({"a.1.mp4", "a.2.mp4", "a.3.mp4"});
  OldSegments first(directory.File("a.mp4"));
  first.Rename(1);
  Write({"a.1.mp4"}); // of the recording that has begun
  // a.2.mp4 and a.3.mp4 still have their plain names here but belong to first, so second may take
  // only the new a.1.mp4, whichever thread is faster.
  OldSegments second(directory.File("a.mp4"));
  std::thread restart([&] { second.RenameAll(); });
  first.RenameAll();
  restart.join();
  EXPECT_EQ(directory.Names(), (Names{"a.old.1.mp4", "a.old.2.mp4", "a.old.3.mp4", "a.old2.1.mp4"}));
}

} // namespace
} // namespace orva::test
