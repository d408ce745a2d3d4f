#include "engine/file/file_bytes.h"

#include "companions/bytes.h"
#include "companions/log.h"

#include <algorithm>
#include <numeric>

namespace orva::source {

using containers::FileCipher, containers::GrowingFile;

void Apply(const std::vector<Patch>& patches, uint64_t position, std::span<uint8_t> bytes) {
  for (const Patch& patch : patches) {
    const uint64_t start = std::max(position, patch.start),
                   end = std::min(position + bytes.size(), patch.start + patch.bytes.size());
    if (start < end) std::copy_n(&patch.bytes[start - patch.start], end - start, &bytes[start - position]);
  }
}

Patch ToPadding(const mp4::Box& box) {
  constexpr uint64_t LongSizeFollows = 1;
  const std::string head = BigEndian(box.size <= UINT32_MAX ? box.size : LongSizeFollows, 4) + "free";
  return {box.start, {head.begin(), head.end()}};
}

std::shared_ptr<FileBytes> FileBytes::Open(const FileLocation& location, std::shared_ptr<GrowingFile> growing) {
  const auto bytes = std::make_shared<FileBytes>(location, std::move(growing));
  const auto refuse = [&](const char* reason) {
    CompanionLog("File source: %s: %s", location.path.c_str(), reason);
    return nullptr;
  };
  if (!bytes->file.Open(location.path)) return refuse("no file that can be read");
  bytes->parts = medical::FindVideo(location.path, bytes->file);
  // Between the JPEG frames of an image libavformat would find a film, of another speed and with frames missing.
  if (!bytes->IsInDicom() && medical::IsDicomFile(bytes->file)) return refuse("a DICOM file without video");
  constexpr std::string_view PlaylistMark = "#EXTM3U";
  uint8_t start[PlaylistMark.size()] = {};
  bytes->file.Read(0, start);
  if (AsText(start) == PlaylistMark) bytes->playlistEnd = bytes->file.Size();
  FileCipher::Block prefix;
  if (bytes->file.Read(0, prefix) < prefix.size() || !FileCipher::IsPrefix(prefix)) return bytes;
  if (location.key.empty()) return refuse("it is encrypted");
  bytes->cipher.emplace(location.key, prefix);
  return bytes;
}

uint64_t FileBytes::Size() const {
  if (IsInDicom())
    return std::accumulate(parts.begin(), parts.end(), uint64_t(0),
                           [](uint64_t sum, const medical::FilePart& part) { return sum + part.bytes; });
  const uint64_t size = std::min(file.Size(), playlistEnd);
  return cipher ? size - std::min<uint64_t>(size, FileCipher::BlockBytes) : size;
}

size_t FileBytes::ReadParts(uint64_t position, std::span<uint8_t> bytes) const {
  for (const medical::FilePart& part : parts) {
    if (position < part.bytes)
      return file.Read(part.start + position, bytes.first(std::min<uint64_t>(bytes.size(), part.bytes - position)));
    position -= part.bytes;
  }
  return 0;
}

size_t FileBytes::ReadStored(uint64_t position, std::span<uint8_t> bytes) const {
  if (IsInDicom()) return ReadParts(position, bytes);
  if (!cipher) return file.Read(position, bytes);
  const size_t count = file.Read(position + FileCipher::BlockBytes, bytes);
  const std::lock_guard guard(cipherLock);
  cipher->Apply(position, bytes.first(count));
  return count;
}

size_t FileBytes::Read(uint64_t position, std::span<uint8_t> bytes) const {
  const uint64_t left = playlistEnd - std::min(position, playlistEnd);
  const size_t count = ReadStored(position, bytes.first(std::min<uint64_t>(bytes.size(), left)));
  Apply(patches, position, bytes.first(count));
  return count;
}

} // namespace orva::source
