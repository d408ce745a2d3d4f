/*
 * Presents a media file as one run of plain bytes, whether it is stored as it is, in parts of a
 * DICOM file, encrypted, or as a playlist held in memory. Open decides this once, and Size and
 * ReadStored then ask in the same order, so that their positions agree. Read lays the patches over
 * the result.
 */
#include "engine/file/file_bytes.h"

#include "companions/bytes.h"
#include "companions/log.h"

#include <algorithm>
#include <filesystem>
#include <numeric>

namespace orva::source {

using containers::FileCipher, containers::GrowingFile;

namespace {

// Returns nothing for any other file. A playlist that is still being written has no end, nor has one whose host was
// killed, and libavformat would wait for more.
std::string ReadPlaylist(const platform::InputFile& file) {
  constexpr std::string_view Mark = "#EXTM3U", End = "\n#EXT-X-ENDLIST\n";
  constexpr uint64_t MostBytes = 64 << 20;
  const auto read = [&](uint64_t size) {
    std::string text(size, '\0');
    text.resize(file.Read(0, {reinterpret_cast<uint8_t*>(text.data()), text.size()}));
    return text;
  };
  if (read(Mark.size()) != Mark) return {};
  // The end mark begins with a line break, so a last line that was cut off can't swallow it.
  std::string text = read(std::min(file.Size(), MostBytes));
  std::ranges::replace(text, '\0', '\n'); // after a power cut
  return text.append(End);
}

} // namespace

// Copies only the overlap. For a patch of 8 bytes at 100 and a read from 104, its last 4 bytes go
// to the start of the buffer. Where patches overlap, the later one in the list wins.
void Apply(const std::vector<Patch>& patches, uint64_t position, std::span<uint8_t> bytes) {
  for (const Patch& patch : patches) {
    const uint64_t start = std::max(position, patch.start),
                   end = std::min(position + bytes.size(), patch.start + patch.bytes.size());
    if (start < end) std::copy_n(&patch.bytes[start - patch.start], end - start, &bytes[start - position]);
  }
}

// Only the first 8 bytes of the box are replaced. Above 4 GiB the size field says 1, and the
// 64-bit size behind the type stays as it is stored.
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
  bytes->playlist = ReadPlaylist(bytes->file);
  FileCipher::Block prefix;
  // A file shorter than a block can't have the prefix, and is read as it is. A key matters only
  // when the prefix is there.
  if (bytes->file.Read(0, prefix) < prefix.size() || !FileCipher::IsPrefix(prefix)) return bytes;
  if (location.key.empty()) return refuse("it is encrypted");
  bytes->cipher.emplace(location.key, prefix);
  return bytes;
}

uint64_t FileBytes::Size() const {
  if (IsInDicom())
    return std::accumulate(parts.begin(), parts.end(), uint64_t(0),
                           [](uint64_t sum, const medical::FilePart& part) { return sum + part.bytes; });
  const uint64_t size = playlist.empty() ? file.Size() : playlist.size();
  // The prefix is not part of the content. The minimum keeps the size from wrapping below 0.
  return cipher ? size - std::min<uint64_t>(size, FileCipher::BlockBytes) : size;
}

// A read ends with its part, even if another follows. With parts of 100 and 50 bytes, 30 bytes
// wanted at 90 give 10, and position 120 is byte 20 of the second.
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
  if (!playlist.empty())
    return playlist.copy(reinterpret_cast<char*>(bytes.data()), bytes.size(), std::min(position, playlist.size()));
  if (!cipher) return file.Read(position, bytes);
  const size_t count = file.Read(position + FileCipher::BlockBytes, bytes);
  // All readers share one cipher, so they take turns. Its positions count from behind the prefix,
  // as those of the caller do.
  const std::lock_guard guard(cipherLock);
  cipher->Apply(position, bytes.first(count));
  return count;
}

size_t FileBytes::Read(uint64_t position, std::span<uint8_t> bytes) const {
  const size_t count = ReadStored(position, bytes);
  Apply(patches, position, bytes.first(count));
  return count;
}

std::string FileBytes::PlaylistAt(const std::string& path) {
  std::error_code error;
  // The resolved path is the key, so links to one playlist share an entry. Its text then stays the
  // same for later calls, even if the file grows, but an empty result is not kept and the file is
  // tried again.
  const std::string real = std::filesystem::canonical(path, error);
  const std::lock_guard guard(playlistsLock);
  if (const auto known = playlists.find(real); known != playlists.end()) return known->second;
  platform::InputFile other;
  const std::string text = other.Open(path) ? ReadPlaylist(other) : "";
  if (!text.empty()) playlists.emplace(real, text);
  return text;
}

} // namespace orva::source
