// A PacketSink takes compressed packets, and passes them to a file or a network. Video and audio may be written on
// different threads at the same time. Buffers are valid only during the call.
#pragma once

#include "core/api/status.h"
#include "engine/api/media_types.h"

#include <optional>

namespace orva {

enum class Medium { Video, Audio };

// A PacketInfo travels with a packet. Files use none of it.
struct PacketInfo {
  double hostTime = 0; // seconds, as reported to callbacks
  Bytes sideData = {};
  bool bypassesDelay = false; // A sink that delays its packets passes this one on at once.
};

// An AudioBalance compares the audio written with the audio due, for sinks that derive their timestamps from frame and
// byte counts.
struct AudioBalance {
  double videoSeconds = 0;
  uint64_t dueBytes = 0, writtenBytes = 0;
};

inline Bytes BytesOf(const Packet& packet) { return {packet.data, packet.length}; }
inline Packet PacketOf(Bytes bytes, bool isKeyFrame, uint64_t time) {
  return {const_cast<uint8_t*>(bytes.data()), uint32_t(bytes.size()), isKeyFrame, time, time};
}

class PacketSink {
 public:
  virtual ~PacketSink() = default;

  virtual void PutVideo(const Packet& packet, const PacketInfo& info) = 0;
  virtual void PutAudio(uint32_t track, const Packet& packet, const PacketInfo& info) = 0;
  virtual void OnEncoderFailure(Medium medium) = 0;

  // A feeding call returns this status once its input is accepted.
  virtual Status LastStatus(Medium) const { return status::Success; }
  // This is asked before each frame is encoded.
  virtual bool TakeKeyFrameRequest() { return false; }
  // The result is for drift correction, and empty when there is no correction now.
  virtual std::optional<AudioBalance> ReadAudioBalance(uint32_t /*track*/) const { return std::nullopt; }
};

} // namespace orva
