/*
 * Chooses the container of a staged file by the extension of its target, with AVI as the fallback,
 * and clears up the segments if it is a playlist.
 */
#include "engine/api/staged_media_file.h"

#include "companions/log.h"
#include "engine/containers/container.h"

#include <filesystem>
#include <fstream>

namespace orva::containers {

bool StagedMediaFile::Create(const std::string& target) {
  const std::string_view extension = FindExtension(target);
  if (extension.empty()) CompanionLog("%s has no extension that is known, and becomes an AVI file", target.c_str());
  return StagedFile::Create(target, extension.empty() ? "AVI" : extension, FindContainerFormat(target).isPlaylist);
}

// Segments get names that were free, so all that the playlist lists is its own.
StagedMediaFile::~StagedMediaFile() {
  if (!FindContainerFormat(Path()).isPlaylist) return;
  std::ifstream playlist(Path());
  std::error_code ignored;
  // Segment names are relative to the playlist's directory. A playlist that can't be opened yields
  // no lines, and a failed removal doesn't stop the others.
  for (std::string line; std::getline(playlist, line);)
    if (line.ends_with(".ts")) std::filesystem::remove(std::filesystem::path(Path()).parent_path() / line, ignored);
}

} // namespace orva::containers
