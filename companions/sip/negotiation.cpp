#include "companions/sip/negotiation.h"

#include "companions/net/encoding.h"
#include "engine/api/color_space.h"
#include "engine/bitstream.h"

namespace orva::sip {
namespace {

using call::RtpCodec;

// The rows are in the order of AudioCode.
constexpr uint32_t audioFormats[] = {audio::Pcm,      audio::Opus, audio::Aac, audio::G711ULaw,
                                     audio::G711ALaw, audio::G722, audio::G726};

constexpr uint32_t AudioPayloadType = 96, VideoPayloadType = 97, SingleNalPayloadType = 98;
constexpr char Mode[] = "packetization-mode", Profile[] = "profile-level-id";

bool Is(const RtpCodec& codec, bool isVideo, uint32_t code) { return codec.isVideo == isVideo && codec.code == code; }
const char* KindOf(bool isVideo) { return isVideo ? "video" : "audio"; }

// Returns null for a format that we can't receive.
const RtpCodec* CodecOf(const RtpFormat& format, bool isVideo) {
  const RtpCodec* const codec = call::FindRtpCodec(format.name);
  if (!codec || codec->isVideo != isVideo || (codec->clockRate && codec->clockRate != format.clockRate)) return nullptr;
  if (isVideo) return format.Parameter(Mode) == "2" ? nullptr : codec; // interleaved
  if (codec != call::FindRtpAudioCodec(codec->code)) return nullptr;   // a packing that we don't send
  if (codec->code == audio::Aac && format.Parameter("config").empty()) return nullptr;
  const PcmFormat pcm = codec->IncomingFormat(format.clockRate, format.channels).pcm;
  return pcm.IsValid() && (pcm.channels == format.channels || codec->code == audio::Opus) ? codec : nullptr;
}

const RtpFormat* FirstKnownFormat(const MediaDescription& media, bool isVideo) {
  const auto found = std::ranges::find_if(media.formats, [&](auto& format) { return CodecOf(format, isVideo); });
  return found == media.formats.end() ? nullptr : &*found;
}

bool IsUsable(const MediaDescription& media, bool isVideo) {
  return media.kind == KindOf(isVideo) && (media.protocol == "RTP/AVP" || media.protocol == "RTP/AVPF") &&
         media.rtp.port && !media.rtp.address.empty() && FirstKnownFormat(media, isVideo);
}

bool HaveSameEncoding(const RtpFormat& a, const RtpFormat& b) {
  return net::EqualsIgnoringCase(a.name, b.name) && a.clockRate == b.clockRate &&
         (a.channels == b.channels || net::EqualsIgnoringCase(a.name, "opus"));
}

bool IsG711(const RtpCodec* codec) {
  return codec && (Is(*codec, false, audio::G711ULaw) || Is(*codec, false, audio::G711ALaw));
}

std::string AacConfig(const PcmFormat& pcm) {
  const auto header = MakeAacHeader(pcm.sampleRate, pcm.channels);
  return net::ToHex(std::string(header.begin(), header.end()));
}

RtpFormat FormatOf(const RtpCodec& codec, const PcmFormat& pcm) {
  const uint32_t dynamicType = codec.isVideo ? VideoPayloadType : AudioPayloadType;
  RtpFormat format = {codec.payloadType == call::AnyPayloadType ? dynamicType : uint32_t(codec.payloadType),
                      codec.encodingName, codec.ClockRate(pcm), codec.isVideo ? 1 : codec.Channels(pcm)};
  // Constrained Baseline is what every phone must accept; what the stream really is, its parameter sets tell.
  if (Is(codec, true, color::H264))
    format.parameters = {{Mode, "1"}, {Profile, "42e01f"}, {"level-asymmetry-allowed", "1"}};
  if (Is(codec, false, audio::Opus)) {
    format.name = "opus"; // as it is registered; some phones mind the case
    format.parameters = {{"stereo", "1"}, {"sprop-stereo", pcm.channels == 1 ? "0" : "1"}, {"useinbandfec", "1"}};
  }
  if (Is(codec, false, audio::Aac))
    format.parameters = {{"streamtype", "5"},        {Profile, "1"},       {"mode", "AAC-hbr"},
                         {"config", AacConfig(pcm)}, {"sizelength", "13"}, {"indexlength", "3"},
                         {"indexdeltalength", "3"}};
  return format;
}

} // namespace

AudioCode AudioCodeOf(uint32_t audioFormat) {
  const auto found = std::ranges::find(audioFormats, audioFormat);
  return found == std::end(audioFormats) ? AudioCode::Pcm : AudioCode(found - audioFormats);
}

uint32_t AudioFormatOf(AudioCode code) {
  return code < AudioCode::None ? audioFormats[uint32_t(code)] : audio::G711ALaw;
}

Source SourceOf(const MediaFormat& format, bool isVideo) {
  const StreamCodes& codes = format.codes;
  if (isVideo && codes.hasVideo)
    return {true,
            call::FindRtpVideoCodec(codes.video == VideoCode::H265 ? color::H265 : color::H264),
            {},
            format.frameRate};
  if (!isVideo && codes.audio != AudioCode::None)
    return {false, call::FindRtpAudioCodec(AudioFormatOf(codes.audio)), format.pcm};
  return {isVideo};
}

const MediaDescription* FindUsableMedia(const SessionDescription& description, bool isVideo) {
  const auto found = std::ranges::find_if(description, [&](auto& media) { return IsUsable(media, isVideo); });
  return found == description.end() ? nullptr : &*found;
}

bool HasUsableMedia(const SessionDescription& description) {
  return FindUsableMedia(description, false) || FindUsableMedia(description, true);
}

StreamCodes CodesOf(const SessionDescription& offer) {
  const auto firstCodec = [&](bool isVideo) {
    const MediaDescription* const media = FindUsableMedia(offer, isVideo);
    return media ? CodecOf(*FirstKnownFormat(*media, isVideo), isVideo) : nullptr;
  };
  const RtpCodec *const video = firstCodec(true), *const audio = firstCodec(false);
  return {.hasVideo = video != nullptr,
          .video = video && video->code == color::H265 ? VideoCode::H265 : VideoCode::H264,
          .audio = audio ? AudioCodeOf(audio->code) : AudioCode::None};
}

MediaDescription MakeOffer(const Source& source, uint16_t port) {
  MediaDescription offer = {.kind = KindOf(source.isVideo),
                            .protocol = "RTP/AVP",
                            .rtp = {"", port},
                            .sends = source.codec != nullptr,
                            .takesPli = source.isVideo,
                            .takesFir = source.isVideo,
                            .takesNack = source.isVideo,
                            .frameRate = source.frameRate};
  if (source.codec)
    offer.formats = {FormatOf(*source.codec, source.pcm)};
  else
    offer.formats = {FormatOf(*call::FindRtpAudioCodec(audio::G711ULaw), {}),
                     FormatOf(*call::FindRtpAudioCodec(audio::G711ALaw), {})};
  if (source.codec && Is(*source.codec, true, color::H264)) {
    RtpFormat singleNal = offer.formats[0];
    singleNal.payloadType = SingleNalPayloadType;
    singleNal.parameters[Mode] = "0";
    offer.formats.push_back(singleNal);
  }
  return offer;
}

std::optional<Agreement> Agree(const Source& source, const MediaDescription& peer, const MediaDescription* ours) {
  if (!IsUsable(peer, source.isVideo)) return std::nullopt;
  const auto hasOurs = [&](const RtpFormat& format) {
    return source.codec && HaveSameEncoding(format, FormatOf(*source.codec, source.pcm));
  };
  const auto canSend = [&](const RtpFormat& format) { // A track turns one law of G.711 into the other.
    return hasOurs(format) || (IsG711(source.codec) && IsG711(call::FindRtpCodec(format.name)));
  };
  // Rank 0 means that the format is out of the question. Among equals the peer's order decides.
  const auto rank = [&](const RtpFormat& format) {
    const auto isSame = [&](const RtpFormat& own) { return HaveSameEncoding(format, own); };
    if (!CodecOf(format, source.isVideo) || (ours && std::ranges::none_of(ours->formats, isSame))) return 0;
    return !canSend(format) ? 1 : !hasOurs(format) ? 2 : format.Parameter(Mode) != "1" ? 3 : 4;
  };
  const RtpFormat& best = *std::ranges::max_element(peer.formats, {}, rank);
  if (!rank(best)) return std::nullopt;

  const bool isOnHold = peer.rtp.address == "0.0.0.0"; // as RFC 2543 had it
  Agreement agreement = {.codec = CodecOf(best, source.isVideo),
                         .format = best,
                         .payloadTypes = {},
                         .rtp = peer.rtp,
                         .rtcp = peer.rtcp,
                         .canSend = canSend(best),
                         .sends = canSend(best) && peer.receives && !isOnHold,
                         .receives = peer.sends,
                         .takesOnlyFir = peer.takesFir && !peer.takesPli,
                         .takesNack = peer.takesNack};
  // A peer that answers with numbers of its own should send with ours, and often doesn't.
  for (const MediaDescription* media : {&peer, ours ? ours : &peer})
    for (const RtpFormat& format : media->formats)
      if (HaveSameEncoding(format, best)) agreement.payloadTypes.set(format.payloadType);
  return agreement;
}

MediaDescription MakeAnswer(const Source& source, const MediaDescription& offer, const Agreement& agreement,
                            uint16_t port) {
  RtpFormat format = FormatOf(*agreement.codec, agreement.canSend ? source.pcm : agreement.Pcm());
  format.payloadType = agreement.format.payloadType;
  if (Is(*agreement.codec, true, color::H264)) {
    format.parameters[Mode] = agreement.format.Parameter(Mode, "0");
    format.parameters[Profile] = agreement.format.Parameter(Profile, "42e01f");
  }
  return {.kind = offer.kind,
          .protocol = offer.protocol,
          .rtp = {"", port},
          .formats = {format},
          .sends = agreement.sends,
          .receives = agreement.receives,
          .takesPli = offer.takesPli,
          .takesFir = offer.takesFir,
          .takesNack = offer.takesNack,
          .frameRate = source.frameRate};
}

MediaDescription MakeRefusal(const MediaDescription& offer) {
  return {.kind = offer.kind, .protocol = offer.protocol, .firstFormat = offer.firstFormat};
}

} // namespace orva::sip
