/*
 * Writes a track table and a sealed note per sample into the media box, and parses both back from
 * bytes. NoteWriter has to be constructed where the table belongs; each Add follows its sample,
 * and CorrectMediaBox comes last. The position where the table or the latest note stops ties these
 * calls together, since it gives the size of the next sample and of the whole box. Writer and
 * reader agree on a note through CheckOf.
 */
#include "engine/containers/sample_notes.h"

#include "engine/api/color_space.h"
#include "engine/stream_times.h"

extern "C" {
#include <libavformat/avio.h>
#include <libavutil/crc.h>
#include <libavutil/intreadwrite.h>
}

#include <bit>

namespace orva::containers {
namespace {

constexpr std::string_view TableMark = "OrvaTrk1";
constexpr size_t TableHeadBytes = 12, TrackBytes = 36, CheckAt = 6;
// The head is 8 bytes of mark and 4 of count, an entry 7 * 4 + 8 bytes. With all 33 slots filled,
// the table takes 12 + 33 * 36 = 1200 bytes.
static_assert(TableHeadBytes + TrackSlots * TrackBytes <= LargestTrackTable);

// Zeroes the check field in a copy, so the result is the same before the check is put in and
// after.
uint16_t CheckOf(std::span<const uint8_t, SampleNote::Size> note, uint64_t distance) {
  uint8_t bytes[SampleNote::Size + sizeof distance];
  std::ranges::copy(note, bytes);
  AV_WL16(bytes + CheckAt, 0);
  AV_WL64(bytes + SampleNote::Size, distance);
  return uint16_t(av_crc(av_crc_get_table(AV_CRC_16_CCITT), 0, bytes, sizeof bytes));
}

} // namespace

void SealNote(std::span<uint8_t, SampleNote::Size> bytes, uint64_t distance) {
  AV_WL16(&bytes[CheckAt], CheckOf(bytes, distance));
}

// ---- Reading

std::optional<SampleNote> ReadSampleNote(std::span<const uint8_t, SampleNote::Size> bytes, uint64_t distance) {
  if (!std::ranges::equal(bytes.first(SampleNote::Mark.size()), SampleNote::Mark)) return std::nullopt;
  const int64_t time = int64_t(AV_RL64(&bytes[16]));
  // The slot limit is the length of Tracks, so that a caller can index with what it gets.
  if (AV_RL16(&bytes[CheckAt]) != CheckOf(bytes, distance) || bytes[4] >= TrackSlots || !IsTime(time))
    return std::nullopt;
  return SampleNote{bytes[4], bytes[5] != 0, AV_RL32(&bytes[8]), time, time + int32_t(AV_RL32(&bytes[12]))};
}

std::optional<Tracks> ReadTrackTable(Bytes bytes) {
  if (bytes.size() < TableHeadBytes || !std::ranges::equal(bytes.first(TableMark.size()), TableMark))
    return std::nullopt;
  const size_t count = AV_RL32(&bytes[TableMark.size()]);
  // Dividing keeps a huge count from overflowing: 84 bytes hold (84 - 12) / 36 = 2 entries, so a
  // count of 3 is refused.
  if (count > (bytes.size() - TableHeadBytes) / TrackBytes) return std::nullopt;
  Tracks tracks;
  for (size_t i = 0; i < count; ++i) {
    const uint8_t* const entry = &bytes[TableHeadBytes + i * TrackBytes];
    const auto word = [&](size_t index) -> uint32_t { return AV_RL32(entry + 4 * index); };
    const uint32_t slot = word(0);
    if (slot >= TrackSlots) return std::nullopt;
    const Track::Kind kind = slot < FirstAudioTrack ? Track::Kind::Video
                             : slot < MetadataTrack ? Track::Kind::Audio
                                                    : Track::Kind::Metadata;
    // The frame rate is last in the file, at byte 7 * 4 = 28, but fifth in Track. If a slot occurs
    // twice, the later entry wins.
    tracks[slot] = {kind,    word(1), word(2), word(3), std::bit_cast<double>(uint64_t(AV_RL64(entry + 28))),
                    word(4), word(5), word(6)};
    if (kind == Track::Kind::Audio && word(2)) tracks[slot]->parameterSets.assign(entry + 8, entry + 16);
  }
  return tracks;
}

// ---- Writing

NoteWriter::NoteWriter(AVIOContext& io, const Tracks& tracks, std::span<const uint32_t> chosen)
    : io(io), start(avio_tell(&io)) {
  for (const char letter : TableMark) avio_w8(&io, letter);
  avio_wl32(&io, uint32_t(chosen.size()));
  for (const uint32_t slot : chosen) {
    // Each chosen slot must be filled in the tracks, as nothing here tests it.
    const Track& track = *tracks[slot];
    uint8_t configuration[8] = {};
    if (track.kind == Track::Kind::Audio)
      std::copy_n(track.parameterSets.begin(), std::min(track.parameterSets.size(), sizeof configuration),
                  configuration);
    // One of the two sides of each OR is expected to be zero: configuration stays empty except for
    // audio, and audio has no width or height.
    for (const uint32_t word :
         {slot, track.codec, track.width | AV_RL32(configuration), track.height | AV_RL32(configuration + 4),
          track.channels, track.bitsPerSample, track.sampleRate})
      avio_wl32(&io, word);
    avio_wl64(&io, std::bit_cast<uint64_t>(track.frameRate));
  }
  end = avio_tell(&io);
}

void NoteWriter::Add(const SampleNote& note) {
  const int64_t position = avio_tell(&io);
  uint8_t bytes[SampleNote::Size] = {};
  std::ranges::copy(SampleNote::Mark, bytes);
  bytes[4] = uint8_t(note.slot);
  bytes[5] = note.isKeyFrame;
  // If the last note ended at 1000 and the position is 1500, the sample has 500 bytes. The note
  // then fills 1500 to 1524, where the next sample begins.
  AV_WL32(&bytes[8], uint32_t(position - end));
  AV_WL32(&bytes[12], uint32_t(std::min<int64_t>(note.pts - note.dts, INT32_MAX)));
  AV_WL64(&bytes[16], uint64_t(note.dts));
  SealNote(bytes, uint64_t(position - start));
  avio_write(&io, bytes, sizeof bytes);
  end = position + int64_t(sizeof bytes);
}

// In front of the box's header the muxer has left eight bytes for a longer one.
void NoteWriter::CorrectMediaBox() {
  constexpr int64_t ShortHeader = 8, LongHeader = 16;
  constexpr uint32_t LongSizeFollows = 1;
  // The trailer is already written, so the content ends at the last note and not at the current
  // position.
  const int64_t fileEnd = avio_tell(&io), content = end - start;
  const bool isLong = content + ShortHeader > UINT32_MAX;
  // The long form has 4 bytes of size, 4 of type and 8 of real size. It starts 8 bytes earlier, so
  // that the content needn't move.
  avio_seek(&io, start - (isLong ? LongHeader : ShortHeader), SEEK_SET);
  avio_wb32(&io, isLong ? LongSizeFollows : uint32_t(content + ShortHeader));
  avio_wl32(&io, FourCc("mdat"));
  if (isLong) avio_wb64(&io, uint64_t(content + LongHeader));
  avio_flush(&io);
  avio_seek(&io, fileEnd, SEEK_SET);
}

} // namespace orva::containers
