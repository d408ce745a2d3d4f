#!/usr/bin/env bash
# Fuzzes our parsers of what a network peer sends, with libFuzzer.
#   run.sh server [SECONDS]       the RTSP, RTMP and HTTP servers
#   run.sh av1 [SECONDS]          the client's AV1 depacketizer
#   run.sh properties [SECONDS]   the client's reading of replies to property requests
#   run.sh rtp [SECONDS]          the client's reading of RTP and of its description
#   run.sh ndi [SECONDS]          the messages of the NDI layer
#   run.sh room [SECONDS]         the messages of a WebRTC room
#   run.sh digest [SECONDS]       the challenges of a SIP registrar
# What it finds belongs in the tests as a case, the servers' in hostile_test.cpp.
source "$(dirname "$0")/../../../support/fuzzing.sh"
target=${1:?server, av1, properties, rtp, ndi, room or digest} seconds=${2:-}
network=engine/network
declare -A sources=(
  [server]="companions/net/*.cpp $network/{.,hls,rtmp,rtp,rtsp}/*.cpp"
  [av1]="$network/source/av1_depacketizer.cpp engine/bitstream.cpp"
  [properties]="companions/net/*.cpp $network/rtsp/{requester,rtsp_reader}.cpp
    $network/source/{rtsp_connection,rtsp_parameters}.cpp"
  [rtp]="$network/rtsp/rtsp_reader.cpp engine/source/{demuxer,packet_form}.cpp engine/bitstream.cpp
    $network/source/{av1_depacketizer,parameter_set_filter,sdp_reader,transport_frames}.cpp
    $network/source/rtp_{frames,medium,receiver,unpacker}.cpp"
  [ndi]="$network/ndi/messages.cpp"
  [room]="companions/webrtc/messages.cpp"
  [digest]="companions/sip/request.cpp companions/net/{authentication,encoding}.cpp")
build_fuzzer "$target" $(eval ls ${sources[$target]} | grep -v sender_component) \
  "tests/engine/network/fuzz/${target}_fuzzer.cpp"

# The corpus begins with one good conversation for each way in.
seed() { printf "$2" >"build-fuzz/$target/corpus/seed-$1"; }
if [ $target = av1 ]; then
  seed av1 '\10\150\3\10ab\60cd\3\220ef\204\0\2\60g'
elif [ $target = ndi ]; then
  seed header 'ORVN\1\5\0\0\0\0\0\1\0\0\0\14\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0'
  seed format '21VY\0\0\0\2\0\0\0\2\0\0\0\36\0\0\0\1\0\0\0\1\0\0\0\2\0\0\0\20\0\0\273\200'
elif [ $target = room ]; then
  seed offer '{"type":"offer","to":2,"call":7,"sdp":"v=0\\r\\n"}'
  seed property '{"type":"set","name":"a","value":"\\u00fc","request":1}'
elif [ $target = digest ]; then
  seed md5 'Digest realm="a", nonce="b", qop="auth,auth-int", algorithm=MD5, opaque="c", stale=true'
  seed sha256 'Digest realm="a\\"b", nonce="c", algorithm=SHA-256'
elif [ $target = rtp ]; then
  session() { # KIND TYPE ENCODING: with three packets
    printf 'v=0\r\nm=%s 0 RTP/AVP %d\r\na=rtpmap:%d %s\r\na=fmtp:%d mode=AAC-hbr;sizelength=13;config=1190\r\n\0' $1 $2 $2 $3 $2
    for number in 1 2 3; do
      printf "\\22\\1\\200\\$(printf %o $((128 + $2)))\\0\\$number\\0\\0\\0\\$number\\0\\0\\0\\1\\145\\210\\200\\20ab"
    done
  }
  for encoding in H264 H265 AV1 VP8 VP9 MP4V-ES; do session video 96 $encoding/90000 >"build-fuzz/rtp/corpus/$encoding"; done
  for encoding in mpeg4-generic MP4A-LATM opus L16; do session audio 97 $encoding/48000/2 >"build-fuzz/rtp/corpus/$encoding"; done
  session video 32 MPV/90000 >build-fuzz/rtp/corpus/MPV
  session video 26 JPEG/90000 >build-fuzz/rtp/corpus/JPEG
  session video 26 H264/90000 >build-fuzz/rtp/corpus/renamed
  session video 33 MP2T/90000 >build-fuzz/rtp/corpus/MP2T
elif [ $target = properties ]; then
  reply='RTSP/1.0 200 OK\r\nContent-Length: 9\r\n\r\nname: a\r\n'
  seed login "\0RTSP/1.0 401 No\r\nWWW-Authenticate: Digest realm=\"a\", nonce=\"b\", qop=auth, algorithm=MD5\r\n\r\n$reply"
  seed tunnel "\1HTTP/1.0 200 OK\r\n\r\n$reply"
else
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
fi
fuzz "$target" "$seconds"
