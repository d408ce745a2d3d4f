// A recorder has the callbacks of every feed, and three more for its files.
#pragma once

#include "core/feed/feed_callbacks.h"
#include "include/orva/recording.h"

namespace orva {

struct RecorderCallbacks : FeedCallbacks<uint32_t> {
  using FeedCallbacks::FeedCallbacks;

  HostCallback<ORVA_SHARE_RECORD_FILE_CALLBACK> done;
  HostCallback<ORVA_SHARE_RECORD_FAIL_CALLBACK> fail;
  BufferCallback media;
};

} // namespace orva
