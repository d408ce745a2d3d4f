// An EditedFile is the file that an operation makes, behind a FileSink. It gets its name only when it is complete.
// Until then, and after a failure, an older file of that name stays as it is. Only one thread may use it at a time.
#pragma once

#include "core/record/file_sink.h"
#include "engine/api/file_source.h"
#include "engine/api/staged_media_file.h"

namespace orva::editing {

// The result has the time placeholders filled in, as the names of recordings do.
std::string OutputName(const std::string& name);

class EditedFile {
 public:
  EditedFile();

  // The result is NotSupported when the container of that name can't hold the streams.
  Status Open(const std::string& name, FileStreams streams);
  void SetHeader(const FileHeader& header);

  // Packets must come in the order of their DTS, video and audio together.
  PacketSink& Sink() { return sink; }
  bool HasFailed() const { return *hasFailed; }

  Status Finish();

 private:
  std::string name;
  bool isOpen = false;
  const std::shared_ptr<std::atomic<bool>> hasFailed = std::make_shared<std::atomic<bool>>(false); // outlives it
  containers::StagedMediaFile staged;
  FileSink sink; // It is declared after `staged`, so that its file is closed before it is removed.
};

} // namespace orva::editing
