/*
 * Joins field packets in a queue: Add merges a packet into the newest one held or appends it, and
 * Take hands them out from the front. The parser keeps parameter sets from one packet to the next,
 * so those without a partner must pass through Add too.
 */
#include "engine/source/field_pairs.h"

namespace orva::source {

bool FieldPairs::MayCome(std::string_view format, const StreamInfo& stream) {
  constexpr std::string_view OverRtp = "sdp"; // a transport stream
  // An unknown field order passes as well; only a stated progressive one rules pairs out.
  return (format == "mpegts" || format == OverRtp) && stream.parameters->codec_id == AV_CODEC_ID_H264 &&
         stream.parameters->field_order != AV_FIELD_PROGRESSIVE;
}

std::optional<h264::Field> FieldPairs::FieldOf(Bytes packet) {
  for (Bytes unit = NextUnit(packet); !unit.empty(); unit = NextUnit(packet)) {
    const uint8_t type = h264::TypeOf(unit);
    if (type == h264::SequenceSetUnit || type == h264::PictureSetUnit) parser.AddParameterSet(unit);
    if (type == h264::SliceUnit || type == h264::IdrUnit) return parser.ReadField(unit);
  }
  return std::nullopt;
}

void FieldPairs::Add(const SourcePacket& packet) {
  const std::optional<h264::Field> field = FieldOf(packet.Data());
  if (field && !held.empty() && held.back().unpaired && held.back().unpaired->frameNumber == field->frameNumber &&
      held.back().unpaired->isBottom != field->isBottom) {
    SourcePacket& first = held.back().packet;
    std::vector<uint8_t> both(first.Data().begin(), first.Data().end());
    Append(both, packet.Data());
    first.SetData(both);
    first.libav->flags |= packet.libav->flags & AV_PKT_FLAG_CORRUPT;
    // Two fields of 20 ms that both have times make 40.
    if (packet.libav->pts != NoTime) first.libav->duration += packet.Duration(); // else the first has that of the frame
    // A third field with this frame number then starts an entry of its own.
    held.back().unpaired.reset();
  } else {
    held.push_back({packet.Share(), field});
  }
}

bool FieldPairs::Take(SourcePacket& packet, bool isAtEnd) {
  // Once another entry stands behind a lone field, nothing can join it, since Add looks only at
  // the back.
  if (held.empty() || (held.size() == 1 && held.front().unpaired && !isAtEnd)) return false;
  packet = std::move(held.front().packet);
  held.pop_front();
  return true;
}

} // namespace orva::source
