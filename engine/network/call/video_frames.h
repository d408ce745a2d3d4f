// Joins the NAL units of a received video track to frames, and passes on only frames that can be decoded intact. After
// a loss that is a key frame; until it has come, the last good picture stays.
#pragma once

#include "engine/bitstream.h"

#include <chrono>

namespace orva::call {

class VideoFrames {
 public:
  struct Frame {
    Bytes data; // valid until the next call
    bool isKeyFrame;
  };

  explicit VideoFrames(uint32_t codec) : codec(codec) {}

  void Add(Bytes unit); // with its start code
  void OnLoss();        // packets are missing before the next unit
  // Call this where the RTP time changes, and after a marked packet, which some peers don't send. Returns nothing if
  // the frame is not to be shown. `isLossNext`: its last packets may be missing.
  std::optional<Frame> EndFrame(bool isLossNext = false);
  void DropFrame(); // also frees its memory
  // Returns whether to ask the peer for a key frame now.
  bool TakeRequest();

 private:
  using Clock = std::chrono::steady_clock;

  const uint32_t codec;
  std::vector<uint8_t> units, ended; // of the frame that is coming, and of the one before
  bool isAfterLoss = false,
       lacksPiece = false;            // the first: its start may be missing; the second: another part is missing
  std::vector<uint8_t> parameterSets; // the latest complete ones
  bool areSetsRepeated = false;       // the last key frame had its own
  std::vector<uint8_t> ownSets, scratch;
  bool hasBegun = false;
  std::optional<Clock::time_point> brokenSince; // a frame that the next ones refer to is missing
  bool isRequestDue = false;                    // for a key frame
  Clock::time_point nextRequest = {};
};

} // namespace orva::call
