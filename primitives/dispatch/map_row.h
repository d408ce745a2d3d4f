// MapRow runs the code for one vector of pixels over a whole row. This is a kernel header, and needs vectors.h.
//
//   MapRow(width, [](const uint8_t* src, uint8_t* dst) { ... }, From<3>{rgb}, To<1>{gray});
//
// The body reads and writes vectorBytes pixels at each of its pointers. What is left at the end of the row goes through
// copies, so that nothing outside the row is touched. A destination may be one of the sources.

namespace orva::PRIM_BUILD {

// The pixels of the row have `pixelBytes` bytes.
template <class Byte, int pixelBytes>
struct RowOf {
  Byte* first;
  Byte* At(std::ptrdiff_t pixel) const { return first + pixelBytes * pixel; }
};

template <int pixelBytes>
using From = RowOf<const uint8_t, pixelBytes>;
template <int pixelBytes>
using To = RowOf<uint8_t, pixelBytes>;

// This stands in for the last pixels of a row while it lives.
template <class Byte, int pixelBytes>
class RestOfRow {
 public:
  RestOfRow(RowOf<Byte, pixelBytes> row, int done, int count) : rest(row.At(done)), bytes(pixelBytes * (count - done)) {
    if constexpr (std::is_const_v<Byte>) std::memcpy(copy, rest, bytes);
  }
  ~RestOfRow() {
    if constexpr (!std::is_const_v<Byte>) std::memcpy(rest, copy, bytes);
  }

  RowOf<Byte, pixelBytes> Row() { return {copy}; }

 private:
  Byte* rest;
  std::size_t bytes;
  uint8_t copy[pixelBytes * vectorBytes] = {};
};

// This is compiled once for each body, with all that the body calls inside it.
template <class Body, class... Rows>
[[gnu::noinline, gnu::flatten]] void MapVectors(std::ptrdiff_t count, Body body, Rows... rows) {
  for (std::ptrdiff_t pixel = 0; pixel < count; pixel += vectorBytes) body(rows.At(pixel)...);
}

template <class Body, class... Rows>
inline void MapRow(int count, Body body, Rows... rows) {
  if (count < 1) return;
  const int whole = count / vectorBytes * vectorBytes;
  MapVectors(whole, body, rows...);
  if (whole < count) MapVectors(vectorBytes, body, RestOfRow(rows, whole, count).Row()...);
}

// Packs two halves of a result in 16-bit lanes, or those of each result in an array, and cuts them to 0..255.
template <class Result>
inline auto PackResults(const Result& low, const Result& high) {
  if constexpr (sizeof low == vectorBytes) {
    return Pack(Words(low), Words(high));
  } else {
    std::array<Bytes, sizeof low / vectorBytes> packed;
    for (std::size_t i = 0; i < packed.size(); ++i) packed[i] = Pack(Words(low[i]), Words(high[i]));
    return packed;
  }
}

// Applies a formula for 16-bit lanes to vectors of bytes.
template <class Formula, class... Vectors>
inline auto InWords(Formula formula, Vectors... bytes) {
  return PackResults(formula(WidenLow(bytes)...), formula(WidenHigh(bytes)...));
}

} // namespace orva::PRIM_BUILD
