/*
 * Lowers the process's limit of open files until a new Interruption has to throw std::system_error
 * instead of coming up unusable.
 */
#include "platform/interruption.h"

#include <gtest/gtest.h>
#include <sys/resource.h>

namespace orva::test {
namespace {

TEST(Interruption, IsRefusedAtTheLimitOfOpenFiles) {
  rlimit usual;
  ASSERT_EQ(getrlimit(RLIMIT_NOFILE, &usual), 0);
  // Descriptors must stay below 3, and the standard streams usually hold 0 to 2. The hard limit is
  // kept so that the usual one can be restored.
  const rlimit none = {3, usual.rlim_max};
  ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &none), 0);
  EXPECT_THROW(platform::Interruption(), std::system_error) << "a wait could never be ended";
  // The limit holds for the whole process, so later tests would run out of files without this.
  setrlimit(RLIMIT_NOFILE, &usual);
}

} // namespace
} // namespace orva::test
