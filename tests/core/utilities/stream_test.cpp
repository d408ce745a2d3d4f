/*
 * Checks what two calls read out of raw H.264 and H.265 bytes: the kind of color and the layer of
 * the first frame. Real parameter sets come from encoders that are opened but never given a frame,
 * and rarer ones are put together bit by bit. Outputs start as Untouched, so a call that found
 * nothing can be told from one that wrote an answer.
 */
#include "engine/libav.h"
#include "include/orva/utilities.h"

extern "C" {
#include <libavutil/opt.h>
}

#include <gtest/gtest.h>

#include <random>

namespace orva {
namespace {

constexpr uint32_t Untouched = 99;

struct Stream {
  const char *encoder, *parameters;
  AVPixelFormat format;
  AVColorSpace matrix;
  AVColorRange range;
  uint32_t kind;
};
// These encoders write as many of the optional fields before the color description as they can.
const Stream streams[] = {
    {"libx264", "cabac=0:bframes=0:8x8dct=0:weightp=0", AV_PIX_FMT_YUV420P, AVCOL_SPC_UNSPECIFIED, AVCOL_RANGE_MPEG, 1},
    {"libx264", "interlaced=1:sar=7/5:overscan=crop", AV_PIX_FMT_YUV420P, AVCOL_SPC_SMPTE170M, AVCOL_RANGE_MPEG, 5},
    {"libx264", "cqm=jvt", AV_PIX_FMT_YUV444P, AVCOL_SPC_BT470BG, AVCOL_RANGE_JPEG, 4},
    {"libx265", "log-level=none:pools=none", AV_PIX_FMT_YUV420P, AVCOL_SPC_BT709, AVCOL_RANGE_JPEG, 0},
    {"libx265", "log-level=none:pools=none:scaling-list=default:temporal-layers=1:sar=7\\:5", AV_PIX_FMT_YUV444P10LE,
     AVCOL_SPC_SMPTE170M, AVCOL_RANGE_MPEG, 5}};

std::vector<uint8_t> ParameterSets(const Stream& stream) {
  const CodecContextPointer context = Own(avcodec_alloc_context3(avcodec_find_encoder_by_name(stream.encoder)));
  context->width = context->height = 100, context->time_base = {1, 25}, context->thread_count = 1;
  context->pix_fmt = stream.format, context->colorspace = stream.matrix, context->color_range = stream.range;
  // Makes the encoder put its parameter sets into extradata on opening, so no frame has to be
  // encoded.
  context->flags |= AV_CODEC_FLAG_GLOBAL_HEADER;
  av_opt_set(context->priv_data, context->codec_id == AV_CODEC_ID_H264 ? "x264-params" : "x265-params",
             stream.parameters, 0);
  EXPECT_EQ(avcodec_open2(context.get(), nullptr, nullptr), 0);
  return {context->extradata, context->extradata + context->extradata_size};
}

uint32_t ColorKind(const std::vector<uint8_t>& bytes) {
  uint32_t kind = Untouched;
  // The call has to return 0 for cut, damaged and even empty input too; only an untouched kind
  // shows that nothing was found.
  EXPECT_EQ(ORVA_GET_H264_BUFFER_COLOR_INFO(bytes.data(), uint32_t(bytes.size()), &kind), 0u);
  return kind;
}

TEST(StreamColor, IsReadFromWholeSetsAndNeverMadeUpFromBrokenOnes) {
  std::minstd_rand random;
  for (const Stream& stream : streams) {
    SCOPED_TRACE(stream.parameters);
    std::vector<uint8_t> sets = ParameterSets(stream);
    EXPECT_EQ(ColorKind(sets), stream.kind);
    sets.resize(std::min<size_t>(sets.size(), 100));
    for (auto end = sets.begin(); end != sets.end(); ++end) {
      const uint32_t kind = ColorKind({sets.begin(), end});
      EXPECT_TRUE(kind == Untouched || kind == stream.kind) << end - sets.begin();
    }
    for (int round = 0; round < 2000; ++round) { // lets the sanitizers look, and shows that it comes to an end
      std::vector<uint8_t> damaged = sets;
      // About a third of the new values are zero, as runs of zeros are what start codes are made
      // of. The default seed repeats the same damage on each run.
      for (int i = 0; i < 4; ++i) damaged[random() % damaged.size()] = uint8_t(random() % 3 ? random() : 0);
      ColorKind(damaged);
    }
  }
}

// This is written by hand: no encoder here puts scaling lists into an H.264 sequence set, or reference sets into an
// H.265 one.
TEST(StreamColor, StepsOverListsOfAnyLength) {
  const auto unit = [](std::vector<uint8_t> bytes, std::string bits) {
    const std::string fullRangeBt601 = "1 0 0 1 101 1 1 00000110 00000110 00000110 1";
    bits += fullRangeBt601;
    std::erase(bits, ' ');
    // Only whole groups of eight are taken, so seven zeros save the last bits without adding a
    // needless byte: 9 bits become 16, while 8 become 15 and still give one byte.
    bits.append(7, '0');
    for (size_t i = 0; i + 8 <= bits.size(); i += 8) bytes.push_back(uint8_t(std::stoi(bits.substr(i, 8), nullptr, 2)));
    return bytes;
  };
  // Eight lists: one written out as 16 differences of zero, one whose first difference, code 16
  // for -8, takes the scale from 8 to 0 and ends it at once, and six absent ones.
  const std::string scalingLists = "1 " + std::string(16, '1') + " 1 000010001 000000";
  EXPECT_EQ(ColorKind(unit({0, 0, 1, 0x67, 100, 0, 40},
                           "1 010 1 1 0 1 " + scalingLists + " 1 010 0 1 1 011 010 011 010 0 00100 00100 1 1 0")),
            4u);
  // Three sets: the first names two pictures, and the second is predicted from it and so has 2 + 1
  // entries, 1, 01 and 00. It keeps two of them, so the third set has three entries again.
  const std::string referenceSets = "00100  011 1 1 1 1 1  1 1 1 1 01 00  1 1 1 1 1 1";
  EXPECT_EQ(ColorKind(unit({0, 0, 1, 0x42, 1, 1, 1, 0x60, 1, 1, 1, 0x90, 1, 1, 1, 1, 1, 93},
                           "1 010 00100 00100 0 1 1 1 1 111 111111 0 11 0 " + referenceSets + " 1 010 0101 1 11")),
            4u);
}

TEST(StreamLayer, IsThatOfTheFirstFrame) {
  // In the second case the layer is the top three bits of 0x4F, 010, which is 2. The last two
  // cases end before a frame begins.
  const std::pair<std::vector<uint8_t>, uint32_t> cases[] = {
      {{0, 0, 1, 0x67, 66, 0, 0, 0, 1, 0x65, 0x88}, 0},
      {{0, 0, 1, 0x0E, 0x80, 0x80, 0x4F, 0, 0, 1, 0x01, 0x88}, 2},
      {{0, 0, 1, 0x67, 66}, Untouched},
      {{0, 0, 1, 0x0E, 0x80}, Untouched}};
  for (const auto& [bytes, expected] : cases) {
    uint32_t layer = Untouched;
    EXPECT_EQ(ORVA_GET_H264_BUFFER_LAYER_ID(bytes.data(), uint32_t(bytes.size()), &layer), expected == Untouched);
    EXPECT_EQ(layer, expected);
    EXPECT_EQ(ORVA_GET_H264_BUFFER_LAYER_ID(bytes.data(), uint32_t(bytes.size()), nullptr), 5u);
  }
}

} // namespace
} // namespace orva
