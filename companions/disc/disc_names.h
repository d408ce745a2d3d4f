// DiscNames are those that a disc has already. Some systems take capitals and small letters for the same.
#pragma once

#include <filesystem>
#include <map>
#include <string>
#include <string_view>

namespace orva::optical {

class DiscNames {
 public:
  // Takes them from a list with lines such as "drwxr-xr-x    1 0        0               0 Dec 27 21:46 '/clips'".
  void Read(std::string_view list);
  void Add(const std::filesystem::path& path, bool isDirectory);

  // Returns the path itself, or else one beside it such as "a.1.ts". A directory may be shared, but not with a file.
  std::filesystem::path FindFree(const std::filesystem::path& wanted) const;

 private:
  struct Entry {
    std::filesystem::path path; // as it is spelt on the disc
    bool isDirectory;
  };
  const Entry* Find(const std::filesystem::path& path) const;

  std::map<std::string, Entry> entries; // by their paths in capitals
};

} // namespace orva::optical
