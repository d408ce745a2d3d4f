// This fuzzes the messages of the NDI layer. What a parser accepts must be what its writer makes, and safe to compute
// with.
#include "engine/api/color_space.h"
#include "engine/network/ndi/messages.h"

#include <cstdlib>

using namespace orva;

namespace {

void Require(bool holds) {
  if (!holds) std::abort();
}

void CheckFormat(std::string_view payload, ndi::Form form) {
  const std::optional<ndi::Format> format = ndi::ParseFormat(payload, form);
  if (!format) return;
  Require(Encode(*format) == payload);
  Require(!format->audioTracks || format->pcm.FrameBytes());
  Require(!format->width || (int(format->rateNumerator) > 0 && int(format->rateDenominator) > 0));
  const size_t frameBytes = FrameBytes(format->videoCode, format->width, format->height);
  Require(frameBytes <= ndi::MaxFrameBytes && (frameBytes != 0) == (format->width && form == ndi::Form::Raw));
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  const std::string_view bytes(reinterpret_cast<const char*>(data), size);
  if (const auto header = ndi::ParseHeader(bytes)) {
    std::string written;
    AppendHeader(written, *header);
    Require(bytes.starts_with(written) && header->size <= ndi::MaxFrameBytes && header->dts >= 0);
  }
  if (const auto offer = ndi::ParseOffer(bytes)) Require(Encode(*offer) == bytes);
  if (const auto ptz = ndi::ParsePtz(bytes)) Require(ndi::Encode(*ptz) == bytes);
  if (const auto property = ndi::ParseProperty(bytes)) Require(Encode(*property) == bytes);
  for (const ndi::Form form : {ndi::Form::Raw, ndi::Form::Compressed}) CheckFormat(bytes, form);
  return 0;
}
