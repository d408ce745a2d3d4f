#include "companions/engine/repair/frame_order.h"

#include "companions/engine/stream_times.h"
#include "companions/engine/syntax/mpeg2_references.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace orva::repair {

using source::SourcePacket;

namespace {

// Streams without groups count on.
int WrappedStep(int step) {
  constexpr int Range = 1024;
  return step > Range / 2 ? step - Range : step < -Range / 2 ? step + Range : step;
}

} // namespace

FrameOrder::FrameOrder(const source::StreamInfo& stream)
    : parser(av_parser_init(stream.parameters->codec_id), av_parser_close),
      frameRate(std::max(int(std::lround(stream.FrameRate())), 1)) {
  if (!parser) throw std::bad_alloc();
  parser->flags |= PARSER_FLAG_COMPLETE_FRAMES;
  context->codec_id = stream.parameters->codec_id;
}

int64_t FrameOrder::OrderOf(const SourcePacket& packet) {
  if (context->codec_id == AV_CODEC_ID_MPEG2VIDEO || context->codec_id == AV_CODEC_ID_MPEG1VIDEO) {
    const mpeg2::Picture picture = mpeg2::ReadPicture(packet.Data()).value_or(mpeg2::Picture());
    const bool isBidirectional = picture.type == mpeg2::Picture::Bidirectional;
    const int step = WrappedStep(picture.order - lastReference);
    hasLostFrame |= isBidirectional ? step > 0 : step < 0 && !picture.beginsGroup;
    if (!isBidirectional) lastReference = picture.order;
    FollowTimeCode(packet);
    return picture.order;
  }
  uint8_t* parsed = nullptr;
  int parsedSize = 0;
  av_parser_parse2(parser.get(), context.get(), &parsed, &parsedSize, packet.libav->data, packet.libav->size, 0, 0, 0);
  return parser->output_picture_number;
}

// The time codes count the frames of all groups, also of those that are missing as a whole. Some encoders leave them at
// zero, or have the time of day there. A film on a DVD shows some frames for longer, which only some encoders count.
void FrameOrder::FollowTimeCode(const SourcePacket& packet) {
  const int64_t period = TicksPerSecond / frameRate;
  if (const std::optional<int> code = mpeg2::ReadGroupTime(packet.Data(), frameRate)) {
    const int64_t unexplained = packet.DecodeTime() - startTime - shownInGroup;
    hasLostFrame |= timeCode && *code - *timeCode > framesInGroup && unexplained > period * 3 / 4;
    timeCode = code;
    startTime = packet.DecodeTime();
    shownInGroup = framesInGroup = 0;
  }
  ++framesInGroup;
  shownInGroup += std::max(packet.Duration(), period);
}

void FrameOrder::Add(const SourcePacket& packet, bool followsLoss) {
  if (packet.IsKeyFrame()) complete = std::exchange(group, {});
  if (packet.IsKeyFrame() || !group.empty())
    group.push_back({OrderOf(packet), packet.PresentationTime(), packet.DecodeTime(), followsLoss});
}

bool FrameOrder::IsFrameMissing(bool isAtEnd) {
  constexpr size_t EnoughToTell = 4;
  headlessGroup.reset();
  if (std::exchange(hasLostFrame, false)) return true;
  std::vector<Frame> frames = std::exchange(isAtEnd ? group : complete, {});
  // Where a stream was cut into parts, the B-frames before the last frame are in the next one.
  if (isAtEnd && !frames.empty()) {
    const auto last = frames.end() - ptrdiff_t(std::min(frames.size(), size_t(MostReordered)));
    const int64_t earliest = std::ranges::min_element(last, frames.end(), {}, &Frame::order)->order;
    std::erase_if(frames, [&](const Frame& frame) { return frame.order > earliest; });
  }
  if (frames.size() < EnoughToTell) return false;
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
  if (context->codec_id == AV_CODEC_ID_H264) headlessGroup = FindHeadlessGroup(decoded, usual);
  bool isMissing = false;
  forEachStep([&](const Frame& step) {
    const bool isHole = step.order / 2 >= usual.order && step.time - usual.time > usual.time / 2;
    const bool startsOver = step.time < -usual.time; // as the count does only at a key frame
    isMissing |= isHole || startsOver;
  });
  return isMissing || headlessGroup;
}

// At an even rate the count follows the time. Behind a loss it only leaves that where it has begun anew.
std::optional<int64_t> FrameOrder::FindHeadlessGroup(const std::vector<Frame>& frames, const Frame& usual) {
  std::optional<int64_t> found;
  for (size_t i = 1; i < frames.size(); ++i) {
    const double counted = double(frames[i].order - frames[i - 1].order) / double(usual.order),
                 passed = double(frames[i].time - frames[i - 1].time) / double(usual.time);
    if (std::abs(counted - passed) < 0.5) continue;
    if (!frames[i].followsLoss) return std::nullopt;
    if (!found) found = frames[i].decodeTime;
  }
  return found;
}

} // namespace orva::repair
