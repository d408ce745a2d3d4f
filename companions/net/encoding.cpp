/*
 * Converts binary data to text and back, hashes it, draws random bytes, and trims, splits and
 * compares text. libavutil does the base64 and the hashing, the kernel gives the random bytes.
 * Trim and Split return views into the caller's text, which has to outlive them.
 */
#include "companions/net/encoding.h"

#include "companions/ascii.h"

#include <algorithm>
#include <system_error>

#include <sys/random.h>

extern "C" {
#include <libavutil/base64.h>
#include <libavutil/hash.h>
}

namespace orva::net {
namespace {

constexpr std::string_view WhiteSpace = " \t\r\n";

const uint8_t* BytesOf(std::string_view text) { return reinterpret_cast<const uint8_t*>(text.data()); }
uint8_t* WritableBytesOf(std::string& text) { return reinterpret_cast<uint8_t*>(text.data()); }

std::string Hash(const char* algorithm, std::string_view bytes) {
  AVHashContext* context = nullptr;
  if (av_hash_alloc(&context, algorithm) < 0) throw std::bad_alloc();
  uint8_t digest[AV_HASH_MAX_SIZE];
  av_hash_init(context);
  if (!bytes.empty()) av_hash_update(context, BytesOf(bytes), bytes.size());
  av_hash_final(context, digest);
  // The size has to be read before av_hash_freep, which frees the context and nulls the pointer.
  const int size = av_hash_get_size(context);
  av_hash_freep(&context);
  return std::string(digest, digest + size);
}

} // namespace

std::string ToBase64(std::string_view bytes) {
  // AV_BASE64_SIZE counts the terminating zero: 3 bytes give 5, and pop_back leaves the 4
  // characters.
  std::string text(AV_BASE64_SIZE(bytes.size()), '\0');
  av_base64_encode(text.data(), int(text.size()), BytesOf(bytes), int(bytes.size()));
  text.pop_back();
  return text;
}

std::optional<std::string> FromBase64(std::string_view text) {
  std::string compact(text);
  std::erase_if(compact, [](char c) { return WhiteSpace.find(c) != WhiteSpace.npos; });
  // The decoder reads a C string, so a zero inside would end it early and pass the first part off
  // as the whole.
  if (compact.find('\0') != compact.npos) return std::nullopt;
  std::string bytes(compact.size(), '\0');
  const int size = av_base64_decode(WritableBytesOf(bytes), compact.c_str(), int(bytes.size()));
  if (size < 0) return std::nullopt;
  bytes.resize(size_t(size));
  return bytes;
}

std::string ToHex(std::string_view bytes) {
  constexpr char Digits[] = "0123456789abcdef";
  std::string text;
  // The byte is unsigned because a negative char would index outside Digits. 0xAF gives 10 and 15,
  // hence "af".
  for (const unsigned char byte : bytes) text += {Digits[byte >> 4], Digits[byte & 15]};
  return text;
}

std::string Md5(std::string_view bytes) { return Hash("MD5", bytes); }
std::string Sha1(std::string_view bytes) { return Hash("SHA160", bytes); }
std::string Sha256(std::string_view bytes) { return Hash("SHA256", bytes); }

std::string RandomBytes(size_t count) {
  std::string bytes(count, '\0');
  for (size_t done = 0; done < count;) {
    const ssize_t size = getrandom(bytes.data() + done, count - done, 0);
    if (size < 0 && errno != EINTR) throw std::system_error(errno, std::generic_category(), "getrandom");
    // A call may yield fewer bytes than asked for, so the loop goes on from there. After EINTR the
    // size is -1, which counts as 0.
    done += size_t(std::max<ssize_t>(size, 0));
  }
  return bytes;
}

// Comparing strings may stop at the first difference, but its place in the digests doesn't tell
// where the inputs differ.
bool SecretsEqual(std::string_view a, std::string_view b) { return Sha256(a) == Sha256(b); }

bool EqualsIgnoringCase(std::string_view a, std::string_view b) {
  return std::ranges::equal(a, b, {}, ToLower, ToLower);
}

std::string_view Trim(std::string_view text) {
  // In text of white space alone nothing is found, and npos is cut down to the size. The search
  // below then gives npos too, and npos + 1 is 0.
  text.remove_prefix(std::min(text.find_first_not_of(WhiteSpace), text.size()));
  return text.substr(0, text.find_last_not_of(WhiteSpace) + 1);
}

std::vector<std::string_view> Split(std::string_view text, char separator) {
  std::vector<std::string_view> parts;
  // "a,, b" gives "a" from 0 to 1, nothing from 2 to 2, and "b" from 3 to 5.
  for (size_t start = 0, end; start < text.size(); start = end + 1) {
    end = std::min(text.find(separator, start), text.size());
    if (const std::string_view part = Trim(text.substr(start, end - start)); !part.empty()) parts.push_back(part);
  }
  return parts;
}

} // namespace orva::net
