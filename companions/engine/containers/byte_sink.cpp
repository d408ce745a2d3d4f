/*
 * Takes the bytes that libavformat writes through an AVIOContext, encrypts them if a cipher is
 * set, and hands them to a file, a receiver or both. libav fills the buffer and calls OnWrite;
 * from there data goes through Write, which picks the cipher, to Deliver. `position` and `size`
 * count bytes before encryption, while `segmentSize` counts them after it. Bytes may wait in the
 * buffer, so whatever needs them in the file calls Flush first.
 */
#include "companions/engine/containers/byte_sink.h"

extern "C" {
#include <libavformat/avio.h>
#include <libavutil/error.h>
#include <libavutil/mem.h>
}

namespace orva::containers {
namespace {

constexpr int BufferBytes = 1400 * TransportPacketBytes; // a receiver always gets whole packets

} // namespace

ByteSink::ByteSink(platform::OutputFile file, Receiver receiver, const std::string& key, uint64_t start)
    : file(std::move(file)), receiver(std::move(receiver)), start(start) {
  if (!key.empty()) {
    cipher.emplace(key);
    encrypted.reserve(BufferBytes);
  }
  auto* buffer = static_cast<uint8_t*>(av_malloc(BufferBytes));
  // Without a seek callback libav treats the output as a stream that it can't go back in.
  if (buffer) io = avio_alloc_context(buffer, BufferBytes, 1, this, nullptr, OnWrite, CanSeek() ? OnSeek : nullptr);
  if (io) return;
  // Reached when either allocation fails; av_free accepts null.
  av_free(buffer);
  throw std::bad_alloc();
}

ByteSink::~ByteSink() {
  // libav may have replaced the buffer, so the current one is freed, and avio_context_free doesn't
  // do that itself. Nothing is flushed here.
  av_freep(&io->buffer);
  avio_context_free(&io);
}

int ByteSink::OnWrite(void* output, uint8_t* data, int length) {
  ByteSink& self = *static_cast<ByteSink*>(output);
  if (!self.Write(self.position, {data, size_t(length)})) return AVERROR(EIO);
  self.position += uint64_t(length);
  // Going back to rewrite doesn't shrink the size: after 1000 bytes, a seek to 40 and a write of
  // 8, `position` is 48 and `size` still 1000. A failed write changes neither.
  self.size = std::max(self.size, self.position);
  return length;
}

int64_t ByteSink::OnSeek(void* output, int64_t offset, int whence) {
  ByteSink& self = *static_cast<ByteSink*>(output);
  if (whence == AVSEEK_SIZE) return int64_t(self.size);
  if (whence != SEEK_SET || offset < 0) return AVERROR(EINVAL);
  self.position = uint64_t(offset);
  return offset;
}

void ByteSink::BeginSegment(uint64_t sequenceNumber) {
  segmentSize = 0;
  if (segmentCipher) segmentCipher->Begin(sequenceNumber);
}

bool ByteSink::EndSegment() {
  // The flush comes first so that the buffered bytes are encrypted before Finish ends the segment.
  return Flush() && (!segmentCipher || WriteSegment([this](SegmentCipher& segment) { segment.Finish(encrypted); }));
}

// A write that fails leaves the cipher where it was, for the place to which the file is cut back.
bool ByteSink::WriteSegment(const std::function<void(SegmentCipher&)>& encrypt) {
  SegmentCipher next = *segmentCipher;
  encrypted.clear();
  encrypt(next);
  if (!Deliver(segmentSize, encrypted)) return false;
  segmentSize += encrypted.size();
  segmentCipher = std::move(next);
  return true;
}

bool ByteSink::Write(uint64_t at, std::span<uint8_t> bytes) {
  // `at` is not used: a segment only grows at its end.
  if (segmentCipher) return WriteSegment([&](SegmentCipher& segment) { segment.Encrypt(bytes, encrypted); });
  if (!cipher) return Deliver(at, bytes);
  FileCipher::Block prefix = cipher->Prefix();
  // The prefix goes out before the first data, while `size` is still 0, and moves all data back by
  // its length.
  if (!size && !Deliver(0, prefix)) return false;
  encrypted.assign(bytes.begin(), bytes.end());
  cipher->Apply(at, encrypted);
  return Deliver(prefix.size() + at, encrypted);
}

bool ByteSink::Deliver(uint64_t at, std::span<uint8_t> bytes) {
  if (file.IsOpen() && !file.Write(start + at, bytes)) return false;
  if (receiver) receiver(bytes);
  return true;
}

bool ByteSink::Flush() {
  avio_flush(io);
  return io->error >= 0;
}

void ByteSink::Recover() {
  avio_flush(io); // with an error pending, this only empties the buffer
  // While the error stands, libav passes nothing more to OnWrite.
  io->error = 0;
  if (!file.IsOpen()) return;
  file.Truncate(segmentCipher ? segmentSize : size && cipher ? FileCipher::BlockBytes + size : size);
}

bool ByteSink::ContinueIn(platform::OutputFile next) {
  if (!Flush() || !file.Close()) return false;
  file = std::move(next);
  // With `size` at 0 the next write starts the new file with the cipher's prefix again.
  position = size = 0;
  return true;
}

bool ByteSink::Amend(uint64_t from, size_t bytes, const std::function<void(std::span<uint8_t>)>& change) {
  std::vector<uint8_t> part(bytes);
  if (!Flush() || !file.Read(start + (cipher ? FileCipher::BlockBytes : 0) + from, part)) return false;
  // Apply works both ways: here it decrypts, and Write encrypts the changed bytes again for the
  // same place.
  if (cipher) cipher->Apply(from, part);
  change(part);
  return Write(from, part);
}

} // namespace orva::containers
