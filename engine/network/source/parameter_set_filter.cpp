/*
 * Compacts a payload in place, so that a frame keeps each parameter set once and empty units
 * vanish. Codecs other than H.264 and HEVC pass unchanged, as do payloads that don't begin with a
 * start code.
 */
#include "engine/network/source/parameter_set_filter.h"

#include "engine/api/color_space.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace orva::source {

bool ParameterSetFilter::Apply(AVPacket& payload, AVCodecID codec) {
  if (codec != AV_CODEC_ID_H264 && codec != AV_CODEC_ID_HEVC) return true;
  // A payload without a time can't be matched to a frame, so it begins with no known sets.
  if (std::exchange(time, payload.pts) != payload.pts || time == NoTime) sets.clear();
  const Bytes all(payload.data, size_t(payload.size));
  if (all.size() < sizeof StartCode || std::memcmp(all.data(), StartCode, sizeof StartCode)) return true; // goes on
  size_t kept = 0;
  for (Bytes rest = all; !rest.empty();) {
    const uint8_t* const end = rest.data(); // of the unit before
    const Bytes content = NextUnit(rest);
    if (content.empty()) break;
    // The content begins behind 00 00 01. A zero before these is part of the start code too,
    // unless the unit before ends there.
    const uint8_t* start = content.data() - 3;
    if (start != end && !start[-1]) --start;
    const Bytes unit(start, rest.data());
    if (FindParameterSets(codec == AV_CODEC_ID_H264 ? color::H264 : color::H265, unit, found)) {
      if (!std::ranges::search(sets, found).empty()) continue;
      Append(sets, found);
    }
    if (payload.data + kept != unit.data()) std::memmove(payload.data + kept, unit.data(), unit.size());
    kept += unit.size();
  }
  if (kept < all.size()) av_shrink_packet(&payload, int(kept));
  return kept;
}

} // namespace orva::source
