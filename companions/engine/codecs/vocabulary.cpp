// From a component's name to its class: "Tolvek Brisan [vendor ]Encoder (codec)" and the same with "Decoder".
#include "companions/engine/codecs/codec.h"
#include "companions/engine/codecs/hardware.h"
#include "companions/engine/codecs/audio_format.h"
#include "companions/engine/libav_log.h"
#include "companions/log.h"

#include <optional>

namespace orva {
namespace {

struct VendorName {
  std::string_view words;
  Vendor vendor;
};
// The words end in a space because the role follows them directly. Software has none, so its names
// read "Tolvek Brisan Encoder (H.264)".
constexpr VendorName vendorNames[] = {
    {"", Vendor::Software},           {"Intel ", Vendor::Intel},   {"Amd ", Vendor::Amd},
    {"Amd Vce ", Vendor::Amd},        {"Nvidia ", Vendor::Nvidia}, {"Nvidia Cuda ", Vendor::Nvidia},
    {"Nvidia NvEnc ", Vendor::Nvidia}};

// "H.264 VC" is H.264 for conferences, without delay like every stream here. "H.264 3D" is missing: libavcodec codes no
// second view.
struct VideoCodecName {
  std::string_view name;
  AVCodecID id;
};
constexpr VideoCodecName videoCodecNames[] = {{"H.264", AV_CODEC_ID_H264},
                                              {"H.264 VC", AV_CODEC_ID_H264},
                                              {"H.265", AV_CODEC_ID_HEVC},
                                              {"MPEG2", AV_CODEC_ID_MPEG2VIDEO},
                                              {"AV1", AV_CODEC_ID_AV1}};

struct CodecName {
  Vendor vendor;
  std::string_view codec;
};

// Tries the words of each vendor until the whole kind fits: "Tolvek Brisan Nvidia NvEnc Encoder
// (H.265)" gives Nvidia and "H.265". NameInBrackets wants " (" right after the kind, so "Amd "
// can't take a name with "Amd Vce ", and the order of the rows doesn't matter. The codec is a view
// into `name` and must not outlive its characters.
std::optional<CodecName> ReadName(std::string_view name, std::string_view role) {
  for (const auto& [words, vendor] : vendorNames) {
    const std::string_view codec = NameInBrackets(name, "Tolvek Brisan " + std::string(words) + std::string(role));
    if (!codec.empty()) return CodecName{vendor, codec};
  }
  return std::nullopt;
}

// The match is exact, case included. AV_CODEC_ID_NONE is 0, so CreateDecoder can test the result
// as a condition.
AVCodecID FindVideoCodec(std::string_view name) {
  for (const VideoCodecName& known : videoCodecNames)
    if (known.name == name) return known.id;
  return AV_CODEC_ID_NONE;
}

// "RGB24" and "RGB32" are the layouts with blue first.
const ColorSpaceLayout* FindRawLayout(std::string_view name) {
  // The table has two rows named "RGB24", with red first in the earlier one. Without the two
  // exclusions the search would stop there.
  for (const ColorSpaceLayout& layout : colorSpaceLayouts)
    if (layout.name == name && layout.code != color::Rgb24 && layout.code != color::Rgba32) return &layout;
  return nullptr;
}

// Callers try 64 indexes; one line is enough.
std::nullptr_t Refuse(const ComponentRequest& request, const char* reason) {
  // The name is a view that need not end in a zero, so %s gets a copy.
  if (request.index == 0) CompanionLog("LUMSDK_CREATE( %s ) FAIL!! %s", std::string(request.name).c_str(), reason);
  return nullptr;
}
constexpr char UnknownCodec[] = "NO SUCH CODEC";
constexpr char MissingCard[] = "THIS MACHINE HAS NO GRAPHICS CARD FOR IT";

} // namespace

std::shared_ptr<Component> CreateEncoder(const ComponentRequest& request, const EncoderRecord&) {
  const std::optional<CodecName> name = ReadName(request.name, "Encoder");
  if (!name) return Refuse(request, UnknownCodec);
  if (name->vendor != Vendor::Software && !HasGraphicsCard(name->vendor)) return Refuse(request, MissingCard);
  // Asks for the encoder and not just the id: a codec that this libavcodec can't encode for the
  // vendor falls through to the lookups below.
  if (const AVCodecID id = FindVideoCodec(name->codec); FindVideoEncoder(id, name->vendor))
    return MakeVideoEncoder(id, name->vendor);
  // From here on the vendor no longer matters, beyond the check above that its card exists.
  if (const AudioCodec* codec = FindAudioCodec(name->codec)) return MakeAudioEncoder(*codec);
  if (const ColorSpaceLayout* layout = FindRawLayout(name->codec)) return MakeRawEncoder(layout->code);
  return Refuse(request, UnknownCodec);
}

std::shared_ptr<Component> CreateDecoder(const ComponentRequest& request, const DecoderRecord& record) {
  const std::optional<CodecName> name = ReadName(request.name, "Decoder");
  if (!name) return Refuse(request, UnknownCodec);
  if (name->vendor != Vendor::Software && !HasGraphicsCard(name->vendor)) return Refuse(request, MissingCard);
  // No check here that libavcodec has the decoder: a missing one shows later, when SetVideoFormat
  // opens the codec and returns false.
  if (const AVCodecID id = FindVideoCodec(name->codec)) return MakeVideoDecoder(id, name->vendor);
  if (const AudioCodec* codec = FindAudioCodec(name->codec)) return MakeAudioDecoder(*codec);
  if (name->codec == "PCM") return MakeAudioRenderer();
  if (FindRawLayout(name->codec)) return CreateDisplay(request, record);
  return Refuse(request, UnknownCodec);
}

bool CodecOptions::Open(AVCodecContext& context) {
  const AVCodec* codec = context.codec; // a failed open forgets it
  MarkAsOwn(context);
  // avcodec_open2 leaves in `list` the options that it didn't recognize; they don't make the open
  // fail.
  const int error = avcodec_open2(&context, codec, &list);
  if (error < 0) CompanionLog("OpenCodec( %s ) FAIL!! %s", codec ? codec->name : "", LibavErrorText(error).c_str());
  return error >= 0;
}

} // namespace orva
