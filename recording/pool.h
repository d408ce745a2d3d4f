// The 64 recorders, which live from the load of the library to its unload, and the way from an export to one of them.
#pragma once

#include "core/export.h"
#include "recording/share_recorder.h"

namespace orva {

// Both: null for a number past the pool.
CAVShareRecorder* FindRecorder(uint32_t record);
inline CAVAlphaBlender* FindRecorderOverlay(uint32_t record) { return FindRecorder(record); }

// The frame of an export that takes a record number: `body` gets the recorder and returns a status, or nothing for
// success.
template <class Body>
uint32_t RecorderExport(uint32_t record, Body&& body) noexcept {
  return Export([&]() -> uint32_t {
    CAVShareRecorder* const recorder = FindRecorder(record);
    if (!recorder) return status::InvalidArgument;
    if constexpr (std::is_void_v<decltype(body(*recorder))>) {
      body(*recorder);
      return status::Success;
    } else {
      return body(*recorder);
    }
  });
}

// The same for what concerns only a running record: a stopped recorder has nothing to do.
template <class Body>
uint32_t RecordingExport(uint32_t record, Body&& body) noexcept {
  return RecorderExport(record, [&](CAVShareRecorder& recorder) -> uint32_t {
    const std::shared_ptr<Recording> recording = recorder.Current();
    return recording ? body(*recording) : status::Success;
  });
}

} // namespace orva
