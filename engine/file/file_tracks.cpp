#include "engine/api/file_tracks.h"

#include "companions/log.h"
#include "engine/codecs/hardware.h"
#include "engine/file/track_reader.h"
#include "engine/libav_frame.h"
#include "engine/libav_log.h"
#include "engine/libav_versions.h"
#include "engine/source/copied_audio.h"
#include "engine/source/decoders.h"
#include "engine/source/read_tags.h"

namespace orva {
namespace {

using namespace source;

bool IsHdr(uint8_t transfer) { return transfer == AVCOL_TRC_SMPTE2084 || transfer == AVCOL_TRC_ARIB_STD_B67; }

class StoredTrack final : public PacketReader {
 public:
  StoredTrack(const std::shared_ptr<SourceFile>& file, StreamKind kind)
      : audio(kind == StreamKind::Audio ? file->Audio() : std::nullopt), file(file), reader(file, kind) {}

  // The times of pieces overlap a little, so a seek may land behind the place that it looks for.
  void Seek(int64_t time) override {
    if (!pieces) return reader.Seek(time);
    for (int64_t margin = 0;; margin = 4 * margin + TicksPerSecond) {
      reader.Seek(std::max<int64_t>(pieces->StoredTime(time) - margin, 0));
      joint.reset();
      found = ReadNext();
      if (!found || found->pts <= time || margin > time) return;
    }
  }
  std::optional<StoredPacket> Read() override { return found ? std::exchange(found, std::nullopt) : ReadNext(); }
  bool HasMissedPart() const override { return reader.HasMissedPart(); }

 private:
  std::optional<StoredPacket> ReadNext() {
    const auto packet = std::make_shared<SourcePacket>();
    do {
      if (!reader.Read(*packet)) return std::nullopt;
    } while (pieces && !pieces->Place(*packet, joint));
    if (audio) MakeSelfContained(*audio, *packet);
    return StoredPacket{packet->Data(), packet->IsKeyFrame(), packet->Pts(), packet->Dts(), packet->Duration(), packet};
  }

  const std::optional<StreamInfo> audio;
  const std::shared_ptr<SourceFile> file;
  TrackReader reader;
  const EditedPieces* const pieces = file->Pieces();
  EditedPieces::Joint joint;
  std::optional<StoredPacket> found; // by Seek
};

template <class TrackDecoder>
class DecodedTrack final : public DecodingReader {
 public:
  DecodedTrack(const std::shared_ptr<SourceFile>& file, StreamKind kind)
      : formats(file->Description()), reader(file, kind) {}

  std::optional<int64_t> NextTime() override {
    const OwnLibavWork work;
    hasFrame = hasFrame || reader.Decode(decoder);
    return hasFrame ? std::optional(decoder.Time()) : std::nullopt;
  }

  std::span<uint8_t> Take() override {
    const OwnLibavWork work;
    if (!NextTime()) return {};
    hasFrame = false;
    return Convert(decoder);
  }

  bool HasMissedPart() const override { return reader.HasMissedPart(); }

  uint32_t ChooseColors(bool takesTenBits, PictureTags& tags) override {
    if (NextTime()) source::CompletePictureTags(decoder.Frame(), tags);
    if (shape.IsTurned()) tags.sideData.erase(AV_PKT_DATA_DISPLAYMATRIX);
    tags.sideData.erase(AV_PKT_DATA_DOVI_CONF); // of data that only the packets have
    return ChooseColors(decoder, takesTenBits, tags);
  }

  bool IsInterlaced() const override { return libav::IsInterlaced(decoder.Frame()); }

  TrackDecoder decoder;
  FrameShape shape; // that the frames of a video are brought to

 private:
  uint32_t ChooseColors(AudioDecoder&, bool, PictureTags&) const { return 0; }
  uint32_t ChooseColors(VideoDecoder& video, bool takesTenBits, PictureTags& tags) {
    if (takesTenBits || !IsHdr(tags.color.transfer)) {
      video.KeepColors();
      if (takesTenBits && video.BitsPerSample() > 8) colorSpace = color::P010;
      return colorSpace;
    }
    const auto& [codec, width, height, frameRate] = formats.video;
    const Matrix matrix = shape.isTransposed ? MatrixOfSize(height, width) : MatrixOfSize(width, height);
    if (shape.isTransposed) video.ExpectQuarterTurn();
    tags.color = {AVCOL_PRI_BT709, AVCOL_TRC_BT709, uint8_t(TagOf(matrix)), tags.color.range};
    tags.sideData.erase(AV_PKT_DATA_MASTERING_DISPLAY_METADATA);
    tags.sideData.erase(AV_PKT_DATA_CONTENT_LIGHT_LEVEL);
    return colorSpace;
  }

  std::span<uint8_t> Convert(VideoDecoder& video) {
    const auto& [codec, width, height, frameRate] = formats.video;
    const std::span<uint8_t> stored = colorSpace == color::P010 ? video.P010(width, height) : video.Yv12(width, height);
    if (!shape.IsTurned() || stored.empty()) return stored;
    upright.resize(stored.size());
    shape.Turn(stored.data(), width, height, upright.data(), colorSpace);
    return upright;
  }
  std::span<uint8_t> Convert(AudioDecoder& audio) const { return audio.Pcm(formats.audio); }

  const FileDescription formats;
  TrackReader reader;
  std::vector<uint8_t> upright;
  bool hasFrame = false;
  uint32_t colorSpace = color::Yv12; // of the frames
};

} // namespace

std::optional<FileTracks> FileTracks::Open(const FileLocation& location) {
  auto file = SourceFile::Open(location);
  return file ? std::optional(FileTracks(std::move(file))) : std::nullopt;
}

std::optional<FileTracks> FileTracks::OfSource(EngineHandle source) {
  auto file = FirstFileOf(source);
  return file ? std::optional(FileTracks(std::move(file))) : std::nullopt;
}

const std::string& FileTracks::Path() const { return file->Bytes()->Location().path; }
const FileDescription& FileTracks::Description() const { return file->Description(); }
const FileHeader& FileTracks::Header() const { return file->Header(); }

bool FileTracks::HasSameRotation(const FileHeader& other) const {
  const FrameShape own = ShapeOf(Header(), {}), others = ShapeOf(other, {});
  return std::tie(own.isTransposed, own.isMirrored, own.isUpsideDown) ==
         std::tie(others.isTransposed, others.isMirrored, others.isUpsideDown);
}

// Encoders write the proportions of old television in several ways, which nobody can tell apart.
bool FileTracks::HasSameLook(const FileHeader& other) const {
  constexpr double LeastDifference = 0.03;
  const FrameFormat& video = Description().video;
  const auto colorsOf = [&](const ColorTags& tags) {
    return std::tuple(MatrixOf(AVColorSpace(tags.matrix), video.width, video.height), tags.range == AVCOL_RANGE_JPEG,
                      IsHdr(tags.transfer) ? tags.transfer : ColorTags::Unknown);
  };
  const double aspect = ShapeOf(Header(), video).pixelAspect / ShapeOf(other, video).pixelAspect;
  return std::abs(aspect - 1) < LeastDifference && colorsOf(Header().picture.color) == colorsOf(other.picture.color);
}

bool FileTracks::HasQuarterTurn() const { return ShapeOf(Header(), {}).isTransposed; }

int64_t FileTracks::Length(MediaLength kind) const { return file->Length(kind); }

double FileTracks::EvenFrameRate() const {
  const double rate = Description().video.frameRate;
  if (!file->Pieces()) return file->Pace().EvenRateFor(rate);
  const std::unique_ptr<PacketReader> reader = ReadVideo();
  FramePace pace;
  while (const std::optional<StoredPacket> packet = reader ? reader->Read() : std::nullopt) pace.Add(packet->dts);
  return pace.EvenRateFor(rate);
}

std::optional<int64_t> FileTracks::FrameTime(uint64_t number) const {
  return number < file->PacketCount(StreamKind::Video) ? file->FrameTime(number) : std::nullopt;
}

int64_t FileTracks::PacketTime(int64_t time) const {
  const EditedPieces* const pieces = file->Pieces();
  return pieces ? pieces->PlacedTime(time) : time;
}

std::optional<int64_t> FileTracks::HiddenFrom() const { return file->HiddenFrom(); }

std::unique_ptr<PacketReader> FileTracks::ReadVideo() const {
  return HasVideo() ? std::make_unique<StoredTrack>(file, StreamKind::Video) : nullptr;
}

std::unique_ptr<PacketReader> FileTracks::ReadAudio() const {
  return HasAudio() ? std::make_unique<StoredTrack>(file, StreamKind::Audio) : nullptr;
}

std::unique_ptr<DecodingReader> FileTracks::DecodeVideo(uint32_t decoderType, bool isUpright) const {
  const Vendor vendor = VendorOf(EncoderType(decoderType));
  if (vendor != Vendor::Software && !HasGraphicsCard(vendor)) {
    CompanionLog("File source: %s: this machine has no graphics card for decoder type %u", Path().c_str(), decoderType);
    return nullptr;
  }
  auto track = std::make_unique<DecodedTrack<VideoDecoder>>(file, StreamKind::Video);
  if (!HasVideo() || !track->decoder.Open(*file->Video(), vendor, VideoDecoder::Threads::Frames)) return nullptr;
  if (isUpright) track->shape = ShapeOf(Header(), {});
  return track;
}

std::unique_ptr<DecodingReader> FileTracks::DecodeAudio() const {
  auto track = std::make_unique<DecodedTrack<AudioDecoder>>(file, StreamKind::Audio);
  if (!HasAudio() || !track->decoder.Open(*file->Audio())) return nullptr;
  return track;
}

} // namespace orva
