#include "companions/medical/dicom/compressed_pixels.h"

#include "companions/bytes.h"
#include "companions/medical/dicom/toolkit_version.h"

#include <algorithm>

#include <dcmtk/dcmdata/dcfcache.h>
#include <dcmtk/dcmdata/dcpixel.h>
#include <dcmtk/dcmdata/dcpixseq.h>
#include <dcmtk/dcmdata/dcpxitem.h>

namespace orva::medical {
namespace {

std::string BytesAt(DcmPixelItem& fragment, size_t position, size_t count, DcmFileCache* cache = nullptr) {
  std::string bytes(position < fragment.getLength() ? std::min(count, fragment.getLength() - position) : 0, '\0');
  const bool isRead =
      !bytes.empty() && fragment.getPartialValue(bytes.data(), Uint32(position), Uint32(bytes.size()), cache).good();
  return isRead ? bytes : "";
}

// DCMTK's decoder reads wherever the offsets in a frame's header point.
bool HasValidRleHeader(DcmPixelItem& frame) {
  uint32_t header[16]; // the number of segments, and where each begins
  if (frame.getLength() < sizeof header || frame.getPartialValue(header, 0, sizeof header).bad()) return false;
  const uint32_t segments = header[0];
  return segments >= 1 && segments < std::size(header) && header[1] >= sizeof header &&
         std::is_sorted(header + 1, header + 1 + segments) && header[segments] <= frame.getLength();
}

JpegHeader HeaderOf(DcmPixelItem& fragment) {
  DcmFileCache cache;
  return ReadJpegHeader([&](size_t position, size_t count) { return BytesAt(fragment, position, count, &cache); });
}

// Many devices call their JPEGs RGB, since that is what one gets out of them, and some programs call all of them YCbCr.
// So the marks in the JPEG count. Where it has none, or they contradict each other, and in lossless ones, the dataset
// is right.
void CorrectColors(DcmItem& dataset, const JpegHeader& jpeg) {
  constexpr uint8_t LosslessProcess = 3;
  if (jpeg.components.size() != 3 || (jpeg.process & LosslessProcess) == LosslessProcess) return;
  const bool isRgb = jpeg.adobeTransform ? jpeg.adobeTransform == 0 : jpeg.components == "RGB",
             isYcc = jpeg.isJfif || jpeg.isSubsampled;
  if (isRgb && !isYcc)
    Put(dataset, {{DCM_PhotometricInterpretation, "RGB"}});
  else if (jpeg.adobeTransform ? jpeg.adobeTransform != 0 : isYcc || jpeg.components == "\1\2\3")
    Put(dataset, {{DCM_PhotometricInterpretation, "YBR_FULL_422"}});
}

// Where frames are split into fragments, DCMTK needs the table of their offsets, which many devices leave out.
void ListFrames(DcmItem& dataset, DcmPixelSequence& sequence) {
  Sint32 frames = 1;
  dataset.findAndGetSint32(DCM_NumberOfFrames, frames);
  if (frames <= 1 || sequence.card() <= size_t(frames) + 1) return;
  constexpr uint32_t ItemHeaderBytes = 8;
  auto* const table = static_cast<DcmPixelItem*>(sequence.nextInContainer(nullptr));
  DcmOffsetList sizes;
  for (DcmObject* item = table; (item = sequence.nextInContainer(item));) {
    auto& fragment = *static_cast<DcmPixelItem*>(item);
    if (StartsFrame(fragment)) sizes.push_back(0);
    if (sizes.empty()) return;
    sizes.back() += fragment.getLength() + ItemHeaderBytes;
  }
  if (sizes.size() == size_t(frames)) table->createOffsetTable(sizes);
}

} // namespace

bool PrepareToDecode(DcmDataset& dataset) {
  const E_TransferSyntax syntax = dataset.getOriginalXfer();
  if (!IsEncapsulated(syntax)) return true;
  for (DcmStack found; dataset.search(DCM_PixelData, found, ESM_afterStackTop).good();) { // finds that of an icon too
    DcmPixelSequence* sequence = nullptr;
    if (found.top()->ident() != EVR_PixelData ||
        static_cast<DcmPixelData*>(found.top())->getEncapsulatedRepresentation(syntax, nullptr, sequence).bad())
      continue;
    DcmItem& image = *found.top()->getParentItem();
    DcmObject* item = sequence->nextInContainer(nullptr); // the offset table
    for (bool isFirst = true; item && (item = sequence->nextInContainer(item)); isFirst = false) {
      auto& fragment = *static_cast<DcmPixelItem*>(item);
      if (syntax == EXS_RLELossless) {
        if (!HasValidRleHeader(fragment)) return false;
        continue;
      }
      const JpegHeader jpeg = HeaderOf(fragment);
      if (jpeg.hasTem) return false; // DCMTK's search for the frame header never gets past it
      if (isFirst) CorrectColors(image, jpeg);
    }
    ListFrames(image, *sequence);
  }
  return true;
}

bool StartsFrame(DcmPixelItem& fragment) {
  const std::string start = BytesAt(fragment, 0, 4);
  return start.starts_with("\xFF\xD8\xFF") || start == "\xFF\x4F\xFF\x51" || start == std::string_view("\0\0\0\x0C", 4);
}

JpegHeader ReadJpegHeader(const ReadAt& read) {
  constexpr uint8_t Tem = 0x01, FirstWithLength = 0xC0, FirstRestart = 0xD0, EndOfImage = 0xD9, StartOfScan = 0xDA,
                    JfifMarker = 0xE0, AdobeMarker = 0xEE, Fill = 0xFF;
  constexpr std::string_view FrameHeaders = "\xC0\xC1\xC2\xC3\xC5\xC6\xC7\xC9\xCA\xCB\xCD\xCE\xCF";
  constexpr size_t FillBytesAtOnce = 4096, ComponentsAt = 6, BytesOfComponent = 3, AdobeTransformAt = 11;
  JpegHeader header;
  for (size_t at = 0;;) {
    const std::string next = read(at, 4); // a marker and the length of its segment
    if (next.size() < 4 || uint8_t(next[0]) != Fill) return header;
    const uint8_t marker = uint8_t(next[1]);
    header.hasTem = header.hasTem || (marker == Tem && !header.process);
    header.scanAt = at;
    if (marker == StartOfScan) return header;
    if (marker == Fill) { // any number of them may stand in front of a marker
      const std::string run = read(at, FillBytesAtOnce);
      at += std::max<size_t>(std::min(run.find_first_not_of('\xFF'), run.size()) - 1, 1);
      continue;
    }
    if (marker < FirstWithLength || (marker >= FirstRestart && marker <= EndOfImage)) {
      at += 2;
      continue;
    }
    const size_t length = ReadBigEndian(std::string_view(next).substr(2));
    const auto body = [&] { return length > 2 ? read(at + 4, length - 2) : ""; };
    if (marker == JfifMarker) header.isJfif = header.isJfif || body().starts_with("JFIF");
    if (marker == AdobeMarker)
      if (const std::string text = body(); text.starts_with("Adobe") && text.size() > AdobeTransformAt)
        header.adobeTransform = uint8_t(text[AdobeTransformAt]);
    if (FrameHeaders.find(char(marker)) != FrameHeaders.npos) {
      header.process = marker;
      const std::string text = body();
      for (size_t i = ComponentsAt; i + BytesOfComponent <= text.size(); i += BytesOfComponent) {
        header.components += text[i];
        header.isSubsampled = header.isSubsampled || text[i + 1] != text[ComponentsAt + 1];
      }
    }
    at += 2 + length;
  }
}

} // namespace orva::medical
