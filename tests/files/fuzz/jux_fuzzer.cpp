// libFuzzer calls this with a .JUX recording, or with the database that lists them. See run.sh.
#include "engine/api/file_tracks.h"
#include "engine/records/records.h"
#include "tests/files/fuzz/input.h"

using namespace orva;

// Sorts the inputs by their first bytes: a database is listed, up to 20 entries, and each number
// looked up, while anything else is opened as a recording, asked for its lengths and read to the
// end of its video and audio.
extern "C" int LLVMFuzzerInitialize(int*, char***) { return test::LimitLibav(); }

static void ListRecordings(const std::string& database) {
  TYJUX_OPEN_FILE_INFO_DATABASE(database.c_str());
  if (!AwaitFileInfoDatabase()) return;
  constexpr uint32_t Enough = 20;
  for (uint32_t index = 0; index < Enough; ++index) {
    const auto entry = TYJUX_ENUM_FILE_INFO_LIST(index, 0, INT64_MAX);
    if (!entry) break;
    (void)FindRecordEntry(entry->number);
  }
  TYJUX_CLOSE_FILE_INFO_DATABASE();
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  constexpr std::string_view DatabaseMark = "SQLite format 3";
  if (std::string_view(reinterpret_cast<const char*>(data), size).starts_with(DatabaseMark)) {
    ListRecordings(test::WriteInput("ORVA.DB3", data, size));
    return 0;
  }
  const auto file = FileTracks::Open({.path = test::WriteInput("1.JUX", data, size)});
  if (!file) return 0;
  for (const MediaLength kind : {MediaLength::Duration, MediaLength::VideoPackets}) (void)file->Length(kind);
  // A reader that is absent gives no packet and so ends its loop at once. One that exists must not
  // hand out a packet without data.
  for (const auto& reader : {file->ReadVideo(), file->ReadAudio()})
    while (const auto packet = reader ? reader->Read() : std::nullopt)
      if (packet->data.empty()) abort();
  return 0;
}
