/*
 * Keeps the paths of a disc under their upper-case spelling and finds paths for new files that
 * clash with none of them: Read and Add fill the map, and FindFree looks up one part of a path
 * after the other in it.
 */
#include "companions/disc/disc_names.h"

#include "companions/ascii.h"
#include "companions/net/encoding.h"

namespace orva::optical {
namespace {

namespace fs = std::filesystem;

std::string Unquoted(std::string_view path) { // an apostrophe stands as '"'"'
  constexpr std::string_view Apostrophe = "'\"'\"'";
  std::string text(path);
  for (size_t at = 0; (at = text.find(Apostrophe, at)) != text.npos; ++at) text.replace(at, Apostrophe.size(), "'");
  return text;
}

} // namespace

void DiscNames::Read(std::string_view list) {
  for (std::string_view line : net::Split(list, '\n')) {
    // Cuts off the target of a symbolic link, so that the line ends with the link's own quoted
    // path.
    line = line.substr(0, line.find(" -> '"));
    const size_t path = line.find(" '/");
    if (path != line.npos && line.ends_with('\''))
      Add(Unquoted(line.substr(path + 2, line.size() - path - 3)), line.starts_with('d'));
  }
}

void DiscNames::Add(const fs::path& path, bool isDirectory) {
  // A path that is there already keeps its first entry, and so the disc's spelling.
  entries.emplace(UpperCase(path.string()), Entry{path, isDirectory});
}

fs::path DiscNames::FindFree(const fs::path& wanted) const {
  fs::path path = "/";
  for (auto part = wanted.begin(); part != wanted.end(); ++part) {
    const bool isForDirectory = std::next(part) != wanted.end();
    fs::path candidate = path / *part;
    const Entry* taken = Find(candidate);
    // With a.ts and a.1.ts taken, this ends at a.2.ts. It also ends at a directory that can be
    // shared.
    for (uint32_t number = 1; taken && !(isForDirectory && taken->isDirectory); taken = Find(candidate), ++number)
      candidate = path / (part->stem().string() + "." + std::to_string(number) + part->extension().string());
    // For a shared directory the disc's spelling goes on: clips/a.ts becomes CLIPS/a.ts if the
    // disc has CLIPS.
    path = taken ? taken->path : candidate;
  }
  return path.relative_path();
}

const DiscNames::Entry* DiscNames::Find(const fs::path& path) const {
  const auto found = entries.find(UpperCase(path.string()));
  return found == entries.end() ? nullptr : &found->second;
}

} // namespace orva::optical
