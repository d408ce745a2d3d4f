/*
 * This finds a piece of a file that is there twice in a row, and returns the second one as a
 * patch. One search knows only a position: it looks for earlier places with the same bytes, takes
 * each distance as a possible size, and has the other search find the exact borders. InOrder then
 * makes a list of patches rising and free of overlaps.
 */
#include "engine/repair/structure.h"

#include <algorithm>
#include <cstring>

namespace orva::repair {

using source::FileBytes;
using source::Patch;

namespace {

constexpr uint64_t MostBytes = 64 << 20;

std::vector<uint8_t> Read(const auto& bytes, uint64_t start, uint64_t end) {
  std::vector<uint8_t> read(end - start);
  read.resize(bytes.Read(start, read));
  return read;
}

} // namespace

// A run of `size` bytes that equal those `size` further on is a whole piece with its copy. For
// size 4 in "xabcdabcd" the run ends at 4, so the patch is 5 to 9.
template <typename Source>
std::optional<Patch> FindRepeat(const Source& bytes, uint64_t from, uint64_t to, uint64_t size) {
  if (!size || to - from + 2 * size > MostBytes) return std::nullopt;
  const std::vector<uint8_t> read = Read(bytes, from, to + 2 * size);
  uint64_t alike = 0; // in a row
  for (uint64_t at = 0; at + size < read.size(); ++at)
    if ((alike = read[at] == read[at + size] ? alike + 1 : 0) == size)
      return Patch{from + at + 1, from + at + 1 + size};
  return std::nullopt;
}

// What goes on alike behind both was so from the start, as the frames of a still picture are.
template <typename Source>
std::optional<Patch> FindRepeat(const Source& bytes, uint64_t position, uint64_t from) {
  constexpr uint64_t Farthest = 8 << 20, SampleBytes = 64, MostAhead = 4096;
  constexpr int MostTried = 8;
  const uint64_t start = position - std::min(position, Farthest);
  const std::vector<uint8_t> read = Read(bytes, start, position + MostAhead);
  if (read.size() < position - start + SampleBytes) return std::nullopt;
  const uint64_t ahead = read.size() - (position - start);
  const uint8_t *const sample = &read[position - start], *next = read.data();
  for (int tried = 0; tried < MostTried;) {
    // The range includes the sample itself, so there is always a match. The farthest comes first,
    // which means the largest size.
    next = static_cast<const uint8_t*>(memmem(next, size_t(sample - next) + SampleBytes, sample, SampleBytes));
    const uint8_t* const earlier = next++;
    const uint64_t size = uint64_t(sample - earlier);
    if (!size) break;                                                       // This is the sample itself.
    // With `from` 1000, position 1100 and size 500, the bytes up to 1500 must be alike, as far as
    // they were read.
    const uint64_t sureEnd = std::max(from + size, position + SampleBytes); // of the second piece
    if (memcmp(earlier, sample, std::min<uint64_t>(sureEnd - position, ahead))) continue;
    ++tried;
    // The second piece may begin anywhere from `size` before the position up to the position
    // itself.
    const auto repeat = FindRepeat(bytes, position - std::min(position, 2 * size), position - size, size);
    if (repeat &&
        Read(bytes, repeat->start, repeat->start + SampleBytes) != Read(bytes, repeat->end, repeat->end + SampleBytes))
      return repeat;
  }
  return std::nullopt;
}

// The templates are defined here, so other source files can link only to these forms.
template std::optional<Patch> FindRepeat(const FileBytes&, uint64_t, uint64_t, uint64_t);
template std::optional<Patch> FindRepeat(const FileBytes&, uint64_t, uint64_t from);
template std::optional<Patch> FindRepeat(const platform::InputFile&, uint64_t, uint64_t from);

std::vector<Patch> InOrder(std::vector<Patch> patches) {
  std::ranges::stable_sort(patches, {}, [](const Patch& patch) { return std::pair(patch.start, patch.end); });
  std::vector<Patch> ordered;
  // Patches 10 to 20 and 15 to 30 become 10 to 30, but one that starts at 20 stays apart from 10
  // to 20.
  for (Patch& patch : patches)
    if (!ordered.empty() && patch.start < ordered.back().end)
      ordered.back().end = std::max(ordered.back().end, patch.end);
    else
      ordered.push_back(std::move(patch));
  return ordered;
}

} // namespace orva::repair
