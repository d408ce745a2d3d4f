// The protection of HLS segments, METHOD=AES-128 of RFC 8216. Players get the key from a file beside the playlist. Its
// name ends in ".key.ts": a web server can ask for a login there, and libavformat opens no local file for a playlist
// that hasn't the extension of a medium. The file can be made again of the password and of the salt, which is in its
// name:
//
//   openssl kdf -keylen 16 -kdfopt digest:SHA256 -kdfopt iter:100000 -kdfopt pass:PASSWORD -kdfopt hexsalt:SALT
//     -binary -out STEM-SALT.key.ts PBKDF2
#pragma once

#include "engine/containers/file_cipher.h"

#include <filesystem>
#include <vector>

namespace orva::containers {

struct SegmentKey {
  SegmentKey(const std::string& password, const std::string& stem); // with a new salt; slow on purpose
  bool Write(const std::filesystem::path& directory) const;
  static bool IsFileName(std::string_view name, std::string_view stem); // one that is made here

  std::string fileName;
  FileCipher::Block bytes;
};

// A SegmentCipher encrypts one segment after the other. A copy goes on from the same place.
class SegmentCipher {
 public:
  explicit SegmentCipher(const SegmentKey& key);

  void Begin(uint64_t sequenceNumber); // of the segment in its playlist
  // These two append to `out`. What fills no block waits for the next call.
  void Encrypt(std::span<const uint8_t> plain, std::vector<uint8_t>& out);
  void Finish(std::vector<uint8_t>& out);

 private:
  std::shared_ptr<AVAES> aes;
  FileCipher::Block chain = {};
  std::vector<uint8_t> rest;
};

} // namespace orva::containers
