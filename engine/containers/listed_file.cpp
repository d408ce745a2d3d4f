/*
 * Turns written packets into a row of the recording database. The first packet that isn't metadata
 * inserts the row with the formats of the tracks, and its PTS is the zero from which arrivals and
 * ends are counted.
 */
#include "engine/containers/listed_file.h"

namespace orva::containers {
namespace {

RecordEntry FormatsOf(const Tracks& tracks) {
  RecordEntry entry;
  for (const std::optional<Track>& track : tracks) {
    if (!track) continue;
    // Only the first track of each kind gives its format; further ones are just counted.
    if (track->kind == Track::Kind::Video && entry.videoStreams++ == 0)
      entry.video = {track->codec, track->width, track->height, track->frameRate};
    if (track->kind == Track::Kind::Audio && entry.audioStreams++ == 0) {
      entry.audioFormat = track->codec;
      entry.audio = {track->channels, track->bitsPerSample, track->sampleRate};
    }
  }
  return entry;
}

int64_t DurationOf(const Track& track, const TrackPacket& packet) {
  if (track.kind == Track::Kind::Video) return SecondsToTicks(1 / track.frameRate);
  // For PCM the size tells the length: 1920 bytes of 16-bit stereo are 480 samples, or 10 ms at 48
  // kHz.
  return track.AudioDuration(track.IsPcm() ? packet.data.size() / track.PcmFrameBytes() : track.CodecFrameSamples());
}

} // namespace

bool ListedFile::Add(const Tracks& tracks, const TrackPacket& packet) {
  if (packet.track == MetadataTrack) return true;
  if (!firstTime) {
    firstTime = packet.pts;
    if (!row.Insert(FormatsOf(tracks))) return false;
  }
  if (packet.track < FirstAudioTrack || !HasVideo(tracks))
    row.NoteArrival(packet.pts - *firstTime); // music may be fed ahead
  row.Extend(packet.pts + DurationOf(*tracks[packet.track], packet) - *firstTime);
  return true;
}

} // namespace orva::containers
