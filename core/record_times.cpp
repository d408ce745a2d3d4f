#include "core/record_times.h"

#include "core/clock.h"

#include <algorithm>

namespace orva {
namespace {

// How far from the others a stream may begin and still be taken to have their clock.
constexpr int64_t Earliest = TicksPerSecond / 2, Latest = 10 * TicksPerSecond;

} // namespace

int64_t RecordTimes::Take(uint32_t place, int64_t presentationStamp, int64_t decodeStamp) {
  Stream& stream = streams[place];
  if (!stream.origin) {
    stream.origin = ChooseOrigin(place, presentationStamp);
    stream.start = decodeStamp - *stream.origin;
  }
  const int64_t time = decodeStamp - *stream.origin;
  if (place != stream_place::Metadata) newest = std::max(newest, time);
  return time;
}

int64_t RecordTimes::ChooseOrigin(uint32_t place, int64_t stamp) {
  if (place == stream_place::Metadata) return Joining(streams[0].origin.value_or(firstOrigin.value_or(stamp)), stamp);
  // Picture and sound of one number come from one source: their stamps say how they belong together.
  const uint32_t number = place % MaxStreams;
  const Stream& sibling = streams[place == number ? stream_place::FirstAudio + number : number];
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

// The origin of the others; a stream with a clock of its own begins where the record is now.
int64_t RecordTimes::Joining(int64_t origin, int64_t stamp) const {
  const int64_t time = stamp - origin;
  return time >= -Earliest && time <= newest + Latest ? origin : stamp - newest;
}

FileTimes::Placed FileTimes::Place(uint32_t place, int64_t time, std::optional<int64_t> base, int64_t offset) {
  const bool isFirst = !Has(place);
  if (isFirst) {
    const int64_t zero = base.value_or(time);
    streams[place] = {.base = zero, .delay = zero - start + offset, .last = zero};
  }
  Stream& stream = *streams[place];
  stream.last = std::max(stream.last, time); // times never go backwards within a file
  return {stream.last - stream.base, isFirst ? stream.delay : 0};
}

int64_t FileTimes::End(uint32_t place) const {
  const std::optional<Stream>& stream = streams[place];
  return stream ? std::max<int64_t>(stream->last - stream->base + stream->delay, 0) : 0;
}

} // namespace orva
