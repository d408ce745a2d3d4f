/*
 * Follows the display order within a group to tell where a reference was lost. AreThere lets
 * BeginGroup start the counting over, reads the picture and, behind a possible gap, asks
 * IsOneMissing. A loss enters the last two references as one that isn't there, so that frames
 * which need it fail. PassDamaged takes the place of AreThere where the header can't be used.
 */
#include "engine/syntax/mpeg2_references.h"

#include <algorithm>
#include <array>
#include <utility>

namespace orva::mpeg2 {

namespace {

enum UnitType : uint8_t { PictureUnit = 0, GroupUnit = 0xB8 };

using GroupHeader = std::array<uint8_t, 5>;

GroupHeader ReadGroup(Bytes unit) {
  GroupHeader header = {}; // A unit comes without the zeros at its end.
  std::copy_n(unit.begin(), std::min(unit.size(), header.size()), header.begin());
  return header;
}

int ReadTimeCode(const GroupHeader& group, int frameRate) {
  // The masks leave out the first bit and the marker between minutes and seconds. At 25 frames a
  // second, 0:01:02 and frame 3 give 1553.
  const int hours = group[1] >> 2 & 31, minutes = (group[1] & 3) << 4 | group[2] >> 4;
  const int seconds = (group[2] & 7) << 3 | group[3] >> 5, frames = (group[3] & 31) << 1 | group[4] >> 7;
  return ((hours * 60 + minutes) * 60 + seconds) * frameRate + frames;
}

} // namespace

std::optional<Picture> ReadPicture(Bytes packet) {
  constexpr uint8_t ExtensionUnit = 0xB5, CodingExtension = 8, WholeFrame = 3;
  std::optional<Picture> picture;
  bool beginsGroup = false;
  for (Bytes unit = NextUnit(packet); !unit.empty(); unit = NextUnit(packet)) {
    beginsGroup |= unit[0] == GroupUnit;
    if (picture) {
      picture->isField = unit[0] == ExtensionUnit && unit.size() > 3 && unit[1] >> 4 == CodingExtension &&
                         (unit[3] & WholeFrame) != WholeFrame;
      break;
    }
    if (unit[0] == PictureUnit && unit.size() > 2)
      picture = {unit[1] << 2 | unit[2] >> 6, unit[2] >> 3 & 7, beginsGroup};
  }
  return picture;
}

std::optional<int> ReadGroupTime(Bytes packet, int frameRate) {
  for (Bytes unit = NextUnit(packet); !unit.empty() && unit[0] != PictureUnit; unit = NextUnit(packet))
    if (unit[0] == GroupUnit) return ReadTimeCode(ReadGroup(unit), frameRate);
  return std::nullopt;
}

void References::AddReference(int order, bool isThere) {
  areThere[0] = std::exchange(areThere[1], isThere);
  orders[0] = std::exchange(orders[1], order);
  ++referencesInGroup;
}

// The time code tells whether the group follows the last one. Where frames may be missing, one that doesn't count may
// follow anything.
void References::BeginGroup(Bytes unit, bool mayLackFrames) {
  constexpr uint8_t IsClosed = 0x40, IsLinkBroken = 0x20;
  const GroupHeader header = ReadGroup(unit);
  const int code = ReadTimeCode(header, frameRate);
  // This needs lastShown of the old group, so it comes before the reset. A group at 100 whose last
  // order was 11 is followed by one at 112.
  const bool follows = timeCode && code == *timeCode + lastShown + 1;
  // The next key frame moves this to areThere[0], where the B-frames shown before it look, unless
  // the group is closed.
  if (header[4] & IsLinkBroken || (mayLackFrames && !follows)) areThere[1] = false;
  isGroupClosed = header[4] & IsClosed;
  timeCode = code;
  lastShown = -1;
  referencesInGroup = 0;
  isBehindDamage = false;
}

// A B-frame is shown between the last two references, and only so many fit there. If the order starts over without a
// group header, the key frame of that group is lost.
bool References::IsOneMissing() const {
  constexpr int EnoughToTell = 8;
  if (!referencesInGroup) return false;
  if (picture.type == Picture::Bidirectional)
    return picture.order > orders[1] || (referencesInGroup > 1 && picture.order < orders[0]);
  const bool isStepKnown = longestStep > 1 || referencesInRow >= EnoughToTell;
  // With the last reference at 4 and a longest step of 3, a P-frame at 10 tells of a loss and one
  // at 7 doesn't. An order of INT32_MAX is caught by the first comparison, before the sum could
  // overflow.
  return picture.order < orders[1] || (isStepKnown && picture.order > orders[1] + longestStep);
}

bool References::AreThere(Bytes frame, bool mayLackFrames) {
  Bytes rest = frame;
  for (Bytes unit = NextUnit(rest); !unit.empty() && unit[0] != PictureUnit; unit = NextUnit(rest))
    if (unit[0] == GroupUnit) BeginGroup(unit, mayLackFrames);
  picture = ReadPicture(frame).value_or(Picture{.type = Picture::Bidirectional});
  const bool isBidirectional = picture.type == Picture::Bidirectional;
  // A B-frame doesn't tell the order of the lost reference, so INT32_MAX keeps the next B-frames
  // from counting it again. Apart from its first value, longestStep is learned only where no gap
  // is possible.
  if ((mayLackFrames || isBehindDamage) && IsOneMissing())
    AddReference(isBidirectional ? INT32_MAX : picture.order - 1, false);
  else if ((!longestStep || !(mayLackFrames || isBehindDamage)) && !isBidirectional && referencesInGroup)
    longestStep = std::max(longestStep, picture.order - orders[1]);
  referencesInRow = isBidirectional ? 0 : referencesInRow + 1;
  lastShown = std::max(lastShown, picture.order);
  // In a closed group, the B-frames shown before the first reference need just that one.
  if (isBidirectional) return areThere[1] && (areThere[0] || (isGroupClosed && referencesInGroup < 2));
  const bool result = picture.type == Picture::Intra || areThere[1];
  AddReference(picture.order, result);
  return result;
}

void References::PassDamaged(bool isBidirectional) {
  // This stays set up to the next group header, so that AreThere looks for losses all the while.
  isBehindDamage = true;
  picture = {.type = isBidirectional ? Picture::Bidirectional : Picture::Predicted};
  if (!isBidirectional) AddReference(INT32_MAX, false);
}

} // namespace orva::mpeg2
