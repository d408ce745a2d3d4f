/*
 * A worker thread takes packets from the source, judges the video frames among them and puts all
 * into one queue, from which Next hands them out in the same order. A suspicious frame at the
 * front holds back everything behind it, until a later verdict, the length of the queue or the end
 * of the source settles it. One lock and one condition variable serve both sides.
 */
#include "engine/repair/judged_packets.h"

#include "engine/libav_log.h"

#include <utility>

namespace orva::repair {

using containers::FirstAudioTrack;
using containers::TrackPacket;

JudgedPackets::JudgedPackets(std::unique_ptr<Salvage> source) : source(std::move(source)) {
  thread = platform::LeavableThread("orva-repair", [this] { Run(); });
}

JudgedPackets::~JudgedPackets() {
  {
    const std::lock_guard guard(lock);
    isClosed = true;
  }
  changed.notify_all();
  thread.Join(platform::WithoutLimit); // It only reads a file.
}

std::optional<CheckedFrame> JudgedPackets::Next() {
  std::unique_lock guard(lock);
  changed.wait(guard, [this] { return hasEnded || (!queue.empty() && !queue.front().isSuspicious); });
  // An error comes before the frames that are still queued, and again at each further call.
  if (error) std::rethrow_exception(error);
  if (queue.empty()) return std::nullopt;
  CheckedFrame frame = std::move(queue.front().frame);
  queue.pop_front();
  queuedBytes -= frame.bytes.size();
  guard.unlock();
  changed.notify_all();
  return frame;
}

void JudgedPackets::Run() {
  const OwnLibavWork work;
  std::exception_ptr failure;
  try {
    while (Read()) continue;
  } catch (...) {
    failure = std::current_exception();
  }
  const std::lock_guard guard(lock);
  error = failure;
  hasEnded = true;
  changed.notify_all();
}

// A frame under suspicion waits in the queue until one is found whole, but not for long.
bool JudgedPackets::Read() {
  constexpr size_t MostBytes = 32 << 20, MostWaiting = 64; // the latter in packets of all tracks
  const std::optional<TrackPacket> packet = source->Next();
  if (!packet) return false;
  CheckedFrame frame = {.packet = *packet,
                        .bytes = {packet->data.begin(), packet->data.end()},
                        .isBroken = source->condition.isDamaged || source->condition.isCut,
                        .isDoubtful = source->condition.isDoubtful};
  // The packet must point to the copy, which moves along with the frame through the queue.
  frame.packet.data = frame.bytes;
  FrameJudge::Finding finding = FrameJudge::Finding::Unknown;
  if (packet->track < FirstAudioTrack) {
    FrameJudge& judge = judges[packet->track];
    finding = judge.Look(source->tracks[packet->track]->codec, frame.bytes);
    frame.isBroken |= finding == FrameJudge::Finding::Damaged;
    // Of MPEG-2 only the rows are counted, so a decoder may still find damage.
    frame.isWhole = finding == FrameJudge::Finding::Whole && source->tracks[packet->track]->codec != color::Mpg2;
    // An intact syntax outweighs `isCut`, but not `isDamaged`.
    if (frame.isWhole) frame.isBroken = source->condition.isDamaged;
  }
  const size_t bytes = frame.bytes.size();
  std::unique_lock guard(lock);
  // Next can't take a suspicious front, so waiting for room then would block both threads for
  // good. An empty queue has 0 bytes, so front() isn't reached.
  changed.wait(guard, [this] { return isClosed || queuedBytes < MostBytes || queue.front().isSuspicious; });
  queuedBytes += bytes;
  // This proves that the track can be parsed, so its earlier suspicions become damage.
  if (finding == FrameJudge::Finding::Whole)
    for (Judged& earlier : queue)
      if (earlier.frame.packet.track == packet->track)
        earlier.frame.isBroken |= std::exchange(earlier.isSuspicious, false);
  queue.push_back({std::move(frame), finding == FrameJudge::Finding::Suspicious});
  // The 65th packet frees the front one, whose `isBroken` stays as it was.
  if (queue.size() > MostWaiting) queue.front().isSuspicious = false;
  changed.notify_all();
  return !isClosed;
}

} // namespace orva::repair
