#include "engine/syntax/h264_restart.h"

#include "engine/api/color_space.h"
#include "engine/syntax/unit_editor.h"

#include <algorithm>
#include <utility>

namespace orva::h264 {

namespace {

// Where no frame has to be released, nothing is written. The DPB may still have frames from before the key frame, or
// frames that stand in for lost ones, and then a decoder releases the oldest of these by itself.
void WriteOperations(UnitEditor& editor, const std::vector<Operation>& operations, uint32_t endCode) {
  editor.Write(!operations.empty(), 1);
  if (operations.empty()) return;
  for (const auto& [code, value] : operations) {
    editor.WriteNumber(code);
    editor.WriteNumber(value);
  }
  editor.WriteNumber(endCode);
}

// These are data partitions, and the slices of further layers and views.
bool IsOtherSlice(uint8_t type) { return (type > SliceUnit && type < IdrUnit) || (type >= 19 && type <= 21); }

} // namespace

bool Restart::Rewrite(StoredPacket& packet, bool isLeftOut) {
  if (IsKeyFrame(color::H264, packet.data)) stage = Stage::Done;       // It is an IDR frame.
  if (stage == Stage::Done || FindLayer(packet.data) < 0) return true; // the latter: it has no frame
  const bool isRewritten = Follow(packet, isLeftOut) && (isLeftOut || RewriteUnits(packet));
  if (!isRewritten) stage = Stage::Done;
  if (stage != Stage::Settling) return isRewritten;
  references.End(isLeftOut);
  if (references.AreSettled()) stage = Stage::Renumbering;
  return true;
}

// The first slice tells how the frame is numbered.
bool Restart::Follow(const StoredPacket& packet, bool isLeftOut) {
  bool hasSlice = false;
  Bytes rest = packet.data;
  for (Bytes unit = NextUnit(rest); !unit.empty(); unit = NextUnit(rest)) {
    const uint8_t type = TypeOf(unit);
    const bool isSet = type == SequenceSetUnit || type == PictureSetUnit;
    if (isSet) parser.AddParameterSet(unit);
    if (isSet && isLeftOut) AppendUnit(leftSets, unit);
    if (IsSettled()) continue;
    if (IsOtherSlice(type)) return false;
    if (type != SliceUnit || std::exchange(hasSlice, true)) continue;
    const std::optional<SliceHeader> slice = parser.Read(unit);
    if (!slice || !references.Begin(*slice)) return false;
  }
  return true;
}

bool Restart::RewriteUnits(StoredPacket& packet) {
  const auto bytes = std::make_shared<std::vector<uint8_t>>();
  bytes->reserve(packet.data.size() + packet.data.size() / 16);
  bool startsAnew = false;
  Bytes rest = packet.data;
  for (Bytes unit = NextUnit(rest); !unit.empty(); unit = NextUnit(rest)) {
    const uint8_t type = TypeOf(unit);
    if (type != DelimiterUnit) Append(*bytes, std::exchange(leftSets, {}));
    const std::optional<SliceHeader> slice = type == SliceUnit ? parser.Read(unit) : std::nullopt;
    if (!slice && type == SliceUnit && !IsSettled()) return false;
    if (!slice) {
      AppendUnit(*bytes, unit);
      continue;
    }
    if (isAtKeyFrame) {
      firstFrameNumber = slice->frameNumber;
      firstOrderCount = slice->orderCount + uint32_t(std::min(slice->bottomOrderDelta, 0));
    }
    if (!AppendSlice(unit, *slice, *bytes)) return false;
    startsAnew |= std::ranges::count(slice->markings, ReleaseAll, &Operation::code) > 0;
  }
  isAtKeyFrame = false;
  if (startsAnew) stage = Stage::Done; // The source itself begins to count anew.
  packet.data = *bytes;
  packet.owner = bytes;
  return true;
}

bool Restart::AppendSlice(Bytes unit, const SliceHeader& slice, std::vector<uint8_t>& out) const {
  // Streams with intra refresh begin in this way.
  if (isAtKeyFrame && (slice.lists || !slice.isReference)) return false;
  Append(out, StartCode);
  out.push_back(isAtKeyFrame ? uint8_t(unit[0] - SliceUnit + IdrUnit) : unit[0]);
  UnitEditor editor(unit, /*headerBytes=*/1, out);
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
      WriteOperations(editor, *changes, EndOfChanges);
    }
    editor.SkipTo(slice.at.weights);
    editor.CopyTo(slice.at.markings);
    if (isAtKeyFrame)
      editor.Write(0, 2); // The frames before it are still shown, and it is no long-term reference.
    else if (slice.isReference)
      WriteOperations(editor, references.Markings(), EndOfMarkings);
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
