// These helpers are for the exports that save the next frame as an image. They write the export's log line, and work on
// any object with the methods SnapshotBmp and SnapshotJpg, which take a SnapshotJob and return a Status:
//
//   return snapshot::Jpg(__func__, SessionOf(server, n), fileName, quality, {oneAFrame, milliseconds});
//   return snapshot::Bmp(__func__, PlayerOf(file), fileName, {{x, y, cropWidth, cropHeight}, width, height}, {});
#pragma once

#include "core/api/export.h"
#include "core/view/snapshot_queue.h"

namespace orva::snapshot {

// Only the _EX forms of the exports have an Area. Zeros mean the whole frame, at its own size.
struct Area {
  Rect crop = {};
  uint32_t outputWidth = 0, outputHeight = 0;
};

struct Waiting {
  uint32_t oneAFrame = 0, milliseconds = 0;
};

template <class T>
Status Take(const Locator<T>& target, SnapshotKind kind, const char* fileName, const Area& area, uint32_t quality,
            Waiting waiting) {
  const SnapshotJob job = {.kind = kind,
                           .fileName = fileName,
                           .crop = area.crop,
                           .outputWidth = area.outputWidth,
                           .outputHeight = area.outputHeight,
                           .quality = quality,
                           .oneAFrame = waiting.oneAFrame != 0,
                           .waitMilliseconds = waiting.milliseconds};
  return Export(target, [&](T& source) {
    return kind == SnapshotKind::Bitmap ? source.SnapshotBmp(job) : source.SnapshotJpg(job);
  });
}

template <class T>
Status Bmp(const char* name, const Locator<T>& target, const char* fileName, Waiting waiting) {
  target.Log(name, "%s", fileName);
  return Take(target, SnapshotKind::Bitmap, fileName, {}, BestQuality, waiting);
}

template <class T>
Status Bmp(const char* name, const Locator<T>& target, const char* fileName, const Area& area, Waiting waiting) {
  const auto& [crop, width, height] = area;
  target.Log(name, "%s, %d, %d, %d, %d, %d, %d", fileName, crop.x, crop.y, crop.width, crop.height, width, height);
  return Take(target, SnapshotKind::Bitmap, fileName, area, BestQuality, waiting);
}

template <class T>
Status Jpg(const char* name, const Locator<T>& target, const char* fileName, uint32_t quality, Waiting waiting) {
  target.Log(name, "%s, %d", fileName, quality);
  return Take(target, SnapshotKind::Photo, fileName, {}, quality, waiting);
}

template <class T>
Status Jpg(const char* name, const Locator<T>& target, const char* fileName, const Area& area, uint32_t quality,
           Waiting waiting) {
  const auto& [crop, width, height] = area;
  target.Log(name, "%s, %d, %d, %d, %d, %d, %d, %d", fileName, crop.x, crop.y, crop.width, crop.height, width, height,
             quality);
  return Take(target, SnapshotKind::Photo, fileName, area, quality, waiting);
}

} // namespace orva::snapshot
