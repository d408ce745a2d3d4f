// CAVFileTranscoder: an open source file, the settings of the output and the host's callback. Decoders, encoders and
// the output belong to a TranscoderRun, so nothing is left from one run to the next. It is safe from any thread once
// Create has returned.
#pragma once

#include "core/api/handle_table.h"
#include "core/api/host_callback.h"
#include "core/runtime/services.h"
#include "files/transcoder/transcoder_run.h"
#include "include/orva/transcoder.h"

namespace orva {

class CAVFileTranscoder : public HandleObject, public std::enable_shared_from_this<CAVFileTranscoder> {
 public:
  Status Create(const std::string& fileName, uint32_t decoderType);
  void Destroy();
  const FileTracks& Source() const { return *source; }

  TranscoderVideo GetVideoPropertyEx() const;
  Status SetVideoPropertyEx(const TranscoderVideo& wanted);

  Status Start(const std::string& outputName);
  void Stop();

  HostCallback<ORVA_FILE_TRANSCODER_CALLBACK> progressCallback;

 private:
  enum class State { Idle, Running, Stopping };

  Status CheckDecoders() const;
  Status Run(const std::string& outputName);

  const LibraryServices services;
  HostCaller<void*> callbacks{Handle()};
  std::optional<FileTracks> source;
  uint32_t decoderType = 0;
  std::atomic<State> state = State::Idle;

  mutable std::mutex lock; // guards the rest
  CheckedEncoderSettings settings;
  TranscoderVideo video;
};

} // namespace orva
