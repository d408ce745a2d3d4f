#include "engine/file/track_reader.h"

extern "C" {
#include <libavformat/avformat.h>
}

#include <algorithm>
#include <utility>

namespace orva::source {

TrackReader::TrackReader(std::shared_ptr<SourceFile> file, StreamKind kind, FileInput::Request waiting)
    : file(std::move(file)), kind(kind), waiting(std::move(waiting)), input(this->file->Bytes()) {}

bool TrackReader::Open(int64_t time) {
  FileInput::Request request = waiting;
  if (kind != StreamKind::Data) request.hiddenTracks = kind == StreamKind::Video ? "smhd" : "vmhd";
  hasEnded = !file->OpenInput(input, std::move(request), time);
  if (IsInterrupted()) input.Close(); // its analysis may have been cut short
  if (!input.IsOpen()) return false;
  // A stream of unknown kind may still turn out to be the wanted one.
  const std::vector<StreamInfo>& streams = input.demuxer.Streams();
  for (int index = 0; index < int(streams.size()); ++index) {
    const bool isOwn = streams[index].kind == kind && file->Streams().Includes(index, streams[index]);
    input.demuxer.SetWanted(index, isOwn || streams[index].parameters->codec_id == AV_CODEC_ID_NONE);
  }
  return true;
}

// Only a new demuxer starts exactly as the file does, with the priming of its audio marked.
void TrackReader::Rewind() {
  input.Close();
  missingBefore = input.MissingSegments();
  found.reset();
  draining = Draining::No;
  lastPosition = 0;
  hasBegun = false;
  hasEnded = false;
}

bool TrackReader::Jump(int64_t time) {
  if (file->IsGrowing()) return Open(time);
  // An interruption may have left the demuxer anywhere, and behind the end it would return the last fragment twice.
  const bool isLost =
      !input.IsOpen() || input.demuxer.Context().pb->error || (hasEnded && input.demuxer.HasFragments());
  if (isLost && !Open(0)) return false;
  const int stream = kind == StreamKind::Video   ? file->Streams().video
                     : kind == StreamKind::Audio ? file->Streams().audio
                                                 : -1;
  hasEnded = false;
  lastPosition = 0;
  return stream >= 0 && stream < int(input.demuxer.Streams().size()) &&
         !input.demuxer.Seek(stream, file->Origin() + time, file->PositionBefore(time));
}

// Demuxers seek by DTS, by an estimate, or to packets that are no key frames. So the result is checked, and the seek
// repeated with an earlier target until it is right.
void TrackReader::Seek(int64_t time) {
  constexpr int64_t AudioLead = TicksPerSecond; // It may be stored a little ahead of its video.
  draining = Draining::No;
  if (file->HasCountedTimes()) return ReadToKeyFrameOf(time);
  found.reset();
  SourcePacket packet;
  int64_t margin = kind == StreamKind::Audio && file->FindsAudioByVideo() ? AudioLead : 0;
  for (; margin < time && !IsInterrupted(); margin = 4 * margin + TicksPerSecond / 2) {
    if (!Jump(time - margin)) continue;
    bool hasPacket = Read(packet);
    // Where the audio has ended before, there is no need to search all of the file for its end. But in a playlist of
    // MP4 segments, libavformat finds nothing behind the first one.
    const bool hasAudioEnded = !hasPacket && kind == StreamKind::Audio && file->Video() && input.Format() != "hls";
    if (hasAudioEnded && margin > 0 && !IsInterrupted()) return;
    for (; hasPacket && packet.Dts() <= time; hasPacket = Read(packet)) {
      if (!packet.IsKeyFrame() || packet.Pts() > time) continue;
      found = std::move(packet);
      missingBefore = input.MissingSegments();
      return;
    }
  }
  Rewind();
}

// Where times are counted from the start, the file is read from there, or on from here if that is nearer.
void TrackReader::ReadToKeyFrameOf(int64_t time) {
  const int64_t dts = file->KeyFrameBefore(time).value_or(NoTime);
  if (found && found->Dts() == dts) return;
  const AVIOContext* const io = input.IsOpen() ? input.demuxer.Context().pb : nullptr;
  hasEnded = !io || io->error || io->eof_reached; // An interruption between two packets ends nothing.
  if (hasEnded || lastDts >= dts) Rewind();
  found.reset();
  for (SourcePacket packet; Read(packet);)
    if (packet.Dts() >= dts) {
      found = std::move(packet);
      return;
    }
  Rewind();
}

bool TrackReader::Read(SourcePacket& packet) {
  if (found) {
    packet = *std::exchange(found, std::nullopt);
    return true;
  }
  if (hasEnded || (!input.IsOpen() && !Open(0))) return false;
  while (!IsInterrupted() && ReadPastErrors(input.demuxer, packet)) {
    const StreamInfo& stream = input.demuxer.Streams()[packet.Stream()];
    if (stream.kind != kind || !file->Streams().Includes(packet.Stream(), stream)) continue;
    file->Clock().Correct(packet, lastPosition);
    packet.Shift(-file->Origin());
    beginsPiece = kind == StreamKind::Video && file->Pieces() && file->Pieces()->CorrectTime(packet);
    lastDts = packet.Dts();
    return true;
  }
  hasEnded = true;
  return false;
}

// A recording may begin anywhere in a broadcast, and some decoders return frames whose references are missing, so
// reading begins at a key frame. A stream without any is refreshed in parts; of that, all frames are taken.
bool TrackReader::ReadDecodable(SourcePacket& packet) {
  constexpr int FarthestKeyFrame = 300;
  constexpr AVCodecID ShowingAll[] = {AV_CODEC_ID_HEVC, AV_CODEC_ID_MPEG1VIDEO, AV_CODEC_ID_MPEG2VIDEO};
  if (kind != StreamKind::Video || !std::ranges::count(ShowingAll, file->Video()->parameters->codec_id))
    hasBegun = true;
  for (int leftOut = 0; leftOut < FarthestKeyFrame && Read(packet); ++leftOut) {
    hasBegun = hasBegun || packet.IsKeyFrame();
    if (hasBegun) return true;
  }
  if (hasBegun || IsInterrupted()) return false;
  Rewind();
  hasBegun = true;
  return Read(packet);
}

// The decoder is drained before each piece, as it would otherwise sort the frames of both pieces into one order.
bool TrackReader::Decode(Decoder& decoder, const std::function<void(const SourcePacket&)>& prepare) {
  while (!IsInterrupted()) {
    if (decoder.Receive()) return true;
    if (draining == Draining::AtEnd) return false;
    if (draining == Draining::BeforePiece) {
      decoder.Flush();
      draining = Draining::No;
    } else if (!ReadDecodable(sent)) {
      draining = Draining::AtEnd;
    } else if (beginsPiece) {
      draining = Draining::BeforePiece;
    }
    if (draining != Draining::No) {
      decoder.Drain(/*showsAll=*/true);
      continue;
    }
    if (prepare) prepare(sent);
    decoder.Send(sent);
  }
  return false;
}

// In some files, libavformat searches for the target of a seek. Their index has only the places where it has looked, so
// there may be any number of key frames between two entries.
bool TrackReader::IsKeyFrameBehind(int64_t time) const {
  constexpr std::string_view searched[] = {"mpegts", "mpeg", "asf", "flv", "ogg"};
  constexpr int64_t Near = 3 * TicksPerSecond;
  if (!input.IsOpen() || hasEnded || draining != Draining::No) return false;
  if (kind != StreamKind::Video || lastDts == NoTime) return false;
  if (file->Clock()) return false; // The demuxer's index has other times.
  if (file->HasCountedTimes()) return file->KeyFrameBefore(time).value_or(INT64_MAX) <= lastDts;
  if (time - lastDts > Near && std::ranges::count(searched, input.Format())) return false;
  const AVFormatContext& context = input.demuxer.Context();
  AVStream& stream = *context.streams[file->Streams().video];
  const int64_t target = av_rescale_q(file->Origin() + time, TickBase, stream.time_base);
  const AVIndexEntry* const last = avformat_index_get_entry(&stream, avformat_index_get_entries_count(&stream) - 1);
  const AVIndexEntry* const key = avformat_index_get_entry_from_timestamp(&stream, target, AVSEEK_FLAG_BACKWARD);
  const bool isCovered = !context.pb->error && last && last->timestamp >= target;
  return isCovered && key && ToTicks(key->timestamp, stream.time_base) - file->Origin() <= lastDts;
}

// ---- NumberedPackets

const SourcePacket* NumberedPackets::Get(uint64_t number) {
  constexpr uint64_t FarthestRead = 256; // packets; beyond that a seek is cheaper
  if (number + 1 >= next && number <= next + FarthestRead && ReadUpTo(number)) return &packet;
  // The reader also gets here when it has met the end of a file that has grown since.
  const std::optional<int64_t> dts = file->Dts(kind, number);
  if (!dts) return nullptr;
  JumpBefore(number, *dts);
  if (ReadUpTo(number)) return &packet;
  // Only reading from the start gets every packet for sure.
  Rewind();
  return ReadUpTo(number) ? &packet : nullptr;
}

// Returns false, and goes back to the start, when the packet is not found.
bool NumberedPackets::ReadUpTo(uint64_t number) {
  if (number + 1 == next) return true;
  while (next <= number && reader.Read(packet)) ++next;
  if (next == number + 1 && (!hasJumped || file->Identify(kind, number, packet))) return true;
  Rewind();
  return false;
}

void NumberedPackets::Rewind() {
  reader.Rewind();
  next = 0;
  hasJumped = false;
}

// After a seek the first packets may be damaged, or not be known by their times.
void NumberedPackets::JumpBefore(uint64_t number, int64_t dts) {
  constexpr int MostTries = 64;
  reader.Seek(dts);
  hasJumped = true;
  for (int tries = 0; tries < MostTries && reader.Read(packet); ++tries) {
    const std::optional<uint64_t> landed = file->NumberOf(kind, packet);
    if (!landed || !file->Identify(kind, *landed, packet)) continue;
    if (*landed > number) break;
    next = *landed + 1;
    return;
  }
  Rewind();
}

} // namespace orva::source
