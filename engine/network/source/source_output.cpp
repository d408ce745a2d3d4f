/*
 * Hands the packets of one video and one audio stream to the receiver, and decodes and presents
 * those that it wants decoded. Take drops packets of streams that SetStreams has not set, works
 * out when a packet is due, asks the receiver, and pushes the packet into its medium's playout.
 * The playouts call DecodeVideo and DecodeAudio on their own threads, where a null packet ends
 * decoding. Those threads read the medium's stream without a lock, so Replace finishes a playout
 * before it changes the stream.
 */
#include "engine/network/source/source_output.h"

#include "engine/network/source/live_stream.h"
#include "engine/side_data.h"

#include <algorithm>
#include <utility>

namespace orva::source {
namespace {

using namespace std::chrono_literals;

Ticks MostLag(const OutputSettings& settings) { return settings.isLowLatency ? 1s : 5s; }

// Threads for whole frames delay the video, so they are kept for sizes that one core does not manage.
VideoDecoder::Threads ChooseThreads(const StreamInfo& stream, bool isLowLatency) {
  const uint64_t pixels = uint64_t(stream.width) * stream.height;
  if (pixels <= 1280 * 720) return VideoDecoder::Threads::One;
  // 1920x1080 has 2,073,600 pixels, below the 2,304,000 of 1920x1200, and gets slices. 3840x2160
  // gets frames, or slices with low latency.
  return isLowLatency || pixels <= 1920 * 1200 ? VideoDecoder::Threads::Slices : VideoDecoder::Threads::Frames;
}

} // namespace

// A null stream leaves its half of the format at the defaults. Two null streams thus give
// NetworkFormat{}, which SetStreams takes as known before the first announcement, so an output
// without streams stays silent.
NetworkFormat FormatOf(const StreamPointer& video, const StreamPointer& audio) {
  NetworkFormat format;
  if (video) {
    format.videoCodec = video->code.value_or(0);
    format.isRaw = video->IsRawVideo();
    format.width = video->width;
    format.height = video->height;
    format.frameRate = video->FrameRate();
  }
  if (audio) {
    format.audioFormat = audio->code.value_or(audio::Pcm);
    format.isAudioDecoded = audio->isDecoded;
    format.pcm = audio->pcm;
  }
  return format;
}

SourceOutput::SourceOutput(uint32_t number, const OutputSettings& settings, Presenter& presenter,
                           std::optional<NetworkFormat> known)
    : number(number),
      settings(settings),
      presenter(presenter),
      announced(known),
      video{.playout = {"orva-net-video", MostLag(settings),
                        [this](const SourcePacket* packet, Ticks lateness) { DecodeVideo(packet, lateness); }}},
      audio{.playout = {"orva-net-audio", MostLag(settings),
                        [this](const SourcePacket* packet, Ticks /*lateness*/) { DecodeAudio(packet); }}} {}

void SourceOutput::SetStreams(const StreamPointer& newVideo, const StreamPointer& newAudio) {
  if (newVideo != video.stream) {
    Replace(video, newVideo);
    needsKeyFrame = true;
  }
  if (newAudio != audio.stream) Replace(audio, newAudio);
  const NetworkFormat format = FormatOf(video.stream, audio.stream);
  if (format == announced.value_or(NetworkFormat{}) || settings.isClosed()) return;
  announced = format;
  settings.receiver->OnFormatChange(number, format);
}

void SourceOutput::Replace(Medium& medium, const StreamPointer& stream) {
  // This comes first, as the playout thread may still be decoding with the old stream. The arrival
  // delays start afresh, since those of one stream say nothing about the next.
  medium.playout.Finish();
  medium.stream = stream;
  medium.arrival = {};
}

void SourceOutput::Finish() {
  Replace(video, nullptr);
  Replace(audio, nullptr);
}

ReceivedPacket SourceOutput::Describe(const SourcePacket& packet) const {
  return {number, packet.Data(), packet.IsKeyFrame(), packet.Pts(), packet.Dts()};
}

// Senders put audio and video of the same moment up to a second apart, so the earlier medium waits for the later one.
int64_t SourceOutput::DueTime(Medium& medium, const Medium& other, const SourcePacket& packet, Ticks delay) {
  const int64_t now = NowInTicks();
  medium.arrival.Add(now - packet.Dts(), now);
  // The medium's own delay is the lower bound, and at most a second is added. With 200 ms here,
  // 900 ms in the other medium gives 900, 1500 gives 1200, and 100 gives 200. Low latency leaves
  // out this wait.
  int64_t arrival = medium.arrival.Least();
  if (other.arrival.IsKnown() && !settings.isLowLatency)
    arrival = std::clamp(other.arrival.Least(), arrival, arrival + TicksPerSecond);
  return packet.Dts() + arrival + delay.count();
}

SourcePacket SourceOutput::WithoutSideData(const SourcePacket& packet) {
  SourcePacket plain = packet.Share();
  sideData.clear();
  if (!settings.deliversMetadata || !video.stream->code || video.stream->IsRawVideo()) return plain;
  const Bytes data = packet.Data(), carrier = ExtractSideData(*video.stream->code, data, sideData);
  if (carrier.empty()) return plain;
  // The carrier is a part of `data`, so the packet becomes what lies before and behind it. With
  // 1000 bytes and a carrier from 100 to 150, scratch gets the first 100 and the last 850.
  scratch.assign(data.data(), carrier.data());
  scratch.insert(scratch.end(), carrier.data() + carrier.size(), data.data() + data.size());
  plain.SetData(scratch);
  return plain;
}

void SourceOutput::Take(const StreamPointer& stream, const SourcePacket& packet) {
  if (!Uses(stream)) return;
  // A host may write into a packet, so no two outputs share its bytes. Output 0, which is served last, needs no copy.
  SourcePacket own = packet.Share();
  if (number) own.SetData(packet.Data());
  stream == video.stream ? TakeVideo(own) : TakeAudio(own);
}

void SourceOutput::TakeVideo(const SourcePacket& received) {
  // This falls to false at the first key frame and stays so until SetStreams changes the video.
  needsKeyFrame &= !received.IsKeyFrame();
  if (needsKeyFrame || settings.isClosed()) return;
  SourcePacket packet = WithoutSideData(received);
  // The due time and Describe both need the DTS, so they come before it is cleared. Noting the
  // arrival before the callback also keeps the host's own time out of the delay.
  const int64_t due = DueTime(video, audio, packet, settings.videoDelay);
  const PacketUse use = settings.receiver->OnVideoPacket(Describe(packet));
  if (!sideData.empty() && !settings.isClosed()) settings.receiver->OnVideoMetadata(number, packet.Pts(), sideData);
  // Once the times have stepped back, as they may at the start of a call, libavcodec would use the DTS as times of the
  // frames from then on, which is a frame or two early.
  packet.libav->dts = NoTime;
  if (TakeResumption(packet)) video.playout.Break();
  // The flag comes from `received`, since `packet` may already be moved from when the other
  // arguments are evaluated.
  if (use == PacketUse::Decode) video.playout.Push(std::move(packet), received.IsKeyFrame(), due);
  if (use == PacketUse::Off) video.playout.Break();
}

void SourceOutput::TakeAudio(const SourcePacket& packet) {
  constexpr bool CanStartAnywhere = true;
  const int64_t due = DueTime(audio, video, packet, settings.audioDelay);
  const PacketUse use = settings.isClosed() ? PacketUse::Skip : settings.receiver->OnAudioPacket(Describe(packet));
  if (use == PacketUse::Decode) audio.playout.Push(packet.Share(), CanStartAnywhere, due);
  if (use == PacketUse::Off) audio.playout.Break();
}

// The packet is the frame. Like a decoded frame, it stays in memory until the next one has been shown.
void SourceOutput::ShowRawFrame(const SourcePacket& packet) {
  const StreamInfo& stream = *video.stream;
  const std::span<uint8_t> pixels = {packet.libav->data, packet.Data().size()};
  const SourcePacket previous = std::exchange(rawFrame, packet.Share());
  if (settings.receiver->OnVideoFrame({number, false, packet.Pts(), pixels}))
    presenter.Displays().first->Show(BlueFirst(*stream.code), stream.width, stream.height, pixels.data());
  lastShown = NowInTicks();
}

// A machine that is too slow shows what is in time, and some of the rest. Where that doesn't help, it decodes only key
// frames until it is in time again.
void SourceOutput::DecodeVideo(const SourcePacket* packet, Ticks lateness) {
  if (settings.isClosed() || (!packet && !video.isDecoding)) return;
  constexpr Ticks LongestGap = 100ms, MostLateness = 500ms;
  const bool isTooLate = packet && slowness.NoteLateness(lateness, NowInTicks());
  // Even when the decoder is too late, a frame goes out once 100 ms have passed since the last
  // one, so the picture keeps moving at up to about ten frames a second.
  const auto isLeftOut = [&] { return isTooLate && Ticks(NowInTicks() - lastShown) < LongestGap; };
  // A key frame ends the skipping whatever its lateness. Otherwise skipping starts at a packet
  // that is too late by more than 500 ms, and lasts until the next key frame, as the frames
  // between may refer to pictures that were not decoded.
  if (packet) skipsToKeyFrame = !packet->IsKeyFrame() && (skipsToKeyFrame || (isTooLate && lateness > MostLateness));
  if (packet && skipsToKeyFrame) return;
  if (video.stream->IsRawVideo()) return isLeftOut() ? void() : ShowRawFrame(*packet);
  // The first packet stores true even if opening fails, so that opening isn't tried again with the
  // next packet. The null packet stores false, and a packet after it opens the decoder anew.
  if (!std::exchange(video.isDecoding, packet != nullptr))
    videoDecoder.Open(*video.stream, settings.vendor, ChooseThreads(*video.stream, settings.isLowLatency));
  videoDecoder.SkipUnlessReferred(isTooLate);
  if (packet)
    videoDecoder.Send(*packet);
  else
    videoDecoder.Drain();
  while (videoDecoder.Receive()) {
    // The test stands before the left eye alone, so it doesn't split a stereo pair. Frames left
    // out are still received, which empties the decoder.
    if (isLeftOut()) continue;
    ShowFrame(settings.isStereo ? Eye::Left : Eye::Both);
    if (settings.isStereo) ShowFrame(Eye::Right);
  }
  if (!packet) videoDecoder.Close();
}

// Frames always have the announced size, which the host relies on.
void SourceOutput::ShowFrame(Eye eye) {
  const uint32_t width = video.stream->width, height = video.stream->height;
  const std::span<uint8_t> pixels = videoDecoder.Yv12(width, height, eye);
  if (pixels.empty() || settings.isClosed()) return;
  const double pixelAspect = settings.isStereo ? 1 : videoDecoder.PixelAspect();
  presenter.SetPixelAspect(pixelAspect);
  if (settings.receiver->OnVideoFrame({number, eye == Eye::Right, videoDecoder.Time(), pixels, pixelAspect}))
    presenter.Show(width, height, pixels.data(), eye);
  lastShown = NowInTicks();
}

void SourceOutput::DecodeAudio(const SourcePacket* packet) {
  if (settings.isClosed() || (!packet && !audio.isDecoding)) return;
  if (settings.concealsLosses && audio.stream->code == audio::Opus) return DecodeOpusOfCall(packet);
  if (!std::exchange(audio.isDecoding, packet != nullptr)) audioDecoder.Open(*audio.stream);
  if (packet)
    audioDecoder.Send(*packet);
  else
    audioDecoder.Drain();
  while (audioDecoder.Receive()) {
    const PcmFormat& format = audio.stream->pcm;
    const std::span<uint8_t> pcm = audioDecoder.Pcm(format);
    const int64_t time = audioDecoder.Time();
    const std::span<uint8_t> bridge =
        settings.concealsLosses ? concealer.Bridge(format, time, pcm) : std::span<uint8_t>();
    // The bridge fills the time before `pcm`, so it starts earlier by its own length: 480 frames
    // at 48,000 Hz put it 10 ms before `time`. Without a bridge this is 0, and PlaySamples ignores
    // the empty span.
    const int64_t frames = int64_t(bridge.size() / format.FrameBytes());
    PlaySamples(time - frames * TicksPerSecond / format.sampleRate, bridge);
    PlaySamples(time, pcm);
  }
  if (!packet) audioDecoder.Close();
}

void SourceOutput::DecodeOpusOfCall(const SourcePacket* packet) {
  // Nothing is opened here, but the flag must be set, or DecodeAudio would return at the null
  // packet before the decoder is closed.
  audio.isDecoding = packet != nullptr;
  if (!packet) return opusDecoder.Close();
  const std::span<uint8_t> pcm = opusDecoder.Decode(*packet);
  PlaySamples(opusDecoder.Time(), pcm);
}

void SourceOutput::PlaySamples(int64_t time, std::span<uint8_t> pcm) {
  // The receiver's answer decides whether the samples are played here. It is asked last, so it
  // gets no empty blocks and none after closing.
  if (!pcm.empty() && !settings.isClosed() && settings.receiver->OnAudioSamples(number, time, pcm))
    presenter.audio->Play(audio.stream->pcm, pcm.data(), pcm.size());
}

} // namespace orva::source
