/*
 * Builds SDP text from a stream's tracks. DescribeSession writes the lines that precede the media,
 * and DescribeTrack adds one media section, which takes its format line from FormatParameters and
 * its rtpmap name from Encoding. The functions keep no state, so the text depends on the track as
 * it is at the call: parameter sets that have not arrived yet are simply left out.
 */
#include "engine/network/rtp/sdp.h"

#include "companions/net/encoding.h"
#include "engine/network/rtp/rtp_packager.h"

#include <cmath>

namespace orva::network {
namespace {

using std::to_string;

// Returns these units in Base64, with commas between them.
std::string UnitsWhere(Bytes parameterSets, const auto& isWanted) {
  // The view is this function's own copy, which NextUnit moves along until it returns an empty
  // unit; the caller's view stays whole for another pass, as H265Parameters needs.
  std::string list;
  for (Bytes unit; !(unit = NextUnit(parameterSets)).empty();)
    if (isWanted(unit)) list += (list.empty() ? "" : ",") + net::ToBase64(AsText(unit));
  return list;
}

// The filter takes all units and, in passing, notes the profile: a sequence set that begins 67 42
// 00 1F has type 0x67 & 31 = 7, and its bytes 42 00 1F become the profile-level-id. Without such a
// set, just the packetization mode is given.
std::string H264Parameters(Bytes parameterSets) {
  constexpr uint8_t SequenceSet = 7;
  std::string profile;
  const std::string sets = UnitsWhere(parameterSets, [&](Bytes unit) {
    if ((unit[0] & 31) == SequenceSet && unit.size() > 3) profile = net::ToHex(AsText(unit.subspan(1, 3)));
    return true;
  });
  return "packetization-mode=1" +
         (profile.empty() ? "" : ";profile-level-id=" + profile + ";sprop-parameter-sets=" + sets);
}

std::string H265Parameters(Bytes parameterSets) {
  std::string text;
  for (const auto& [name, type] : {std::pair{"sprop-vps=", 32}, {"sprop-sps=", 33}, {"sprop-pps=", 34}}) {
    // The type is in the six bits after the top one: a first byte of 0x40 gives 0x40 >> 1 = 32, a
    // VPS.
    const std::string units =
        UnitsWhere(parameterSets, [wanted = type](Bytes unit) { return (unit[0] >> 1 & 63) == wanted; });
    if (!units.empty()) text += (text.empty() ? "" : ";") + (name + units);
  }
  return text;
}

std::string FormatParameters(const Track& track) {
  switch (track.codec->id) {
    case AV_CODEC_ID_H264:
      return H264Parameters(track.parameterSets);
    case AV_CODEC_ID_HEVC:
      return H265Parameters(track.parameterSets);
    case AV_CODEC_ID_AAC:
      // The 13 bits of size and 3 of index make up a 16-bit header per AAC frame, which the
      // packets have to match.
      return "streamtype=5;profile-level-id=1;mode=AAC-hbr;sizelength=13;indexlength=3;indexdeltalength=3;config=" +
             net::ToHex(AsText(MakeAacHeader(track.sampleRate, track.channels)));
    case AV_CODEC_ID_OPUS:
      return track.channels == 2 ? "sprop-stereo=1" : "sprop-stereo=0";
    default:
      return "";
  }
}

std::string Encoding(const Track& track) {
  const std::string encoding = track.codec->rtpName + ("/" + to_string(RtpClockOf(track)));
  // The channel count is fixed at 2 for Opus in RTP; sprop-stereo tells the real one.
  if (track.Is(AV_CODEC_ID_OPUS)) return encoding + "/2"; // whatever it holds
  return track.isVideo || track.codec->rtpClock ? encoding : encoding + "/" + to_string(track.channels);
}

// This does without printf, since the host's locale may write a comma.
std::string TwoDecimals(double number) {
  char text[32];
  // to_chars writes the shortest form, so 29.97003 becomes 29.97 and 25 stays "25".
  return {text, std::to_chars(text, std::end(text), std::round(number * 100) / 100).ptr};
}

} // namespace

std::string DescribeSession(const std::string& origin) {
  const std::string family = origin.find(':') == origin.npos ? "IP4" : "IP6";
  return "v=0\r\no=- 0 0 IN " + family + " " + origin +
         "\r\ns=Orva\r\nc=IN IP4 0.0.0.0\r\nt=0 0\r\na=control:*\r\na=range:npt=0-\r\n";
}

std::string DescribeTrack(const Track& track) {
  const std::string type = to_string(PayloadTypeOf(track));
  std::string text = (track.isVideo ? "m=video" : "m=audio") + (" 0 RTP/AVP " + type) + "\r\n";
  // The unit is kbit/s, rounded down: 1999 gives 1. A lower rate than 1000 would read as 0, so the
  // line is left out.
  if (track.bitRate >= 1000) text += "b=AS:" + to_string(track.bitRate / 1000) + "\r\n";
  text += "a=rtpmap:" + type + " " + Encoding(track) + "\r\n";
  if (const std::string parameters = FormatParameters(track); !parameters.empty())
    text += "a=fmtp:" + type + " " + parameters + "\r\n";
  if (track.isVideo) text += "a=framerate:" + TwoDecimals(track.frameRate) + "\r\n";
  return text;
}

} // namespace orva::network
