#include "core/record/record_times.h"

#include "core/runtime/clock.h"
#include "core/runtime/log.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

namespace orva {
namespace {

// How far from the others a stream may begin and still be taken to have their clock.
constexpr int64_t Earliest = TicksPerSecond / 2, Latest = 10 * TicksPerSecond;

} // namespace

int64_t RecordTimes::Take(uint32_t index, int64_t presentationStamp, int64_t decodeStamp) {
  Stream& stream = streams[index];
  if (!stream.origin) {
    stream.origin = ChooseOrigin(index, presentationStamp);
    stream.last = stream.start = decodeStamp - *stream.origin;
  } else {
    FollowJump(index, decodeStamp - *stream.origin);
  }
  const int64_t time = decodeStamp - *stream.origin - stream.skipped;
  stream.step = std::clamp<int64_t>(time - stream.last, 0, TicksPerSecond);
  stream.last = time;
  if (index != stream_index::Metadata) newest = std::max(newest, time);
  return time;
}

// Streams that jump together skip the same span, and stay in sync. One whose stamps come back skips it no longer.
void RecordTimes::FollowJump(uint32_t index, int64_t time) {
  Stream& stream = streams[index];
  const auto fits = [&](int64_t skipped) { return std::abs(time - skipped - newest) <= longestGap; };
  if (time - stream.skipped - newest > longestGap) {
    if (!fits(latestSkipped)) latestSkipped = time - std::max(stream.last + stream.step, newest - TicksPerSecond);
    WriteLog("CAVFileWriter: the times of stream %d jump by %.3f s, which are left out", index,
             double(latestSkipped - stream.skipped) / TicksPerSecond);
    stream.skippedBefore = std::exchange(stream.skipped, latestSkipped);
  } else if (time - stream.skipped < stream.last - longestGap / 2 && fits(stream.skippedBefore)) {
    stream.skipped = stream.skippedBefore;
  }
}

int64_t RecordTimes::ChooseOrigin(uint32_t index, int64_t stamp) {
  if (index == stream_index::Metadata) return Joining(streams[0].origin.value_or(firstOrigin.value_or(stamp)), stamp);
  // Video and audio streams with the same number come from one source, so their timestamps are in sync.
  const uint32_t number = index % MaxStreams;
  const Stream& sibling = streams[index == number ? stream_index::FirstAudio + number : number];
  int64_t origin = stamp;
  if (sibling.origin) {
    origin = Joining(*sibling.origin, stamp);
  } else if (const int64_t reference = startReferences[number]) {
    const int64_t now = int64_t(ORVA_QUERY_SYSTEM_TIME());
    const bool isOnMediaClock = stamp >= reference && stamp <= now + Earliest;
    origin = isOnMediaClock ? reference : stamp - std::max<int64_t>(now - reference, 0);
  } else if (firstOrigin) {
    origin = Joining(*firstOrigin, stamp);
  }
  if (!firstOrigin) firstOrigin = origin;
  return origin;
}

// The origin of the others; a stream with a clock of its own begins where the recording is now.
int64_t RecordTimes::Joining(int64_t origin, int64_t stamp) const {
  const int64_t time = stamp - origin;
  return time >= -Earliest && time <= newest + Latest ? origin : stamp - newest;
}

FileTimes::Placed FileTimes::Place(uint32_t index, int64_t time, std::optional<int64_t> base, int64_t offset) {
  const bool isFirst = !Has(index);
  if (isFirst) {
    const int64_t zero = base.value_or(time);
    streams[index] = {.base = zero, .delay = zero - start + offset, .last = zero};
  }
  Stream& stream = *streams[index];
  stream.last = std::max(stream.last, time); // times never go backwards within a file
  return {stream.last - stream.base, isFirst ? stream.delay : 0};
}

int64_t FileTimes::End(uint32_t index) const {
  const std::optional<Stream>& stream = streams[index];
  return stream ? std::max<int64_t>(stream->last - stream->base + stream->delay, 0) : 0;
}

} // namespace orva
