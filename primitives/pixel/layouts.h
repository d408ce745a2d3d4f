// These hold packed pixels in vectors: as they stand in memory, and taken apart into their channels.

namespace orva::PRIM_BUILD {

// ---- Groups ---------------------------------------------------------------------------------------------------------

// A group is a vector's worth of pixels of n bytes. The first blocks of the n vectors hold the first 16 pixels and the
// second blocks the next 16, so code that works within blocks serves every build alike.
template <int n>
using Group = std::array<Bytes, n>;

template <int n>
inline Group<n> LoadGroup(const uint8_t* from) {
  if constexpr (n == 1) return {Load(from)};
  Group<n> group;
  for (int i = 0; i < n; ++i)
    group[i] = LoadBlocks(from + blockBytes * i, from + blockBytes * (n * (vectorBlocks - 1) + i));
  return group;
}

template <int n, int vector = 0>
inline void StoreGroup(uint8_t* to, const Group<n>& group) {
  constexpr int first = vectorBlocks * vector, second = first + vectorBlocks - 1; // blocks in the order of memory
  Store(to + vectorBytes * vector, JoinBlocks<first / n, second / n>(group[first % n], group[second % n]));
  if constexpr (vector + 1 < n) StoreGroup<n, vector + 1>(to, group);
}

// A shuffle gives the bytes of 16 pixels any new order: byte i comes from byte sourceOf(i), at most `reach` blocks
// away.
template <int n, int reach = n>
class Shuffle {
 public:
  template <class SourceOf>
  constexpr explicit Shuffle(SourceOf sourceOf) {
    for (int to = 0; to < n; ++to)
      for (int i = 0; i < vectorBytes; ++i) {
        const int source = sources[to * blockBytes + i % blockBytes] = sourceOf(to * blockBytes + i % blockBytes);
        for (int from = 0; from < n; ++from)
          selectors[to][from][i] = source / blockBytes == from ? source % blockBytes : selectNothing;
      }
  }

  Group<n> operator()(const Group<n>& group) const {
    Group<n> result{};
    if constexpr (hasByteShuffle) {
      for (int to = 0; to < n; ++to)
        for (int from = 0; from < n; ++from)
          if (std::abs(from - to) <= reach) result[to] |= Select(group[from], Load(selectors[to][from]));
    } else {
      const auto* from = reinterpret_cast<const uint8_t*>(&group);
      for (int i = 0; i < n * blockBytes; ++i) reinterpret_cast<uint8_t*>(&result)[i] = from[sources[i]];
    }
    return result;
  }

 private:
  uint8_t selectors[n][n][vectorBytes] = {};
  uint8_t sources[n * blockBytes] = {};
};

// ---- Channels: vector c holds byte c of every pixel -----------------------------------------------------------------

// Unzip separates the even from the odd bytes of two vectors, and Zip mixes them again.
inline Group<2> Unzip(Bytes first, Bytes second) {
  return {Pack(Words(first) & 0xFF, Words(second) & 0xFF), Pack(Words(first) >> 8, Words(second) >> 8)};
}

inline Group<2> Zip(Bytes even, Bytes odd) { return {InterleaveLow(even, odd), InterleaveHigh(even, odd)}; }

// These do the same for four vectors: the even bytes are in the first two, the odd ones in the last two.
inline Group<4> Unzip(const Group<4>& bytes) {
  const Group<2> first = Unzip(bytes[0], bytes[1]), second = Unzip(bytes[2], bytes[3]);
  return {first[0], second[0], first[1], second[1]};
}

inline Group<4> Zip(const Group<4>& halves) {
  const Group<2> first = Zip(halves[0], halves[2]), second = Zip(halves[1], halves[3]);
  return {first[0], first[1], second[0], second[1]};
}

inline constexpr Shuffle<3> toThreeChannels{[](int i) { return i % blockBytes * 3 + i / blockBytes; }};
inline constexpr Shuffle<3> fromThreeChannels{[](int i) { return i % 3 * blockBytes + i / 3; }};

template <int channels>
inline Group<channels> LoadChannels(const uint8_t* from) {
  const Group<channels> pixels = LoadGroup<channels>(from);
  if constexpr (channels == 2) return Unzip(pixels[0], pixels[1]);
  if constexpr (channels == 3) return toThreeChannels(pixels);
  if constexpr (channels == 4) return Unzip(Unzip(pixels));
}

template <int channels>
inline void StoreChannels(uint8_t* to, const Group<channels>& planes) {
  if constexpr (channels == 2) StoreGroup<2>(to, Zip(planes[0], planes[1]));
  if constexpr (channels == 3) StoreGroup<3>(to, fromThreeChannels(planes));
  if constexpr (channels == 4) StoreGroup<4>(to, Zip(Zip(planes)));
}

// Works like InWords on the channels of packed pixels. Four channels are in 16-bit lanes already when they are half
// taken apart.
template <int channels, class Formula>
inline auto ChannelsInWords(Formula formula, const uint8_t* from) {
  if constexpr (channels == 4) {
    const Group<4> halves = Unzip(LoadGroup<4>(from));
    const auto half = [&](Words even, Words odd) { return formula(even & 0xFF, odd & 0xFF, even >> 8, odd >> 8); };
    return PackResults(half(Words(halves[0]), Words(halves[2])), half(Words(halves[1]), Words(halves[3])));
  } else {
    const auto [first, second, third] = LoadChannels<3>(from);
    return InWords(formula, first, second, third);
  }
}

template <std::size_t n, class... Planes>
inline void StorePlanes(const std::array<Bytes, n>& vectors, Planes*... planes) {
  int plane = 0;
  (Store(planes, vectors[plane++]), ...);
}

} // namespace orva::PRIM_BUILD
