#include "engine/network/call/rtp_codecs.h"

#include "engine/api/color_space.h"

#include <algorithm>

#include <strings.h>

namespace orva::call {
namespace {

constexpr int Dynamic = AnyPayloadType;
constexpr PcmFormat AsSignalled = {0, 16, 0}, Narrowband = {1, 16, 8000}, Wideband = {1, 16, 16000};
constexpr char RawAac[] = "audio/mpeg,mpegversion=4,stream-format=raw";

// The first row of a code is the one that we offer. Key frames bring their parameter sets: the payloaders'
// config-interval would repeat them before every slice, where depayloaders then end the frame.
constexpr RtpCodec codecs[] = {
    {true,
     color::H264,
     "H264",
     Dynamic,
     90000,
     {},
     "video/x-h264,stream-format=byte-stream,alignment=au",
     "rtph264pay",
     "rtph264depay"},
    {true,
     color::H265,
     "H265",
     Dynamic,
     90000,
     {},
     "video/x-h265,stream-format=byte-stream,alignment=au",
     "rtph265pay",
     "rtph265depay"},
    {false,
     audio::Opus,
     "OPUS",
     Dynamic,
     48000,
     {2, 16, 48000},
     "audio/x-opus,channel-mapping-family=0",
     "rtpopuspay",
     "rtpopusdepay"},
    {false, audio::Aac, "MPEG4-GENERIC", Dynamic, 0, AsSignalled, RawAac, "rtpmp4gpay", "rtpmp4gdepay"},
    {false, audio::Aac, "MP4A-LATM", Dynamic, 0, AsSignalled, RawAac, "rtpmp4apay", "rtpmp4adepay"},
    {false, audio::G711ULaw, "PCMU", 0, 8000, Narrowband, "audio/x-mulaw", "rtppcmupay", "rtppcmudepay"},
    {false, audio::G711ALaw, "PCMA", 8, 8000, Narrowband, "audio/x-alaw", "rtppcmapay", "rtppcmadepay"},
    // RFC 3551 gives G.722 a clock of half its sample rate.
    {false, audio::G722, "G722", 9, 8000, Wideband, "audio/G722", "rtpg722pay", "rtpg722depay"},
    // The engine packs G.726 as AAL2 does; RFC 3551 has the nibbles the other way round.
    {false, audio::G726, "G726-32", Dynamic, 8000, Narrowband, "audio/x-adpcm,layout=g726,bitrate=32000",
     "rtpg726pay force-aal2=false", "rtpg726depay force-aal2=false"},
    {false, audio::Pcm, "L16", Dynamic, 0, AsSignalled, "audio/x-raw,format=S16BE,layout=interleaved", "rtpL16pay",
     "rtpL16depay"},
};

template <class Predicate>
const RtpCodec* Find(Predicate matches) {
  const auto found = std::ranges::find_if(codecs, matches);
  return found == std::end(codecs) ? nullptr : found;
}

} // namespace

AudioFormat RtpCodec::IncomingFormat(uint32_t rtpClockRate, uint32_t channels) const {
  return {code, pcm.IsSet() ? pcm : PcmFormat{std::max(channels, 1u), pcm.bitsPerSample, rtpClockRate}};
}

const RtpCodec* FindRtpVideoCodec(uint32_t fourCc) {
  return Find([&](const RtpCodec& codec) { return codec.isVideo && codec.code == fourCc; });
}

const RtpCodec* FindRtpAudioCodec(uint32_t audioFormat) {
  const uint32_t code = audioFormat == audio::AacAdts ? audio::Aac : audioFormat;
  return Find([&](const RtpCodec& codec) { return !codec.isVideo && codec.code == code; });
}

const RtpCodec* FindRtpCodec(std::string_view encodingName) {
  return Find([&](const RtpCodec& codec) {
    const std::string_view name = codec.encodingName;
    return name.size() == encodingName.size() && !strncasecmp(name.data(), encodingName.data(), name.size());
  });
}

AudioFormat SipAudioFormat(const AudioFormat& ofSession) {
  const RtpCodec* codec = FindRtpAudioCodec(ofSession.code);
  return (codec ? codec : FindRtpAudioCodec(audio::Pcm))
      ->IncomingFormat(ofSession.pcm.sampleRate, ofSession.pcm.channels);
}

AudioFormat WebRtcAudioFormat(const AudioFormat&) { return {audio::Opus, FindRtpAudioCodec(audio::Opus)->pcm}; }

} // namespace orva::call
