#include "core/record/record_times.h"

#include "core/runtime/clock.h"
#include "core/stamp.h"

#include <algorithm>

namespace orva {
namespace {

constexpr int64_t Rounding = TicksPerSecond / 2;

} // namespace

// A stream can't begin before its file. So where one is to come earlier, the others are delayed.
void RecordTimes::SetOffsets(int64_t video, int64_t audio) {
  const int64_t common = -std::min({video, audio, int64_t(0)});
  offsets = {common + video, common + audio, common};
}

void RecordTimes::Place(uint32_t index, std::optional<int64_t> counted, Packet* packet) {
  Stream& stream = streams[index];
  const int64_t stamp = int64_t(packet->dts);
  const int64_t reordering = std::max<int64_t>(int64_t(packet->pts) - stamp, 0); // with B-frames
  if (!stream.origin) {
    stream.origin = ChooseOrigin(index, stamp + reordering);
    stream.start = stamp - *stream.origin;
  }
  const int64_t time = stamp - *stream.origin;
  if (index != stream_index::Metadata) newest = std::max(newest, time);
  packet->dts = uint64_t((counted ? stream.start + *counted : time) + offsets[index / MaxStreams]);
  packet->pts = packet->dts + uint64_t(reordering);
}

int64_t RecordTimes::ChooseOrigin(uint32_t index, int64_t stamp) {
  if (index == stream_index::Metadata) return Joining(streams[0].origin.value_or(firstOrigin.value_or(stamp)), stamp);
  // Video and audio streams with the same number come from one source, which has put them on one line.
  const uint32_t number = index % MaxStreams;
  const Stream& sibling = streams[index == number ? stream_index::FirstAudio + number : number];
  if (sibling.origin) return *sibling.origin;
  int64_t origin = stamp;
  if (const int64_t reference = startReferences[number]) {
    const int64_t now = int64_t(ORVA_QUERY_SYSTEM_TIME());
    const bool isOnMediaClock = stamp >= reference - Rounding && stamp <= now + SameClock; // hosts may feed ahead
    origin = isOnMediaClock ? reference : stamp - std::max<int64_t>(now - reference, 0);
  } else if (firstOrigin) {
    origin = Joining(*firstOrigin, stamp);
  }
  if (!firstOrigin) firstOrigin = origin;
  return origin;
}

// The stream takes the origin of the others. One with a clock of its own begins where the recording is now. Video may
// begin long before the first audio, and still come after it, because its encoder looks ahead.
int64_t RecordTimes::Joining(int64_t origin, int64_t stamp) const {
  const int64_t time = stamp - origin;
  return time >= -SameClock && time <= newest + SameClock ? origin : stamp - newest;
}

} // namespace orva
