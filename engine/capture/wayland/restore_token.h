// The portal gives a token with each session. A program that presents it the next time gets the same screen without a
// dialog, and a new token.
#pragma once

#include "platform/interruption.h"

#include <string>

namespace orva::wayland {

// It is kept for each user and each host program, in a file that only the user can read. Since a token is good for one
// session, several processes of a program take turns: each has it for as long as the object lives.
class RestoreToken {
 public:
  explicit RestoreToken(const platform::Interruption& stop); // waits for its turn, but not once it is stopped
  RestoreToken(const RestoreToken&) = delete;
  RestoreToken& operator=(const RestoreToken&) = delete;
  ~RestoreToken();

  std::string Read() const; // empty: there is none
  void Keep(const std::string& token) const;

 private:
  int turn = -1; // the file that the process locks
};

} // namespace orva::wayland
