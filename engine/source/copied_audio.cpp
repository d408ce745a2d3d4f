/*
 * Decides whether copied AAC travels with ADTS headers, and brings each packet into that form.
 * CoreOfCopies takes the core from the extradata, or from the profile where there is none, and
 * drops it if it is plain for the PCM format. CodeOfCopies and MakeSelfContained both go by its
 * result, so the announced format suits the packets.
 */
#include "engine/source/copied_audio.h"

#include "engine/extradata.h"

namespace orva::source {
namespace {

// In a transport stream the packets have the headers themselves, and libavformat tells only what it has decoded. Of
// HE-AAC it may tell the core's profile, always the length of its frames.
std::optional<AacCore> CoreOfProfile(const StreamInfo& audio) {
  constexpr int HighEfficiencySamples = 2048;
  const auto& [channels, bitsPerSample, sampleRate] = audio.pcm;
  switch (audio.parameters->profile) {
    case FF_PROFILE_AAC_HE:
      // Spectral band replication doubles the rate, so audio that decodes to 48000 Hz has a core
      // of 24000 Hz.
      return AacCore::Make(AacCore::LowComplexity, sampleRate / 2, channels);
    case FF_PROFILE_AAC_HE_V2:
      return AacCore::Make(AacCore::LowComplexity, sampleRate / 2, 1);
    case FF_PROFILE_AAC_MAIN:
    case FF_PROFILE_AAC_SSR:
    case FF_PROFILE_AAC_LTP:
      // libav's profiles are one below the MPEG-4 object types: LTP is 3 there and 4 here.
      return AacCore::Make(uint32_t(audio.parameters->profile) + 1, sampleRate, channels);
    default:
      if (audio.parameters->frame_size != HighEfficiencySamples) return std::nullopt;
      return AacCore::Make(AacCore::LowComplexity, sampleRate / 2, channels);
  }
}

bool IsAac(const StreamInfo& audio) { return audio.parameters->codec_id == AV_CODEC_ID_AAC; }

} // namespace

std::optional<AacCore> CoreOfCopies(const StreamInfo& audio) {
  if (!IsAac(audio)) return std::nullopt;
  const Bytes configuration = Extradata(*audio.parameters);
  const std::optional<AacCore> core =
      configuration.empty() ? CoreOfProfile(audio) : AacCore::ReadConfiguration(configuration);
  return core && !core->IsPlain(audio.pcm) ? core : std::nullopt;
}

std::optional<uint32_t> CodeOfCopies(const StreamInfo& audio) {
  if (CoreOfCopies(audio)) return audio::AacAdts;
  // Without a core to announce, plain ADTS loses its headers in MakeSelfContained, so it counts as
  // raw AAC.
  return audio.code == audio::AacAdts ? audio::Aac : audio.code;
}

void MakeSelfContained(const StreamInfo& audio, SourcePacket& packet) {
  if (!IsAac(audio)) return;
  const Bytes raw = StripAdtsHeader(packet.Data());
  const bool hasHeader = raw.size() < packet.Data().size();
  const std::optional<AacCore> core = CoreOfCopies(audio), own = AacCore::ReadAdts(packet.Data());
  if (core && !hasHeader) {
    std::vector<uint8_t> framed;
    core->AddAdtsHeader(raw, framed);
    packet.SetData(framed);
  } else if (hasHeader && !core && (!own || own->IsPlain(audio.pcm))) {
    // Only the start of the data moves past the header, and the packet still owns its buffer. A
    // header that isn't plain for the track stays, because raw frames couldn't tell the change.
    packet.libav->data += packet.Data().size() - raw.size();
    packet.libav->size = int(raw.size());
  }
}

} // namespace orva::source
