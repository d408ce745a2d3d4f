#include "engine/containers/byte_sink.h"

#include "engine/transport_packet.h"

extern "C" {
#include <libavformat/avio.h>
#include <libavutil/error.h>
#include <libavutil/intreadwrite.h>
#include <libavutil/mem.h>
}

namespace orva::containers {
namespace {

constexpr int BufferBytes = 1400 * int(TransportPacketBytes); // a receiver always gets whole packets

} // namespace

ByteSink::ByteSink(platform::OutputFile file, Receiver receiver, const std::string& key, uint64_t start)
    : file(std::move(file)), receiver(std::move(receiver)), start(start) {
  if (!key.empty()) {
    cipher.emplace(key);
    encrypted.reserve(BufferBytes);
  }
  // Only newer versions of libavformat promise not to change the data. It is in this buffer, so the host may.
  const auto write = [](void* self, auto* data, int length) {
    return static_cast<ByteSink*>(self)->OnWrite({const_cast<uint8_t*>(data), size_t(length)});
  };
  auto* buffer = static_cast<uint8_t*>(av_malloc(BufferBytes));
  if (buffer) io = avio_alloc_context(buffer, BufferBytes, 1, this, nullptr, write, CanSeek() ? OnSeek : nullptr);
  if (io) return;
  av_free(buffer);
  throw std::bad_alloc();
}

ByteSink::~ByteSink() {
  av_freep(&io->buffer);
  avio_context_free(&io);
}

int ByteSink::OnWrite(std::span<uint8_t> data) {
  if (data.size() >= TransportPacketBytes) lastTransportHeader = AV_RB32(data.last(TransportPacketBytes).data());
  EncryptAndDeliver(position, data);
  position += data.size();
  size = std::max(size, position);
  return int(data.size());
}

void ByteSink::NoteWhole() {
  if (refused.empty()) whole = {size, segmentSize, segmentCipher};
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
  NoteWhole();
}

bool ByteSink::EndSegment() {
  avio_flush(io);
  if (segmentCipher) AppendToSegment([this](SegmentCipher& segment) { segment.Finish(encrypted); });
  return Settle();
}

void ByteSink::AppendToSegment(const std::function<void(SegmentCipher&)>& encrypt) {
  encrypted.clear();
  encrypt(*segmentCipher);
  Deliver(segmentSize, encrypted);
  segmentSize += encrypted.size();
}

void ByteSink::EncryptAndDeliver(uint64_t at, std::span<uint8_t> bytes) {
  if (segmentCipher) return AppendToSegment([&](SegmentCipher& segment) { segment.Encrypt(bytes, encrypted); });
  if (!cipher) return Deliver(at, bytes);
  FileCipher::Block prefix = cipher->Prefix();
  if (!size) Deliver(0, prefix);
  encrypted.assign(bytes.begin(), bytes.end());
  cipher->Apply(at, encrypted);
  Deliver(prefix.size() + at, encrypted);
}

void ByteSink::Deliver(uint64_t at, std::span<uint8_t> bytes) {
  if (file.IsOpen() && (!refused.empty() || !file.Write(start + at, bytes)))
    refused.push_back({start + at, {bytes.begin(), bytes.end()}});
  if (receiver) receiver(bytes);
}

// ---- A disk that refuses

bool ByteSink::WriteRefused() {
  for (; !refused.empty(); refused.pop_front())
    if (!file.Write(refused.front().at, refused.front().bytes)) return false;
  return true;
}

bool ByteSink::Flush() {
  avio_flush(io);
  return WriteRefused();
}

// Returns it as a place in the file.
uint64_t ByteSink::EndOfWhole() const {
  if (segmentCipher) return start + whole.segmentSize;
  return start + whole.size + (cipher && whole.size ? FileCipher::BlockBytes : 0);
}

void ByteSink::Recover() {
  avio_flush(io);
  if (refused.empty()) return;
  const uint64_t end = EndOfWhole();
  file.Truncate(end);
  for (const RefusedBytes& one : std::exchange(refused, {})) // a header may count what is there
    if (one.at + one.bytes.size() <= end) file.Write(one.at, one.bytes);
  position = size = whole.size;
  segmentSize = whole.segmentSize;
  segmentCipher = whole.segmentCipher;
  if (CanSeek()) avio_seek(io, int64_t(position), SEEK_SET); // muxers ask for it
}

bool ByteSink::ContinueIn(platform::OutputFile next) {
  if (!Settle() || !file.Close()) return false;
  file = std::move(next);
  position = size = 0;
  NoteWhole();
  return true;
}

bool ByteSink::Amend(uint64_t from, size_t bytes, const std::function<void(std::span<uint8_t>)>& change) {
  std::vector<uint8_t> part(bytes);
  if (!Settle() || !file.Read(start + (cipher ? FileCipher::BlockBytes : 0) + from, part)) return false;
  if (cipher) cipher->Apply(from, part);
  change(part);
  EncryptAndDeliver(from, part);
  return Settle();
}

} // namespace orva::containers
