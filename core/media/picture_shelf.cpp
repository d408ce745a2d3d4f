#include "core/media/picture_shelf.h"

#include <algorithm>

namespace orva {

// Beside the pictures that are kept, one place for the feeder and one for the encoder.
PictureShelf::PictureShelf(size_t depth) : depth(depth), places(depth + 2) { kept.reserve(depth + 1); }

void PictureShelf::Reserve(uint32_t colourSpace, uint32_t width, uint32_t height, size_t eyes) {
  for (Place& place : places)
    for (size_t eye = 0; eye < eyes; ++eye) place.buffers[eye].Hold(colourSpace, width, height);
}

PictureShelf::Place& PictureShelf::FreePlace() {
  const std::lock_guard guard(lock);
  return *std::ranges::find_if(places,
                               [&](Place& place) { return &place != lent && !std::ranges::count(kept, &place); });
}

void PictureShelf::Put(Place& place) {
  const std::lock_guard guard(lock);
  kept.push_back(&place);
  if (kept.size() <= depth) return;
  kept[1]->picture.makeKeyFrame |= kept[0]->picture.makeKeyFrame; // the wish outlives the picture that it came with
  kept.erase(kept.begin());
}

std::optional<StampedPicture> PictureShelf::Take() {
  const std::lock_guard guard(lock);
  lent = kept.empty() ? nullptr : kept.front();
  if (!lent) return std::nullopt;
  kept.erase(kept.begin());
  return lent->picture;
}

std::optional<StampedPicture> PictureShelf::Look(uint64_t time) {
  const std::lock_guard guard(lock);
  if (kept.empty()) return std::nullopt;
  lent = kept.front();
  for (Place* place : kept)
    if (place->picture.stamp.time <= time) lent = place;
  const StampedPicture picture = lent->picture;
  lent->picture.makeKeyFrame = false; // not again when the picture is repeated
  return picture;
}

} // namespace orva
