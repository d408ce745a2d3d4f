#include "broadcast/client/rgb_for_host.h"

#include "engine/api/images.h"

#include <vector>

namespace orva::client {
namespace {

// These buffers are freed with their connection, because the threads that deliver frames end with it.
thread_local std::vector<uint8_t> copy;
thread_local FrameConverter converter;

FrameView InLibrary(const NetworkFormat& format, std::span<uint8_t> frame) {
  return PackedFrame{format.ColorSpace(), format.width, format.height, frame.data()}.Planes();
}

FrameView ForHost(const NetworkFormat& format) {
  copy.resize(FrameBytes(format.videoCodec, format.width, format.height));
  return PlanesInMemory(format.videoCodec, format.width, format.height, copy.data());
}

} // namespace

void RgbForHost::SetFormat(const NetworkFormat& newFormat) {
  const std::lock_guard guard(lock);
  format = newFormat;
}

// A thread that was held up in a slow callback may come back with a frame of the previous connection.
std::optional<NetworkFormat> RgbForHost::RgbFormatOf(std::span<uint8_t> frame) const {
  const std::lock_guard guard(lock);
  const bool fits = frame.size() == FrameBytes(format.ColorSpace(), format.width, format.height);
  return fits && IsPackedRgb(format.ColorSpace()) ? std::optional(format) : std::nullopt;
}

uint8_t* RgbForHost::Lend(std::span<uint8_t> frame) const {
  const std::optional<NetworkFormat> rgb = RgbFormatOf(frame);
  return rgb && converter.Convert(InLibrary(*rgb, frame), ForHost(*rgb)) ? copy.data() : frame.data();
}

void RgbForHost::TakeBack(std::span<uint8_t> frame) const {
  if (const std::optional<NetworkFormat> rgb = RgbFormatOf(frame))
    converter.Convert(ForHost(*rgb), InLibrary(*rgb, frame));
}

} // namespace orva::client
