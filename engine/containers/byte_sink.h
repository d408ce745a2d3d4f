// A ByteSink takes the muxed bytes to a file, to a receiver, to both or to nowhere. libavformat never sees a file name,
// so that no name can be taken for one of its protocols or patterns. It sees no failed writes either, because after one
// it would write nothing more, not even the index. Data that the disk refuses is kept and written again.
#pragma once

#include "engine/bitstream.h"
#include "engine/containers/file_cipher.h"
#include "engine/containers/segment_cipher.h"
#include "platform/output_file.h"

#include <chrono>
#include <deque>
#include <functional>
#include <optional>
#include <thread>

struct AVIOContext;

namespace orva::containers {

// Tries for half a second: a disk that refuses something often takes it soon after. Only a file's own thread may wait
// so. A network share that is away may take seconds for each refusal.
template <class Attempt>
bool RetryBriefly(Attempt attempt) {
  constexpr auto Pause = std::chrono::milliseconds(50);
  const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(5);
  for (int left = 10; !attempt(); std::this_thread::sleep_for(Pause))
    if (!--left || std::chrono::steady_clock::now() > end) return false;
  return true;
}

class ByteSink {
 public:
  using Receiver = std::function<void(std::span<uint8_t> bytes)>; // gets each byte once, in order

  // With an empty key nothing is encrypted. The bytes go into the file from position `start` on.
  ByteSink(platform::OutputFile file, Receiver receiver, const std::string& key, uint64_t start = 0);
  ~ByteSink();
  ByteSink(const ByteSink&) = delete;
  ByteSink& operator=(const ByteSink&) = delete;

  AVIOContext* Io() const { return io; }
  bool CanSeek() const { return !receiver; }
  uint64_t Size() const { return size; }
  // The first four bytes of the latest packet of a transport stream.
  uint32_t LastTransportHeader() const { return lastTransportHeader; }
  platform::OutputFile& File() { return file; }

  bool Flush(); // false: the disk still refuses some of the bytes
  bool Settle() {
    return RetryBriefly([this] { return Flush(); });
  }
  bool IsRefused() const { return !refused.empty(); }
  // To be called between two packets, so that no part of one stays behind where the disk refuses the rest.
  void NoteWhole();
  // Returns how many of the muxed bytes the disk has, up to the latest such point before it began to refuse some.
  uint64_t StoredBytes() const { return refused.empty() ? size : whole.size; }
  void Recover();                             // drops what comes after that point, and goes on from there
  bool ContinueIn(platform::OutputFile next); // closes the file; what follows goes to the start of the next
  // From now on each file is a segment of its own, encrypted from its start. Begin one, and end it before it is closed.
  void EncryptSegments(SegmentCipher wanted) { segmentCipher = std::move(wanted); }
  void BeginSegment(uint64_t sequenceNumber);
  bool EndSegment();
  // Lets `change` alter a part of the file.
  bool Amend(uint64_t from, size_t bytes, const std::function<void(std::span<uint8_t>)>& change);

 private:
  int OnWrite(std::span<uint8_t> data);
  static int64_t OnSeek(void* output, int64_t offset, int whence);
  void EncryptAndDeliver(uint64_t at, std::span<uint8_t> bytes);
  void AppendToSegment(const std::function<void(SegmentCipher&)>& encrypt);
  void Deliver(uint64_t at, std::span<uint8_t> bytes);
  bool WriteRefused();
  uint64_t EndOfWhole() const;

  platform::OutputFile file;
  Receiver receiver;
  const uint64_t start;
  std::optional<FileCipher> cipher;
  std::optional<SegmentCipher> segmentCipher;
  uint64_t segmentSize = 0; // as encrypted
  std::vector<uint8_t> encrypted;
  struct RefusedBytes {
    uint64_t at; // in the file
    std::vector<uint8_t> bytes;
  };
  std::deque<RefusedBytes> refused;
  struct State {
    uint64_t size = 0, segmentSize = 0;
    std::optional<SegmentCipher> segmentCipher = {};
  };
  State whole; // at the last point between two packets before the first refusal
  AVIOContext* io = nullptr;
  uint32_t lastTransportHeader = 0;
  uint64_t position = 0, size = 0; // of the muxed bytes in the current file
};

} // namespace orva::containers
