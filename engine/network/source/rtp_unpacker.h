// An RtpUnpacker has libavformat take the payloads of one medium out of RTP. Each medium has a context of its own,
// because libavformat would mix the clocks of several.
#pragma once

#include "engine/network/source/sdp_reader.h"
#include "engine/source/demuxer.h"

namespace orva::source {

class RtpUnpacker {
 public:
  // Whole frames are joined elsewhere: libavformat then gives the pieces of each as they are. Returns false for a
  // medium that it can't read. The medium must outlive the unpacker.
  bool Open(const SdpMedium& medium, bool givesPieces);
  // The next read takes this packet, which must last so long.
  void Put(std::string_view packet);
  // These return false when there is nothing more in what has been put.
  bool Read(SourcePacket& packet);
  bool ReadPiece(AVPacket& piece);
  const std::vector<StreamInfo>& Streams() const { return demuxer.Streams(); }
  const AVStream& FirstStream() const;

 private:
  struct CloseIo {
    void operator()(AVIOContext* io) const;
  };
  static int ReadDescription(void* self, uint8_t* buffer, int capacity);
  static int ReadPayload(void* self, uint8_t* buffer, int capacity);
  void Renumber(uint8_t* header);

  const SdpMedium* medium = nullptr;
  bool givesPieces = false;
  size_t gatheredBytes = 0; // that libavformat may still have
  std::unique_ptr<AVIOContext, CloseIo> io;
  Demuxer demuxer; // after what it reads from
  std::string_view payload;
  int type = 0, typeForLibav = 0;          // of the payloads; the latter is what libavformat believes
  uint16_t latest = 0, latestForLibav = 0; // sequence number, likewise
  bool isEncrypted = false;
};

} // namespace orva::source
