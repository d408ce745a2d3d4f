#include "companions/redact.h"

#include <gtest/gtest.h>

namespace orva {
namespace {

TEST(Redaction, HidesLoginsQueriesAndStreamKeysWhereverAUrlStands) {
  const std::pair<const char*, const char*> cases[] = {
      {"no address here", "no address here"},
      {"rtsp://camera:554/main", "rtsp://camera:554/main"},
      {"rtsp://admin:secret@camera/main", "rtsp://***@camera/main"},
      {"rtsp://admin:p@ss/w o'rd@camera/main", "rtsp://***@camera/main"},
      {"RTMPS://ingest/app/key?sign=abc", "RTMPS://ingest/app/***?sign=***"},
      {"srt://host:9000?passphrase=secret&streamid=a", "srt://host:9000?passphrase=***&streamid=***"},
      {"srt://host:9000?passphrase=sec@ret", "srt://***"},
      {"udp://@239.0.0.1:1234", "udp://@239.0.0.1:1234"},
      {"Failed to open 'http://a:b@host/x.ts?token' or rtmp://host/live/key: gone",
       "Failed to open 'http://***@host/x.ts?***' or rtmp://host/live/*** gone"},
  };
  for (const auto& [text, expected] : cases) EXPECT_EQ(RedactUrls(text), expected);
  EXPECT_EQ(RedactUrl("rtmp://host/live/it's a key?token=a\"b"), "rtmp://host/live/***?token=***");
}

} // namespace
} // namespace orva
