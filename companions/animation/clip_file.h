// Reads a clip file; docs/formats/clips.md describes the format. The file is outside input: its sizes are bounded.
#pragma once

#include "companions/animation/sprite.h"

#include <string>

namespace orva::animation {

enum Result : uint32_t { Done = 0, Unreadable = 0x8001, BadArgument = 0x8003, BadClip = 0x8005 };

struct ClipFile {
  uint32_t colorSpace = 0, width = 0, height = 0, frames = 0;
  uint32_t background = 0; // 0xRRGGBB
  std::vector<Sprite> sprites;
};

Result ReadClipFile(const std::string& path, ClipFile* clip); // logs why it fails

bool IsTransform(const Transform& transform);
inline bool IsAlpha(float alpha) { return alpha >= 0 && alpha <= 1; }
bool IsStyle(const Style& style);

} // namespace orva::animation
