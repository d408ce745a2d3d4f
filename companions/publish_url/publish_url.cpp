#include "companions/publish_url/publish_url.h"

#include <algorithm>

namespace orva {
namespace {

constexpr int Joined = 0, Rejected = 1;

bool IsWord(std::string_view text) {
  return !text.empty() && std::ranges::none_of(text, [](unsigned char letter) { return letter <= ' '; });
}

int Join(std::string_view base, std::string_view streamKey, std::string* url) {
  if (!IsWord(base) || !IsWord(streamKey)) return Rejected;
  *url = std::string(base) + (base.ends_with('/') ? "" : "/") + std::string(streamKey);
  return Joined;
}

int JoinForRtmp(std::string_view ingestUrl, std::string_view streamKey, std::string* url) {
  const bool isRtmp = ingestUrl.starts_with("rtmp://") || ingestUrl.starts_with("rtmps://");
  return isRtmp ? Join(ingestUrl, streamKey, url) : Rejected;
}

} // namespace

int TyGetFacebookRtmpPubilshUrl(const char* ingestUrl, const char* streamKey, std::string* publishUrl) {
  return JoinForRtmp(ingestUrl, streamKey, publishUrl);
}

int TyGetYoutubeRtmpPubilshUrl(const char* ingestUrl, const char* streamKey, std::string* publishUrl) {
  return JoinForRtmp(ingestUrl, streamKey, publishUrl);
}

int TyGetTwitchRtmpPubilshUrl(const char* ingestUrl, const char* streamKey, std::string* publishUrl) {
  return JoinForRtmp(ingestUrl, streamKey, publishUrl);
}

int TyGetKuaishouRtmpPubilshUrl(const char* ingestUrl, const char* streamKey, std::string* publishUrl) {
  return JoinForRtmp(ingestUrl, streamKey, publishUrl);
}

int TyGetYouKuRtmpPubilshUrlEx(const char* ingestUrl, const char* streamKey, std::string* publishUrl,
                               std::string* playUrl) {
  return TyGetYouKuRtmpPubilshUrl(ingestUrl, ingestUrl, streamKey, publishUrl, playUrl);
}

int TyGetYouKuRtmpPubilshUrl(const char* ingestUrl, const char* playBaseUrl, const char* streamKey,
                             std::string* publishUrl, std::string* playUrl) {
  return JoinForRtmp(ingestUrl, streamKey, publishUrl) == Joined ? Join(playBaseUrl, streamKey, playUrl) : Rejected;
}

} // namespace orva
