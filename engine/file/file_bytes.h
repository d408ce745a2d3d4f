// FileBytes reads the bytes of a media file, decrypted if need be. One descriptor serves all readers, so the file may
// be renamed or deleted meanwhile. Any thread may use it.
#pragma once

#include "companions/medical/dicom_video.h"
#include "companions/mp4/boxes.h"
#include "engine/api/file_source.h"
#include "engine/containers/file_cipher.h"
#include "engine/containers/growing_files.h"
#include "platform/input_file.h"

#include <map>
#include <mutex>

namespace orva::source {

// A Patch is read in place of as many bytes of the file.
struct Patch {
  uint64_t start = 0;
  std::vector<uint8_t> bytes = {};
};
void Apply(const std::vector<Patch>& patches, uint64_t position, std::span<uint8_t> bytes); // read from there
Patch ToPadding(const mp4::Box& box);

class FileBytes {
 public:
  // Returns null, and logs why, for an encrypted file without a key, and for anything that is no regular file. A key is
  // ignored where none is needed. For a growing file the location has the path too.
  static std::shared_ptr<FileBytes> Open(const FileLocation& location,
                                         std::shared_ptr<containers::GrowingFile> growing = nullptr);
  FileBytes(FileLocation location, std::shared_ptr<containers::GrowingFile> growing)
      : location(std::move(location)), growing(std::move(growing)) {}

  const FileLocation& Location() const { return location; }
  bool IsEncrypted() const { return cipher.has_value(); }
  bool IsInDicom() const { return !parts.empty(); }
  // Returns a playlist to which this one refers, and nothing for any other file.
  std::string PlaylistAt(const std::string& path);
  uint64_t Size() const;
  size_t Read(uint64_t position, std::span<uint8_t> bytes) const;
  // See platform::InputFile.
  void BridgeUnreadable() { file.BridgeUnreadable(); }
  bool HasMetUnreadable() const { return file.HasMetUnreadable(); }
  bool IsGone() const { return file.IsGone(); }
  void Mend(const std::vector<Patch>& found) { patches.insert(patches.end(), found.begin(), found.end()); }
  const std::vector<Patch>& Patches() const { return patches; }

  // What the file's writer tells, if it was still being written when it was opened.
  const std::shared_ptr<containers::GrowingFile>& Growing() const { return growing; }
  bool IsBeingWritten() const { return growing && !growing->IsFinished(); }
  uint64_t StoredSize() const { return growing ? growing->StoredBytes() : Size(); }

 private:
  size_t ReadStored(uint64_t position, std::span<uint8_t> bytes) const;
  size_t ReadParts(uint64_t position, std::span<uint8_t> bytes) const;

  const FileLocation location;
  const std::shared_ptr<containers::GrowingFile> growing;
  platform::InputFile file;
  std::vector<medical::FilePart> parts; // empty: the whole file
  // A playlist stays as it was when it was first read: its recorder may add to it, and all readers must agree.
  std::string playlist; // empty: the file is none
  std::mutex playlistsLock;
  std::map<std::string, std::string> playlists; // to which it refers, by their real paths
  std::optional<containers::FileCipher> cipher;
  mutable std::mutex cipherLock; // the cipher works in memory of its own
  std::vector<Patch> patches;    // complete before a second thread reads
};

} // namespace orva::source
