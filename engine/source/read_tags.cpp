/*
 * Reads what a container and a codec tell of the picture, of the recording's origin and of a
 * stream's language. ReadPictureTags comes first with the container's word, and
 * CompletePictureTags then fills the gaps from a frame without replacing what is there.
 * ReadOriginTags puts the keys in lower case before it drops and renames some, because its tables
 * are matched against such keys.
 */
#include "engine/source/read_tags.h"

#include "companions/ascii.h"
#include "engine/bitstream.h"
#include "engine/libav_versions.h"

namespace orva::source {
namespace {

constexpr AVPacketSideDataType copied[] = {AV_PKT_DATA_DISPLAYMATRIX,       AV_PKT_DATA_STEREO3D,
                                           AV_PKT_DATA_SPHERICAL,           AV_PKT_DATA_MASTERING_DISPLAY_METADATA,
                                           AV_PKT_DATA_CONTENT_LIGHT_LEVEL, AV_PKT_DATA_DOVI_CONF};

struct FrameRow {
  AVFrameSideDataType inFrame;
  AVPacketSideDataType inStream;
};
constexpr FrameRow light[] = {{AV_FRAME_DATA_MASTERING_DISPLAY_METADATA, AV_PKT_DATA_MASTERING_DISPLAY_METADATA},
                              {AV_FRAME_DATA_CONTENT_LIGHT_LEVEL, AV_PKT_DATA_CONTENT_LIGHT_LEVEL}};

// Works for the parameters of a stream as for a frame: both name these members alike.
template <class Codec>
ColorTags ColorOf(const Codec& codec, AVColorSpace matrix) {
  // The matrix is a parameter of its own, since AVCodecParameters calls it color_space and AVFrame
  // calls it colorspace.
  return {uint8_t(codec.color_primaries), uint8_t(codec.color_trc), uint8_t(matrix), uint8_t(codec.color_range)};
}

struct PhoneRow {
  const char *name, *commonName;
};
constexpr PhoneRow phones[] = {{"com.apple.quicktime.location.iso6709", "location"},
                               {"location-eng", "location"},
                               {"com.apple.quicktime.make", "make"},
                               {"com.android.manufacturer", "make"},
                               {"com.apple.quicktime.model", "model"},
                               {"com.android.model", "model"}};
// These describe the file, and not what it holds.
constexpr const char* ofTheFile[] = {"major_brand", "minor_version", "compatible_brands", "encoder", "timecode"};

std::string TextOf(const AVDictionary* tags, const char* name) {
  // Without flags the whole key must match, but not its case. A missing tag and an empty one give
  // the same result.
  const AVDictionaryEntry* const tag = av_dict_get(tags, name, nullptr, 0);
  return tag ? tag->value : "";
}

} // namespace

PictureTags ReadPictureTags(const AVStream& stream) {
  PictureTags tags;
  tags.color = ColorOf(*stream.codecpar, stream.codecpar->color_space);
  for (const AVPacketSideDataType type : copied) {
    // An absent type gets no entry at all. CompletePictureTags relies on this, as its try_emplace
    // adds only where the key is missing.
    if (const Bytes data = libav::SideData(stream, type); !data.empty())
      tags.sideData[type].assign(data.begin(), data.end());
  }
  return tags;
}

void CompletePictureTags(const AVFrame& frame, PictureTags& tags) {
  const ColorTags own = ColorOf(frame, frame.colorspace);
  const auto complete = [](uint8_t& known, uint8_t found, uint8_t unknown) {
    if (known == unknown) known = found;
  };
  complete(tags.color.primaries, own.primaries, ColorTags::Unknown);
  complete(tags.color.transfer, own.transfer, ColorTags::Unknown);
  complete(tags.color.matrix, own.matrix, ColorTags::Unknown);
  // The range has another mark for unknown: libav's unspecified range is 0, while a matrix of 0
  // means RGB.
  complete(tags.color.range, own.range, 0);
  for (const FrameRow& row : light)
    if (const AVFrameSideData* data = av_frame_get_side_data(&frame, row.inFrame))
      tags.sideData.try_emplace(row.inStream, data->data, data->data + data->size);
}

OriginTags ReadOriginTags(const AVFormatContext& context) {
  OriginTags tags;
  const AVDictionaryEntry* tag = nullptr;
  // The empty name is a prefix of every key, and the search resumes after the tag passed in, so
  // this visits the whole dictionary. Of keys that differ only in case, the last one wins.
  while ((tag = av_dict_get(context.metadata, "", tag, AV_DICT_IGNORE_SUFFIX)))
    tags.texts[LowerCase(tag->key)] = tag->value;
  for (const char* name : ofTheFile) tags.texts.erase(name);
  // Inserting a renamed node doesn't replace an entry. If a file has both the QuickTime and the
  // Android key for the make, the earlier row becomes "make" and the other is dropped; a plain
  // "make" goes before both.
  for (const PhoneRow& row : phones)
    if (auto text = tags.texts.extract(row.name)) {
      text.key() = row.commonName;
      tags.texts.insert(std::move(text));
    }
  // A transport stream has but the name of its program, and libavformat's muxer makes one up where there is no title.
  constexpr std::string_view MadeUp = "Service01";
  // A title from the file's own tags stays, and otherwise the first program with a usable name
  // provides it.
  for (const AVProgram* program : std::span(context.programs, context.nb_programs))
    if (const std::string name = TextOf(program->metadata, "service_name"); !name.empty() && name != MadeUp)
      tags.texts.try_emplace("title", name);
  return tags;
}

std::string ReadLanguage(const AVStream& stream) { return TextOf(stream.metadata, "language"); }

} // namespace orva::source
