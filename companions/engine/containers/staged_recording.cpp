#include "companions/engine/containers/staged_recording.h"

#include "companions/engine/containers/extensions.h"

#include <filesystem>
#include <fstream>

namespace orva::containers {

bool StagedRecording::Create(const std::string& target) {
  const FileExtension* extension = FindExtension(target);
  return StagedFile::Create(target, extension ? extension->text : "AVI");
}

// Segments get names that were free, so all that the playlist lists is its own.
StagedRecording::~StagedRecording() {
  const FileExtension* extension = FindExtension(Path());
  if (!extension || extension->container != Container::M3u8) return;
  std::ifstream playlist(Path());
  std::error_code ignored;
  for (std::string line; std::getline(playlist, line);)
    if (line.ends_with(".ts")) std::filesystem::remove(std::filesystem::path(Path()).parent_path() / line, ignored);
}

} // namespace orva::containers
