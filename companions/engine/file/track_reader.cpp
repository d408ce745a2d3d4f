#include "companions/engine/file/track_reader.h"

extern "C" {
#include <libavformat/avformat.h>
}

#include <utility>

namespace orva::source {

TrackReader::TrackReader(std::shared_ptr<SourceFile> file, StreamKind kind, FileInput::Request waiting)
    : file(std::move(file)), kind(kind), waiting(std::move(waiting)), input(this->file->Bytes()) {}

bool TrackReader::Open(int64_t time) {
  hasEnded = !file->OpenInput(input, waiting, time);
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
  found.reset();
  hasEnded = false;
}

bool TrackReader::Jump(int64_t time) {
  if (file->IsGrowing()) return Open(time);
  // An interruption may have left the demuxer anywhere.
  if ((!input.IsOpen() || input.demuxer.Context().pb->error) && !Open(0)) return false;
  const int stream = kind == StreamKind::Video   ? file->Streams().video
                     : kind == StreamKind::Audio ? file->Streams().audio
                                                 : -1;
  hasEnded = false;
  return stream >= 0 && stream < int(input.demuxer.Streams().size()) &&
         !input.demuxer.Seek(stream, file->Origin() + time);
}

// Demuxers seek by decode time, by an estimate, or to packets that are no key frames. So the result is checked, and the
// aim taken further back until it is good.
void TrackReader::Seek(int64_t time) {
  found.reset();
  SourcePacket packet;
  for (int64_t margin = 0; margin < time && !IsInterrupted(); margin = 4 * margin + TicksPerSecond / 2) {
    if (!Jump(time - margin)) continue;
    while (Read(packet) && packet.DecodeTime() <= time) {
      if (!packet.IsKeyFrame() || packet.PresentationTime() > time) continue;
      found = std::move(packet);
      return;
    }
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
    packet.libav->dts -= file->Origin();
    if (packet.libav->pts != NoTime) packet.libav->pts -= file->Origin();
    return true;
  }
  hasEnded = true;
  return false;
}

// ---- NumberedPackets

const SourcePacket* NumberedPackets::Get(uint64_t number) {
  constexpr uint64_t FarthestRead = 256; // packets; beyond that a seek is cheaper
  if (number + 1 >= next && number <= next + FarthestRead && ReadUpTo(number)) return &packet;
  // The reader also gets here when it has met the end of a file that has grown since.
  const std::optional<int64_t> decodeTime = file->DecodeTime(kind, number);
  if (!decodeTime) return nullptr;
  JumpBefore(number, *decodeTime);
  return ReadUpTo(number) ? &packet : nullptr;
}

bool NumberedPackets::ReadUpTo(uint64_t number) {
  for (; next <= number; ++next) {
    if (reader.Read(packet)) continue;
    reader.Rewind();
    next = 0;
    return false;
  }
  return true;
}

void NumberedPackets::JumpBefore(uint64_t number, int64_t decodeTime) {
  reader.Seek(decodeTime);
  const std::optional<uint64_t> landed = reader.Read(packet) ? file->NumberAt(kind, packet.DecodeTime()) : std::nullopt;
  next = landed && *landed <= number ? *landed + 1 : 0;
  if (!next) reader.Rewind();
}

} // namespace orva::source
