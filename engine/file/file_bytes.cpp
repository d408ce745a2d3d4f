#include "engine/file/file_bytes.h"

#include "companions/bytes.h"
#include "companions/log.h"
#include "engine/api/file_writer.h"

extern "C" {
#include <libavutil/intreadwrite.h>
}

#include <algorithm>
#include <numeric>

namespace orva::source {

using containers::FileCipher;

std::shared_ptr<FileBytes> FileBytes::Open(const FileLocation& location) {
  const auto bytes = std::make_shared<FileBytes>(location);
  const auto refuse = [&](const char* reason) {
    CompanionLog("File source: %s: %s", location.path.c_str(), reason);
    return nullptr;
  };
  if (!bytes->file.Open(location.path)) return refuse("no file that can be read");
  bytes->parts = medical::FindVideo(location.path, bytes->file);
  FileCipher::Block prefix;
  if (bytes->file.Read(0, prefix) < prefix.size() || !FileCipher::IsPrefix(prefix)) return bytes;
  if (location.key.empty()) return refuse("it is encrypted");
  bytes->cipher.emplace(location.key, prefix);
  return bytes;
}

uint64_t FileBytes::StoredSize() const {
  if (IsInDicom())
    return std::accumulate(parts.begin(), parts.end(), uint64_t(0),
                           [](uint64_t sum, const medical::FilePart& part) { return sum + part.bytes; });
  const uint64_t size = file.Size();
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

void FileBytes::Mend(std::vector<Patch> ordered) {
  patches = std::move(ordered);
  patchPositions.clear();
  uint64_t position = 0, end = 0;
  for (const Patch& patch : patches) {
    patchPositions.push_back(position += patch.start - end);
    position += patch.Size();
    end = patch.end;
  }
}

uint64_t FileBytes::Size() const {
  if (patches.empty()) return StoredSize();
  return patchPositions.back() + patches.back().Size() + StoredSize() - patches.back().end;
}

const Patch* FileBytes::PatchBefore(uint64_t position, uint64_t& offset) const {
  const auto next = std::ranges::upper_bound(patchPositions, position);
  if (next == patchPositions.begin()) return nullptr;
  offset = position - next[-1];
  return &patches[size_t(next - patchPositions.begin()) - 1];
}

bool FileBytes::IsMissing(uint64_t position) const {
  uint64_t offset = 0;
  const Patch* const patch = PatchBefore(position, offset);
  return patch && offset >= patch->bytes.size() && offset < patch->Size();
}

// Returns what one patch has, or the file up to the next.
size_t FileBytes::ReadPart(uint64_t position, std::span<uint8_t> bytes) const {
  const auto next = std::ranges::upper_bound(patchPositions, position);
  if (next != patchPositions.end()) bytes = bytes.first(std::min<uint64_t>(bytes.size(), *next - position));
  uint64_t offset = 0;
  const Patch* const patch = PatchBefore(position, offset);
  if (!patch) return ReadStored(position, bytes);
  if (offset >= patch->Size()) return ReadStored(patch->end + offset - patch->Size(), bytes);
  if (offset >= patch->bytes.size()) {
    bytes = bytes.first(std::min<uint64_t>(bytes.size(), patch->Size() - offset));
    std::ranges::fill(bytes, 0);
    return bytes.size();
  }
  const size_t count = std::min<size_t>(bytes.size(), patch->bytes.size() - offset);
  std::copy_n(patch->bytes.begin() + ptrdiff_t(offset), count, bytes.begin());
  return count;
}

size_t FileBytes::Read(uint64_t position, std::span<uint8_t> bytes) const {
  if (patches.empty()) return ReadStored(position, bytes);
  size_t total = 0;
  while (total < bytes.size()) {
    const size_t count = ReadPart(position + total, bytes.subspan(total));
    if (!count) break;
    total += count;
  }
  return total;
}

bool FileBytes::IsBeingWritten() const {
  return location.growingFile && !FindGrowingFile(location.growingFile).empty();
}

uint64_t FileBytes::CompleteSize() {
  const uint64_t size = Size();
  const std::lock_guard guard(lock);
  for (uint8_t head[8]; nextBox < size && Read(nextBox, head) == sizeof head;) {
    const uint32_t boxBytes = AV_RB32(head), type = AV_RL32(head + 4);
    if (nextBox == 0 && type != FourCc("ftyp")) return size;
    if (boxBytes < sizeof head || boxBytes > size - nextBox) break;
    if (type == FourCc("moof")) fragments.push_back(nextBox);
    nextBox += boxBytes;
    if (type == FourCc("mdat")) completeSize = nextBox;
  }
  return completeSize;
}

uint64_t FileBytes::EntryBefore(uint64_t position) const {
  const std::lock_guard guard(lock);
  const auto later = std::ranges::upper_bound(fragments, position);
  return later == fragments.begin() ? position : later[-1];
}

} // namespace orva::source
