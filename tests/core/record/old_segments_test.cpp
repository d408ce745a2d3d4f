#include "core/record/old_segments.h"
#include "core/open_files.h"
#include "tests/support/temporary_directory.h"

#include <optional>
#include <thread>

#include <gtest/gtest.h>

namespace orva::test {
namespace {

TEST(OldSegments, GiveUpTheFirstNamesWhileALaterOneIsHeldUp) {
  const TemporaryDirectory directory;
  for (const char* name : {"a.1.mp4", "a.2.mp4", "a.3.mp4", "a.10.mp4"}) directory.Write(name, "");
  const FileClaim::Owner recording = FileClaim::NobodyElse();
  std::optional<FileClaim> third = FileClaim::ForFile(directory.File("a.3.mp4"), recording);
  recording->MarkFinishing(/*callsBack=*/false);

  const std::shared_ptr<OldSegments> segments = OldSegments::Of(directory.File("a.mp4"));
  std::thread background([&] { segments->Rename(); });
  segments->Rename(2);
  EXPECT_EQ(directory.Names(), (std::vector<std::string>{"a.10.mp4", "a.3.mp4", "a.old.1.mp4", "a.old.2.mp4"}));
  third.reset();
  background.join();
  EXPECT_EQ(directory.Names(), (std::vector<std::string>{"a.old.1.mp4", "a.old.10.mp4", "a.old.2.mp4", "a.old.3.mp4"}));
}

TEST(OldSegments, StayApartFromThoseOfANewerRecording) {
  const TemporaryDirectory directory;
  for (const char* name : {"a.1.mp4", "a.2.mp4", "a.3.mp4"}) directory.Write(name, "");
  const std::shared_ptr<OldSegments> first = OldSegments::Of(directory.File("a.mp4"));
  first->Rename(1);
  directory.Write("a.1.mp4", ""); // of the recording that has begun
  const std::shared_ptr<OldSegments> second = OldSegments::Of(directory.File("a.mp4"));
  second->Rename(1);
  EXPECT_EQ(directory.Names(), (std::vector<std::string>{"a.2.mp4", "a.3.mp4", "a.old.1.mp4", "a.old2.1.mp4"}));
  second->Rename();
  EXPECT_EQ(directory.Names(), (std::vector<std::string>{"a.old.1.mp4", "a.old.2.mp4", "a.old.3.mp4", "a.old2.1.mp4"}));
}

} // namespace
} // namespace orva::test
