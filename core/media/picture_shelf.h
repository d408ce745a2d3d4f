// PictureShelf: the latest pictures of a feeder, kept for an encoder on another thread. Neither side waits for the work
// of the other and nothing is copied: the feeder writes into a place that the encoder can't get, and the place that the
// encoder has stays its own until it asks for the next. One feeder and one encoder at a time.
#pragma once

#include "core/media/fed_picture.h"
#include "core/media/stamp.h"

#include <array>
#include <mutex>
#include <optional>
#include <vector>

namespace orva {

// A picture, or the two of a stereo pair, ready for the encoder.
struct StampedPicture {
  PackedPicture left, right; // right.data is null without stereo
  Stamp stamp;
  bool makeKeyFrame = false;
  StereoLayout displayLayout = StereoLayout::SideBySide;
  bool swapsEyes = false;
};

class PictureShelf {
 public:
  struct Place {
    std::array<PictureBuffer, 2> buffers; // by eye
    StampedPicture picture;
  };

  // `depth` pictures are kept; one more pushes the oldest off.
  explicit PictureShelf(size_t depth);
  // Gives every place its memory ahead of the first picture.
  void Reserve(uint32_t colourSpace, uint32_t width, uint32_t height, size_t eyes);

  Place& FreePlace();
  void Put(Place& place);

  // Takes the oldest picture off the shelf.
  std::optional<StampedPicture> Take();
  // The newest picture that is not later than `time`, else the oldest. It stays on the shelf.
  std::optional<StampedPicture> Look(uint64_t time);

 private:
  const size_t depth;
  std::vector<Place> places;

  std::mutex lock;          // guards what follows, and the pictures of the places named there
  std::vector<Place*> kept; // oldest first
  Place* lent = nullptr;
};

} // namespace orva
