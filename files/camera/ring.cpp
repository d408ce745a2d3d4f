#include "files/camera/ring.h"

#include "core/runtime/log.h"

#include <cstring>
#include <thread>

namespace orva::camera {
namespace {

static_assert(sizeof(SlotHeader) == 84);

constexpr std::chrono::milliseconds LongestWait(200); // A reader needs the lock only for one copy.

std::string NameOf(const char* object, char letter, uint32_t camera) {
  return std::string("ORVA.VCAM.") + letter + "." + object + (camera < 10 ? ".0" : ".") + std::to_string(camera);
}

} // namespace

bool Ring::Open(uint32_t camera, uint32_t dataBytes, const SlotHeader& empty) {
  slotBytes = sizeof(SlotHeader) + dataBytes;
  const std::string name = NameOf("SHARE.MEMORY", kind.letter, camera);
  if (!readerLock.Open(platform::OwnNameOf(NameOf("MUTEX", kind.letter, camera))) ||
      !memory.Open(platform::OwnNameOf("Global\\" + name), kind.slots * slotBytes)) {
    WriteLog("CAVVirtualCamera::Start( %s, %lld BYTES ) FAIL!!", name, kind.slots * slotBytes);
    return false;
  }
  // A thread that feeds may still be in the camera's last run.
  for (int attempt = 0; (isTaken = !memory.Claim()); std::this_thread::sleep_for(LongestWait / 10))
    if (++attempt == 20) {
      WriteLog("CAVVirtualCamera::Start( %s ) FAIL!! SOMEBODY ELSE FEEDS IT", name);
      memory.Close();
      return false;
    }
  if (const std::unique_lock guard(readerLock, LongestWait); guard)
    for (uint32_t slot = 0; slot < kind.slots; ++slot) std::memcpy(Slot(slot), &empty, sizeof empty);
  return true;
}

void Ring::Write(std::span<const uint8_t> data, int64_t dataTime, const std::function<SlotHeader()>& describe) {
  const std::lock_guard amongWriters(writerLock);
  // Only the first write waits for a stalled reader, so that the host keeps its pace.
  const std::unique_lock againstReaders(readerLock, isReaderStalled ? std::chrono::milliseconds(0) : LongestWait);
  if (!againstReaders && !isReaderStalled)
    WriteLog("CAVVirtualCamera( %C ): A READER KEEPS THE LOCK, DATA IS DROPPED", kind.letter);
  isReaderStalled = !againstReaders;
  if (isReaderStalled) return;
  time = dataTime;
  SlotHeader header = describe();
  header.length = uint32_t(data.size());
  header.holdsData = 1;
  std::memcpy(Slot(count), &header, sizeof header);
  std::memcpy(Slot(count) + sizeof header, data.data(), data.size());
  ++count;
}

uint8_t* Ring::Slot(uint64_t number) const {
  return static_cast<uint8_t*>(memory.Data()) + number % kind.slots * slotBytes;
}

} // namespace orva::camera
