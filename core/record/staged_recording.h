// A StagedRecording is one recording, from its start until its files are reported. Those of recorders and those of a
// device's channels derive from it.
//
// End may be called on any thread, even inside a callback of the recording. It never blocks: a thread in the background
// owns the recording from then on, and
//   1. lets the subclass write all that it still holds, and hands the files to their writers to be closed (Closed),
//   2. waits until the media callback has had their last bytes (HandedOff),
//   3. waits until the files are complete and their done callbacks have returned (Reported).
// Callbacks can hold up the first stage, and a disk the others. The next recording of the same source waits until this
// one is handed off, but not for a callback that doesn't return, and only for a moment for a disk.
#pragma once

#include "core/api/deferred_stop.h"
#include "core/record/file_sink.h"

#include <condition_variable>

namespace orva {

class StagedRecording : public FileClose, public std::enable_shared_from_this<StagedRecording> {
 public:
  FileSink& Files() { return files; }

  void End();
  // These give up when a callback is stuck, and return true at once inside a callback of this recording. The first
  // limit is for the disk alone.
  bool WaitUntilHandedOff(std::chrono::milliseconds limitForDisk, std::chrono::milliseconds limit = WithoutLimit);
  // This is for threads in the background, and a stuck callback doesn't end it.
  bool WaitInBackground(std::chrono::milliseconds limitForDisk);
  bool WaitUntilReported() { return WaitFor(Stage::Reported); }
  // The next recording begins. Where a disk still holds back the last bytes, they end here for the media callback, but
  // not for the file.
  void GiveWay();
  bool IsHandedOff() const { return HasReached(Stage::HandedOff); }
  bool IsReported() const { return HasReached(Stage::Reported); }

  bool Wait(uint32_t milliseconds) override;
  bool CallsBackMedia() const override { return false; } // The last bytes of its files have come when it is handed off.
  bool HasFailed() const override { return hasFailed; }

 protected:
  // `earlier` is the recording before it, which may still be ending when a callback has started this one. Its bytes
  // come first.
  StagedRecording(FileSink::Callbacks callbacks, std::weak_ptr<StagedRecording> earlier)
      : files(std::move(callbacks)), earlier(std::move(earlier)) {}

  bool OpenFiles(const FileTarget& target, const FileStreams& streams, MediaCallback media);

  virtual void Drain() = 0; // Everything that was accepted goes into the files, and nothing follows.
  // Makes the end-of-stream calls. The media callback gets its own from the group if the bytes are of a group's file.
  virtual void AnnounceEnd(FileSink::MediaRoute route) = 0;
  virtual bool IsStuck() const = 0; // A callback has not returned for long.
  virtual bool IsInside() const { return CallbackScope::IsInside(this); }

  FileSink files;

 private:
  enum class Stage { Open, Closed, HandedOff, Reported };

  void Finish();
  void EndStreams();
  void SaveFiles();
  void Reach(Stage next);
  bool HasReached(Stage wanted) const;
  bool WaitUntilReached(Stage wanted, std::chrono::milliseconds limit) const; // even for a stuck callback
  bool WaitFor(Stage wanted, std::chrono::milliseconds limit = WithoutLimit); // gives up when a callback is stuck

  const std::weak_ptr<StagedRecording> earlier;
  std::once_flag endOfStreams;
  std::atomic<bool> haveBytesEnded = false, hasFailed = false;
  DeferredStops ending; // has the one call of Finish

  mutable std::mutex lock; // It guards the stage.
  mutable std::condition_variable changed;
  Stage stage = Stage::Open;
};

} // namespace orva
