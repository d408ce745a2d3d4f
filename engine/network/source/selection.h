// A Selection says which of the sender's streams feed which output. Any thread may use it.
#pragma once

#include "engine/api/network_source.h"

#include <array>
#include <atomic>
#include <mutex>
#include <optional>
#include <vector>

namespace orva::source {

class Selection {
 public:
  struct Ids {
    int32_t video = NoStreamId, audio = NoStreamId;
  };

  void Offer(std::vector<MediaInfo> streams); // what the sender has
  bool Choose(uint32_t output, Ids ids);      // false for an id that is not on offer, once there is an offer
  Ids Chosen(uint32_t output) const;
  bool TakeChange() { return hasChanged.exchange(false); } // since the last call

 private:
  bool IsOffered(MediaInfo::Type type, int32_t id) const;
  Ids DefaultIds(int32_t wantedVideo) const;

  mutable std::mutex lock; // guards the next two
  std::vector<MediaInfo> offered;
  std::array<std::optional<Ids>, NetworkOutputs> chosen;
  std::atomic<bool> hasChanged = false;
};

} // namespace orva::source
