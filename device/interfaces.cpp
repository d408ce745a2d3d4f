// Other modules use a device through interfaces in core/, which this file implements: a record channel as a member of a
// synchronized group, the color metadata of the signal, and the lists of sprites and broadcast sessions.
#include "core/api/status.h"
#include "core/record/record_member.h"
#include "core/runtime/services.h"
#include "device/device.h"

#include <algorithm>
#include <utility>

namespace orva::device {
namespace {

// The device may be destroyed, or its channel stopped or restarted, while the group goes on. So the member controls
// only the recording that it has started.
class ChannelMember : public RecordMember {
 public:
  ChannelMember(const CAVManager& device, uint32_t channel)
      : handle(device.Handle()), host(device.host), channel(channel) {}
  ~ChannelMember() override {
    if (recording) recording->Files().LeaveGroup();
  }

  void AttachWriter(const std::shared_ptr<GroupFile>& file, uint32_t slot, uint32_t* videoFormat,
                    uint32_t* audioFormat) override {
    group = {{file, &file->writer}, slot, &file->channelMedia};
    const auto owner = Device();
    if (!owner) return;
    const CheckedEncoderSettings& settings = owner->records.Settings(channel);
    if (videoFormat) *videoFormat = EncoderInForce(owner->Parts(), channel, settings).format;
    if (audioFormat) *audioFormat = settings.GetAudioSettings().format;
  }

  Status Start(const MemberStart& start) override {
    const auto owner = Device();
    if (!owner) return Fail(status::InvalidArgument, "the device of a member has been destroyed");
    FileTarget request;
    request.file.name = start.fileName ? start.fileName : "";
    request.file.flags = start.flags;
    request.file.segmentKilobytes = start.segmentKilobytes;
    request.file.segmentSeconds = start.segmentSeconds;
    request.file.physicalObject = start.physicalObject;
    request.file.examination = start.examination;
    request.key = start.key;
    request.group = group;
    request.groupClock = start.clock;
    request.fileLimit = start.fileLimit;
    return owner->StartRecord(channel, request, &recording);
  }

  // The recording may have ended already, and still be writing into the group's file.
  void BeginStop() override {
    if (const auto owner = Device(); owner && recording) owner->records.EndRecord(channel, recording);
  }

  void Stop(std::chrono::milliseconds limitForDisk, std::shared_ptr<FileClose>* close) override {
    const auto stopped = std::exchange(recording, nullptr);
    const bool hasOwnFile = !std::exchange(group, {}).writer;
    if (!stopped) return;
    stopped->WaitUntilHandedOff(limitForDisk);
    if (hasOwnFile && stopped->IsHandedOff()) *close = stopped;
    stopped->Files().LeaveGroup();
  }

  const HostCalls& Host() const override { return *host; }

  void Arm(uint64_t time) override {
    if (recording) recording->Arm(time);
  }
  void Pause(uint64_t time) override {
    if (recording) recording->Pause(time);
  }
  void Resume(uint64_t time) override {
    if (recording) recording->Resume(time);
  }
  void Segment() override {
    if (recording) recording->Files().RequestSegment();
  }

 private:
  std::shared_ptr<CAVManager> Device() const { return FindDevice(handle); }

  void* const handle;
  const std::shared_ptr<const HostCalls> host;
  const uint32_t channel;
  GroupSlot group;
  std::shared_ptr<ChannelRecording> recording;
};

std::unique_ptr<RecordMember> FindChannel(void* handle, uint32_t channel) {
  const auto device = FindDevice(handle);
  return device && channel < RecordChannelCount ? std::make_unique<ChannelMember>(*device, channel) : nullptr;
}

bool FindColorMetadata(void* handle, uint32_t (&values)[8]) {
  const auto device = FindDevice(handle);
  if (device) std::ranges::copy(ReadColorMetadata(device->Parts().video), values);
  return device != nullptr;
}

std::shared_ptr<SourceAttachments> FindAttachments(void* handle) {
  const auto device = FindDevice(handle);
  return device ? device->attachments : nullptr;
}

void InstallInterfaces() {
  findDeviceChannel = FindChannel;
  readDeviceColorMetadata = FindColorMetadata;
  findDeviceAttachments = FindAttachments;
}

const LoadStep installInterfaces(0, InstallInterfaces, nullptr);

} // namespace
} // namespace orva::device
