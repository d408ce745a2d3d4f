// Decrypts resources that a playlist protects with METHOD=AES-128: whole files in CBC mode with padding.
#pragma once

#include "engine/bitstream.h"

#include <memory>

struct AVAES;

namespace orva::source::hls {

class Decipher {
 public:
  static constexpr size_t BlockBytes = 16;
  using Block = std::array<uint8_t, BlockBytes>;

  Decipher(const Block& key, const Block& start);
  // Appends to `out`. The last block waits for what follows, since it may end in padding.
  void Add(Bytes encrypted, std::vector<uint8_t>& out);
  void Finish(std::vector<uint8_t>& out);

 private:
  const std::shared_ptr<AVAES> aes;
  Block chain;
  std::vector<uint8_t> rest;
};

} // namespace orva::source::hls
