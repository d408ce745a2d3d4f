// A snapshot is one frame as a BMP, JPEG, PNG, TIFF, WebP or DICOM image, in a file, a buffer or both.
#include "companions/ascii.h"
#include "companions/log.h"
#include "companions/medical/dicom_files.h"
#include "engine/api/images.h"
#include "engine/codecs/codec.h"
#include "engine/libav_frame.h"
#include "engine/libav_log.h"
#include "platform/staged_file.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <span>

namespace orva {
namespace {

// `word` has to be in capitals, because TypeOfName looks for it in the capitalized name. Encode
// converts the picture to `format` before the encoder gets it.
struct ImageType {
  std::string_view word; // in a file name
  const char* encoder;
  AVPixelFormat format;
};
constexpr ImageType Dicom = {"DCM", "rawvideo", AV_PIX_FMT_RGB24}; // lossless, whatever the quality
// The first of each list is for a name without a known extension or word.
constexpr ImageType bitmapTypes[] = {{"BMP", "bmp", AV_PIX_FMT_BGR24}, Dicom};
// Words match as parts of a name, so TIF also serves "tiff", while "jpeg" needs an entry of its
// own because it doesn't contain JPG.
constexpr ImageType photoTypes[] = {{"JPG", "mjpeg", AV_PIX_FMT_YUVJ420P},   {"PNG", "png", AV_PIX_FMT_RGB24},
                                    {"TIF", "tiff", AV_PIX_FMT_RGB24},       Dicom,
                                    {"WEBP", "libwebp", AV_PIX_FMT_YUV420P}, {"JPEG", "mjpeg", AV_PIX_FMT_YUVJ420P}};

// The extension decides before a word that stands elsewhere in the name.
const ImageType& TypeOfName(std::string_view fileName, std::span<const ImageType> types) {
  // The loop tries the part after the last dot or slash first, then the whole name: "png_7.jpg" is
  // a JPEG, and "photo.png.bak" is a PNG because BAK matches nothing. If several words match the
  // same part, the order of the list decides.
  const std::string name = UpperCase(fileName);
  for (const std::string& part : {name.substr(name.find_last_of("./") + 1), name})
    for (const ImageType& type : types)
      if (part.find(type.word) != std::string::npos) return type;
  return types.front();
}

// A part whose corner lies between chroma samples is cut out of a copy as RGB, which goes into `memory`.
LibavFrame WantedPart(const SnapshotRequest& request, FramePointer& memory) {
  const PackedFrame& frame = request.frame;
  const Rect& crop = request.crop;
  const LibavFrame whole = DescribeFrame(frame.colorSpace, frame.width, frame.height, frame.data);
  if (crop.IsEmpty()) return whole;
  if (!LiesWithin(crop, whole.width, whole.height)) return {};
  // These are the columns and rows by which the corner misses the chroma grid. With chroma shared
  // by two columns, x = 101 gives left = 1: the copy starts at 100, is one column wider, and loses
  // that column again once it is RGB. The result only points into the request's frame or into
  // `memory`, so both must outlive it.
  const uint32_t left = crop.x % ChromaColumns(frame.colorSpace), above = crop.y % ChromaRows(frame.colorSpace);
  if (!left && !above) return CropFrame(whole, crop.x, crop.y, crop.width, crop.height);
  const LibavFrame around = CropFrame(whole, crop.x, crop.y, crop.width + left, crop.height + above);
  memory = AllocateFrame(AV_PIX_FMT_BGR24, around.width, around.height);
  const LibavFrame copy = DescribeFrame(*memory);
  return FrameScaler().Convert(around, copy) ? CropFrame(copy, left, above, crop.width, crop.height) : LibavFrame{};
}

// The result is close to the tables that libjpeg takes for this quality.
int JpegQuantizer(int quality) {
  // This is the percentage by which libjpeg scales its tables, and an eighth of it, rounded, is
  // the quantizer: quality 75 gives 50 and so 6, quality 100 gives 0 and is raised to 1, and from
  // quality 20 down it stays at 31.
  const int percent = quality < 50 ? 5000 / std::max(quality, 1) : 200 - 2 * quality;
  return std::clamp((percent + 4) / 8, 1, 31);
}

// Wraps the bare RGB rows from the rawvideo encoder in a DICOM file. The file is returned as a
// packet, so that TakeSnapshot can treat it like the output of any other encoder. Null means that
// the image could not be encoded.
PacketPointer AsDicom(const AVPacket& pixels, uint32_t width, uint32_t height,
                      const std::shared_ptr<medical::Examination>& given) {
  const auto examination = given ? given : std::make_shared<medical::Examination>();
  std::string file;
  if (medical::EncodeImage({width, height, {pixels.data, pixels.data + pixels.size}}, *examination, &file) !=
      medical::Result::Done)
    return nullptr;
  PacketPointer packet = Own(av_packet_alloc());
  if (av_new_packet(packet.get(), int(file.size())) < 0) throw std::bad_alloc();
  std::ranges::copy(file, packet->data);
  return packet;
}

PacketPointer Encode(const ImageType& type, const LibavFrame& image, const SnapshotRequest& request) {
  RequireOwnLibav();
  const OwnLibavWork work;
  // One side alone doesn't scale; the picture then keeps its own size. SettleSnapshotSize can fill
  // in a missing side beforehand.
  const bool isScaled = request.outputWidth && request.outputHeight;
  const uint32_t width = isScaled ? request.outputWidth : image.width;
  const uint32_t height = isScaled ? request.outputHeight : image.height;
  const AVCodec* encoder = avcodec_find_encoder_by_name(type.encoder);
  if (!encoder || !IsSnapshotSize(width, height)) return nullptr;
  const FramePointer frame = AllocateFrame(type.format, width, height);
  LibavFrame target = DescribeFrame(*frame);
  target.matrix = Matrix::Bt601; // of JPEG and WebP, whatever their size
  if (!FrameScaler().Convert(image, target)) return nullptr;

  const CodecContextPointer context = Own(avcodec_alloc_context3(encoder));
  context->width = frame->width;
  context->height = frame->height;
  context->pix_fmt = type.format;
  context->time_base = {1, 1};
  const int quality = int(std::min(request.quality, 100u));
  CodecOptions options;
  if (encoder->id == AV_CODEC_ID_MJPEG) {
    // With this flag the encoder takes its quantizer from the frame, in lambda units, hence the
    // factor. The default qmin of 2 would rule out the quantizer 1 of the best quality.
    context->flags |= AV_CODEC_FLAG_QSCALE;
    context->qmin = 1;
    frame->quality = JpegQuantizer(quality) * FF_QP2LAMBDA;
  }
  if (encoder->id == AV_CODEC_ID_WEBP) options.Set("quality", quality);
  if (encoder->id == AV_CODEC_ID_PNG) { // a series must keep up: the fastest way that still packs a photograph
    options.Set("pred", "up");
    context->compression_level = 1;
  }
  PacketPointer packet = Own(av_packet_alloc());
  // The null frame ends the stream, so that an encoder which holds frames back has to hand out
  // this one before the packet is asked for.
  const bool isEncoded = options.Open(*context) && avcodec_send_frame(context.get(), frame.get()) >= 0 &&
                         avcodec_send_frame(context.get(), nullptr) >= 0 &&
                         avcodec_receive_packet(context.get(), packet.get()) >= 0;
  if (!isEncoded) return nullptr;
  return type.word == Dicom.word ? AsDicom(*packet, width, height, request.examination) : std::move(packet);
}

bool WriteFile(const std::string& name, std::span<const uint8_t> bytes) {
  const std::string failure = platform::ReplaceFile(name, bytes);
  if (!failure.empty()) CompanionLog("Snapshot( %s ) FAIL!! %s", name.c_str(), failure.c_str());
  return failure.empty();
}

bool TakeSnapshot(const SnapshotRequest& request, std::span<const ImageType> types) {
  const std::string name = request.fileName ? request.fileName : "";
  // The capacity has to be read before the length is cleared. Clearing it here means that every
  // later failure leaves a length of 0. Without a buffer the capacity is 0.
  const uint32_t capacity = request.buffer && request.bufferLength ? *request.bufferLength : 0;
  if (request.bufferLength) *request.bufferLength = 0;
  const ImageType& type = TypeOfName(name, types);
  FramePointer memory;
  const LibavFrame image = WantedPart(request, memory);
  const PacketPointer encoded = image.format == AV_PIX_FMT_NONE ? nullptr : Encode(type, image, request);
  if (!encoded) {
    CompanionLog("Snapshot( %s ) FAIL!! NO SUCH PICTURE", name.c_str());
    return false;
  }
  const uint32_t length = uint32_t(encoded->size);
  if (!name.empty() && !WriteFile(name, {encoded->data, length})) return false;
  // This is set before the buffer is checked, so a caller can learn the size from a call that
  // fails: for 50000 bytes and a buffer of 20000 without a file name, it gets 50000 here, 0 in
  // `bufferLength` and false.
  if (request.neededLength) *request.neededLength = length;
  if (length <= capacity) {
    std::copy_n(encoded->data, length, request.buffer);
    *request.bufferLength = length;
  } else if (name.empty()) {
    // With a file name the snapshot still succeeds, because the file has been written by now;
    // `bufferLength` then stays 0.
    return false;
  }
  // The bytes belong to `encoded` and are freed on return, so the callback must copy what it wants
  // to keep. It is not called after a failure.
  if (request.done) request.done(request.fileName, encoded->data, length, request.context1, request.context2);
  return true;
}

// Turns exceptions, such as the std::bad_alloc from AsDicom, into a log line and false, so that
// they don't reach the caller of the engine.
bool TryToTakeSnapshot(const SnapshotRequest& request, std::span<const ImageType> types) try {
  return TakeSnapshot(request, types);
} catch (const std::exception& error) {
  CompanionLog("Snapshot FAIL!! %s", error.what());
  return false;
}

} // namespace

void SettleSnapshotSize(double ownWidth, double ownHeight, uint32_t* width, uint32_t* height) {
  // A given width sets the scale, else a given height, else the picture keeps its own size. For
  // 1920 x 1080, a width of 640 and a height of 0 give a height of 360. Sides that are given stay
  // as they are, even if the shape changes, and a computed side is at least 1.
  const double scale = *width ? *width / ownWidth : *height ? *height / ownHeight : 1;
  const auto settle = [&](uint32_t* side, double own) {
    if (!*side) *side = uint32_t(std::clamp<double>(std::round(own * scale), 1, UINT32_MAX));
  };
  settle(width, ownWidth);
  settle(height, ownHeight);
}

// Uses the same lookup as the snapshot itself, so the two agree as long as `isPhoto` matches the
// function that is called: true for JPG, false for BMP.
bool IsDicomName(std::string_view fileName, bool isPhoto) {
  return TypeOfName(fileName, isPhoto ? std::span<const ImageType>(photoTypes) : bitmapTypes).word == Dicom.word;
}

// The list holds only BMP and DICOM, so a name such as "a.png" gets a BMP here.
bool LUMSDK_OTHER_SNAPSHOT_BMP_EX(EngineHandle, const SnapshotRequest& request) {
  return TryToTakeSnapshot(request, bitmapTypes);
}
bool LUMSDK_OTHER_SNAPSHOT_JPG_EX(EngineHandle, const SnapshotRequest& request) {
  return TryToTakeSnapshot(request, photoTypes);
}

} // namespace orva
