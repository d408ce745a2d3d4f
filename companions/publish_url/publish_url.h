// LXRTMP makes the publish URLs of the named video services. Each of them shows its users an ingest URL and a stream
// key, and the publish URL is the two joined with a slash; nothing is looked up on the network.
//
// They fail for an ingest URL that is not rtmp:// or rtmps://, for an empty key, and for blanks or control characters
// in either.
#pragma once

#include <string>

namespace orva {

bool TyGetFacebookRtmpPubilshUrl(const char* ingestUrl, const char* streamKey, std::string* publishUrl);
bool TyGetYoutubeRtmpPubilshUrl(const char* ingestUrl, const char* streamKey, std::string* publishUrl);
bool TyGetTwitchRtmpPubilshUrl(const char* ingestUrl, const char* streamKey, std::string* publishUrl);
bool TyGetKuaishouRtmpPubilshUrl(const char* ingestUrl, const char* streamKey, std::string* publishUrl);
// The stream is played where it is published.
bool TyGetYouKuRtmpPubilshUrlEx(const char* ingestUrl, const char* streamKey, std::string* publishUrl,
                                std::string* playUrl);
// The stream is played under the same key at `playBaseUrl`, which may have any scheme.
bool TyGetYouKuRtmpPubilshUrl(const char* ingestUrl, const char* playBaseUrl, const char* streamKey,
                              std::string* publishUrl, std::string* playUrl);

} // namespace orva
