// libFuzzer calls this with a damaged Matroska, MP4, FLV, AVI or MPEG file. See run.sh.
#include "engine/repair/structure.h"
#include "tests/files/fuzz/input.h"

using namespace orva;
using namespace orva::repair;

extern "C" int LLVMFuzzerInitialize(int*, char***) { return test::LimitLibav(); }

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  const auto bytes = source::FileBytes::Open({test::WriteInput("input", data, size)});
  for (const auto mend : {MendMatroska, MendMp4, MendFlv, MendAvi, MendProgramStream}) {
    std::vector<source::Patch> patches = bytes ? mend(*bytes) : std::vector<source::Patch>();
    if (patches.empty()) continue;
    uint64_t end = 0;
    for (const source::Patch& patch : patches) {
      if (patch.start < end || patch.end < patch.start || patch.end > size) abort();
      end = patch.end;
    }
    bytes->Mend(std::move(patches));
    std::vector<uint8_t> part(1 << 16);
    for (uint64_t at = 0; at < bytes->Size() && at < 16 * part.size();) {
      const size_t count = bytes->Read(at, part);
      if (!count) abort();
      at += count;
    }
    break;
  }
  return 0;
}
