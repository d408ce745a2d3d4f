// NetworkSink is the PacketSink of a broadcast session. It delays the packets as the host has set, and passes them to
// the engine's sender, which never blocks.
#pragma once

#include "core/feed/feed_settings.h"
#include "core/packet_sink.h"
#include "engine/api/network_sender.h"

#include <atomic>
#include <deque>
#include <mutex>

namespace orva::broadcast {

// The host may change the delay of a medium at any time. It outlives a stop.
struct DelayControl {
  // The gate decides about packets that leave the queue. The host closes it to censor a delayed live stream.
  enum class Gate { Open, Held, AwaitsKeyFrame };

  std::atomic<uint32_t> milliseconds = 0;
  std::atomic<Gate> gate = Gate::Open;
};

class NetworkSink final : public PacketSink {
 public:
  // With NoComponent as the sender, the packets are discarded.
  NetworkSink(EngineHandle sender, uint32_t session, DelayControl& videoDelay, DelayControl& audioDelay)
      : sender(sender), session(session), video(videoDelay, 1), audio(audioDelay, MaxTracks) {}

  void DescribeStreams(const FeedSettings& settings, NetworkDelivery delivery);

  void PutVideo(const Packet& packet, const PacketInfo& info) override { Put(video, 0, packet, info); }
  void PutAudio(uint32_t track, const Packet& packet, const PacketInfo& info) override {
    Put(audio, track, packet, info);
  }
  void OnEncoderFailure(Medium medium) override;
  Status LastStatus(Medium medium) const override;
  bool TakeKeyFrameRequest() override { return LUMSDK_NETWORK_TAKE_KEY_FRAME_REQUEST(sender, session); }

  struct Quality {
    uint32_t isDelivering = 0, bitRate = 0, droppedPackets = 0;
  };
  Quality ReadQuality(Medium medium) const;

 private:
  enum class Outcome { NothingSent, Sent, Refused };
  struct Delayed {
    Packet packet;              // Its data pointer is not set, because the data are in `bytes`.
    std::vector<uint8_t> bytes; // the packet, then its side data
  };
  struct MediumState {
    MediumState(DelayControl& control, size_t tracks) : control(control), queues(tracks) {}

    DelayControl& control;
    std::atomic<Outcome> lastOutcome = Outcome::NothingSent;
    std::atomic<bool> hasLoggedFailure = false;
    std::mutex lock; // It guards the members below, and keeps the packets in order.
    std::vector<std::deque<Delayed>> queues;
    size_t queuedBytes = 0;
  };

  const MediumState& StateOf(Medium medium) const { return medium == Medium::Video ? video : audio; }
  void Put(MediumState& state, uint32_t track, const Packet& packet, const PacketInfo& info);
  static void Enqueue(MediumState& state, uint32_t track, const Packet& packet, Bytes sideData);
  void ReleaseDue(MediumState& state, uint32_t track, uint64_t now, int64_t delay);
  void Send(MediumState& state, uint32_t track, const Packet& packet, Bytes sideData);

  const EngineHandle sender;
  const uint32_t session;
  MediumState video, audio;
};

} // namespace orva::broadcast
