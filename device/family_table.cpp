/*
 * Maps a device's name or family code to fixed facts about its family, and works out which streams
 * a card encodes itself. A name leads through FamilyOfName to a code, and FindFamily leads from
 * the code to a row of the constant table. The remaining functions test a Model against feature
 * sets and product lists, some of them declared here. IsChannelOnBoard and the last case of
 * CapabilitiesOf both build on EncoderStreams. Nothing here keeps state that changes, so the order
 * of calls doesn't matter.
 */
#include "device/family_table.h"

#include <algorithm>
#include <bit>

namespace orva::device {
namespace {

// The text is searched for inside a longer device name, so it needs to be distinctive but not
// complete. Several texts may lead to one family, as three do to 17.
struct ModelName {
  std::string_view text;
  uint32_t family;
};
// clang-format off
constexpr ModelName modelNames[] = {
    {"LR4627 USB", 0},  {"KE213R USB", 1},  {"PJ8562 USB", 2},  {"RO-USB3_HD", 2},    {"NM1475 PCI", 3},
    {"BJ7046 PCI", 4},  {"BJ6723 PCI", 10}, {"WU2893 PCI", 5},  {"ZO3517 PCI", 6},    {"NM3127 PCI", 7},
    {"EJ2461 PCI", 8},  {"NM5342 PCI", 9},  {"DK5916 PCI", 11}, {"DK5917 USB", 12},   {"OY7125 PCI", 13},
    {"DK8450 PCI", 13}, {"KE5832 USB", 22}, {"KE6532 USB", 14}, {"KE6632 USB", 15},   {"GU3915 PCI", 16},
    {"RO-4K60_PCIE", 17}, {"HDMI Input", 17}, {"GU3925 PCI", 17}, {"GU3935 PCI", 20}, {"KE6732 USB", 18},
    {"GU3615 USB", 19}, {"YE4261 USB", 21}, {"CAMERA", family::Camera}, {"SOUNDCARD", family::SoundCard},
    {"DESKTOP", family::Desktop}, {"KVM", family::Kvm}, {"HID", family::Hid}};

// The first row doubles as the fallback of FindFamily, so it must stay first. The masks "listed"
// and "selectable" differ for family 13 alone: 0x7F has bits 0 and 1 in addition to those of 0x7C.
constexpr DeviceFamily families[] = {
    // code             layouts              input numbers            listed  selectable  audio  block
    {0,                 Layouts::Basic,      InputNumbers::Pair,      0x03,   0x03,       2,     9600},
    {1,                 Layouts::Yv12,       InputNumbers::Straight,  0x17,   0x17,       3,     0},
    {2,                 Layouts::Basic,      InputNumbers::Ports,     0x7F,   0x7F,       3,     0},
    {3,                 Layouts::Basic,      InputNumbers::Pair,      0x01,   0x01,       2,     0},
    {4,                 Layouts::Basic,      InputNumbers::Only,      0x01,   0x01,       2,     0},
    {5,                 Layouts::Wide,       InputNumbers::Ports,     0x7C,   0x7C,       3,     0},
    {6,                 Layouts::Yuy2,       InputNumbers::Only,      0x01,   0x01,       2,     0},
    {7,                 Layouts::Yv12,       InputNumbers::Only,      0x01,   0x01,       2,     0},
    {8,                 Layouts::Yv12,       InputNumbers::Ports,     0x7C,   0x7C,       3,     0},
    {9,                 Layouts::Yv12,       InputNumbers::OnlySixth, 0x40,   0x40,       3,     0},
    {10,                Layouts::Basic,      InputNumbers::Pair,      0x03,   0x03,       2,     0},
    {11,                Layouts::Planar,     InputNumbers::Ports,     0x38,   0x38,       3,     0},
    {12,                Layouts::Yv12,       InputNumbers::Ports,     0x37,   0x37,       3,     0},
    {13,                Layouts::Planar,     InputNumbers::Ports,     0x7C,   0x7F,       3,     0},
    {14,                Layouts::Usb,        InputNumbers::Ports,     0x7C,   0x7C,       3,     4096},
    {15,                Layouts::Usb,        InputNumbers::Ports,     0x7C,   0x7C,       3,     4096},
    {16,                Layouts::Wide,       InputNumbers::Ports,     0x7C,   0x7C,       3,     0},
    {17,                Layouts::Wide,       InputNumbers::Ports,     0x7C,   0x7C,       3,     0},
    {18,                Layouts::Yv12,       InputNumbers::Ports,     0x04,   0x04,       3,     0},
    {19,                Layouts::Yv12,       InputNumbers::Only,      0x01,   0x01,       1,     0},
    {20,                Layouts::Wide,       InputNumbers::Ports,     0x7C,   0x7C,       3,     0},
    {21,                Layouts::Reported,   InputNumbers::Only,      0x01,   0x01,       1,     0},
    {22,                Layouts::MotionJpeg, InputNumbers::Pair,      0x03,   0x03,       2,     0},
    {family::Camera,    Layouts::Reported,   InputNumbers::Only,      0x01,   0x01,       1,     0},
    {family::SoundCard, Layouts::None,       InputNumbers::Only,      0x01,   0x01,       1,     0},
    {family::Desktop,   Layouts::Reported,   InputNumbers::Only,      0x01,   0x01,       1,     0},
    {family::Kvm,       Layouts::None,       InputNumbers::Only,      0x01,   0x01,       1,     0},
    {family::Hid,       Layouts::None,       InputNumbers::Only,      0x01,   0x01,       1,     0},
};
// clang-format on

constexpr FamilySet SwapsIdentity = {10};
constexpr Product SwappedIdentities[] = {{0xC3504D2F}, {0xC3514D2F}, {0xC3524D2F}};
constexpr uint32_t OneComponentIdentity = 0x4D2FF658;

// Products without an encoder, by what is left of their family's.
constexpr Product NoMainEncoder[] = {{0x4D2F0540, AnyModel}};
constexpr FamilySet MayLackMainEncoder = {11};

} // namespace

// An unknown code gives the row of family 0, not an error. The reference stays valid because the
// table is static.
const DeviceFamily& FindFamily(uint32_t code) {
  const auto found = std::ranges::find(families, code, &DeviceFamily::code);
  return found == std::end(families) ? families[0] : *found;
}

std::optional<uint32_t> FamilyOfName(std::string_view name) {
  std::optional<uint32_t> family;
  // The loop doesn't stop at a match, so the last matching entry wins and the order of modelNames
  // matters: a name with both "HDMI Input" and "CAMERA" gives family::Camera, not 17.
  for (const ModelName& model : modelNames)
    if (name.find(model.text) != std::string_view::npos) family = model.family;
  return family;
}

uint32_t RepairIdentity(const Model& model) {
  if (model.Is(OneComponent)) return OneComponentIdentity;
  // Rotating by 16 bits exchanges the two halves: 0xC3504D2F becomes 0x4D2FC350. Both tests must
  // hold, so other identities of family 10 stay as they are.
  return model.Is(SwapsIdentity) && model.Is(SwappedIdentities) ? std::rotl(model.identity, 16) : model.identity;
}

// OneStream is tested first and wins if a model is in both sets. A model in neither has no
// streams, which makes IsChannelOnBoard false for all its channels.
uint32_t EncoderStreams(const Model& model) { return model.Is(OneStream) ? 1 : model.Is(TwoStreams) ? 2 : 0; }

bool IsChannelOnBoard(const Model& model, uint32_t channel) {
  // Channels alternate between the two streams, so channel 2 is stream 0 and channel 3 is stream
  // 1.
  const uint32_t stream = channel % StreamCount;
  if (stream >= EncoderStreams(model)) return false;
  // A product without a main encoder can still encode its second stream, so this test comes before
  // NoEncoder.
  return model.Is(NoMainEncoder) ? stream != 0 : !model.Is(NoEncoder);
}

EncoderCapabilities CapabilitiesOf(const Model& model) {
  // The order of the cases matters, as the first that fits decides. Here the second capability is
  // false whatever EncoderStreams says.
  if (model.Is(MayLackMainEncoder)) return {!model.Is(NoMainEncoder), false};
  if (model.Is(SwitchableEncoders))
    return {!model.Is(NoEncoder) || model.Is(NoMainEncoder), !model.Is(NoSecondEncoder)};
  return {EncoderStreams(model) >= 1, EncoderStreams(model) >= 2};
}

} // namespace orva::device
