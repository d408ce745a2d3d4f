#include "companions/engine/syntax/h264_restart.h"

#include <algorithm>
#include <bit>
#include <utility>

namespace orva::h264 {

namespace {

constexpr uint8_t StartCode[] = {0, 0, 0, 1};

void AppendUnit(std::vector<uint8_t>& out, Bytes unit) {
  Append(out, StartCode);
  Append(out, unit);
}

// A UnitEditor copies what follows the first byte of a NAL unit, and replaces some fields.
class UnitEditor {
 public:
  UnitEditor(Bytes unit, std::vector<uint8_t>& out) : source(unit.subspan(1)), out(out) {}

  void CopyTo(size_t position) {
    while (source.Position() < position) Write(source.Flag(), 1);
  }
  void SkipTo(size_t position) {
    while (source.Position() < position) source.Flag();
  }
  void Replace(uint32_t value, uint32_t count) {
    Write(value, count);
    source.Bits(count);
  }
  void Write(uint32_t value, uint32_t count) {
    pending = pending << count | (value & ((uint64_t(1) << count) - 1));
    for (pendingBits += count; pendingBits >= 8;) WriteByte(uint8_t(pending >> (pendingBits -= 8)));
  }
  void WriteNumber(uint32_t value) {
    const uint32_t width = uint32_t(std::bit_width(value + 1));
    Write(0, width - 1);
    Write(value + 1, width);
  }
  void WriteOperations(const std::vector<Operation>& operations, uint32_t endCode) {
    Write(1, 1);
    for (const auto& [code, value] : operations) {
      WriteNumber(code);
      WriteNumber(value);
    }
    WriteNumber(endCode);
  }

  // CABAC data begins at a whole byte. The byte before it is never 0, so the escapes in the data stay right.
  void CopyAlignedData() {
    Write(0xFF, -pendingBits % 8);
    Append(out, source.Rest());
  }
  // Data that is not CABAC follows the header at once, and ends with the last bit that is set.
  void CopyShiftedData() {
    CopyTo((source.Position() + 7) / 8 * 8);
    uint32_t zeros = 0;
    for (const uint8_t byte : source.Rest()) {
      if (zeros < 2 || byte != Escape) Write(byte, 8);
      zeros = byte ? 0 : zeros + 1;
    }
    if (pending & ((1u << pendingBits) - 1)) Write(0, 8 - pendingBits);
  }

 private:
  static constexpr uint8_t Escape = 3; // This byte keeps start codes out of the data.

  void WriteByte(uint8_t byte) {
    if (zeroBytes >= 2 && byte <= Escape) {
      out.push_back(Escape);
      zeroBytes = 0;
    }
    out.push_back(byte);
    zeroBytes = byte ? 0 : zeroBytes + 1;
  }

  BitReader source;
  std::vector<uint8_t>& out;
  uint64_t pending = 0;
  uint32_t pendingBits = 0, zeroBytes = 0;
};

// These are data partitions, and the slices of further layers and views.
bool IsOtherSlice(uint8_t type) { return (type > SliceUnit && type < IdrUnit) || (type >= 19 && type <= 21); }

} // namespace

bool Restart::Rewrite(StoredPacket& packet, bool isLeading) {
  if (stage != Stage::Done && IsKeyFrame(color::H264, packet.data)) stage = Stage::Done; // It is an IDR frame.
  if (stage == Stage::Done) return true;
  const auto bytes = std::make_shared<std::vector<uint8_t>>();
  bytes->reserve(packet.data.size() + packet.data.size() / 16);
  bool hasSlice = false, startsAnew = false;
  Bytes rest = packet.data;
  for (Bytes unit = NextUnit(rest); !unit.empty(); unit = NextUnit(rest)) {
    const uint8_t type = TypeOf(unit);
    if (!isLeading && type != DelimiterUnit) Append(*bytes, std::exchange(leadingSets, {}));
    if (type == SequenceSetUnit || type == PictureSetUnit) {
      parser.AddParameterSet(unit);
      if (isLeading) AppendUnit(leadingSets, unit);
    }
    const std::optional<SliceHeader> slice = type == SliceUnit ? parser.Read(unit) : std::nullopt;
    if (!slice) {
      if (!IsSettled() && (type == SliceUnit || IsOtherSlice(type))) return false;
      AppendUnit(*bytes, unit);
      continue;
    }
    if (!std::exchange(hasSlice, true) && !IsSettled() && !BeginFrame(*slice, isLeading)) return false;
    if (!isLeading && !AppendSlice(unit, *slice, *bytes)) return false;
    startsAnew |= std::ranges::count(slice->markings, ReleaseAll, &Operation::code) > 0;
  }
  if (hasSlice && !IsSettled()) {
    references.End();
    isAtKeyFrame = false;
    if (references.AreSettled()) stage = Stage::Renumbering;
  }
  if (startsAnew) stage = Stage::Done;
  packet.data = *bytes;
  packet.owner = bytes;
  return true;
}

bool Restart::BeginFrame(const SliceHeader& slice, bool isLeading) {
  if (isAtKeyFrame) {
    firstFrameNumber = slice.frameNumber;
    firstOrderCount = slice.orderCount + uint32_t(std::min(slice.bottomOrderDelta, 0));
  }
  return references.Begin(slice, isLeading);
}

bool Restart::AppendSlice(Bytes unit, const SliceHeader& slice, std::vector<uint8_t>& out) const {
  // Streams with intra refresh begin in this way.
  if (isAtKeyFrame && (slice.lists || !slice.isReference)) return false;
  Append(out, StartCode);
  out.push_back(isAtKeyFrame ? uint8_t(unit[0] - SliceUnit + IdrUnit) : unit[0]);
  UnitEditor editor(unit, out);
  editor.CopyTo(slice.at.frameNumber);
  editor.Replace(slice.frameNumber - firstFrameNumber - references.LeftOutCount(), slice.sequence.frameNumberBits);
  editor.CopyTo(slice.at.order);
  // idr_pic_id has to differ from that of an IDR frame just before. Encoders count it up from 0, so this one comes from
  // the other end.
  if (isAtKeyFrame) editor.WriteNumber(UINT16_MAX - (firstFrameNumber ^ firstOrderCount) % 1024);
  editor.Replace(slice.orderCount - firstOrderCount, slice.sequence.orderBits);
  if (!IsSettled()) {
    editor.CopyTo(slice.at.listChanges);
    for (uint32_t list = 0; list < slice.lists; ++list) {
      const std::optional<std::vector<Operation>> changes = references.ListChanges(slice, list);
      if (!changes) return false;
      editor.WriteOperations(*changes, EndOfChanges);
    }
    editor.SkipTo(slice.at.weights);
    editor.CopyTo(slice.at.markings);
    if (isAtKeyFrame)
      editor.Write(0, 2); // The frames before it are still shown, and it is no long-term reference.
    else if (slice.isReference)
      editor.WriteOperations(references.Markings(), EndOfMarkings);
    editor.SkipTo(slice.at.rest);
  }
  editor.CopyTo(slice.at.data);
  if (slice.isCabac)
    editor.CopyAlignedData();
  else
    editor.CopyShiftedData();
  return true;
}

} // namespace orva::h264
