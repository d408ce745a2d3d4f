// libFuzzer calls this with a damaged MP4 file. See run.sh.
#include "engine/repair/mp4_repair.h"
#include "tests/files/fuzz/input.h"

using namespace orva;

// Finds the patches that mend the boxes of a damaged MP4 file, and aborts unless they are in
// order, don't overlap, end within the input and, once applied, leave nothing more to patch.
extern "C" int LLVMFuzzerInitialize(int*, char***) { return test::LimitLibav(); }

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  const auto bytes = source::FileBytes::Open({test::WriteInput("input", data, size)});
  if (!bytes) return 0;
  repair::Mp4Boxes boxes = repair::FindMp4Boxes(*bytes);
  uint64_t end = 0;
  for (const source::Patch& patch : boxes.patches) {
    if (patch.start < end) abort();
    end = patch.start + patch.bytes.size();
    if (end > size) abort();
  }
  bytes->Mend(boxes.patches);
  if (!repair::FindMp4Boxes(*bytes).patches.empty()) abort();
  return 0;
}
