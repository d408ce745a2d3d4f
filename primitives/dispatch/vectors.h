// These are vectors as wide as the registers of this build, and the instructions that operators don't reach. A vector
// consists of one or two blocks of 16 bytes; what moves lanes about does so within each block, unless it says
// otherwise. each_build.h includes this once for each build.

namespace orva::PRIM_BUILD {

#ifdef PRIM_HAS_AVX2
using Register = __m256i;
#define PRIM_INSTRUCTION(name, a, b) _mm256_##name(Register(a), Register(b))
#else
using Register = __m128i;
#define PRIM_INSTRUCTION(name, a, b) _mm_##name(Register(a), Register(b))
#endif

inline constexpr int vectorBytes = sizeof(Register);
inline constexpr int blockBytes = 16;
inline constexpr int vectorBlocks = vectorBytes / blockBytes;

using Bytes [[gnu::vector_size(vectorBytes)]] = uint8_t;
using Words [[gnu::vector_size(vectorBytes)]] = uint16_t;
using SignedWords [[gnu::vector_size(vectorBytes)]] = int16_t;
using Integers [[gnu::vector_size(vectorBytes)]] = int32_t;

// ---- Memory, at any address -----------------------------------------------------------------------------------------

template <class Value = Bytes>
inline Value Load(const void* from) {
  Value value;
  std::memcpy(&value, from, sizeof value);
  return value;
}

template <class Value>
inline void Store(void* to, Value value) {
  std::memcpy(to, &value, sizeof value);
}

// This is only a hint: what lies `distance` bytes from there need not exist.
inline void Prefetch(const uint8_t* near, std::ptrdiff_t distance) {
  __builtin_prefetch(reinterpret_cast<const void*>(reinterpret_cast<std::uintptr_t>(near) + distance));
}

// Loads each block from a place of its own. Builds with one block don't look at `second`.
inline Bytes LoadBlocks(const uint8_t* first, [[maybe_unused]] const uint8_t* second) {
#ifdef PRIM_HAS_AVX2
  return Bytes(_mm256_inserti128_si256(_mm256_castsi128_si256(Load<__m128i>(first)), Load<__m128i>(second), 1));
#else
  return Load(first);
#endif
}

// Loads each half of a block from a place of its own.
inline Bytes LoadHalfBlocks(const uint8_t* from, const int* offsets) {
  const auto half = [=](int i) { return Load<int64_t>(from + offsets[i]); };
#ifdef PRIM_HAS_AVX2
  // Unlike an insertion, a load into all lanes needs no shuffle.
  const auto everywhere = [=](int i) { return _mm256_set1_epi64x(half(i)); };
  const Register low = _mm256_blend_epi32(everywhere(0), everywhere(1), 0b00'00'11'00);
  const Register high = _mm256_blend_epi32(everywhere(2), everywhere(3), 0b11'00'00'00);
  return Bytes(_mm256_blend_epi32(low, high, 0b11'11'00'00));
#else
  return Bytes(_mm_set_epi64x(half(1), half(0)));
#endif
}

// ---- Order of lanes -------------------------------------------------------------------------------------------------

// Returns a block of `a`, then one of `b`. Builds with one block give `a`.
template <int blockOfA, int blockOfB>
inline Bytes JoinBlocks(Bytes a, [[maybe_unused]] Bytes b) {
#ifdef PRIM_HAS_AVX2
  using Quarters [[gnu::vector_size(vectorBytes)]] = int64_t;
  constexpr int first = 2 * blockOfA, second = 4 + 2 * blockOfB;
  return Bytes(__builtin_shufflevector(Quarters(a), Quarters(b), first, first + 1, second, second + 1));
#else
  return a;
#endif
}

// Each returns the lanes of the lower (upper) halves of a and b in turn.
inline Bytes InterleaveLow(Bytes a, Bytes b) { return Bytes(PRIM_INSTRUCTION(unpacklo_epi8, a, b)); }
inline Bytes InterleaveHigh(Bytes a, Bytes b) { return Bytes(PRIM_INSTRUCTION(unpackhi_epi8, a, b)); }
inline Words InterleaveLow(Words a, Words b) { return Words(PRIM_INSTRUCTION(unpacklo_epi16, a, b)); }
inline Words InterleaveHigh(Words a, Words b) { return Words(PRIM_INSTRUCTION(unpackhi_epi16, a, b)); }

// The first two widen half of the bytes to 16-bit lanes. Pack puts both halves together again: it takes lanes as signed
// and cuts them to 0..255.
inline Words WidenLow(Bytes bytes) { return Words(InterleaveLow(bytes, Bytes{})); }
inline Words WidenHigh(Bytes bytes) { return Words(InterleaveHigh(bytes, Bytes{})); }
inline Bytes Pack(Words low, Words high) { return Bytes(PRIM_INSTRUCTION(packus_epi16, low, high)); }
inline Words Pack(Integers low, Integers high) { return Words(PRIM_INSTRUCTION(packs_epi32, low, high)); }

// This works across the blocks: all lanes of `first` come before those of `second`.
inline Bytes PackInOrder(Words first, Words second) {
#ifdef PRIM_HAS_AVX2
  return Bytes(_mm256_permute4x64_epi64(Register(Pack(first, second)), 0b11'01'10'00));
#else
  return Pack(first, second);
#endif
}

// ---- Arithmetic -----------------------------------------------------------------------------------------------------

inline Bytes Larger(Bytes a, Bytes b) { return Bytes(PRIM_INSTRUCTION(max_epu8, a, b)); }

// These end at 255 and at 0.
inline Bytes AddUpTo255(Bytes a, Bytes b) { return Bytes(PRIM_INSTRUCTION(adds_epu8, a, b)); }
inline Bytes SubtractDownTo0(Bytes a, Bytes b) { return Bytes(PRIM_INSTRUCTION(subs_epu8, a, b)); }

// Returns (a * b) >> 16.
inline Words MultiplyHigh(Words a, Words b) { return Words(PRIM_INSTRUCTION(mulhi_epu16, a, b)); }
inline Words MultiplyHigh(Words a, uint16_t b) { return MultiplyHigh(a, Words{} + b); }
inline SignedWords MultiplyHigh(SignedWords a, int16_t b) {
  return SignedWords(PRIM_INSTRUCTION(mulhi_epi16, a, SignedWords{} + b));
}

// Lane i is a[2i] * b[2i] + a[2i + 1] * b[2i + 1].
inline Integers MultiplyAddPairs(SignedWords a, SignedWords b) { return Integers(PRIM_INSTRUCTION(madd_epi16, a, b)); }

// ---- SSSE3 and later. The baseline only declares them, for code under `if constexpr (hasByteShuffle)` ---------------

// Byte i is the byte of its block that selectors[i] names, or 0 for selectNothing.
Bytes Select(Bytes bytes, Bytes selectors);
inline constexpr uint8_t selectNothing = 0x80;

// Returns (a * b + 2^14) >> 15.
SignedWords MultiplyRounded(SignedWords a, SignedWords b);

// Lane i is bytes[2i] * first + bytes[2i + 1] * second.
SignedWords WeighPairs(Bytes bytes, int8_t first, int8_t second);

#ifdef PRIM_HAS_SSSE3
inline constexpr bool hasByteShuffle = true;

inline Bytes Select(Bytes bytes, Bytes selectors) { return Bytes(PRIM_INSTRUCTION(shuffle_epi8, bytes, selectors)); }

inline SignedWords MultiplyRounded(SignedWords a, SignedWords b) {
  return SignedWords(PRIM_INSTRUCTION(mulhrs_epi16, a, b));
}

inline SignedWords WeighPairs(Bytes bytes, int8_t first, int8_t second) {
  const Words weights = Words{} + static_cast<uint16_t>(uint8_t(first) | uint8_t(second) << 8);
  return SignedWords(PRIM_INSTRUCTION(maddubs_epi16, bytes, weights));
}
#else
inline constexpr bool hasByteShuffle = false;
#endif

// Repeats the high byte of each lane in both of its bytes.
inline Words RepeatHighBytes(Words words) {
#ifdef PRIM_HAS_SSSE3
  Bytes highBytes;
  for (int i = 0; i < vectorBytes; ++i) highBytes[i] = i % blockBytes | 1;
  return Words(Select(Bytes(words), highBytes));
#else
  return (words & 0xFF00) | words >> 8;
#endif
}

#undef PRIM_INSTRUCTION

} // namespace orva::PRIM_BUILD
