// Reads the packets of a damaged file in their order, and shows those that follow.
#pragma once

#include "engine/file/file_input.h"

#include <deque>

namespace orva::repair {

class PacketsAhead {
 public:
  explicit PacketsAhead(source::Demuxer& demuxer) : demuxer(demuxer) {} // which outlives this

  bool Next(source::SourcePacket& packet); // false at the end
  // Whether the demuxer has skipped something before that packet, or before the end.
  bool FollowsDamage() const { return followsDamage; }
  // Returns the packet that comes so many places behind that one, or null at the end.
  source::SourcePacket* Ahead(size_t place);
  // Returns the next one of a stream, unless that is far away.
  const source::SourcePacket* NextOf(int stream);

 private:
  struct Coming {
    source::SourcePacket packet;
    bool followsDamage = false;
  };
  bool Read();

  source::Demuxer& demuxer;
  std::deque<Coming> coming;
  bool followsDamage = false, hasEnded = false, endsInDamage = false;
};

} // namespace orva::repair
