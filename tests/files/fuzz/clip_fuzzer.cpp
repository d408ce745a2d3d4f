// libFuzzer calls this with an animation clip. See run.sh.
#include "companions/animation/clip_file.h"
#include "tests/files/fuzz/input.h"

using namespace orva;

// Writes the input to a file and reads it as a clip. A refusal is fine, but an accepted clip
// without a size, frames or sprites, or with an unknown style, aborts the process.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  const std::string text = test::WithoutSlashes(data, size);
  animation::ClipFile clip;
  const std::string path = test::WriteInput("clip.ini", reinterpret_cast<const uint8_t*>(text.data()), size);
  if (animation::ReadClipFile(path, &clip) != animation::Done) return 0;
  if (!clip.width || !clip.height || !clip.frames || clip.sprites.empty()) abort();
  for (const animation::Sprite& sprite : clip.sprites)
    if (!IsStyle(sprite.style)) abort();
  return 0;
}
