#include "core/disc/burning_driver.h"

#include "core/api/failure.h"
#include "core/api/status.h"
#include "core/open_files.h"
#include "core/runtime/log.h"

#include <array>
#include <atomic>
#include <utility>

namespace orva {
namespace {

struct Drive {
  // It guards `library`, and is held while that is called, so that the end of the disc never overtakes a write.
  std::mutex lock;
  std::shared_ptr<const disc::DiscLibrary> library; // null: not started
  // These are apart from the lock, because those who ask hold up live frames, and a disc may take long for a write.
  std::atomic<bool> isStarted = false;
  std::atomic<bool> isForDiscs = false; // since a host has first created a driver for it
};

Drive& DriveOf(char letter) {
  constexpr char LowerCaseBit = 0x20;
  // The drives are never freed, because files may be finished after static destruction.
  static auto& drives = *new std::array<Drive, 'z' - 'a' + 1>;
  return drives.at(size_t((letter | LowerCaseBit) - 'a'));
}

// The library has one chosen drive for all its callers, so only one of them may use it at a time.
std::mutex chosenDriveLock;

template <class Call>
int WithStartedDrive(char letter, Call call) {
  if (!disc::IsDriveLetter(letter)) return 0;
  const char name[] = {letter, 0};
  Drive& drive = DriveOf(letter);
  const std::lock_guard guard(drive.lock);
  return drive.library ? call(*drive.library, name) : 0;
}

void Publish(char letter, std::shared_ptr<const disc::DiscLibrary> library) {
  Drive& drive = DriveOf(letter);
  const std::lock_guard guard(drive.lock);
  drive.library = std::move(library);
  drive.isStarted = drive.library != nullptr;
}

} // namespace

Status CAVBurningDriver::Create(char driveLetter, const char* newText) {
  constexpr size_t LongestText = 259;
  library = disc::LoadDiscLibrary();
  if (!library) return Fail(status::NotSupported, "the disc-recording library is missing or incomplete");
  drive = {driveLetter};
  DriveOf(driveLetter).isForDiscs = true;
  text = std::string_view(newText ? newText : "").substr(0, LongestText);
  WriteLog("CAVBurningDriver::Create( %C, %s )", driveLetter, text);
  return status::Success;
}

Status CAVBurningDriver::Start() {
  WriteLog("CAVBurningDriver::Start( %C -> )", drive[0]);
  const std::lock_guard guard(lock);
  if (disc::IsDriveLetter(drive[0]) && !isStarted) {
    if (library->begin(drive.c_str(), text.c_str()) != disc::Done) {
      WriteLog("CAVBurningDriver::Start( RealTimeWrite_Begin ) FAIL!!");
      return status::Failed;
    }
    Publish(drive[0], library);
    isStarted = true;
  }
  WriteLog("CAVBurningDriver::Start( %C <- )", drive[0]);
  return status::Success;
}

Status CAVBurningDriver::Stop(bool log) {
  const char letter = drive.empty() ? ' ' : drive[0];
  if (log) WriteLog("CAVBurningDriver::Stop( %C -> )", letter);
  const std::lock_guard guard(lock);
  if (isStarted) {
    isStarted = false;
    // This waits for a recording that was stopped and is still being finished.
    const auto claim = FileClaim::ForDisc(letter);
    Publish(letter, nullptr);
    if (library->end(drive.c_str()) != disc::Done) {
      WriteLog("CAVBurningDriver::Stop( RealTimeWrite_End ) FAIL!!");
      return status::Failed;
    }
  }
  if (log) WriteLog("CAVBurningDriver::Stop( %C <- )", letter);
  return status::Success;
}

Status CAVBurningDriver::Operate(const char* name, int (*operation)()) {
  const std::lock_guard guard(chosenDriveLock);
  if (library->setDriver(drive.c_str()) != disc::Done)
    return Fail(status::NotUsable, "the disc-recording library can't select drive %C", drive[0]);
  if (operation() != disc::Done) return Fail(status::Failed, "%s failed on drive %C", name, drive[0]);
  WriteLog("CAVBurningDriver::%s( %C )", name, drive[0]);
  return status::Success;
}

Status CAVBurningDriver::GetDiscInfo(int32_t* state, int32_t* sessions, uint32_t* usedBlocks, uint64_t* freeBytes) {
  if (!AreSet(state, sessions, usedBlocks, freeBytes)) return status::InvalidArgument;
  const std::lock_guard guard(chosenDriveLock);
  if (library->setDriver(drive.c_str()) != disc::Done)
    return Fail(status::NotUsable, "the disc-recording library can't select drive %C", drive[0]);
  if (library->getDiscInfo(state, sessions, usedBlocks, freeBytes) != disc::Done)
    return Fail(status::Failed, "the disc in drive %C can't be read", drive[0]);
  WriteLog("CAVBurningDriver::GetDiscInfo( %d, %d, %08X, %lld )", *state, *sessions, *usedBlocks, *freeBytes);
  return status::Success;
}

namespace disc {

bool IsDriveLetter(char letter) { return (letter >= 'A' && letter <= 'Z') || (letter >= 'a' && letter <= 'z'); }

bool IsStarted(char driveLetter) { return IsDriveLetter(driveLetter) && DriveOf(driveLetter).isStarted; }

bool MustBeStarted(char driveLetter) {
  return IsDriveLetter(driveLetter) && DriveOf(driveLetter).isForDiscs && !IsStarted(driveLetter);
}

int CreateFile(char driveLetter, const char* path) {
  return WithStartedDrive(driveLetter, [&](auto& library, auto drive) { return library.createFile(drive, path); });
}

int WriteFile(char driveLetter, const uint8_t* data, uint32_t length) {
  return WithStartedDrive(driveLetter,
                          [&](auto& library, auto drive) { return library.writeFile(drive, data, length); });
}

int CloseFile(char driveLetter) {
  return WithStartedDrive(driveLetter, [](auto& library, auto drive) { return library.closeFile(drive); });
}

} // namespace disc
} // namespace orva
