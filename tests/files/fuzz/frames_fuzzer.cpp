// libFuzzer calls this with parameter sets and frames of H.264 or H.265. See run.sh.
#include "engine/api/color_space.h"
#include "engine/syntax/h264_restart.h"
#include "engine/syntax/stream_parser.h"

using namespace orva;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  const Bytes frames(data, size);
  (void)ParseVideoParams(frames);
  for (const uint32_t codec : {color::H264, color::H265}) (void)FindReorderDepth(codec, frames);
  (void)IsH264BFrame(frames);
  h264::Restart restart;
  for (const bool isLeftOut : {false, true, false}) {
    StoredPacket packet = {.data = frames};
    restart.Rewrite(packet, isLeftOut);
  }
  return 0;
}
