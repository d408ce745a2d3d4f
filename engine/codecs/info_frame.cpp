/*
 * Packs the HDR tags of a picture into the bytes of an InfoFrame and writes such bytes out again
 * as encoder options. Of() fills the bytes from the transfer curve and the side data, and the
 * other methods read only the bytes, so it makes no difference to them where these came from.
 * Without an HDR curve the bytes stay zero, and every question about them is answered with no.
 */
#include "engine/codecs/info_frame.h"

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavutil/intreadwrite.h>
#include <libavutil/mastering_display_metadata.h>
#include <libavutil/mathematics.h>
}

#include <algorithm>
#include <cstring>

namespace orva {
namespace {

// These are byte offsets in the InfoFrame; its values are 16-bit little-endian.
namespace info {
constexpr size_t Type = 0, Curve = 4, Primaries = 6, MaxLuminance = 22, MinLuminance = 24, MaxLight = 26,
                 MeanLight = 28;
constexpr uint8_t DynamicRange = 0x87, Pq = 2, Hlg = 3;
} // namespace info

} // namespace

InfoFrame InfoFrame::Of(const PictureTags& tags) {
  InfoFrame frame;
  std::array<uint8_t, Length>& bytes = frame.bytes;
  // Stores value * steps, rounded and held within 16 bits. A white point x of 3127/10000 in 50000
  // steps gives 15635. A denominator of zero or less counts as 1, and negative values end as 0.
  const auto put = [&](size_t offset, AVRational value, int steps) {
    AV_WL16(&bytes[offset],
            uint16_t(std::clamp<int64_t>(av_rescale(steps, value.num, std::max(value.den, 1)), 0, UINT16_MAX)));
  };
  // Side data shorter than the structure counts as missing. `values` is only written on success,
  // so it must not be used otherwise.
  const auto read = [&](AVPacketSideDataType type, auto& values) {
    const auto found = tags.sideData.find(type);
    if (found == tags.sideData.end() || found->second.size() < sizeof values) return false;
    std::memcpy(&values, found->second.data(), sizeof values);
    return true;
  };
  const bool isPq = tags.color.transfer == AVCOL_TRC_SMPTE2084;
  // Other curves leave all bytes zero, even if there is mastering data.
  if (!isPq && tags.color.transfer != AVCOL_TRC_ARIB_STD_B67) return frame;
  bytes[info::Type] = info::DynamicRange;
  bytes[info::Curve] = isPq ? info::Pq : info::Hlg;
  AVMasteringDisplayMetadata display;
  if (read(AV_PKT_DATA_MASTERING_DISPLAY_METADATA, display) && display.has_luminance && display.has_primaries) {
    // libavutil keeps red, green, blue. With this order green lies at offsets 6 and 8, blue at 10
    // and 12, red at 14 and 16, and the white point follows at 18 and 20.
    constexpr int StepsInUnit = 50000, Order[] = {1, 2, 0}; // green, blue, red
    for (size_t i = 0; i < std::size(Order); ++i)
      for (size_t axis = 0; axis < 2; ++axis)
        put(info::Primaries + 4 * i + 2 * axis, display.display_primaries[Order[i]][axis], StepsInUnit);
    for (size_t axis = 0; axis < 2; ++axis)
      put(info::Primaries + 12 + 2 * axis, display.white_point[axis], StepsInUnit);
    // The maximum is in whole candelas per square meter, the minimum in steps of 0.0001: 1000 and
    // 0.005 are stored as 1000 and 50.
    put(info::MaxLuminance, display.max_luminance, 1);
    put(info::MinLuminance, display.min_luminance, 10000);
  }
  AVContentLightMetadata light;
  if (read(AV_PKT_DATA_CONTENT_LIGHT_LEVEL, light)) {
    put(info::MaxLight, {int(light.MaxCLL), 1}, 1);
    put(info::MeanLight, {int(light.MaxFALL), 1}, 1);
  }
  return frame;
}

bool InfoFrame::HasCurve(uint8_t curve) const {
  return bytes[info::Type] == info::DynamicRange && bytes[info::Curve] == curve;
}
bool InfoFrame::HasPq() const { return HasCurve(info::Pq); }
bool InfoFrame::HasHlg() const { return HasCurve(info::Hlg); }

// Each part starts with a colon, so the text can be appended to a list of options. HLG gives an
// empty text too.
std::string InfoFrame::EncoderParameters(const char* displayKey, const char* lightKey) const {
  const auto number = [this](size_t offset) { return unsigned(AV_RL16(&bytes[offset])); };
  const auto point = [&](size_t index) {
    const size_t offset = info::Primaries + 4 * index;
    return "(" + std::to_string(number(offset)) + "," + std::to_string(number(offset + 2)) + ")";
  };
  if (!HasPq()) return "";
  std::string text;
  // Both luminances are written in steps of 0.0001, so only the maximum is scaled: stored values
  // of 1000 and 50 become L(10000000,50). The largest, 65535, still fits 32 bits.
  constexpr unsigned stepsInCandela = 10000;
  if (number(info::MaxLuminance))
    text += std::string(":") + displayKey + "=G" + point(0) + "B" + point(1) + "R" + point(2) + "WP" + point(3) + "L(" +
            std::to_string(number(info::MaxLuminance) * stepsInCandela) + "," +
            std::to_string(number(info::MinLuminance)) + ")";
  // A maximum of zero means that the level isn't known, and then the average is left out as well.
  if (number(info::MaxLight))
    text += std::string(":") + lightKey + "=" + std::to_string(number(info::MaxLight)) + "," +
            std::to_string(number(info::MeanLight));
  return text;
}

} // namespace orva
