#include "core/overlay/chroma_key.h"

#include "core/api/export.h"
#include "core/overlay/buffer_object.h"
#include "core/overlay/prepared_image.h"
#include "engine/api/color_space.h"
#include "platform/thread.h"

#include <algorithm>
#include <climits>
#include <mutex>
#include <system_error>
#include <thread>

namespace orva::overlay {
namespace {

struct PooledKeyer {
  std::mutex mutex; // It guards all members.
  // The index is the KeyKind, so that a host that changes between keys keeps the tables of each.
  BufferPainter painters[3];
  Layer layer;
  PreparedImage prepared;

  const Image& Render(const OverlayBuffer& buffer) {
    painters[int(KindOfKey(buffer.key.color))].Render(buffer, &layer);
    return layer.frames[0];
  }
};

// The pool is made at load, so that it outlives the host's own static objects, which may still key.
PooledKeyer pool[PooledKeyers];

bool RowsFit(const KeyedOutputs& outputs, int width) {
  const bool hasPlanes = outputs.alpha || outputs.y || outputs.cb || outputs.cr;
  const uint32_t rowBytes = outputs.bgra ? 4 * width : hasPlanes ? width : 0;
  return !outputs.stride || (outputs.stride >= rowBytes && outputs.stride <= INT_MAX);
}

// The image becomes the rows of the outputs from `top` on.
void WriteOutputs(const Image& image, const KeyedOutputs& outputs, int top) {
  const auto rowsOf = [&](uint8_t* output, int bytesPerPixel) {
    const int stride = outputs.stride ? int(outputs.stride) : image.Width() * bytesPerPixel;
    return Plane{output + ptrdiff_t(top) * stride, stride, image.Width(), image.Height()};
  };
  uint8_t* const planes[] = {outputs.y, outputs.cb, outputs.cr, outputs.alpha};
  for (size_t i = 0; i < image.planes.size(); ++i)
    if (planes[i]) CopyPlane(image.planes[i], rowsOf(planes[i], 1));
  if (outputs.bgra) WriteBgra(image, rowsOf(outputs.bgra, 4));
}

struct AV_CHROMAKEY_JOB_INFO {
  const OverlayBuffer& buffer;
  const KeyedOutputs& outputs;
  const std::optional<FramePlanes>& background;
  uint32_t bands;

  // The result is even, so that no two bands share a row of chroma. Band `bands` begins where the image ends.
  int TopOf(uint32_t band) const {
    return int(band == bands ? buffer.source.height : buffer.source.height * band / bands & ~1u);
  }
};

// A band is keyed together with some rows of its neighbours, because the smoothing would otherwise leave a seam between
// them.
void ChromaKeyBandWorker(const AV_CHROMAKEY_JOB_INFO& job, uint32_t band) {
  static_assert(KeyingReach % 2 == 0);
  const int top = job.TopOf(band), bottom = job.TopOf(band + 1);
  const int keyedTop = std::max(top - KeyingReach, 0);
  const int keyedBottom = std::min(bottom + KeyingReach, int(job.buffer.source.height));
  OverlayBuffer part = job.buffer;
  part.crop = {0, uint32_t(keyedTop), part.source.width, uint32_t(keyedBottom - keyedTop)};

  PooledKeyer& keyer = pool[band];
  const std::lock_guard lock(keyer.mutex);
  const Image image = keyer.Render(part).Part({0, top - keyedTop, int(part.source.width), bottom - top});
  if (IsKeyed(part)) WriteOutputs(image, job.outputs, top);
  if (!job.background) return;
  keyer.prepared.Prepare(image, *job.background->layout, {}, image.matrix); // Both have the same size.
  keyer.prepared.Apply(*job.background, 0, top);
}

Status RunBands(const AV_CHROMAKEY_JOB_INFO& job) {
  std::array<Status, PooledKeyers> results{};
  const auto run = [&](uint32_t band) {
    results[band] = Export([&] {
      ChromaKeyBandWorker(job, band);
      return status::Success;
    });
  };
  {
    std::array<std::jthread, PooledKeyers> workers;
    for (uint32_t band = 1; band < job.bands; ++band) {
      try {
        workers[band] = std::jthread([&run, band] {
          platform::NameThread("orva-chroma-key");
          run(band);
        });
      } catch (const std::system_error&) {
        run(band); // There is no thread to be had, so this one does the work.
      }
    }
    run(0);
  }
  return std::ranges::max(results);
}

} // namespace

Status CalculateChromaKey(uint32_t number, const OverlayBuffer& buffer, const KeyedOutputs& outputs) {
  if (const Status result = CheckBuffer(buffer); result != status::Success) return result;
  if (ShowsNothing(buffer) || !IsKeyed(buffer)) return status::Success;
  if (!RowsFit(outputs, TargetWidth(buffer)))
    return Fail(status::InvalidArgument, "the output stride %u does not suit rows of %d pixels", outputs.stride,
                TargetWidth(buffer));
  PooledKeyer& keyer = pool[number];
  const std::lock_guard lock(keyer.mutex);
  WriteOutputs(keyer.Render(buffer), outputs, 0);
  return status::Success;
}

Status CalculateChromaKeyInBands(const OverlayBuffer& buffer, const KeyedOutputs& outputs,
                                 const SourceFrame& background, uint32_t threads) {
  if (buffer.source.colorSpace != color::Yv12)
    return Fail(status::NotSupported, "the color space is %08X, not YV12", buffer.source.colorSpace);
  if (const Status result = CheckBuffer(buffer); result != status::Success) return result;
  if (ShowsNothing(buffer)) return status::Success;
  std::optional<FramePlanes> planes;
  if (background.data && background.length) {
    if (!FindColorSpace(background.colorSpace))
      return Fail(status::NotSupported, "the frame's color space %08X is not supported", background.colorSpace);
    planes = LocatePlanes(background);
    if (!planes)
      return Fail(status::InvalidArgument, "%u bytes are no frame of %u x %u in color space %08X", background.length,
                  background.width, background.height, background.colorSpace);
  }
  constexpr uint32_t LeastRows = 32; // Smaller bands would be scaled in another way than the whole.
  const uint32_t wanted = threads ? threads : std::max(std::thread::hardware_concurrency(), 1u);
  const uint32_t most = std::max(buffer.source.height / LeastRows, 1u);
  return RunBands({buffer, outputs, planes, std::min({wanted, PooledKeyers, most})});
}

} // namespace orva::overlay
