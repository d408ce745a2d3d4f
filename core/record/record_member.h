// A member of a synchronized record group is a buffer recorder, or a record channel of a capture device. The group
// drives all of them through this interface, on the host's thread.
#pragma once

#include "core/api/host_callback.h"
#include "core/record/file_sink.h"

#include <chrono>
#include <cstdint>
#include <memory>

namespace orva {

struct MemberStart {
  const char* fileName = nullptr;
  uint32_t flags = 0;
  uint32_t segmentKilobytes = 0;                               // 0 none
  double segmentSeconds = 0;                                   // 0 none
  const char* key = nullptr;                                   // encryption key or null, never logged
  void** physicalObject = nullptr;                             // receives the growing file; null: not wanted
  std::shared_ptr<GroupClock> clock = nullptr;                 // the same for all members
  std::shared_ptr<medical::Examination> examination = nullptr; // likewise, for those that record DICOM
  FileLimit fileLimit = std::nullopt;
};

// A group whose members share a name has one file. Its muxed bytes go to at most one member of each kind.
struct GroupFile {
  CAVFileWriter writer;
  MediaCallback recorderMedia, channelMedia;
};

class RecordMember {
 public:
  virtual ~RecordMember() = default;

  // The next recording goes into slot `slot` of the group's writer instead of a file of its own. The formats become
  // those that the member's encoder is set to.
  virtual void AttachWriter(const std::shared_ptr<GroupFile>& file, uint32_t slot, uint32_t* videoFormat,
                            uint32_t* audioFormat) = 0;
  // Opens everything, but records nothing before Arm. After a failure the member is left out.
  virtual Status Start(const MemberStart& start) = 0;
  // Recording begins: `time` (media clock) is the same for all members and the start reference of their writers.
  virtual void Arm(uint64_t time) = 0;
  // Begins to end the recording that the group has last started, the only one that any of these functions touch.
  // All members do so before Stop waits for the first: their files may lie on several disks.
  virtual void BeginStop() = 0;
  // Lets go of the group's writer. For its own file it waits only until a media callback has had the last bytes, or the
  // disk has held them back for `limitForDisk`, which is not 0. `close` receives what waits until the file is finished,
  // or null.
  virtual void Stop(std::chrono::milliseconds limitForDisk, std::shared_ptr<FileClose>* close) = 0;
  // After a stop, waits for the snapshots that are still to be reported. Those of a device go on without its
  // recordings.
  virtual void WaitForSnapshots(std::chrono::milliseconds) {}
  virtual const HostCalls& Host() const = 0; // its callbacks may hold the member up
  virtual void Pause(uint64_t time) = 0;
  virtual void Resume(uint64_t time) = 0;
  virtual void Segment() = 0;
};

// A group finds a record channel this way; the device module sets it at load time. The result is null for an invalid
// handle or channel. A clone view stands for its device.
using FindDeviceChannel = std::unique_ptr<RecordMember> (*)(void* device, uint32_t channel);
inline FindDeviceChannel findDeviceChannel = nullptr;

// The device module sets this as well. It reads the HDR color metadata of a device's signal, zeros where it reports
// none, and returns false for a handle that is no device.
using ReadDeviceColorMetadata = bool (*)(void* device, uint32_t (&values)[8]);
inline ReadDeviceColorMetadata readDeviceColorMetadata = nullptr;

} // namespace orva
