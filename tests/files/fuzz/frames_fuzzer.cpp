// libFuzzer calls this with parameter sets and frames of H.264, or of H.265 after a first byte that is odd. See run.sh.
#include "companions/engine/syntax/frame_check.h"
#include "companions/engine/syntax/h264_syntax.h"
#include "companions/engine/syntax/h265_references.h"

using namespace orva;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  if (!size) return 0;
  const bool isH265 = data[0] & 1;
  const Bytes frames(data + 1, size - 1);
  (void)(isH265 ? CheckH265Frames() : CheckH264Frames())->Look(frames);
  if (isH265) {
    std::vector<uint8_t> frame(frames.begin(), frames.end());
    h265::References references;
    (void)references.AreThere(frame);
    references.ForgetLost(frame);
  } else {
    (void)h264::ReadRecoveryCount(frames);
  }
  return 0;
}
