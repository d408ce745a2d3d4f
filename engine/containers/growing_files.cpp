/*
 * Keeps what readers need to follow a file while it is still written: packet times, places where
 * reading can begin, and the stored size. The writer registers a path, calls Begin, then Add for
 * what is stored. Readers look the file up by number or path and share its ownership, so it
 * outlives Finish. Where both locks are held, the registry's is taken first.
 */
#include "engine/containers/growing_files.h"

#include <algorithm>

namespace orva::containers {

void PacketTimes::Track::Add(int64_t time) {
  isRising = isRising && (dts.empty() || time > dts.back());
  dts.push_back(time);
}

void GrowingFile::Begin(const std::string& settledPath) {
  const std::lock_guard guard(lock);
  path = settledPath;
  hasBegun = true;
}

void GrowingFile::Add(const std::vector<Packet>& packets, uint64_t allBytes, uint64_t bytesOfHeader) {
  const std::lock_guard guard(lock);
  for (const Packet& packet : packets) {
    times->tracks[packet.kind].Add(packet.dts);
    if (firstPts[packet.kind] == NoTime) firstPts[packet.kind] = packet.pts;
    // The half second since the last entry also keeps the entries in rising order, which the
    // search in EntryBefore relies on.
    if (packet.entry && (entries.empty() || packet.pts - entries.back().time >= TicksPerSecond / 2))
      entries.push_back({packet.pts, *packet.entry});
    if (packet.kind < 2) times->end = std::max(times->end, packet.pts + packet.duration);
    if (packet.kind) continue;
    // Frames that are shown before the first key frame refer to others that the file doesn't have.
    if (times->tracks[0].dts.size() == 1 && packet.beginsOpenGop) shownFrom = packet.pts;
    std::deque<int64_t>& frames = times->frames;
    // With B-frames the PTS may come as 0, 3, 1, 2, so each is sorted in.
    if (packet.pts >= shownFrom) frames.insert(std::ranges::upper_bound(frames, packet.pts), packet.pts);
  }
  headerBytes = bytesOfHeader;
  storedBytes = allBytes;
}

std::string GrowingFile::Path() const {
  const std::lock_guard guard(lock);
  return path;
}

int64_t GrowingFile::FirstPts(size_t kind) const {
  const std::lock_guard guard(lock);
  return firstPts[kind];
}

// This is one entry further back than the time asks for, since audio may be stored a little ahead of the key frame of
// its time.
GrowingFile::Entry GrowingFile::EntryBefore(int64_t time) const {
  const std::lock_guard guard(lock);
  const auto later = std::ranges::upper_bound(entries, time, {}, &Entry::time);
  // With entries at 0, 1 and 2 s, a time of 1.5 s gives the one at 0 s. With fewer than two
  // entries up to that time, reading begins at position 0.
  return later - entries.begin() < 2 ? Entry() : later[-2];
}

GrowingFiles& GrowingFiles::All() {
  static GrowingFiles& files = *new GrowingFiles; // files may be finished after static destruction
  return files;
}

void* GrowingFiles::Add(const std::string& path) {
  const std::lock_guard guard(lock);
  return files.emplace(reinterpret_cast<void*>(++count), std::make_shared<GrowingFile>(path)).first->first;
}

void GrowingFiles::Finish(void* object) {
  const std::lock_guard guard(lock);
  const auto found = files.find(object);
  if (found == files.end()) return;
  // Readers that still share the file learn of its end by this flag, since the number leads
  // nowhere after the erase.
  found->second->Finish();
  files.erase(found);
}

std::shared_ptr<GrowingFile> GrowingFiles::Find(void* object) {
  const std::lock_guard guard(lock);
  const auto found = files.find(object);
  return found == files.end() ? nullptr : found->second;
}

void* GrowingFiles::FindAt(const std::string& path) {
  const std::lock_guard guard(lock);
  const auto found = std::ranges::find_if(
      files, [&](const auto& each) { return each.second->HasBegun() && each.second->Path() == path; });
  return found == files.end() ? nullptr : found->first;
}

} // namespace orva::containers
