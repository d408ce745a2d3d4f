/*
 * Goes through the streams of an opened file in order and gives each a slot among the tracks or
 * none, noting on the way what is left out or seems lost. The constructor calls Add for each
 * stream, and Add counts the tracks that are already taken, so the slot of a stream depends on
 * those before it. PackRows works apart from this, on single packets: it brings raw RGB rows into
 * one order without padding.
 */
#include "engine/repair/track_list.h"

#include "companions/bytes.h"
#include "engine/source/copied_audio.h"

extern "C" {
#include <libavformat/avformat.h>
}

#include <algorithm>

namespace orva::repair {

using namespace containers;
using namespace source;

namespace {

// Raw frames have no code; in AVI their tag or their depth tells the layout.
std::optional<uint32_t> CodeOf(const StreamInfo& stream, std::string_view format) {
  const AVCodecParameters& codec = *stream.parameters;
  if (stream.kind == StreamKind::Audio) return CodeOfCopies(stream);
  if (codec.codec_id != AV_CODEC_ID_RAWVIDEO || format != "avi") return stream.code;
  const uint32_t layout = codec.codec_tag                     ? codec.codec_tag
                          : codec.bits_per_coded_sample == 32 ? color::Bgra32
                                                              : color::Bgr24;
  // A layout that FindColorSpace doesn't know leaves the stream without a code. Add reports it,
  // but still gives it a track, with code 0.
  return FindColorSpace(layout) ? std::optional(layout) : std::nullopt;
}

// An index that has lost a sector may still say that there is a track.
bool LeadsNowhere(AVStream& stream) {
  return (stream.nb_frames || stream.duration > 0) && !avformat_index_get_entries_count(&stream);
}

// It may also describe the video. Or there is only a track whose kind is lost: that of data has a name.
bool HasLostVideo(const StreamInfo& info, AVStream& stream) {
  const AVCodecParameters& codec = *info.parameters;
  const bool isVideo = info.kind == StreamKind::Video,
             isNameless = codec.codec_type == AVMEDIA_TYPE_DATA && !codec.codec_tag,
             isUnknown = isVideo && codec.codec_id == AV_CODEC_ID_NONE && !codec.width;
  return isUnknown || ((isVideo || isNameless) && LeadsNowhere(stream));
}

} // namespace

TrackList::TrackList(const Demuxer& demuxer) {
  // The library names this demuxer by a list that begins with "mov", so only the begin is
  // compared.
  const bool hasTables =
      std::string_view(demuxer.Context().iformat->name).starts_with("mov") && !demuxer.HasFragments();
  for (int index = 0; index < int(demuxer.Streams().size()); ++index) {
    slots.push_back(Add(demuxer, index));
    const StreamInfo& stream = demuxer.Streams()[size_t(index)];
    AVStream& source = *demuxer.Context().streams[index];
    findings.Add(Finding::HiddenVideo, hasTables && HasLostVideo(stream, source));
    findings.Add(Finding::HiddenAudio, hasTables && stream.kind == StreamKind::Audio && LeadsNowhere(source));
  }
  // This has to wait for the end of the loop: audio of an unknown format counts as another track
  // only if no stream has become an audio track, and that one may come last.
  findings.Add(Finding::OtherTrack, findings.Have(Finding::UnknownAudio) && !Count(Track::Kind::Audio));
}

size_t TrackList::Count(Track::Kind kind) const {
  return size_t(std::ranges::count_if(tracks, [&](const auto& track) { return track && track->kind == kind; }));
}

std::optional<uint32_t> TrackList::Add(const Demuxer& demuxer, int index) {
  const StreamInfo& stream = demuxer.Streams()[size_t(index)];
  const bool isVideo = stream.kind == StreamKind::Video && stream.width && stream.height;
  const bool isAudio = stream.kind == StreamKind::Audio && stream.pcm.IsSet();
  // Only the first stream of this kind gets the place; a second one goes on to the checks below.
  if (stream.parameters->codec_id == AV_CODEC_ID_BIN_DATA && !tracks[MetadataTrack]) {
    tracks[MetadataTrack].emplace();
    return MetadataTrack;
  }
  findings.Add(Finding::Subtitles, stream.parameters->codec_type == AVMEDIA_TYPE_SUBTITLE);
  findings.Add(Finding::OtherData, stream.parameters->codec_type == AVMEDIA_TYPE_DATA);
  if (!isVideo && !isAudio) {
    lacksFormat |= stream.kind == StreamKind::Video || stream.kind == StreamKind::Audio;
    return std::nullopt;
  }
  // Phones store their audio a second time, for their own players alone.
  if (isAudio && stream.parameters->codec_id == AV_CODEC_ID_NONE) {
    findings.Add(Finding::UnknownAudio);
    return std::nullopt;
  }
  const std::optional<uint32_t> code = CodeOf(stream, demuxer.Context().iformat->name);
  const Track::Kind kind = isVideo ? Track::Kind::Video : Track::Kind::Audio;
  // The tracks of a kind are filled without holes, so their count is also the next free place: a
  // second audio stream finds 1 and gets FirstAudioTrack + 1.
  const uint32_t count = uint32_t(Count(kind));
  findings.Add(Finding::OtherTrack, !code || count == StreamsOfAKind);
  if (count == StreamsOfAKind) return std::nullopt;
  const uint32_t slot = count + (isVideo ? 0 : FirstAudioTrack);
  tracks[slot] = {kind,
                  code.value_or(0),
                  stream.width,
                  stream.height,
                  isVideo ? demuxer.FrameRateOf(index) : 0,
                  stream.pcm.channels,
                  stream.pcm.bitsPerSample,
                  stream.pcm.sampleRate};
  if (const std::optional<AacCore> core = isAudio ? CoreOfCopies(stream) : std::nullopt)
    tracks[slot]->parameterSets = core->Configuration(stream.pcm);
  if (isVideo) {
    const Bytes sets = Extradata(*stream.parameters);
    tracks[slot]->parameterSets.assign(sets.begin(), sets.end());
    std::tie(tracks[slot]->aspectX, tracks[slot]->aspectY) = stream.AspectOf(stream.width, stream.height);
  }
  return slot;
}

void PackRows(const StreamInfo& stream, uint32_t layout, SourcePacket& packet) {
  // The length of 9 takes in the zero behind the text, with which the library ends this mark in
  // the extradata.
  constexpr std::string_view IsBottomUp("BottomUp", 9);
  if (stream.parameters->codec_id != AV_CODEC_ID_RAWVIDEO || !IsPackedRgb(layout)) return;
  // The height must not be 0, which Add ensures for streams with a video track. If 2 rows of 9
  // bytes are padded to 12 each, 24 / 2 gives the stride 12, and the last 3 bytes of each row are
  // dropped.
  const size_t rowBytes = FrameBytes(layout, stream.width, 1), stride = packet.Data().size() / stream.height;
  const bool isBottomUp = AsText(Extradata(*stream.parameters)).ends_with(IsBottomUp);
  // Data that is too short for its rows stays as it is, and so do rows that already lie packed and
  // bottom-up.
  if (stride < rowBytes || (isBottomUp && stride == rowBytes)) return;
  // The rows are gathered apart, since they are read from the data that SetData replaces. Without
  // the mark they are taken from the last to the first.
  std::vector<uint8_t> rows;
  for (size_t row = 0; row < stream.height; ++row)
    Append(rows, packet.Data().subspan((isBottomUp ? row : stream.height - 1 - row) * stride, rowBytes));
  packet.SetData(rows);
}

} // namespace orva::repair
