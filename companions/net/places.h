// Servers give out their places so that no address can keep the others out, or take the descriptors that the host needs
// for its files.
#pragma once

#include <cstddef>
#include <memory>
#include <string>

namespace orva::net {

using Place = std::shared_ptr<const void>; // held for as long as any copy of it is

class Places {
 public:
  explicit Places(size_t most);
  // Returns null when a client from this numeric address is refused. A full server takes nobody, and one that is three
  // quarters full takes nobody from an address that has more than its share. `socket` is the client's, if it has one of
  // its own.
  Place Take(const std::string& address, int socket = 0);

 private:
  struct Taken;
  const size_t most;
  const std::shared_ptr<Taken> taken;
};

} // namespace orva::net
