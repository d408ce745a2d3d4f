// The index of an MP4 file, as far as it leads to the samples: the numbers in its tables, by their tracks. Where the
// name of a box is damaged, that is mended on the way.
#pragma once

#include "companions/bytes.h"
#include "companions/mp4/boxes.h"

#include <algorithm>
#include <vector>

namespace orva::repair {

class Mp4Index {
 public:
  static constexpr size_t CountBytes = 4;

  // Its count stands before the entries.
  struct Table {
    size_t start = 0, entries = 0, entryBytes = 0;

    size_t At(size_t entry) const { return start + entry * entryBytes; }
  };

  struct Chunk {
    uint64_t start = 0, bytes = 0;
    size_t samples = 0;

    uint64_t End() const { return start + bytes; }
  };

  struct Track {
    uint32_t codec = 0; // of H.264 and H.265
    bool hasOneFormat = false;
    uint64_t duration = 0, commonSize = 0;
    // Entries of runs are a first chunk, its number of samples and their format, and of edits a duration and a start.
    Table sizes, runs, positions, durations, delays, keyFrames, edits;
    std::vector<uint64_t> samples = {}; // their sizes; empty where all have the same
    std::vector<Chunk> chunks = {};
  };

  explicit Mp4Index(std::vector<uint8_t> content);

  uint64_t Number(size_t at, size_t width = 4) const {
    return ReadBigEndian<uint64_t>(std::span<const uint8_t>(content).subspan(at, width));
  }
  void Store(size_t at, uint64_t number, size_t width = 4) {
    if (Number(at, width) == number) return;
    hasChanged = true;
    std::ranges::copy(AsBytes(BigEndian(number, width)), content.begin() + ptrdiff_t(at));
  }

  std::vector<uint8_t> content;
  std::vector<Track> tracks;
  bool hasChanged = false;

 private:
  void FindTables(size_t start, size_t end, size_t depth = 0);
  void MendName(size_t at, size_t depth);
  void ReadBox(Track& track, const std::string& name, size_t start, size_t end);
  Table ReadTable(size_t start, size_t end, size_t entryBytes);
};

} // namespace orva::repair
