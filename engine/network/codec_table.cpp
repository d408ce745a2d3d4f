/*
 * Looks up what the protocols need to know about a codec, by its video or audio code. Compressed
 * video and audio come from constant tables, while the rows for raw video are built from the color
 * space layouts on first use. Both lookups go through one linear search and hand out pointers into
 * these tables, which therefore must stay in place once built.
 */
#include "engine/network/codec_table.h"

#include "engine/api/color_space.h"
#include "engine/api/media_types.h"

#include <algorithm>
#include <span>
#include <vector>

namespace orva::network {
namespace {

constexpr uint8_t Dynamic = DynamicPayloadType;
// Sets both bits, so that a test for either way of NDI accepts the row.
constexpr uint32_t Ndi = NdiRaw | NdiCompressed;

constexpr StreamCodec videoCodecs[] = {
    {color::H264, AV_CODEC_ID_H264, Rtp | Flv | Ts | Asf | NdiCompressed, "H264", Dynamic, 90000},
    {color::H265, AV_CODEC_ID_HEVC, Rtp | Ts | NdiCompressed, "H265", Dynamic, 90000},
    {color::Mpg2, AV_CODEC_ID_MPEG2VIDEO, Rtp | Ts | Asf | NdiCompressed, "MPV", 32, 90000},
    {color::Av01, AV_CODEC_ID_AV1, Rtp | NdiCompressed, "AV1", Dynamic, 90000},
};

std::vector<StreamCodec> RawLayouts() {
  std::vector<StreamCodec> rows;
  // These rows have a null RTP name, so check `carriages` for Rtp before using it.
  for (const ColorSpaceLayout& layout : colorSpaceLayouts)
    rows.push_back({layout.code, AV_CODEC_ID_RAWVIDEO, NdiRaw, nullptr});
  return rows;
}

// clang-format off
constexpr StreamCodec audioCodecs[] = {
  // code           id                      carriages             RTP name         type     clock  bits rate channels
  {audio::Pcm,      AV_CODEC_ID_PCM_S16BE,  Rtp | Ndi,            "L16",           Dynamic, 0,     16},
  {audio::Aac,      AV_CODEC_ID_AAC,        Rtp | Flv | Ts | Asf, "MPEG4-GENERIC", Dynamic},
  {audio::AacAdts,  AV_CODEC_ID_AAC,        Rtp | Flv | Ts | Asf, "MPEG4-GENERIC", Dynamic},
  {audio::Mp2,      AV_CODEC_ID_MP2,        Rtp | Ts | Asf,       "MPA",           14,      90000},
  {audio::Mp3,      AV_CODEC_ID_MP3,        Rtp | Flv | Ts | Asf, "MPA",           14,      90000},
  {audio::Opus,     AV_CODEC_ID_OPUS,       Rtp,                  "opus",          Dynamic, 0,     0,   48000},
  {audio::Ac3,      AV_CODEC_ID_AC3,        Rtp | Ts,             "ac3",           Dynamic},
  {audio::G711ALaw, AV_CODEC_ID_PCM_ALAW,   Rtp,                  "PCMA",          8,       0,     8},
  {audio::G711ULaw, AV_CODEC_ID_PCM_MULAW,  Rtp,                  "PCMU",          0,       0,     8},
  {audio::G722,     AV_CODEC_ID_ADPCM_G722, Rtp,                  "G722",          9,       8000,  4,   16000, 1},
  {audio::G726,     AV_CODEC_ID_ADPCM_G726, Rtp,                  "G726-32",       Dynamic, 0,     4,   8000,  1},
};
// clang-format on

const StreamCodec* Find(std::span<const StreamCodec> rows, uint32_t code) {
  // The key is the code and not the codec id, which AAC with and without ADTS share.
  const auto row = std::ranges::find(rows, code, &StreamCodec::code);
  // The result points into `rows`, so never pass a temporary table.
  return row == rows.end() ? nullptr : &*row;
}

} // namespace

const StreamCodec* FindStreamVideoCodec(uint32_t fourCc) {
  // Built once, even if threads race here, and never changed, so returned pointers stay valid.
  static const std::vector<StreamCodec> rawLayouts = RawLayouts();
  const StreamCodec* codec = Find(videoCodecs, fourCc);
  return codec ? codec : Find(rawLayouts, fourCc);
}
// A payload type of 0 is a real one here, that of PCMU, and doesn't mean unset.
const StreamCodec* FindStreamAudioCodec(uint32_t audioFormat) { return Find(audioCodecs, audioFormat); }

} // namespace orva::network
