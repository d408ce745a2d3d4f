/*
 * Builds whole frames from RTP payloads and passes on those that seem intact. Next pulls payloads
 * from the receiver, Add unpacks them into `frame`, and Finish checks, stamps and converts the
 * result. A frame ends at a payload with another count, at a marker once markers can be relied on,
 * or where a slice begins a further picture under the same count. Open has to come first, since it
 * sets the codec on which all these decisions rest.
 */
#include "engine/network/source/rtp_frames.h"

#include "companions/bytes.h"
#include "engine/api/color_space.h"
#include "engine/containers/track.h"

extern "C" {
#include <libavformat/avformat.h>
}

#include <algorithm>
#include <utility>

namespace orva::source {
namespace {

constexpr size_t MostFrameBytes = 32 << 20;

} // namespace

bool RtpFrames::Open() {
  isAv1 = description.encoding == "AV1";
  const AVCodecParameters& described = *unpacker.FirstStream().codecpar;
  const AVCodecID codec = isAv1 ? AV_CODEC_ID_AV1 : described.codec_id; // older versions of libav don't know it here
  const bool isVideo = described.codec_type == AVMEDIA_TYPE_VIDEO;
  if (isVideo && codec == AV_CODEC_ID_NONE) return false;
  endsAtMarker = !isVideo;
  if (codec == AV_CODEC_ID_MJPEG) jpegSize = FindJpegSize(description);
  streams = unpacker.Streams();
  // This must precede FindSlice, which tells H.265 from H.264 by the code that is set here.
  SetCodec(codec);
  hasSlices = codec == AV_CODEC_ID_H264 || codec == AV_CODEC_ID_HEVC;
  // The result is of no interest here: the call hands H.264 parameter sets to `fields`, for
  // reading the slices that come later.
  if (hasSlices && described.extradata) FindSlice({described.extradata, size_t(described.extradata_size)});
  parser.reset(isVideo && !isAv1 ? av_parser_init(codec) : nullptr);
  if (!parser) return true;
  parser->flags |= PARSER_FLAG_COMPLETE_FRAMES;
  parserCodec = Own(avcodec_alloc_context3(nullptr));
  return avcodec_parameters_to_context(parserCodec.get(), &described) >= 0;
}

void RtpFrames::SetCodec(AVCodecID codec) {
  const std::shared_ptr<AVCodecParameters> parameters = CopyParameters(*unpacker.FirstStream().codecpar);
  parameters->codec_id = codec;
  form.emplace(*parameters);
  streams[0].parameters = form->Parameters();
  streams[0].code = containers::FindVideoCode(codec);
}

bool RtpFrames::Next(SourcePacket& packet, RtpReceiver& receiver, int64_t now) {
  for (;;) {
    if (ended) {
      if (Finish(std::move(*std::exchange(ended, {})), packet, receiver)) return true;
    } else if (frame && IsEnded()) {
      // Add compares this with later payloads. If more of the picture comes with the same count,
      // the marker has ended only a slice.
      finishedByMarker = frame->count;
      if (Finish(std::move(*std::exchange(frame, {})), packet, receiver)) return true;
    }
    const std::optional<RtpPayload> next = held ? std::exchange(held, {}) : receiver.Next(now);
    if (!next) return false;
    if (!std::ranges::count(description.formats, next->type)) continue;
    if (frame && frame->count != next->count) {
      // A packet that is missing between two frames may belong to either.
      frame->isDamaged |= next->followsLoss && !frame->hasMarker;
      // The payload is taken up again once `ended` is finished. There is no frame then, so Add
      // begins one with it and with what `begun` holds.
      held = next;
      begun = TakeBegun();
      ended = std::exchange(frame, {});
    } else {
      Add(*next);
    }
  }
}

// A marker alone is not enough: a frame of mere parameter sets has no slice yet, and a first field
// still waits for its second.
bool RtpFrames::IsEnded() const {
  return endsAtMarker && frame->hasMarker && (frame->slicesEnd || !hasSlices) && !frame->unpaired;
}

void RtpFrames::Add(const RtpPayload& next) {
  const bool isFirst = !frame;
  if (isFirst) frame.emplace(Frame(next)).data = std::exchange(begun, {});
  frame->mayLackStart |= std::exchange(isJoining, false);
  frame->receivedBytes += next.packet.size();
  hasHadTooMuch |= std::max(frame->receivedBytes, frame->data.size()) > MostFrameBytes;
  // Without slices, any payload behind a marker with the same count shows that the picture goes
  // on. With slices, a piece has to show it, since parameter sets may belong to the next picture.
  bool goesOn = !hasSlices;
  if (isAv1) {
    av1.Take(AsBytes(next.data));
  } else {
    unpacker.Put(next.packet);
    while (unpacker.ReadPiece(*piece)) {
      piece->pts = next.count;
      if (parameterSets.Apply(*piece, unpacker.FirstStream().codecpar->codec_id))
        goesOn |= AddPiece({piece->data, size_t(piece->size)}, next);
      av_packet_unref(piece.get());
    }
  }
  // If AddPiece has begun another picture, `frame` is that one by now, and BeginNext has already
  // charged the loss to the one before.
  if (!ended) frame->isDamaged |= !isFirst && next.followsLoss;
  // Some senders mark each slice. The first time, that has cost the frame.
  if (goesOn && (frame->hasMarker || finishedByMarker == next.count)) {
    frame->isDamaged |= finishedByMarker == next.count;
    // This is for good: it keeps Finish from turning endsAtMarker on again, so only a new count or
    // a new picture ends a frame from now on.
    marksPieces = true;
    endsAtMarker = false;
  }
  frame->hasMarker = next.marker;
}

// Returns what the first slice in there tells, and takes the parameter sets before it.
std::optional<RtpFrames::SliceStart> RtpFrames::FindSlice(Bytes units) {
  constexpr uint8_t FirstH265Other = 32, FirstInPicture = 0x80;
  const bool isH265 = streams[0].code == color::H265;
  const size_t header = isH265 ? 2 : 1;
  for (Bytes unit = NextUnit(units); !unit.empty(); unit = NextUnit(units)) {
    const uint8_t type = isH265 ? unit[0] >> 1 & 63 : h264::TypeOf(unit);
    if (!isH265 && (type == h264::SequenceSetUnit || type == h264::PictureSetUnit)) fields.AddParameterSet(unit);
    if (unit.size() <= header || (isH265 ? type >= FirstH265Other : type != h264::SliceUnit && type != h264::IdrUnit))
      continue;
    // For H.265, the top bit behind the header is the flag of a picture's first slice. For H.264,
    // the number of the first macroblock stands there, and its code for 0 is a single 1 bit.
    return SliceStart{(unit[header] & FirstInPicture) != 0, isH265 ? std::nullopt : fields.ReadField(unit)};
  }
  return std::nullopt;
}

// Returns whether the piece belongs to the same picture as the one before.
bool RtpFrames::AddPiece(Bytes bytes, const RtpPayload& payload) {
  const bool isRest = bytes.size() < sizeof StartCode || !std::ranges::equal(bytes.first(sizeof StartCode), StartCode);
  const std::optional<SliceStart> slice = hasSlices && !isRest ? FindSlice(bytes) : std::nullopt;
  const bool beginsPicture = slice && slice->isFirst;
  if (beginsPicture) {
    const std::optional<h264::Field>&field = slice->field, &first = frame->unpaired;
    const bool isSecondField =
        field && first && field->frameNumber == first->frameNumber && field->isBottom != first->isBottom;
    if (frame->slicesEnd && !isSecondField) BeginNext(payload);
    frame->unpaired = isSecondField ? std::nullopt : field;
    finishedByMarker.reset();
  }
  // This must be judged before Append. If data and slicesEnd are both 1000, a rest of 400 bytes
  // continues the slice, and both become 1400. Behind a parameter set of 30 bytes, 1030 differs
  // from 1000, and the rest is not the slice's.
  const bool isOfSlice = slice || (isRest && frame->slicesEnd == frame->data.size());
  Append(frame->data, bytes);
  if (isOfSlice) frame->slicesEnd = frame->data.size();
  return isOfSlice && !beginsPicture;
}

// Returns what has come for the next picture already, such as its parameter sets, which some cameras send with another
// time.
std::vector<uint8_t> RtpFrames::TakeBegun() {
  if (!hasSlices) return {};
  // If no slice has come, slicesEnd is 0 and everything moves on to the next picture. Finish then
  // drops the emptied frame.
  const auto start = frame->data.begin() + ptrdiff_t(frame->slicesEnd);
  std::vector<uint8_t> taken(start, frame->data.end());
  frame->data.erase(start, frame->data.end());
  return taken;
}

// Some cameras give two pictures the same time.
void RtpFrames::BeginNext(const RtpPayload& payload) {
  Frame next(payload);
  next.data = TakeBegun();
  frame->isDamaged |= payload.followsLoss && !frame->hasMarker;
  ended = std::exchange(frame, std::move(next));
}

// Returns false when there is nothing to pass on.
bool RtpFrames::Finish(Frame done, SourcePacket& packet, RtpReceiver& receiver) {
  if (isAv1) done.data = av1.Finish();
  // A visible beginning clears a frame that follows a loss or the joining. Where the codec can't
  // tell, a frame after a loss is dropped, but one that only follows the joining is kept.
  if (done.isAfterLoss || done.mayLackStart) done.isDamaged |= !HasBeginning(done).value_or(!done.isAfterLoss);
  // This stays set over all dropped frames until one is passed on, which is then marked as corrupt
  // unless it is a key frame.
  followsLoss |= done.isDamaged || done.isAfterLoss;
  if (done.isDamaged || done.data.empty()) return false;
  if (jpegSize) WriteMissingSize(done.data, *jpegSize);
  av_packet_unref(packet.libav.get());
  packet.SetData(done.data);
  packet.libav->stream_index = 0;
  packet.libav->pts = packet.libav->dts = receiver.Stamp(done.steadyStamp, done.arrival);
  // This also runs the parser, which may correct the codec in parserCodec. So it must precede the
  // comparison of codecs below.
  const bool isKeyFrame = IsKeyFrame(packet);
  if (isKeyFrame) packet.libav->flags |= AV_PKT_FLAG_KEY;
  // Once a key frame has brought its parameter sets, HasBeginning expects them too, so a key frame
  // that has lost just these is not taken for intact.
  if (isKeyFrame) repeatsSets = HasParameterSets(done);
  // MPEG-1 and MPEG-2 have one name in RTP.
  if (parserCodec && parserCodec->codec_id != form->Parameters()->codec_id) SetCodec(parserCodec->codec_id);
  form->Convert(packet);
  if (std::exchange(followsLoss, false) && !packet.IsKeyFrame()) {
    packet.libav->flags |= AV_PKT_FLAG_CORRUPT;
    ++breaks;
    if (!brokenSince) brokenSince = NowInTicks();
  }
  if (packet.IsKeyFrame()) brokenSince.reset();
  // Markers count once they have ended all frames up to the first key frame.
  endsAtMarker |= !marksPieces && done.hasMarker && packet.IsKeyFrame();
  return true;
}

bool RtpFrames::HasParameterSets(const Frame& whole) {
  const uint32_t codec = streams[0].code.value_or(0);
  return FindParameterSets(codec, whole.data, sets) && AreComplete(codec, sets);
}

// An intact key frame ends a loss, even if the packet before it is missing. Returns nothing for a codec whose frames
// don't show their beginning.
std::optional<bool> RtpFrames::HasBeginning(const Frame& whole) {
  constexpr uint8_t StartCode[] = {0, 0, 1}, FirstSlice = 0x01, LastSlice = 0xAF; // the latter of MPEG-1 and MPEG-2
  const std::vector<uint8_t>& data = whole.data;
  const bool hasStartCode = data.size() > sizeof StartCode && std::ranges::equal(StartCode, Bytes(data).first(3));
  switch (form->Parameters()->codec_id) {
    case AV_CODEC_ID_H264:
    case AV_CODEC_ID_HEVC:
      return HasFirstSlice(*streams[0].code, data) && (!repeatsSets || HasParameterSets(whole));
    case AV_CODEC_ID_MPEG1VIDEO:
    case AV_CODEC_ID_MPEG2VIDEO:
      // Codes from 0x01 to 0xAF are slices, so a frame that starts with one lacks its header: 00
      // 00 01 05 fails, while 00 00 01 B3, a sequence header, passes.
      return hasStartCode && (data[3] < FirstSlice || data[3] > LastSlice);
    case AV_CODEC_ID_MPEG4:
      return hasStartCode;
    default:
      return std::nullopt;
  }
}

bool RtpFrames::IsKeyFrame(const SourcePacket& packet) {
  if (!parser) {
    const AVCodecDescriptor* codec = avcodec_descriptor_get(form->Parameters()->codec_id);
    return codec && codec->props & AV_CODEC_PROP_INTRA_ONLY;
  }
  uint8_t* data = nullptr;
  int size = 0;
  // Some parsers leave this field alone. The -1 shows that, so that the picture type decides, and
  // not the answer for an earlier frame.
  parser->key_frame = -1;
  av_parser_parse2(parser.get(), parserCodec.get(), &data, &size, packet.libav->data, packet.libav->size, NoTime,
                   NoTime, 0);
  return parser->key_frame == 1 || (parser->key_frame < 0 && parser->pict_type == AV_PICTURE_TYPE_I);
}

} // namespace orva::source
