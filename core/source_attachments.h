// Other modules attach consumers to a capture device: sprites of animation clips and broadcast sessions. They are fed
// on the engine's threads. Sprites are fed under the lock of their list, so nothing is fed after a removal has
// returned. Sessions call the host, so they are fed without a lock, and may get what was on its way at their removal.
// Buffers are valid only during the call.
#pragma once

#include <array>
#include <cstdint>
#include <memory>

namespace orva {

struct PcmFormat;
struct SourceFrame;
class SpriteClip;
class BroadcastSession;

struct AV_SPRITE_INFO {
  SpriteClip* clip = nullptr;
  uint32_t spriteIndex = 0;
  std::array<uint32_t, 4> spriteSettings = {};
  uint32_t stage = 0; // overlay stage after which the frame is taken
  uint32_t writeFlag = 0;
};

struct AV_BROADCASTER_INFO {
  std::shared_ptr<BroadcastSession> session = nullptr;
  uint32_t cropX = 0, cropY = 0, cropWidth = 0, cropHeight = 0; // all 0: the whole frame
  uint32_t scalingMode = 0;
  uint32_t stage = 0;
  uint32_t compressedFeed = 0; // 1: the main stream of the card's own encoder instead of raw frames
};

class SpriteClip {
 public:
  virtual ~SpriteClip() = default;
  virtual void SetSpriteBuffer(const AV_SPRITE_INFO& sprite, const SourceFrame& frame) = 0;
  virtual void ClearSprite(uint32_t spriteIndex) = 0; // This is called when the source has stopped.
};

class BroadcastSession {
 public:
  virtual ~BroadcastSession() = default;
  virtual void SetVideoUncompressionBuffer(const AV_BROADCASTER_INFO& attachment, const SourceFrame& frame) = 0;
  virtual void SetVideoCompressionBuffer(const uint8_t* data, uint32_t length, uint32_t keyFrame, double time) = 0;
  virtual void SetAudioUncompressionBuffer(const uint8_t* pcm, uint32_t length, const PcmFormat& format,
                                           double time) = 0;
};

// These are the lists of one source. They may be held longer than the source lives. What is added twice is fed twice,
// and a removal takes out the first match. All functions are safe from any thread.
class SourceAttachments {
 public:
  virtual ~SourceAttachments() = default;
  virtual void AddSpriteInfo(const AV_SPRITE_INFO& sprite) = 0;
  virtual void RemoveSpriteInfo(SpriteClip* clip, uint32_t spriteIndex) = 0;
  virtual void AddBroadcasterInfo(const AV_BROADCASTER_INFO& attachment) = 0;
  virtual void RemoveBroadcasterInfo(const BroadcastSession* session) = 0;
};

// The device module sets this function when it is loaded. The result is null for a handle that is no device. The handle
// of a clone view leads to its device.
using FindDeviceAttachments = std::shared_ptr<SourceAttachments> (*)(void* device);
inline FindDeviceAttachments findDeviceAttachments = nullptr;

} // namespace orva
