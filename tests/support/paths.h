// Tests and benchmarks find the files of the source tree and the programs of their build here. Only paths.cpp is
// compiled with absolute paths: the compiler cache can give the objects of all others to a clone in another directory.
#pragma once

#include <string>

namespace orva::test {

std::string SourcePath(const std::string& relativePath);
std::string BuildPath(const std::string& relativePath);

} // namespace orva::test
