#include "engine/repair/frame_order.h"

#include "engine/stream_times.h"
#include "engine/syntax/mpeg2_references.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace orva::repair {

using source::SourcePacket;

// MPEG-1 and MPEG-2 count from 0 in each group. What doesn't fit between the frames that it refers to tells at once
// that one of them is missing.
class FrameOrder::MpegCount {
 public:
  explicit MpegCount(double frameRate) : frameRate(std::max(int(std::lround(frameRate)), 1)) {}

  // Returns whether a frame is missing before this one.
  bool Follow(const SourcePacket& packet) {
    const mpeg2::Picture picture = mpeg2::ReadPicture(packet.Data()).value_or(mpeg2::Picture());
    const bool isBidirectional = picture.type == mpeg2::Picture::Bidirectional;
    const int step = WrappedStep(picture.order - lastReference);
    const bool isOutOfPlace = isBidirectional ? step > 0 : step < 0 && !picture.beginsGroup;
    if (!isBidirectional) lastReference = picture.order;
    order = picture.order;
    return FollowTimeCode(packet) || isOutOfPlace;
  }
  int Order() const { return order; } // of the last frame

 private:
  // Streams without groups count on.
  static int WrappedStep(int step) {
    constexpr int Range = 1024;
    return step > Range / 2 ? step - Range : step < -Range / 2 ? step + Range : step;
  }

  // The time codes count the frames of all groups, also of those that are missing as a whole. Some encoders leave them
  // at zero, or have the time of day there. A film on a DVD shows some frames for longer, which only some encoders
  // count.
  bool FollowTimeCode(const SourcePacket& packet) {
    const int64_t period = TicksPerSecond / frameRate;
    bool isOneMissing = false;
    if (const std::optional<int> code = mpeg2::ReadGroupTime(packet.Data(), frameRate)) {
      const int64_t unexplained = packet.Dts() - startTime - shownInGroup;
      isOneMissing = timeCode && *code - *timeCode > framesInGroup && unexplained > period * 3 / 4;
      timeCode = code;
      startTime = packet.Dts();
      shownInGroup = framesInGroup = 0;
    }
    ++framesInGroup;
    shownInGroup += std::max(packet.Duration(), period);
    return isOneMissing;
  }

  const int frameRate;
  int order = 0, lastReference = 0;
  std::optional<int> timeCode;             // of the group, like the next ones
  int64_t startTime = 0, shownInGroup = 0; // the latter: how long its frames are
  int framesInGroup = 0;
};

FrameOrder::FrameOrder(const source::StreamInfo& stream)
    : parser(av_parser_init(stream.parameters->codec_id), av_parser_close) {
  if (!parser) throw std::bad_alloc();
  parser->flags |= PARSER_FLAG_COMPLETE_FRAMES;
  context->codec_id = stream.parameters->codec_id;
  if (context->codec_id == AV_CODEC_ID_MPEG2VIDEO || context->codec_id == AV_CODEC_ID_MPEG1VIDEO)
    mpegCount = std::make_unique<MpegCount>(stream.FrameRate());
}

FrameOrder::~FrameOrder() = default;

int64_t FrameOrder::OrderOf(const SourcePacket& packet) {
  if (mpegCount) return mpegCount->Order();
  uint8_t* parsed = nullptr;
  int parsedSize = 0;
  av_parser_parse2(parser.get(), context.get(), &parsed, &parsedSize, packet.libav->data, packet.libav->size, 0, 0, 0);
  return parser->output_picture_number;
}

std::optional<GroupTimes> FrameOrder::Add(const SourcePacket& packet) {
  const bool followsLoss = std::exchange(isBehindLoss, false), isBehindKeyFrame = !group.empty();
  if (!packet.IsKeyFrame() && !isBehindKeyFrame) return std::nullopt;
  const int64_t time = packet.Dts(), start = isBehindKeyFrame ? group[0].dts : time;
  const bool isOneMissing = mpegCount && mpegCount->Follow(packet);
  std::vector<Frame> complete;
  if (packet.IsKeyFrame()) complete = std::exchange(group, {});
  group.push_back({OrderOf(packet), packet.Pts(), time, followsLoss});
  return isOneMissing ? std::optional(GroupTimes{start, time}) : Examine(std::move(complete), time);
}

// Where a stream was cut into parts, the B-frames before the last frame are in the next one.
std::optional<GroupTimes> FrameOrder::End() {
  std::vector<Frame> frames = std::exchange(group, {});
  const auto last = frames.end() - ptrdiff_t(std::min(frames.size(), size_t(MostReordered)));
  const auto earliest = std::ranges::min_element(last, frames.end(), {}, &Frame::order);
  if (earliest != frames.end())
    std::erase_if(frames, [order = earliest->order](const Frame& frame) { return frame.order > order; });
  return Examine(std::move(frames), INT64_MAX);
}

// `end` is the DTS of what follows the group.
std::optional<GroupTimes> FrameOrder::Examine(std::vector<Frame> frames, int64_t end) const {
  constexpr size_t EnoughToTell = 4;
  if (frames.size() < EnoughToTell) return std::nullopt;
  const std::vector<Frame> decoded = frames;
  std::ranges::sort(frames, {}, &Frame::order);
  Frame usual = {INT64_MAX, INT64_MAX};
  const auto forEachStep = [&](auto use) {
    for (size_t i = 1; i < frames.size(); ++i)
      use(Frame{frames[i].order - frames[i - 1].order, frames[i].time - frames[i - 1].time});
  };
  forEachStep([&](const Frame& step) {
    if (step.order > 0) usual.order = std::min(usual.order, step.order);
    if (step.time > 0) usual.time = std::min(usual.time, step.time);
  });
  bool isOneMissing = false;
  forEachStep([&](const Frame& step) {
    const bool isHole = step.order / 2 >= usual.order && step.time - usual.time > usual.time / 2;
    const bool startsOver = !mpegCount && step.time < -usual.time; // as the count does only at a key frame
    isOneMissing |= isHole || startsOver;
  });
  const int64_t headless = context->codec_id == AV_CODEC_ID_H264 ? FindHeadless(decoded, usual) : INT64_MAX;
  return isOneMissing || headless != INT64_MAX ? std::optional(GroupTimes{decoded[0].dts, end, headless})
                                               : std::nullopt;
}

// At an even rate the count follows the time. After a loss, it differs from the time only if it has been reset: then
// the frames from there on belong to a lost key frame.
int64_t FrameOrder::FindHeadless(const std::vector<Frame>& frames, const Frame& usual) {
  int64_t found = INT64_MAX;
  for (size_t i = 1; i < frames.size(); ++i) {
    const double counted = double(frames[i].order - frames[i - 1].order) / double(usual.order),
                 passed = double(frames[i].time - frames[i - 1].time) / double(usual.time);
    if (std::abs(counted - passed) < 0.5) continue;
    if (!frames[i].followsLoss) return INT64_MAX;
    found = std::min(found, frames[i].dts);
  }
  return found;
}

} // namespace orva::repair
