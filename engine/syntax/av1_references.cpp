/*
 * Tells from AV1 headers alone whether a packet can be decoded with the reference frames that were
 * not lost. AreThere walks the units of a packet: a sequence header replaces the stored sequence,
 * and a frame becomes a FrameUse, by which Take updates the bit masks. The result stays
 * provisional until Keep moves it to `lost`, so the two calls have to alternate. The width and
 * presence of most fields depend on earlier ones, so one misread field would shift all that
 * follow.
 */
#include "engine/syntax/av1_references.h"

namespace orva::av1 {
namespace {

constexpr uint32_t SaidByFrames = 2;
constexpr Places All = UINT8_MAX;

void SkipLongNumber(BitReader& bits) { // uvlc
  // Behind the end each flag reads as 0, so only IsValid ends this loop on cut data.
  uint32_t zeros = 0;
  while (bits.IsValid() && !bits.Flag()) ++zeros;
  bits.Bits(zeros);
}

// Returns false for layers, whose frames may lack some fields.
bool ReadOperatingPoints(BitReader& bits, Sequence& sequence, uint32_t delayBits) {
  constexpr uint32_t LastLowLevel = 7;
  const bool hasDelays = bits.Flag();
  bool hasLayers = false;
  for (uint32_t count = bits.Bits(5) + 1; count && bits.IsValid(); --count) {
    hasLayers |= bits.Bits(12) != 0;
    if (bits.Bits(5) > LastLowLevel) bits.Flag();
    if (sequence.mayRemoveBuffers && bits.Flag()) {
      bits.Bits(2 * delayBits + 1);
      ++sequence.modelCount;
    }
    if (hasDelays && bits.Flag()) bits.Bits(4);
  }
  // With layers, a frame states removal times only for the operating points to which it belongs,
  // so SkipToPlaces couldn't skip a fixed count of them.
  return !hasLayers || !sequence.mayRemoveBuffers;
}

bool ReadTiming(BitReader& bits, Sequence& sequence) {
  uint32_t delayBits = 0;
  if (bits.Flag()) { // timing_info_present_flag
    bits.Bits(64);
    const bool isEven = bits.Flag();
    if (isEven) SkipLongNumber(bits);
    sequence.mayRemoveBuffers = bits.Flag();
    if (sequence.mayRemoveBuffers) {
      delayBits = bits.Bits(5) + 1;
      bits.Bits(32);
      sequence.removalBits = bits.Bits(5) + 1;
      sequence.timeBits = bits.Bits(5) + 1;
      // Frames state a time of their own only if the interval between pictures isn't constant.
      sequence.hasTimes = !isEven;
    }
  }
  return ReadOperatingPoints(bits, sequence, delayBits);
}

void ReadTools(BitReader& bits, Sequence& sequence) {
  bits.Bits(3);
  // The 2 stays where the sequence leaves the choice to its frames. If screenTools becomes 0,
  // wholeMotion keeps its 2, but SkipToPlaces then reads no flag for it.
  sequence.screenTools = sequence.wholeMotion = SaidByFrames;
  if (sequence.isStillPicture) return;
  bits.Bits(4);
  sequence.hasOrder = bits.Flag();
  if (sequence.hasOrder) bits.Bits(2);
  if (!bits.Flag()) sequence.screenTools = bits.Flag();
  if (sequence.screenTools && !bits.Flag()) sequence.wholeMotion = bits.Flag();
  if (sequence.hasOrder) sequence.orderBits = bits.Bits(3) + 1;
}

void SkipToPlaces(BitReader& bits, const Sequence& sequence, bool isSwitch, bool hasContext) {
  bits.Flag(); // disable_cdf_update
  const bool hasScreenTools = sequence.screenTools == SaidByFrames ? bits.Flag() : sequence.screenTools;
  if (hasScreenTools && sequence.wholeMotion == SaidByFrames) bits.Flag();
  bits.Bits(sequence.idBits);
  if (!isSwitch) bits.Flag(); // frame_size_override_flag
  bits.Bits(sequence.orderBits);
  if (hasContext) bits.Bits(3); // primary_ref_frame
  // With two models and 10 removalBits, this skips 20 bits.
  if (sequence.mayRemoveBuffers && bits.Flag()) bits.Bits(sequence.modelCount * sequence.removalBits);
}

Places ReadReferences(BitReader& bits, const Sequence& sequence) {
  constexpr int Count = 7;
  const bool areDerived = sequence.hasOrder && bits.Flag(); // a decoder finds all seven by two of them
  // The derivation would need the order of the held frames, which isn't tracked. So the frame
  // counts as using all places, and a single lost one makes it incomplete.
  if (areDerived) return All;
  Places used = 0;
  for (int i = 0; i < Count; ++i) {
    // Place 5 sets the bit 0x20. Naming a place twice changes nothing.
    used |= Places(1 << bits.Bits(3));
    bits.Bits(sequence.idStepBits);
  }
  return used;
}

FrameUse ReadFrame(Bytes header, const Sequence& sequence) {
  enum Type : uint32_t { Key, Inter, IntraOnly, Switch };
  BitReader bits(header, /*hasEscapes=*/false);
  if (bits.Flag()) return {.isRepeated = true, .used = Places(1 << bits.Bits(3))}; // show_existing_frame
  const uint32_t type = bits.Bits(2);
  const bool isShown = bits.Flag(), isIntra = type == Key || type == IntraOnly;
  FrameUse frame = {.beginsAnew = type == Key && isShown, .isKeyFrame = type == Key};
  if (isShown && sequence.hasTimes) bits.Bits(sequence.timeBits);
  if (!isShown) bits.Flag();
  // The flag is in the header only if the type doesn't imply its value, so it has to stay last in
  // this condition.
  const bool isResilient = type == Switch || frame.beginsAnew || bits.Flag();
  SkipToPlaces(bits, sequence, type == Switch, /*hasContext=*/!isIntra && !isResilient);
  frame.kept = type == Switch || frame.beginsAnew ? All : Places(bits.Bits(8));
  if (!isIntra && isResilient && sequence.hasOrder) bits.Bits(8 * sequence.orderBits);
  if (!isIntra) frame.used = ReadReferences(bits, sequence);
  return frame;
}

} // namespace

bool References::ReadSequence(Bytes header) {
  constexpr uint64_t MostPixels = 16384 * 8192; // that our decoders take
  BitReader bits(header, /*hasEscapes=*/false);
  Sequence read;
  bits.Bits(4); // profile, still_picture
  read.isStillPicture = bits.Flag();
  if (read.isStillPicture) bits.Bits(5);
  const bool canFollow = read.isStillPicture || ReadTiming(bits, read);
  const uint32_t widthBits = bits.Bits(4) + 1, heightBits = bits.Bits(4) + 1;
  // In 64 bits, the product of the largest sizes, 65536 * 65536, doesn't wrap to 0 and pass the
  // check below.
  const uint64_t width = bits.Bits(widthBits) + 1, height = bits.Bits(heightBits) + 1;
  if (!read.isStillPicture && bits.Flag()) { // frame_id_numbers_present_flag
    read.idStepBits = bits.Bits(4) + 2;
    read.idBits = read.idStepBits + bits.Bits(3) + 1;
  }
  ReadTools(bits, read);
  // Without a sequence, AreThere goes on with the coarse rule for key frames.
  sequence = canFollow && bits.IsValid() ? std::optional(read) : std::nullopt;
  return width * height <= MostPixels;
}

void References::Take(const FrameUse& frame) {
  const bool isWhole = !(after & frame.used);
  // A key frame that is shown later than it came resets the decoder when it is shown.
  const Places kept = frame.isRepeated && keyFrames & frame.used ? All : frame.kept;
  areThere &= isWhole;
  beginsAnew |= frame.beginsAnew;
  taken |= kept;
  // A frame that refers to a lost one is lost too, and spoils the places it takes. If `after` is
  // 0x06, a frame that uses 0x02 and keeps 0x08 makes it 0x0E; one that uses 0x01 and keeps 0x02
  // makes it 0x04.
  after = isWhole ? after & ~kept : after | kept;
  keyFrames = frame.isKeyFrame || frame.isRepeated ? keyFrames | kept : keyFrames & ~kept;
}

bool References::AreThere(Bytes packet) {
  after = lost;
  taken = 0;
  bool hasSequence = false;
  // This has to come before the loop, which uses up `packet`.
  areThere = HasWholeUnits(packet);
  beginsAnew = false;
  for (Bytes unit = NextUnit(packet); !unit.empty(); unit = NextUnit(packet)) {
    hasSequence |= Type(unit) == SequenceHeader;
    if (Type(unit) == SequenceHeader) areThere &= ReadSequence(Payload(unit));
    if (Type(unit) != Frame && Type(unit) != FrameHeader) continue;
    if (sequence && !sequence->isStillPicture)
      Take(ReadFrame(Payload(unit), *sequence));
    else // only a key frame certainly needs no other
      Take({.beginsAnew = hasSequence, .used = hasSequence ? Places(0) : All, .kept = All});
  }
  return areThere;
}

// If the packet isn't there, the places that its frames would have taken hold something older, so
// they are lost as well.
void References::Keep(bool isThere) { lost = isThere ? after : lost | taken; }

} // namespace orva::av1
