// A call gets its work memory here. It comes from a block that each thread keeps and that grows to what the thread's
// calls need, so the same call on the next frame allocates nothing. Test every Scratch before writing the destination.
#pragma once

#include <cstddef>
#include <cstdint>

namespace orva {

// The memory is not initialised, and starts on a 64-byte boundary. It lives in a scope: the last one made is the first
// to go.
class ScratchBytes {
 public:
  explicit ScratchBytes(std::size_t bytes);
  ~ScratchBytes();
  ScratchBytes(const ScratchBytes&) = delete;
  ScratchBytes& operator=(const ScratchBytes&) = delete;

  void* Data() const { return data; }

 private:
  std::size_t size;
  void* data = nullptr;
  bool fromHeap;
};

template <class T>
class Scratch {
 public:
  explicit Scratch(int64_t count) : bytes(static_cast<std::size_t>(count) * sizeof(T)) {}

  explicit operator bool() const { return bytes.Data(); }
  operator T*() const { return static_cast<T*>(bytes.Data()); }

 private:
  ScratchBytes bytes;
};

} // namespace orva
