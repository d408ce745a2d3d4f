#include "core/runtime/configuration.h"

#include <mutex>

namespace orva {

Configuration configuration;

namespace {
struct Texts {
  std::mutex lock; // It guards the three texts.
  std::string databasePath, playlistDirectory, playlistName;
};
Texts texts;

std::string Copy(const std::string& text) {
  const std::lock_guard guard(texts.lock);
  return text;
}
} // namespace

std::string Configuration::DatabasePath() const { return Copy(texts.databasePath); }
std::string Configuration::PlaylistDirectory() const { return Copy(texts.playlistDirectory); }
std::string Configuration::PlaylistName() const { return Copy(texts.playlistName); }

void Configuration::SetTexts(const char* databasePath, const char* playlistDirectory, const char* playlistName) {
  const std::lock_guard guard(texts.lock);
  texts.databasePath = databasePath ? databasePath : "";
  texts.playlistDirectory = playlistDirectory ? playlistDirectory : "";
  texts.playlistName = playlistName ? playlistName : "";
}

} // namespace orva
