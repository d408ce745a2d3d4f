// libFuzzer calls this with the media box of a recording that was never finished: a table of the tracks, then samples
// with the notes from which a repair rebuilds the index. See run.sh.
#include "engine/containers/sample_notes.h"
#include "engine/repair/stored_packets.h"
#include "tests/files/fuzz/input.h"

using namespace orva;
using namespace orva::containers;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  std::vector<uint8_t> box(data, data + size);
  // A note without the right check would be skipped.
  for (auto note = box.begin();; note += SampleNote::Mark.size()) {
    note = std::search(note, box.end(), SampleNote::Mark.begin(), SampleNote::Mark.end());
    if (size_t(box.end() - note) < SampleNote::Size) break;
    SealNote(std::span<uint8_t, SampleNote::Size>(note, SampleNote::Size), uint64_t(note - box.begin()));
  }
  constexpr uint8_t Head[] = {0, 0, 0, 0, 'm', 'd', 'a', 't'};
  box.insert(box.begin(), std::begin(Head), std::end(Head));
  const auto packets =
      repair::ReadNotedPackets(source::FileBytes::Open({test::WriteInput("input.mp4", box.data(), box.size())}));
  while (const auto packet = packets ? packets->Next() : std::nullopt)
    if (!packets->tracks[packet->track]) abort();
  return 0;
}
