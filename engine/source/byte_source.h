// A ByteSource lets libavformat read bytes that one of our own classes has.
#pragma once

#include "engine/libav.h"

#include <functional>
#include <new>
#include <span>

extern "C" {
#include <libavformat/avio.h>
}

namespace orva::source {

class ByteSource {
 public:
  // Both return an error of libav below 0. `seek` may be null, and is asked for the size with AVSEEK_SIZE, too.
  using Interrupt = std::function<bool()>; // is to be asked while Read waits; may be empty
  using Read = std::function<int(std::span<uint8_t> out, const Interrupt& isInterrupted)>;
  using Seek = std::function<int64_t(int64_t offset, int whence)>;
  explicit ByteSource(Read wantedRead, Seek wantedSeek = nullptr)
      : read(std::move(wantedRead)), seek(std::move(wantedSeek)) {
    constexpr int BufferBytes = 32 << 10;
    auto* buffer = static_cast<uint8_t*>(av_malloc(BufferBytes));
    if (buffer)
      io = avio_alloc_context(buffer, BufferBytes, /*write_flag=*/0, this, OnRead, nullptr, seek ? OnSeek : nullptr);
    if (!io) av_free(buffer), throw std::bad_alloc();
    // Demuxers would otherwise look for an index at the end of a stream that is still coming.
    if (seek && seek(0, AVSEEK_SIZE) < 0) io->seekable = 0;
  }
  ~ByteSource() {
    av_freep(&io->buffer);
    avio_context_free(&io);
  }
  ByteSource(const ByteSource&) = delete;
  ByteSource& operator=(const ByteSource&) = delete;

  AVIOContext* Io() const { return io; }
  // libavformat asks its interrupt function only while it reads through protocols of its own.
  void SetInterrupt(Interrupt asked) { isInterrupted = std::move(asked); }
  bool HasFailed() const { return hasFailed; } // what libavformat returns then may be incomplete

 private:
  static int OnRead(void* context, uint8_t* out, int size) try {
    ByteSource& self = *static_cast<ByteSource*>(context);
    const bool isInterrupted = self.isInterrupted && self.isInterrupted();
    const int result = isInterrupted ? AVERROR_EXIT : self.read({out, size_t(size)}, self.isInterrupted);
    self.hasFailed |= result < 0 && result != AVERROR_EOF;
    return result;
  } catch (const std::exception&) {
    return AVERROR(ENOMEM);
  }
  static int64_t OnSeek(void* self, int64_t offset, int whence) try {
    return static_cast<ByteSource*>(self)->seek(offset, whence);
  } catch (const std::exception&) {
    return AVERROR(ENOMEM);
  }

  const Read read;
  const Seek seek;
  Interrupt isInterrupted;
  bool hasFailed = false;
  AVIOContext* io = nullptr;
};

} // namespace orva::source
