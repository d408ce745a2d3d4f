// Transport streams can be put together byte by byte, and remain one. But libavformat takes streams whose packets have
// other numbers for further ones, and leaves them out if they begin late. Where a number goes on with another kind of
// stream, it doesn't even notice.
#include "companions/bytes.h"
#include "companions/engine/program_table.h"
#include "companions/engine/repair/salvage.h"
#include "companions/engine/repair/structure.h"
#include "companions/engine/transport_packet.h"

extern "C" {
#include <libavutil/intreadwrite.h>
}

#include <algorithm>
#include <array>
#include <map>
#include <utility>

namespace orva::repair {
namespace {

constexpr uint32_t Filling = 0x1FFF; // the number of packets that are all alike

bool BeginsMedia(Bytes begin) {
  constexpr uint8_t FirstAudio = 0xC0, LastVideo = 0xEF, PrivateAudio = 0xBD;
  return begin.size() >= 4 && !begin[0] && !begin[1] && begin[2] == 1 &&
         ((begin[3] >= FirstAudio && begin[3] <= LastVideo) || begin[3] == PrivateAudio);
}

// Returns when the frame is shown, if it says that: on a clock of 90 kHz.
std::optional<int64_t> ReadFrameTime(Bytes begin) {
  constexpr uint8_t HasTime = 0x80;
  constexpr size_t FlagsAt = 7, TimeAt = 9, TimeBytes = 5;
  if (begin.size() < TimeAt + TimeBytes || !(begin[FlagsAt] & HasTime)) return std::nullopt;
  const uint8_t* const time = &begin[TimeAt];
  return int64_t(time[0] >> 1 & 7) << 30 | int64_t(AV_RB16(time + 1) >> 1) << 15 | AV_RB16(time + 3) >> 1;
}

// Networks may deliver packets twice, and some senders do it on purpose. A demuxer takes both.
class RepeatedPackets {
 public:
  // Returns whether the packet has come before, shortly ago.
  bool Take(Bytes packet) {
    constexpr uint8_t HasPayload = 0x10;
    constexpr size_t ClockEnd = 12; // One that is sent again has another time.
    if (!(packet[3] & HasPayload)) return false;
    Stream& stream = streams[TransportPacketId(packet)];
    const uint32_t counter = packet[3] & 15u;
    const size_t mark =
        std::hash<std::string_view>()(AsText(packet.subspan(ClockEnd, TransportPacketBytes - ClockEnd)));
    // Tables, a still picture and silence look alike, too, but go on counting, also behind a loss.
    const bool isNext = counter == (stream.counter + 1) % Counters,
               looksAlike = counter != stream.counter && stream.marks[(counter + Counters - 1) % Counters] == mark;
    if (!isNext && !looksAlike && stream.marks[counter] == mark) return true;
    stream.counter = counter;
    stream.marks[counter] = mark;
    return false;
  }

 private:
  static constexpr size_t Counters = 16;
  struct Stream {
    uint32_t counter = 0;
    std::array<size_t, Counters> marks = {}; // of the last packets
  };
  std::map<uint32_t, Stream> streams;
};

// This is where the packets of a number begin frames. Where they pause for long, a new stretch begins.
struct Stretch {
  uint64_t first, last;
  size_t lastFrame; // counted over all numbers
};

// Here a table gives numbers that are in use another kind of stream.
struct Change {
  uint64_t lastTableEnd; // of the tables before it
  uint64_t table;
};

// A card may have a piece of an older recording in the middle of a file, and a demuxer would believe the table in it.
class StretchFinder {
 public:
  std::vector<Stretch> Find(const platform::InputFile& file) {
    constexpr size_t NeededBytes = 3 * LargestTransportPacketBytes;
    constexpr int MostSearched = 200; // breaks; bad reception makes thousands
    FileWindow window(file);
    size_t distance = 0, lastDistance = 0;
    int breaks = 0;
    std::optional<uint64_t> breakStart;
    Bytes bytes;
    for (uint64_t at = 0, next = 0; (bytes = window.From(at, NeededBytes)).size() >= TransportPacketBytes; at = next) {
      const bool isFound = distance && bytes[0] == TransportSyncByte;
      if (!isFound && bytes.size() < NeededBytes) break;
      if (!isFound && distance) breakStart = at, lastDistance = distance;
      if (!isFound) distance = TransportPacketDistance(bytes);
      if (!distance && !at) break; // It is another container.
      next = at + std::max<size_t>(distance, 1);
      if (!distance) continue;
      if (breakStart && TransportPacketId(bytes) != Filling) {
        const uint64_t start = *std::exchange(breakStart, std::nullopt), cutPacket = start - lastDistance;
        const bool isSearched = breaks++ < MostSearched;
        if (const auto repeat = isSearched ? FindRepeat(file, at, cutPacket) : std::nullopt) {
          CutOut(*repeat);
          repeats.push_back(repeat->start);
          next = at + repeat->end - repeat->start;
          continue;
        }
        MeetBreak(start);
      }
      if (repeated.Take(bytes)) {
        surplus.push_back({at, at + distance});
        continue;
      }
      const Bytes begin = ReadTransportBegin(bytes);
      if (BeginsMedia(begin))
        TakeFrame(TransportPacketId(bytes), ReadFrameTime(begin), at);
      else if (const StreamTypes table = ReadProgramTable(begin); !table.empty())
        TakeTable(table, {at, at + distance});
    }
    EndAll();
    std::ranges::sort(ended, {}, &Stretch::first);
    surplus = InOrder(std::move(surplus));
    return std::move(ended);
  }

  std::vector<source::Patch> surplus; // what a demuxer must not see
  std::vector<uint64_t> repeats;      // where a longer piece comes a second time
  std::vector<Change> changes;

 private:
  static constexpr size_t LongestPause = 50; // frames of others

  // This is how things were before the last change.
  struct Past {
    std::map<uint32_t, Stretch> current;
    size_t ended;
    StreamTypes types;
    size_t frames;
    source::Patch piece;         // with all tables since then
    std::optional<int64_t> time; // of the last frame before the piece
    bool isPieceOver = false;
  };

  // Sectors seldom end with a packet.
  void MeetBreak(uint64_t at) {
    lastBreak = at;
    timeAtBreak = lastTime;
    if (past && !std::exchange(past->isPieceOver, true)) past->piece.end = at;
  }

  void TakeFrame(uint32_t id, std::optional<int64_t> time, uint64_t at) {
    if (time && GoesOnFromPast(*time)) Return();
    if (time) lastTime = time;
    Stretch& stretch = current.try_emplace(id, Stretch{at, at, frames}).first->second;
    if (frames > stretch.lastFrame + LongestPause) ended.push_back(std::exchange(stretch, {at, at, frames}));
    stretch.last = at;
    stretch.lastFrame = frames++;
  }

  // Some streams have but one table, so that only the times tell that a foreign piece is over.
  bool GoesOnFromPast(int64_t time) {
    constexpr int64_t Interleaving = 90'000;
    ForgetPast();
    const int64_t step = past && past->time ? std::abs(time - *lastTime) : 0;
    return step > Interleaving && std::abs(time - *past->time) < step;
  }

  void ForgetPast() {
    if (past && frames > past->frames + LongestPause) past.reset();
  }

  void TakeTable(const StreamTypes& table, const source::Patch& place) {
    ForgetPast();
    if (past && !Differs(table, past->types, past->current)) {
      if (Differs(table, types, past->current)) Return();
    } else if (Differs(table, types, current)) {
      const bool isBehindBreak = lastBreak > lastTableEnd;
      past = {current,
              ended.size(),
              types,
              frames,
              {isBehindBreak ? lastBreak : place.start},
              isBehindBreak ? timeAtBreak : lastTime};
      changes.push_back({lastTableEnd, place.start});
      EndAll();
    }
    if (past && Differs(table, past->types, past->current)) {
      past->piece.end = place.end;
      past->isPieceOver = false;
    }
    for (const auto& [id, type] : table) types[id] = type;
    lastTableEnd = place.end;
  }

  // Returns whether a number that has had frames now has another kind of them.
  static bool Differs(const StreamTypes& table, const StreamTypes& known, const std::map<uint32_t, Stretch>& used) {
    return std::ranges::any_of(table, [&](const auto& stream) {
      const auto found = known.find(stream.first);
      return found != known.end() && found->second != stream.second && used.contains(stream.first);
    });
  }

  // The change was but a foreign piece.
  void Return() {
    CutOut(past->piece);
    ended.resize(past->ended);
    changes.pop_back();
    for (const auto& [id, stretch] : current) {
      Stretch& whole = past->current.try_emplace(id, stretch).first->second;
      whole.last = stretch.last;
      whole.lastFrame = stretch.lastFrame;
    }
    current = std::move(past->current);
    types = std::move(past->types);
    past.reset();
  }

  void CutOut(const source::Patch& piece) {
    std::erase_if(surplus,
                  [&](const source::Patch& packet) { return packet.start >= piece.start && packet.start < piece.end; });
    surplus.push_back(piece);
  }

  void EndAll() {
    for (const auto& [id, stretch] : current) ended.push_back(stretch);
    current.clear();
  }

  RepeatedPackets repeated;
  std::map<uint32_t, Stretch> current;
  std::vector<Stretch> ended;
  StreamTypes types;
  std::optional<Past> past;
  uint64_t lastTableEnd = 0, lastBreak = 0;
  std::optional<int64_t> lastTime, timeAtBreak; // of a frame
  size_t frames = 0;
};

} // namespace

// Behind the first packet of the last frame comes the rest of it, and then the tables of the next part. A frame alone
// is none: a still picture may stand for long, and fast video may have a whole second between two blocks of audio.
std::vector<FilePart> FindTransportParts(const platform::InputFile& file) {
  std::vector<FilePart> parts = {{}};
  uint64_t last = 0;
  StretchFinder finder;
  for (const Stretch& stretch : finder.Find(file)) {
    if (stretch.first == stretch.last) continue;
    if (last && stretch.first > last) {
      const auto change = std::ranges::upper_bound(finder.changes, last, {}, &Change::table);
      const bool isChange = change != finder.changes.end() && change->table < stretch.first;
      parts.back().end = isChange ? change->table : stretch.first;
      parts.push_back({std::max(last + TransportPacketBytes, isChange ? change->lastTableEnd : 0)});
    }
    last = std::max(last, stretch.last);
  }
  const auto partAt = [&](uint64_t position) -> FilePart& {
    return std::ranges::upper_bound(parts, position, {}, &FilePart::start)[-1];
  };
  for (const uint64_t repeat : finder.repeats) partAt(repeat).hasRepeat = true;
  for (const source::Patch& packet : finder.surplus) {
    FilePart& part = partAt(packet.start);
    if (packet.end <= part.end) part.patches.push_back({packet.start - part.start, packet.end - part.start});
  }
  return parts;
}

} // namespace orva::repair
