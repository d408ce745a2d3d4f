/*
 * Decrypts AES-128 in CBC mode piece by piece. Add decrypts what can't be the last block, and
 * Finish decrypts the last one and takes off its padding. `chain` carries the previous encrypted
 * block from one call to the next.
 */
#include "engine/network/source/hls/decipher.h"

#include <algorithm>
#include <new>

extern "C" {
#include <libavutil/aes.h>
#include <libavutil/mem.h>
}

namespace orva::source::hls {

Decipher::Decipher(const Block& key, const Block& start) : aes(av_aes_alloc(), av_free), chain(start) {
  if (!aes) throw std::bad_alloc();
  av_aes_init(aes.get(), key.data(), BlockBytes * 8, /*decrypt=*/1);
}

void Decipher::Add(Bytes encrypted, std::vector<uint8_t>& out) {
  Append(rest, encrypted);
  if (rest.size() <= BlockBytes) return;
  // Of 40 bytes two blocks are decrypted and 8 bytes stay; of 32 only one block, and 16 stay.
  const size_t blocks = (rest.size() - 1) / BlockBytes, start = out.size();
  out.resize(start + blocks * BlockBytes);
  av_aes_crypt(aes.get(), out.data() + start, rest.data(), int(blocks), chain.data(), /*decrypt=*/1);
  rest.erase(rest.begin(), rest.begin() + std::ptrdiff_t(blocks * BlockBytes));
}

void Decipher::Finish(std::vector<uint8_t>& out) {
  if (rest.size() != BlockBytes) return; // it was cut short
  const size_t start = out.size();
  out.resize(start + BlockBytes);
  av_aes_crypt(aes.get(), out.data() + start, rest.data(), 1, chain.data(), /*decrypt=*/1);
  // The last byte tells the length of the padding, which is at most a whole block.
  out.resize(out.size() - std::min<size_t>(out.back(), BlockBytes));
  rest.clear();
}

} // namespace orva::source::hls
