// Servers give out their places so that no peer can keep the others out, or take the descriptors that the host needs
// for its files.
#pragma once

#include <chrono>
#include <optional>
#include <string>
#include <string_view>
#include <tuple>
#include <unordered_map>

namespace orva::net {

// Returns whether a server with so many connections should take no more: it has the most that it may have, or the
// process has few descriptors left. RLIMIT_NOFILE sets their number.
bool IsFull(size_t connections, size_t most);

struct Place {
  using Clock = std::chrono::steady_clock;
  enum class Use {
    None,   // its client leaves first
    Answer, // the client waits for one, and leaves only for an address that has fewer places
    Stream  // the client plays, and leaves only for an address that has far fewer
  } use;
  std::string_view address;
  Clock::time_point since = {}; // of equals the first one leaves, but of players the last
};

// Returns whether somebody may be sent away for a newcomer. `count` and `newcomers` are how many places their addresses
// have.
bool MayLeave(const Place& place, size_t count, std::string_view newcomer, size_t newcomers);

// Chooses who leaves a full server for a newcomer: somebody from the address that has the most places, and a player
// only when all others stay. The result is the end of the list when nobody has to. `placeOf` returns the place of an
// element.
template <class Clients, class PlaceOf>
auto ChooseLeaver(Clients& clients, std::string_view newcomer, PlaceOf placeOf) {
  std::unordered_map<std::string_view, size_t> counts;
  for (auto& client : clients) ++counts[placeOf(client).address];
  const size_t newcomers = counts[newcomer] + 1;
  auto leaver = clients.end();
  std::optional<std::tuple<bool, size_t, Place::Use, Place::Clock::duration>> best;
  for (auto client = clients.begin(); client != clients.end(); ++client) {
    const Place place = placeOf(*client);
    const size_t count = counts[place.address];
    if (!MayLeave(place, count, newcomer, newcomers)) continue;
    const bool isPlayer = place.use == Place::Use::Stream;
    const Place::Clock::duration age = place.since.time_since_epoch();
    const std::tuple rank(isPlayer, clients.size() - count, place.use, isPlayer ? -age : age);
    if (best && *best <= rank) continue;
    best = rank;
    leaver = client;
  }
  return leaver;
}

// Returns whether there is a place for a newcomer, once somebody has left a full server for it.
template <class Clients, class PlaceOf>
bool MakeRoom(Clients& clients, bool isFull, std::string_view newcomer, PlaceOf placeOf) {
  if (!isFull) return true;
  const auto leaver = ChooseLeaver(clients, newcomer, placeOf);
  if (leaver == clients.end()) return false;
  clients.erase(leaver);
  return true;
}

} // namespace orva::net
