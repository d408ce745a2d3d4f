/*
 * Builds publish URLs by joining a base and a stream key. The public functions go through
 * JoinForRtmp, which calls Join and then checks the scheme; the YouKu pair also makes a play URL
 * with Join alone. No state is kept, and the char pointers must not be null, since each becomes a
 * string_view.
 */
#include "companions/publish_url/publish_url.h"

#include "companions/net/encoding.h"
#include "companions/net/url.h"

#include <algorithm>

namespace orva {
namespace {

bool IsWord(std::string_view text) {
  // Unsigned, so that bytes from 0x80 up, as in UTF-8, don't count as negative and fail.
  return !text.empty() && std::ranges::none_of(text, [](unsigned char letter) { return letter <= ' '; });
}

bool Join(std::string_view base, std::string_view streamKey, std::string* url) {
  const std::string start = net::TidyUrl(base), key(net::Trim(streamKey));
  if (!IsWord(start) || !IsWord(key)) return false;
  *url = start + (start.ends_with('/') ? "" : "/") + key;
  return true;
}

bool JoinForRtmp(std::string_view ingestUrl, std::string_view streamKey, std::string* url) {
  // The scheme is tested on the joined text, so *url may be written although the result is false.
  return Join(ingestUrl, streamKey, url) && (url->starts_with("rtmp://") || url->starts_with("rtmps://"));
}

} // namespace

bool TyGetFacebookRtmpPubilshUrl(const char* ingestUrl, const char* streamKey, std::string* publishUrl) {
  return JoinForRtmp(ingestUrl, streamKey, publishUrl);
}

bool TyGetYoutubeRtmpPubilshUrl(const char* ingestUrl, const char* streamKey, std::string* publishUrl) {
  return JoinForRtmp(ingestUrl, streamKey, publishUrl);
}

bool TyGetTwitchRtmpPubilshUrl(const char* ingestUrl, const char* streamKey, std::string* publishUrl) {
  return JoinForRtmp(ingestUrl, streamKey, publishUrl);
}

bool TyGetKuaishouRtmpPubilshUrl(const char* ingestUrl, const char* streamKey, std::string* publishUrl) {
  return JoinForRtmp(ingestUrl, streamKey, publishUrl);
}

bool TyGetYouKuRtmpPubilshUrlEx(const char* ingestUrl, const char* streamKey, std::string* publishUrl,
                                std::string* playUrl) {
  return TyGetYouKuRtmpPubilshUrl(ingestUrl, ingestUrl, streamKey, publishUrl, playUrl);
}

bool TyGetYouKuRtmpPubilshUrl(const char* ingestUrl, const char* playBaseUrl, const char* streamKey,
                              std::string* publishUrl, std::string* playUrl) {
  // A bad ingest URL leaves *playUrl untouched, as the second join is then skipped.
  return JoinForRtmp(ingestUrl, streamKey, publishUrl) && Join(playBaseUrl, streamKey, playUrl);
}

} // namespace orva
