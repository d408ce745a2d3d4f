/*
 * Lets DCMTK decode JPEG 2000 by means of OpenJPEG. Once RegisterJpeg2000Decoder has run, DCMTK
 * can call Jpeg2000Decoder for a single frame or for all of them. Both ways lead through
 * decodeFrame: BytesOfFrame collects the fragments of a frame, DecodeStream has OpenJPEG read them
 * through Input, and Interleave writes the samples into the caller's buffer. Layout holds what the
 * dataset says and is compared with the stream before any sample is written. Encoding is refused.
 */
#include "companions/medical/dicom/jpeg2000.h"

#include "companions/medical/dicom/compressed_pixels.h"
#include "companions/medical/dicom/toolkit_version.h"
#include "platform/free_with.h"

#include <cstring>
#include <memory>
#include <string>

#include <dcmtk/config/osconfig.h>
#include <dcmtk/dcmdata/dccodec.h>
#include <dcmtk/dcmdata/dcdatset.h>
#include <dcmtk/dcmdata/dcdeftag.h>
#include <dcmtk/dcmdata/dcpixseq.h>
#include <dcmtk/dcmdata/dcpxitem.h>
#include <dcmtk/dcmdata/dcvrpobw.h>
#include <openjpeg.h>

namespace orva::medical {
namespace {

// ---- The code stream

struct Input {
  std::string_view data;
  size_t position = 0;

  // The end of the data is reported as -1, as OpenJPEG expects; before that a read may return
  // fewer bytes than asked.
  static OPJ_SIZE_T Read(void* to, OPJ_SIZE_T count, void* self) {
    auto& [data, position] = *static_cast<Input*>(self);
    count = std::min(count, data.size() - position);
    std::memcpy(to, data.data() + position, count);
    position += count;
    return count ? count : OPJ_SIZE_T(-1);
  }
  // Moves as far as the data allows in either direction and returns the real distance: at 10 of
  // 100 bytes, 200 becomes 90 and -20 becomes -10.
  static OPJ_OFF_T Skip(OPJ_OFF_T count, void* self) {
    auto& [data, position] = *static_cast<Input*>(self);
    count = std::clamp<OPJ_OFF_T>(count, -OPJ_OFF_T(position), OPJ_OFF_T(data.size() - position));
    position += size_t(count);
    return count;
  }
  static OPJ_BOOL Seek(OPJ_OFF_T target, void* self) {
    auto& [data, position] = *static_cast<Input*>(self);
    if (target < 0 || size_t(target) > data.size()) return OPJ_FALSE;
    position = size_t(target);
    return OPJ_TRUE;
  }
};

// This is what the dataset says about a decoded frame, which has its samples pixel by pixel.
struct Layout {
  // An attribute that is missing leaves a 0 here, which IsValid then refuses.
  Uint16 columns = 0, rows = 0, samples = 0, bitsAllocated = 0;

  explicit Layout(DcmItem& dataset) {
    dataset.findAndGetUint16(DCM_Columns, columns);
    dataset.findAndGetUint16(DCM_Rows, rows);
    dataset.findAndGetUint16(DCM_SamplesPerPixel, samples);
    dataset.findAndGetUint16(DCM_BitsAllocated, bitsAllocated);
  }
  bool IsValid() const {
    return columns && rows && (samples == 1 || samples == 3) && (bitsAllocated == 8 || bitsAllocated == 16);
  }
  // Needs 64 bits: 65535 x 65535 pixels with 3 samples of 2 bytes are 25769017350 bytes.
  uint64_t FrameBytes() const { return uint64_t(columns) * rows * samples * (bitsAllocated / 8); }
  // Chroma may have fewer samples than the image has pixels.
  bool Matches(const opj_image_t& image) const {
    if (image.x1 - image.x0 != columns || image.y1 - image.y0 != rows || image.numcomps < samples) return false;
    // dx and dy tell how many pixels lie between two samples. They must not be 0, as this check
    // and Interleave divide by them. Components beyond `samples` are ignored.
    return std::all_of(image.comps, image.comps + samples, [&](const opj_image_comp_t& component) {
      return component.prec <= bitsAllocated && component.dx && component.dy && component.w && component.h &&
             component.w >= columns / component.dx && component.h >= rows / component.dy;
    });
  }
};

// Sample is Uint8 or Uint16, as bitsAllocated says. The cast keeps the low bits, so negative
// samples end up in two's complement.
template <class Sample>
void Interleave(const opj_image_t& image, const Layout& layout, Sample* to) {
  for (uint32_t y = 0; y < layout.rows; ++y)
    for (uint32_t x = 0; x < layout.columns; ++x)
      for (uint32_t i = 0; i < layout.samples; ++i) {
        const opj_image_comp_t& component = image.comps[i];
        // Chroma at half width serves two pixels with each sample. With 5 columns, dx 2 and w 2,
        // the columns are 0, 0, 1, 1 and again 1, where 4 / 2 = 2 would lie outside.
        const size_t column = std::min(x / component.dx, component.w - 1),
                     row = std::min(y / component.dy, component.h - 1);
        *to++ = Sample(component.data[row * component.w + column]);
      }
}

bool DecodeStream(std::string_view data, const Layout& layout, void* frame) {
  constexpr std::string_view FileStart("\0\0\0\x0CjP  ", 8); // some writers put the whole file in place of the stream
  const std::unique_ptr<opj_codec_t, FreeWith<opj_destroy_codec>> codec(
      opj_create_decompress(data.starts_with(FileStart) ? OPJ_CODEC_JP2 : OPJ_CODEC_J2K));
  const std::unique_ptr<opj_stream_t, FreeWith<opj_stream_destroy>> stream(
      opj_stream_default_create(/*isInput=*/OPJ_TRUE));
  if (!codec || !stream) throw std::bad_alloc();
  Input input = {data};
  opj_stream_set_read_function(stream.get(), Input::Read);
  opj_stream_set_skip_function(stream.get(), Input::Skip);
  opj_stream_set_seek_function(stream.get(), Input::Seek);
  // The stream only borrows the input: the null means that no function frees it.
  opj_stream_set_user_data(stream.get(), &input, nullptr);
  opj_stream_set_user_data_length(stream.get(), data.size());

  opj_dparameters_t parameters;
  opj_set_default_decoder_parameters(&parameters);
  opj_image_t* header = nullptr;
  const bool isRead =
      opj_setup_decoder(codec.get(), &parameters) && opj_read_header(stream.get(), codec.get(), &header);
  // Takes ownership even if reading failed, so that a header made by then is still freed.
  const std::unique_ptr<opj_image_t, FreeWith<opj_image_destroy>> image(header);
  // The header is compared before the costly decoding. isRead comes first, since the image may be
  // null without it.
  if (!isRead || !layout.Matches(*image) || !opj_decode(codec.get(), stream.get(), image.get())) return false;
  // A palette in a file may have changed the components.
  if (!layout.Matches(*image) ||
      !std::all_of(image->comps, image->comps + layout.samples, [](const auto& component) { return component.data; }))
    return false;
  if (layout.bitsAllocated == 8)
    Interleave(*image, layout, static_cast<Uint8*>(frame));
  else
    Interleave(*image, layout, static_cast<Uint16*>(frame));
  return true;
}

// ---- DCMTK's side

struct NoParameter final : DcmCodecParameter {
  DcmCodecParameter* clone() const override { return new NoParameter; }
  const char* className() const override { return "NoParameter"; }
};

// Returns the bytes of one frame. Its fragments end where one starts the next frame, so the offset table, which may be
// empty or wrong, isn't needed.
std::string BytesOfFrame(DcmPixelSequence& fragments, Uint32 frame, Uint32& next) {
  std::string bytes;
  const auto fragmentAt = [&](Uint32 index) {
    DcmPixelItem* fragment = nullptr;
    return fragments.getItem(fragment, index).good() ? fragment : nullptr;
  };
  // `next` is the item to go on with, and 0 means that it isn't known. The search then begins at
  // item 2, since item 1 belongs to frame 0. If frame 0 has items 1 and 2, frame 1 is found at 3.
  if (!next) {
    next = 1; // the offset table is the first item
    for (Uint32 passed = 0; passed < frame;) {
      DcmPixelItem* fragment = fragmentAt(++next);
      if (!fragment) return bytes;
      passed += StartsFrame(*fragment);
    }
  }
  // The first fragment is taken without a test, and others follow up to the next start. `next`
  // then stands at the following frame, so that a run through all frames needs no search.
  for (DcmPixelItem* fragment; (fragment = fragmentAt(next)) && (bytes.empty() || !StartsFrame(*fragment)); ++next) {
    const size_t before = bytes.size();
    bytes.resize(before + fragment->getLength());
    // With an empty result DecodeStream fails, and decodeFrame reports corrupted data.
    if (fragment->getPartialValue(bytes.data() + before, 0, fragment->getLength()).bad()) return {};
  }
  return bytes;
}

class Jpeg2000Decoder final : public DcmCodec {
 public:
  OFBool canChangeCoding(E_TransferSyntax from, E_TransferSyntax to) const override {
    return (from == EXS_JPEG2000LosslessOnly || from == EXS_JPEG2000) && !IsEncapsulated(to);
  }

  OFCondition decodeFrame(const DcmRepresentationParameter*, DcmPixelSequence* fragments, const DcmCodecParameter*,
                          DcmItem* dataset, Uint32 frame, Uint32& startFragment, void* buffer, Uint32 size,
                          OFString& colorModel) const override {
    const Layout layout(*dataset);
    // DecodeStream isn't told the size of the buffer and writes FrameBytes() bytes, so the
    // comparison must be made here.
    if (!layout.IsValid() || layout.FrameBytes() > size) return EC_IllegalParameter;
    if (!DecodeStream(BytesOfFrame(*fragments, frame, startFragment), layout, buffer)) return EC_CorruptedData;
    if (layout.samples > 1) dataset->putAndInsertUint16(DCM_PlanarConfiguration, 0);
    return determineDecompressedColorModel(nullptr, fragments, nullptr, dataset, colorModel);
  }

  OFCondition decode(const DcmRepresentationParameter*, DcmPixelSequence* fragments, DcmPolymorphOBOW& pixels,
                     const DcmCodecParameter*, const DcmStack& stack, OFBool& removesOld) const override {
    removesOld = true;                                     // the dataset describes the decoded pixels then
    auto* dataset = dynamic_cast<DcmItem*>(stack.elem(1)); // the pixel data is on top
    if (!dataset) return EC_InvalidTag;
    Sint32 frames = 1;
    dataset->findAndGetSint32(DCM_NumberOfFrames, frames);
    const uint64_t frameBytes = Layout(*dataset).FrameBytes(), bytes = frameBytes * uint64_t(std::max(frames, 1));
    // A frame has at least one fragment, so a count above the number of items is refused before
    // memory is taken for it. Below DCM_UndefinedLength, bytes + 1 still fits 32 bits in the next
    // step, which rounds up: 27 bytes need 14 words.
    if (frames > Sint32(fragments->card()) || bytes >= DCM_UndefinedLength) return EC_CorruptedData;
    Uint16* words = nullptr;
    OFCondition result = pixels.createUint16Array(Uint32(bytes + 1) / 2, words);
    OFString colorModel;
    // Item 1 is the first fragment after the offset table. Each decodeFrame moves this on to the
    // next frame.
    Uint32 fragment = 1;
    for (Sint32 i = 0; i < std::max(frames, 1) && result.good(); ++i)
      result = decodeFrame(nullptr, fragments, nullptr, dataset, Uint32(i), fragment,
                           reinterpret_cast<Uint8*>(words) + uint64_t(i) * frameBytes, Uint32(frameBytes), colorModel);
    return result.good() ? dataset->putAndInsertOFStringArray(DCM_PhotometricInterpretation, colorModel) : result;
  }

  // The transforms are those of JPEG 2000 itself, and the decoder has undone them.
  OFCondition determineDecompressedColorModel(const DcmRepresentationParameter*, DcmPixelSequence*,
                                              const DcmCodecParameter*, DcmItem* dataset,
                                              OFString& model) const override {
    const OFCondition result = dataset->findAndGetOFString(DCM_PhotometricInterpretation, model);
    if (model == "YBR_RCT" || model == "YBR_ICT") model = "RGB";
    // Interleave has repeated the chroma for each pixel, so it is no longer subsampled.
    if (model == "YBR_FULL_422") model = "YBR_FULL";
    return result;
  }

  OFCondition encode(const Uint16*, Uint32, const DcmRepresentationParameter*, DcmPixelSequence*&,
                     const DcmCodecParameter*, DcmStack&, OFBool&) const override {
    // The codec only decodes; canChangeCoding accepts no compressed target either.
    return EC_IllegalCall;
  }
  OFCondition encode(E_TransferSyntax, const DcmRepresentationParameter*, DcmPixelSequence*,
                     const DcmRepresentationParameter*, DcmPixelSequence*&, const DcmCodecParameter*, DcmStack&,
                     OFBool&) const override {
    return EC_IllegalCall;
  }
};

} // namespace

void RegisterJpeg2000Decoder() {
  static const Jpeg2000Decoder& decoder = *new Jpeg2000Decoder; // DCMTK keeps both to the end of the process
  static const NoParameter& parameter = *new NoParameter;
  // A repeated call passes the same two objects again, as they are static.
  DcmCodecList::registerCodec(&decoder, nullptr, &parameter);
}

} // namespace orva::medical
