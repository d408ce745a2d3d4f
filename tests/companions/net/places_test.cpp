// This tests who has to leave a full server for a newcomer.
#include "companions/net/places.h"
#include "companions/net/endpoint.h"

#include <set>
#include <vector>

#include <gtest/gtest.h>

namespace orva::net {
namespace {

using namespace std::literals;
using enum Place::Use;

TEST(Places, AreSharedByAddress) {
  const Place::Clock::time_point now = Place::Clock::now(), earlier = now - 1min, earliest = now - 1h;
  constexpr int Nobody = -1;
  const auto flood = [&](Place::Use use, std::vector<Place> others) { // of "f", which comes last
    others.insert(others.end(), 20, {use, 'f', earlier});
    return others;
  };
  const struct {
    const char* what;
    std::vector<Place> places;
    char newcomer;
    int leaver;
  } cases[] = {
      {"the one that has been silent for longest", {{Silent, 'a', earlier}, {Silent, 'b', earliest}}, 'n', 1},
      {"one that has sent nothing, however old the others are",
       {{None, 'a', earliest}, {Silent, 'b', earlier}},
       'n',
       1},
      {"one that has come only now may be about to ask",
       {{None, 'a', earlier}, {None, 'b', earliest}, {None, 'c', now}, {Silent, 'd', now}},
       'n',
       1},
      {"most have sent nothing, and one has asked",
       {{Silent, 'a', now}, {Silent, 'b', now}, {None, 'c', earlier}},
       'n',
       0},
      {"a browser has many connections",
       {{Silent, 'n', now}, {None, 'n', now}, {None, 'n', now}, {None, 'a', now}},
       'n',
       1},
      {"an idle one, however many others play", {{Stream, 'a'}, {Stream, 'a'}, {None, 'b', earlier}}, 'n', 2},
      {"its own address is the flood", flood(None, {{Silent, 'a', now}}), 'f', 1},
      {"another address is the flood", flood(None, {{Silent, 'a', earliest}}), 'n', 1},
      {"a flood of players, and somebody is about to ask", flood(Stream, {{None, 'a', now}}), 'n', 1},
      {"a flood of players, and somebody is idle", flood(Stream, {{None, 'a', earlier}}), 'n', 0},
      {"the flood wants more, and somebody else is about to ask", flood(Answer, {{None, 'a', now}}), 'f', Nobody},
      {"those who wait for answers have no more than it", {{Answer, 'a'}, {Answer, 'b'}}, 'n', Nobody},
      {"one address has most answers due", {{Answer, 'a', earlier}, {Answer, 'b'}, {Answer, 'a', earliest}}, 'n', 2},
      {"all play, and share fairly", {{Stream, 'a'}, {Stream, 'a'}, {Stream, 'a'}, {Stream, 'a'}}, 'n', Nobody},
      {"one address has nearly all; its newest player leaves",
       {{Stream, 'a', earliest}, {Stream, 'b'}, {Stream, 'a'}, {Stream, 'a'}, {Stream, 'a', now}, {Stream, 'a'}},
       'n',
       4}};
  for (const auto& [what, places, newcomer, leaver] : cases) {
    const auto chosen = ChooseLeaver(places, uint64_t(newcomer), [](const Place& place) { return place; });
    EXPECT_EQ(chosen == places.end() ? Nobody : int(chosen - places.begin()), leaver) << what;
  }
}

TEST(Places, BelongToAnAddressOrToAnIpv6Network) {
  EXPECT_EQ(OwnerOf("2001:db8::1"), OwnerOf("2001:db8:0:0:ffff:ffff:ffff:ffff"));
  EXPECT_EQ(OwnerOf("::ffff:192.0.2.1"), OwnerOf("192.0.2.1"));
  const std::string others[] = {"2001:db8::1", "2001:db8:0:1::1", "fe80::1%lo", "192.0.2.1", "192.0.2.2", "::1"};
  std::set<uint64_t> owners;
  for (const std::string& address : others) owners.insert(OwnerOf(address));
  EXPECT_EQ(owners.size(), std::size(others));
}

TEST(Addresses, InternalOnesAreThoseThatOutsidersCannotReach) {
  for (const char* address :
       {"127.0.0.1", "0.0.0.0", "10.1.2.3", "172.16.0.1", "172.31.255.255", "192.168.1.1", "169.254.169.254",
        "100.64.0.1", "::1", "::", "fd00::1", "fe80::1%eth0", "::ffff:10.0.0.1", "64:ff9b::127.0.0.1", "no address"})
    EXPECT_TRUE(IsInternal(address)) << address;
  for (const char* address : {"11.0.0.1", "172.15.0.1", "172.32.0.1", "192.167.1.1", "100.128.0.1", "203.0.113.1",
                              "2001:db8::1", "::ffff:8.8.8.8", "64:ff9b::8.8.8.8", "::2"})
    EXPECT_FALSE(IsInternal(address)) << address;
}

} // namespace
} // namespace orva::net
