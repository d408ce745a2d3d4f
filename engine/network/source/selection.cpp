/*
 * Keeps the streams on offer and the choice of each output, and settles what an output gets.
 * Offer() and Choose() store under the lock and raise hasChanged; Chosen() works out the answer
 * anew on each call. IsOffered() and DefaultIds() don't lock, so their callers must hold the lock
 * already.
 */
#include "engine/network/source/selection.h"

#include <algorithm>

namespace orva::source {

using Type = MediaInfo::Type;

void Selection::Offer(std::vector<MediaInfo> streams) {
  const std::lock_guard guard(lock);
  offered = std::move(streams);
  hasChanged = true;
}

bool Selection::IsOffered(Type type, int32_t id) const {
  const auto isIt = [&](const MediaInfo& stream) { return stream.type == type && stream.streamId == id; };
  return id == NoStreamId || std::ranges::any_of(offered, isIt);
}

bool Selection::Choose(uint32_t output, Ids ids) {
  const std::lock_guard guard(lock);
  // While nothing is on offer there is nothing to check against, so the ids are accepted as they
  // are.
  if (!offered.empty() && !(IsOffered(Type::Video, ids.video) && IsOffered(Type::Audio, ids.audio))) return false;
  chosen[output] = ids;
  hasChanged = true;
  return true;
}

Selection::Ids Selection::Chosen(uint32_t output) const {
  const std::lock_guard guard(lock);
  const std::optional<Ids>& own = chosen[output];
  // Only output 0 falls back to defaults; the others get just what was chosen for them, or no
  // streams.
  if (output) return own.value_or(Ids{});
  const bool isThere = own && IsOffered(Type::Video, own->video) && IsOffered(Type::Audio, own->audio);
  return isThere ? *own : DefaultIds(own.value_or(Ids{}).video);
}

// Returns the first video, or the one that is wanted if it is still there, with the first audio that goes with it.
Selection::Ids Selection::DefaultIds(int32_t wantedVideo) const {
  const auto isWanted = [&](const MediaInfo& stream) {
    return stream.type == Type::Video && stream.streamId == wantedVideo;
  };
  auto video = std::ranges::find_if(offered, isWanted);
  if (video == offered.end()) video = std::ranges::find(offered, Type::Video, &MediaInfo::type);
  const auto audio = std::ranges::find_if(offered, [&](const MediaInfo& stream) {
    // For a video of program 2, an audio of program 1 is passed over, unless either has
    // AllPrograms.
    return stream.type == Type::Audio && (video == offered.end() || stream.programId == video->programId ||
                                          stream.programId == AllPrograms || video->programId == AllPrograms);
  });
  return {video == offered.end() ? NoStreamId : video->streamId, audio == offered.end() ? NoStreamId : audio->streamId};
}

} // namespace orva::source
