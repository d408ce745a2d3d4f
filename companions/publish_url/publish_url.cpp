#include "companions/publish_url/publish_url.h"

#include <algorithm>

namespace orva {
namespace {

bool IsWord(std::string_view text) {
  return !text.empty() && std::ranges::none_of(text, [](unsigned char letter) { return letter <= ' '; });
}

bool Join(std::string_view base, std::string_view streamKey, std::string* url) {
  if (!IsWord(base) || !IsWord(streamKey)) return false;
  *url = std::string(base) + (base.ends_with('/') ? "" : "/") + std::string(streamKey);
  return true;
}

bool JoinForRtmp(std::string_view ingestUrl, std::string_view streamKey, std::string* url) {
  const bool isRtmp = ingestUrl.starts_with("rtmp://") || ingestUrl.starts_with("rtmps://");
  return isRtmp && Join(ingestUrl, streamKey, url);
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
  return JoinForRtmp(ingestUrl, streamKey, publishUrl) && Join(playBaseUrl, streamKey, playUrl);
}

} // namespace orva
