// Keeps the secrets that URLs carry out of the log.
#pragma once

#include <string>
#include <string_view>

namespace orva {

// Returns the text with "***" in place of these parts of every URL in it: the login before the host, the values of the
// query, and the stream key, which is the last part of an RTMP path.
std::string RedactUrls(std::string_view text);
// Takes a text that is one URL as a whole. Blanks and quotes in it would end it for RedactUrls.
std::string RedactUrl(std::string url);

// While such an object lives, RedactUrls on this thread also masks its text wherever that stands: servers quote stream
// keys in their error messages.
class KnownSecret {
 public:
  explicit KnownSecret(std::string text);
  ~KnownSecret();
  KnownSecret(const KnownSecret&) = delete;
  KnownSecret& operator=(const KnownSecret&) = delete;

 private:
  const std::string text;
  const std::string* const outer;
};

} // namespace orva
