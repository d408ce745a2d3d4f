// These exports control the recordings of a client's streams, and take snapshots.
#include "broadcast/client/share_receiver.h"
#include "core/api/snapshot_family.h"
#include "core/runtime/clock.h"
#include "include/orva/broadcast_client.h"

using namespace orva;
using namespace orva::client;

namespace {

// The starts, the stop, pause, resume and segment all find their recording this way. The result
// can be logged against and then exported, so a start needs one lookup of its target for both.
Locator<StreamRecording> RecordingOf(void* client, uint32_t stream) {
  return StreamOf(client, stream).Member(&ClientStream::recording);
}

// The names and the key are the host's pointers, so that nothing is allocated before Export can catch an exception.
struct StartValues {
  // The members are named in this order by the designated initializers below, and C++ requires the
  // two orders to agree.
  void* client;
  const char* fileName;
  // It stays null except for a clone recording, and StartRecord then turns it into text with
  // TextOrEmpty.
  const char* secondFileName = nullptr;
  // Only a timeshift recording sets this. It is the host's own variable, so the pointer is passed
  // on to the recording's request as it is.
  void** growingFile = nullptr;
  // The default applies to segmentSeconds alone. The offsets have none, so each export names them.
  double videoOffset, audioOffset, segmentSeconds = 0;
  uint32_t segmentKilobytes = 0, recordMetadata;
  const char* key;
};

// Without its sender a recording would stay empty wherever a restart ends it before packets come again. Hosts ask for
// one even so, when they start it in the connected callback and don't look at its zeros.
bool HasLostSender(void* client) {
  // The client has to be looked up again, because the locator that StartRecord gets leads only to
  // the recording and not to its owner.
  const Locator<CAVShareReceiver> owner = ClientOf(client);
  // The locator is tested before it is followed. A client that can't be found counts as not lost,
  // which leaves it to the lookup of the target to report that failure.
  return owner && owner->HasLostSender();
}

// The three kinds of start share these steps: copy the host's values into a request, check it, and
// only then start. A refused request never reaches the recording.
Status StartRecord(const Locator<StreamRecording>& target, const StartValues& values) {
  return Export(target, [&](StreamRecording& recording) {
    // Only the value 1 turns metadata on; 2 counts as off. This differs from flags such as noWait,
    // where any value but 0 counts.
    RecordRequest request = {.target = {}, .recordsMetadata = values.recordMetadata == 1};
    // The host's texts are copied here, inside Export, where a failed allocation can be caught.
    request.target.file = {.name = TextOrEmpty(values.fileName),
                           .physicalObject = values.growingFile,
                           .segmentKilobytes = values.segmentKilobytes,
                           .segmentSeconds = values.segmentSeconds,
                           .videoOffset = values.videoOffset,
                           .audioOffset = values.audioOffset};
    request.target.secondName = TextOrEmpty(values.secondFileName);
    request.target.key = KeyOrNull(values.key);
    // One name is enough, and it may be the second: an empty first name with "b.ts" as the second
    // passes. A null name counts as missing, too.
    if (request.target.file.name.empty() && request.target.secondName.empty())
      return Fail(status::InvalidArgument, "there is no file name");
    // This comes after the check of the names, so a call with both problems reports the invalid
    // argument. It comes before Start, so that no recording begins without its sender.
    if (HasLostSender(values.client)) return Fail(status::WrongState, "the sender is lost");
    return recording.Start(request);
  });
}

} // namespace

uint32_t ORVA_START_BROADCAST_CLIENT_RECORD(void* client, uint32_t stream, const char* fileName, double videoOffset,
                                            double audioOffset, double segmentSeconds, uint32_t segmentKilobytes,
                                            uint32_t recordMetadata, uint32_t reserved, const char* key) {
  const auto target = RecordingOf(client, stream);
  // The line is written before any check, so refused starts show up as well. The key appears only
  // as the number KeyAddress gives, never as text.
  target.Log(__func__, "%s, %f, %f, %f, %d, %d, %d, %08X", fileName, videoOffset, audioOffset, segmentSeconds,
             segmentKilobytes, recordMetadata, reserved, KeyAddress(key));
  // The second name and the growing file are left out, so they stay null. The reserved number is
  // only logged.
  return StartRecord(target, {.client = client,
                              .fileName = fileName,
                              .videoOffset = videoOffset,
                              .audioOffset = audioOffset,
                              .segmentSeconds = segmentSeconds,
                              .segmentKilobytes = segmentKilobytes,
                              .recordMetadata = recordMetadata,
                              .key = key});
}

uint32_t ORVA_START_BROADCAST_CLIENT_CLONE_RECORD(void* client, uint32_t stream, const char* fileName,
                                                  const char* secondFileName, double videoOffset, double audioOffset,
                                                  double segmentSeconds, uint32_t segmentKilobytes,
                                                  uint32_t recordMetadata, uint32_t reserved, const char* key) {
  const auto target = RecordingOf(client, stream);
  target.Log(__func__, "%s, %s, %f, %f, %f, %d, %d, %d, %08X", fileName, secondFileName, videoOffset, audioOffset,
             segmentSeconds, segmentKilobytes, recordMetadata, reserved, KeyAddress(key));
  // This differs from the plain start only in the second name, which is checked together with the
  // first in StartRecord.
  return StartRecord(target, {.client = client,
                              .fileName = fileName,
                              .secondFileName = secondFileName,
                              .videoOffset = videoOffset,
                              .audioOffset = audioOffset,
                              .segmentSeconds = segmentSeconds,
                              .segmentKilobytes = segmentKilobytes,
                              .recordMetadata = recordMetadata,
                              .key = key});
}

uint32_t ORVA_START_BROADCAST_CLIENT_TIMESHIFT_RECORD(void* client, uint32_t stream, const char* fileName,
                                                      void** growingFile, double videoOffset, double audioOffset,
                                                      uint32_t recordMetadata, uint32_t reserved, const char* key) {
  // StartRecord takes a null growingFile for a recording of another kind, so a missing one has to
  // be refused here. That happens before the log line is written.
  if (!AreSet(growingFile)) return status::InvalidArgument;
  const auto target = RecordingOf(client, stream);
  target.Log(__func__, "%s, %f, %f, %d, %d, %08X", fileName, videoOffset, audioOffset, recordMetadata, reserved,
             KeyAddress(key));
  // Neither segment limit is given, because this export has no such parameters. Both stay at 0.
  return StartRecord(target, {.client = client,
                              .fileName = fileName,
                              .growingFile = growingFile,
                              .videoOffset = videoOffset,
                              .audioOffset = audioOffset,
                              .recordMetadata = recordMetadata,
                              .key = key});
}

uint32_t ORVA_STOP_BROADCAST_CLIENT_RECORD(void* client, uint32_t stream, uint32_t noWait, uint32_t milliseconds) {
  // Any value of noWait but 0 counts as set. The milliseconds are passed on in either case, and it
  // is up to Stop to weigh the two.
  return LoggedExport(__func__, RecordingOf(client, stream),
                      [&](StreamRecording& recording) { return recording.Stop(noWait != 0, milliseconds); });
}

uint32_t ORVA_PAUSE_BROADCAST_CLIENT_RECORD(void* client, uint32_t stream) {
  // The time is read inside the lambda, when the recording has been found, and not while the
  // arguments are prepared. Resume reads the same clock, so the two times can be compared: a pause
  // at 1000 and a resume at 4000 lie 3000 units apart.
  return LoggedExport(__func__, RecordingOf(client, stream),
                      [](StreamRecording& recording) { recording.Pause(ORVA_QUERY_SYSTEM_TIME()); });
}

uint32_t ORVA_RESUME_BROADCAST_CLIENT_RECORD(void* client, uint32_t stream) {
  // This must go on using the clock that the pause uses, or the two times would have nothing in
  // common.
  return LoggedExport(__func__, RecordingOf(client, stream),
                      [](StreamRecording& recording) { recording.Resume(ORVA_QUERY_SYSTEM_TIME()); });
}

uint32_t ORVA_SEGMENT_BROADCAST_CLIENT_RECORD(void* client, uint32_t stream) {
  // Segment takes no arguments, so a pointer to the method serves in place of a lambda.
  return LoggedExport(__func__, RecordingOf(client, stream), &StreamRecording::Segment);
}

uint32_t ORVA_SNAPSHOT_BROADCAST_CLIENT_BMP(void* client, uint32_t stream, const char* fileName, uint32_t oneAFrame,
                                            uint32_t milliseconds) {
  // Snapshots start from the stream and not from its recording, so none has to be running.
  return snapshot::Bmp(__func__, StreamOf(client, stream), fileName, {oneAFrame, milliseconds});
}

uint32_t ORVA_SNAPSHOT_BROADCAST_CLIENT_BMP_EX(void* client, uint32_t stream, const char* fileName, uint32_t cropX,
                                               uint32_t cropY, uint32_t cropWidth, uint32_t cropHeight,
                                               uint32_t outputWidth, uint32_t outputHeight, uint32_t oneAFrame,
                                               uint32_t milliseconds) {
  // The inner braces hold the region to cut out, and the two numbers after them the size of the
  // result. A crop of 640 x 360 at 100, 50 with an output of 320 x 180 is passed as {{100, 50,
  // 640, 360}, 320, 180}. All are plain numbers matched by position, so a swap would compile
  // unnoticed.
  return snapshot::Bmp(__func__, StreamOf(client, stream), fileName,
                       {{cropX, cropY, cropWidth, cropHeight}, outputWidth, outputHeight}, {oneAFrame, milliseconds});
}

uint32_t ORVA_SNAPSHOT_BROADCAST_CLIENT_JPG(void* client, uint32_t stream, const char* fileName, uint32_t quality,
                                            uint32_t oneAFrame, uint32_t milliseconds) {
  // The quality is passed on as the host gave it; no range is checked at this point.
  return snapshot::Jpg(__func__, StreamOf(client, stream), fileName, quality, {oneAFrame, milliseconds});
}

uint32_t ORVA_SNAPSHOT_BROADCAST_CLIENT_JPG_EX(void* client, uint32_t stream, const char* fileName, uint32_t cropX,
                                               uint32_t cropY, uint32_t cropWidth, uint32_t cropHeight,
                                               uint32_t outputWidth, uint32_t outputHeight, uint32_t quality,
                                               uint32_t oneAFrame, uint32_t milliseconds) {
  // The extra braced region selects the overload that crops. The quality stands between the region
  // and the timing here, as it does in the export's own parameters.
  return snapshot::Jpg(__func__, StreamOf(client, stream), fileName,
                       {{cropX, cropY, cropWidth, cropHeight}, outputWidth, outputHeight}, quality,
                       {oneAFrame, milliseconds});
}
