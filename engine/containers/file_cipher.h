// The protection of a recording that has a key: the whole file is encrypted, whatever container it is, in the form that
//
//   openssl enc -d -aes-128-ctr -pbkdf2 -iter 100000 -pass pass:KEY -in record.mp4 -out plain.mp4
//
// opens. In counter mode any place can be written and read by itself, as indexes and growing files need it.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <span>
#include <string>

struct AVAES;

namespace orva::containers {

// Makes a key of a password. It is slow on purpose.
std::array<uint8_t, 32> StretchKey(const std::string& password, std::span<const uint8_t> salt);

class FileCipher {
 public:
  static constexpr size_t BlockBytes = 16;
  using Block = std::array<uint8_t, BlockBytes>;

  // Both are slow on purpose.
  explicit FileCipher(const std::string& key);             // with a new salt
  FileCipher(const std::string& key, const Block& prefix); // of an existing file
  static bool IsPrefix(const Block& firstBytes);

  const Block& Prefix() const { return prefix; } // is stored unencrypted before the encrypted bytes
  // Encrypts or decrypts bytes that lie at `position` behind the prefix.
  void Apply(uint64_t position, std::span<uint8_t> bytes) const;

 private:
  Block prefix, firstCounter;
  std::unique_ptr<AVAES, void (*)(void*)> aes;
};

} // namespace orva::containers
