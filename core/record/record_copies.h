// RecordCopies hands the packets of a recording to its fail-safe copies, which are recordings with files of their own.
// Nothing is encoded again.
#pragma once

#include "core/audio/waiting_audio.h"

#include <atomic>
#include <memory>
#include <mutex>
#include <vector>

namespace orva {

class RecordCopy {
 public:
  virtual ~RecordCopy() = default;

  // A copy may outlast the recording that it follows, and go on with the next one. `run` rises from one to the other.
  // The result is true while the copy waits for a key frame.
  virtual bool CopyVideo(uint64_t run, Packet packet) = 0;
  virtual void CopyAudio(uint64_t run, Packet packet) = 0;
};

class RecordCopies {
 public:
  void Add(const std::shared_ptr<RecordCopy>& copy);
  bool TakeKeyFrameRequest() { return wantsKeyFrame.exchange(false); }

  void PutVideo(const Packet& packet);
  void PutAudio(const Packet& packet, bool hasVideo); // It waits for the video of its time.
  void PassWaitingAudio(uint64_t end = WaitingAudio::Always);

 private:
  using List = std::vector<std::weak_ptr<RecordCopy>>;
  std::shared_ptr<const List> Current() const;
  template <class Put>
  void ForEach(Put put);

  static inline std::atomic<uint64_t> latestRun = 0;
  const uint64_t run = ++latestRun;
  std::atomic<bool> wantsKeyFrame = false;
  std::mutex audioLock;
  WaitingAudio audio;
  mutable std::mutex lock;          // It guards the pointer.
  std::shared_ptr<const List> list; // The whole list is replaced, so that a packet can go on through the old one.
};

} // namespace orva
