/*
 * Joins relative paths to two directories that the compiler gets as string literals.
 */
#include "tests/support/paths.h"

namespace orva::test {

std::string SourcePath(const std::string& relativePath) { return SOURCE_DIRECTORY "/" + relativePath; }
std::string BuildPath(const std::string& relativePath) { return BUILD_DIRECTORY "/" + relativePath; }

} // namespace orva::test
