// These functions set a card's components to the format of its signal. The caller holds the device lock and has stopped
// the card.
#pragma once

#include "device/hardware/board_encoder.h"

namespace orva::device {

// Frames really arrive in this format, which may differ from the signal's. Every consumer of frames uses this one
// description.
struct CaptureFormat {
  FrameLayout frames;
  double frameRate = 0; // No more frames a second than this reach the consumers.
  bool passesEverySecondFrame = false;
  uint32_t ancillaryLines = 0; // lines of ancillary data in front of each frame
  double shape = 0;            // of the frames as they are to be seen: width by height
  bool isAccepted = false;
};

CaptureFormat ApplyVideoFormat(Card& card, SourceSettings& settings, const BoardEncoder& board,
                               const VideoFormat& format);

// Returns the proportions of a pixel. Those of television aren't square. The device only knows them well while it runs.
Size PixelOf(const Hardware& parts, Size frame);

// A capture component or a display takes its format in this form.
bool SendFrameFormat(EngineHandle component, uint32_t colorSpace, Size size, double rate);

} // namespace orva::device
