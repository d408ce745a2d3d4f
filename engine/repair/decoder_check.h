// These let a decoder check packets that look intact. The complaints of one that refuses everything are ignored.
#pragma once

#include "engine/api/aac_core.h"
#include "engine/repair/checked_frame.h"
#include "engine/source/decoders.h"

#include <deque>

namespace orva::repair {

// A decoder refuses a damaged packet, or marks the frame that comes out of it some packets later. That alone counts:
// not every packet has a frame of its own, and frames come in an order and with times that say nothing about damage.
class VideoCheck {
 public:
  explicit VideoCheck(const containers::Track& track);

  // This is called for each frame in decode order, which has to keep its place until it is no longer being decoded.
  void Look(CheckedFrame& frame);
  void End();

 private:
  enum class Result { Awaited, Picture, Damage };
  struct Sent {
    CheckedFrame* frame;
    Result result = Result::Awaited;
    bool lacksReference = false, hasComplaint = false;
  };

  void Decode(Sent& sent);
  void TakePictures();
  void Settle(size_t mostAwaited);
  void Dismiss();

  const uint32_t codec;
  bool awaitsParameterSets;
  source::VideoDecoder decoder;
  std::deque<Sent> waiting;
  int64_t firstWaiting = 0; // its number
  size_t waitingBytes = 0;
  bool hasUnderstood = false;
};

// Audio is decoded at once, and its decoders complain about all that they have to guess.
class AudioCheck {
 public:
  explicit AudioCheck(const containers::Track& track);

  bool IsDamaged(Bytes packet);
  bool HasRefusedMost() const { return refused > packets / 2; }
  // Returns whether the damage is probably not in the packets, but in what describes them.
  bool HasRefusedAlmostAll() const { return packets >= 50 && packets - refused < packets / 20; }

 private:
  source::AudioDecoder decoder;
  // Where frames of AAC change their format, they say so in a header, and the decoder stays with it until the next one.
  const std::optional<AacCore> core;
  bool hasMetHeader = false;
  size_t packets = 0, refused = 0;
  bool hasUnderstood = false;
};

} // namespace orva::repair
