// Describes the containers of recordings. The table in container.cpp has a row for each, with all that is true of it:
// the library chooses names and codecs by it, and the engine writes by it. This header is free of libav, so that both
// can ask.
#pragma once

#include "engine/api/media_types.h"

#include <cstdint>
#include <initializer_list>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

namespace orva {

enum class Container : uint32_t { Avi, Mp4, Flv, Ts, Asf, Jux, Wmv, Wma, Wav, M3u8, Mp3, Mov, Dcm };

struct FileExtension {
  std::string_view text; // in capitals
  bool isFragmented = false;
};

// A structure is how the bytes of a file are arranged, and what finds room in it. Containers that differ only in their
// names and uses have it in common.
struct FileStructure {
  // The muxer is libavformat's, and its options are written as "name=value:name=value". Those of a stream are appended
  // when the muxer can't go back in what it has written. Those of fragments take the place of `options`; null: there is
  // no fragmented form.
  const char* muxer;
  const char* options = "";
  const char* streamOptions = "";
  const char* fragmentOptions = nullptr;

  // ---- Tracks
  std::initializer_list<uint32_t> video = {}, audio = {}; // FourCCs of frames, audio codes of audio
  // A file with PCM is written in this structure instead. Beside video that this one lacks, PCM becomes AAC.
  const FileStructure* withPcm = nullptr;
  // So is a file that goes on where another of the recording has ended.
  const FileStructure* whenContinued = nullptr;
  bool hasMetadata = false; // there can be a track of timed data
  bool hasThumbnail = false;
  bool statesCreation = false; // its time, without which libraries sort the file under 1904 or 1970
  bool hasRotation = false;    // it says how players turn the frames
  bool namesRawFrames = false; // by any FourCC; others know a few of libav's pixel formats
  uint32_t h265Tag = 0;        // the name that players look for, unless the muxer writes it by itself
  // In bytes. Longer tags are left out, since libavformat would damage the others, or write no file.
  size_t longestText = SIZE_MAX;
  // Turns the entries of tracks that stayed empty into padding, see track_list.h. Without it, a track that misses the
  // start of the file is lost, except in a transport stream.
  void (*eraseEmptyTracks)(std::span<uint8_t> header, const std::vector<bool>& isEmpty) = nullptr;
  bool erasesLastTracksOnly = false; // a track's number is its place
  // Changes the list of tracks so that the parameter sets of a video may change from frame to frame.
  void (*allowParameterSets)(std::span<uint8_t> header) = nullptr;

  // ---- Times
  bool hasTimes = true;                 // else the place of a frame or sample says when it is played
  bool playsBySampleCount = false;      // browsers ignore the times of audio, and count its samples
  bool hasDtsOnly = false;              // players show a frame when their decoder gives it out
  bool hasOneOrder = false;             // times never go back, even across tracks
  int64_t farthestStep = INT64_MAX / 4; // between two times of a track, in its units
  bool statesPriming = false;           // with the first packet
  // It takes tracks at any time, can be interrupted and entered anywhere, and keeps the times that its packets have.
  bool isTransportStream = false;

  // ---- The end of the file. Fragments are complete by themselves and need nothing of this.
  bool hasIndexAtEnd = false;
  // The header has the tags and the list of tracks. It also has an edit list, which can hide what lies before time 0.
  bool hasHeaderAtEnd = false;
  bool takesNotes = false; // for a repair, see sample_notes.h
};

struct ContainerFormat {
  Container container;
  FileExtension extensions[3]; // the usual one first
  const FileStructure* structure;
  uint32_t videoTracks, audioTracks; // at most
  bool isFragmented = false;         // made of pieces that are complete by themselves

  // ---- What the library's encoders make for it
  std::optional<uint32_t> onlyAudio = {}; // all audio is encoded to this
  std::optional<uint32_t> aac = {};       // the form of AAC, which also stands in for PCM that it can't hold

  // ---- Uses
  // The name under which the bytes go to a callback and to no file. Without one, a callback can't have them.
  const char* streamName = nullptr;
  bool fitsDisc = false;      // it is written straight through, as a disc needs it
  bool takesKey = true;       // it can be encrypted
  bool isPlaylist = false;    // the structure is that of its segments
  bool isListed = false;      // the recording database has an entry for it
  bool isDicom = false;       // it lies in a DICOM envelope
  bool joinsGroups = false;   // its usual extension names a member of a synchronized group
  bool keepsTimeline = false; // the times go on from one file of a recording to the next
  uint64_t fullBytes = 0;     // a recording then goes on in another file; 0: it may have any length

  bool HasIndexAtEnd() const { return structure->hasIndexAtEnd && !isFragmented; }
  bool HasHeaderAtEnd() const { return structure->hasHeaderAtEnd && !isFragmented; }
  bool HasEditList() const { return HasHeaderAtEnd(); }
  // Returns whether the first frames need the same distance between DTS and PTS as later ones.
  bool NeedsEvenDts() const { return HasEditList() || structure->hasDtsOnly; }
  bool TakesNotes() const { return structure->takesNotes && !isFragmented; }
  bool IsAudioOnly() const { return !videoTracks; }
  // The file can then be read while it grows, if there is such a form.
  void Fragment() { isFragmented = structure->fragmentOptions; }

  const FileStructure& StructureFor(bool hasPcm) const {
    return hasPcm && structure->withPcm ? *structure->withPcm : *structure;
  }
  // These tell whether a file can have a track of this codec. Which sizes and rates go with it, only the muxer knows.
  bool HoldsVideo(uint32_t fourCc) const;
  bool HoldsAudio(uint32_t audioFormat) const;
  bool HoldsOnlyWithoutPcm(uint32_t fourCc) const;
  // Returns the audio format that an encoder is to make for this container when `wanted` was asked for.
  uint32_t AudioFor(uint32_t wanted) const;
};

const ContainerFormat& FormatOf(Container container);
// The end of the name decides, in any case. It needs no dot, but at least one character in front. Any other name gives
// an AVI file.
ContainerFormat FindContainerFormat(std::string_view fileName);
std::string_view FindExtension(std::string_view fileName); // in capitals; empty: it has none that is known

// Tells whether the name is ".TS" or the like. With a callback such a name asks for the muxed stream without a file.
bool IsBareExtension(std::string_view fileName);

// Tells whether a file of this format can have a track of such audio, also by its rate and channels.
bool CanHoldAudio(const ContainerFormat& format, uint32_t audioFormat, const PcmFormat& pcm);

} // namespace orva
