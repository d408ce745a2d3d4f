#include "engine/containers/segmented_output.h"

#include <utility>

namespace orva::containers {

SegmentedOutput::SegmentedOutput(platform::OutputFile list, const SegmentLocation& location,
                                 const std::string& password, Check check, Store store)
    : check(std::move(check)),
      store(std::move(store)),
      key(password.empty() ? std::nullopt : std::optional<SegmentKey>(std::in_place, password, location.stem)),
      playlist(std::move(list), location, key ? key->fileName : "") {
  this->check(playlist.Begin(), playlist.File());
}

void SegmentedOutput::Attach(ByteSink& bytes, const std::filesystem::path& keyDirectory) {
  output = &bytes;
  directory = keyDirectory;
  hasKey = !key || RetryBriefly([this] { return key->Write(directory); });
  if (key) output->EncryptSegments(SegmentCipher(*key));
}

// The key is written first, since no segment can be played without it. A segment that an interruption has left empty is
// used again.
bool SegmentedOutput::OpenSegment(int64_t time) {
  start = time;
  hasKey = hasKey || key->Write(directory);
  if (!check(hasKey, playlist.File())) return false;
  (void)playlist.Flush(); // the list gets free space before the segments do
  if (!output->File().IsOpen()) output->File() = playlist.OpenSegment();
  output->BeginSegment(playlist.ListedSegments());
  return check(output->File().IsOpen(), output->File());
}

// A segment is listed once it is complete, so its length is what a killed host loses.
bool SegmentedOutput::IsChangeDue(int64_t time, bool isEntryPoint) const {
  constexpr int64_t UsualLength = 2 * TicksPerSecond - 50 * TicksPerMillisecond,
                    LongestLength = 4 * TicksPerSecond + 250 * TicksPerMillisecond;
  return time - start >= (isEntryPoint ? UsualLength : LongestLength);
}

bool SegmentedOutput::ChangeSegment(int64_t time) { return EndSegment(time) && OpenSegment(time); }

bool SegmentedOutput::EndSegment(int64_t time) {
  platform::OutputFile& file = output->File();
  const bool isListed =
      check(output->EndSegment(), file) && store(file) && check(output->ContinueIn({}), file) &&
      check(playlist.ListSegment(time - start) || RetryBriefly([this] { return playlist.Flush(); }), playlist.File());
  if (isListed) (void)playlist.File().Sync(); // else a power cut would cost more than the segment that is being written
  return isListed;
}

bool SegmentedOutput::Resume(int64_t lastEnd, int64_t time) {
  const bool isListed = output->Size() ? EndSegment(lastEnd) : check(playlist.Flush(), playlist.File());
  if (!isListed || !OpenSegment(time)) return false;
  playlist.MarkGap();
  return true;
}

void SegmentedOutput::Finish(int64_t end) {
  platform::OutputFile& file = output->File();
  const bool hasLastSegment = file.IsOpen() && output->Size();
  if (hasLastSegment && !check(output->EndSegment(), file)) {
    output->Recover(); // The disk has no space for the last block, without which players refuse the segment.
    output->EndSegment();
  }
  if (!hasLastSegment && file.IsOpen()) playlist.RemoveSegment();
  if (hasLastSegment) store(file);
  check(file.Close(), file);
  if (hasLastSegment) (void)playlist.ListSegment(end - start);
  std::error_code ignored;
  if (key && IsEmpty()) std::filesystem::remove(directory / key->fileName, ignored);
  playlist.End();
}

} // namespace orva::containers
