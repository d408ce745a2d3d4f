#include "engine/source/packet_form.h"

#include "companions/bytes.h"
#include "engine/api/color_space.h"
#include "engine/containers/track.h"
#include "engine/extradata.h"

extern "C" {
#include <libavutil/intreadwrite.h>
}

#include <algorithm>

namespace orva::source {
namespace {

// Takes up to `count` bytes off the front: a header that is cut short reads as zeros.
Bytes Take(Bytes& rest, size_t count) {
  const Bytes taken = rest.first(std::min(count, rest.size()));
  rest = rest.subspan(taken.size());
  return taken;
}

size_t TakeNumber(Bytes& rest, size_t bytes) { return ReadBigEndian<size_t>(Take(rest, bytes)); }

// Returns false when a unit is said to be longer than what is left, which is then taken for all of it.
bool CopyUnits(Bytes& rest, size_t count, size_t lengthBytes, std::vector<uint8_t>& out) {
  bool isWhole = true;
  for (; count && !rest.empty(); --count) {
    const size_t length = TakeNumber(rest, lengthBytes);
    isWhole = isWhole && length <= rest.size();
    const Bytes unit = Take(rest, length);
    if (!unit.empty()) AppendUnit(out, unit);
  }
  return isWhole;
}

// Length fields of four bytes become start codes where they stand. Where this returns false, the packet has to be
// rebuilt.
bool ReplaceLengthsInPlace(AVPacket& packet) {
  constexpr size_t FieldBytes = sizeof StartCode;
  const size_t size = size_t(packet.size);
  size_t end = 0;
  while (end + FieldBytes < size && AV_RB32(packet.data + end)) end += FieldBytes + AV_RB32(packet.data + end);
  if (end != size || av_packet_make_writable(&packet) < 0) return false;
  for (size_t at = 0; at < size;) {
    uint8_t* const field = packet.data + at;
    at += FieldBytes + AV_RB32(field);
    std::ranges::copy(StartCode, field);
  }
  return true;
}

// These two read the decoder configuration records of ISO 14496-15, and return the size of the length fields in the
// packets.
size_t ReadAvcRecord(Bytes record, std::vector<uint8_t>& sets) {
  Take(record, 4); // version, profile and level
  const size_t lengthBytes = (TakeNumber(record, 1) & 3) + 1;
  CopyUnits(record, TakeNumber(record, 1) & 31, 2, sets);
  CopyUnits(record, TakeNumber(record, 1), 2, sets);
  return lengthBytes;
}

size_t ReadHevcRecord(Bytes record, std::vector<uint8_t>& sets) {
  Take(record, 21); // version, profile, level and format
  const size_t lengthBytes = (TakeNumber(record, 1) & 3) + 1;
  for (size_t arrays = TakeNumber(record, 1); arrays; --arrays) {
    Take(record, 1); // the type of its units
    CopyUnits(record, TakeNumber(record, 2), 2, sets);
  }
  return lengthBytes;
}

// Cameras and editors that write MOV often store the high byte of a sample first.
struct ReversedPcm {
  AVCodecID stored, converted;
  size_t sampleBytes;
};
constexpr ReversedPcm reversedPcm[] = {{AV_CODEC_ID_PCM_S16BE, AV_CODEC_ID_PCM_S16LE, 2},
                                       {AV_CODEC_ID_PCM_S24BE, AV_CODEC_ID_PCM_S24LE, 3},
                                       {AV_CODEC_ID_PCM_S32BE, AV_CODEC_ID_PCM_S32LE, 4}};

bool IsRecord(Bytes extradata) { return extradata.size() > 2 && (extradata[0] || extradata[1] || extradata[2] > 1); }

// A delimiter has to stay the first unit of its packet.
size_t DelimiterBytes(uint32_t codec, Bytes packet) {
  constexpr uint8_t H264Delimiter = 9, H265Delimiter = 35;
  Bytes rest = packet;
  const Bytes unit = codec == color::Av01 ? av1::NextUnit(rest) : NextUnit(rest);
  if (unit.empty() || codec == color::Mpg2) return 0;
  const bool isDelimiter = codec == color::Av01   ? av1::Type(unit) == av1::TemporalDelimiter
                           : codec == color::H264 ? (unit[0] & 31) == H264Delimiter
                                                  : (unit[0] >> 1 & 63) == H265Delimiter;
  return isDelimiter ? size_t(unit.data() + unit.size() - packet.data()) : 0;
}

// Some cameras leave out the list of key frames, and then MP4 takes every frame for one. The decoder of H.264 finds out
// by itself.
bool MayBeKeyFrame(AVCodecID codec, Bytes packet) {
  constexpr uint8_t Mpeg2Picture = 0, Mpeg2Intra = 1, Mpeg4Picture = 0xB6;
  if (codec == AV_CODEC_ID_HEVC) return IsKeyFrame(color::H265, packet) || !HasFirstSlice(color::H265, packet);
  const bool isMpeg2 = codec == AV_CODEC_ID_MPEG1VIDEO || codec == AV_CODEC_ID_MPEG2VIDEO;
  if (!isMpeg2 && codec != AV_CODEC_ID_MPEG4) return true;
  for (Bytes unit = NextUnit(packet); !unit.empty(); unit = NextUnit(packet)) {
    if (isMpeg2 && unit[0] == Mpeg2Picture && unit.size() > 2) return (unit[2] >> 3 & 7) == Mpeg2Intra;
    if (!isMpeg2 && unit[0] == Mpeg4Picture && unit.size() > 1) return unit[1] >> 6 == 0;
  }
  return true;
}

void UnmarkFalseKeyFrame(AVCodecID codec, SourcePacket& packet) {
  if (packet.IsKeyFrame() && !MayBeKeyFrame(codec, packet.Data())) packet.libav->flags &= ~AV_PKT_FLAG_KEY;
}

} // namespace

PacketForm::PacketForm(const AVCodecParameters& container)
    : videoCodec(containers::FindVideoCode(container.codec_id).value_or(0)) {
  const std::shared_ptr<AVCodecParameters> converted = CopyParameters(container);
  if (videoCodec) {
    ReadVideoHeader(Extradata(container));
    SetExtradata(*converted, parameterSets);
  }
  swapsNibbles = container.codec_id == AV_CODEC_ID_ADPCM_G726LE && container.bits_per_coded_sample == G726Bits;
  if (swapsNibbles) converted->codec_id = AV_CODEC_ID_ADPCM_G726;
  if (const auto row = std::ranges::find(reversedPcm, container.codec_id, &ReversedPcm::stored);
      row != std::end(reversedPcm)) {
    converted->codec_id = row->converted;
    reversedBytes = row->sampleBytes;
  }
  parameters = converted;
}

void PacketForm::ReadVideoHeader(Bytes extradata) {
  constexpr uint8_t Av1RecordMarker = 0x80;
  constexpr size_t Av1RecordBytes = 4;
  scratch.clear();
  lengthBytes = 0;
  if (videoCodec == color::H264 && IsRecord(extradata)) lengthBytes = ReadAvcRecord(extradata, scratch);
  if (videoCodec == color::H265 && IsRecord(extradata)) lengthBytes = ReadHevcRecord(extradata, scratch);
  if (videoCodec == color::Av01 && !extradata.empty() && extradata[0] & Av1RecordMarker)
    Take(extradata, Av1RecordBytes);
  FindParameterSets(videoCodec, lengthBytes ? Bytes(scratch) : extradata, parameterSets);
}

void PacketForm::Convert(SourcePacket& packet) {
  size_t size = 0;
  if (const uint8_t* header = av_packet_get_side_data(packet.libav.get(), AV_PKT_DATA_NEW_EXTRADATA, &size)) {
    if (videoCodec) {
      // In FLV, the start of a damaged key frame may pass for a header, which comes with the next frame then.
      if (lengthBytes && !IsRecord({header, size}))
        packet.libav->flags |= AV_PKT_FLAG_CORRUPT | AV_PKT_FLAG_KEY;
      else
        ReadVideoHeader({header, size});
      // A decoder that saw the record would expect length fields from then on.
      av_packet_shrink_side_data(packet.libav.get(), AV_PKT_DATA_NEW_EXTRADATA, 0);
    } else if (!std::ranges::equal(Bytes(header, size), Extradata(*parameters))) {
      const std::shared_ptr<AVCodecParameters> changed = CopyParameters(*parameters);
      SetExtradata(*changed, {header, size});
      parameters = changed;
    }
  }
  if (videoCodec)
    ConvertVideo(packet);
  else
    UnmarkFalseKeyFrame(parameters->codec_id, packet);
  if (reversedBytes) ReverseSamples(packet);
  if (!swapsNibbles) return;
  scratch.clear();
  for (const uint8_t byte : packet.Data()) scratch.push_back(uint8_t(byte << 4 | byte >> 4));
  packet.SetData(scratch);
}

void PacketForm::ReverseSamples(SourcePacket& packet) {
  const Bytes data = packet.Data();
  scratch.assign(data.begin(), data.end());
  for (auto sample = scratch.begin(); size_t(scratch.end() - sample) >= reversedBytes;
       sample += ptrdiff_t(reversedBytes))
    std::reverse(sample, sample + ptrdiff_t(reversedBytes));
  packet.SetData(scratch);
}

void PacketForm::ConvertVideo(SourcePacket& packet) {
  if (lengthBytes && !(lengthBytes == sizeof StartCode && ReplaceLengthsInPlace(*packet.libav))) {
    scratch.clear();
    Bytes units = packet.Data();
    if (!CopyUnits(units, SIZE_MAX, lengthBytes, scratch)) packet.libav->flags |= AV_PKT_FLAG_CORRUPT;
    packet.SetData(scratch);
  }
  if (packet.libav->flags & AV_PKT_FLAG_CORRUPT) return; // what looks like a parameter set there may be none
  UnmarkFalseKeyFrame(parameters->codec_id, packet);
  if (IsKeyFrame(videoCodec, packet.Data())) packet.libav->flags |= AV_PKT_FLAG_KEY;
  if (FindParameterSets(videoCodec, packet.Data(), scratch) && AreComplete(videoCodec, scratch))
    parameterSets.swap(scratch);
  else if (packet.IsKeyFrame() && !parameterSets.empty())
    AddParameterSets(packet);
}

void PacketForm::AddParameterSets(SourcePacket& packet) {
  const Bytes data = packet.Data();
  const size_t delimiter = DelimiterBytes(videoCodec, data);
  scratch.clear();
  Append(scratch, data.first(delimiter));
  Append(scratch, parameterSets);
  Append(scratch, data.subspan(delimiter));
  packet.SetData(scratch);
}

} // namespace orva::source
