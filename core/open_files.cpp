#include "core/open_files.h"

#include <condition_variable>
#include <filesystem>
#include <map>
#include <mutex>

namespace orva::open_files {
namespace {

struct Table {
  std::mutex lock; // guards isFinishing
  std::condition_variable changed;
  std::map<std::string, bool> isFinishing;
};
Table& TheTable() {
  static Table& table = *new Table; // close threads may outlive static destruction
  return table;
}

std::string Key(const std::string& name) {
  std::error_code error;
  const std::filesystem::path path = std::filesystem::weakly_canonical(name, error);
  return error ? name : path.string();
}

} // namespace

bool Claim(const std::string& name) {
  Table& table = TheTable();
  const std::string key = Key(name);
  std::unique_lock guard(table.lock);
  table.changed.wait(guard, [&] {
    const auto found = table.isFinishing.find(key);
    return found == table.isFinishing.end() || !found->second;
  });
  return table.isFinishing.emplace(key, false).second;
}

void MarkFinishing(const std::string& name) {
  Table& table = TheTable();
  const std::lock_guard guard(table.lock);
  const auto found = table.isFinishing.find(Key(name));
  if (found != table.isFinishing.end()) found->second = true;
}

void Release(const std::string& name) {
  Table& table = TheTable();
  {
    const std::lock_guard guard(table.lock);
    table.isFinishing.erase(Key(name));
  }
  table.changed.notify_all();
}

bool IsTaken(const std::string& name) {
  Table& table = TheTable();
  const std::lock_guard guard(table.lock);
  return table.isFinishing.contains(Key(name));
}

} // namespace orva::open_files
