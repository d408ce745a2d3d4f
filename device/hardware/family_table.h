// Everything that depends on the model of a capture device is defined here, once.
//
// A device has a family code, which follows from its name, and an identity word, which its hardware reports: vendor in
// the high half, product and revision in the low one. Most rules go by family; some products have their own. No other
// file of the module names a family or a product by its number.
#pragma once

#include "device/formats.h"

#include <initializer_list>
#include <optional>
#include <span>
#include <string_view>

namespace orva::device {

// A family of cards is named after the first of its models, which family_table.cpp lists. The codes appear in the log.
inline namespace family {
enum : uint32_t {
  Lr4627 = 0,
  Ke213r = 1,
  Pj8562 = 2,
  Nm1475 = 3,
  Bj7046 = 4,
  Wu2893 = 5,
  Zo3517 = 6,
  Nm3127 = 7,
  Ej2461 = 8,
  Nm5342 = 9,
  Bj6723 = 10,
  Dk5916 = 11,
  Dk5917 = 12,
  Oy7125 = 13,
  Ke6532 = 14,
  Ke6632 = 15,
  Gu3915 = 16,
  Gu3925 = 17,
  Ke6732 = 18,
  Gu3615 = 19,
  Gu3935 = 20,
  Ye4261 = 21,
  Ke5832 = 22,
  Camera = 100,
  SoundCard = 110,
  Desktop = 120,
  Kvm = 130,
  Hid = 131,
};
} // namespace family

class FamilySet {
 public:
  constexpr FamilySet(std::initializer_list<uint32_t> codes) {
    for (const uint32_t code : codes) bits |= Bit(code);
  }
  constexpr bool Has(uint32_t code) const { return bits & Bit(code); }

 private:
  // Cards take the low half of the word, and the machine's own sources the high half.
  static constexpr uint64_t Bit(uint32_t code) {
    return uint64_t(1) << (code < family::Camera ? code : code - family::Camera + 32);
  }
  uint64_t bits = 0;
};

inline constexpr uint32_t AnyRevision = 0xFFFF0FFF, AnyModel = 0xFFFF0FF0, AnyProduct = 0xFFFF0000;
struct Product {
  uint32_t identity;
  uint32_t mask = 0xFFFFFFFF;
  constexpr bool Is(uint32_t word) const { return (word & mask) == identity; }
};
using Products = std::span<const Product>;

// A Model says which rules of this table hold for a device.
struct Model {
  uint32_t family = Lr4627;
  uint32_t identity = 0;

  constexpr bool Is(FamilySet families) const { return families.Has(family); }
  constexpr bool Is(Products products) const {
    for (const Product& product : products)
      if (product.Is(identity)) return true;
    return false;
  }
};

// ---- Sets of families

// These families differ in their components.
inline constexpr FamilySet MachineSources = {Camera, SoundCard, Desktop, Kvm, Hid};
// Its one component has video, audio and the encoder's stream, which comes in pieces.
inline constexpr FamilySet OneComponent = {Ke213r};
inline constexpr FamilySet PreviewThroughEncoder = {Dk5917, Ke6732, Gu3615};
inline constexpr FamilySet OneStream = {Ke213r, Zo3517, Dk5916, Dk5917, Ke6732, Gu3615},
                           TwoStreams = {Nm3127, Ej2461, Nm5342, Oy7125}; // streams of the card's own encoder
inline constexpr FamilySet SwitchableEncoders = {Oy7125}; // Properties of the card switch its encoders on and off.
inline constexpr FamilySet OpensWithoutAudio = {Gu3615, Camera}, MayLackAudio = {Ke6632};
inline constexpr FamilySet NoOwnAudio = {SoundCard, Desktop, Kvm, Hid};
inline constexpr FamilySet NoPreviewWindow = {SoundCard, Kvm, Hid};
inline constexpr FamilySet NoPropertyPage = {SoundCard, Desktop, Kvm, Hid};
inline constexpr FamilySet AudioPartProperty = {Nm1475};

// These families differ in how they are preset at creation.
inline constexpr FamilySet FollowsInput = {Pj8562, Wu2893, Ej2461, Nm5342, Dk5916, Dk5917,
                                           Oy7125, Gu3915, Gu3925, Ke6732, Gu3935};
inline constexpr FamilySet FramePresets = {Pj8562, Nm1475, Bj7046, Wu2893, Gu3915, Gu3925, Gu3935},
                           StreamPresets = {Ej2461, Nm5342, Dk5916, Dk5917, Oy7125, Ke6732};
inline constexpr FamilySet AncillaryPreset = {Wu2893, Gu3915, Gu3925, Gu3935}, ToneMappingPreset = {Gu3925, Gu3935};
inline constexpr FamilySet SpaceAsOsd = {Zo3517, Nm3127, Nm5342}, OsdLines = {Oy7125},
                           OsdFile = {Ej2461}; // They say how a card's own overlay is preset.
inline constexpr FamilySet EncoderCrops = {Ej2461, Oy7125};
inline constexpr FamilySet StartsScaled = {Zo3517, Nm3127, Nm5342};
inline constexpr FamilySet StartsDeinterlacing = {Nm3127, Dk5916, Dk5917, Oy7125, Ke6732};
// The system's driver says which inputs it has. The engine numbers them as the host does.
inline constexpr FamilySet CountsInputs = {Camera};
inline constexpr FamilySet OneInput = {Gu3615, Ye4261, Camera, SoundCard, Desktop, Kvm, Hid};

// These families differ in how they detect a signal.
inline constexpr FamilySet NeedsStandard = {Bj7046, Zo3517, Nm3127}; // These can't detect the television standard.
inline constexpr FamilySet DetectsStandardItself = {Nm1475};
inline constexpr FamilySet AlwaysLocked = {Ke213r};
// Their inputs 0 and 1 know no television standards.
inline constexpr FamilySet AlwaysDigital = {Ke213r, Ke6532, Ke6632};
inline constexpr FamilySet TelevisionRateIsChosen = {Nm1475, Bj7046};
inline constexpr FamilySet FormatCanBeForced = {Pj8562, Wu2893, Ej2461, Dk5916, Dk5917, Oy7125,
                                                Ke6632, Gu3915, Gu3925, Ke6732, Gu3615, Gu3935};
inline constexpr FamilySet FormatIsReported = {Ye4261, Camera, Desktop}; // The engine reports the format at creation.
inline constexpr FamilySet ReportsChanges = {Camera, Desktop};           // ... and its changes as a card does.
// Its format doesn't depend on the signal. So its recordings go on while it is away, with a gap.
inline constexpr FamilySet KeepsItsFormat = {SoundCard};
inline constexpr FamilySet StopsAfterSamples = {Pj8562, Dk5916, Oy7125, Ke6632, Ye4261};

// These families differ in their formats and frames.
inline constexpr FamilySet TakesAnyRate = {Camera, Desktop};
inline constexpr FamilySet TakesForcedRate = {Ke6532, Ke6632, Ye4261};
inline constexpr FamilySet CapturesAncillary = {Wu2893, Dk5916, Oy7125, Gu3915, Gu3925, Gu3935}; // only in YUY2
inline constexpr FamilySet ScalesPreview = {Nm3127, Nm5342}, SkipsPreviewFrames = {Oy7125};
inline constexpr FamilySet ScalesOutput = {Pj8562, Wu2893, Gu3915, Gu3925, Gu3935},
                           ScalesStream = {Dk5916, Dk5917, Oy7125, Ke6732};
inline constexpr FamilySet ForcesColorOnly = {Nm1475, Bj7046};
// They start silent, and have properties for the audio input and its format.
inline constexpr FamilySet UsbBridges = {Ke6532, Ke6632};
inline constexpr FamilySet UploadsFiles = {Dk5916, Oy7125, Gu3925, Gu3935};

// These families differ in how they deinterlace.
inline constexpr FamilySet NoDeinterlaceSettings = {Gu3615, Ye4261, SoundCard, Desktop, Kvm, Hid};
inline constexpr FamilySet SoftwareDeinterlacer = {Lr4627, Ke213r, Pj8562, Nm1475, Bj7046, Wu2893, Nm5342, Bj6723,
                                                   Ke6532, Ke6632, Gu3915, Gu3925, Gu3935, Ke5832, Camera};
inline constexpr FamilySet DeinterlacesInput = {Gu3915, Gu3925,
                                                Gu3935}; // The card deinterlaces if it is set to a progressive format.
inline constexpr FamilySet RestartsToDeinterlace = {Dk5916, Dk5917, Ke6732};

// These families differ in the card's own encoder.
inline constexpr FamilySet FullSizeStream = {Dk5916, Dk5917, Ke6732, Gu3615}, FullSizeSecondStream = {Oy7125};
inline constexpr FamilySet OneProfile = {Zo3517, Nm3127, Nm5342},
                           ThreeProfiles = {Ke213r, Dk5916, Dk5917, Oy7125, Ke6732, Gu3615};
// It encodes the format of the input, whatever the preview is forced to.
inline constexpr FamilySet EncodesInput = {Ej2461};
inline constexpr FamilySet EncodesMacroblocks = {Ej2461}; // Its widths of 360 and 180 become 352 and 176.

// ---- Sets of products

// They also pass only every second frame of fast formats.
inline constexpr Product SwitchesInputs[] = {{0x05CA0901}, {0x05CA0903}, {0x05CA0904}};
inline constexpr Product HasStandby[] = {{0x05CA0903}, {0x05CA0904}};
inline constexpr Product AudioPinKeepsAspect[] = {{0x05CA0903}, {0x05CA0904}};
inline constexpr Product NoEncoder[] = {
    {0x4D2F0540, AnyModel}, {0x4D2F0350, AnyModel}, {0x4D2F0550, AnyModel}, {0x4D2F0560, AnyModel}};
inline constexpr Product NoSecondEncoder[] = {{0x4D2F0550, AnyModel}, {0x4D2F0560, AnyModel}};
inline constexpr Product TelevisionCards[] = {{0x4D2F02A0, AnyModel},
                                              {0x4D2F03A0, AnyModel},
                                              {0x4D2F0350, AnyModel},
                                              {0x4D2F02C0, AnyModel},
                                              {0x4D2F03C0, AnyModel}};
inline constexpr Product WideTelevision[] = {{0x4D2F02C0, AnyModel}, {0x4D2F03C0, AnyModel}};
inline constexpr Product NarrowTelevision[] = {{0x4D2F0290, AnyModel}, {0x4D2F0390, AnyModel}, {0x4D2F02A0, AnyModel},
                                               {0x4D2F03A0, AnyModel}, {0x4D2F02B0, AnyModel}, {0x4D2F03B0, AnyModel}};
inline constexpr Product ForgetsPropertyAtRun[] = {{0x4D2F1500, 0xFFFFFF00}};
inline constexpr Product StacksFields[] = {{0x4D2F0000, AnyProduct}}; // This holds only for families in UsbBridges.
inline constexpr Product HalvesRefusedRate[] = {{0x6A3C0700, AnyModel}};
inline constexpr Product SilentVariant[] = {{0x6A3CF57D}}; // This holds only for families in MayLackAudio.
inline constexpr uint32_t NineInputsSubIdentity = 0x04010715;

// ---- The table (family_table.cpp)

// A card captures the layout that the host asks for if its group has that, else the group's usual one.
enum class Layouts : uint8_t { None, Yuy2, Yv12, Basic, Wide, Planar, Usb, MotionJpeg, Reported };
// This says how the engine numbers a card's video inputs.
enum class InputNumbers : uint8_t { Only, OnlySixth, Pair, Straight, Ports };

struct DeviceFamily {
  uint32_t code;
  Layouts layouts;
  InputNumbers inputs;
  uint16_t listedInputs, selectableInputs, audioInputs; // masks with a bit for each input
  uint16_t audioBlockBytes; // size of the blocks into which the card's own audio is cut; 0: as it comes
};
const DeviceFamily& FindFamily(uint32_t code);

// The last entry of the name table that `name` contains decides. A card without one counts as Lr4627.
std::optional<uint32_t> FamilyOfName(std::string_view name);
// Some families don't report a usable identity, which this replaces.
uint32_t RepairIdentity(const Model& model);

// Such a card can't detect its television standard, so the standard is read at creation.
constexpr bool NeedsChosenStandard(const Model& model) { return model.Is(NeedsStandard) || model.Is(TelevisionCards); }

uint32_t EncoderStreams(const Model& model);                 // how many streams the encoders of the family have
bool IsChannelOnBoard(const Model& model, uint32_t channel); // true: the channel starts out with the card's encoder
struct EncoderCapabilities {
  bool main, second;
};
EncoderCapabilities CapabilitiesOf(const Model& model);

// ---- Formats (family_formats.cpp)

double SnapFrameRate(double rate); // The result is a rate that the engine knows.
// Only sources that have no signal to measure have such a format.
std::optional<VideoFormat> FixedFormatOf(const Model& model);

uint32_t UsualColorSpace(const Model& model);
uint32_t AcceptedColorSpace(const Model& model, uint32_t wanted);

// USB links can't carry every format in every layout. ChooseForLink returns nothing when the host may choose.
struct LinkChoice {
  uint32_t colorSpace = 0;
  bool isHalfSize = false;
  bool halvesRateOnSlowLink = false;
};
std::optional<LinkChoice> ChooseForLink(const Model& model, double pixelRate);

// The result is the size that a card with a scaler for its preview delivers.
Size PreviewSize(const Model& model, Size input, uint32_t fieldMode);
// The result is smaller than the format when the format is too fast for the card's link.
Size LinkSize(const Model& model, const VideoFormat& format);
// Some cards encode only every second frame of fast formats.
bool HalvesFrameRate(const Model& model, bool hasSecondEncoder, double pixelRate);
// A hardware scaler may send frames of another size than was set. The result is the size that fits the frame's length.
std::optional<Size> SizeByLength(uint32_t colorSpace, size_t length);

// `scale` is 0 for the full size, 1 for two thirds, 2 for half, and 3 or more for a quarter.
Size Scaled(Size size, uint32_t scale);
// A stream of the card's encoder has the size of its destination if that is set, else it follows the scale. `label` is
// for the log.
struct StreamSize {
  Size size;
  const char* label;
};
StreamSize ScaleStream(const Model& model, uint32_t stream, Size input, uint32_t scale, Size destination);
Size StreamInputSize(const Model& model, uint32_t stream, Size input); // size before any scaling
Size CorrectStreamWidth(const Model& model, Size size);
// Some cards take a bit rate in place of a quality.
uint32_t BitRateForQuality(uint32_t width, uint32_t quality);

// The result is the code for the card's deinterlacer, and empty when the family leaves that work to software.
std::optional<uint32_t> DeinterlaceCode(const Model& model, bool isEnabled, bool isInterlaced, uint32_t method);
uint32_t InputDeinterlaceCode(bool isWanted, uint32_t method); // code for families in DeinterlacesInput

// `forced` is what the host has fixed, with 0 for each value that it hasn't.
PcmFormat ChooseAudioFormat(const Model& model, const PcmFormat& forced, bool isSoundCard, uint32_t detectedRate);

// ---- Inputs (family_inputs.cpp)

namespace input {
inline constexpr uint32_t VideoCount = 9, Automatic = 7, AudioCount = 2;
inline constexpr uint32_t FirstSoundCard = 2, SecondSoundCard = 3;
// The products in SwitchesInputs report the signals of these inputs, one a bit.
inline constexpr uint32_t BySignalBit[] = {8, 2, 5};
constexpr bool IsSoundCard(uint32_t audioInput) {
  return audioInput == FirstSoundCard || audioInput == SecondSoundCard;
}
} // namespace input

// The masks have a bit for each input. Some products can select more inputs than they list.
uint32_t ListedVideoInputs(const Model& model, uint32_t subIdentity);
uint32_t SelectableVideoInputs(const Model& model, uint32_t subIdentity);
uint32_t AudioInputs(const Model& model);
uint32_t InputsWithSignal(uint32_t signalBits);
// The result is the first input of the mask that is not below `wanted`, else the last one. A value beyond the mask
// counts as 0.
uint32_t ChooseInput(uint32_t mask, uint32_t wanted, uint32_t count);

uint32_t VideoInputIndexToEngine(const Model& model, uint32_t subIdentity, uint32_t input);
uint32_t EngineVideoInputToIndex(const Model& model, uint32_t subIdentity, uint32_t engineInput);
uint32_t AudioInputIndexToEngine(const Model& model, uint32_t input);
uint32_t EngineAudioInputToIndex(const Model& model, uint32_t engineInput);

} // namespace orva::device
