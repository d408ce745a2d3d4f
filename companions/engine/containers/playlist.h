// The list of an HLS record, and the names of its pieces. The list only grows, a line at a time, so that it is whole at
// every moment and costs the same after a week as after a minute.
#pragma once

#include "companions/engine/containers/container.h"
#include "platform/output_file.h"

#include <filesystem>

namespace orva::containers {

// Where the pieces go and what they are called: "<folder>/<stem>_<number>.ts".
struct PiecePlace {
  // An empty `folder` is the playlist's own, a relative one lies below it. An empty `stem` is the playlist's.
  PiecePlace(const std::string& playlist, const std::string& folder, const std::string& stem);

  std::filesystem::path folder;
  std::string stem;
  std::string listedFolder; // as seen from the playlist
};

class Playlist {
 public:
  Playlist(platform::OutputFile file, PiecePlace place) : file(std::move(file)), place(std::move(place)) {}

  bool Begin();
  platform::OutputFile OpenPiece(); // under the next free number; not open when that fails
  bool ListPiece(int64_t duration); // the one opened last, now that it is complete
  bool Finish();
  platform::OutputFile& File() { return file; }

 private:
  bool WriteHead();
  bool Append(const std::string& lines);

  platform::OutputFile file;
  const PiecePlace place;
  std::string pieceName;
  uint64_t nextNumber = 0, size = 0;
  int64_t longestSeconds = 3; // players expect it not to change: the usual pieces, of a little over 2 s, stay below it
};

} // namespace orva::containers
