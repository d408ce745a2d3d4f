/*
 * Passes each packet, on the calling thread, to the copies that are still alive. A published list
 * never changes: Add puts a new one in its place, and ForEach goes through a snapshot without the
 * lock. Audio waits in a queue with its own lock until it is due.
 */
#include "core/record/record_copies.h"

#include "core/packet_sink.h"

#include <algorithm>
#include <iterator>

namespace orva {

void RecordCopies::Add(const std::shared_ptr<RecordCopy>& copy) {
  List next = {copy};
  const std::lock_guard guard(lock);
  if (list) std::ranges::copy_if(*list, std::back_inserter(next), [](const auto& kept) { return !kept.expired(); });
  list = std::make_shared<const List>(std::move(next));
  wantsKeyFrame = true;
}

std::shared_ptr<const RecordCopies::List> RecordCopies::Current() const {
  const std::lock_guard guard(lock);
  return list;
}

template <class Put>
void RecordCopies::ForEach(Put put) {
  const auto now = Current();
  if (!now) return;
  for (const std::weak_ptr<RecordCopy>& entry : *now)
    if (const auto copy = entry.lock()) put(*copy);
}

void RecordCopies::PutVideo(const Packet& packet) {
  ForEach([&](RecordCopy& copy) {
    if (copy.CopyVideo(run, packet)) wantsKeyFrame = true;
  });
  PassWaitingAudio(WaitingAudio::EndBefore(packet));
}

void RecordCopies::PutAudio(const Packet& packet, bool hasVideo) {
  if (!Current()) return;
  {
    // The scope ends before PassWaitingAudio, which takes the same lock and must not find it held
    // by this thread.
    const std::lock_guard guard(audioLock);
    audio.Put(BytesOf(packet), packet.pts);
  }
  PassWaitingAudio(hasVideo ? 0 : WaitingAudio::Always);
}

void RecordCopies::PassWaitingAudio(uint64_t end) {
  // It stays locked during the calls, so that two threads can't pass audio on out of order.
  // CopyAudio must therefore not put audio into this object.
  const std::lock_guard guard(audioLock);
  while (const auto due = audio.TakeBefore(end)) {
    const Packet packet = PacketOf(due->bytes, true, due->time);
    ForEach([&](RecordCopy& copy) { copy.CopyAudio(run, packet); });
  }
}

} // namespace orva
