#include "engine/repair/decoder_check.h"

#include "engine/libav_log.h"
#include "engine/stream_times.h"
#include "engine/syntax/h264_syntax.h"

#include <algorithm>

namespace orva::repair {
namespace {

using namespace containers;
using namespace source;

// Cameras write messages (SEI) that break the rules, and a strict decoder then refuses the frame. Some software marks
// its own as the slices of a key frame to which no other may refer, which can't be.
bool IsMisleading(uint32_t codec, Bytes unit) {
  constexpr uint8_t EarlyMessage = 39, LateMessage = 40, UselessKeyFrame = 5;
  const int type = unit[0] >> 1 & 63;
  return codec == color::H265 ? type == EarlyMessage || type == LateMessage : unit[0] == UselessKeyFrame;
}

std::vector<uint8_t> WithoutMisleading(uint32_t codec, Bytes frame) {
  constexpr uint8_t StartCode[] = {0, 0, 0, 1};
  std::vector<uint8_t> rest;
  Bytes units = frame;
  for (Bytes unit = NextUnit(units); !unit.empty(); unit = NextUnit(units)) {
    if (IsMisleading(codec, unit)) continue;
    Append(rest, StartCode);
    Append(rest, unit);
  }
  return rest;
}

// Decoders complain about damage inside a frame, too, which harms no other unless that refers to it.
bool IsAboutReference(std::string_view message) {
  return std::ranges::any_of(std::initializer_list<std::string_view>{"eference", "ref ", "POC", "gap", "short term"},
                             [&](std::string_view word) { return message.find(word) != message.npos; });
}

// Without its parameter sets, or with damaged ones, no decoder can show a frame.
bool IsAboutParameterSets(std::string_view message) {
  return std::ranges::any_of(
      std::initializer_list<std::string_view>{"non-existing PPS", "PPS id out of range", "SPS 0 does not exist"},
      [&](std::string_view word) { return message.find(word) != message.npos; });
}

// libavcodec can't decode interlaced frames with constrained intra prediction.
bool IsBeyondDecoder(Bytes keyFrame) {
  h264::SliceParser parser;
  std::optional<h264::SliceHeader> slice;
  for (Bytes unit = NextUnit(keyFrame); !unit.empty() && !slice; unit = NextUnit(keyFrame)) {
    const uint8_t type = h264::TypeOf(unit);
    if (type == h264::SequenceSetUnit || type == h264::PictureSetUnit) parser.AddParameterSet(unit);
    if (type == h264::SliceUnit || type == h264::IdrUnit) slice = parser.Read(unit);
  }
  return slice && slice->isIntraConstrained && slice->sequence.mixesFields;
}

SourcePacket ForDecoder(uint32_t codec, const TrackPacket& from) {
  SourcePacket packet;
  if (codec == color::H265 || codec == color::H264)
    packet.SetData(WithoutMisleading(codec, from.data));
  else
    packet.SetData(from.data);
  packet.libav->dts = from.dts;
  if (from.isKeyFrame) packet.libav->flags |= AV_PKT_FLAG_KEY;
  return packet;
}

} // namespace

VideoCheck::VideoCheck(const Track& track)
    : codec(track.codec), awaitsParameterSets(codec == color::H264 || codec == color::H265) {
  // Frames of AV1 have been checked by decoding them already.
  if (!track.IsCompressedVideo() || codec == color::Av01) return;
  StreamInfo stream = DescribeVideoStream(codec, track.frameRate);
  const std::shared_ptr<AVCodecParameters> parameters = CopyParameters(*stream.parameters);
  parameters->video_delay = MostReordered; // the decoder would guess, and drop the frames for which it guesses too low
  stream.parameters = parameters;
  if (decoder.OpenStrictly(stream, VideoDecoder::Threads::Slices)) decoder.ShowDamagedFrames();
}

void VideoCheck::Look(CheckedFrame& frame) {
  constexpr size_t LongestDelay = 40; // packets: 16 frames that wait to be shown may be of two fields each
  constexpr size_t MostBytes = 512 << 20;
  awaitsParameterSets = awaitsParameterSets && !HasParameterSets(codec, frame.bytes);
  frame.isBroken |= awaitsParameterSets; // No decoder can show it.
  if (codec == color::H264 && frame.packet.isKeyFrame && IsBeyondDecoder(frame.bytes)) Dismiss();
  if (!decoder.IsOpen()) return;
  frame.isBeingDecoded = true;
  waitingBytes += frame.bytes.size();
  Sent& sent = waiting.emplace_back(Sent{&frame});
  if (frame.isBroken)
    sent.result = Result::Damage; // Its garbage would only confuse the decoder.
  else
    Decode(sent);
  Settle(waitingBytes > MostBytes ? 0 : LongestDelay);
}

void VideoCheck::Decode(Sent& sent) {
  const SourcePacket packet = ForDecoder(codec, sent.frame->packet);
  packet.libav->pts = firstWaiting + int64_t(waiting.size()) - 1; // which its picture will have, too
  const uint64_t refused = decoder.RefusedPackets();
  bool lacksParameterSets = false;
  const LibavMessageTap tap([&](std::string_view message) {
    lacksParameterSets |= IsAboutParameterSets(message);
    (IsAboutReference(message) ? sent.lacksReference : sent.hasComplaint) = true;
  });
  decoder.Send(packet);
  TakePictures();
  // Decoders also complain about some intact frames. So a key frame counts as damaged only if it yields no picture
  // either.
  const bool isKeyFrame = sent.frame->packet.isKeyFrame;
  sent.lacksReference &= sent.frame->isDoubtful && !isKeyFrame;
  sent.hasComplaint &= sent.frame->isDoubtful && !sent.frame->isWhole;
  hasUnderstood |= lacksParameterSets;
  if (decoder.RefusedPackets() > refused || lacksParameterSets || (sent.hasComplaint && !isKeyFrame))
    sent.result = Result::Damage;
}

void VideoCheck::TakePictures() {
  while (decoder.Receive()) {
    const AVFrame& picture = decoder.Frame();
    hasUnderstood |= !picture.decode_error_flags;
    const int64_t place = picture.pts - firstWaiting;
    if (place < 0 || place >= int64_t(waiting.size())) continue;
    Sent& sent = waiting[size_t(place)];
    if (sent.result == Result::Awaited)
      sent.result = picture.decode_error_flags && !sent.frame->isWhole ? Result::Damage : Result::Picture;
  }
}

// The decoder holds back only the last pictures. If it has complained about every frame from the first key frame on,
// its complaints are ignored.
void VideoCheck::Settle(size_t mostAwaited) {
  const auto overdue = waiting.end() - ptrdiff_t(std::min(waiting.size(), mostAwaited));
  if (!hasUnderstood) {
    const auto isKeyFrame = [](const Sent& sent) { return sent.frame->packet.isKeyFrame; };
    if (!mostAwaited || std::any_of(waiting.begin(), overdue, isKeyFrame)) Dismiss();
    return;
  }
  while (!waiting.empty() && (waiting.front().result != Result::Awaited || waiting.size() > mostAwaited)) {
    const auto& [frame, result, lacksReference, hasComplaint] = waiting.front();
    frame->hasNoPicture = result == Result::Awaited;
    frame->isBroken |= result == Result::Damage || (frame->hasNoPicture && hasComplaint);
    frame->lacksReference = lacksReference;
    frame->isBeingDecoded = false;
    waitingBytes -= frame->bytes.size();
    waiting.pop_front();
    ++firstWaiting;
  }
}

void VideoCheck::Dismiss() {
  decoder.Close();
  for (const Sent& sent : waiting) sent.frame->isBeingDecoded = false;
  waiting.clear();
}

void VideoCheck::End() {
  if (!decoder.IsOpen()) return;
  decoder.Drain();
  TakePictures();
  Settle(0);
}

AudioCheck::AudioCheck(const Track& track)
    : core(track.codec == audio::Aac ? AacCore::Make(AacCore::LowComplexity, track.sampleRate, track.channels)
                                     : std::nullopt) {
  if (!track.IsPcm()) decoder.Open(DescribeAudioStream(track.codec, track.Pcm()));
}

bool AudioCheck::IsDamaged(Bytes bytes) {
  ++packets;
  if (!decoder.IsOpen()) return false;
  SourcePacket packet;
  packet.SetData(bytes);
  hasMetHeader |= core && AacCore::ReadAdts(bytes);
  if (std::vector<uint8_t> framed; hasMetHeader && !AacCore::ReadAdts(bytes)) {
    core->AddAdtsHeader(bytes, framed);
    packet.SetData(framed);
  }
  bool hasAudio = false, hasComplaint = false;
  const LibavMessageTap tap([&](std::string_view) { hasComplaint = true; });
  decoder.Send(packet);
  while (decoder.Receive()) hasAudio = true;
  const bool isGood = hasAudio && !hasComplaint;
  hasUnderstood |= isGood;
  const bool isRefused = hasUnderstood && !isGood;
  refused += isRefused;
  return isRefused;
}

} // namespace orva::repair
