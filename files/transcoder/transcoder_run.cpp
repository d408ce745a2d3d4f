#include "files/transcoder/transcoder_run.h"

#include "core/api/failure.h"
#include "core/runtime/log.h"
#include "engine/containers/container.h"
#include "files/editing/operation.h"
#include "include/orva/media.h"

#include <numeric>
#include <utility>

namespace orva {

// The host has chosen width and height for frames as they are stored.
void TranscoderRun::TurnByQuarter() {
  std::swap(own.width, own.height);
  std::swap(video.width, video.height);
  std::swap(video.encoder.aspect[0], video.encoder.aspect[1]);
  isTurned = true;
  deinterlacing.ExpectQuarterTurn();
}

// Unless the host has chosen the proportions, things keep their shape: the whole frame where it is stretched, and each
// pixel where it is fitted.
void TranscoderRun::ChooseAspect() {
  uint32_t(&aspect)[2] = video.encoder.aspect;
  const FileHeader& header = source.Header();
  if (aspect[0] || aspect[1] || !header.aspectX || !header.aspectY) return;
  uint64_t x = header.aspectX, y = header.aspectY;
  if (isTurned) std::swap(x, y);
  if (ScaleMode(video.scaleMode) != ScaleMode::Stretch) {
    x *= uint64_t(own.height) * video.width;
    y *= uint64_t(own.width) * video.height;
  }
  const uint64_t common = std::gcd(x, y);
  if (std::max(x, y) / common > UINT16_MAX) return;
  aspect[0] = uint32_t(x / common);
  aspect[1] = uint32_t(y / common);
}

// Players guess a matrix that the source doesn't name from the size, so it needs a name where another size would
// mislead them.
void TranscoderRun::NameMatrix(ColorTags& color) const {
  constexpr uint8_t Bt709 = 1, Bt601 = 6; // as ColorTags counts them
  const FrameFormat& stored = source.Description().video;
  const Matrix matrix = MatrixOfSize(stored.width, stored.height);
  if (color.matrix == ColorTags::Unknown && matrix != MatrixOfSize(video.width, video.height))
    color.matrix = matrix == Matrix::Bt709 ? Bt709 : Bt601;
}

StreamFormat TranscoderRun::OutputFormat() const {
  const auto& [channels, bitsPerSample, sampleRate] = source.Description().audio;
  return {.colorSpace = colorSpace,
          .width = video.width,
          .height = video.height,
          .frameRate = video.frameRate,
          .channels = channels,
          .bitsPerSample = bitsPerSample,
          .sampleRate = sampleRate,
          .aspectX = video.encoder.aspect[0],
          .aspectY = video.encoder.aspect[1]};
}

Status TranscoderRun::Open(const std::string& outputName, uint32_t decoderType) {
  constexpr int64_t LongestAudioLead = TicksPerSecond / 5;
  const FileDescription& formats = source.Description();
  deinterlacing.SetEnabled(1);
  deinterlacing.SetMethod(ORVA_DEINTERLACE_MOTION_ADAPTIVE);
  const bool isUpright = !FindContainerFormat(outputName).structure->hasRotation;
  frames = source.DecodeVideo(decoderType, isUpright);
  pcm = source.DecodeAudio();
  const std::optional<int64_t> firstTime = frames && pcm ? frames->NextTime() : std::nullopt;
  if (!firstTime) return Fail(status::Failed, "%s: its video can't be decoded", source.Path());
  // Audio that begins a moment before the video is the priming of its encoder. It must not put the frames between their
  // times.
  origin = *firstTime <= LongestAudioLead ? std::max<int64_t>(*firstTime, 0) : 0;
  duration = TicksToSeconds(source.Length(MediaLength::Duration) - origin);
  if (isUpright && source.HasQuarterTurn()) TurnByQuarter();
  ChooseAspect();
  FileHeader header = source.Header();
  const uint32_t codec = video.encoder.format;
  colorSpace = frames->ChooseColors(codec == video::H265 || codec == video::Av1, header.picture);
  const StreamFormat format = OutputFormat();
  header.picture.color.range = ColorTags::Limited; // as all decoded frames
  NameMatrix(header.picture.color);
  if (!OpenEncoder(format, header.picture))
    return Fail(status::Failed, "%s: there is no encoder for these settings", outputName);

  audio.emplace(*pcm, origin, encoder, formats.audio, output.Sink());
  audioFramesPerSecond = double(format.sampleRate) / audio::FrameSamples(formats.audioFormat, format.sampleRate);
  WriteLog("%f", audioFramesPerSecond);
  const Status result = output.Open(
      outputName, {.format = format, .videoFormat = video.encoder.format, .audioFormat = formats.audioFormat});
  output.SetHeader(header);
  return result;
}

bool TranscoderRun::OpenEncoder(const StreamFormat& format, const PictureTags& picture) {
  if (!encoder.Create({.format = format,
                       .settings = video.encoder,
                       .audio = {.format = source.Description().audioFormat},
                       .picture = picture}))
    return false;
  if (!encoder.HasVideo()) return false;
  encoder.Run();
  return true;
}

Status TranscoderRun::EncodeFrame() {
  constexpr double Tolerance = 0.2, LogInterval = 10; // part of a frame; seconds of the output
  seconds = double(frameCount) / video.frameRate;
  if (seconds >= nextLogTime) {
    nextLogTime = seconds + LogInterval;
    WriteLog("[T:%2.6f] [V:%lld] [A:%lld]", seconds, frameCount, int64_t(audioFramesPerSecond * seconds));
  }
  ++frameCount;
  if (const Status failure = DecodeUntil(origin + SecondsToTicks(seconds + Tolerance / video.frameRate)))
    return failure;
  const std::optional<FrameView> raw = FitFrame();
  Packet packet;
  if (!raw || !encoder.EncodeVideo(*raw, uint64_t(SecondsToTicks(seconds)), /*makeKeyFrame=*/false, &packet))
    return Fail(status::Failed, "%s: a frame could not be encoded", source.Path());
  PutBehindAudio(packet);
  return SuccessIf(!output.HasFailed(), "the output could not be written");
}

// Fields are only kept where no row leaves its own.
bool TranscoderRun::KeepsFields() const { return encoder.CodesFields() && !isTurned && own.height == video.height; }

// Few players remove the combs of interlaced frames, and none does unless the video says that it has them.
void TranscoderRun::TakeFrame() {
  const std::span<uint8_t> taken = frames->Take();
  if (taken.empty()) return;
  frame = taken;
  if (frames->IsInterlaced() && !KeepsFields())
    deinterlacing.Apply({colorSpace, own.width, own.height, frame.data()}, Eye::Left);
}

// The first frame also stands for the time before it. A broken timestamp must neither cost the frames that follow nor
// make the output endless.
Status TranscoderRun::DecodeUntil(int64_t time) {
  constexpr int64_t FarthestBack = TicksPerSecond;
  std::optional<int64_t> next;
  while ((next = frames->NextTime()) && (*next <= time || frame.empty())) {
    if (!frame.empty() && *next < frameTime - FarthestBack) break;
    frameTime = *next;
    TakeFrame();
  }
  const int64_t end = origin + SecondsToTicks(duration);
  const bool runsBack = next && *next <= time;
  if (runsBack || std::min({next.value_or(end), pcm->NextTime().value_or(end), end}) > time + LongestPause)
    return Fail(status::Failed, "%s: its timestamps jump: repair it first", source.Path());
  return SuccessIf(!frame.empty(), "%s: no frame could be decoded", source.Path());
}

// The encoder can stretch a frame itself, so only the other modes need the fitter.
std::optional<FrameView> TranscoderRun::FitFrame() {
  const ScaleMode mode = ScaleMode(std::min(video.scaleMode, uint32_t(ScaleMode::Fill)));
  if (mode == ScaleMode::Stretch || (own.width == video.width && own.height == video.height))
    return PlanesInMemory(colorSpace, own.width, own.height, frame.data());
  FrameView target = fitted.Hold(colorSpace, video.width, video.height).Planes();
  const CheckedFrame whole = {.planes = PlanesInMemory(colorSpace, own.width, own.height, frame.data()),
                              .scaleMode = mode};
  target.matrix = whole.planes.matrix; // the output names it
  if (!fitter.Fit(whole, target)) return std::nullopt;
  return target;
}

// The audio follows the packets and not the frames, since an encoder with B-frames may hold back seconds of them.
void TranscoderRun::PutBehindAudio(const Packet& packet) {
  if (!packet.length) return;
  audio->EncodeUntil(int64_t(packet.dts));
  output.Sink().PutVideo(packet, {});
}

Status TranscoderRun::Finish() {
  for (Packet packet; encoder.DrainVideo(&packet);) PutBehindAudio(packet);
  audio->EncodeUntil(SecondsToTicks(seconds));
  audio->Drain();
  encoder.Destroy(true);
  if (frames->HasMissedPart() || pcm->HasMissedPart())
    return Fail(status::Failed, "%s: a part of it is missing or can't be read: repair it first", source.Path());
  return output.Finish();
}

} // namespace orva
