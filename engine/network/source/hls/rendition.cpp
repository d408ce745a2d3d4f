#include "engine/network/source/hls/rendition.h"

#include "companions/log.h"
#include "engine/libav_log.h"
#include "engine/network/source/transport_frames.h"
#include "engine/source/byte_source.h"
#include "engine/transport_packet.h"

extern "C" {
#include <libavformat/avformat.h>
}

#include <algorithm>
#include <utility>

namespace orva::source::hls {
namespace {

constexpr char SegmentFormats[] = "mpegts,mov,aac,mp3,ac3,eac3";

bool HasSameFormat(const AVCodecParameters& a, const AVCodecParameters& b) {
  return a.codec_id == b.codec_id && a.codec_tag == b.codec_tag && a.width == b.width && a.height == b.height &&
         a.sample_rate == b.sample_rate && a.ch_layout.nb_channels == b.ch_layout.nb_channels &&
         std::ranges::equal(std::span(a.extradata, size_t(a.extradata_size)),
                            std::span(b.extradata, size_t(b.extradata_size)));
}

// Plain audio has the time of its first sample in a tag in front. libavformat writes the tag's bytes as text, and those
// that are no letters as "\x0f".
std::optional<int64_t> ReadTimeTag(const AVFormatContext& context) {
  constexpr AVRational Base = {1, 90000};
  const AVDictionaryEntry* entry =
      av_dict_get(context.metadata, "id3v2_priv.com.apple.streaming.transportStreamTimestamp", nullptr, 0);
  if (!entry) return std::nullopt;
  uint64_t count = 0;
  for (std::string_view text = entry->value; !text.empty();) {
    const bool isEscaped = text.starts_with("\\x") && text.size() >= 4;
    const auto byte = isEscaped ? std::stoul(std::string(text.substr(2, 2)), nullptr, 16) : uint8_t(text[0]);
    count = count << 8 | byte;
    text.remove_prefix(isEscaped ? 4 : 1);
  }
  return ToTicks(int64_t(count & ((uint64_t(1) << 33) - 1)), Base);
}

} // namespace

Rendition::Rendition(std::shared_ptr<PacketBuffer> owner, size_t index, const std::string& url,
                     std::function<std::string()> findUrl, std::shared_ptr<http_client::DownloadSession> session,
                     std::shared_ptr<NetworkMemory> memory, size_t mostPlaylistBytes)
    : buffer(std::move(owner)),
      index(index),
      feed({.session = std::move(session),
            .memory = std::move(memory),
            .isCanceled = [this] { return buffer->IsCanceled(this->index); },
            .sleepUntil = [this](PacketBuffer::Time time) { buffer->SleepUntil(this->index, time); },
            .findUrl = std::move(findUrl),
            .onIdle = [this] { buffer->SetLagging(this->index); },
            .mostPlaylistBytes = mostPlaylistBytes},
           url) {}

platform::LeavableThread Rendition::Start() {
  return platform::LeavableThread("orva-hls", [self = shared_from_this()] { self->Run(); });
}

void Rendition::Run() {
  while (const std::optional<Place> place = buffer->AwaitDemand(index)) {
    try {
      feed.Begin(*place);
      for (bool hasRun = feed.Next(); hasRun;) hasRun = PlayRun();
    } catch (const std::exception& error) {
      CompanionLog("NetworkSource FAIL!! %s", error.what());
    }
    buffer->End(index, feed.Status());
  }
}

// Returns whether the feed stands at another run.
bool Rendition::PlayRun() {
  hasBytes = isInSegment = isTransportStream = isOver = isBroken = false;
  hasNext.reset();
  buffer->EnterSegment(index, feed.CurrentPlace());
  const int64_t lostBefore = feed.LostBefore();
  if (!feed.IsContinued()) {
    for (Track& track : tracks) track.needsKeyFrame = true;
    buffer->BeginRun(index, {feed.ClockId(), lostBefore});
  }

  ByteSource source(
      [&](std::span<uint8_t> out, const auto&) { return intake.Poll(source.Io()) ? AVERROR_EXIT : Read(out); });
  Demuxer demuxer;
  intake.BeginCall();
  const int error = demuxer.Open({.url = "segment",
                                  .io = source.Io(),
                                  .protocols = "",
                                  .options = {{"format_whitelist", SegmentFormats}, {"correct_ts_overflow", "0"}},
                                  .mayOpen = [](const std::string&) { return false; }});
  if (error < 0) {
    if (!buffer->IsCanceled(index))
      CompanionLog("NetworkSource: A SEGMENT IS NOT READABLE: %s", LibavErrorText(error).c_str());
  } else {
    // Plain audio has no times inside, and libavformat counts them once it knows the format.
    if (!isTransportStream && !feed.Current().header) demuxer.Analyze();
    std::vector<TrackInfo> found;
    for (size_t stream = 0; stream < demuxer.Streams().size(); ++stream) NoteTrack(demuxer.Streams(), stream);
    for (const Track& track : tracks) found.push_back(track.info);
    buffer->Announce(index, std::move(found), isTransportStream);
    const std::optional<int64_t> startTime = ReadTimeTag(demuxer.Context());
    const bool hasTimes = startTime || isTransportStream || feed.Current().header;
    if (!hasTimes) buffer->BeginRun(index, {PacketBuffer::Run::FirstOwnClock + ownClocks++, lostBefore});
    for (SourcePacket packet; !buffer->IsCanceled(index) && demuxer.Read(packet) >= 0 && !isBroken; packet = {}) {
      Deliver(demuxer, std::move(packet), startTime.value_or(0));
      intake.BeginCall();
    }
  }
  return !buffer->IsCanceled(index) && (hasNext ? *hasNext : feed.Next());
}

// A transport stream goes on in the next segment, unless that has another PMT. Each segment in another format has its
// own beginning.
int Rendition::Read(std::span<uint8_t> out) {
  while (!isOver) {
    if (const size_t count = feed.Read(out)) {
      const bool isFirst = !std::exchange(hasBytes, true);
      if (isFirst) isTransportStream = out[0] == TransportSyncByte;
      if (!std::exchange(isInSegment, true) && TakeNewPmt(out.first(count)) && !isFirst) {
        feed.PutBack(out.first(count));
        hasNext = isOver = true;
        break;
      }
      return int(count);
    }
    isBroken = feed.IsCutShort();
    isOver = isBroken || !isTransportStream;
    if (isOver) break;
    hasNext = feed.Next();
    isOver = !*hasNext || !feed.IsContinued();
    if (isOver) break;
    hasNext.reset();
    isInSegment = false;
    buffer->EnterSegment(index, feed.CurrentPlace());
  }
  return buffer->IsCanceled(index) ? AVERROR_EXIT : AVERROR_EOF;
}

// Not every playlist marks an advert in other codecs. Segments begin with their PMT.
bool Rendition::TakeNewPmt(Bytes start) {
  if (!isTransportStream) return false;
  const std::string_view found = FindPmt({reinterpret_cast<const char*>(start.data()), start.size()});
  if (found.empty() || found == pmt) return false;
  pmt = found;
  return true;
}

// Returns a track's number, and keeps its latest format. A track is identified by its kind and its place among the
// tracks of that kind, since its number may change in a later run.
size_t Rendition::NoteTrack(const std::vector<StreamInfo>& streams, size_t stream) {
  const StreamInfo& info = streams[stream];
  const auto isOfKind = [&](const auto& other) { return other.kind == info.kind; };
  auto earlier = std::ranges::count_if(streams.begin(), streams.begin() + std::ptrdiff_t(stream), isOfKind);
  auto track = tracks.begin();
  while (track != tracks.end() && (!isOfKind(*track->info) || earlier--)) ++track;
  if (track == tracks.end()) track = tracks.insert(track, Track{std::make_shared<const StreamInfo>(info)});
  if (track->info->parameters != info.parameters && !HasSameFormat(*track->info->parameters, *info.parameters))
    track->info = std::make_shared<const StreamInfo>(info);
  return size_t(track - tracks.begin());
}

// After a loss, video can be used from a key frame on, without the leading frames, which come right after it but are
// shown before it and refer to earlier ones. A later frame with such a time is from a server that has been restarted.
bool Rendition::IsOfUse(Track& track, const SourcePacket& packet) {
  if (track.info->kind != StreamKind::Video) return true;
  if (track.needsKeyFrame && !packet.IsKeyFrame()) return false;
  const int64_t time = packet.Pts();
  if (std::exchange(track.needsKeyFrame, false)) track.firstShown = time;
  if (time > track.firstShown) track.firstShown = NoTime;
  return time >= track.firstShown;
}

void Rendition::Deliver(const Demuxer& demuxer, SourcePacket packet, int64_t startTime) {
  const size_t number = NoteTrack(demuxer.Streams(), size_t(packet.Stream()));
  Track& track = tracks[number];
  if (!IsOfUse(track, packet)) return;
  packet.libav->flags &= ~AV_PKT_FLAG_CORRUPT; // nothing is missing: the counters of each segment may start over
  packet.Shift(startTime);
  buffer->Push(index, number, std::move(packet), track.info);
}

} // namespace orva::source::hls
