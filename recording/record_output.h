// RecordOutput: sends a recording's packets through the host's callbacks into the file, and the video also into the
// fail-safe recordings that follow it. Thread-safe once open.
#pragma once

#include "core/stamp.h"
#include "core/audio/audio_encoding.h"
#include "core/feed/feed_settings.h"
#include "recording/recorder_callbacks.h"

#include <memory>
#include <mutex>
#include <vector>

namespace orva {

class RecordOutput {
 public:
  explicit RecordOutput(RecorderCallbacks& callbacks) : callbacks(callbacks) {}

  // `writer` is closed, and the target's group writer if it has one. Without an open, packets reach the callbacks only.
  bool Open(std::shared_ptr<CAVFileWriter> writer, const RecordSettings& settings, const RecordTarget& target);
  // Tells the host that the streams have ended and hands a file of its own off; null when there is none.
  std::shared_ptr<FileClose> Close();

  void WriteVideo(const Packet& packet, double hostTime);
  void WriteAudio(uint32_t track, std::span<const uint8_t> packet, const Stamp& stamp);
  bool WriteData(std::span<const uint8_t> data, uint64_t time, uint32_t type);
  void WriteHeader(const MetadataHeader& header, bool isWide);
  void ReportFailure(uint32_t failure) const;

  void SetStartReference(uint64_t time);
  void RequestSegment();
  void AddFollower(std::weak_ptr<RecordOutput> follower);

  // Returns a value only now and then, and only if the file derives its timestamps from counts.
  std::optional<AudioBalance> ReadAudioBalance(uint32_t track) const;

 private:
  std::shared_ptr<CAVFileWriter> Writer() const;
  void DescribeStreams(CAVFileWriter& writer, const RecordSettings& settings) const;
  void PassOnToFollowers(const Packet& packet);

  RecorderCallbacks& callbacks;
  // Set by Open.
  bool isGroupFile = false, hasMediaCallback = false;
  uint32_t slot = 0;

  mutable std::mutex lock; // guards the two members below, never held while a file is written
  std::shared_ptr<CAVFileWriter> openWriter;
  std::shared_ptr<const std::vector<std::weak_ptr<RecordOutput>>> followers; // replaced as a whole
};

} // namespace orva
