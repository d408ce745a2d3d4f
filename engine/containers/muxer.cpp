#include "engine/containers/muxer.h"

#include "companions/bytes.h"
#include "engine/api/frame_rate.h"
#include "engine/containers/pcm_to_aac.h"
#include "engine/extradata.h"
#include "engine/format_work.h"
#include "engine/libav_versions.h"
#include "engine/syntax/closed_gop.h"
#include "engine/transport_packet.h"

#include <algorithm>
#include <cstring>
#include <ctime>

extern "C" {
#include <libavformat/avformat.h>
#include <libavutil/imgutils.h>
#include <libavutil/intreadwrite.h>
#include <libavutil/opt.h>
}

namespace orva::containers {
namespace {

constexpr AVRational TickUnit = {1, TicksPerSecond};
constexpr int FirstPacketId = 0x100; // in transport streams

// Players can't read our layouts of more than eight bits. These planar ones hold the same samples.
struct PlanarTwin {
  uint32_t colorSpace, fourCc;
  AVPixelFormat format;
};
constexpr PlanarTwin planarTwins[] = {{color::P010, FourCc("I0AL"), AV_PIX_FMT_YUV420P10LE},
                                      {color::P210, FourCc("I2AL"), AV_PIX_FMT_YUV422P10LE},
                                      {color::Y416, FourCc("I4FL"), AV_PIX_FMT_YUV444P16LE}};

const PlanarTwin* FindPlanarTwin(uint32_t colorSpace) {
  const auto twin = std::ranges::find(planarTwins, colorSpace, &PlanarTwin::colorSpace);
  return twin == std::end(planarTwins) ? nullptr : twin;
}

// Returns a unit of time in which a frame has a whole duration. It is nearly always the same, and always where the rate
// is an average.
AVRational VideoUnit(AVRational frameRate) {
  constexpr int Usual = 120000;
  const bool isExact = 1000 % frameRate.den == 0 || frameRate.den == 1001;
  return {1, isExact ? frameRate.num * std::max(Usual / frameRate.num, 1) : Usual};
}

void DescribeRawVideo(const FileStructure& structure, const Track& track, AVCodecParameters& codec) {
  const bool isRgb = track.codec == color::Bgr24 || track.codec == color::Bgra32;
  codec.bits_per_coded_sample = int(FindColorSpace(track.codec)->bitsPerPixel);
  if (!structure.namesRawFrames) {
    codec.format = track.codec == color::Yuy2 ? AV_PIX_FMT_YUYV422 : AV_PIX_FMT_UYVY422;
  } else if (isRgb) {
    codec.format = track.codec == color::Bgr24 ? AV_PIX_FMT_BGR24 : AV_PIX_FMT_BGRA;
  } else if (const PlanarTwin* twin = FindPlanarTwin(track.codec)) {
    codec.codec_tag = twin->fourCc;
    codec.format = twin->format;
  } else {
    codec.codec_tag = track.codec;
  }
}

void DescribeVideo(const FileStructure& structure, const Track& track, AVStream& stream) {
  AVCodecParameters& codec = *stream.codecpar;
  codec.codec_type = AVMEDIA_TYPE_VIDEO;
  codec.width = int(track.width);
  codec.height = int(track.height);
  stream.avg_frame_rate = av_d2q(ExactFrameRate(track.frameRate), 240'000);
  stream.time_base = structure.hasTimes ? VideoUnit(stream.avg_frame_rate) : av_inv_q(stream.avg_frame_rate);
  // The muxers take byte streams and their parameter sets, and make of both what their container wants.
  SetExtradata(codec, track.parameterSets);
  if (!track.IsCompressedVideo()) DescribeRawVideo(structure, track, codec);
  if (track.codec == color::H265) codec.codec_tag = structure.h265Tag;
  if (track.IsCompressedVideo() && track.aspectX && track.aspectY)
    av_reduce(&stream.sample_aspect_ratio.num, &stream.sample_aspect_ratio.den, int64_t(track.aspectX) * track.height,
              int64_t(track.aspectY) * track.width, INT16_MAX);
  codec.sample_aspect_ratio = stream.sample_aspect_ratio;
}

void DescribeAudio(const Track& track, AVStream& stream) {
  AVCodecParameters& codec = *stream.codecpar;
  codec.codec_type = AVMEDIA_TYPE_AUDIO;
  codec.sample_rate = int(track.sampleRate);
  av_channel_layout_default(&codec.ch_layout, int(track.channels));
  stream.time_base = {1, codec.sample_rate};
  if (track.IsPcm()) {
    codec.bits_per_coded_sample = int(track.bitsPerSample);
    codec.block_align = int(track.PcmFrameBytes());
    codec.bit_rate = int64_t(codec.block_align) * 8 * codec.sample_rate;
    return;
  }
  constexpr int NominalBitRate = 64000; // a channel; headers want one before any audio is known
  codec.bit_rate = int64_t(NominalBitRate) * track.channels;
  codec.frame_size = int(track.CodecFrameSamples());
  // In AVI the duration of an MP2 packet goes by its size: none may be larger than the rate allows, and some have a
  // byte more than others.
  if (track.codec == audio::Mp2 && track.firstPacketBytes)
    codec.bit_rate = int64_t(track.firstPacketBytes + 1) * 8 * codec.sample_rate / codec.frame_size;
  codec.initial_padding = int(track.PrimingSamples());
  if (!track.parameterSets.empty())
    SetExtradata(codec, track.parameterSets);
  else if (codec.codec_id == AV_CODEC_ID_AAC)
    SetExtradata(codec, MakeAacHeader(track.sampleRate, track.channels));
}

// Returns the present time as libavformat reads it.
std::string Now() {
  const std::time_t now = std::time(nullptr);
  std::tm utc = {};
  char text[32];
  return {text, std::strftime(text, sizeof text, "%Y-%m-%dT%H:%M:%SZ", gmtime_r(&now, &utc))};
}

// `run` makes players read the tables of a transport stream again.
std::string MuxerOptions(const ContainerFormat& format, bool canSeek, uint32_t run) {
  const FileStructure& structure = *format.structure;
  std::string options = format.isFragmented ? structure.fragmentOptions : structure.options;
  if (!canSeek) options += structure.streamOptions;
  if (structure.isTransportStream) options += ":tables_version=" + std::to_string(run % 32);
  return options;
}

int64_t EarliestTime(const ContainerFormat& format) {
  if (format.structure->isTransportStream) return -TransportLead;
  return format.HasEditList() ? -3600 * TicksPerSecond : 0;
}

} // namespace

void Muxer::ContextFree::operator()(AVFormatContext* context) const { avformat_free_context(context); }

Muxer::Muxer(const ContainerFormat& format, ByteSink& output, Flushing flushing, GrowingFile* growing)
    : format(format), output(output), flushing(flushing), growing(growing) {}

AVStream& Muxer::AddStream() {
  AVStream* stream = avformat_new_stream(context.get(), nullptr);
  if (!stream) throw std::bad_alloc();
  return *stream;
}

void Muxer::AddTrack(uint32_t slot, const Track& track) {
  AVStream& stream = AddStream();
  stream.codecpar->codec_id = track.LibavCodec();
  if (structure->isTransportStream) stream.id = FirstPacketId + int(slot);
  if (track.kind == Track::Kind::Video) DescribeVideo(*structure, track, stream);
  if (track.kind == Track::Kind::Audio) DescribeAudio(track, stream);
  if (track.kind == Track::Kind::Metadata) {
    stream.codecpar->codec_type = AVMEDIA_TYPE_DATA;
    stream.codecpar->codec_tag = FourCc("gpmd"); // the one entry for plain bytes that libavformat writes and reads
    stream.time_base = {1, 1000};
    av_dict_set(&stream.metadata, "handler_name", "MetadataHandler", 0);
  }
  const bool isVideo = track.kind == Track::Kind::Video;
  lanes[slot] = {.stream = &stream,
                 .codec = track.codec,
                 .countsFrames = isVideo && !structure->hasTimes,
                 .parameterSets = track.IsCompressedVideo() ? track.parameterSets : std::vector<uint8_t>()};
}

// The host may name its thumbnail at any time, but its stream must be there from the start. Unused, it leaves no trace.
void Muxer::AddThumbnailStreams() {
  const auto add = [&](AVCodecID codec) {
    AVStream& stream = AddStream();
    stream.disposition = AV_DISPOSITION_ATTACHED_PIC;
    stream.codecpar->codec_type = AVMEDIA_TYPE_VIDEO;
    stream.codecpar->codec_id = codec;
    stream.codecpar->width = stream.codecpar->height = 1; // not written
    return &stream;
  };
  jpegThumbnail = add(AV_CODEC_ID_MJPEG);
  pngThumbnail = add(AV_CODEC_ID_PNG);
}

void Muxer::SetTags(const FileTags& tags) {
  for (const auto& [name, text] : tags.origin.texts) {
    const bool isHeld = !text.empty() && text.size() <= structure->longestText;
    av_dict_set(&context->metadata, name.c_str(), isHeld ? text.c_str() : nullptr, 0);
  }
  for (const auto& [audio, language] : tags.origin.languages)
    if (AVStream* const stream = lanes[FirstAudioTrack + audio].stream)
      av_dict_set(&stream->metadata, "language", language.c_str(), 0);
  if (lanes[0].stream) SetPictureTags(*lanes[0].stream, tags.picture);
}

void Muxer::SetPictureTags(AVStream& stream, const PictureTags& tags) {
  constexpr uint8_t Bt709 = 1;
  AVCodecParameters& codec = *stream.codecpar;
  ColorTags color = tags.color;
  // Raw frames don't tell their colors themselves, and players take them for those of SD video.
  const bool isHd = MatrixOfSize(uint32_t(codec.width), uint32_t(codec.height)) == Matrix::Bt709;
  if (codec.codec_id == AV_CODEC_ID_RAWVIDEO && isHd && color == ColorTags())
    color = {Bt709, Bt709, Bt709, ColorTags::Limited};
  codec.color_primaries = AVColorPrimaries(color.primaries);
  codec.color_trc = AVColorTransferCharacteristic(color.transfer);
  codec.color_space = AVColorSpace(color.matrix);
  codec.color_range = AVColorRange(color.range);
  for (const auto& [type, bytes] : tags.sideData) {
    std::ranges::copy(bytes, libav::NewSideData(stream, AVPacketSideDataType(type), bytes.size()));
  }
  // Panoramas and Dolby Vision are not in the standard, but players know them.
  if (!tags.sideData.empty()) context->strict_std_compliance = FF_COMPLIANCE_UNOFFICIAL;
}

int Muxer::Begin(const Tracks& tracks, std::span<const uint32_t> chosen, const FileTags& tags, uint32_t run) {
  const bool hasPcm = std::ranges::any_of(chosen, [&](uint32_t track) { return tracks[track]->IsPcm(); });
  structure = &format.StructureFor(hasPcm);
  AVFormatContext* made = nullptr;
  if (const int error = avformat_alloc_output_context2(&made, nullptr, structure->muxer, nullptr); error < 0)
    return error;
  context.reset(made);
  context->pb = output.Io();
  context->flush_packets = flushing == Flushing::EachPacket;
  context->avoid_negative_ts = 0;
  if (structure->isTransportStream) context->max_delay = int(av_rescale(TransportLead, AV_TIME_BASE, TicksPerSecond));
  if (structure->namesRawFrames) context->strict_std_compliance = FF_COMPLIANCE_UNOFFICIAL; // else few FourCCs will do
  for (const uint32_t track : chosen) AddTrack(track, *tracks[track]);
  if (structure->hasThumbnail && format.HasHeaderAtEnd()) AddThumbnailStreams();
  if (structure->statesCreation) av_dict_set(&context->metadata, "creation_time", Now().c_str(), 0);
  SetTags(tags); // which may name the time of an older file

  const std::string options = MuxerOptions(format, output.CanSeek(), run);
  if (const int error = av_set_options_string(context->priv_data, options.c_str(), "=", ":"); error < 0) return error;
  // libavformat describes AC-3 by its first packet.
  for (const uint32_t track : chosen)
    lanes[track].holdsBackHeader = format.isFragmented && tracks[track]->LibavCodec() == AV_CODEC_ID_AC3;
  lacksHeader = std::ranges::any_of(lanes, &Lane::holdsBackHeader);
  if (lacksHeader) av_opt_set(context->priv_data, "movflags", "+delay_moov", 0);
  const FormatWork work;
  if (const int error = avformat_write_header(context.get(), nullptr); error < 0) return error;
  MeasureHeader();
  constexpr uint64_t Plenty = 4 * FragmentIndex::RoomBytes; // else the frames need the space more
  if (format.isFragmented && output.CanSeek() && output.File().IsOpen() && output.File().Reserve(Plenty))
    fragments.emplace(*output.Io());
  if (format.TakesNotes()) {
    notes.emplace(*output.Io(), tracks, chosen);
    context->flush_packets = 0; // each sample goes to the disk together with its note
  }
  for (Lane& lane : lanes)
    if (lane.stream) lane.nextTime = av_rescale_q(EarliestTime(format), TickUnit, lane.stream->time_base);
  return 0;
}

int Muxer::PassToLibav(const AVStream& stream, Bytes data, bool isKeyFrame, int64_t dts, int64_t pts,
                       int64_t duration) {
  avPacket->stream_index = stream.index;
  avPacket->data = const_cast<uint8_t*>(data.data()); // only read
  avPacket->size = int(data.size());
  avPacket->flags = isKeyFrame ? AV_PKT_FLAG_KEY : 0;
  avPacket->dts = dts;
  avPacket->pts = pts;
  avPacket->duration = duration;
  const int result = av_write_frame(context.get(), avPacket.get());
  av_packet_unref(avPacket.get());
  return result;
}

// Returns nothing when the frame can't be converted.
Bytes Muxer::InLayoutOfFile(const Lane& lane, Bytes data) {
  const PlanarTwin* twin = FindPlanarTwin(lane.codec);
  if (!twin) return data;
  const int width = lane.stream->codecpar->width, height = lane.stream->codecpar->height;
  planarFrame.resize(size_t(std::max(av_image_get_buffer_size(twin->format, width, height, 1), 0)));
  LibavFrame planar = {.format = twin->format,
                       .width = uint32_t(width),
                       .height = uint32_t(height),
                       .matrix = MatrixOfSize(width, height)};
  if (av_image_fill_arrays(planar.planes, planar.strides, planarFrame.data(), twin->format, width, height, 1) < 0)
    return {};
  return scaler.Convert(DescribeFrame(lane.codec, width, height, data.data()), planar) ? planarFrame : Bytes();
}

// An MP3 file tells its players how much priming to leave out. The muxer learns that from the first packet.
void Muxer::MarkPriming(const AVStream& stream) {
  constexpr size_t MarkBytes = 10; // samples to skip at the start and at the end, and a reason for each
  uint8_t* mark = av_packet_new_side_data(avPacket.get(), AV_PKT_DATA_SKIP_SAMPLES, MarkBytes);
  if (!mark) throw std::bad_alloc();
  AV_WL32(mark, stream.codecpar->initial_padding);
}

// Players that seek in fragments want the audio of a key frame beside it, from its start on. So the latest packet of
// audio waits, and lies in the fragment of a key frame that comes meanwhile.
int Muxer::Add(const TrackPacket& packet) {
  const bool isAudio = packet.track >= FirstAudioTrack && packet.track < MetadataTrack;
  if (!format.isFragmented || !isAudio) return Write(packet);
  const int result = WriteWaiting(lanes[packet.track]);
  lanes[packet.track].waiting.emplace(packet, std::vector(packet.data.begin(), packet.data.end()));
  return result;
}

int Muxer::WriteAllWaiting() {
  int result = 0;
  for (Lane& lane : lanes) result = std::min(result, WriteWaiting(lane));
  return result;
}

int Muxer::WriteWaiting(Lane& lane) {
  if (!lane.waiting) return 0;
  auto [packet, data] = *std::exchange(lane.waiting, std::nullopt);
  packet.data = data;
  return Write(packet);
}

int Muxer::Write(const TrackPacket& packet) {
  Lane& lane = lanes[packet.track];
  const Bytes data = InLayoutOfFile(lane, packet.data);
  if (data.empty()) return AVERROR(EINVAL);
  if (packet.isKeyFrame && !hasChangedParameterSets && !lane.parameterSets.empty())
    hasChangedParameterSets = FindParameterSets(lane.codec, data, foundSets) && foundSets != lane.parameterSets;
  if (structure->statesPriming && !lane.nextTime) MarkPriming(*lane.stream);
  // Even steps stay even only if none of their ends lies near the middle between two units.
  const AVRational unit = lane.stream->time_base;
  if (!lane.beyondUnit && !lane.countsFrames)
    lane.beyondUnit = packet.dts - av_rescale_q(av_rescale_q(packet.dts, TickUnit, unit), unit, TickUnit);
  const auto inUnits = [&](int64_t time) { return av_rescale_q(time - lane.beyondUnit.value_or(0), TickUnit, unit); };
  if (const int error = EndFragmentIfDue(packet); error < 0) return error;
  // Packets may have equal times, or times that the container can't tell apart. They are moved apart, and none is
  // dropped. In fragments each begins where the one before ended, since some players only add up durations. So a gap is
  // a part of the next packet's, whose PTS says when it is shown.
  int64_t dts = format.isFragmented ? lane.nextTime : std::max({inUnits(packet.dts), lane.nextTime, earliestTime});
  // A track that was away for hours catches up in steps.
  const int64_t farthest = structure->farthestStep;
  dts = std::min(dts, lane.nextTime + farthest);
  if (structure->hasOneOrder) earliestTime = dts; // else libavformat aborts the process
  const int64_t pts = std::clamp(inUnits(packet.pts), dts, dts + farthest);
  int64_t duration = std::clamp<int64_t>(inUnits(packet.dts + packet.duration) - dts, 1, farthest);
  if (lane.countsFrames) {
    duration = 1;
    for (int64_t gap = lane.nextTime; gap < dts; ++gap) // an empty frame leaves the last frame standing
      if (const int error = PassToLibav(*lane.stream, data.first(0), false, gap, gap, 1); error < 0) return error;
  }
  lane.nextTime = dts + duration;
  Note(packet, dts, pts, duration);
  // Nobody knows how long the last block of metadata counts, and it must not make the file longer.
  const int64_t played = packet.track == MetadataTrack ? 0 : duration;
  if (fragments) fragments->Note(*lane.stream, packet.isKeyFrame, dts, pts, played);
  int result = PassToLibav(*lane.stream, data, packet.isKeyFrame, dts, pts, duration);
  if (result >= 0 && !format.isFragmented) ReportStored();
  if (structure->isTransportStream && flushing == Flushing::EachPacket) KeepClock(packet);
  lane.holdsBackHeader = false;
  if (result >= 0) result = WriteHeaderIfDue();
  if (result < 0 || !notes) return result;
  const auto inTicks = [&](int64_t time) { return av_rescale_q(time, lane.stream->time_base, TickUnit); };
  notes->Add({packet.track, packet.isKeyFrame, 0, inTicks(dts), inTicks(pts)});
  if (flushing == Flushing::EachPacket) avio_flush(output.Io());
  return output.Io()->error;
}

// A fragment begins with a key frame, or behind a gap, and lasts for a second at most. libavformat would measure it by
// the DTS, and end it behind the first frame after a gap. Firefox shows no other for as long as such a fragment says.
int Muxer::EndFragmentIfDue(const TrackPacket& next) {
  if (!format.isFragmented || lacksHeader) return 0;
  const Lane& lane = lanes[next.track];
  const bool isBehindGap = av_rescale_q(next.dts, TickUnit, lane.stream->time_base) > lane.nextTime;
  const bool isStart = next.track < FirstAudioTrack && (next.isKeyFrame || isBehindGap);
  if (!isStart && next.dts - fragmentStart < TicksPerSecond) return 0;
  fragmentStart = next.dts;
  if (const int error = isStart ? 0 : WriteAllWaiting(); error < 0) return error;
  const int result = EndFragment();
  if (result >= 0) ReportStored();
  return result;
}

int Muxer::EndFragment() {
  if (!fragments) return av_write_frame(context.get(), nullptr);
  fragments->BeginFragment();
  const int result = av_write_frame(context.get(), nullptr);
  fragments->EndFragment();
  headerBytes = std::max(headerBytes, size_t(fragments->HeaderBytes()));
  return result;
}

// The first track carries the clock of a transport stream. While that track pauses, the clock is sent alone: without
// it, GStreamer leaves out what the other tracks have.
void Muxer::KeepClock(const TrackPacket& latest) {
  constexpr int64_t LongestPause = TicksPerSecond / 10, Rate = 90000;
  constexpr uint8_t HasOnlyFields = 0x20, Counter = 0x0F, HasClock = 0x10;
  if (latest.track < FirstAudioTrack && !lanes[latest.track].stream->index) {
    clockHeader = output.LastTransportHeader();
    clockTime = latest.dts;
  }
  if (!clockHeader || latest.dts - clockTime < LongestPause) return;
  clockTime = latest.dts;
  const uint64_t clock = uint64_t(av_rescale(latest.dts + TransportLead, Rate, TicksPerSecond));
  std::array<uint8_t, TransportPacketBytes> packet;
  packet.fill(0xFF);
  AV_WB32(packet.data(), (clockHeader & 0xFF1FFF00) | HasOnlyFields | (clockHeader & Counter));
  packet[4] = TransportPacketBytes - 5; // all that follows
  packet[5] = HasClock;
  AV_WB32(packet.data() + 6, uint32_t(clock >> 1));
  AV_WB16(packet.data() + 10, uint16_t(clock << 15 | 0x7E00));
  avio_write(output.Io(), packet.data(), int(packet.size()));
}

int Muxer::WriteHeaderIfDue() {
  if (!lacksHeader || std::ranges::any_of(lanes, &Lane::holdsBackHeader)) return 0;
  lacksHeader = false;
  const FormatWork work;
  const int result = av_write_frame(context.get(), nullptr);
  MeasureHeader();
  return result;
}

void Muxer::MeasureHeader() {
  output.Flush();
  headerBytes = output.Size();
}

int Muxer::Cut() {
  if (const int error = av_write_frame(context.get(), nullptr); error < 0) return error;
  return av_opt_set(context->priv_data, "mpegts_flags", "+resend_headers", 0);
}

// Keeps what those need who read the file while it grows.
void Muxer::Note(const TrackPacket& packet, int64_t dts, int64_t pts, int64_t duration) {
  constexpr uint32_t firstSlots[] = {0, FirstAudioTrack, MetadataTrack};
  if (!growing) return;
  const Lane& lane = lanes[packet.track];
  const size_t kind = size_t(std::ranges::upper_bound(firstSlots, packet.track) - firstSlots) - 1;
  const auto isFirstFrom = [&](uint32_t slot) {
    return std::all_of(&std::as_const(lanes[slot]), &lane, [](const Lane& earlier) { return !earlier.stream; });
  };
  if (!isFirstFrom(firstSlots[kind])) return; // players take the first track of each kind
  const auto inTicks = [&](int64_t time) { return av_rescale_q(time, lane.stream->time_base, TickUnit); };
  GrowingFile::Packet note = {kind, inTicks(dts), inTicks(pts), inTicks(duration)};
  const bool canBeEntered = !format.HasIndexAtEnd() && structure->hasTimes;
  const bool isInside = format.isFragmented && fragmentStart != packet.dts;
  if (packet.isKeyFrame && canBeEntered && !isInside && isFirstFrom(0)) note.entry = uint64_t(avio_tell(output.Io()));
  note.beginsOpenGop = packet.isKeyFrame && kind == 0 && !BeginsClosedGop(lane.codec, packet.data);
  unstored.push_back(note);
}

// What the disk refuses may be dropped, and is then not in the file.
void Muxer::ReportStored() {
  if (!growing || output.IsRefused()) return;
  growing->Add(unstored, output.Size(), headerBytes);
  unstored.clear();
}

int Muxer::AddThumbnail(const std::string& image) {
  AVStream* stream = image.starts_with("\xFF\xD8")  ? jpegThumbnail
                     : image.starts_with("\x89PNG") ? pngThumbnail
                                                    : nullptr;
  if (!stream) return 0;
  return PassToLibav(*stream, AsBytes(image), true, 0, 0, 1);
}

// Players detect a transport stream by its periodic sync bytes, and need several packets for that. A stream without
// content has no tables either, and stays empty.
void Muxer::PadShortTransportStream() {
  constexpr uint64_t LeastBytes = 16 * TransportPacketBytes;
  constexpr uint8_t NullPacket[TransportPacketBytes] = {TransportSyncByte, 0x1F, 0xFF, 0x10};
  avio_flush(output.Io());
  for (uint64_t size = output.Size(); size && size < LeastBytes; size += sizeof NullPacket)
    avio_write(output.Io(), NullPacket, sizeof NullPacket);
}

int Muxer::Finish(const FileTags& tags) {
  if (format.HasHeaderAtEnd()) SetTags(tags);
  const int thumbnailResult = AddThumbnail(tags.thumbnail);
  const int waitingResult = WriteAllWaiting();
  if (fragments) EndFragment();
  indexStart = uint64_t(avio_tell(output.Io()));
  const FormatWork work;
  if (const int error = std::min({av_write_trailer(context.get()), thumbnailResult, waitingResult}); error < 0)
    return error;
  if (notes) notes->CorrectMediaBox();
  ReportStored();
  if (structure->isTransportStream) PadShortTransportStream();
  return output.Settle() ? 0 : AVERROR(EIO);
}

std::string WhyNotHeld(const ContainerFormat& format, Tracks tracks) {
  const FormatWork work;
  std::vector<uint32_t> chosen;
  tracks = StoredTracks(format, std::move(tracks));
  for (uint32_t slot = 0; slot < MetadataTrack; ++slot) {
    if (!tracks[slot]) continue;
    Track& track = *tracks[slot];
    const bool isVideo = slot < FirstAudioTrack;
    const bool isHeld = isVideo ? format.HoldsVideo(track.codec) : format.HoldsAudio(track.codec);
    if (!isHeld || track.LibavCodec() == AV_CODEC_ID_NONE) return "it doesn't hold this codec";
    if (track.LibavCodec() == AV_CODEC_ID_AAC && !MakeAacHeader(track.sampleRate, track.channels)[0])
      return "AAC doesn't have this rate or so many channels";
    chosen.push_back(slot);
    track.AssumeParameterSets();
  }
  const size_t videoTracks = size_t(std::ranges::lower_bound(chosen, FirstAudioTrack) - chosen.begin());
  if (videoTracks > format.videoTracks || chosen.size() - videoTracks > format.audioTracks)
    return "it doesn't hold so many tracks";
  // The table knows codecs. Which rates and sizes go with them, only the muxer knows: it writes a header to nowhere. In
  // fragments it would wait for packets.
  ByteSink nowhere({}, nullptr, "");
  ContainerFormat whole = format;
  whole.isFragmented = false;
  Muxer trial(whole, nowhere);
  const int begun = trial.Begin(tracks, chosen, {});
  const int result = begun < 0 ? begun : trial.Finish({});
  return result < 0 ? LibavErrorText(result) : "";
}

} // namespace orva::containers

bool orva::CanHoldAudio(const ContainerFormat& format, uint32_t audioFormat, const PcmFormat& pcm) {
  containers::Tracks tracks;
  tracks[containers::FirstAudioTrack] = {.kind = containers::Track::Kind::Audio,
                                         .codec = audioFormat,
                                         .channels = pcm.channels,
                                         .bitsPerSample = pcm.bitsPerSample,
                                         .sampleRate = pcm.sampleRate};
  return containers::WhyNotHeld(format, tracks).empty();
}
