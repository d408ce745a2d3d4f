#include "companions/medical/dicom/instance.h"
#include "companions/medical/dicom_video.h"
#include "companions/medical/new_file.h"

#include <charconv>
#include <cmath>
#include <fstream>

namespace orva::medical {
namespace {

struct Syntax {
  uint32_t level;
  uint64_t frameBlocks, blocksPerSecond; // the most blocks of 16 x 16 pixels
  const char* uid;                       // all of one length
};
constexpr Syntax syntaxes[] = {
    {41, 8192, 245760, UID_MPEG4HighProfileLevel4_1TransferSyntax},
    {42, 8704, 522240, UID_MPEG4HighProfileLevel4_2_For2DVideoTransferSyntax},
};

// Returns the lowest syntax that holds the video and has its level. Encoders often state a higher level than they need;
// such a video gets the highest syntax.
const Syntax* FindSyntax(const VideoFormat& format) {
  const uint64_t blocks = (uint64_t(format.width) + 15) / 16 * ((uint64_t(format.height) + 15) / 16);
  if (!blocks || !format.isEightBit420 || !(format.frameRate > 0) || std::max(format.width, format.height) > UINT16_MAX)
    return nullptr;
  const Syntax* found = nullptr;
  for (const Syntax& syntax : syntaxes) {
    if (blocks > syntax.frameBlocks || double(blocks) * format.frameRate > double(syntax.blocksPerSecond)) continue;
    found = &syntax;
    if (format.level <= syntax.level) break;
  }
  return found;
}

// The result doesn't depend on the host's locale.
std::string Decimal(double value) {
  char text[16];
  return {text, std::to_chars(text, text + sizeof text, value, std::chars_format::general, 9).ptr};
}

void AddCode(DcmItem& item, const DcmTagKey& sequence, const char* value, const char* scheme, const char* meaning) {
  AddItem(item, sequence, {{DCM_CodeValue, value}, {DCM_CodingSchemeDesignator, scheme}, {DCM_CodeMeaning, meaning}});
}

void DescribeAudio(DcmItem& dataset, uint32_t channels) {
  dataset.findAndDeleteElement(DCM_MultiplexedAudioChannelsDescriptionCodeSequence);
  if (!channels) return;
  DcmItem& audio =
      AddItem(dataset, DCM_MultiplexedAudioChannelsDescriptionCodeSequence,
              {{DCM_ChannelIdentificationCode, "1"}, {DCM_ChannelMode, channels == 1 ? "MONO" : "STEREO"}});
  AddCode(audio, DCM_ChannelSourceSequence, "109112", "DCM", "Ambient room environment");
}

} // namespace

bool IsDicomVideo(const VideoFormat& format) { return FindSyntax(format); }

VideoEnvelope::VideoEnvelope() = default;
VideoEnvelope::~VideoEnvelope() = default;

Result VideoEnvelope::Open() {
  instance = std::make_unique<Instance>();
  const Result result = instance->Open("ES");
  DcmDataset& dataset = instance->dataset;
  // The class allows no other modality, and requires a region even where nobody has named one.
  Put(dataset, {{DCM_Modality, "ES"}, {DCM_ImageType, "ORIGINAL\\PRIMARY"}, {DCM_AcquisitionContextSequence}});
  AddCode(dataset, DCM_AnatomicRegionSequence, "261665006", "SCT", "Unknown");
  dataset.putAndInsertTagKey(DCM_FrameIncrementPointer, DCM_FrameTime);
  return result;
}

std::string VideoEnvelope::Header(const VideoFormat& format, uint32_t frames, uint64_t streamBytes) {
  const Syntax* syntax = FindSyntax(format);
  if (!syntax) throw std::invalid_argument("no DICOM video");
  char frameCount[11];
  std::snprintf(frameCount, sizeof frameCount, "%10u", frames); // blanks in front are allowed, and keep the length
  instance->Describe(UID_VideoEndoscopicImageStorage, format.width, format.height, "YBR_PARTIAL_420");
  instance->MarkLossy("ISO_14496_10");
  Put(instance->dataset, {{DCM_NumberOfFrames, frameCount},
                          {DCM_FrameTime, Decimal(1000 / format.frameRate)},
                          {DCM_CineRate, std::to_string(std::max(std::lround(format.frameRate), 1L))}});
  DescribeAudio(instance->dataset, format.audioChannels);
  return instance->Header(syntax->uid) + FragmentStart(streamBytes);
}

std::string VideoEnvelope::Trailer(uint64_t streamBytes) { return FragmentEnd(streamBytes); }

Result ImportVideo(const std::string& mp4Path, const VideoFormat& format, uint32_t frames, const std::string& path,
                   const std::function<void(double)>& progress) {
  std::error_code error;
  const uint64_t size = std::filesystem::file_size(mp4Path, error);
  if (error) return Fail(Result::Unreadable, mp4Path, error.message());
  if (!IsDicomVideo(format) || size > VideoEnvelope::MaxStreamBytes)
    return Fail(Result::NotSupported, mp4Path, "DICOM has no transfer syntax for this size, rate, depth or length");
  VideoEnvelope envelope;
  if (const Result result = envelope.Open(); result != Result::Done) return result;

  NewFile file(path);
  file.Append(envelope.Header(format, frames, size));
  std::ifstream mp4(mp4Path, std::ios::binary);
  std::string piece(1 << 20, '\0');
  for (uint64_t done = 0; done < size; done += piece.size()) {
    progress(double(done) / double(size));
    piece.resize(std::min<uint64_t>(piece.size(), size - done));
    if (!mp4.read(piece.data(), std::streamsize(piece.size()))) return Fail(Result::Unreadable, mp4Path, "read error");
    if (!file.Append(piece)) break;
  }
  file.Append(VideoEnvelope::Trailer(size));
  return file.Commit();
}

} // namespace orva::medical
