// A plain MP4 or QuickTime file gets its index last, so a host that is killed leaves samples that nothing describes.
// The muxer therefore puts a table of the tracks at the start of the media box and a note behind each sample. Players
// never see them, since the index doesn't point there; a repair rebuilds the index from them. Numbers are
// little-endian.
//
//   table  "OrvaTrk1", u32 count; for each track:
//          u32 slot, codec, width, height, channels, bits, sample rate; f64 frame rate
//          HE-AAC and its like have the first bytes of their configuration in place of width and height
//   note   0 "OrvN"; 4 u8 slot; 5 u8 key frame; 6 u16 check; 8 u32 size;
//          12 i32 presentation less DTS; 16 i64 DTS
//
// Times are ticks. The check is a CRC-16 of the note and of its distance from the table, so that a note that is part of
// a sample doesn't count.
#pragma once

#include "engine/containers/track.h"

struct AVIOContext;

namespace orva::containers {

struct SampleNote {
  static constexpr size_t Size = 24;
  static constexpr std::string_view Mark = "OrvN";

  uint32_t slot = 0;
  bool isKeyFrame = false;
  uint32_t sampleBytes = 0;
  int64_t dts = 0, pts = 0;
};

// `distance`: of the note from the start of the table.
std::optional<SampleNote> ReadSampleNote(std::span<const uint8_t, SampleNote::Size> bytes, uint64_t distance);
void SealNote(std::span<uint8_t, SampleNote::Size> bytes, uint64_t distance); // puts in the check

inline constexpr size_t LargestTrackTable = 2048;
std::optional<Tracks> ReadTrackTable(Bytes bytes);

class NoteWriter {
 public:
  // Right after the muxer's header, which ends with that of the media box.
  NoteWriter(AVIOContext& io, const Tracks& tracks, std::span<const uint32_t> chosen);

  void Add(const SampleNote& note); // right after its sample, whose size it measures itself
  void CorrectMediaBox();           // after the trailer: the muxer has counted its samples only

 private:
  AVIOContext& io;
  const int64_t start;
  int64_t end;
};

} // namespace orva::containers
