// The 64 recorders, which live from the load of the library to its unload, and the way from an export to one of them.
#pragma once

#include "core/export.h"
#include "recording/share_recorder.h"

namespace orva {

// Both: null for a number past the pool.
CAVShareRecorder* FindRecorder(uint32_t record);
inline CAVAlphaBlender* FindRecorderOverlay(uint32_t record) { return FindRecorder(record); }

// Wraps an export that works on what `find` returns, and refuses null. `body` returns a status, or nothing for success.
template <class Find, class Body>
uint32_t ExportOn(Find&& find, Body&& body) noexcept {
  return Export([&]() -> uint32_t {
    const auto found = find();
    if (!found) return status::InvalidArgument;
    if constexpr (std::is_void_v<decltype(body(*found))>) {
      body(*found);
      return status::Success;
    } else {
      return body(*found);
    }
  });
}

template <class Body>
uint32_t RecorderExport(uint32_t record, Body&& body) noexcept {
  return ExportOn([&] { return FindRecorder(record); }, body);
}

// A buffer of the host's; one that is missing is empty.
inline std::span<const uint8_t> BytesAt(const uint8_t* buffer, uint32_t length) {
  return {buffer, buffer ? length : 0};
}

} // namespace orva
