// This tests whom a server lets in.
#include "companions/net/places.h"
#include "companions/net/endpoint.h"

#include <list>
#include <set>

#include <gtest/gtest.h>

namespace orva::net {
namespace {

// Takes as many places as one address gets.
size_t Fill(Places& places, const std::string& address, std::list<Place>& taken) {
  // The list holds on to the places, so they stay taken until it is cleared. Only those added by
  // this call are counted.
  const size_t before = taken.size();
  while (Place place = places.Take(address)) taken.push_back(std::move(place));
  return taken.size() - before;
}

TEST(Places, TheLastQuarterIsForAddressesWithFew) {
  constexpr size_t Most = 160, ThreeQuarters = 120;
  std::list<Place> flood, others;
  {
    // This scope ends before the lists do, so that places are given back after their owner is
    // gone.
    Places places(Most);
    EXPECT_EQ(Fill(places, "192.0.2.1", flood), ThreeQuarters);
    // Of 160 places 40 are left. The second address gets some of them, but not all.
    const size_t share = Fill(places, "192.0.2.2", others);
    EXPECT_GT(share, 6u) << "a browser";
    EXPECT_LT(share, Most - ThreeQuarters);
    while (flood.size() + others.size() < Most) {
      // The growing size of the list gives every newcomer an address of its own.
      const std::string newcomer = "198.51.100." + std::to_string(others.size());
      others.push_back(places.Take(newcomer));
      ASSERT_TRUE(others.back()) << newcomer;
    }
    EXPECT_FALSE(places.Take("203.0.113.1")) << "all places are taken";
    // One place is free now. The address that holds 120 must not get it, but a new one may.
    others.pop_back();
    EXPECT_FALSE(places.Take("192.0.2.1"));
    EXPECT_TRUE(places.Take("203.0.113.1"));
    flood.clear();
    // The others still hold 39, so this address gets 120 - 39 = 81: places held by others count
    // towards the three quarters.
    EXPECT_EQ(Fill(places, "192.0.2.1", flood), ThreeQuarters - others.size());
  }
  flood.clear(); // clients may outlive their server
}

TEST(Places, BelongToAnAddressOrToAnIpv6Network) {
  EXPECT_EQ(OwnerOf("2001:db8::1"), OwnerOf("2001:db8:0:0:ffff:ffff:ffff:ffff"));
  EXPECT_EQ(OwnerOf("::ffff:192.0.2.1"), OwnerOf("192.0.2.1"));
  // The first two differ in the fourth group, which is still part of the network, so they have
  // different owners.
  const std::string others[] = {"2001:db8::1", "2001:db8:0:1::1", "fe80::1%lo", "192.0.2.1", "192.0.2.2", "::1"};
  std::set<uint64_t> owners;
  for (const std::string& address : others) owners.insert(OwnerOf(address));
  EXPECT_EQ(owners.size(), std::size(others));
}

TEST(Addresses, InternalOnesAreThoseThatOutsidersCannotReach) {
  // An IPv4 address inside an IPv6 one is judged by itself, and text that is no address counts as
  // internal.
  for (const char* address :
       {"127.0.0.1", "0.0.0.0", "10.1.2.3", "172.16.0.1", "172.31.255.255", "192.168.1.1", "169.254.169.254",
        "100.64.0.1", "::1", "::", "fd00::1", "fe80::1%eth0", "::ffff:10.0.0.1", "64:ff9b::127.0.0.1", "no address"})
    EXPECT_TRUE(IsInternal(address)) << address;
  for (const char* address : {"11.0.0.1", "172.15.0.1", "172.32.0.1", "192.167.1.1", "100.128.0.1", "203.0.113.1",
                              "2001:db8::1", "::ffff:8.8.8.8", "64:ff9b::8.8.8.8", "::2"})
    EXPECT_FALSE(IsInternal(address)) << address;
}

TEST(Addresses, OneThatAHostNamesMayLeadElsewhereFromHere) {
  using Pair = std::pair<const char*, const char*>;
  for (const auto& [address, peer] :
       {Pair("127.0.0.1", "192.168.1.1"), Pair("localhost", "fe80::1"), Pair("fe80::1", "192.168.1.1"),
        Pair("169.254.1.1", "10.0.0.1"), Pair("10.0.0.1", "2001:db8::1")})
    EXPECT_TRUE(LiesBehind(address, peer)) << address;
  for (const auto& [address, peer] : {Pair("127.0.0.1", "127.0.0.1"), Pair("192.168.1.1", "10.0.0.1"),
                                      Pair("203.0.113.1", "10.0.0.1"), Pair("camera", "203.0.113.1")})
    EXPECT_FALSE(LiesBehind(address, peer)) << address;
}

} // namespace
} // namespace orva::net
