// Servers give out their places so that no peer can keep the others out, or take the descriptors that the host needs
// for its files.
#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <tuple>
#include <unordered_map>

namespace orva::net {

// Returns whether a server with so many connections should take no more: it has the most that it may have, or the
// process has few descriptors left. RLIMIT_NOFILE sets their number. A server with fewer connections than `few` may
// take some of what is kept for files, so the others stay within reach when one is flooded. When the result is false, a
// connection that `hasCome` counts as let in.
bool IsFull(size_t connections, size_t most, size_t few = 16, bool hasCome = true);

struct Place {
  using Clock = std::chrono::steady_clock;
  enum class Use {
    Silent, // its client has sent nothing yet, and leaves first
    None,   // the client has no answer due
    Answer, // the client waits for one, and is replaced only by an owner who has fewer places
    Stream  // the client plays, and is replaced only by an owner who has far fewer
  } use;
  uint64_t owner = 0;           // OwnerOf its address
  Clock::time_point since = {}; // of equals the first one is replaced, but of players the last
};

// An owner with more places than this loses one first. Browsers open six connections, and many people can share an
// address.
constexpr size_t FairShare(size_t places) { return 8 + places / 16; }

struct Newcomer {
  uint64_t owner;
  size_t count;    // of the owner's places, with this one
  bool isFloodish; // the owner would have more than a fair share
};
bool IsAboutToAsk(const Place& place); // its client has come only now
// Returns whether a client may be dropped for a new one. `count` is how many places the owner has.
bool MayLeave(const Place& place, size_t count, const Newcomer& newcomer);

// Returns the order in which clients are replaced: idle ones, players of an owner with more than a fair share, those
// that have only just connected, and last all other players. If most have just connected, they are the flood.
int TurnToLeave(const Place& place, bool hasFairShare, bool areFewNew);

// Chooses which client of a full server is dropped for a new one: among those whose turn it is, one whose owner has
// more than a fair share, otherwise one that has sent nothing. The result is the end of the list when nobody has to.
// `placeOf` returns the place of an element.
template <class Clients, class PlaceOf>
auto ChooseLeaver(Clients& clients, uint64_t owner, PlaceOf placeOf) {
  std::unordered_map<uint64_t, size_t> counts;
  size_t silent = 0, newest = 0;
  for (auto& client : clients) {
    const Place place = placeOf(client);
    ++counts[place.owner];
    silent += place.use == Place::Use::Silent;
    newest += place.use != Place::Use::Stream && IsAboutToAsk(place);
  }
  // Several may connect at once before the first is read. They must not replace each other while a flood that does send
  // something stays.
  const size_t few = clients.size() / 4;
  const bool keepsNewest = silent <= few;
  const size_t fairShare = FairShare(clients.size());
  const Newcomer newcomer{owner, counts[owner] + 1, counts[owner] + 1 > fairShare};
  auto leaver = clients.end();
  std::optional<std::tuple<int, size_t, bool, Place::Use, Place::Clock::duration>> best;
  for (auto client = clients.begin(); client != clients.end(); ++client) {
    const Place place = placeOf(*client);
    const size_t count = counts[place.owner];
    if (!MayLeave(place, count, newcomer)) continue;
    const bool isPlayer = place.use == Place::Use::Stream;
    const size_t excess = isPlayer || count > fairShare ? count : 0;
    const Place::Clock::duration age = place.since.time_since_epoch();
    const bool isKept = place.use == Place::Use::Silent && keepsNewest && IsAboutToAsk(place);
    const int turn = TurnToLeave(place, count <= fairShare, newest <= few);
    const std::tuple rank(turn, clients.size() - excess, isKept, place.use, isPlayer ? -age : age);
    if (best && *best <= rank) continue;
    best = rank;
    leaver = client;
  }
  return leaver;
}

// Returns whether the next client of a full server should wait. It would replace a client whose request may have
// arrived but is not read yet, because a listener accepts many connections in one turn of its loop.
template <class Clients, class PlaceOf>
bool MustNextWait(Clients& clients, Place::Clock::time_point turn, PlaceOf placeOf) {
  constexpr std::chrono::milliseconds TimeToBeHeard{5};
  constexpr uint64_t Anybody = 0;
  const auto leaver = ChooseLeaver(clients, Anybody, placeOf);
  if (leaver == clients.end()) return false;
  const Place place = placeOf(*leaver);
  return place.use == Place::Use::Silent && place.since + TimeToBeHeard > turn;
}

// Returns whether there is a place for a new client. On a full server, another one is dropped for it.
template <class Clients, class PlaceOf>
bool MakeRoom(Clients& clients, bool isFull, uint64_t newcomer, PlaceOf placeOf) {
  if (!isFull) return true;
  const auto leaver = ChooseLeaver(clients, newcomer, placeOf);
  if (leaver == clients.end()) return false;
  clients.erase(leaver);
  return true;
}

} // namespace orva::net
