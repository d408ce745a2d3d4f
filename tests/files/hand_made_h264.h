// This writes H.264 as cameras and phones make it, but no free encoder does: field pictures, and B-frames whose order
// count rises by 1 and whose reordering depth is not stated. The pixels are stored as they are.
#pragma once

#include "tests/support/patterns.h"

extern "C" {
#include <libavformat/avformat.h>
}

#include <algorithm>
#include <stdexcept>
#include <string>
#include <vector>

namespace orva::test {

// Turns numbered test pictures into a small H.264 file without an encoder. Write opens the
// container, hands it the parameter sets, and then walks the frames in decode order: ShownAt names
// the picture that is due, and AppendFrame codes it as one picture or as two fields. Unit gathers
// the bits of one piece of the stream and adds it with its start code. The fields at the top are
// set before Write and shape both the parameter sets and the slices, so they must not change
// between the two.
struct HandMadeH264 {
  static constexpr int Width = 64, Height = 64, FrameRate = 25;

  bool hasFields = false;
  int orderStep = 2; // from one frame to the next
  int bFrames = 2;   // between two others; nothing refers to them
  int keyFrameStep = 12;

  // The container follows from the extension.
  void Write(const std::string& path, int frames) const {
    AVFormatContext* context = nullptr;
    avformat_alloc_output_context2(&context, nullptr, nullptr, path.c_str());
    if (!context) throw std::runtime_error("no container for " + path);
    AVStream& stream = *avformat_new_stream(context, nullptr);
    AVCodecParameters& codec = *stream.codecpar;
    codec.codec_type = AVMEDIA_TYPE_VIDEO;
    codec.codec_id = AV_CODEC_ID_H264;
    codec.width = Width;
    codec.height = Height;
    codec.video_delay = 1;
    const std::vector<uint8_t> sets = ParameterSets();
    // The context owns this memory and frees it with libav's own allocator, so it can't come from
    // new or a vector. The zeroed padding is there because libav's readers may run past the end.
    codec.extradata = static_cast<uint8_t*>(av_mallocz(sets.size() + AV_INPUT_BUFFER_PADDING_SIZE));
    codec.extradata_size = int(sets.size());
    std::ranges::copy(sets, codec.extradata);
    stream.time_base = {1, FrameRate};
    if (avio_open(&context->pb, path.c_str(), AVIO_FLAG_WRITE) < 0 || avformat_write_header(context, nullptr) < 0)
      throw std::runtime_error("can't write " + path);
    int frameNumber = 0;
    for (int index = 0; index < frames; ++index) {
      // A picture shown no earlier than its place in decode order is a reference. With two
      // B-frames the order is 0, 3, 1, 2: picture 3 at index 1 is one, pictures 1 and 2 at indexes
      // 2 and 3 are not.
      const int shown = ShownAt(index, frames), group = shown / keyFrameStep * keyFrameStep;
      const bool isKeyFrame = shown == group, isReference = shown >= index;
      if (isKeyFrame) frameNumber = 0;
      std::vector<uint8_t> bytes = isKeyFrame ? sets : std::vector<uint8_t>();
      AppendFrame({shown, (shown - group) * orderStep, frameNumber, isKeyFrame, isReference}, bytes);
      // The number rises after a reference only. Pictures 0, 3, 1, 2, 6 get 0, 1, 2, 2, 2.
      frameNumber += isReference;
      AVPacket* packet = av_packet_alloc();
      av_new_packet(packet, int(bytes.size()));
      std::ranges::copy(bytes, packet->data);
      packet->flags = isKeyFrame ? AV_PKT_FLAG_KEY : 0;
      // Writing the header may have replaced the time base of the stream, so the times are
      // converted from frames here.
      packet->dts = av_rescale_q(index, {1, FrameRate}, stream.time_base);
      // A B-frame is decoded one place after its number, so without this shift by one frame it
      // would be shown before it is decoded.
      packet->pts = av_rescale_q(shown + (bFrames > 0), {1, FrameRate}, stream.time_base);
      packet->duration = av_rescale_q(1, {1, FrameRate}, stream.time_base);
      av_interleaved_write_frame(context, packet);
      av_packet_free(&packet);
    }
    av_write_trailer(context);
    avio_closep(&context->pb);
    avformat_free_context(context);
  }

 private:
  struct Frame {
    int number, order, frameNumber;
    bool isKeyFrame, isReference;
  };

  class Unit {
   public:
    explicit Unit(uint8_t head) : bytes{head} {}
    // Writes the highest of the count bits first. free is the number of unused low bits in the
    // last byte.
    void Bits(uint32_t value, int count) {
      while (count-- > 0) {
        if (!free) bytes.push_back(0), free = 8;
        bytes.back() |= uint8_t((value >> count & 1) << --free);
      }
    }
    // For 3, value + 1 is 100 in binary, which has two digits after the first, so two zeros go in
    // front: 00100.
    void Number(uint32_t value) { // Exp-Golomb
      int length = 0;
      while ((value + 1) >> (length + 1)) ++length;
      Bits(0, length);
      Bits(value + 1, length + 1);
    }
    // The skipped bits are zero already, as each new byte starts at zero. Byte may follow only
    // here or at a byte boundary.
    void Align() { free = 0; }
    void Byte(uint8_t value) { bytes.push_back(value); }
    // Ends the unit, and keeps start codes out of it.
    void AppendTo(std::vector<uint8_t>& stream) {
      Bits(1, 1);
      stream.insert(stream.end(), {0, 0, 0, 1});
      int zeros = 0;
      for (const uint8_t byte : bytes) {
        // Two zeros followed by a byte of 3 or less could pass for a start code, so 0 0 1 becomes
        // 0 0 3 1.
        if (zeros >= 2 && byte <= 3) stream.push_back(3), zeros = 0;
        stream.push_back(byte);
        zeros = byte ? 0 : zeros + 1;
      }
    }

   private:
    std::vector<uint8_t> bytes;
    int free = 0;
  };

  // In decode order a frame comes before the B-frames that are shown before it.
  int ShownAt(int index, int frames) const {
    // With a step of 12 and two B-frames, index 4 begins the run 4 to 6 and shows 6, then 5 and 6
    // show 4 and 5. The run is cut at the next key frame and at the last frame, so that no B-frame
    // waits for a picture that never comes.
    const int place = index % keyFrameStep, group = index - place, step = bFrames + 1;
    if (!place) return index;
    const int first = (place - 1) / step * step + 1, last = std::min(first + bFrames, keyFrameStep - 1);
    const int end = std::min(group + last, frames - 1);
    return index == group + first ? end : index - 1;
  }

  std::vector<uint8_t> ParameterSets() const {
    constexpr uint8_t Main = 77, Level = 30;
    std::vector<uint8_t> sets;
    Unit sequence(0x67);
    for (const uint8_t byte : {Main, uint8_t(0), Level}) sequence.Byte(byte);
    // its id, bits of the frame number and of the order count less 4, order type, reference frames
    for (const uint32_t value : {0, 4, 0, 4, 4}) sequence.Number(value);
    sequence.Bits(0, 1);
    sequence.Number(Width / 16 - 1);
    // With fields the height is counted in pairs of block rows: 64 / 32 - 1 is 1, instead of 3.
    sequence.Number(Height / (hasFields ? 32 : 16) - 1);
    sequence.Bits(!hasFields, 1);
    if (hasFields) sequence.Bits(0, 1);
    sequence.Bits(0b100, 3); // direct prediction in 8x8; no cropping, no usability information
    sequence.AppendTo(sets);
    Unit picture(0x68);
    for (const uint32_t value : {0, 0}) picture.Number(value);
    picture.Bits(0, 2); // CAVLC
    for (const uint32_t value : {0, 0, 0}) picture.Number(value);
    picture.Bits(0, 3);
    for (const uint32_t value : {0, 0, 0}) picture.Number(value);
    picture.Bits(0b100, 3); // the slices say whether they are filtered
    picture.AppendTo(sets);
    return sets;
  }

  void AppendFrame(const Frame& frame, std::vector<uint8_t>& stream) const {
    constexpr uint32_t I420 = 'I' | '4' << 8 | '2' << 16 | '0' << 24;
    const std::vector<uint8_t> pixels = NumberedFrame(I420, Width, Height, uint32_t(frame.number));
    for (int field = 0; field <= int(hasFields); ++field) AppendPicture(frame, field, pixels, stream);
  }

  // A field has every second row.
  void AppendPicture(const Frame& frame, int field, const std::vector<uint8_t>& pixels,
                     std::vector<uint8_t>& stream) const {
    constexpr uint32_t IntraSlice = 7, StoredBlock = 25;
    // The second field of a key frame is an ordinary slice, since another IDR picture would begin
    // a new sequence.
    const bool isIdr = frame.isKeyFrame && !field;
    Unit slice(uint8_t(frame.isReference << 5 | (isIdr ? 5 : 1)));
    for (const uint32_t value : {0u, IntraSlice, 0u}) slice.Number(value);
    slice.Bits(uint32_t(frame.frameNumber), 8);
    if (hasFields) slice.Bits(0b10u | uint32_t(field), 2);
    // Key frames that follow one another must differ in this id: frames 0, 12 and 24 get 0, 1 and
    // 0.
    if (isIdr) slice.Number(uint32_t(frame.number / keyFrameStep % 2));
    slice.Bits(uint32_t(frame.order + field), 8);
    if (isIdr) slice.Bits(0, 2);
    if (frame.isReference && !isIdr) slice.Bits(0, 1);
    slice.Number(0);
    slice.Number(1); // not filtered
    const int rowStep = hasFields ? 2 : 1;
    for (int y = 0; y < Height / rowStep; y += 16)
      for (int x = 0; x < Width; x += 16) {
        slice.Number(StoredBlock);
        slice.Align();
        AppendBlock(&pixels[0], Width, x, y, 16, field, rowStep, slice);
        // The colour planes follow the 4096 bytes of brightness, at 4 and 5 quarters of that size:
        // 4096 and 5120.
        for (const size_t plane : {4, 5})
          AppendBlock(&pixels[Width * Height * plane / 4], Width / 2, x / 2, y / 2, 8, field, rowStep, slice);
      }
    slice.AppendTo(stream);
  }

  static void AppendBlock(const uint8_t* plane, int stride, int x, int y, int size, int field, int rowStep,
                          Unit& slice) {
    // Row 3 of the second field is row 3 * 2 + 1 = 7 of the picture.
    for (int row = y; row < y + size; ++row)
      for (int column = x; column < x + size; ++column) slice.Byte(plane[(row * rowStep + field) * stride + column]);
  }
};

} // namespace orva::test
