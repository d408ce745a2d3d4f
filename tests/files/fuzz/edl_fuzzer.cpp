// libFuzzer calls this with an edit decision list. Its only source is clip.mp4, and its output always the same file.
// See run.sh.
#include "files/editing/edl.h"
#include "tests/files/fuzz/input.h"

using namespace orva;

extern "C" int LLVMFuzzerInitialize(int*, char***) { return test::LimitLibav(); }

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  static const test::TemporaryDirectory directory;
  // Of two equal keys the first holds.
  const std::string list = "[OUTLINE]\nOUTPUT.FILE.NAME=" + directory.File("out.mp4") + "\n";
  (void)editing::MergeByEdl(directory.Write("list.edl", list + test::WithoutSlashes(data, size)),
                            editing::Progress(nullptr));
  if (directory.Names().size() > 2) abort(); // something is left behind
  return 0;
}
