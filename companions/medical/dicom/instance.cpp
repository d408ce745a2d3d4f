/*
 * Builds the attributes of a new DICOM object and the bytes around its pixel data. Open copies the
 * examination's attributes and prepares the first object; Describe and MarkLossy add what depends
 * on the picture, and Header then writes the dataset, so it comes last. BecomeNext turns the
 * dataset into that of the next object. The pixel functions need only a byte count, so a caller
 * can write the pixels themselves piece by piece.
 */
#include "companions/medical/dicom/instance.h"

#include "companions/bytes.h"
#include "companions/medical/dicom/examination_content.h"
#include "companions/net/encoding.h"

namespace orva::medical {
namespace {

// With OtherBytes the result has 12 bytes: group, element, VR with two reserved bytes, and length.
// Items have no VR and pass an empty one, which makes 8.
std::string Element(const DcmTagKey& tag, std::string_view vrAndReserved, uint32_t length) {
  const auto littleEndian = [](uint32_t value) { return std::string{char(value), char(value >> 8)}; };
  return (littleEndian(tag.getGroup()) + littleEndian(tag.getElement())).append(vrAndReserved) + littleEndian(length) +
         littleEndian(length >> 16);
}

constexpr std::string_view OtherBytes("OB\0\0", 4);

// DICOM values have an even length: 27 becomes 28, and NativePixelsEnd supplies the extra byte.
uint32_t Even(uint64_t bytes) { return uint32_t(bytes + bytes % 2); }

} // namespace

// A UID is made of a random UUID, which needs no registered root. All have the same length.
std::string NewUid() {
  std::string bytes = net::RandomBytes(16);
  // The top bit keeps the number at 2^127 or more, which makes 39 digits, or 44 characters with
  // the prefix. The next two lines mark a random UUID: version 4 and its variant.
  bytes[0] = char(bytes[0] | 0x80);
  bytes[6] = char((bytes[6] & 0x0F) | 0x40);
  bytes[8] = char((bytes[8] & 0x3F) | 0x80);
  auto number = ReadBigEndian<unsigned __int128>(bytes);
  std::string digits;
  for (; number; number /= 10) digits.insert(digits.begin(), char('0' + number % 10));
  return "2.25." + digits;
}

Result Instance::Open(Examination& examination, const char* modality, uint32_t number) {
  if (const Result result = examination.Settle(); result != Result::Done) return result;
  {
    const std::lock_guard guard(examination.content->lock);
    dataset = examination.content->attributes;
  }
  const std::string now = LocalTimeText("%Y%m%d %H%M%S"), date = now.substr(0, now.find(' ')),
                    time = now.substr(date.size() + 1);
  if (!dataset.tagExists(DCM_ContentDate)) Put(dataset, {{DCM_ContentDate, date}, {DCM_ContentTime, time}});
  Put(dataset, {{DCM_PatientOrientation}});
  // Must be read before the default is put, because JoinRecording needs to know whether the
  // examination brought a modality of its own.
  hasNamedModality = dataset.tagExists(DCM_Modality);
  if (!hasNamedModality) Put(dataset, {{DCM_Modality, modality}});
  isInNamedSeries = examination.content->hasNamedSeries;
  nextNumber = number;
  BecomeNext();
  return Result::Done;
}

// A series has one modality, and viewers expect pictures and videos in different ones. Where the host has named the
// series, it gets both, and the class of the videos decides.
void Instance::JoinRecording(Examination& examination) {
  if (examination.recordedFiles && (isInNamedSeries || !hasNamedModality))
    Put(dataset, {{DCM_Modality, VideoModality}});
  if (isInNamedSeries) return;
  Put(dataset, {{DCM_InstanceNumber, std::to_string(++examination.stills)}}); // both eyes have one series
  if (!examination.recordedFiles) return;
  // Videos in series 4 put the stills in series 5; without a readable number 1 is assumed, and the
  // stills get 2.
  const auto ofVideos = net::ParseNumber<uint32_t>(net::Trim(TextOf(dataset, DCM_SeriesNumber)));
  Put(dataset, {{DCM_SeriesInstanceUID, examination.content->stillsSeriesUid},
                {DCM_SeriesNumber, std::to_string(ofVideos.value_or(1) + 1)}});
}

void Instance::BecomeNext() {
  const uint32_t number = isInNamedSeries ? NextIn(TextOf(dataset, DCM_SeriesInstanceUID)) : nextNumber++;
  Put(dataset, {{DCM_SOPInstanceUID, NewUid()}, {DCM_InstanceNumber, std::to_string(number)}});
  // The last object may have been lossy or in color, and the next one must not inherit that.
  // Describe and MarkLossy put back what applies.
  for (const DcmTagKey& tag : {DCM_LossyImageCompression, DCM_LossyImageCompressionMethod, DCM_PlanarConfiguration})
    dataset.findAndDeleteElement(tag);
}

void Instance::Describe(const char* classUid, uint32_t width, uint32_t height, const char* photometric) {
  const bool isGray = std::string_view(photometric).starts_with("MONOCHROME");
  Put(dataset, {{DCM_SOPClassUID, classUid},
                {DCM_Columns, std::to_string(width)},
                {DCM_Rows, std::to_string(height)},
                {DCM_PhotometricInterpretation, photometric},
                {DCM_SamplesPerPixel, isGray ? "1" : "3"},
                {DCM_BitsAllocated, "8"},
                {DCM_BitsStored, "8"},
                {DCM_HighBit, "7"},
                {DCM_PixelRepresentation, "0"}});
  if (!isGray) Put(dataset, {{DCM_PlanarConfiguration, "0"}});
}

void Instance::MarkLossy(const char* method) {
  Put(dataset, {{DCM_LossyImageCompression, "01"}, {DCM_LossyImageCompressionMethod, method}});
}

std::string Instance::Header(const char* syntaxUid) {
  return FileHeader(TextOf(dataset, DCM_SOPClassUID), TextOf(dataset, DCM_SOPInstanceUID), syntaxUid) +
         Serialize(dataset);
}

std::string NativePixelsStart(uint64_t bytes) { return Element(DCM_PixelData, OtherBytes, Even(bytes)); }
std::string NativePixelsEnd(uint64_t bytes) { return std::string(bytes % 2, '\0'); }

std::string FragmentStart(uint64_t bytes) {
  // Compressed data has an undefined length and consists of items: here an empty offset table and
  // one fragment. FragmentEnd must get the same count, to pad the fragment and close the sequence.
  const std::string emptyOffsetTable = Element(DCM_Item, "", 0);
  return Element(DCM_PixelData, OtherBytes, DCM_UndefinedLength) + emptyOffsetTable +
         Element(DCM_Item, "", Even(bytes));
}

std::string FragmentEnd(uint64_t bytes) {
  return NativePixelsEnd(bytes) + Element(DCM_SequenceDelimitationItem, "", 0);
}

} // namespace orva::medical
