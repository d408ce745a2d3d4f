/*
 * Passes audio on as it is when the call can send it, and otherwise decodes it to the PCM format
 * of the call and encodes that, unless PCM itself is sent. Open chooses the way and comes before
 * Add, which tells from the open decoder whether to convert. Both ways end in Pass, which settles
 * the time before it calls the output.
 */
#include "engine/network/call/call_audio.h"

#include <algorithm>

#include <opus/opus.h>

namespace orva::network {
namespace {

bool IsG711(uint32_t code) { return code == audio::G711ALaw || code == audio::G711ULaw; }

} // namespace

// AAC with ADTS headers counts as being in form, since Add only has to strip them. G.711 must also
// match in channels and rate, and PCM in its whole format; for other codecs the same code is
// enough.
bool CallAudio::IsInForm() const {
  if (fed.code == audio::AacAdts) return sent.code == audio::Aac;
  if (fed.code != sent.code) return false;
  if (IsG711(fed.code)) return fed.pcm.channels == sent.pcm.channels && fed.pcm.sampleRate == sent.pcm.sampleRate;
  return fed.code != audio::Pcm || fed.pcm == sent.pcm;
}

bool CallAudio::Open() {
  if (IsInForm()) return true;
  if (!sent.pcm.IsValid() || !decoder.Open(source::DescribeAudioStream(fed.code, fed.pcm))) return false;
  if (sent.code == audio::Pcm) return true;
  encoder = std::dynamic_pointer_cast<EncodesAudio>(MakeAudioEncoder(*FindAudioCodec(sent.code)));
  return encoder->SetEncoderFormat(sent.pcm, /*bitRate=*/0) && encoder->GetFrameSize(&frameSamples);
}

void CallAudio::Add(Bytes packet, int64_t time, const Output& output) {
  if (!decoder.IsOpen()) return Pass(sent.code == audio::Aac ? StripAdtsHeader(packet) : packet, time, output);
  input.SetData(packet);
  input.libav->pts = input.libav->dts = time;
  // One packet may give no block of PCM or several, so the decoder is drained before the next
  // packet.
  for (decoder.Send(input); decoder.Receive();) {
    if (encoder)
      Encode(decoder.Pcm(sent.pcm), decoder.Time(), output);
    else
      Pass(decoder.Pcm(sent.pcm), decoder.Time(), output);
  }
}

void CallAudio::Encode(Bytes pcm, int64_t time, const Output& output) {
  const size_t frameBytes = size_t(frameSamples) * sent.pcm.FrameBytes();
  // Each piece starts one frame after the last: with 960 samples at 48000 Hz that is 20 ms. Only
  // the last piece may be shorter than a frame.
  for (; !pcm.empty(); time += frameSamples * TicksPerSecond / sent.pcm.sampleRate) {
    const Bytes piece = pcm.first(std::min(pcm.size(), frameBytes));
    pcm = pcm.subspan(piece.size());
    Packet packet;
    if (encoder->EncodeAudio(piece.data(), uint32_t(piece.size()), uint64_t(time), &packet))
      Pass({packet.data, packet.length}, int64_t(packet.pts), output);
  }
}

// The session's input has smoothed the times, except those of Opus, whose duration it doesn't know. A resampler makes
// them uneven again, so they are smoothed here.
void CallAudio::Pass(Bytes block, int64_t time, const Output& output) {
  if (block.empty()) return;
  if (sent.code == audio::Opus) {
    // The count is negative for a packet that can't be parsed. It then becomes 0, which makes the
    // clock take the given time as it is.
    const int samples = opus_packet_get_nb_samples(block.data(), opus_int32(block.size()), int(sent.pcm.sampleRate));
    time = clock.Smooth(time, uint32_t(std::max(samples, 0)), sent.pcm.sampleRate);
  }
  // A G.711 sample of one channel is one byte, so the size of the block serves as its number of
  // samples.
  if (IsG711(sent.code) && encoder) time = clock.Smooth(time, uint32_t(block.size()), sent.pcm.sampleRate);
  output(block, time);
}

} // namespace orva::network
