/*
 * Examines the first packets of a video stream for presentation times that can't be right.
 * FindTimeFaults tests for two faults: times that rise in decode order although the frames are
 * reordered, and opening H.264 frames that are stamped too late. The first is reported with a lead
 * and a period, and rules out the second. Late frames are listed instead, for Correct to mend
 * packet by packet and for StartOf to lower the stated start.
 */
#include "engine/source/time_faults.h"

#include "engine/api/color_space.h"
#include "engine/source/demuxer.h"
#include "engine/stream_times.h"
#include "engine/syntax/closed_gop.h"

extern "C" {
#include <libavformat/avformat.h>
}

#include <algorithm>
#include <map>
#include <ranges>
#include <span>
#include <utility>

namespace orva::source {
namespace {

// Nothing is shown before the first frame of H.264 that begins a closed group. Where its time says otherwise, the muxer
// didn't know the order yet, and the next frames may be late, too.
std::vector<TimeFaults::LateFrame> FindLateFrames(const Demuxer& demuxer, std::span<const SourcePacket> frames,
                                                  int64_t period) {
  constexpr size_t MostLate = 4; // With more, a later frame is early, or the clock jumps.
  if (frames.empty() || !BeginsClosedGop(color::H264, frames[0].Data())) return {};
  const int stream = frames[0].Stream();
  PresentationTimes order(demuxer.Streams()[size_t(stream)]);
  // The key is the place in the order of showing, so the map sorts the frames of the first group
  // that way.
  std::map<int64_t, const AVPacket*> group;
  for (const SourcePacket& frame : frames) {
    if (frame.libav->pts == NoTime || frame.libav->pos < 0 || (!group.empty() && frame.IsKeyFrame())) break;
    group.emplace(order.OrderNext(frame), frame.libav.get());
  }
  // The fault shows in a first frame that isn't earlier than the second. The loop below is then
  // sure to find it late, so late[0] exists.
  if (group.size() < 2 || group.begin()->second->pts < std::next(group.begin())->second->pts) return {};
  std::vector<TimeFaults::LateFrame> late;
  int64_t next = INT64_MAX;
  // Going backwards, each frame must be earlier than the one shown after it. Stated times of 120,
  // 120, 80 and 120 ms with a period of 40 keep the last two, and the others become 0 and 40.
  for (const auto& [place, frame] : std::views::reverse(group)) {
    const bool isLate = frame->pts >= next;
    next = isLate ? next - period : frame->pts;
    // Inserting at the front puts the first frame shown at late[0], which the test below and
    // StartOf rely on.
    if (isLate) late.insert(late.begin(), {stream, frame->pos, frame->pts, next});
  }
  const bool isJump = late.size() > MostLate || late[0].stated - late[0].shown > TicksPerSecond;
  return isJump ? std::vector<TimeFaults::LateFrame>() : late;
}

// The times rise from packet to packet, although the frames have another order.
bool AreInWrongOrder(const Demuxer& demuxer, std::span<const SourcePacket> frames) {
  if (frames.empty()) return false;
  PresentationTimes order(demuxer.Streams()[size_t(frames[0].Stream())]);
  int64_t highest = INT64_MIN;
  return std::ranges::any_of(frames, [&](const SourcePacket& frame) {
    const int64_t place = order.OrderNext(frame);
    // Places 0, 3, 1 end the search at 1, which is below the 3 before it.
    return place < std::exchange(highest, std::max(highest, place));
  });
}

int64_t LeadOf(const Demuxer& demuxer, const SourcePacket& first, int64_t period) {
  // Some muxers write differences between both times, but wrong ones.
  if (first.Pts() != first.Dts()) return demuxer.Streams()[size_t(first.Stream())].parameters->video_delay * period;
  // Where both times agree, a start below zero is the lead: at 25 frames per second, -800000 ticks
  // are two frames. One that exceeds the possible reordering counts as none.
  const int64_t hidden = -first.Dts();
  return hidden > 0 && hidden <= int64_t(MostReordered) * period ? hidden : 0;
}

} // namespace

int64_t TimeFaults::StartOf(int64_t stated) const {
  return lateFrames.empty() ? stated : std::min(stated, lateFrames[0].shown);
}

void TimeFaults::Correct(AVPacket& packet) const {
  for (const LateFrame& frame : lateFrames) {
    if (packet.stream_index != frame.stream || packet.pos != frame.position || packet.pts != frame.stated) continue;
    packet.pts = frame.shown;
    // A frame can't be decoded after it is shown, so the DTS must not stay above the new time.
    packet.dts = std::min(packet.dts, frame.shown);
    break;
  }
}

TimeFaults FindTimeFaults(const Demuxer& demuxer, int videoStream, std::span<const SourcePacket> first,
                          double frameRate, bool isEdited) {
  const StreamInfo& video = demuxer.Streams()[size_t(videoStream)];
  if (!PresentationTimes::CanBeFound(video)) return {};
  const bool mayBeLate = video.code == color::H264 && !isEdited;
  const size_t enoughForFirst = mayBeLate ? MostReordered + 1 : 0, enoughForAll = 2 * MostReordered;
  const std::string_view format = demuxer.Context().iformat->name;
  bool mayLackOrder = format.starts_with("mov") || format == "mxf";
  std::vector<SourcePacket> frames;
  for (const SourcePacket& packet : first) {
    // The limit is checked anew for each packet. Once a time fails to rise, the longer test is
    // pointless and the smaller number suffices.
    if (frames.size() >= (mayLackOrder ? enoughForAll : enoughForFirst)) break;
    if (packet.Stream() != videoStream) continue;
    mayLackOrder = mayLackOrder && (frames.empty() || packet.Pts() > frames.back().Pts());
    frames.push_back(packet.Share());
  }
  // An unknown rate of 0 counts as 1, which avoids a division by zero and keeps the period within
  // a second.
  const int64_t period = SecondsToTicks(1 / std::max(frameRate, 1.0));
  if (mayLackOrder && AreInWrongOrder(demuxer, frames)) return {true, LeadOf(demuxer, frames[0], period), period};
  return {.lateFrames = mayBeLate ? FindLateFrames(demuxer, frames, period) : std::vector<TimeFaults::LateFrame>()};
}

} // namespace orva::source
