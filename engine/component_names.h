// LUMSDK_CREATE chooses a component by its name. The caller fills in one of these structures and passes its
// Text(). The engine gets the same values back from Read(), which returns nothing for any other text. Names are written
// and taken apart nowhere else.
#pragma once

#include "engine/api/media_types.h"

#include <optional>
#include <string>
#include <string_view>

namespace orva {

// A vendor is the maker of the graphics card that does the work.
enum class Vendor { Software, Intel, Amd, Nvidia };

// Hosts choose decoders, too, by the number of an encoder type.
constexpr Vendor VendorOf(EncoderType type) {
  switch (type) {
    case EncoderType::Intel:
      return Vendor::Intel;
    case EncoderType::Amd:
      return Vendor::Amd;
    case EncoderType::NvidiaCuda:
    case EncoderType::NvidiaNvEnc:
      return Vendor::Nvidia;
    default:
      return Vendor::Software;
  }
}

// A codec is what an encoder makes and a decoder takes.
struct Codec {
  enum Medium { Video, Audio, RawVideo } medium;
  uint32_t code; // one of video::..., of audio::..., or a color space
  bool operator==(const Codec&) const = default;
};

// Text() is empty for a codec that has no name. Raw frames of packed RGB are always read as blue first.
struct EncoderName {
  EncoderType type = EncoderType::Software;
  Codec codec;

  std::string Text() const;
  static std::optional<EncoderName> Read(std::string_view text);
  bool operator==(const EncoderName&) const = default;
};
struct DecoderName {
  Vendor vendor = Vendor::Software;
  Codec codec;

  std::string Text() const;
  static std::optional<DecoderName> Read(std::string_view text);
  bool operator==(const DecoderName&) const = default;
};

inline constexpr char DeinterlacerName[] = "Tolvek Brisan Deinterlacer";

// The variant says how a source decodes its video. A stereo source does it in software, whatever the vendor is.
struct SourceVariant {
  Vendor vendor = Vendor::Software;
  bool isStereo = false;
  bool operator==(const SourceVariant&) const = default;
};

struct FileSourceName {
  SourceVariant variant = {};
  std::string file; // only for the log: the record says what is opened

  std::string Text() const;
  static std::optional<FileSourceName> Read(std::string_view text);
  bool operator==(const FileSourceName&) const = default;
};

struct NetworkSourceName {
  SourceVariant variant = {};
  std::string url;                         // may hold a password, so the name is never logged
  std::optional<std::string> adapter = {}; // only transport streams have one, which may be empty

  std::string Text() const;
  static std::optional<NetworkSourceName> Read(std::string_view text, bool hasAdapter);
  bool operator==(const NetworkSourceName&) const = default;
};

struct FileWriterName {
  std::string path;

  std::string Text() const;
  static std::optional<FileWriterName> Read(std::string_view text);
  bool operator==(const FileWriterName&) const = default;
};

// This is a server that viewers connect to.
struct NetworkServerName {
  uint32_t sessions = 0;

  std::string Text() const;
  static std::optional<NetworkServerName> Read(std::string_view text);
  bool operator==(const NetworkServerName&) const = default;
};

// A portal is a publisher, or a server that is described by a URL.
struct NetworkPortalName {
  std::string url;
  std::string account = {}, password = {}; // an account can't be told from the end of a URL that contains " ?"

  std::string Text() const;
  static std::optional<NetworkPortalName> Read(std::string_view text);
  bool operator==(const NetworkPortalName&) const = default;
};

// This names a source of this machine, or one part of a capture card.
struct CaptureName {
  enum Part { Video, Audio, CardVideo, CardAudio, CardEncoder } part;
  std::string device; // never empty

  std::string Text() const;
  static std::optional<CaptureName> Read(std::string_view text);
  bool operator==(const CaptureName&) const = default;
};

// The index is the camera's number.
inline constexpr char VirtualCameraName[] = "Virtual Camera", VirtualMicrophoneName[] = "Virtual Camera, Brisan WaveIn";

// A CaptureName may hold one of these in place of a camera's or a sound card's own name.
namespace capture_device {
inline constexpr char AnyCamera[] = "Camera", AnySoundCard[] = "High"; // whichever the machine has
inline constexpr char Desktop[] = "Desktop", Kvm[] = "KVM", Hid[] = "HID";
} // namespace capture_device

} // namespace orva
