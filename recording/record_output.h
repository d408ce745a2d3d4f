// RecordOutput: where the compressed samples of one record go: past the host's callbacks into the file, and the
// pictures also into the fail-safe records that follow this one. Safe from any thread once it is open.
#pragma once

#include "core/media/stamp.h"
#include "core/media/sound_encoding.h"
#include "recording/record_settings.h"
#include "recording/recorder_callbacks.h"

#include <memory>
#include <mutex>
#include <vector>

namespace orva {

class RecordOutput {
 public:
  explicit RecordOutput(RecorderCallbacks& callbacks) : callbacks(callbacks) {}

  // `writer` is closed, and the target's group writer if it has one. Without an open, samples reach the callbacks only.
  bool Open(std::shared_ptr<CAVFileWriter> writer, const RecordSettings& settings, const RecordTarget& target);
  // Tells the host that the streams have ended and hands a file of its own off; null when there is none.
  std::shared_ptr<FileClose> Close();

  void WriteVideo(const EncodedSample& sample, double hostTime);
  void WriteSound(uint32_t track, std::span<const uint8_t> sample, const Stamp& stamp);
  bool WriteData(std::span<const uint8_t> data, uint64_t time, uint32_t type);
  void WriteHeader(const MetadataHeader& header, bool isWide);
  void ReportFailure(uint32_t failure) const;

  void SetStartReference(uint64_t time);
  void RequestSegment();
  void AddFollower(std::weak_ptr<RecordOutput> follower);

  // Where the file takes its times from counts: the sound it has got, and what would go with its pictures. Only now and
  // then there is an answer.
  std::optional<SoundBalance> ReadSoundBalance(uint32_t track) const;

 private:
  std::shared_ptr<CAVFileWriter> Writer() const;
  void DescribeStreams(CAVFileWriter& writer, const RecordSettings& settings) const;
  void PassOnToFollowers(const EncodedSample& sample);

  RecorderCallbacks& callbacks;
  // Set by Open.
  bool isGroupFile = false, hasMediaCallback = false;
  uint32_t slot = 0;

  mutable std::mutex lock; // guards the two members below, never held while a file is written
  std::shared_ptr<CAVFileWriter> openWriter;
  std::shared_ptr<const std::vector<std::weak_ptr<RecordOutput>>> followers; // replaced as a whole
};

} // namespace orva
