// These exports create, destroy and control synchronized groups.
#include "core/api/export.h"
#include "core/runtime/background.h"
#include "core/runtime/services.h"
#include "include/orva/recording.h"
#include "recording/sync_recorder.h"

#include <cstdarg>

using namespace orva;

namespace {

Locator<CAVSyncRecorder> GroupOf(void* handle) { return Locate<CAVSyncRecorder>(handle); }

// The pool stops the recorders, but a group has to finish the file that they share.
void StopGroupsAtUnload() {
  // Each lambda holds its own reference to the group. No wait and 0 milliseconds mean that
  // BeginStop gets no time limit for the disk.
  for (const auto& group : Handles<CAVSyncRecorder>().All()) RunInBackground([group] { (void)group->Stop(true, 0); });
}
const LoadStep stopAtUnload(UnloadWaitOrder - 1, nullptr, StopGroupsAtUnload);

// What the host passed for a member, kept for the log because the record itself moves into the
// group.
struct MemberSource {
  uintptr_t kind;
  uint32_t number;
};

// The members end at the first name that doesn't fit. The result is false when one of them doesn't exist.
bool ReadMembers(uint32_t count, va_list arguments, std::vector<CAVSyncRecorder::Member>* members,
                 std::vector<MemberSource>* sources) {
  for (uint32_t index = 0; index < count; ++index) {
    const char* const fileName = va_arg(arguments, const char*);
    // The name is checked before the other two arguments are read, so a list shorter than `count`
    // can end with a single null. With a count of 4 and a null third name, two members result.
    if (!CAVSyncRecorder::IsMemberName(fileName)) break;
    // Where a host passes it in 32 bits, the upper half is undefined.
    const uintptr_t kind = uint32_t(va_arg(arguments, uintptr_t));
    const uint32_t number = va_arg(arguments, uint32_t);
    std::unique_ptr<RecordMember> record;
    // Here `number` means a recorder. With other kinds, except ORVA_MEMBER_NONE, `kind` is the
    // handle of a device and `number` its channel; while findDeviceChannel is null, such a member
    // is rejected.
    if (kind == ORVA_MEMBER_SHARE_RECORD)
      record = FindRecorderMember(number);
    else if (kind != ORVA_MEMBER_NONE && findDeviceChannel)
      record = findDeviceChannel(reinterpret_cast<void*>(kind), number);
    if (!record && kind != ORVA_MEMBER_NONE)
      return Reject("member %u: %08X, %u is neither a recorder nor a channel of a device", index, kind, number);
    // Both lists grow together, so an index means the same member in each. A member of kind
    // ORVA_MEMBER_NONE gets a null record but still takes a slot.
    sources->push_back({kind, number});
    members->push_back({fileName, std::move(record)});
  }
  return true;
}

Status Start(void* group, void** files, uint32_t flags, double segmentSeconds, uint32_t segmentKilobytes,
             const char* key) {
  return Export(GroupOf(group), [&](CAVSyncRecorder& recorder) {
    // The name is null because StartMembers fills it in for each member. The kilobytes come before
    // the seconds here, the reverse of this function's parameters.
    return recorder.Start({nullptr, flags, segmentKilobytes, segmentSeconds, KeyOrNull(key)}, files);
  });
}

} // namespace

uint32_t ORVA_CREATE_SYNCHRONIZED_RECORD(void** group, uint32_t count, ...) {
  constexpr uint32_t FewestMembers = 2;
  if (!AreSet(group) || !IsInRange("count", count, FewestMembers, UINT32_MAX)) return status::InvalidArgument;
  va_list arguments;
  va_start(arguments, count);
  // The work is in a lambda so that its early returns still lead to va_end.
  const Status result = Export([&] {
    std::vector<CAVSyncRecorder::Member> members;
    std::vector<MemberSource> sources;
    if (!ReadMembers(count, arguments, &members, &sources)) return status::InvalidArgument;
    // This counts the members that were read, not `count`, so a list that ends at its first or
    // second name fails here.
    if (members.size() < FewestMembers)
      return Fail(status::InvalidArgument, "the file name of member %u is null or of no known container",
                  members.size());
    // Unused members count too, because they keep their slots in the file. Groups with different
    // names are not bound by this limit.
    if (members.size() > MaxStreams && CAVSyncRecorder::ShareOneFile(members))
      return Fail(status::InvalidArgument, "one file holds %u members, not %u", MaxStreams, members.size());
    for (uint32_t index = 0; index < members.size(); ++index)
      WriteLog("ORVA_CREATE_SYNCHRONIZED_RECORD( %d, %s, %08X, %d )", index, members[index].fileName,
               sources[index].kind, sources[index].number);
    *group = Handles<CAVSyncRecorder>().Add(std::make_shared<CAVSyncRecorder>(std::move(members)));
    return status::Success;
  });
  va_end(arguments);
  return result;
}

uint32_t ORVA_DESTROY_SYNCHRONIZED_RECORD(void* group) {
  const auto target = Withdraw<CAVSyncRecorder>(group);
  return LoggedExport(__func__, target, [&](CAVSyncRecorder& recorder) {
    // `owned` keeps the group alive until Destroy is through. RunStop is told whether this thread
    // is inside a member's callback, where Destroy must not be called.
    RunStop([owned = target.object] { owned->Destroy(); }, recorder.IsInOwnCallback());
  });
}

uint32_t ORVA_START_SYNCHRONIZED_RECORD(void* group, uint32_t flags, double segmentSeconds, uint32_t segmentKilobytes,
                                        const char* key) {
  return Start(group, nullptr, flags, segmentSeconds, segmentKilobytes, key);
}

uint32_t ORVA_START_SYNCHRONIZED_TIMESHIFT_RECORD(void* group, void** files, uint32_t flags, double segmentSeconds,
                                                  uint32_t segmentKilobytes, const char* key) {
  // A null `files` has to be refused here, because further on it means that no growing files are
  // wanted.
  return AreSet(files) ? Start(group, files, flags, segmentSeconds, segmentKilobytes, key) : status::InvalidArgument;
}

uint32_t ORVA_STOP_SYNCHRONIZED_RECORD(void* group, uint32_t noWait, uint32_t milliseconds) {
  return Export(GroupOf(group), [&](CAVSyncRecorder& recorder) { return recorder.Stop(noWait, milliseconds); });
}

uint32_t ORVA_PAUSE_SYNCHRONIZED_RECORD(void* group) {
  return Export(GroupOf(group), [](CAVSyncRecorder& recorder) { recorder.Pause(); });
}

uint32_t ORVA_RESUME_SYNCHRONIZED_RECORD(void* group) {
  return Export(GroupOf(group), [](CAVSyncRecorder& recorder) { recorder.Resume(); });
}

uint32_t ORVA_SEGMENT_SYNCHRONIZED_RECORD(void* group) {
  return Export(GroupOf(group), [](CAVSyncRecorder& recorder) { recorder.Segment(); });
}
