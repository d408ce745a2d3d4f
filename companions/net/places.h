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
  enum class Use {
    None,   // its client leaves first
    Answer, // the client waits for one, and leaves only for an address that has fewer places
    Stream  // the client stays
  } use;
  std::string_view address;
  std::chrono::steady_clock::time_point since = {}; // of equals the first one leaves
};

// Chooses who leaves a full server for a newcomer: somebody from the address that has the most places. The result is
// the end of the list when nobody has to. `placeOf` returns the place of an element.
template <class Clients, class PlaceOf>
auto ChooseLeaver(const Clients& clients, std::string_view newcomer, PlaceOf placeOf) {
  std::unordered_map<std::string_view, size_t> counts;
  for (const auto& client : clients) ++counts[placeOf(client).address];
  const size_t newcomers = counts[newcomer] + 1;
  auto leaver = clients.end();
  std::optional<std::tuple<size_t, Place::Use, std::chrono::steady_clock::time_point>> best;
  for (auto client = clients.begin(); client != clients.end(); ++client) {
    const Place place = placeOf(*client);
    const size_t count = counts[place.address];
    if (place.use == Place::Use::Stream || (place.use == Place::Use::Answer && count <= newcomers)) continue;
    const std::tuple rank(clients.size() - count, place.use, place.since);
    if (best && *best <= rank) continue;
    best = rank;
    leaver = client;
  }
  return leaver;
}

} // namespace orva::net
