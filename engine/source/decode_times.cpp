#include "engine/source/decode_times.h"

#include "engine/api/color_space.h"
#include "engine/syntax/stream_parser.h"

namespace orva::source {

int64_t LiveDecodeTimes::Next(int64_t pts, int reorderDepth, int64_t period) {
  constexpr int64_t LeastPause = TicksPerSecond;
  constexpr int UsualReordered = 4; // frames that are decoded behind a later one
  constexpr size_t MostLearnt = 2;
  const int64_t step = std::max(period, latestStep);
  const size_t depth = std::max(size_t(std::clamp(reorderDepth, 0, MostReordered)), times.Delay());
  const bool isFirst = latestPts == NoTime;
  // After a pause, the times that have not served as DTS yet are those of frames in front of it.
  const bool hasPaused = !isFirst && pts - latestPts > LeastPause + MostReordered * step;
  if (isFirst || hasPaused) times = DecodeTimes(hasPaused ? pts - UsualReordered * step : pts, int(depth), period);
  while (times.Delay() < depth) times.DelayMore(latestDts);
  // A stream that reorders more than its header says gets one more frame of delay each time it shows. Times that step
  // back by less than a frame only jitter.
  const int64_t stepBack = isFirst ? 0 : latestDts - pts;
  const bool isTooLate = stepBack > period / 4 && stepBack < UsualReordered * step;
  if (isTooLate && times.Delay() < MostLearnt) times.DelayMore(latestDts);
  // Encoders announce B-frames also for slides, which have none. Each is shown long before the next one comes.
  constexpr int64_t LongestUnproven = TicksPerSecond;
  hasReordered |= pts < latestPts;
  int64_t dts = times.Next(pts);
  if (!hasReordered) dts = std::max(dts, pts - LongestUnproven);
  if (!isFirst) dts = std::max(dts, latestDts + LeastFrameStep);
  latestStep = isFirst ? 0 : dts - latestDts;
  latestPts = pts;
  return latestDts = dts;
}

int64_t FedDecodeTimes::Next(uint32_t codec, Bytes frame, bool isKeyFrame, int64_t pts, double frameRate) {
  if (codec == color::Mpg2)
    LearnOrderOfMpeg2(frame);
  else if (isKeyFrame)
    reorderDepth = FindReorderDepth(codec, frame);
  // A B-frame is shown before one that has already come. If its time is later, the host gives the DTS.
  if (!givesPts && (codec == color::H264 ? IsH264BFrame(frame) : reorderDepth > 0)) {
    givesPts = codec != color::H264 || pts < latestPts;
    givesDts = !givesPts;
    if (givesDts) times = {};
  }
  // Other times only go back by mistake, and the frames keep their order.
  latestPts = givesPts ? pts : std::max(pts, latestPts);
  return times.Next(latestPts, givesDts ? 0 : reorderDepth,
                    frameRate > 0 ? SecondsToTicks(1 / frameRate) : 0); // 0: unknown
}

// The headers of MPEG-2 allow B-frames also where there are none. A frame that overtakes some skips their numbers.
void FedDecodeTimes::LearnOrderOfMpeg2(Bytes frame) {
  const std::optional<MpegPlace> place = FindMpegPlace(frame);
  if (!place) return;
  framesOfGroup = place->beginsGroup ? 0 : framesOfGroup + 1;
  if (place->number > framesOfGroup) reorderDepth = 1;
}

} // namespace orva::source
