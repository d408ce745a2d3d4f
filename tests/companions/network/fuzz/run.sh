#!/bin/bash
# Fuzzes the RTSP, RTMP and HTTP servers with libFuzzer (packages clang and libclang-rt-dev).
#   run.sh [SECONDS]     works in build-fuzz/, where a failing input is left. Keep it as a case in hostile_test.cpp.
set -e
cd "$(dirname "$0")/../../../.."
here=tests/companions/network/fuzz out=build-fuzz
mkdir -p $out/corpus
libraries="libavformat libavcodec libavutil srt"
flags="-std=c++20 -O1 -g1 -I. -D_GLIBCXX_ASSERTIONS -fsanitize=address,undefined -fno-sanitize-recover=all $(pkg-config --cflags $libraries)"
ls companions/net/*.cpp companions/engine/network/{.,hls,mms,rtmp,rtp,rtsp,srt,ts}/*.cpp companions/redact.cpp \
  companions/engine/{bitstream,side_data}.cpp platform/{thread,output_file,whole_file}.cpp tests/support/tcp_peer.cpp \
  $here/server_fuzzer.cpp | grep -v sender_component |
  xargs -P "${JOBS:-4}" -I{} sh -c "ccache clang++ $flags -fsanitize=fuzzer-no-link -c {} -o $out/\$(basename {} .cpp).o"
clang++ $flags -fsanitize=fuzzer $out/*.o $(pkg-config --libs $libraries) -lhttp_parser -o $out/server_fuzzer

# One good conversation for each way in.
seed() { printf "$2" >$out/corpus/seed-$1; }
digest='Authorization: Digest username="ann", realm="Orva", nonce="00", uri="/live/0", qop=auth, nc=1, response="00"\r\n'
connect() { echo "\3\0\0\0\0\0$1\24\0\0\0\0\2\0\7connect\0\77\360\0\0\0\0\0\0\3\0\3app\2\0$2\0\0\11"; }
seed rtsp '\0DESCRIBE rtsp://a:1/0?b RTSP/1.0\r\nCSeq: 1\r\nRequire: www.onvif.org/ver20/backchannel\r\n\r\nSET_PARAMETER /0 RTSP/1.0\r\nContent-Length: 8\r\n\r\n1: 1.2.3GET_PARAMETER /0 RTSP/1.0\r\nContent-Length: 1\r\n\r\na'
seed rtsp-login "\1DESCRIBE /0 RTSP/1.0\r\n$digest\r\nDESCRIBE /0 RTSP/1.0\r\nAuthorization: Basic YW5uOnNlY3JldA==\r\n\r\n"
seed tunnel-get '\2GET /0 HTTP/1.0\r\nx-sessioncookie: a\r\n\r\nOPTIONS * RTSP/1.0\r\n\r\n'
seed rtmp "\3$(connect '\43' '\4live')\3\0\0\0\0\0\25\24\1\0\0\0\2\0\4play\0\0\0\0\0\0\0\0\0\5\2\0\0010"
seed rtmp-login "\4$(connect '\121' '\62live?authmod=adobe&user=a&response=b&opaque=c&d=ef')"
seed http '\5POST /a HTTP/1.1\r\nTransfer-Encoding: chunked\r\nExpect: 100-continue\r\n\r\n0\r\n\r\nHEAD /live/0 HTTP/1.1\r\n\r\nGET /live/0.flv HTTP/1.1\r\n\r\n'
seed http-login "\6GET /live/0 HTTP/1.1\r\n$digest\r\n"
seed session '\7SETUP /0/trackID=0 RTSP/1.0\r\n@\r\nTransport: RTP/AVP;client_port=9-9,RTP/AVP/TCP\r\n\r\nPLAY /0 RTSP/1.0\r\n@\r\n\r\n$\2\0\22\260\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0a\1PAUSE /0 RTSP/1.0\r\n@\r\n\r\nTEARDOWN /0 RTSP/1.0\r\n@\r\n\r\n'
seed tunnel '\10OPTIONS * RTSP/1.0\r\n\r\n  T1BUSU9OUyAqIFJUU1Av'
cd $out && exec ./server_fuzzer corpus -max_len=4096 -max_total_time="${1:-120}"
