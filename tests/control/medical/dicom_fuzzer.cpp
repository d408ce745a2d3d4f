// libFuzzer calls this with a DICOM file, which it describes and renders.
#include "companions/medical/dicom_files.h"
#include "tests/files/fuzz/input.h"

using namespace orva;
using namespace orva::medical;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  const std::string path = test::WriteInput("input.dcm", data, size);
  std::string json;
  (void)ReadAttributes(path, CharacterSet::Unicode, &json);
  constexpr uint64_t MostPixels = 1 << 20; // more would only take time
  Image image;
  if (ReadImageSize(path, &image) != Result::Done || uint64_t(image.width) * image.height > MostPixels) return 0;
  for (const uint32_t frame : {0u, 1u})
    if (RenderFrame(path, frame, &image) == Result::Done &&
        image.pixels.size() != size_t(image.width) * image.height * 3)
      abort();
  return 0;
}
