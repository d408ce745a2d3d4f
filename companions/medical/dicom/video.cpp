/*
 * Wraps an encoded video stream in a DICOM header and trailer, and finds such streams again in
 * existing files. One table of transfer syntaxes decides both whether a video can be stored and
 * which UID its header gets. An envelope must be opened before its header is made, because opening
 * creates the instance that the header fills in; the trailer needs just the stream's length. The
 * import checks the format, opens an envelope, then writes header, stream and trailer in that
 * order.
 */
#include "companions/bytes.h"
#include "companions/medical/dicom/instance.h"
#include "companions/medical/dicom_video.h"
#include "companions/medical/new_file.h"
#include "platform/input_file.h"

#include <charconv>
#include <cmath>
#include <fstream>

#include <dcmtk/dcmdata/dcmetinf.h>

namespace orva::medical {
namespace {

using Codec = VideoFormat::Codec;

struct Syntax {
  Codec codec;
  uint32_t bits, level;
  uint64_t frameBlocks, blocksPerSecond; // the most blocks of 16 x 16 pixels
  const char* uid;                       // all of one length
};
// Rows of the same codec and depth must go from the lowest level to the highest, because
// FindSyntax stops at the first sufficient one and otherwise keeps the last that fits.
constexpr Syntax syntaxes[] = {
    {Codec::H264, 8, 41, 8192, 245760, UID_MPEG4HighProfileLevel4_1TransferSyntax},
    {Codec::H264, 8, 42, 8704, 522240, UID_MPEG4HighProfileLevel4_2_For2DVideoTransferSyntax},
    {Codec::H265, 8, 51, 34816, 2088960, UID_HEVCMainProfileLevel5_1TransferSyntax},
    {Codec::H265, 10, 51, 34816, 2088960, UID_HEVCMain10ProfileLevel5_1TransferSyntax},
};

// Returns the lowest syntax that holds the video and has its level. Encoders often state a higher level than they need;
// such a video gets the highest syntax.
const Syntax* FindSyntax(const VideoFormat& format) {
  // Partial blocks count as whole ones: 1920 x 1080 gives 120 x 68 = 8160. At 60 frames per second
  // that makes 489600 blocks, too many for level 4.1 but not for 4.2.
  const uint64_t blocks = (uint64_t(format.width) + 15) / 16 * ((uint64_t(format.height) + 15) / 16);
  // The negated comparison also turns away a rate that is NaN. Width and height must fit the 16
  // bits of DICOM's Columns and Rows.
  if (!blocks || !(format.frameRate > 0) || std::max(format.width, format.height) > UINT16_MAX) return nullptr;
  const Syntax* found = nullptr;
  for (const Syntax& syntax : syntaxes) {
    if (syntax.codec != format.codec || syntax.bits != format.bits) continue;
    if (blocks > syntax.frameBlocks || double(blocks) * format.frameRate > double(syntax.blocksPerSecond)) continue;
    found = &syntax;
    // 1080p30 fits the first row, but with a stated level of 42 the search goes on to the second.
    // Level 0 stops at the first row that fits.
    if (format.level <= syntax.level) break;
  }
  return found;
}

// The result doesn't depend on the host's locale.
std::string Decimal(double value) {
  // Nine digits keep the text within the 16 characters of a DICOM decimal string: 1000 / 60
  // becomes 16.6666667. to_chars writes no final zero, so the string is made from both ends.
  char text[16];
  return {text, std::to_chars(text, text + sizeof text, value, std::chars_format::general, 9).ptr};
}

// Blanks in front of a number are allowed, and keep the header's length when the number changes.
std::string Padded(const std::string& number, size_t length) {
  // The minimum keeps the unsigned difference from wrapping; a number longer than the field comes
  // back whole.
  return std::string(length - std::min(length, number.size()), ' ') + number;
}

// DCMTK doesn't know the newer syntaxes, which end in ".1" and only allow several fragments.
bool IsVideo(DcmFileFormat& file) {
  // As a prefix this covers the UIDs ending in 100 to 109, with or without a further ".1".
  constexpr char VideoSyntaxes[] = "1.2.840.10008.1.2.4.10";
  return TextOf(*file.getMetaInfo(), DCM_TransferSyntaxUID).starts_with(VideoSyntaxes);
}

void AddCode(DcmItem& item, const DcmTagKey& sequence, const char* value, const char* scheme, const char* meaning) {
  AddItem(item, sequence, {{DCM_CodeValue, value}, {DCM_CodingSchemeDesignator, scheme}, {DCM_CodeMeaning, meaning}});
}

void DescribeAudio(DcmItem& dataset, uint32_t channels) {
  // Removed first because a recording makes its header twice, and the sequence must match the
  // latest channel count.
  dataset.findAndDeleteElement(DCM_MultiplexedAudioChannelsDescriptionCodeSequence);
  if (!channels) return;
  DcmItem& audio =
      AddItem(dataset, DCM_MultiplexedAudioChannelsDescriptionCodeSequence,
              {{DCM_ChannelIdentificationCode, "1"}, {DCM_ChannelMode, channels == 1 ? "MONO" : "STEREO"}});
  AddCode(audio, DCM_ChannelSourceSequence, "109112", "DCM", "Ambient room environment");
}

} // namespace

bool IsDicomFile(const platform::InputFile& file) {
  // Starts as zeros, so a file too short to hold the mark doesn't match.
  uint8_t mark[DCM_MagicLen] = {};
  file.Read(DCM_PreambleLen, mark);
  return AsText(mark) == DCM_Magic;
}

std::vector<FilePart> FindVideo(const std::string& path, const platform::InputFile& file) {
  if (!IsDicomFile(file)) return {};
  DcmFileFormat header;
  uint64_t position = 0;
  if (LoadFile(path, header, DCM_PixelData, &position).bad() || !IsVideo(header)) return {};
  // The pixel data is a list of items, of which the first is a table.
  std::vector<FilePart> parts;
  // The length is given because the tag contains a zero byte, which would otherwise end the text.
  constexpr std::string_view ItemTag("\xFE\xFF\x00\xE0", 4);
  const uint64_t size = file.Size();
  // The walk ends at the first eight bytes that don't begin with an item tag, such as the sequence
  // delimiter, or when fewer than eight are left.
  for (uint8_t item[8]; file.Read(position, item) == sizeof item && AsText(item).starts_with(ItemTag);) {
    // Little-endian. The last byte is widened before its shift, since 0x80 or more would reach the
    // sign bit of an int and spread through the upper half.
    const uint64_t length = item[4] | item[5] << 8 | item[6] << 16 | uint64_t(item[7]) << 24;
    position += sizeof item;
    // A length that reaches beyond the file is cut to what is there.
    parts.push_back({position, std::min(length, size - position)});
    position += length;
  }
  if (!parts.empty()) parts.erase(parts.begin());
  if (parts.size() == 1 && !parts[0].bytes) parts[0].bytes = size - parts[0].start; // its header was never completed
  return parts;
}

bool IsDicomVideo(const VideoFormat& format) { return FindSyntax(format); }

VideoEnvelope::VideoEnvelope(std::shared_ptr<Examination> wanted)
    : examination(std::move(wanted)), number(examination->TakeNumber()) {}
// Defined here because unique_ptr needs the complete Instance to delete it, and the header only
// declares that class.
VideoEnvelope::~VideoEnvelope() = default;

Result VideoEnvelope::Open() {
  instance = std::make_unique<Instance>();
  const Result result = instance->Open(*examination, VideoModality, number);
  if (result != Result::Done) return result;
  DcmDataset& dataset = instance->dataset;
  // The class requires a region even where nobody has named one.
  Put(dataset, {{DCM_Modality, VideoModality}, {DCM_ImageType, "ORIGINAL\\PRIMARY"}, {DCM_AcquisitionContextSequence}});
  AddCode(dataset, DCM_AnatomicRegionSequence, "261665006", "SCT", "Unknown");
  // Names the attribute that spaces the frames; Header fills in its value.
  dataset.putAndInsertTagKey(DCM_FrameIncrementPointer, DCM_FrameTime);
  return result;
}

std::string VideoEnvelope::Header(const VideoFormat& format, uint32_t frames, uint64_t streamBytes) {
  const Syntax* syntax = FindSyntax(format);
  // Callers ask IsDicomVideo first, which makes the same search.
  if (!syntax) throw std::invalid_argument("no DICOM video");
  instance->Describe(UID_VideoEndoscopicImageStorage, format.width, format.height, "YBR_PARTIAL_420");
  instance->MarkLossy(format.codec == Codec::H264 ? "ISO_14496_10" : "ISO_23008_2");
  if (format.bits > 8)
    Put(instance->dataset, {{DCM_BitsAllocated, "16"},
                            {DCM_BitsStored, std::to_string(format.bits)},
                            {DCM_HighBit, std::to_string(format.bits - 1)}});
  // Fixed widths let the final counts replace the first ones in place: 125 frames become seven
  // blanks and "125". A rate of 29.97 gives a cine rate of 30, and one below a half still gives 1.
  Put(instance->dataset, {{DCM_NumberOfFrames, Padded(std::to_string(frames), 10)},
                          {DCM_FrameTime, Padded(Decimal(1000 / format.frameRate), 16)},
                          {DCM_CineRate, Padded(std::to_string(std::max(std::lround(format.frameRate), 1L)), 8)}});
  // DICOM puts the vertical size first, so pixels 4 wide and 3 high give "3\4".
  if (format.pixelWidth != format.pixelHeight)
    Put(instance->dataset,
        {{DCM_PixelAspectRatio, std::to_string(format.pixelHeight) + "\\" + std::to_string(format.pixelWidth)}});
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
  VideoEnvelope envelope(std::make_shared<Examination>());
  if (const Result result = envelope.Open(); result != Result::Done) return result;

  NewFile file(path);
  file.Append(envelope.Header(format, frames, size));
  std::ifstream mp4(mp4Path, std::ios::binary);
  std::string piece(1 << 20, '\0');
  // The last piece shrinks to what remains, and the step uses that size. An empty stream skips the
  // loop, so the progress never divides by zero.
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
