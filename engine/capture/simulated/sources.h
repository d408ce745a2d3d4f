// A scripted card has three kinds of samples. Without a signal none come, and time goes on.
#pragma once

#include "engine/capture/simulated/card.h"
#include "engine/capture/simulated/patterns.h"

namespace orva::simulated {

// With `isOfEncoder` these are the frames of an encoder's second output.
std::shared_ptr<SampleSource> CreateVideoSource(std::shared_ptr<Card> card, const FrameFormat& format,
                                                bool isOfEncoder);
std::shared_ptr<SampleSource> CreateToneSource(std::shared_ptr<Card> card, const PcmFormat& format);

// These are the settings of an on-board encoder. Any thread may use them.
class EncoderControls {
 public:
  bool GetCompression(uint32_t property, uint32_t* value);
  bool SetCompression(uint32_t property, uint32_t value);
  bool GetProperty(uint32_t id, void* buffer, uint32_t bytes);
  bool SetProperty(uint32_t id, const void* buffer, uint32_t bytes);

  struct Requests {
    PropertyStore compression, custom;
    uint64_t revision = 0;
  };
  bool Update(Requests* known); // false: nothing has changed since they were taken
  bool TakeKeyFrameRequest() { return wantsKeyFrame.exchange(false); }

 private:
  std::atomic<bool> wantsKeyFrame = false;
  std::mutex lock; // guards the wishes
  Requests requests = {{}, {}, 1};
};

// This source brings H.264 of the frames in `format`: whole frames with flag 1 on key frames, or pieces of some hundred
// bytes without flags. Each frame then begins a piece, with an access unit delimiter that tells its kind.
std::shared_ptr<SampleSource> CreateEncodedSource(std::shared_ptr<Card> card, const FrameFormat& format,
                                                  std::shared_ptr<EncoderControls> controls, bool isInPieces);

} // namespace orva::simulated
