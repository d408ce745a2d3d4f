// Offers services of the operating system that the C++ library lacks: program directory, local time, text forms, moves
// that never replace a file, the named block shared between processes. Any thread may use them.
#pragma once

#include <cstddef>
#include <cstdint>
#include <ctime>
#include <string>
#include <string_view>

namespace orva::platform {

std::string ProgramDirectory(); // where the host program is, without a slash at its end

tm LocalTimeAt(time_t time); // in the zone that the system has now
struct LocalTime {
  uint16_t year, month, day, hour, minute, second, millisecond;
};
LocalTime ReadLocalTime();
uint64_t LocalFileTime(); // local wall-clock time in 100 ns units since 1601

std::string Utf8(std::u16string_view text);
std::u16string Utf16(std::string_view text); // invalid bytes become U+FFFD

// Returns false when the target exists or the move fails; the file then keeps its name.
bool MoveFileWithoutReplacing(const std::string& from, const std::string& to);

// Puts /dev/null in place of each standard stream that the host has closed. It may still print there, and a file or
// socket of ours would get the text.
void FillStandardStreams();

void WriteDebuggerOutput(const char* line); // standard error, silent unless ORVA_LOG is set

// A shared block is memory under a name, shared by all processes that open it. The first live user creates and zeroes
// it.
class SharedBlock {
 public:
  SharedBlock() = default;
  SharedBlock(const SharedBlock&) = delete;
  SharedBlock& operator=(const SharedBlock&) = delete;
  ~SharedBlock() { Close(); }
  // Returns false also when the memory can't be reserved, other users keep a smaller block, or one holds its lock
  // alone.
  bool Open(const std::string& name, size_t bytes, bool mustExist = false);
  void Close();
  bool Claim();          // one user at a time has this, until it closes the block or its process ends
  bool CloseAndRemove(); // the last user also frees the name, and gets true
  void* Data() const { return data; }

 private:
  std::string objectName;
  void* data = nullptr;
  size_t size = 0;
  int lockFile = -1;
};

} // namespace orva::platform
