#include "engine/network/source/reception.h"

#include "companions/log.h"

extern "C" {
#include <libavutil/pixdesc.h>
}

#include <algorithm>
#include <ranges>

namespace orva::source {
namespace {

using namespace std::chrono_literals;

constexpr Ticks KeyFrameLimit = 12s; // for video that is announced, but has not told its format
constexpr Ticks SilenceLimit = 2s;   // for such audio, and for streams that an announcement has changed
constexpr Ticks HandoverTime = 1s;   // for which a new stream runs in place of an old one before that counts as gone
// Where nothing usable has come of a stream for this time, the reception starts over. The host hears of ten seconds.
constexpr Ticks UselessTime = 8s;
constexpr size_t MostProbeBytes = 64 << 20, PacketOverhead = 512;

bool IsMedia(StreamKind kind) { return kind == StreamKind::Video || kind == StreamKind::Audio; }
const char* TextOrEmpty(const char* text) { return text ? text : ""; }

MediaInfo Describe(const StreamPointer& stream) {
  const bool isVideo = stream->kind == StreamKind::Video;
  MediaInfo info = {.type = isVideo ? MediaInfo::Type::Video : MediaInfo::Type::Audio,
                    .streamId = stream->id,
                    .programId = stream->program,
                    .codec = stream->CodecName(),
                    .format = isVideo ? FormatOf(stream, nullptr) : FormatOf(nullptr, stream)};
  if (isVideo)
    info.pixelFormat = TextOrEmpty(av_get_pix_fmt_name(AVPixelFormat(stream->parameters->format)));
  else
    info.sampleFormat = TextOrEmpty(av_get_sample_fmt_name(SampleFormat::Of(stream->pcm).samples));
  return info;
}

} // namespace

// Returns false at the end of the connection. `taken` stays empty for a packet that is of no use.
bool Reception::Read(std::optional<Taken>& taken) {
  taken.reset();
  InputPacket packet;
  if (context.output.isClosed() || !input->Read(packet)) return false;
  // A long pause may have been ours, with a missing stream's packets in their socket by now.
  constexpr Ticks LongestPause = 500ms;
  const int64_t now = NowInTicks();
  received += std::min(Ticks(now - lastRead.value_or(now)), LongestPause);
  lastRead = now;
  if (const auto before = std::exchange(announcement, input->Announcement()); before && before != announcement)
    announced = received;
  liveStreams.resize(input->Streams().size());
  streams.resize(liveStreams.size());
  arrivals.resize(liveStreams.size());
  LiveStream& live = liveStreams[packet.Stream()];
  Arrivals& arrived = arrivals[packet.Stream()];
  // A demuxer holds the last frames of a stream back until it goes on, or to the end.
  if (arrived.isOver && Ticks(std::abs(packet.Dts() - arrived.lastSent)) < HandoverTime) return true;
  if (!live.Take(input->Streams()[packet.Stream()], packet)) {
    // Behind a loss, a key frame may be far. But what comes behind an announcement may be of another codec.
    if (live.AwaitsKeyFrame(packet) && HasGoneOn(arrived)) arrived.lastReceived = received;
    return true;
  }
  if (std::exchange(arrived.isOver, false)) arrived.first = NoTime;
  arrived.lastSent = packet.Dts();
  arrived.last = now;
  arrived.lastReceived = received;
  if (arrived.first == NoTime) arrived.first = arrived.last;
  const StreamPointer& stream = live.Info();
  const int64_t period = SecondsToTicks(1 / (stream->frameRate.num ? stream->FrameRate() : 30));
  if (std::exchange(session, packet.session) != packet.session)
    timeline = Timeline(timeline.End()); // its streams begin together, wherever the session before has left them
  const bool isVideo = stream->kind == StreamKind::Video;
  timeline.Place(packet, arrived.last,
                 {packet.hasDts && live.HasDts(), live.ReorderDepth(), isVideo ? period : 0, HasLongRuns(),
                  packet.isOnOneLine, !isVideo && !announcement});
  taken = {std::move(packet), stream};
  return true;
}

void Reception::Keep(std::deque<Taken>::const_iterator place, Taken taken) {
  bytesAhead += taken.packet.Data().size() + PacketOverhead;
  readAhead.insert(place, std::move(taken));
}

// Returns what has been read ahead first, and a source with long runs in the order of its DTS.
bool Reception::ReadInOrder(std::optional<Taken>& taken) {
  const auto dts = [](const Taken& each) { return each.packet.Dts(); };
  while (HasLongRuns() && !hasEnded && !IsEarliestKnown()) {
    hasEnded = !Read(taken);
    if (!taken) continue;
    const auto place = std::ranges::upper_bound(readAhead, dts(*taken), {}, dts);
    Keep(place, std::move(*taken));
  }
  if (readAhead.empty()) return !hasEnded && Read(taken);
  taken = std::move(readAhead.front());
  readAhead.pop_front();
  bytesAhead -= taken->packet.Data().size() + PacketOverhead;
  return true;
}

// The packets of a stream come in order, so one of each is enough. A stream may also have ended.
bool Reception::IsEarliestKnown() const {
  if (readAhead.empty()) return false;
  const int64_t length = readAhead.back().packet.Dts() - readAhead.front().packet.Dts();
  if (Ticks(length) > input->LongestRun() || bytesAhead > MostProbeBytes) return true;
  for (size_t index = 0; index < streams.size(); ++index) {
    const auto isFromIt = [&](const Taken& each) { return size_t(each.packet.Stream()) == index; };
    if (streams[index] && IsMedia(streams[index]->kind) && IsWanted(*streams[index]) &&
        std::ranges::none_of(readAhead, isFromIt))
      return false;
  }
  return true;
}

// A sender may be restarted with other PIDs without a notice, and programs change theirs. Then a new stream runs in
// place of one that an output still waits for. All that have been replaced leave together.
void Reception::RetireStreamsBefore(size_t index) {
  const Arrivals& own = arrivals[index];
  if (!streams[index] || streams[index]->isExact || Ticks(own.last - own.first) < HandoverTime) return;
  const auto hasReplaced = [&](size_t next, size_t old) {
    return streams[next] && streams[old] && streams[next]->kind == streams[old]->kind &&
           arrivals[next].first > arrivals[old].last;
  };
  const auto all = std::views::iota(size_t(0), streams.size());
  if (std::ranges::none_of(all, [&](size_t old) { return hasReplaced(index, old) && IsWanted(*streams[old]); })) return;
  std::vector<size_t> gone;
  for (const size_t old : all)
    if (std::ranges::any_of(all, [&](size_t next) { return hasReplaced(next, old); })) gone.push_back(old);
  for (const size_t old : gone) {
    streams[old] = nullptr;
    arrivals[old].isOver = true;
  }
  const auto hasStayed = [&](size_t each) {
    return streams[each] &&
           std::ranges::any_of(gone, [&](size_t old) { return arrivals[each].first <= arrivals[old].last; });
  };
  if (std::ranges::none_of(all, hasStayed)) timeline = Timeline(timeline.End()); // their clock may be another one, too
  ReportMediaInfo();
}

// Returns whether anything usable has come of the stream since the announcement has changed.
bool Reception::HasGoneOn(const Arrivals& stream) const {
  return !announced || stream.lastReceived >= *announced + HandoverTime;
}

// After a change of its codec, nothing that comes of a stream can be decoded, or nothing comes. A change that isn't
// announced shows in frames that all look damaged.
bool Reception::HasUselessStream() const {
  if (!announcement) return false;
  for (size_t index = 0; index < streams.size(); ++index)
    if (streams[index] && IsMedia(streams[index]->kind) && IsWanted(*streams[index]) &&
        received - arrivals[index].lastReceived > (HasGoneOn(arrivals[index]) ? UselessTime : SilenceLimit))
      return true;
  return false;
}

ConnectResult Reception::Connect() {
  if (const ConnectResult result = input->Open(); !result.isConnected) return result;
  std::optional<Taken> taken;
  for (const bool needsProbe = !TrustAnnouncement(); needsProbe && Read(taken);) {
    if (taken) {
      // A frame rate that had to be measured holds for the packets that it was measured on.
      StreamPointer& first = streams[taken->packet.Stream()];
      if (!first || (first->kind == StreamKind::Video && !first->frameRate.num)) first = taken->stream;
      Keep(readAhead.end(), std::move(*taken));
    }
    // A source that is not paced delivers seconds of media at once. But where each stream has RTP packets of its own,
    // seconds of one may come before another's.
    const auto comesAlone = [](const InputPacket& packet) { return packet.isOnOneLine && !packet.hasDts; };
    const bool isInterleaved = !readAhead.empty() && !comesAlone(readAhead.back().packet);
    const Ticks read(isInterleaved ? readAhead.back().packet.Dts() - readAhead.front().packet.Dts() : 0);
    if (IsProbeDone(std::max(read, received), bytesAhead)) break;
    if (bytesAhead > MostProbeBytes) break;
  }
  if (std::ranges::none_of(streams, [](const StreamPointer& stream) { return stream && IsMedia(stream->kind); })) {
    if (!context.output.isClosed()) CompanionLog("NetworkSource FAIL!! NO VIDEO OR AUDIO WAS RECEIVED");
    return {.status = input->EndStatus()};
  }
  for (Taken& early : readAhead)
    if (early.stream->kind == StreamKind::Video && !early.stream->frameRate.num)
      early.stream = streams[early.packet.Stream()];
  input->SetEstablished();
  ReportMediaInfo();
  return {.isConnected = true};
}

// Returns true when no packet is needed to tell the formats of all streams.
bool Reception::TrustAnnouncement() {
  for (const StreamInfo& announced : input->Streams()) {
    liveStreams.emplace_back().Trust(announced);
    streams.push_back(liveStreams.back().Info());
  }
  return IsProbeDone({}, 0);
}

bool Reception::IsProbeDone(Ticks elapsed, size_t bytes) const {
  const bool hasAudio = std::ranges::count(input->Streams(), StreamKind::Audio, &StreamInfo::kind);
  bool hasMedia = false;
  Ticks limit = {};
  for (size_t index = 0; index < liveStreams.size(); ++index) {
    const StreamInfo& announced = input->Streams()[index];
    const LiveStream& live = liveStreams[index];
    // libavformat looks into the packets of some audio before it says what they are, such as AAC in LATM.
    const bool mayBeAudio =
        !hasAudio && announced.parameters && announced.parameters->codec_type == AVMEDIA_TYPE_UNKNOWN;
    if (!IsMedia(announced.kind) && !mayBeAudio) continue;
    hasMedia |= live.Info() != nullptr;
    // Servers hold video back until a key frame.
    const bool mayBeLate = announced.kind == StreamKind::Video || HasLongRuns();
    if (!live.IsDescribed()) limit = std::max(limit, mayBeLate ? KeyFrameLimit : SilenceLimit);
  }
  limit = input->ProbeTime(limit);
  const ConnectSettings& wanted = context.connection;
  if (wanted.analysisMilliseconds)
    limit = std::min<Ticks>(limit, std::chrono::milliseconds(wanted.analysisMilliseconds));
  return hasMedia && (elapsed >= limit || (wanted.probeBytes && bytes >= wanted.probeBytes));
}

void Reception::ReportMediaInfo() {
  std::vector<MediaInfo> infos;
  for (const StreamPointer& stream : streams)
    if (stream && IsMedia(stream->kind)) infos.push_back(Describe(stream));
  context.selection.Offer(infos);
  if (!context.output.isClosed()) context.output.receiver->OnMediaInfo(infos);
}

StreamPointer Reception::Find(StreamKind kind, int32_t id) const {
  // The last one counts: a PMT may give an old PID to a new stream.
  for (auto stream = streams.rbegin(); stream != streams.rend(); ++stream)
    if (*stream && (*stream)->kind == kind && (*stream)->id == id) return *stream;
  return nullptr;
}

NetworkFormat Reception::TakeFirstFormat() {
  const Selection::Ids ids = context.selection.Chosen(0);
  return firstFormat.emplace(FormatOf(Find(StreamKind::Video, ids.video), Find(StreamKind::Audio, ids.audio)));
}

Reception::End Reception::Run() {
  const bool needsPacing = !input->IsPacedBySender();
  Route();
  if (HasLongRuns()) std::ranges::stable_sort(readAhead, {}, [](const Taken& each) { return each.packet.Dts(); });
  bool mustStartOver = false;
  for (std::optional<Taken> taken; !context.output.isClosed() && !mustStartOver;) {
    if (!ReadInOrder(taken)) break;
    mustStartOver = HasUselessStream();
    if (!taken) continue;
    if (needsPacing) context.sleepUntil(pace.Schedule(taken->packet, NowInTicks()));
    Deliver(*taken);
    if (!needsPacing) RetireStreamsBefore(size_t(taken->packet.Stream()));
  }
  for (const auto& output : outputs)
    if (output) context.sleepUntil(output->LastDue());
  for (const auto& output : outputs)
    if (output) output->Finish();
  return mustStartOver || input->NeedsReopening() ? End::SenderReplaced : End::Disconnected;
}

void Reception::Route() {
  for (uint32_t number = 0; number < NetworkOutputs; ++number) {
    const Selection::Ids ids = context.selection.Chosen(number);
    const StreamPointer video = Find(StreamKind::Video, ids.video), audio = Find(StreamKind::Audio, ids.audio);
    if (!outputs[number] && (video || audio))
      outputs[number] = std::make_unique<SourceOutput>(number, context.output, *context.presenters[number],
                                                       number ? std::nullopt : firstFormat);
    if (outputs[number]) outputs[number]->SetStreams(video, audio);
  }
  for (size_t index = 0; index < streams.size(); ++index)
    if (streams[index]) input->SetWanted(int(index), IsWanted(*streams[index]));
}

// Data streams are wanted if media of their program are.
bool Reception::IsWanted(const StreamInfo& stream) const {
  return std::ranges::any_of(streams, [&](const StreamPointer& other) {
    const bool isMeant =
        &stream == other.get() || (stream.kind == StreamKind::Data && other && other->program == stream.program);
    return isMeant && std::ranges::any_of(outputs, [&](const auto& output) { return output && output->Uses(other); });
  });
}

// A server that begins again often changes audio and video at once, and the host is to hear of one change: it may
// begin a recording at each. What has been loaded already shows how the other stream goes on.
void Reception::AdoptOtherStreams(const SourcePacket& changed) {
  constexpr int64_t Farthest = TicksPerSecond / 2;
  for (size_t index = 0; index < streams.size(); ++index) {
    const bool isOther = index != size_t(changed.Stream());
    if (!isOther || !streams[index] || !IsMedia(streams[index]->kind) || !IsWanted(*streams[index])) continue;
    const auto isNext = [&](const Taken& each) { return size_t(each.packet.Stream()) == index; };
    while (!hasEnded && std::ranges::none_of(readAhead, isNext) &&
           (readAhead.empty() || readAhead.back().packet.Dts() - changed.Dts() < Farthest)) {
      std::optional<Taken> taken;
      hasEnded = !Read(taken);
      if (taken) Keep(readAhead.end(), std::move(*taken));
    }
    const auto next = std::ranges::find_if(readAhead, isNext);
    if (next != readAhead.end() && (next->stream->kind == StreamKind::Audio || next->packet.IsKeyFrame()))
      streams[index] = next->stream;
  }
}

void Reception::Deliver(const Taken& taken) {
  const SourcePacket& packet = taken.packet;
  // An output resumes at a key frame after any change, so a frame rate that has just been measured waits for one.
  const StreamPointer& known = streams[packet.Stream()];
  const bool isRateOnly = known && known->parameters == taken.stream->parameters;
  const StreamPointer stream = isRateOnly && !packet.IsKeyFrame() ? known : taken.stream;
  if (stream->kind == StreamKind::Data) {
    if (context.output.deliversMetadata && !context.output.isClosed())
      context.output.receiver->OnVideoMetadata(0, packet.Pts(), packet.Data());
    return;
  }
  const StreamPointer before = std::exchange(streams[packet.Stream()], stream);
  if (before && before != stream && !input->IsPacedBySender()) AdoptOtherStreams(packet);
  if (!before) ReportMediaInfo();
  if (context.selection.TakeChange() || before != stream) Route();
  for (size_t number = outputs.size(); number--;)
    if (outputs[number]) outputs[number]->Take(stream, packet);
}

} // namespace orva::source
