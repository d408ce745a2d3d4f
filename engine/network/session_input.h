// A SessionInput turns what the host feeds into packets that every packager can rely on: they begin with a start point,
// lie on the session's timeline, key frames carry their parameter sets, and an AAC packet is one frame. The packets
// already have times of one clock, and only the start is moved. A frame that the host has fed compressed has one time,
// at which it is shown, and gets its DTS here.
#pragma once

#include "engine/network/audio_clock.h"
#include "engine/network/stream.h"
#include "engine/source/decode_times.h"

#include <functional>

namespace orva::network {

struct FedPacket {
  uint32_t track = 0;
  Bytes data = {}, sideData = {};
  bool isKeyFrame = false;
  int64_t pts = 0, dts = 0;
  SharedFrame frame = nullptr; // raw video, in place of the data
};

class SessionInput {
 public:
  using Output = std::function<void(const StreamPacket&)>;

  SessionInput(Session& session, Output output);

  void Add(const FedPacket& packet);
  void AwaitStartPoint() { lastStartPoint.reset(); } // the receiver of the output starts over

 private:
  void AddVideo(const FedPacket& packet);
  void AddRawVideo(const FedPacket& packet);
  int64_t OnTimeline(int64_t time);
  void AddAudio(const FedPacket& packet);
  Bytes WithParameterSets(Bytes frame, bool isKeyFrame);

  Session& session;
  const Output output;
  std::optional<int64_t> origin;
  std::vector<AudioClock> audioClocks;
  std::optional<int64_t> lastStartPoint;
  bool hasDts = false; // of the encoder
  source::FedDecodeTimes decodeTimes;
  std::vector<uint8_t> found, completed, withSideData; // kept for their capacity
};

} // namespace orva::network
