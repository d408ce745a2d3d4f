/*
 * Settles which PCM tracks a file must hold as AAC, and encodes those. StoredTracks picks the
 * codecs first. The constructor then compares its result with the given tracks and makes an
 * encoder for each one that changed. Add feeds packets through in turn, and Drain comes after the
 * last to fetch what the encoders still hold.
 */
#include "engine/containers/pcm_to_aac.h"

#include "engine/codecs/audio_format.h"

#include <algorithm>

namespace orva::containers {
namespace {

bool Pass(uint32_t slot, const Packet& encoded, const PcmToAac::Sink& sink) {
  const int64_t time = int64_t(encoded.pts);
  // An encoder may take samples without giving a packet yet: that counts as success, and the sink
  // sees nothing.
  return !encoded.length || sink({slot, true, time, time, 0, {encoded.data, encoded.length}});
}

} // namespace

Tracks StoredTracks(const ContainerFormat& format, Tracks tracks) {
  // A single video track that rules out PCM is enough to change every PCM track.
  const bool hasRoom = !format.isDicom && std::none_of(tracks.begin(), tracks.begin() + FirstAudioTrack,
                                                       [&](const std::optional<Track>& video) {
                                                         return video && format.HoldsOnlyWithoutPcm(video->codec);
                                                       });
  for (std::optional<Track>& track : tracks)
    if (track && track->IsPcm() && !hasRoom) track->codec = audio::Aac;
  return tracks;
}

PcmToAac::PcmToAac(const Tracks& given, const Tracks& stored) {
  for (uint32_t slot = 0; slot < TrackSlots; ++slot) {
    // `stored` needs a track wherever `given` has PCM, which holds because StoredTracks changes
    // only codecs.
    if (!given[slot] || !given[slot]->IsPcm() || stored[slot]->IsPcm()) continue;
    const Track& pcm = *given[slot];
    const auto encoder = std::dynamic_pointer_cast<EncodesAudio>(MakeAudioEncoder(*FindAudioCodec(audio::Aac)));
    encoder->SetEncoderFormat({pcm.channels, pcm.bitsPerSample, pcm.sampleRate}, 0); // else every packet fails
    encoders.push_back({slot, pcm, encoder});
  }
}

bool PcmToAac::Add(const TrackPacket& packet, const Sink& sink) {
  const auto track = std::ranges::find(encoders, packet.track, &TrackEncoder::slot);
  if (track == encoders.end()) return sink(packet);
  const bool isGood = Encode(*track, packet, sink);
  // Kept, so that Drain still reports the loss when later packets succeed.
  if (!isGood) hasFailed = true;
  return isGood;
}

bool PcmToAac::Encode(const TrackEncoder& track, const TrackPacket& packet, const Sink& sink) {
  const size_t frameBytes = track.pcm.PcmFrameBytes(), samples = packet.data.size() / frameBytes;
  const size_t mostAtOnce = audio::FrameSamples(audio::Aac, track.pcm.sampleRate);
  bool isGood = true;
  // Feeds at most one AAC frame at a time: if that is 1024 samples, 2500 go in as 1024, 1024 and
  // 452.
  for (size_t done = 0; done < samples && isGood; done += mostAtOnce) {
    const uint32_t length = uint32_t(std::min(samples - done, mostAtOnce) * frameBytes);
    const uint64_t time = uint64_t(packet.pts + track.pcm.AudioDuration(int64_t(done)));
    Packet encoded;
    isGood = track.encoder->EncodeAudio(packet.data.data() + done * frameBytes, length, time, &encoded) &&
             Pass(packet.track, encoded, sink);
  }
  return isGood;
}

bool PcmToAac::Drain(const Sink& sink) {
  for (const TrackEncoder& track : encoders)
    for (Packet encoded; track.encoder->Drain(&encoded);)
      if (!Pass(track.slot, encoded, sink)) return false;
  return !hasFailed;
}

} // namespace orva::containers
