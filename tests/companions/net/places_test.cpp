// This tests who has to leave a full server for a newcomer.
#include "companions/net/places.h"

#include <vector>

#include <gtest/gtest.h>

namespace orva::net {
namespace {

using namespace std::literals;
using enum Place::Use;

TEST(Places, AreSharedByAddress) {
  const Place::Clock::time_point now = Place::Clock::now(), earlier = now - 1min, earliest = now - 1h;
  constexpr int Nobody = -1;
  const struct {
    const char* what;
    std::vector<Place> places;
    int leaver; // for a newcomer from "n"
  } cases[] = {
      {"the one that has been silent for longest", {{None, "a", earlier}, {None, "b", earliest}}, 1},
      {"an idle one, however many others play", {{Stream, "a"}, {Stream, "a"}, {None, "b", earlier}}, 2},
      {"its own address is the flood", {{None, "n", now}, {None, "n", earlier}, {None, "a", now}}, 1},
      {"somebody else is about to ask", {{Answer, "n"}, {Answer, "n"}, {None, "a", now}}, Nobody},
      {"those who wait for answers have no more than it", {{Answer, "a"}, {Answer, "b"}}, Nobody},
      {"one address has most answers due", {{Answer, "a", earlier}, {Answer, "b"}, {Answer, "a", earliest}}, 2},
      {"all play, and share fairly", {{Stream, "a"}, {Stream, "a"}, {Stream, "a"}, {Stream, "a"}}, Nobody},
      {"one address has nearly all; its newest player leaves",
       {{Stream, "a", earliest}, {Stream, "b"}, {Stream, "a"}, {Stream, "a"}, {Stream, "a", now}, {Stream, "a"}},
       4}};
  for (const auto& [what, places, leaver] : cases) {
    const auto chosen = ChooseLeaver(places, "n", [](const Place& place) { return place; });
    EXPECT_EQ(chosen == places.end() ? Nobody : int(chosen - places.begin()), leaver) << what;
  }
}

} // namespace
} // namespace orva::net
