#pragma once

#include "engine/containers/track.h"

namespace orva::repair {

// This is a packet with what is known of it: a frame or one of its fields, or some audio.
struct CheckedFrame {
  containers::TrackPacket packet;
  std::vector<uint8_t> bytes; // the packet's
  bool isBroken = false;
  bool isDoubtful = false; // There is damage nearby, and a frame may be missing just before this one.
  bool isWhole = false;    // Its syntax was parsed to the end. If a decoder refuses it, that lacks a feature.

  bool isBeingDecoded = false;
  // These two come from a decoder, and are not certain.
  bool lacksReference = false;
  bool hasNoPicture = false;
};

} // namespace orva::repair
