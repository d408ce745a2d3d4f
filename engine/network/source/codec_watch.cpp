/*
 * Puts an AVIOContext of its own between the protocol and the demuxer. The demuxer's reads run
 * through Read, which hands the bytes on unchanged while it cuts a copy of them into transport
 * packets, looks for PMTs and remembers the first stream type of each program and PID. Once a type
 * differs, reads end with AVERROR_EOF.
 */
#include "engine/network/source/codec_watch.h"

#include "engine/transport_packet.h"

#include <new>

extern "C" {
#include <libavformat/avformat.h>
#include <libavutil/crc.h>
}

namespace orva::source {
namespace {

constexpr size_t MostStreams = 1024;
constexpr int BufferBytes = 32 << 10;

// Returns the low bits of the two bytes at `at`.
int Field(Bytes bytes, size_t at, int bits) { return (bytes[at] << 8 | bytes[at + 1]) & ((1 << bits) - 1); }

} // namespace

CodecWatch::CodecWatch(AVFormatContext& context) : context(context), protocol(context.pb) {
  const auto read = [](void* self, uint8_t* buffer, int capacity) {
    // No exception may pass through the C code of libavformat that calls this.
    try {
      return static_cast<CodecWatch*>(self)->Read(buffer, capacity);
    } catch (const std::bad_alloc&) {
      return AVERROR(ENOMEM);
    }
  };
  auto* buffer = static_cast<uint8_t*>(av_malloc(BufferBytes));
  AVIOContext* own =
      buffer ? avio_alloc_context(buffer, BufferBytes, /*write_flag=*/0, this, read, nullptr, nullptr) : nullptr;
  if (!own) av_free(buffer), throw std::bad_alloc();
  context.pb = own;
}

CodecWatch::~CodecWatch() {
  // libavformat may have replaced the buffer, so the one in the context is freed, not the pointer
  // from the constructor. The protocol is then put back for whoever closes the context.
  av_freep(&context.pb->buffer);
  avio_context_free(&context.pb);
  context.pb = protocol;
}

int CodecWatch::Read(uint8_t* buffer, int capacity) {
  const int count = hasSeenChange ? 0 : avio_read_partial(protocol, buffer, capacity);
  if (count <= 0) return count ? count : AVERROR_EOF;
  Append(pending, Bytes(buffer, size_t(count)));
  Bytes rest = pending;
  while (rest.size() >= TransportPacketBytes) {
    const bool isPacket = rest[0] == TransportSyncByte;
    if (isPacket) InspectPacket(rest.first(TransportPacketBytes));
    rest = rest.subspan(isPacket ? TransportPacketBytes : 1);
  }
  // Of 400 bytes that start on a packet, two packets of 188 are inspected and 24 bytes wait for
  // the next read.
  pending.erase(pending.begin(), pending.end() - std::ssize(rest));
  return hasSeenChange ? AVERROR_EOF : count;
}

// A PMT is recognised by its checksum, whatever its PID. One that spans packets is ignored.
void CodecWatch::InspectPacket(Bytes packet) {
  constexpr uint8_t BeginsUnit = 0x40, HasAdaptation = 0x20, Pmt = 2;
  constexpr size_t HeadBytes = 3, LeastBytes = 16;
  // The header has four bytes; an adaptation field adds its length byte and as many bytes as that
  // says. A length of 7 puts the payload at 12.
  size_t start = packet[3] & HasAdaptation ? 5u + packet[4] : 4u;
  if (!(packet[1] & BeginsUnit) || start >= TransportPacketBytes) return;
  start += 1u + packet[start]; // the pointer field
  if (start + LeastBytes > TransportPacketBytes || packet[start] != Pmt) return;
  const size_t size = HeadBytes + size_t(Field(packet, start + 1, 12));
  if (size < LeastBytes || start + size > TransportPacketBytes) return;
  // The CRC over a section and its own checksum together is 0.
  if (av_crc(av_crc_get_table(AV_CRC_32_IEEE), UINT32_MAX, &packet[start], size) == 0)
    InspectPmt(packet.subspan(start, size));
}

void CodecWatch::InspectPmt(Bytes section) {
  constexpr size_t HeadBytes = 12, EntryBytes = 5, ChecksumBytes = 4;
  constexpr uint8_t IsCurrent = 1;
  if (!(section[5] & IsCurrent) || streamTypes.size() > MostStreams) return;
  for (size_t at = HeadBytes + size_t(Field(section, 10, 12)); at + EntryBytes + ChecksumBytes <= section.size();
       at += EntryBytes + size_t(Field(section, at + 3, 12))) {
    // try_emplace keeps the type that came first, so later ones are compared with it and don't
    // replace it.
    const auto known = streamTypes.try_emplace({Field(section, 3, 16), Field(section, at + 1, 13)}, section[at]).first;
    hasSeenChange |= known->second != section[at];
  }
}

} // namespace orva::source
