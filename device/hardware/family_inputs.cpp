// This file holds the rules of the family table for inputs. Hosts number the inputs alike for all devices, but the
// engine's numbers depend on the card.
#include "device/hardware/family_table.h"

#include <algorithm>

namespace orva::device {
namespace {

// Zero marks a mask that the row leaves to the family. The rows' own masks have at least one bit
// set, so zero is free for this.
constexpr uint32_t OfTheFamily = 0;
// Both numbers are masks with a bit for each input. 0x124 has bits 2, 5 and 8 set, so it stands
// for inputs 2, 5 and 8.
struct ProductInputs {
  Product product;
  uint32_t video, audio;
};
// clang-format off
constexpr ProductInputs deviceInputTable[] = { // The first match holds.
    {{0x05CA0901},              0x124, 1},
    {{0x05CA0903},              0x124, 1},
    {{0x05CA0904},              0x124, 1},
    {{0x4D2F0711, AnyRevision}, 0x10C, 3},
    {{0x4D2F0715, AnyRevision}, 0x004, 3},
    {{0x4D2F071E, AnyRevision}, 0x074, 3},
    {{0x4D2F071F, AnyRevision}, 0x07F, 3},
    {{0x4D2F02A0, AnyModel},    0x001, 2},
    {{0x4D2F03A0, AnyModel},    0x001, 2},
    {{0x4D2F02C0, AnyModel},    0x001, 2},
    {{0x4D2F03C0, AnyModel},    0x001, 2},
    {{0x4D2F0350, AnyModel},    0x003, OfTheFamily},
};

// Some boards share an identity and differ only in their connectors.
struct BoardInputs {
  uint32_t identity, board; // `board` is the high half of the sub-identity.
  uint32_t video;
  // False keeps the mask out of the listed inputs, while it still holds for selecting one.
  bool isListed = true;
};
// An entry takes effect only if its identity equals that of a row in deviceInputTable, because
// VideoInputs finds the row first.
constexpr BoardInputs boardInputs[] = {
    {0x4D2F071E, 0xA101, 0x34}, {0x4D2F071E, 0x0101, 0x34}, {0x4D2F071E, 0xA201, 0x40}, {0x4D2F071E, 0x0201, 0x40},
    {0x4D2F071F, 0x0101, 0x3B}, {0x4D2F071F, 0x1101, 0x3B}, {0x4D2F071F, 0x0601, 0x3B}, {0x4D2F071F, 0x1201, 0x40},
    {0x4D2F071F, 0x1301, 0x04}, {0x4D2F071F, 0x0401, 0x44}, {0x4D2F071F, 0x0501, 0x07},
    {0x4D2F0715, 0x0401, 0x104, false}};

// The index is the number of an input, 0 to 8. Higher numbers count as 8.
struct Numbering {
  // `toEngine` is indexed by the host's number and `fromEngine` by the engine's. Slots for inputs
  // that a card lacks are filled too, so a lookup needs no error case.
  uint8_t toEngine[input::VideoCount], fromEngine[input::VideoCount];
};
constexpr Numbering only       = {{0, 0, 0, 0, 0, 0, 0, 0, 0}, {0, 0, 0, 0, 0, 0, 0, 0, 0}};
constexpr Numbering onlySixth  = {{0, 0, 0, 0, 0, 0, 0, 0, 0}, {6, 6, 6, 6, 6, 6, 6, 6, 6}};
constexpr Numbering pair       = {{0, 1, 1, 1, 1, 1, 1, 1, 1}, {0, 1, 1, 1, 1, 1, 1, 1, 1}};
constexpr Numbering straight   = {{0, 1, 2, 3, 4, 5, 5, 5, 5}, {0, 1, 2, 3, 4, 5, 5, 5, 5}};
// The host's inputs 2 to 6 are the engine's 0 to 4, and the host's 0 and 1 are its 5 and 6.
constexpr Numbering ports      = {{5, 6, 0, 1, 2, 3, 4, 6, 6}, {2, 3, 4, 5, 6, 0, 1, 1, 1}};
constexpr Numbering nineInputs = {{0, 0, 0, 0, 0, 0, 0, 0, 8}, {2, 2, 2, 2, 2, 2, 2, 2, 8}};
constexpr Numbering threePorts = {{5, 6, 0, 1, 1, 1, 1, 1, 2}, {2, 3, 8, 8, 8, 8, 8, 8, 8}};
// This fits the mask 0x124: inputs 8, 2 and 5 are the engine's 0, 1 and 3.
constexpr Numbering switched   = {{5, 6, 1, 1, 3, 3, 3, 3, 0}, {8, 2, 5, 5, 5, 5, 5, 5, 5}};
// clang-format on

constexpr Product ThreePortCards[] = {{0x4D2F0711, AnyRevision}};
constexpr Product PairTelevision[] = {{0x4D2F0350, AnyModel}};

// The family decides first. Only families with InputNumbers::Ports get as far as the product rules
// below the switch, where the first rule that fits wins.
const Numbering& NumberingOf(const Model& model, uint32_t subIdentity) {
  switch (FindFamily(model.family).inputs) {
    case InputNumbers::Only:
      return only;
    case InputNumbers::OnlySixth:
      return onlySixth;
    case InputNumbers::Pair:
      return pair;
    case InputNumbers::Straight:
      return straight;
    case InputNumbers::Ports:
      break;
  }
  if (subIdentity == NineInputsSubIdentity) return nineInputs;
  if (model.Is(ThreePortCards)) return threePorts;
  if (model.Is(SwitchesInputs)) return switched;
  // 0x4D2F0350 is among the TelevisionCards too. Tested after them, it would get `only`, and its
  // input 1 would become 0.
  if (model.Is(PairTelevision)) return pair;
  return model.Is(TelevisionCards) ? only : ports;
}

const ProductInputs* FindProduct(const Model& model) {
  for (const ProductInputs& row : deviceInputTable)
    if (row.product.Is(model.identity)) return &row;
  return nullptr;
}

// The most specific rule wins: board, then product, then family. For identity 0x4D2F0715 with
// board 0x0401, the listed mask is 0x004 from the product's row, but the selectable one is 0x104
// from the board's entry.
uint32_t VideoInputs(const Model& model, uint32_t subIdentity, bool onlyListed, uint32_t ofTheFamily) {
  const ProductInputs* row = FindProduct(model);
  if (!row) return ofTheFamily;
  for (const BoardInputs& board : boardInputs)
    if (board.identity == row->product.identity && board.board == subIdentity >> 16 && (board.isListed || !onlyListed))
      return board.video;
  return row->video != OfTheFamily ? row->video : ofTheFamily;
}

bool HasTwoAudioInputs(const Model& model) { return FindFamily(model.family).audioInputs == 0b11; }

} // namespace

uint32_t ListedVideoInputs(const Model& model, uint32_t subIdentity) {
  return VideoInputs(model, subIdentity, true, FindFamily(model.family).listedInputs);
}

uint32_t SelectableVideoInputs(const Model& model, uint32_t subIdentity) {
  return VideoInputs(model, subIdentity, false, FindFamily(model.family).selectableInputs);
}

uint32_t AudioInputs(const Model& model) {
  const ProductInputs* row = FindProduct(model);
  return row && row->audio != OfTheFamily ? row->audio : FindFamily(model.family).audioInputs;
}

// Signal bits 0 and 2, for example, name inputs 8 and 5, which gives the mask 0x120. Bits without
// an entry in BySignalBit are ignored.
uint32_t InputsWithSignal(uint32_t signalBits) {
  uint32_t mask = 0;
  for (size_t bit = 0; bit < std::size(input::BySignalBit); ++bit)
    if (signalBits >> bit & 1) mask |= 1u << input::BySignalBit[bit];
  return mask;
}

// With mask 0x124 and `wanted` 3, the loop passes 2 and stops at 5. An empty mask gives 0.
// `wanted` must be below 32, or the shift is undefined.
uint32_t ChooseInput(uint32_t mask, uint32_t wanted, uint32_t count) {
  // With mask 0x7C, a wanted 8 is beyond the highest bit. It becomes 0, and the choice is then 2,
  // the first input there is.
  if (1u << wanted > mask) wanted = 0;
  uint32_t choice = 0;
  for (uint32_t number = 0; number < count; ++number) {
    if (number == input::Automatic || !(mask >> number & 1)) continue;
    choice = number;
    if (number >= wanted) break;
  }
  return choice;
}

uint32_t VideoInputIndexToEngine(const Model& model, uint32_t subIdentity, uint32_t input) {
  return NumberingOf(model, subIdentity).toEngine[std::min(input, input::VideoCount - 1)];
}

// This undoes VideoInputIndexToEngine only for inputs that the card has. With `switched`, 5
// becomes 3 and returns as 5, but 4 also becomes 3.
uint32_t EngineVideoInputToIndex(const Model& model, uint32_t subIdentity, uint32_t engineInput) {
  return NumberingOf(model, subIdentity).fromEngine[std::min(engineInput, input::VideoCount - 1)];
}

uint32_t AudioInputIndexToEngine(const Model& model, uint32_t input) { return HasTwoAudioInputs(model) && input == 1; }

// A family with the mask 2 has input 1 alone, which the engine calls 0. So 0 has to come back as 1
// there.
uint32_t EngineAudioInputToIndex(const Model& model, uint32_t engineInput) {
  return !HasTwoAudioInputs(model) || engineInput != 0;
}

} // namespace orva::device
