// No disc-recording library is beside this program until the tests put one there.
#include "include/orva/disc.h"
#include "include/orva/system.h"
#include "tests/support/paths.h"

#include <filesystem>
#include <gtest/gtest.h>

namespace {

// Checks that creating a drive looks for the library again after a failed try, within one process,
// and names the missing function in the log, which the callback gathers here.
std::string logText;

TEST(DiscLibrary, OfTheHostMustBeWholeAndMayBeReplacedUntilThen) {
  namespace fs = std::filesystem;
  const fs::path library = fs::read_symlink("/proc/self/exe").parent_path() / "BURNDRIVE/VUPLIB.DLL";
  // A run that broke off may have left a library, and copy_file throws if its target exists.
  fs::remove(library);
  fs::create_directory(library.parent_path());
  ORVA_REGISTER_EXTERNAL_DEBUG_FUNCTION([](const char* line) { logText += line; });
  void* drive = nullptr;

  fs::copy_file(orva::test::BuildPath("tests/core/disc/libincomplete_folder_disc.so"), library);
  EXPECT_EQ(ORVA_CREATE_BURNING_DRIVE('E', "", &drive), ORVA_STATUS_NOT_SUPPORTED);
  EXPECT_NE(logText.find("CAVBurningDriver::Create( RealTimeDVD_GetDiscRemainCapacity ) FAIL!!"), std::string::npos);
  EXPECT_EQ(drive, nullptr);

  fs::remove(library);
  // The whole library takes the same path, so the earlier refusal mustn't be remembered.
  fs::copy_file(orva::test::BuildPath("tests/core/disc/BURNDRIVE/VUPLIB.DLL"), library);
  EXPECT_EQ(ORVA_CREATE_BURNING_DRIVE('E', "", &drive), ORVA_STATUS_SUCCESS);
  ORVA_DESTROY_BURNING_DRIVE(drive);
  ORVA_REGISTER_EXTERNAL_DEBUG_FUNCTION(nullptr);
  fs::remove(library);
}

} // namespace
