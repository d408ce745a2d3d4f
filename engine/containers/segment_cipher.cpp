/*
 * Derives a segment key from a password and a random salt, stores it, and encrypts segments with
 * it in AES-128 CBC. For each segment the calls are Begin, Encrypt as often as needed, then
 * Finish. Between them, chain holds the last cipher block and rest the bytes that fill no block
 * yet.
 */
#include "engine/containers/segment_cipher.h"

#include "engine/bitstream.h"
#include "platform/output_file.h"

#include <algorithm>
#include <random>

extern "C" {
#include <libavutil/aes.h>
#include <libavutil/intreadwrite.h>
#include <libavutil/mem.h>
}

namespace orva::containers {

namespace {

constexpr size_t BlockBytes = FileCipher::BlockBytes, SaltBytes = 8;
constexpr std::string_view Digits = "0123456789abcdef", Extension = ".key.ts";

} // namespace

SegmentKey::SegmentKey(const std::string& password, const std::string& stem) : fileName(stem + "-") {
  std::array<uint8_t, SaltBytes> salt;
  std::random_device random;
  std::ranges::generate(salt, [&] { return uint8_t(random()); });
  // The high half comes first: 0x3f becomes "3f", and 8 bytes give 16 digits.
  for (const uint8_t byte : salt)
    for (const int digit : {byte >> 4, byte & 15}) fileName += Digits[size_t(digit)];
  fileName += Extension;
  std::copy_n(StretchKey(password, salt).begin(), BlockBytes, bytes.begin());
}

bool SegmentKey::Write(const std::filesystem::path& directory) const {
  platform::OutputFile file;
  return file.Open(directory / fileName) && file.Empty() && file.Write(0, bytes) && file.Sync() && file.Close();
}

bool SegmentKey::IsFileName(std::string_view name, std::string_view stem) {
  // The exact length comes first, as the substring and the index below rely on it.
  if (name.size() != stem.size() + 1 + 2 * SaltBytes + Extension.size()) return false;
  const std::string_view salt = name.substr(stem.size() + 1, 2 * SaltBytes);
  return name.starts_with(stem) && name[stem.size()] == '-' && name.ends_with(Extension) &&
         salt.find_first_not_of(Digits) == salt.npos;
}

SegmentCipher::SegmentCipher(const SegmentKey& key) : aes(av_aes_alloc(), av_free) {
  if (!aes) throw std::bad_alloc();
  av_aes_init(aes.get(), key.bytes.data(), BlockBytes * 8, /*decrypt=*/0);
}

void SegmentCipher::Begin(uint64_t sequenceNumber) {
  // The initialization vector is the sequence number as a big-endian number of 16 bytes, which
  // players assume if the playlist names none.
  chain = {};
  AV_WB64(&chain[8], sequenceNumber);
  rest.clear();
}

void SegmentCipher::Encrypt(std::span<const uint8_t> plain, std::vector<uint8_t>& out) {
  Append(rest, plain);
  // With 5 bytes waiting and 30 new ones, 32 are encrypted and 3 wait.
  const size_t whole = rest.size() / BlockBytes * BlockBytes, start = out.size();
  out.resize(start + whole);
  av_aes_crypt(aes.get(), out.data() + start, rest.data(), int(whole / BlockBytes), chain.data(), /*decrypt=*/0);
  rest.erase(rest.begin(), rest.begin() + std::ptrdiff_t(whole));
}

void SegmentCipher::Finish(std::vector<uint8_t>& out) {
  // Fewer than 16 bytes ever wait here, so the padding is 1 to 16 bytes, each holding their count:
  // 13 waiting bytes get three 3s, and none get a whole block of 16s.
  const size_t padding = BlockBytes - rest.size();
  Encrypt(std::vector(padding, uint8_t(padding)), out);
}

} // namespace orva::containers
