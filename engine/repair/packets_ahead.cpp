/*
 * Packets pass from the demuxer through a queue, each with a mark that tells whether a message or
 * an error came before it. Next takes them from the front, while Ahead and NextOf only fill the
 * queue. After the end, the demuxer isn't asked again.
 */
#include "engine/repair/packets_ahead.h"

#include "engine/libav_log.h"

#include <utility>

namespace orva::repair {

// Some demuxers skip damage with nothing but a message.
bool PacketsAhead::Read() {
  if (hasEnded) return false;
  Coming next;
  const LibavMessageTap tap([&](std::string_view) { next.followsDamage = true; });
  const int error = demuxer.Read(next.packet);
  next.followsDamage |= error && error != AVERROR_EOF;
  hasEnded = error == AVERROR_EOF || (error && !source::ReadPastErrors(demuxer, next.packet));
  // At the end no packet is left to carry the mark, so it is kept for the Next that returns false.
  if (hasEnded)
    endsInDamage = next.followsDamage;
  else
    coming.push_back(std::move(next));
  return !hasEnded;
}

bool PacketsAhead::Next(source::SourcePacket& packet) {
  const bool isThere = !coming.empty() || Read();
  followsDamage = isThere ? coming.front().followsDamage : endsInDamage;
  if (!isThere) return false;
  packet = std::move(coming.front().packet);
  coming.pop_front();
  return true;
}

// Place 0 is what the coming Next hands out. The pointer holds until then, as a deque doesn't move
// its elements when it grows at the back.
source::SourcePacket* PacketsAhead::Ahead(size_t place) {
  while (place >= coming.size())
    if (!Read()) return nullptr;
  return &coming[place].packet;
}

const source::SourcePacket* PacketsAhead::NextOf(int stream) {
  constexpr size_t MostAhead = 100; // packets of all tracks
  for (size_t place = 0; place < MostAhead; ++place) {
    const source::SourcePacket* const next = Ahead(place);
    if (!next || next->Stream() == stream) return next;
  }
  return nullptr;
}

} // namespace orva::repair
