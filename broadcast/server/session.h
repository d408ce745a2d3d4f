// CAVShareBroadcaster is one session of a broadcast server. It is a FeedOwner, as a buffer recorder is. Each start of
// the server gives it a SessionRun, whose feed writes to the network.
#pragma once

#include "broadcast/server/device_input.h"
#include "broadcast/server/network_sink.h"
#include "broadcast/server/server_settings.h"
#include "broadcast/server/session_clock.h"
#include "core/feed/feed_callbacks.h"

namespace orva::broadcast {

// The arguments are the server's handle and the session's number.
using SessionCallbacks = FeedCallbacks<void*, uint32_t>;

// A session has these parts only while the server runs.
struct SessionRun {
  using MakeParts = std::function<FeedParts(PacketSink&, Stamper&)>;
  SessionRun(const FeedSettings& settings, EngineHandle sender, uint32_t session, DelayControl& videoDelay,
             DelayControl& audioDelay, const MakeParts& makeParts)
      : clock(settings), sink(sender, session, videoDelay, audioDelay), feed(settings, makeParts(sink, clock)) {}

  SessionClock clock;
  NetworkSink sink;
  Feed feed;
  PreviewOutput backChannel; // It plays what viewers say.
};

class CAVShareBroadcaster final : public FeedOwner {
 public:
  static constexpr size_t LongestName = 2047;

  CAVShareBroadcaster(void* serverHandle, const ServerSettings& server, uint32_t index);

  // ---- The server calls these functions
  // This opens a run and describes its streams to the sender. `*opened` stays null for a session that was never
  // configured.
  Status StartBroadcast(EngineHandle sender, std::shared_ptr<SessionRun>* opened);
  // Input goes to `next` from now on, and is dropped if that is null. The server keeps the previous run alive and stops
  // its feed.
  void SetRun(std::shared_ptr<SessionRun> next);
  void SetOwner(std::weak_ptr<const void> server) { snapshots.SetOwner(std::move(server)); }
  void WaitForSnapshots() { snapshots.WaitForServed(); }
  void AnnounceEndOfStream();
  void PlayBackChannel(PcmBytes pcm);

  // These are the settings of the run, or without one those that a start would take.
  FeedSettings SettingsInForce() const;

  // ---- The exports call these functions
  Status SetVideoDynamicProperty(uint32_t mode, uint32_t quality, uint32_t bitRate, uint32_t gop) override;
  struct SessionProperty {
    const char* name; // null: no name
    uint32_t videoDelayMs, audioDelayMs;
  };
  Status SetSessionProperty(const SessionProperty& property);
  SessionProperty GetSessionProperty() const;
  // These hold or release what leaves the delay queue. The packet itself skips the queue.
  Status ClearVideoDelay(bool holds, Bytes packet, bool isKeyFrame, double time);
  Status ClearAudioDelay(uint32_t track, bool holds, Bytes packet, double time);
  NetworkSink::Quality ReadQuality(Medium medium) const;

  SessionCallbacks callbacks;
  DeviceInput deviceInput;

 private:
  FeedObserver& Observer() override { return callbacks; }
  void AdaptAudio(AudioProperties* properties) const override;
  void ApplyVolume(Volume newVolume) override;
  FeedSettings SettingsForStart() const;
  std::shared_ptr<SessionRun> CurrentRun() const;
  void ForceRawVideo();
  Status OpenBackChannel(SessionRun& opened) const;

  const ServerSettings& server;
  const uint32_t index;
  DelayControl videoDelay, audioDelay;

  // The lock of the FeedOwner guards the members below.
  char name[LongestName + 1] = {}; // The host gets the address of this text.
  std::shared_ptr<SessionRun> run;
};

} // namespace orva::broadcast
