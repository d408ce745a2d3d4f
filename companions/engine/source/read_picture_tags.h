#pragma once

#include "companions/engine/picture_tags.h"

#include <array>

struct AVFrame;
struct AVStream;

namespace orva::source {

PictureTags ReadPictureTags(const AVStream& stream);
// Adds what the codec says where the container says nothing.
void CompletePictureTags(const AVFrame& frame, PictureTags& tags);

} // namespace orva::source
