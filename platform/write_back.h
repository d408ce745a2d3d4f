// A WriteBack follows what was written to a file until the disk has stored it. The system takes writes at once, and
// tells of a disk that has failed to store them only those who ask.
#pragma once

#include <chrono>
#include <cstdint>
#include <span>
#include <vector>

namespace orva::platform {

class WriteBack {
 public:
  explicit WriteBack(int file);

  // Has the disk begin with what was written, a step at a time, so that Finish is short. It waits for the step before.
  void Add(uint64_t position, std::span<const uint8_t> bytes);
  void Cut(uint64_t size); // the file was truncated
  // A write has failed. NFS may have told so what became of those before.
  void NoteRefusal(int error) {
    if (keepsBytes) failure = error;
  }
  bool HasFailed() const { return failure; }
  // Returns 0 once the disk has all, or why not, as errno does. After a failure it first writes again what was lost.
  int Finish();
  int Loss() const { return loss; } // why data is lost for good; 0: none is

 private:
  struct Piece {
    uint64_t at;
    size_t begin, size; // within `bytes`
  };
  struct Step {
    std::vector<Piece> pieces;
    std::vector<uint8_t> bytes;
    uint64_t size = 0;
  };

  void BeginStep();
  bool WriteAgain(const Step& step) const;

  int file;
  // A network share that was away takes the bytes once it is back. A disk of this machine hardly ever does.
  bool keepsBytes;
  Step latest, storing; // what comes now, and what the disk is busy with
  std::chrono::steady_clock::time_point began = std::chrono::steady_clock::now();
  int failure = 0, loss = 0;
};

} // namespace orva::platform
