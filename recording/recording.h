// A Recording is one recording of a recorder, from start to stop. It has a Feed, whose input is stamped by a
// HostTimeline and written by a FileSink. A fail-safe recording has no input: it gets the video packets of the
// recording that it follows.
#pragma once

#include "core/feed/feed.h"
#include "core/feed/host_timeline.h"
#include "core/record/file_sink.h"
#include "core/record/media_bytes.h"
#include "recording/recorder_callbacks.h"

namespace orva {

// The video of a FollowedSink also goes into the sinks of the fail-safe recordings that follow it.
class FollowedSink final : public FileSink {
 public:
  using FileSink::FileSink;

  void AddFollower(std::weak_ptr<FileSink> follower);
  void PutVideo(const Packet& packet, const PacketInfo& info) override;

 private:
  std::mutex followersLock; // It guards the pointer.
  // The whole vector is replaced, so that a writing thread can go on with the old one.
  std::shared_ptr<const std::vector<std::weak_ptr<FileSink>>> followers;
};

class Recording {
 public:
  using MakeParts = std::function<FeedParts(PacketSink&, Stamper&)>;
  Recording(const FeedSettings& settings, std::shared_ptr<GroupClock> group, RecorderCallbacks& callbacks,
            const MakeParts& makeParts);

  // `writer` is needed for a file of the recording's own. A recording that could not be opened is simply destroyed.
  Status Open(const FileTarget& target, std::shared_ptr<CAVFileWriter> writer);
  // This writes everything that was accepted, makes the end-of-stream calls and hands the file off. It is called once,
  // and on none of the recording's own threads. The result is null when the recording has no file of its own.
  std::shared_ptr<FileClose> Finish();
  // Finish waits until the media callback has had the last bytes of the file, which a disk that hangs holds up. The
  // result is how long it has done so.
  std::chrono::steady_clock::duration WaitForBytes() const;
  // Likewise, but also counts the time in which packets still wait for the disk, as they do where the host feeds faster
  // than real time.
  std::chrono::steady_clock::duration WaitForDisk() const;
  void LeaveBytes(); // The host begins another recording. The bytes end here for the callback, but not for the file.

  bool IsFailSafe() const { return settings.flags.HasAny(record_flag::PassThrough); }
  Status FeedData(Bytes data, uint32_t type, double time);

  const FeedSettings settings; // These are the settings of the file. The feed of a fail-safe recording has no streams.
  HostTimeline timeline;
  FollowedSink files;
  Feed feed;

 private:
  bool OpenFile(const FileTarget& target, std::shared_ptr<CAVFileWriter> writer);
  std::shared_ptr<FileClose> CloseFile();
  void AnnounceEndOfStream();

  RecorderCallbacks& callbacks;
  const MediaBytes bytes;
  std::atomic<std::chrono::steady_clock::time_point> endsSince = {};  // not set: the recording goes on
  std::atomic<std::chrono::steady_clock::time_point> waitsSince = {}; // not set: it doesn't wait
};

} // namespace orva
