// RecordFiles: the two writers of a recording, which get the same packets, and their callbacks. Safe from any
// thread; the host is called without the lock.
#pragma once

#include "core/audio/audio_encoding.h"
#include "device/host_callbacks.h"
#include "device/record/record_plan.h"

namespace orva::device {

class RecordFiles {
 public:
  RecordFiles(std::shared_ptr<HostCallbacks> host, uint32_t channel);

  // Changes the plan's audio format to one that the containers can hold.
  void CheckNames(const RecordRequest& request, RecordPlan* plan);
  bool Open(const RecordRequest& request, const RecordPlan& plan);
  // Hands the files off to be finished; null for a writer that has none.
  std::array<std::shared_ptr<FileClose>, 2> Close();
  void LeaveGroup(); // its writer is not touched any more

  void WriteVideo(const Packet& sample);
  void WriteAudio(const Packet& sample);
  void ReportFailure(uint32_t error);
  void ReportEnd();

  void SetStartReference(uint64_t time);
  void RequestSegment();
  void SetMetadataHeader(const MetadataHeader& header, bool isWide);
  void WriteMetadata(const uint8_t* data, uint32_t length, uint64_t time, uint32_t type);

  std::optional<AudioBalance> ReadAudioBalance(); // now and then, and only where times are made from counts

  bool IsReporting() const { return CallbackScope::IsInside(reporter.get()); } // this thread, to the host

 private:
  struct Reporter {
    std::shared_ptr<HostCallbacks> host;
    uint32_t channel;
  };
  static void OnDone(void*, uintptr_t, const char* fileName, void* reporter);
  static void OnMedia(void*, uintptr_t, double time, uint8_t* data, uint32_t length, void* reporter);
  static void OnGroupMedia(void*, uintptr_t, double time, uint8_t* data, uint32_t length, void* reporter);

  bool HostWantsBytes() const { return reporter->host->channels[reporter->channel].media.IsSet(); }
  void JoinGroup(const RecordRequest& request, const RecordPlan& plan);
  std::array<std::string, 2> ChooseNames(const RecordRequest& request, uint32_t flags);
  template <class Use>
  void ForEachWriter(Use use);
  template <class Write>
  void WriteToBoth(Write write);

  const std::shared_ptr<Reporter> reporter;
  bool hasGroupBytes = false; // fixed by Open
  std::mutex lock;            // guards the group slot, and is held while the group's writer is used
  GroupSlot group;
  std::array<CAVFileWriter, 2> writers; // primary, secondary
};

} // namespace orva::device
