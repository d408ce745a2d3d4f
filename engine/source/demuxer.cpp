#include "engine/source/demuxer.h"

#include "engine/format_work.h"

extern "C" {
#include <libavformat/avformat.h>
}

#include <algorithm>

namespace orva::source {
namespace {

// This is beyond any real time (a thousand years), and small enough for sums and differences of times not to overflow.
constexpr int64_t LongestTime = int64_t(1) << 58;

// Returns the value nearest to `near` that has the same low bits as `count`.
int64_t Unwrap(int64_t count, int64_t near, int bits) {
  if (count == NoTime || near == NoTime || bits < 1 || bits > 48) return count;
  const int64_t step = int64_t((uint64_t(count) - uint64_t(near)) << (64 - bits)) >> (64 - bits);
  return av_sat_add64(near, step);
}

void SetOptions(const Demuxer::Options& options, AVDictionary** list) {
  for (const auto& [name, value] : options) av_dict_set(list, name.c_str(), value.c_str(), 0);
}

bool HasOwnIds(const AVFormatContext& context) {
  return context.iformat->flags & AVFMT_SHOW_IDS || std::string_view(context.iformat->name) == "mpegts";
}

} // namespace

int64_t ToTicks(int64_t count, AVRational base) {
  return count == NoTime ? NoTime : std::clamp(av_rescale_q(count, base, TickBase), -LongestTime, LongestTime);
}

int Demuxer::Open(Request wanted) {
  RequireOwnLibav();
  const FormatWork work;
  Close();
  request = std::move(wanted);
  if (!(context = avformat_alloc_context())) return AVERROR(ENOMEM);
  context->opaque = this;
  context->pb = request.io;
  if (request.lacksMedia) context->flags |= AVFMT_FLAG_NOPARSE;
  openUrl = std::exchange(context->io_open, OpenNested);
  if (request.isInterrupted)
    context->interrupt_callback = {
        [](void* self) -> int { return static_cast<Demuxer*>(self)->request.isInterrupted(); }, this};
  AVDictionary* options = nullptr;
  SetOptions(request.options, &options);
  av_dict_set(&options, "protocol_whitelist", request.protocols.c_str(), 0);
  const AVInputFormat* format = request.format ? av_find_input_format(request.format) : nullptr;
  const int error = avformat_open_input(&context, request.url.c_str(), format, &options);
  av_dict_free(&options);
  if (error < 0) return error;
  AddNewStreams();
  return 0;
}

int Demuxer::OpenNested(AVFormatContext* parent, AVIOContext** io, const char* url, int flags, AVDictionary** options) {
  // A container within the container, such as a segment of a playlist, has a context of its own that is not ours.
  const auto* self = static_cast<Demuxer*>(parent->opaque);
  if (!self) return AVERROR(EPERM);
  const Request& request = self->request;
  std::string address = url;
  const bool isFirst = !request.io && request.url == address;
  if (request.mayOpen && !isFirst && !request.mayOpen(address)) return AVERROR(EPERM);
  AVDictionary* own = nullptr;
  SetOptions(request.nestedOptions, options ? options : &own);
  const int error = self->openUrl(parent, io, address.c_str(), flags, options ? options : &own);
  av_dict_free(&own);
  return error;
}

const AVIOContext* Demuxer::Io() const { return context ? context->pb : nullptr; }

int Demuxer::Analyze() {
  const FormatWork work;
  const int error = avformat_find_stream_info(context, nullptr);
  tracks.clear();
  infos.clear();
  AddNewStreams();
  return std::min(error, 0);
}

void Demuxer::HoldLittleBack() { context->probesize = 256 << 10; } // enough to know audio beside a video in HD

int Demuxer::AnalyzePatiently() {
  context->probesize = 64 << 20;
  context->max_analyze_duration = 300 * int64_t(AV_TIME_BASE);
  return Analyze();
}

void Demuxer::Describe(const StreamInfo& late) {
  for (size_t index = 0; index < infos.size(); ++index) {
    if (infos[index].id != late.id || !infos[index].LacksFormat()) continue;
    tracks[index].form = PacketForm(*late.parameters);
    infos[index] = late;
    infos[index].parameters = tracks[index].form.Parameters();
  }
}

void Demuxer::Close() {
  const FormatWork work;
  avformat_close_input(&context);
  tracks.clear();
  infos.clear();
}

void Demuxer::Describe(int index) {
  const AVStream& stream = *context->streams[index];
  StreamInfo& info = infos[index] = DescribeStream(stream, tracks[index].form.Parameters());
  info.id = HasOwnIds(*context) ? stream.id : index;
  if (const AVProgram* program = av_find_program_from_stream(context, nullptr, index)) info.program = program->id;
}

void Demuxer::AddNewStreams() {
  while (tracks.size() < context->nb_streams) {
    const AVCodecParameters& parameters = *context->streams[tracks.size()]->codecpar;
    tracks.push_back({PacketForm(parameters), parameters.codec_id});
    infos.emplace_back();
    Describe(int(tracks.size()) - 1);
  }
}

// A PMT states or changes the codecs of all its streams at once, and may come after their first packets.
void Demuxer::UpdateStreams() {
  AddNewStreams();
  for (size_t index = 0; index < tracks.size(); ++index) {
    const AVCodecParameters& parameters = *context->streams[index]->codecpar;
    if (tracks[index].codec == parameters.codec_id) continue;
    tracks[index].form = PacketForm(parameters);
    tracks[index].codec = parameters.codec_id;
    Describe(int(index));
  }
}

// In program streams several frames may share one timestamp, and the guess is too low.
double Demuxer::FrameRateOf(int videoStream) const {
  const AVRational rate = av_guess_frame_rate(context, context->streams[videoStream], nullptr);
  const double guessed = rate.num > 0 && rate.den > 0 ? av_q2d(rate) : 0, average = infos[videoStream].FrameRate();
  return guessed > 0.75 * average ? guessed : average;
}

void Demuxer::SetWanted(int stream, bool isWanted) {
  context->streams[stream]->discard = isWanted ? AVDISCARD_DEFAULT : AVDISCARD_ALL;
}

bool Demuxer::DerivesTimes(int stream) const {
  return request.derivesTimes && PresentationTimes::CanBeFound(infos[stream]) &&
         (request.faults.lacksOrder || PresentationTimes::AreMissingIn(context->iformat->name, infos[stream]));
}

int Demuxer::ReadInOrder(SourcePacket& packet) {
  const FormatWork work;
  const std::string_view format = context->iformat->name;
  const auto take = [&](auto& held) {
    held->Add(packet);
    return held->Take(packet, /*isAtEnd=*/false);
  };
  int error;
  while (!(error = ReadNext(packet))) {
    Track& track = tracks[packet.Stream()];
    const StreamInfo& stream = infos[packet.Stream()];
    if (!track.derived && DerivesTimes(packet.Stream())) track.derived = std::make_unique<PresentationTimes>(stream);
    if (!track.fields && FieldPairs::MayCome(format, stream)) track.fields = std::make_unique<FieldPairs>();
    if (track.derived ? take(track.derived) : !track.fields || take(track.fields)) return 0;
  }
  for (Track& track : tracks) {
    if (error == AVERROR_EXIT || error == AVERROR(EAGAIN)) break; // it may go on
    if (track.derived && track.derived->Take(packet, /*isAtEnd=*/true)) return 0;
    if (track.fields && track.fields->Take(packet, /*isAtEnd=*/true)) return 0;
  }
  return error;
}

int Demuxer::Read(SourcePacket& packet) {
  const int error = ReadInOrder(packet);
  if (!error) request.faults.Correct(*packet.libav);
  return error;
}

int Demuxer::ReadNext(SourcePacket& packet) {
  for (;;) {
    av_packet_unref(packet.libav.get());
    const int error = av_read_frame(context, packet.libav.get());
    UpdateStreams();
    // Some old demuxers report the end of the file this way.
    if (error == AVERROR(EPERM) && context->pb && avio_feof(context->pb)) return AVERROR_EOF;
    if (error < 0) return error;
    const AVStream& stream = *context->streams[packet.Stream()];
    if (stream.discard == AVDISCARD_ALL) continue;
    Track& track = tracks[packet.Stream()];
    const bool isDropped = packet.Data().empty();
    if (!request.lacksMedia) track.form.Convert(packet);
    if (infos[packet.Stream()].parameters != track.form.Parameters()) Describe(packet.Stream());
    ConvertTimes(*packet.libav);
    if (track.uncertain && (*track.uncertain > 0 || packet.libav->pos < 0)) {
      *track.uncertain -= std::max(packet.Duration(), TicksPerMillisecond);
      continue;
    }
    track.uncertain.reset();
    if (packet.libav->pos >= 0 && uint64_t(packet.libav->pos) >= request.fragmentsFrom)
      packet.libav->flags &= ~AV_PKT_FLAG_DISCARD;
    if (!packet.Data().empty()) return 0; // an empty one would end a decoder
    hasHole |= !isDropped;
  }
}

// AVI counts its frames, and has empty ones where some were dropped. After a seek, libavformat counts those again that
// lie just before the frame that it finds.
void Demuxer::CorrectCount(AVPacket& packet) {
  constexpr int ChunkHeaderBytes = 8;
  std::optional<int64_t>& countedTwice = tracks[packet.stream_index].countedTwice;
  AVStream* const stream = context->streams[packet.stream_index];
  if (packet.dts == NoTime) return;
  if (!countedTwice) {
    countedTwice = 0;
    int number = av_index_search_timestamp(stream, packet.dts, AVSEEK_FLAG_BACKWARD | AVSEEK_FLAG_ANY);
    const AVIndexEntry* entry = avformat_index_get_entry(stream, number);
    while (entry && entry->pos + ChunkHeaderBytes > packet.pos) entry = avformat_index_get_entry(stream, --number);
    if (entry && entry->pos + ChunkHeaderBytes == packet.pos) countedTwice = packet.dts - entry->timestamp;
  }
  packet.dts -= *countedTwice;
  if (packet.pts != NoTime) packet.pts -= *countedTwice;
}

void Demuxer::ConvertTimes(AVPacket& packet) {
  const AVStream& stream = *context->streams[packet.stream_index];
  Track& track = tracks[packet.stream_index];
  if (context->iformat->name == std::string_view("avi") && infos[packet.stream_index].kind == StreamKind::Video)
    CorrectCount(packet);
  // Bare MPEG video has no times. libavformat counts from the frame that is decoded first, and leaves some out.
  if (context->iformat->name == std::string_view("mpegvideo")) packet.dts = packet.pts = NoTime;
  if (track.lastCount == NoTime && request.start != NoTime)
    track.lastCount = av_rescale_q(request.start, TickBase, stream.time_base);
  for (int64_t* time : {&packet.dts, &packet.pts}) {
    if (*time == NoTime) continue;
    track.lastCount = Unwrap(*time, track.lastCount, stream.pts_wrap_bits);
    *time = ToTicks(track.lastCount, stream.time_base);
  }
  packet.duration = ToTicks(std::max<int64_t>(packet.duration, 0), stream.time_base);
  if (!packet.duration) packet.duration = infos[packet.stream_index].AudioDuration(packet.size);
  if (request.faults.lacksOrder && DerivesTimes(packet.stream_index)) {
    const int64_t lead = request.faults.lead;
    if (packet.dts < 0 && packet.dts + lead >= 0) packet.flags &= ~AV_PKT_FLAG_DISCARD;
    packet.pts = NoTime;
    packet.dts += lead - stream.codecpar->video_delay * request.faults.period;
  }
  if (packet.dts == NoTime) {
    // Some containers store PTS only. libav derives DTS for all but the first few packets.
    // Bare streams have neither: they count from 0, where the first frame is shown.
    const AVRational rate = infos[packet.stream_index].frameRate;
    const int64_t period = packet.duration || !rate.num ? packet.duration : ToTicks(1, av_inv_q(rate));
    const int64_t shortPeriod = std::min(period, TicksPerSecond);
    const int64_t lead = shortPeriod * std::clamp(stream.codecpar->video_delay, 0, 16);
    if (packet.pts != NoTime && (!lead || track.nextDts == NoTime))
      packet.dts = packet.pts - lead;
    else if (track.nextDts == NoTime)
      packet.dts = DerivesTimes(packet.stream_index) ? -lead : 0;
    else
      packet.dts = track.nextDts;
    track.nextDts = std::min(packet.dts + (packet.pts == NoTime ? period : shortPeriod), LongestTime);
  } else {
    track.nextDts = packet.dts + packet.duration;
  }
}

bool Demuxer::IsHidden(const AVIndexEntry& entry) const {
  return entry.flags & AVINDEX_DISCARD_FRAME && uint64_t(entry.pos) < request.fragmentsFrom;
}

// In a program stream, a packet has a time of its own at least every 0.7 s, and libavformat counts those between.
// Behind a seek it begins to count at a wrong place, so the packets before the first time are left out. The next one
// has its place in the file, by which a StreamClock tells joined parts apart.
int Demuxer::Seek(int stream, int64_t time, std::optional<uint64_t> position) {
  const FormatWork work;
  constexpr int64_t LatestCount = int64_t(1) << 48; // libavformat multiplies it by the size of a sample
  std::optional<int64_t> uncertain;
  if (context->iformat->name == std::string_view("mpeg")) uncertain = 7 * TicksPerSecond / 10;
  if (uncertain) time -= TicksPerSecond;
  const auto countAt = [&](int index, int64_t latest) {
    return time == LatestTime ? latest : av_rescale_q(time, TickBase, context->streams[index]->time_base);
  };
  const int error = position ? av_seek_frame(context, stream, int64_t(*position), AVSEEK_FLAG_BYTE)
                             : av_seek_frame(context, stream, countAt(stream, LatestCount), AVSEEK_FLAG_BACKWARD);
  if (error < 0) return error;
  for (size_t index = 0; index < tracks.size(); ++index) {
    tracks[index].lastCount = countAt(int(index), NoTime);
    tracks[index].nextDts = NoTime;
    tracks[index].countedTwice.reset();
    tracks[index].uncertain = uncertain;
    tracks[index].derived.reset();
    tracks[index].fields.reset();
  }
  return 0;
}

} // namespace orva::source
