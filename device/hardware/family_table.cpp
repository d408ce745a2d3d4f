/*
 * Turns a device's name and reported identity into the facts that other code asks for: its
 * family's row, a usable identity and the encoders it has. A name leads to a family code, and the
 * code to a row of constants. The identity then picks out products that differ from their family.
 * RepairIdentity tests the family, so the family has to be known first, and product rules fit a
 * swapped identity only after the repair. Nothing here keeps state.
 */
#include "device/hardware/family_table.h"

#include <algorithm>
#include <bit>

namespace orva::device {
namespace {

// `text` may stand anywhere in the device's name, and upper and lower case count as different.
struct ModelName {
  std::string_view text;
  uint32_t family;
};
// clang-format off
constexpr ModelName modelNames[] = {
    {"LR4627 USB", Lr4627},   {"KE213R USB", Ke213r},   {"PJ8562 USB", Pj8562},   {"RO-USB3_HD", Pj8562},
    {"NM1475 PCI", Nm1475},   {"BJ7046 PCI", Bj7046},   {"BJ6723 PCI", Bj6723},   {"WU2893 PCI", Wu2893},
    {"ZO3517 PCI", Zo3517},   {"NM3127 PCI", Nm3127},   {"EJ2461 PCI", Ej2461},   {"NM5342 PCI", Nm5342},
    {"DK5916 PCI", Dk5916},   {"DK5917 USB", Dk5917},   {"OY7125 PCI", Oy7125},   {"DK8450 PCI", Oy7125},
    {"KE5832 USB", Ke5832},   {"KE6532 USB", Ke6532},   {"KE6632 USB", Ke6632},   {"GU3915 PCI", Gu3915},
    {"RO-4K60_PCIE", Gu3925}, {"HDMI Input", Gu3925},   {"GU3925 PCI", Gu3925},   {"GU3935 PCI", Gu3935},
    {"KE6732 USB", Ke6732},   {"GU3615 USB", Gu3615},   {"YE4261 USB", Ye4261},   {"CAMERA", Camera},
    {"SOUNDCARD", SoundCard}, {"DESKTOP", Desktop},     {"KVM", Kvm},             {"HID", Hid},
};

// The first row also serves codes that have no row, so Lr4627 must stay there. In the masks, 0x7C
// means inputs 2 to 6, and an audio mask of 2 means input 1 alone.
constexpr DeviceFamily families[] = {
    // code     layouts              input numbers            listed  selectable  audio  block
    {Lr4627,    Layouts::Basic,      InputNumbers::Pair,      0x03,   0x03,       2,     9600},
    {Ke213r,    Layouts::Yv12,       InputNumbers::Straight,  0x17,   0x17,       3,     0},
    {Pj8562,    Layouts::Basic,      InputNumbers::Ports,     0x7F,   0x7F,       3,     0},
    {Nm1475,    Layouts::Basic,      InputNumbers::Pair,      0x01,   0x01,       2,     0},
    {Bj7046,    Layouts::Basic,      InputNumbers::Only,      0x01,   0x01,       2,     0},
    {Wu2893,    Layouts::Wide,       InputNumbers::Ports,     0x7C,   0x7C,       3,     0},
    {Zo3517,    Layouts::Yuy2,       InputNumbers::Only,      0x01,   0x01,       2,     0},
    {Nm3127,    Layouts::Yv12,       InputNumbers::Only,      0x01,   0x01,       2,     0},
    {Ej2461,    Layouts::Yv12,       InputNumbers::Ports,     0x7C,   0x7C,       3,     0},
    {Nm5342,    Layouts::Yv12,       InputNumbers::OnlySixth, 0x40,   0x40,       3,     0},
    {Bj6723,    Layouts::Basic,      InputNumbers::Pair,      0x03,   0x03,       2,     0},
    {Dk5916,    Layouts::Planar,     InputNumbers::Ports,     0x38,   0x38,       3,     0},
    {Dk5917,    Layouts::Yv12,       InputNumbers::Ports,     0x37,   0x37,       3,     0},
    {Oy7125,    Layouts::Planar,     InputNumbers::Ports,     0x7C,   0x7F,       3,     0},
    {Ke6532,    Layouts::Usb,        InputNumbers::Ports,     0x7C,   0x7C,       3,     4096},
    {Ke6632,    Layouts::Usb,        InputNumbers::Ports,     0x7C,   0x7C,       3,     4096},
    {Gu3915,    Layouts::Wide,       InputNumbers::Ports,     0x7C,   0x7C,       3,     0},
    {Gu3925,    Layouts::Wide,       InputNumbers::Ports,     0x7C,   0x7C,       3,     0},
    {Ke6732,    Layouts::Yv12,       InputNumbers::Ports,     0x04,   0x04,       3,     0},
    {Gu3615,    Layouts::Yv12,       InputNumbers::Only,      0x01,   0x01,       1,     0},
    {Gu3935,    Layouts::Wide,       InputNumbers::Ports,     0x7C,   0x7C,       3,     0},
    {Ye4261,    Layouts::Reported,   InputNumbers::Only,      0x01,   0x01,       1,     0},
    {Ke5832,    Layouts::MotionJpeg, InputNumbers::Pair,      0x03,   0x03,       2,     0},
    {Camera,    Layouts::Reported,   InputNumbers::Only,      0x01,   0x01,       1,     0},
    {SoundCard, Layouts::None,       InputNumbers::Only,      0x01,   0x01,       1,     0},
    {Desktop,   Layouts::Reported,   InputNumbers::Only,      0x01,   0x01,       1,     0},
    {Kvm,       Layouts::None,       InputNumbers::Only,      0x01,   0x01,       1,     0},
    {Hid,       Layouts::None,       InputNumbers::Only,      0x01,   0x01,       1,     0},
};
// clang-format on

constexpr FamilySet SwapsIdentity = {Bj6723};
// These words have the vendor in the low half. Without a mask of their own, they must match in all
// 32 bits.
constexpr Product SwappedIdentities[] = {{0xC3504D2F}, {0xC3514D2F}, {0xC3524D2F}};
constexpr uint32_t OneComponentIdentity = 0x4D2FF658;

// These products lack an encoder that the rest of their family has.
constexpr Product NoMainEncoder[] = {{0x4D2F0540, AnyModel}};
constexpr FamilySet MayLackMainEncoder = {Dk5916};

} // namespace

// The search goes by code, not by position, since the codes jump from 22 to 100. The reference
// points into the constant table and stays valid.
const DeviceFamily& FindFamily(uint32_t code) {
  const auto found = std::ranges::find(families, code, &DeviceFamily::code);
  return found == std::end(families) ? families[0] : *found;
}

// The loop doesn't stop at a hit, so the order of modelNames matters: a name with both "HDMI
// Input" and "KVM" gives Kvm. Without a hit the result is empty, and the caller picks the default.
std::optional<uint32_t> FamilyOfName(std::string_view name) {
  std::optional<uint32_t> family;
  for (const ModelName& model : modelNames)
    if (name.find(model.text) != std::string_view::npos) family = model.family;
  return family;
}

// Turning the word by 16 bits swaps its halves: 0xC3504D2F becomes 0x4D2FC350. That result is not
// in SwappedIdentities, so a second repair changes nothing.
uint32_t RepairIdentity(const Model& model) {
  if (model.Is(OneComponent)) return OneComponentIdentity;
  return model.Is(SwapsIdentity) && model.Is(SwappedIdentities) ? std::rotl(model.identity, 16) : model.identity;
}

uint32_t EncoderStreams(const Model& model) { return model.Is(OneStream) ? 1 : model.Is(TwoStreams) ? 2 : 0; }

// The remainder is the stream's number within its group of StreamCount channels. A stream beyond
// those of the family's encoders is never on board.
bool IsChannelOnBoard(const Model& model, uint32_t channel) {
  const uint32_t stream = channel % StreamCount;
  if (stream >= EncoderStreams(model)) return false;
  // The product in NoMainEncoder is in NoEncoder as well. It has to be tested first, or an Oy7125
  // card of that product would lose its second stream too.
  return model.Is(NoMainEncoder) ? stream != 0 : !model.Is(NoEncoder);
}

// Product exceptions count only for the families in the two sets tested here. For the others, the
// number of streams alone decides.
EncoderCapabilities CapabilitiesOf(const Model& model) {
  if (model.Is(MayLackMainEncoder)) return {!model.Is(NoMainEncoder), false};
  if (model.Is(SwitchableEncoders))
    return {!model.Is(NoEncoder) || model.Is(NoMainEncoder), !model.Is(NoSecondEncoder)};
  return {EncoderStreams(model) >= 1, EncoderStreams(model) >= 2};
}

} // namespace orva::device
