// This file chooses the class for the name of an encoder or decoder.
#include "companions/log.h"
#include "engine/codecs/audio_format.h"
#include "engine/codecs/codec.h"
#include "engine/codecs/hardware.h"
#include "engine/libav_log.h"

#include <optional>

namespace orva {
namespace {

// H.264 VC is H.264 for conferences. In software it has temporal layers.
AVCodecID VideoCodecOf(const Codec& codec) {
  // Codes are looked at for video alone. NONE is zero, so CreateDecoder can test the result as a
  // condition and go on to the other media.
  if (codec.medium != Codec::Video) return AV_CODEC_ID_NONE;
  switch (codec.code) {
    case video::H264:
    case video::H264Vc:
      return AV_CODEC_ID_H264;
    case video::H265:
      return AV_CODEC_ID_HEVC;
    case video::Mpeg2:
      return AV_CODEC_ID_MPEG2VIDEO;
    case video::Av1:
      return AV_CODEC_ID_AV1;
    default:
      return AV_CODEC_ID_NONE;
  }
}

const AudioCodec* AudioCodecOf(const Codec& codec) {
  return codec.medium == Codec::Audio ? FindAudioCodec(codec.code) : nullptr;
}

// Returning nullptr_t lets a caller log and give back its empty pointer in one return statement.
std::nullptr_t Refuse(const ComponentRequest& request, const char* reason) {
  CompanionLog("LUMSDK_CREATE( %s ) FAIL!! %s", std::string(request.name).c_str(), reason);
  return nullptr;
}
constexpr char UnknownCodec[] = "NO SUCH CODEC";
constexpr char MissingCard[] = "THIS MACHINE HAS NO GRAPHICS CARD FOR IT";

} // namespace

std::shared_ptr<Component> CreateEncoder(const ComponentRequest& request, const EncoderRecord&) {
  const std::optional<EncoderName> name = EncoderName::Read(request.name);
  if (!name) return Refuse(request, UnknownCodec);
  const Codec& codec = name->codec;
  const Vendor vendor = VendorOf(name->type);
  // This comes before any codec is looked up, so a name for absent hardware is refused for the
  // card, even if its codec is unknown too.
  if (vendor != Vendor::Software && !HasGraphicsCard(vendor)) return Refuse(request, MissingCard);
  // libavcodec codes no second view, and only x264 says that a frame holds both.
  if (codec == Codec{Codec::Video, video::H264Stereo} && vendor == Vendor::Software)
    return MakeVideoEncoder(AV_CODEC_ID_H264, vendor, /*isSideBySide=*/true);
  // VideoCodecOf maps H264Vc to plain H.264, so this must stand before the general lookup, or the
  // layered encoder would never be made. With a hardware vendor the name falls through and gets
  // the plain H.264 encoder.
  if (codec == Codec{Codec::Video, video::H264Vc} && vendor == Vendor::Software) return MakeLayeredEncoder();
  // A known id isn't enough here: without an encoder of that vendor, a video codec matches none of
  // the branches below and ends at Refuse.
  if (const AVCodecID id = VideoCodecOf(codec); FindVideoEncoder(id, vendor)) return MakeVideoEncoder(id, vendor);
  if (const AudioCodec* audioCodec = AudioCodecOf(codec)) return MakeAudioEncoder(*audioCodec);
  if (codec.medium == Codec::RawVideo) return MakeRawEncoder(codec.code);
  return Refuse(request, UnknownCodec);
}

std::shared_ptr<Component> CreateDecoder(const ComponentRequest& request, const DecoderRecord& record) {
  const std::optional<DecoderName> name = DecoderName::Read(request.name);
  if (!name) return Refuse(request, UnknownCodec);
  const auto& [vendor, codec] = *name;
  if (vendor != Vendor::Software && !HasGraphicsCard(vendor)) return Refuse(request, MissingCard);
  if (const AVCodecID id = VideoCodecOf(codec)) return MakeVideoDecoder(id, vendor);
  if (const AudioCodec* audioCodec = AudioCodecOf(codec)) return MakeAudioDecoder(*audioCodec);
  // PCM gets here only when FindAudioCodec has no entry for it, since the line above would return
  // first.
  if (codec == Codec{Codec::Audio, audio::Pcm}) return MakeAudioComponent();
  if (codec.medium == Codec::RawVideo) return MakeDisplayComponent(codec.code, record);
  return Refuse(request, UnknownCodec);
}

// Passes the collected options to libavcodec and returns whether the codec opened. The codec is
// read beforehand because the log line of a failure still needs its name.
bool CodecOptions::Open(AVCodecContext& context) {
  const AVCodec* codec = context.codec; // a failed open forgets it
  MarkAsOwn(context);
  const int error = avcodec_open2(&context, codec, &list);
  if (error < 0) CompanionLog("OpenCodec( %s ) FAIL!! %s", codec ? codec->name : "", LibavErrorText(error).c_str());
  return error >= 0;
}

} // namespace orva
