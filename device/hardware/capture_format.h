// Setting a card's components to the format of its signal. The caller holds the device lock and has stopped the card.
#pragma once

#include "device/hardware/board_encoder.h"

namespace orva::device {

// The format in which frames really arrive. Every consumer of frames uses this one description.
struct CaptureFormat {
  FrameLayout frames;
  double frameRate = 0; // the most that reaches the consumers
  bool passesEverySecondFrame = false;
  uint32_t ancillaryLines = 0; // in front of each frame
  bool isAccepted = false;
};

CaptureFormat ApplyVideoFormat(Card& card, SourceSettings& settings, const BoardEncoder& board,
                               const VideoFormat& format);

// The format call of a capture component or a display.
bool SendFrameFormat(EngineHandle component, uint32_t colorSpace, Size size, double rate);

} // namespace orva::device
