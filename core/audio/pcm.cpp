#include "core/audio/pcm.h"

#include "core/api/failure.h"
#include "core/api/status.h"

#include <algorithm>

namespace orva {

bool IsPcmFormat(const PcmFormat& format) {
  constexpr uint32_t MostChannels = 64; // the engine has fewer, but the same samples and rates
  return format.channels >= 1 && format.channels <= MostChannels &&
         PcmFormat{1, format.bitsPerSample, format.sampleRate}.IsValid();
}

void PcmStore::Append(PcmBytes pcm, const PcmFormat& format) {
  constexpr size_t MostBytes = 256 << 20;
  const size_t second = BytesPerSecond(format);
  while (Held().size() > std::max(MostBytes, second)) DropFirst(second);
  if (first >= Held().size()) { // Moving the rest to the front costs no more than using the audio before it did.
    bytes.erase(bytes.begin(), bytes.begin() + ptrdiff_t(first));
    first = 0;
  }
  bytes.reserve(second);
  bytes.insert(bytes.end(), pcm.begin(), pcm.end());
}

void PcmStore::RepeatLast(size_t length) {
  bytes.resize(bytes.size() + length);
  std::copy_n(bytes.end() - ptrdiff_t(2 * length), length, bytes.end() - ptrdiff_t(length));
}

Status PcmConverter::Convert(PcmBytes* pcm, const PcmFormat& from, const PcmFormat& to) {
  if (from == to) return status::Success;
  if (!IsPcmFormat(from))
    return Fail(status::InvalidArgument, "%u channels of %u bits at %u Hz are no PCM format", from.channels,
                from.bitsPerSample, from.sampleRate);
  const uint64_t sourceFrames = pcm->size() / from.FrameBytes();
  const uint64_t scaled = sourceFrames * to.sampleRate + remainder;
  const uint64_t frames = scaled / from.sampleRate;
  if (!sourceFrames || frames * to.FrameBytes() > INT32_MAX)
    return Fail(status::InvalidArgument, "%u bytes of PCM are less than one sample of each channel, or too many",
                pcm->size());

  uint32_t length = uint32_t(frames) * to.FrameBytes();
  converted.reserve(BytesPerSecond(to));
  converted.resize(length);
  if (length) {
    // With the two counts in place of the rates, the resampler makes exactly as many frames as are due.
    const PcmFormat counted = {from.channels, from.bitsPerSample, uint32_t(sourceFrames)};
    const PcmFormat due = {to.channels, to.bitsPerSample, uint32_t(frames)};
    if (const Status failure =
            ResampleAudio(pcm->data(), uint32_t(pcm->size()), counted, converted.data(), &length, due))
      return failure;
  }
  remainder = scaled % from.sampleRate;
  *pcm = converted;
  return status::Success;
}

} // namespace orva
