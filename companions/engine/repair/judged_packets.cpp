// Decoders show many a damaged frame without a word, but its syntax tells. To follow that takes as long as decoding, so
// it has a thread of its own, which reads some way ahead.
#include "companions/engine/libav_log.h"
#include "companions/engine/repair/frame_judge.h"
#include "companions/engine/repair/salvage.h"
#include "platform/leavable_thread.h"

#include <condition_variable>
#include <deque>
#include <mutex>
#include <utility>

namespace orva::repair {
namespace {

using namespace containers;

// The thread runs Read again and again, which judges a packet and appends it to the queue. Next
// takes packets from the front in the same order, once their suspicion is settled.
class JudgedPackets final : public Salvage {
 public:
  explicit JudgedPackets(std::unique_ptr<Salvage> source) : inner(std::move(source)) {
    tracks = inner->tracks;
    tags = inner->tags;
    isComplete = inner->isComplete;
    hasTimes = inner->hasTimes;
    // The thread uses the tracks and the inner source at once, so it starts after everything has
    // been copied from there.
    thread = platform::LeavableThread("orva-repair", [this] { Run(); });
  }
  ~JudgedPackets() override {
    {
      // The lock must be free again before the join, or Read could never get it to finish.
      const std::lock_guard guard(lock);
      isClosed = true;
    }
    changed.notify_all();
    thread.Join(platform::WithoutLimit); // It only reads a file.
  }

  std::optional<TrackPacket> Next() override {
    std::unique_lock guard(lock);
    changed.wait(guard, [this] { return hasEnded || (!queue.empty() && !queue.front().isSuspicious); });
    // A failure is reported at once, even if packets are still queued.
    if (error) std::rethrow_exception(error);
    // After the wait, an empty queue means that the thread has ended, so the inner source may be
    // touched here.
    hasMetDamage = queue.empty() ? inner->hasMetDamage : queue.front().hasMetDamage;
    if (queue.empty()) return std::nullopt;
    // The packet points into these bytes, so what Next returns is valid until the next call.
    current = std::move(queue.front());
    queue.pop_front();
    queuedBytes -= current.bytes.size();
    guard.unlock();
    changed.notify_all();
    isDoubtful = current.isDoubtful;
    isDamaged = current.isDamaged;
    isWhole = current.isWhole;
    references = std::move(current.references);
    return current.packet;
  }

 private:
  // The packet's data refer to the bytes beside it. Moving keeps that buffer, but a copy would
  // still point into the original.
  struct Judged {
    TrackPacket packet;
    std::vector<uint8_t> bytes;
    bool hasMetDamage = false, isDoubtful = false, isDamaged = false, isSuspicious = false, isWhole = false;
    std::vector<UsedReferences> references = {};
  };

  void Run() {
    const OwnLibavWork work;
    std::exception_ptr failure;
    try {
      while (Read()) continue;
    } catch (...) {
      failure = std::current_exception();
    }
    const std::lock_guard guard(lock);
    error = failure;
    // This is set after a failure too, or Next would wait forever.
    hasEnded = true;
    changed.notify_all();
  }

  // A frame under suspicion waits in the queue until one is found whole, but not for long.
  bool Read() {
    constexpr size_t MostBytes = 32 << 20, MostWaiting = 64; // the latter in packets of all tracks
    const std::optional<TrackPacket> packet = inner->Next();
    if (!packet) return false;
    // The bytes and marks are copied now, because the inner source moves on before Next hands this
    // packet out.
    Judged judged = {*packet, {packet->data.begin(), packet->data.end()}};
    judged.packet.data = judged.bytes;
    judged.hasMetDamage = inner->hasMetDamage;
    judged.isDoubtful = inner->isDoubtful;
    judged.isDamaged = inner->isDamaged;
    bool areConfirmed = false;
    if (packet->track < FirstAudioTrack) {
      FrameJudge& judge = judges[packet->track];
      const bool hadFoundWhole = judge.HasFoundWhole();
      const FrameJudge::Finding finding = judge.Look(tracks[packet->track]->codec, judged.bytes);
      judged.isDamaged |= finding == FrameJudge::Finding::Damage;
      judged.isSuspicious = finding == FrameJudge::Finding::Suspicion;
      judged.isWhole = judge.IsWhole();
      judged.references = judge.References();
      areConfirmed = !hadFoundWhole && judge.HasFoundWhole();
    }
    // Judging is done by now, so Next was not held up by it.
    std::unique_lock guard(lock);
    // An empty queue has no bytes, so front is only asked when there is one. Under suspicion the
    // front can't be taken out, and reading must go on beyond the limit, or both sides would wait
    // for each other.
    changed.wait(guard, [this] { return isClosed || queuedBytes < MostBytes || queue.front().isSuspicious; });
    queuedBytes += judged.bytes.size();
    queue.push_back(std::move(judged));
    // The first whole frame of a track turns its waiting suspicions into damage.
    if (areConfirmed)
      for (Judged& earlier : queue)
        if (earlier.packet.track == packet->track) earlier.isDamaged |= std::exchange(earlier.isSuspicious, false);
    // With the 65th packet, a suspicious front is let go without being marked as damaged.
    if (queue.size() > MostWaiting) queue.front().isSuspicious = false;
    changed.notify_all();
    return !isClosed;
  }

  const std::unique_ptr<Salvage> inner; // only the thread uses it until that has ended
  std::array<FrameJudge, StreamsOfAKind> judges;
  Judged current;

  std::mutex lock; // guards the rest
  std::condition_variable changed;
  std::deque<Judged> queue;
  size_t queuedBytes = 0;
  bool isClosed = false, hasEnded = false;
  std::exception_ptr error;
  platform::LeavableThread thread;
};

} // namespace

std::unique_ptr<Salvage> JudgeFrames(std::unique_ptr<Salvage> salvage) {
  return std::make_unique<JudgedPackets>(std::move(salvage));
}

} // namespace orva::repair
