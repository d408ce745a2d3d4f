// libFuzzer calls this with parameter sets and frames of H.264, of H.265 after a first byte that is odd, or of AV1
// after a 2. See run.sh.
#include "engine/repair/reference_count.h"
#include "engine/syntax/av1_references.h"
#include "engine/syntax/frame_check.h"
#include "engine/syntax/h265_references.h"

using namespace orva;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  if (!size) return 0;
  const bool isH265 = data[0] & 1;
  const Bytes frames(data + 1, size - 1);
  if (data[0] == 2) {
    av1::References references;
    (void)references.AreThere(frames);
  } else if (isH265) {
    (void)CheckH265Frames()->Look(frames);
    std::vector<uint8_t> frame(frames.begin(), frames.end());
    h265::References references;
    (void)references.AreThere(frame);
    references.ForgetLost(frame);
  } else {
    (void)repair::ReferenceCount().MissingBefore(frames);
    (void)h264::ReadRecoveryCount(frames);
  }
  return 0;
}
