#pragma once

#include "engine/api/picture_tags.h"
#include "engine/origin_tags.h"

#include <string>

struct AVFormatContext;
struct AVFrame;
struct AVStream;

namespace orva::source {

PictureTags ReadPictureTags(const AVStream& stream);
// Adds what the codec says where the container says nothing.
void CompletePictureTags(const AVFrame& frame, PictureTags& tags);

OriginTags ReadOriginTags(const AVFormatContext& context); // without the languages
std::string ReadLanguage(const AVStream& stream);          // empty: not known

} // namespace orva::source
