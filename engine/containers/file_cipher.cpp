#include "engine/containers/file_cipher.h"

#include <algorithm>
#include <random>
#include <string_view>
#include <vector>

extern "C" {
#include <libavutil/aes.h>
#include <libavutil/hmac.h>
#include <libavutil/intreadwrite.h>
#include <libavutil/mem.h>
#include <libavutil/sha.h>
}

namespace orva::containers {
namespace {

constexpr std::string_view Mark = "Salted__";
constexpr int Iterations = 100000;
using Digest = std::array<uint8_t, 32>;

// HMAC replaces a key that is longer than a block by its hash (RFC 2104). Done here, it is not done in every round.
std::vector<uint8_t> HmacKey(const std::string& key) {
  constexpr size_t ShaBlockBytes = 64;
  if (key.size() <= ShaBlockBytes) return {key.begin(), key.end()};
  const std::unique_ptr<AVSHA, void (*)(void*)> sha(av_sha_alloc(), av_free);
  if (!sha) throw std::bad_alloc();
  std::vector<uint8_t> hash(sizeof(Digest));
  av_sha_init(sha.get(), sizeof(Digest) * 8);
  av_sha_update(sha.get(), reinterpret_cast<const uint8_t*>(key.data()), key.size());
  av_sha_final(sha.get(), hash.data());
  return hash;
}

FileCipher::Block NewPrefix() {
  FileCipher::Block prefix;
  std::random_device random;
  std::generate(std::ranges::copy(Mark, prefix.begin()).out, prefix.end(), [&] { return uint8_t(random()); });
  return prefix;
}

} // namespace

// This is the first block of PBKDF2 with HMAC-SHA-256 (RFC 8018).
Digest StretchKey(const std::string& password, std::span<const uint8_t> salt) {
  const std::vector<uint8_t> key = HmacKey(password);
  const std::unique_ptr<AVHMAC, void (*)(AVHMAC*)> hmac(av_hmac_alloc(AV_HMAC_SHA256), av_hmac_free);
  if (!hmac) throw std::bad_alloc();
  std::vector<uint8_t> message(salt.begin(), salt.end());
  for (const uint8_t byteOfBlockNumber : {0, 0, 0, 1}) message.push_back(byteOfBlockNumber);
  Digest sum = {}, digest;
  for (int round = 0; round < Iterations; ++round) {
    av_hmac_calc(hmac.get(), message.data(), message.size(), key.data(), key.size(), digest.data(), digest.size());
    message.assign(digest.begin(), digest.end());
    std::ranges::transform(sum, digest, sum.begin(), std::bit_xor());
  }
  return sum;
}

bool FileCipher::IsPrefix(const Block& firstBytes) { return std::equal(Mark.begin(), Mark.end(), firstBytes.begin()); }

FileCipher::FileCipher(const std::string& key) : FileCipher(key, NewPrefix()) {}

FileCipher::FileCipher(const std::string& key, const Block& prefix) : prefix(prefix), aes(av_aes_alloc(), av_free) {
  if (!aes) throw std::bad_alloc();
  const Digest keyAndCounter = StretchKey(key, std::span(prefix).subspan(Mark.size()));
  av_aes_init(aes.get(), keyAndCounter.data(), BlockBytes * 8, 0);
  std::copy_n(&keyAndCounter[BlockBytes], BlockBytes, firstCounter.begin());
}

void FileCipher::Apply(uint64_t position, std::span<uint8_t> bytes) const {
  const uint64_t high = AV_RB64(&firstCounter[0]), low = AV_RB64(&firstCounter[8]);
  while (!bytes.empty()) {
    const uint64_t count = low + position / BlockBytes;
    alignas(BlockBytes) Block counter, mask;
    AV_WB64(&counter[0], high + (count < low));
    AV_WB64(&counter[8], count);
    av_aes_crypt(aes.get(), mask.data(), counter.data(), 1, nullptr, 0);
    const size_t skipped = position % BlockBytes, length = std::min(bytes.size(), BlockBytes - skipped);
    for (size_t i = 0; i < length; ++i) bytes[i] ^= mask[skipped + i];
    position += length;
    bytes = bytes.subspan(length);
  }
}

} // namespace orva::containers
