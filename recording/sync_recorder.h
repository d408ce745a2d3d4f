// A CAVSyncRecorder is a group of recorders and record channels of devices that start, pause and stop at one moment.
// Members that share one name become the streams of one file, which the group owns. The host controls a group from one
// thread at a time.
#pragma once

#include "core/api/deferred_stop.h"
#include "core/api/handle_table.h"
#include "core/record/record_member.h"

#include <atomic>
#include <functional>
#include <string>

namespace orva {

std::unique_ptr<RecordMember> FindRecorderMember(uint32_t record); // null for a number past the pool

class CAVSyncRecorder : public HandleObject, public std::enable_shared_from_this<CAVSyncRecorder> {
 public:
  struct Member {
    std::string fileName;
    std::unique_ptr<RecordMember> record; // null: an unused member, which keeps its slot
  };

  static bool IsMemberName(const char* fileName);
  static bool ShareOneFile(const std::vector<Member>& members);

  explicit CAVSyncRecorder(std::vector<Member> members);
  // This finishes the group's file, while members with files of their own go on recording. It must not be called inside
  // a callback of theirs.
  void Destroy();

  // `start` is what all members get besides their names. `files` has a place for each member, or is null.
  Status Start(const MemberStart& start, void** files);
  Status Stop(bool noWait, uint32_t milliseconds);
  bool IsInOwnCallback() const; // on this thread, of any member
  void Pause();
  void Resume();
  void Segment();

 private:
  bool AttachMembers(uint32_t flags, FileRequest* request);
  Status StartMembers(MemberStart start, void** files, std::vector<RecordMember*>* started);
  bool CreateFile(const MemberStart& start, FileRequest request);
  // `limitForDisk`: how long each file may hold the stop up while a media callback awaits its last bytes.
  void BeginStop(uint32_t limitForDisk);
  void StopMembers(uint32_t limitForDisk);
  FileSink::Closes LatestFiles();
  bool IsStuck() const;
  bool WaitForStops(std::chrono::milliseconds limit = WithoutLimit);
  void WaitForSnapshots(std::chrono::steady_clock::time_point end); // of all members, after a stop
  bool IsStopping() { return !stops.WaitForAll({}); }
  template <class Steer>
  void SteerMembers(Steer steer);

  const std::vector<Member> members;
  const bool isSingleFile;
  std::vector<RecordMember*> records; // only the members that are used
  std::atomic<bool> isFileOpen = false;
  // The members share the file, because a thread of the host may be inside one of them while the group is destroyed.
  const std::shared_ptr<GroupFile> file = std::make_shared<GroupFile>();
  // Tells the media callbacks of all members once that the bytes of the last file end. Null: they get none.
  std::function<void()> endBytes;

  DeferredStops stops;
  std::mutex stopLock; // It merges stops that the callbacks of several members request at once, and guards the files.
  FileSink::Closes latestFiles; // those of the last recording, whose stop may not have waited
};

} // namespace orva
