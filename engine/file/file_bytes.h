// FileBytes reads the bytes of a media file, decrypted if need be. For a file that is still being written, it knows how
// many of them are complete. One descriptor serves all readers, so the file may be renamed or deleted meanwhile. Any
// thread may use it.
#pragma once

#include "companions/medical/dicom_video.h"
#include "engine/api/file_source.h"
#include "engine/containers/file_cipher.h"
#include "platform/input_file.h"

#include <mutex>

namespace orva::source {

// A Patch is read in place of as many bytes of the file.
struct Patch {
  uint64_t start = 0;
  std::vector<uint8_t> bytes = {};
};

class FileBytes {
 public:
  // Returns null, and logs why, for an encrypted file without a key, and for anything that is no regular file. A key is
  // ignored where none is needed. For a growing file the location has the path too.
  static std::shared_ptr<FileBytes> Open(const FileLocation& location);
  explicit FileBytes(FileLocation location) : location(std::move(location)) {}

  const FileLocation& Location() const { return location; }
  bool IsEncrypted() const { return cipher.has_value(); }
  bool IsInDicom() const { return !parts.empty(); }
  uint64_t Size() const;
  size_t Read(uint64_t position, std::span<uint8_t> bytes) const;
  // See platform::InputFile.
  void BridgeUnreadable() { file.BridgeUnreadable(); }
  bool HasMetUnreadable() const { return file.HasMetUnreadable(); }
  bool IsGone() const { return file.IsGone(); }
  void Mend(std::vector<Patch> found) { patches = std::move(found); } // before anybody else reads

  // ---- Growing files

  bool IsBeingWritten() const;
  // Fragmented MP4 is complete up to the end of its last whole fragment, and other containers to their last byte.
  uint64_t CompleteSize();
  // Returns where reading must begin to get the packet at this position: at the start of its fragment, or else at the
  // position.
  uint64_t EntryBefore(uint64_t position) const;

 private:
  size_t ReadStored(uint64_t position, std::span<uint8_t> bytes) const;
  size_t ReadParts(uint64_t position, std::span<uint8_t> bytes) const;

  const FileLocation location;
  platform::InputFile file;
  std::vector<medical::FilePart> parts; // empty: the whole file
  std::optional<containers::FileCipher> cipher;
  mutable std::mutex cipherLock; // the cipher works in memory of its own
  std::vector<Patch> patches;

  mutable std::mutex lock; // guards the rest
  uint64_t nextBox = 0, completeSize = 0;
  std::vector<uint64_t> fragments;
};

} // namespace orva::source
