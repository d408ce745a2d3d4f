/*
 * Constant tables say what each container can hold and how it is written, and a few lookups read
 * them. Each row of `formats` points to a FileStructure, which several rows may share, as MP4, JUX
 * and DCM share `mp4`. A file name leads by its ending to a row, which is given out as a copy with
 * the fragmentation that the extension asks for; a Container value leads to the row itself. The
 * codec questions are then answered from the row and the lists of its structure.
 */
#include "engine/containers/container.h"

#include "companions/ascii.h"
#include "engine/api/color_space.h"
#include "engine/api/file_writer.h"
#include "engine/containers/track.h"
#include "engine/containers/track_list.h"

#include <algorithm>

namespace orva {
namespace {

// ---- Structures

constexpr FileStructure avi = {
    .muxer = "avi",
    .options = "flipped_raw_rgb=1", // RGB is stored bottom-up, as AVI has it by nature
    .video = {color::H264, color::H265, color::Av01, color::Mpg2, color::Bgr24, color::Bgra32, color::Yuy2, color::Uyvy,
              color::Yv12, color::I420, color::Nv12, color::Yv24, color::Y800, color::P010, color::P210, color::Y416},
    .audio = {audio::Pcm, audio::Aac, audio::AacAdts, audio::Mp2, audio::Mp3},
    .namesRawFrames = true,
    .h265Tag = FourCc("HEVC"),
    .eraseEmptyTracks = containers::EraseInAvi,
    .erasesLastTracksOnly = true,
    .hasTimes = false,
    .hasDtsOnly = true,
    .hasIndexAtEnd = true,
};

// Muxer ends them by time, and libavformat by size, since it holds each in memory: the silence of hours comes at once.
constexpr char fragments[] = "use_editlist=0:frag_size=64M:movflags=empty_moov+frag_custom+default_base_moof";
// This is 1073741823 units of the track. At 48000 units per second, for example, it comes to about
// 22369 seconds, or 6.2 hours.
constexpr int64_t farthestStepInBoxes = INT32_MAX / 2; // there are 32 bits for the distance between two times

// It has to stand before `mp4`, which takes its address. Its list of video also limits MP4 files
// with PCM, so a codec added here becomes possible beside PCM there.
constexpr FileStructure quickTime = {
    .muxer = "mov",
    .streamOptions = "+skip_trailer",
    .fragmentOptions = fragments,
    .video = {color::H264, color::H265, color::Mpg2, color::Yuy2, color::Uyvy},
    .audio = {audio::Pcm, audio::Aac, audio::AacAdts, audio::Mp2, audio::Mp3, audio::Ac3},
    .hasMetadata = true,
    .statesCreation = true,
    .hasRotation = true,
    .h265Tag = FourCc("hvc1"),
    .eraseEmptyTracks = containers::EraseInMp4,
    .allowParameterSets = containers::AllowParameterSetsInMp4,
    .playsBySampleCount = true,
    .farthestStep = farthestStepInBoxes,
    .hasIndexAtEnd = true,
    .hasHeaderAtEnd = true,
    .takesNotes = true,
};

// PCM is in the list although `withPcm` takes over for it, so HoldsAudio accepts it and AudioFor
// leaves it as it is. AV1 is here and not in `quickTime`, so it can't go together with PCM.
constexpr FileStructure mp4 = {
    .muxer = "mp4",
    .streamOptions = "+skip_trailer",
    .fragmentOptions = fragments,
    .video = {color::H264, color::H265, color::Av01, color::Mpg2},
    .audio = {audio::Pcm, audio::Aac, audio::AacAdts, audio::Mp2, audio::Mp3, audio::Ac3},
    .withPcm = &quickTime, // PCM has no place in MP4 itself; players know it the QuickTime way
    .hasMetadata = true,
    .hasThumbnail = true,
    .statesCreation = true,
    .hasRotation = true,
    .h265Tag = FourCc("hvc1"),
    .eraseEmptyTracks = containers::EraseInMp4,
    .allowParameterSets = containers::AllowParameterSetsInMp4,
    .playsBySampleCount = true,
    .farthestStep = farthestStepInBoxes,
    .hasIndexAtEnd = true,
    .hasHeaderAtEnd = true,
    .takesNotes = true,
};

// Without an index at the end, ContainerWriter waits up to 10 seconds instead of 2 for the first
// packets of a track, unless the bytes are wanted by the owner or a sync interval is set.
constexpr FileStructure flv = {
    .muxer = "flv",
    .streamOptions = "flvflags=no_duration_filesize",
    .video = {color::H264},
    .audio = {audio::Aac, audio::AacAdts, audio::Mp3},
    .longestText = UINT16_MAX,
    .eraseEmptyTracks = containers::EraseInFlv,
};

// `isTransportStream` sends the writer down paths of its own: a new track joins by a restart of
// the muxer, and after a failed write the stream starts over at a later key frame. So it needs no
// `eraseEmptyTracks`.
constexpr FileStructure transportStream = {
    .muxer = "mpegts",
    .options = "mpegts_flags=initial_discontinuity",
    .video = {color::H264, color::H265, color::Mpg2},
    .audio = {audio::Aac, audio::AacAdts, audio::Mp2, audio::Mp3, audio::Ac3},
    .hasMetadata = true,
    .longestText = UINT8_MAX,
    .isTransportStream = true,
};

// The longest text is 65535 / 2 - 1 = 32766 units. With two bytes for each and two for the zero,
// that makes 65534, which still fits in 16 bits.
constexpr FileStructure asf = {
    .muxer = "asf",
    .video = {color::H264, color::Av01, color::Mpg2},
    .audio = {audio::Pcm, audio::Aac, audio::AacAdts, audio::Mp2, audio::Mp3},
    .statesCreation = true,
    .longestText = UINT16_MAX / 2 - 1, // in UTF-16, with a zero at the end
    .eraseEmptyTracks = containers::EraseInAsf,
    .hasDtsOnly = true,
    .hasOneOrder = true,
    .hasIndexAtEnd = true,
};

// Since `hasTimes` is false, the writer counts from 0 and fills a late start with silence. If the
// first packet lies at 0.5 s, at 48 kHz, 24000 silent frames go before it.
constexpr FileStructure wav = {.muxer = "wav", .options = "rf64=auto", .audio = {audio::Pcm}, .hasTimes = false};

// A continued file has no header that states the priming, so that players leave nothing out.
constexpr FileStructure continuedMp3 = {
    .muxer = "mp3", .options = "write_xing=0", .audio = {audio::Mp3}, .hasTimes = false};

// StructureFor looks only at `withPcm`, so it returns this structure for continued files, too;
// `whenContinued` has to be asked for separately.
constexpr FileStructure mp3 = {
    .muxer = "mp3", .audio = {audio::Mp3}, .whenContinued = &continuedMp3, .hasTimes = false, .statesPriming = true};

// ---- Containers

constexpr uint32_t Many = containers::StreamsOfAKind;

// Every value of Container needs a row, since FormatOf doesn't check for a missing one. The order
// of rows doesn't matter as long as no two extensions are equal. Unused places in `extensions`
// have an empty text, which FindMatch passes over. For DICOM, 7 << 29 bytes are 3.5 GiB, which
// leaves 512 MiB below the limit.
constexpr ContainerFormat formats[] = {
    {
        .container = Container::Avi,
        .extensions = {{"AVI"}},
        .structure = &avi,
        .videoTracks = Many,
        .audioTracks = Many,
        .onlyAudio = audio::Pcm,
    },
    {
        .container = Container::Mp4,
        .extensions = {{"MP4"}, {"FMP4", /*isFragmented=*/true}},
        .structure = &mp4,
        .videoTracks = Many,
        .audioTracks = Many,
        .aac = audio::Aac,
        .streamName = ".FMP4",
        .joinsGroups = true,
    },
    {
        .container = Container::Flv,
        .extensions = {{"FLV"}},
        .structure = &flv,
        .videoTracks = 1,
        .audioTracks = 1,
        .aac = audio::AacAdts,
        .streamName = ".FLV",
        .fitsDisc = true,
        .joinsGroups = true,
    },
    {
        .container = Container::Ts,
        .extensions = {{"TS"}, {"TS_W"}, {"TS+"}},
        .structure = &transportStream,
        .videoTracks = Many,
        .audioTracks = Many,
        .aac = audio::AacAdts,
        .streamName = ".TS",
        .fitsDisc = true,
        .joinsGroups = true,
        .keepsTimeline = true,
    },
    {
        .container = Container::Asf,
        .extensions = {{"ASF"}},
        .structure = &asf,
        .videoTracks = Many,
        .audioTracks = Many,
        .aac = audio::Aac,
        .joinsGroups = true,
    },
    {
        .container = Container::Jux,
        .extensions = {{"JUX"}},
        .structure = &mp4,
        .videoTracks = Many,
        .audioTracks = Many,
        .isFragmented = true,
        .isListed = true,
    },
    {
        .container = Container::Wmv,
        .extensions = {{"WMV"}},
        .structure = &asf,
        .videoTracks = Many,
        .audioTracks = Many,
        .aac = audio::Aac,
        .joinsGroups = true,
    },
    {
        .container = Container::Wma,
        .extensions = {{"WMA"}},
        .structure = &asf,
        .videoTracks = 0,
        .audioTracks = Many,
        .onlyAudio = audio::Pcm,
        .joinsGroups = true,
    },
    {
        .container = Container::Wav,
        .extensions = {{"WAV"}},
        .structure = &wav,
        .videoTracks = 0,
        .audioTracks = 1,
        .onlyAudio = audio::Pcm,
        .joinsGroups = true,
    },
    {
        .container = Container::M3u8,
        .extensions = {{"M3U8"}},
        .structure = &transportStream,
        .videoTracks = Many,
        .audioTracks = Many,
        .aac = audio::AacAdts,
        .streamName = ".M3U8",
        .isPlaylist = true,
        .joinsGroups = true,
    },
    {
        .container = Container::Mp3,
        .extensions = {{"MP3"}},
        .structure = &mp3,
        .videoTracks = 0,
        .audioTracks = 1,
        .onlyAudio = audio::Mp3,
    },
    {
        .container = Container::Mov,
        .extensions = {{"MOV"}},
        .structure = &quickTime,
        .videoTracks = Many,
        .audioTracks = Many,
        .aac = audio::Aac,
        .joinsGroups = true,
    },
    {
        .container = Container::Dcm,
        .extensions = {{"DCM"}},
        .structure = &mp4,
        .videoTracks = 1,
        .audioTracks = 1,
        .onlyAudio = audio::Pcm, // the envelope makes AAC of it
        .takesKey = false,       // DICOM's header is not part of the stream
        .isDicom = true,
        .joinsGroups = true,
        .fullBytes = uint64_t(7) << 29, // the limit is 4 GiB, and the next key frame may take a while
    },
};

// An empty list holds nothing, which is how WAV and MP3 turn down all video.
bool Lists(std::initializer_list<uint32_t> codecs, uint32_t code) { return std::ranges::count(codecs, code) > 0; }

// The defaults are the answer for an unknown name: AVI, with an empty extension. The empty text
// tells this case from a name that really ends in "AVI".
struct Match {
  const ContainerFormat* format = &FormatOf(Container::Avi);
  FileExtension extension = {};
};

// The longest extension counts, since "FMP4" ends in another.
Match FindMatch(std::string_view name) {
  Match found;
  const std::string upper = UpperCase(name);
  // "clip.fmp4" first matches "MP4", as 3 > 0, and then "FMP4", as 4 > 3. Every text ends with an
  // empty one, so it is the last comparison, 0 > 0, that rejects unused places. A name that is
  // just "MP4" fails the first one, having nothing in front.
  for (const ContainerFormat& format : formats)
    for (const FileExtension& extension : format.extensions)
      if (upper.size() > extension.text.size() && upper.ends_with(extension.text) &&
          extension.text.size() > found.extension.text.size())
        found = {&format, extension};
  // The text of the extension points into the table and not into `upper`, so it stays valid after
  // the return.
  return found;
}

} // namespace

// The container must have a row: without one, the end of the table would be dereferenced.
const ContainerFormat& FormatOf(Container container) {
  return *std::ranges::find(formats, container, &ContainerFormat::container);
}

ContainerFormat FindContainerFormat(std::string_view fileName) {
  const Match found = FindMatch(fileName);
  ContainerFormat format = *found.format;
  // The row's own flag is kept, so JUX stays fragmented although its extension doesn't say so,
  // while MP4 becomes fragmented only through "FMP4".
  format.isFragmented |= found.extension.isFragmented;
  return format;
}

std::string_view FindExtension(std::string_view fileName) { return FindMatch(fileName).extension.text; }

bool IsBareExtension(std::string_view fileName) {
  const std::string_view extension = FindExtension(fileName);
  // For ".ts_w" the extension has 4 characters and the name 1 + 4. "a.ts" is too long, and "xts"
  // has no dot. Reading the first character is allowed because a match implies a name longer than
  // its extension.
  return !extension.empty() && fileName[0] == '.' && fileName.size() == 1 + extension.size();
}

bool ContainerFormat::HoldsVideo(uint32_t fourCc) const { return Lists(structure->video, fourCc); }

// True for AV1 in MP4, since `quickTime` takes over with PCM and lacks it. Where a structure has
// no `withPcm`, both lists are the same and the answer is false.
bool ContainerFormat::HoldsOnlyWithoutPcm(uint32_t fourCc) const {
  return HoldsVideo(fourCc) && !Lists(StructureFor(/*hasPcm=*/true).video, fourCc);
}

bool ContainerFormat::HoldsAudio(uint32_t audioFormat) const { return Lists(structure->audio, audioFormat); }

// `onlyAudio` overrides any wish, so WAV gives PCM even when AAC is wanted. Otherwise the two
// forms of AAC are exchanged for the one that the container uses: FLV turns Aac into AacAdts.
uint32_t ContainerFormat::AudioFor(uint32_t wanted) const {
  if (onlyAudio) return *onlyAudio;
  const bool isAac = wanted == audio::Aac || wanted == audio::AacAdts;
  // PCM for FLV becomes AacAdts this way, while MP4 and ASF list PCM and keep it.
  const bool lacksPcm = wanted == audio::Pcm && !HoldsAudio(audio::Pcm);
  // A row without `aac`, such as JUX, leaves the wanted format unchanged. So do all rows without
  // `onlyAudio` for MP2, MP3 and AC-3, and HoldsAudio isn't asked about these.
  return isAac || lacksPcm ? aac.value_or(wanted) : wanted;
}

} // namespace orva
