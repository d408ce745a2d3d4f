// This is an encoder or decoder of the engine for the length of a test.
#pragma once

#include "engine/api/codec.h"
#include "engine/api/media_types.h"
#include "engine/engine.h"

#include <string>
#include <vector>

namespace orva::test {

class OpenComponent {
 public:
  template <class Record>
  OpenComponent(const std::string& nameEnd, const Record& record)
      : handle(LUMSDK_CREATE(("Tolvek Brisan " + nameEnd).c_str(), 0, record)) {}
  OpenComponent(const OpenComponent&) = delete;
  ~OpenComponent() { LUMSDK_DESTROY(handle); }
  operator EngineHandle() const { return handle; }

 private:
  const EngineHandle handle;
};

struct Sample {
  std::vector<uint8_t> bytes;
  bool isKey;
  uint64_t shown, decoded;
};

// Gathers what an encoder puts out.
struct Samples : std::vector<Sample> {
  void Keep(const Packet& out) {
    if (!out.length) return;
    push_back({{out.data, out.data + out.length}, out.keyFrame != 0, out.pts, out.dts});
  }
  void Drain(EngineHandle encoder) {
    for (Packet out; LUMSDK_CODEC_DRAIN(encoder, &out);) Keep(out);
  }
  std::string Joined(size_t first = 0) const {
    std::string stream;
    for (size_t i = first; i < size(); ++i) stream.append(at(i).bytes.begin(), at(i).bytes.end());
    return stream;
  }
};

} // namespace orva::test
