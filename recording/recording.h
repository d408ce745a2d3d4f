// A Recording is one recording of a recorder, from start to stop. It has a Feed, whose input is stamped by a
// HostTimeline and written by a FileSink. A fail-safe recording has no input: it gets the video packets of the
// recording that it follows.
#pragma once

#include "core/feed/feed.h"
#include "core/feed/host_timeline.h"
#include "core/record/staged_recording.h"
#include "core/runtime/services.h"
#include "recording/recorder_callbacks.h"

namespace orva {

class Recording final : public StagedRecording, public RecordCopy {
 public:
  // This is what a recorder gives each of its recordings.
  struct Owner {
    RecorderCallbacks& callbacks;
    std::function<FeedParts(PacketSink&, Stamper&)> makeParts;
    std::function<void()> onLastFrame;
  };
  Recording(const FeedSettings& settings, std::shared_ptr<GroupClock> group, const Owner& owner,
            std::weak_ptr<StagedRecording> earlier);

  Status Open(const FileTarget& target); // A recording that could not be opened is simply destroyed.

  bool IsFailSafe() const { return settings.flags.HasAny(PassThroughFlag); }
  bool CopyVideo(uint64_t run, Packet packet) override;
  void CopyAudio(uint64_t, Packet) override {}
  Status FeedData(Bytes data, uint32_t type, double time);

  const FeedSettings settings; // These are the settings of the file. The feed of a fail-safe recording has no streams.
  const bool isOfGroup;
  HostTimeline timeline;
  Feed feed;

 private:
  bool OpenFile(const FileTarget& target);
  void Drain() override;
  void AnnounceEnd(FileSink::MediaRoute route) override;
  bool IsStuck() const override { return owner.callbacks.IsStuck(); }
  bool IsInside() const override { return owner.callbacks.IsCallingOnThisThread(); }

  const Owner owner;
  std::optional<LibraryServices> services{std::in_place}; // until the feed has ended
};

} // namespace orva
