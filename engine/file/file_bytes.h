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

// A Patch is read in place of a part of the file, which may be empty.
struct Patch {
  uint64_t start = 0, end = 0; // of that part
  std::vector<uint8_t> bytes = {};
  uint64_t zeros = 0; // behind them

  uint64_t Size() const { return bytes.size() + zeros; }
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
  // What follows is about this part of the file alone.
  void ShowPart(uint64_t start, uint64_t length) { file.ShowPart(start, length); }
  // See platform::InputFile.
  void BridgeUnreadable() { file.BridgeUnreadable(); }
  bool HasMetUnreadable() const { return file.HasMetUnreadable(); }
  bool IsGone() const { return file.IsGone(); }
  // Completes the structure of a damaged file by patches, given in their order, before anybody else reads. All
  // positions are then those in the result.
  void Mend(std::vector<Patch> patches);
  const std::vector<uint64_t>& PatchPositions() const { return patchPositions; }
  bool IsMissing(uint64_t position) const; // it has only the zeros of a patch

  // ---- Growing files

  bool IsBeingWritten() const;
  // Fragmented MP4 is complete up to the end of its last whole fragment, and other containers to their last byte.
  uint64_t CompleteSize();
  // Returns where reading must begin to get the packet at this position: at the start of its fragment, or else at the
  // position.
  uint64_t EntryBefore(uint64_t position) const;

 private:
  const Patch* PatchBefore(uint64_t position, uint64_t& offset) const;
  size_t ReadPart(uint64_t position, std::span<uint8_t> bytes) const;
  uint64_t StoredSize() const;
  size_t ReadStored(uint64_t position, std::span<uint8_t> bytes) const;
  size_t ReadParts(uint64_t position, std::span<uint8_t> bytes) const;

  const FileLocation location;
  platform::InputFile file;
  std::vector<medical::FilePart> parts; // empty: the whole file
  std::optional<containers::FileCipher> cipher;
  mutable std::mutex cipherLock; // the cipher works in memory of its own
  std::vector<Patch> patches;
  std::vector<uint64_t> patchPositions; // as they are read

  mutable std::mutex lock; // guards the rest
  uint64_t nextBox = 0, completeSize = 0;
  std::vector<uint64_t> fragments;
};

} // namespace orva::source
