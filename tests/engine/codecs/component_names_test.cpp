/*
 * Checks that the typed names of components and their texts translate into each other without
 * loss. One table pairs names with texts; each name is written, compared with its text, read again
 * and compared with itself. ReadAgain chooses the reader by the type of the name. A second test
 * has texts that must not be read and a codec that has no text.
 */
#include "engine/component_names.h"
#include "engine/api/color_space.h"

#include <gtest/gtest.h>

#include <variant>

namespace orva::test {
namespace {

// The name only serves to deduce the type whose Read is called.
template <class Name>
std::optional<Name> ReadAgain(const Name&, const std::string& text) {
  return Name::Read(text);
}
// This overload wins over the template for network sources. Their text alone is ambiguous, since a
// URL may itself contain " adp=", so the reader must be told whether an adapter follows. An
// adapter that is empty still counts as one.
std::optional<NetworkSourceName> ReadAgain(const NetworkSourceName& name, const std::string& text) {
  return NetworkSourceName::Read(text, name.adapter.has_value());
}

TEST(ComponentNames, AreReadAsTheyWereWritten) {
  constexpr Codec h264 = {Codec::Video, video::H264}, av1 = {Codec::Video, video::Av1};
  using AnyName = std::variant<EncoderName, DecoderName, FileSourceName, NetworkSourceName, FileWriterName,
                               NetworkServerName, NetworkPortalName, CaptureName>;
  const std::pair<AnyName, const char*> names[] = {
      {EncoderName{.codec = h264}, "Tolvek Brisan Encoder (H.264)"},
      {EncoderName{EncoderType::Intel, {Codec::Video, video::H264Stereo}}, "Tolvek Brisan Intel Encoder (H.264 3D)"},
      {EncoderName{EncoderType::Amd, {Codec::Video, video::H265}}, "Tolvek Brisan Amd Vce Encoder (H.265)"},
      {EncoderName{EncoderType::NvidiaCuda, h264}, "Tolvek Brisan Nvidia Cuda Encoder (H.264)"},
      {EncoderName{EncoderType::NvidiaNvEnc, av1}, "Tolvek Brisan Nvidia NvEnc Encoder (AV1)"},
      {EncoderName{.codec = {Codec::Audio, audio::AacAdts}}, "Tolvek Brisan Encoder (AAC.ADTS)"},
      {EncoderName{.codec = {Codec::RawVideo, color::Bgra32}}, "Tolvek Brisan Encoder (RGB32)"},
      {DecoderName{Vendor::Amd, {Codec::Video, video::Mpeg2}}, "Tolvek Brisan Amd Decoder (MPEG2)"},
      {DecoderName{Vendor::Nvidia, h264}, "Tolvek Brisan Nvidia Decoder (H.264)"},
      {DecoderName{.codec = {Codec::Audio, audio::Pcm}}, "Tolvek Brisan Decoder (PCM)"},
      {DecoderName{.codec = {Codec::RawVideo, color::P010}}, "Tolvek Brisan Decoder (P010)"},
      {FileSourceName{{}, "/Open Source /a.mp4"}, "Tolvek Brisan File Source /Open Source /a.mp4"},
      {FileSourceName{{Vendor::Nvidia}, "a.mp4"}, "Tolvek Brisan File Nvidia Source a.mp4"},
      {FileSourceName{{.isStereo = true}, ""}, "Tolvek Brisan File 3D Source "},
      {NetworkSourceName{{}, "http://a/?b=c adp=d"}, "Tolvek Brisan Network Source url=http://a/?b=c adp=d"},
      {NetworkSourceName{{Vendor::Intel}, "udp://a adp=b", "eth0"},
       "Tolvek Brisan Network Intel Source url=udp://a adp=b adp=eth0"},
      {NetworkSourceName{{}, "udp://a", ""}, "Tolvek Brisan Network Source url=udp://a adp="},
      {FileWriterName{"/a/b.mp4"}, "Tolvek Brisan File Renderer /a/b.mp4"},
      {NetworkServerName{16}, "Tolvek Brisan Network Renderer streams=16"},
      {NetworkPortalName{"rtmp://a/b"}, "Tolvek Brisan Network Portal url=rtmp://a/b"},
      {NetworkPortalName{"rtmp://a/b", "c", "d ?e"}, "Tolvek Brisan Network Portal url=rtmp://a/b ?c ?d ?e"},
      {CaptureName{CaptureName::Video, "Camera (2)"}, "Tolvek Brisan Video Capture (Camera (2))"},
      {CaptureName{CaptureName::Audio, "High"}, "Tolvek Brisan Audio Capture (High)"},
      {CaptureName{CaptureName::CardVideo, "GU3925 PCI"}, "GU3925 PCI"},
      {CaptureName{CaptureName::CardAudio, "GU3925 PCI"}, "GU3925 PCI, Brisan WaveIn"},
      {CaptureName{CaptureName::CardEncoder, "GU3925 PCI"}, "GU3925 PCI, Brisan Encoder"},
  };
  for (const auto& [anyName, text] : names) {
    SCOPED_TRACE(text);
    // The lambda is compiled for each type in the variant, so `name` has its real type here and
    // finds the right ReadAgain.
    std::visit(
        [text = text](const auto& name) {
          EXPECT_EQ(name.Text(), text);
          // A text that can't be read gives an empty optional, which equals no name, so this fails
          // for it as well.
          EXPECT_TRUE(ReadAgain(name, text) == name);
        },
        anyName);
  }
}

TEST(ComponentNames, OthersAreRefused) {
  // A decoder may say just Nvidia, but an encoder has to say Cuda or NvEnc.
  EXPECT_FALSE(EncoderName::Read("Tolvek Brisan Nvidia Encoder (H.264)"));
  // A writer needs a path, while the table above has a file source with an empty one.
  EXPECT_FALSE(FileWriterName::Read("Tolvek Brisan File Renderer "));
  EXPECT_FALSE(FileSourceName::Read("Tolvek Brisan File Matrox Source a.mp4"));
  // The number must reach to the end of the text.
  EXPECT_FALSE(NetworkServerName::Read("Tolvek Brisan Network Renderer streams=1x"));
  // Raw video has no name as a codec, which shows as an empty text.
  EXPECT_EQ((EncoderName{.codec = {Codec::Video, video::Raw}}.Text()), "");
}

} // namespace
} // namespace orva::test
