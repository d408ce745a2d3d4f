// A media box holds the NAL units of the video, each behind its length, and between the frames audio of unknown length.
// The units are told from the audio by their form. libavcodec's parser then knows the size, the rate and the order in
// which the frames are shown. The parameter sets that it needs may come from another recording of the same camera.
#include "companions/bytes.h"
#include "engine/libav.h"
#include "engine/libav_versions.h"
#include "engine/repair/reference_count.h"
#include "engine/repair/salvage.h"
#include "engine/repair/stored_units.h"
#include "engine/source/decoders.h"
#include "engine/source/packet_form.h"
#include "engine/stream_times.h"
#include "engine/syntax/frame_check.h"

#include <algorithm>
#include <deque>
#include <utility>

namespace orva::repair {
namespace {

using namespace containers;

class BareVideo final : public Salvage {
 public:
  BareVideo(InputFilePointer input, uint64_t start, uint32_t codec)
      : file(std::move(input)), window(*file), codec(codec), position(start) {}

  bool Open(const Track* relative);
  std::optional<TrackPacket> Next() override;

 private:
  struct Frame {
    std::vector<uint8_t> bytes;
    bool isKeyFrame = false, isDoubtful = false;
    int order = 0;     // in which the frames since a key frame are shown
    int64_t shown = 0; // as a number of frames
  };

  UnitKind KindAt(Bytes bytes) const;
  Bytes UnitAt(uint64_t at);
  std::optional<Frame> ReadFrame();
  std::optional<Frame> FindFrame();
  std::vector<uint8_t> WithParameterSets(std::vector<uint8_t> keyFrame);
  bool IsAudio(const Frame& frame);
  bool CanBeginWith(const Frame& frame) const;
  void ReadGroup();
  size_t FramesInOrder() const;
  int64_t StatedDelay() const;

  const InputFilePointer file;
  FileWindow window;
  const uint32_t codec;
  const CodecContextPointer context = Own(avcodec_alloc_context3(nullptr));
  std::unique_ptr<AVCodecParserContext, void (*)(AVCodecParserContext*)> parser{nullptr, av_parser_close};
  std::optional<source::PacketForm> borrowedSets;
  const std::unique_ptr<FrameCheck> check = FrameCheck::For(codec); // of H.265
  ReferenceCount count;                                             // of H.264
  bool canCheck = false, mayLackFrame = false;
  uint64_t position;
  size_t largestUnit = 1 << 20; // a length may be up to four times this
  std::optional<Frame> following;
  std::deque<Frame> group, setAside; // the latter for the next part of a long group
  Frame current;
  int64_t framesRead = 0, framesGiven = 0, delay = 0;
};

UnitKind BareVideo::KindAt(Bytes bytes) const {
  constexpr size_t Most = 32 << 20;
  if (bytes.size() < UnitHeadBytes || bytes[0] > 1) return UnitKind::None;
  const uint64_t length = ReadBigEndian<uint64_t>(bytes.first(UnitLengthBytes));
  return length >= 2 && length <= std::min(4 * largestUnit, Most) ? KindOfUnit(codec, bytes) : UnitKind::None;
}

// Returns the unit with its length, or nothing where there is none. A real unit never holds two zeros before a byte
// below 3. Audio that looks like the head of a unit soon runs into such bytes, or into the heads of real ones. A few
// look like one by chance, in a large frame more than in others.
Bytes BareVideo::UnitAt(uint64_t at) {
  constexpr size_t BytesPerFalseHead = 512 << 10;
  if (KindAt(window.From(at, UnitHeadBytes)) == UnitKind::None) return {};
  const size_t size = UnitLengthBytes + ReadBigEndian<uint64_t>(window.From(at, UnitHeadBytes).first(UnitLengthBytes));
  const Bytes bytes = window.From(at, size);
  if (bytes.size() < size) return {};
  size_t mayBeFalse = 1 + size / BytesPerFalseHead;
  for (size_t i = UnitLengthBytes; i + 2 < size; ++i) {
    if (bytes[i] || bytes[i + 1] || bytes[i + 2] == 3) continue;
    if (bytes[i + 2] < 3 || (KindAt(bytes.subspan(i)) == UnitKind::FirstSlice && !mayBeFalse--)) return {};
  }
  return bytes.first(size);
}

// Reads the frame that begins at the position: units without a gap, prefixes first and then the slices.
std::optional<BareVideo::Frame> BareVideo::ReadFrame() {
  constexpr uint8_t StartCode[] = {0, 0, 0, 1};
  constexpr size_t MostPrefixes = 32, LargestFrame = 64 << 20;
  Frame frame;
  uint64_t at = position;
  size_t prefixes = 0, largest = largestUnit;
  bool hasSlice = false;
  for (Bytes unit; frame.bytes.size() < LargestFrame && !(unit = UnitAt(at)).empty(); at += unit.size()) {
    const size_t size = unit.size();
    const UnitKind kind = KindAt(window.From(at, std::max(size, UnitHeadBytes)));
    if (hasSlice != (kind == UnitKind::LaterSlice) || (!hasSlice && ++prefixes > MostPrefixes)) break;
    hasSlice |= kind == UnitKind::FirstSlice;
    Append(frame.bytes, StartCode);
    Append(frame.bytes, window.From(at, size).subspan(UnitLengthBytes, size - UnitLengthBytes));
    largest = std::max(largest, size);
  }
  if (!hasSlice) return std::nullopt;
  position = at;
  largestUnit = largest;
  return frame;
}

std::vector<uint8_t> BareVideo::WithParameterSets(std::vector<uint8_t> keyFrame) {
  if (!borrowedSets) return keyFrame;
  source::SourcePacket packet;
  packet.SetData(keyFrame);
  packet.libav->flags |= AV_PKT_FLAG_KEY;
  borrowedSets->Convert(packet);
  return {packet.Data().begin(), packet.Data().end()};
}

// Audio may look like a small frame. A real frame is known by its syntax in H.265, once an earlier one could be parsed,
// and in H.264 by its frame number, which follows from the last one.
bool BareVideo::IsAudio(const Frame& frame) {
  const std::vector<uint8_t> bytes = canCheck ? frame.bytes : WithParameterSets(frame.bytes);
  if (check) {
    const FrameCheck::Result result = check->Look(bytes);
    canCheck |= result == FrameCheck::Result::Whole;
    return canCheck && result == FrameCheck::Result::Damaged;
  }
  ReferenceCount next = count;
  const bool goesOn = next.MissingBefore(bytes) == 0;
  if (goesOn) count = next;
  canCheck |= goesOn;
  return canCheck && !goesOn;
}

std::optional<BareVideo::Frame> BareVideo::FindFrame() {
  while (window.From(position, UnitHeadBytes).size() >= UnitHeadBytes) {
    const uint64_t start = position;
    std::optional<Frame> frame = ReadFrame();
    if (!frame) {
      ++position;
      continue;
    }
    if (IsAudio(*frame)) {
      position = start + 1;
      mayLackFrame = true; // It may be a damaged one, after all.
      continue;
    }
    const int size = int(frame->bytes.size());
    frame->bytes.resize(frame->bytes.size() + AV_INPUT_BUFFER_PADDING_SIZE);
    uint8_t* parsed = nullptr;
    int parsedSize = 0;
    av_parser_parse2(parser.get(), context.get(), &parsed, &parsedSize, frame->bytes.data(), size, 0, 0, 0);
    frame->bytes.resize(size_t(size));
    frame->isKeyFrame = parser->key_frame == 1;
    frame->order = parser->output_picture_number;
    if (frame->isKeyFrame) frame->bytes = WithParameterSets(std::move(frame->bytes));
    mayLackFrame &= !frame->isKeyFrame;
    frame->isDoubtful = mayLackFrame;
    return frame;
  }
  return std::nullopt;
}

// Returns how many frames of the group are surely shown before all that are still to come.
size_t BareVideo::FramesInOrder() const {
  int earliest = INT32_MAX; // of those at the end
  for (size_t count = group.size() - 1; count && count + size_t(MostReordered) >= group.size(); --count) {
    earliest = std::min(earliest, group[count].order);
    if (std::all_of(group.begin(), group.begin() + ptrdiff_t(count),
                    [&](const Frame& frame) { return frame.order < earliest; }))
      return count;
  }
  return group.size();
}

// A group goes from one key frame to the next. One that is too large to be held is read in parts.
void BareVideo::ReadGroup() {
  constexpr size_t MostFrames = 1000, MostBytes = 256 << 20;
  group = std::exchange(setAside, {});
  for (size_t bytes = 0;
       following && (group.empty() || !following->isKeyFrame) && group.size() < MostFrames && bytes < MostBytes;
       following = FindFrame())
    bytes += group.emplace_back(std::move(*following)).bytes.size();
  if (following && !following->isKeyFrame) {
    const auto rest = group.begin() + ptrdiff_t(FramesInOrder());
    setAside.assign(std::make_move_iterator(rest), std::make_move_iterator(group.end()));
    group.erase(rest, group.end());
  }
  std::vector<Frame*> ranked;
  for (Frame& frame : group) ranked.push_back(&frame);
  std::ranges::stable_sort(ranked, {}, &Frame::order);
  for (Frame* frame : ranked) frame->shown = framesRead++;
}

// The first group may need less reordering than others, so the depth comes from the parameter sets.
int64_t BareVideo::StatedDelay() const {
  source::VideoDecoder decoder;
  const source::StreamInfo stream = source::DescribeVideoStream(codec, tracks[0]->frameRate);
  if (!decoder.Open(stream, Vendor::Software, source::VideoDecoder::Threads::One)) return 0;
  source::SourcePacket packet;
  packet.SetData(group.front().bytes);
  decoder.Send(packet);
  while (decoder.Receive()) continue;
  return std::clamp(decoder.Context().has_b_frames, 0, MostReordered);
}

// With the parameter sets of another stream, the data of a frame doesn't end where the picture does.
bool BareVideo::CanBeginWith(const Frame& frame) const {
  std::vector<uint8_t> sets;
  if (!FindParameterSets(codec, frame.bytes, sets)) return false;
  if (!borrowedSets) return true;
  if (check && FrameCheck::For(codec)->Look(frame.bytes) == FrameCheck::Result::Damaged) return false;
  source::VideoDecoder decoder;
  if (!decoder.OpenStrictly(source::DescribeVideoStream(codec, 0), source::VideoDecoder::Threads::Slices)) return false;
  source::SourcePacket packet;
  packet.SetData(frame.bytes);
  decoder.Send(packet);
  decoder.Drain();
  return decoder.Receive() && !decoder.RefusedPackets() && !decoder.Frame().decode_error_flags;
}

bool BareVideo::Open(const Track* relative) {
  constexpr uint64_t LongestSearch = 16 << 20;
  const double rateWhenUnknown = relative ? relative->frameRate : 30;
  const auto parameters = source::CopyParameters(*source::DescribeVideoStream(codec, 0).parameters);
  if (relative) {
    SetExtradata(*parameters, relative->parameterSets);
    borrowedSets.emplace(*parameters);
  }
  if (avcodec_parameters_to_context(context.get(), parameters.get())) return false;
  if (codec == color::H264) libav::CountFields(*context);
  parser.reset(av_parser_init(context->codec_id));
  if (!parser) return false;
  parser->flags |= PARSER_FLAG_COMPLETE_FRAMES;
  const uint64_t end = position + LongestSearch;
  do following = FindFrame();
  while (following && position < end && !CanBeginWith(*following));
  if (!following || !following->isKeyFrame || parser->width <= 0 || parser->height <= 0) return false;
  const double rate = av_q2d(context->framerate);
  tracks[0] = {Track::Kind::Video, codec, uint32_t(parser->width), uint32_t(parser->height),
               rate >= 1 && rate <= 1000 ? rate : rateWhenUnknown};
  ReadGroup();
  delay = StatedDelay();
  for (size_t index = 0; index < group.size(); ++index) delay = std::max(delay, int64_t(index) - group[index].shown);
  return true;
}

std::optional<TrackPacket> BareVideo::Next() {
  if (group.empty()) ReadGroup();
  if (group.empty()) return std::nullopt;
  current = std::move(group.front());
  group.pop_front();
  condition.isDoubtful = current.isDoubtful;
  const auto timeOf = [&](int64_t frames) { return SecondsToTicks(double(frames) / tracks[0]->frameRate); };
  return TrackPacket{0, current.isKeyFrame, timeOf(framesGiven++ - delay), timeOf(current.shown), 0, current.bytes};
}

} // namespace

std::unique_ptr<Salvage> ReadBareVideo(InputFilePointer file, const mp4::Box& media,
                                       const std::vector<Track>& relatives) {
  const auto open = [&](uint32_t codec, const Track* relative) {
    auto video = std::make_unique<BareVideo>(file, media.Content(), codec);
    return video->Open(relative) ? std::move(video) : nullptr;
  };
  for (const uint32_t codec : {color::H264, color::H265})
    if (auto video = open(codec, nullptr)) return video;
  for (const Track& relative : relatives)
    if (relative.codec == color::H264 || relative.codec == color::H265)
      if (auto video = open(relative.codec, &relative)) return video;
  return nullptr;
}

} // namespace orva::repair
