// PendingSideData keeps the side data of the frames that are inside an encoder. With B-frames the packets come out
// later and in another order, and each must get the side data of its own frame. Only one thread at a time may use it.
#pragma once

#include "core/packet_sink.h"

#include <algorithm>
#include <cstdlib>
#include <vector>

namespace orva {

class PendingSideData {
 public:
  PendingSideData() { entries.reserve(MostFrames); }

  // Call this for every frame, also for one without side data.
  void Put(uint64_t time, Bytes sideData) {
    if (pending == MostFrames) Retire(entries.begin()); // its frame never came out
    if (pending == entries.size()) entries.emplace_back();
    Entry& entry = entries[pending++];
    entry.time = time;
    entry.bytes.assign(sideData.begin(), sideData.end());
  }

  // The result is valid until the next Put. The nearest time counts, because an encoder may round or separate equal
  // times.
  Bytes Take(uint64_t time) {
    if (!pending) return {};
    const auto distance = [time](const Entry& entry) { return std::abs(int64_t(entry.time - time)); };
    Retire(std::ranges::min_element(entries.begin(), entries.begin() + ptrdiff_t(pending), {}, distance));
    return entries[pending].bytes;
  }

 private:
  static constexpr size_t MostFrames = 256;
  struct Entry {
    uint64_t time = 0;
    std::vector<uint8_t> bytes;
  };

  void Retire(std::vector<Entry>::iterator entry) {
    std::rotate(entry, entry + 1, entries.begin() + ptrdiff_t(pending--));
  }

  std::vector<Entry> entries; // the pending ones first, oldest first; the others keep their memory for reuse
  size_t pending = 0;
};

} // namespace orva
