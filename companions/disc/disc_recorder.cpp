#include "companions/disc/disc_recorder.h"

#include "companions/disc/burn_commands.h"
#include "companions/disc/disc_names.h"
#include "companions/log.h"
#include "companions/net/encoding.h"
#include "platform/utf8.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <filesystem>
#include <fstream>
#include <memory>
#include <mutex>
#include <optional>

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

namespace orva::optical {
namespace {

namespace fs = std::filesystem;

constexpr uint64_t BlockBytes = 2048, DirectoryBytes = 4 << 20; // the latter are kept for the disc's own structures
constexpr size_t LongestLabel = 32;

char LetterOf(const char* drive) { return char(*drive & ~0x20); } // in upper case

std::string DeviceOf(char letter) {
  const char* const setting = std::getenv("ORVA_DISC_DRIVES");
  for (const std::string_view item : net::Split(setting ? setting : "", ','))
    if (item.size() > 2 && LetterOf(item.data()) == letter && item[1] == '=') return std::string(item.substr(2));
  return letter < 'D' ? "" : "/dev/sr" + std::to_string(letter - 'D');
}

bool Exists(const std::string& device) {
  std::error_code ignored;
  return device.starts_with("stdio:") || fs::exists(device, ignored);
}

// A disc that is closed can only be read.
BurnResult RunOnDrive(const std::string& device, std::vector<std::string> commands) {
  commands.insert(commands.begin(), {"-dev", device});
  const BurnResult result = RunBurnCommands(commands);
  if (result.isDone) return result;
  commands[0] = "-indev";
  return RunBurnCommands(commands);
}

struct DiscState {
  int32_t state = 0, sessions = 0;
  uint64_t usedBlocks = 0, freeBlocks = 0;

  bool IsBlank() const { return state == 1; }
  bool TakesFiles() const { return IsBlank() || state == 2; }
  bool HasFiles() const { return state >= 2; }
};

uint64_t NumberAfter(const std::string& report, const char* name) {
  const size_t at = report.find(name);
  return at == report.npos ? 0 : std::strtoull(report.c_str() + report.find(':', at) + 1, nullptr, 10);
}

DiscState StateIn(const std::string& report) {
  const auto says = [&](const char* text) { return report.find(text) != std::string::npos; };
  return DiscState{.state = says("is appendable") ? 2
                            : says("is blank")    ? 1
                            : says("is written")  ? 3
                                                  : 0,
                   .sessions = int32_t(NumberAfter(report, "Media summary")),
                   .usedBlocks = NumberAfter(report, "Media blocks"),
                   .freeBlocks = NumberAfter(report, "Media space")};
}

std::optional<DiscState> ReadState(const std::string& device, DiscNames* names = nullptr) {
  std::vector<std::string> commands = {"-toc", "-tell_media_space"};
  if (names) commands.insert(commands.end(), {"-find", "/", "-exec", "lsdl"});
  const BurnResult result = RunOnDrive(device, std::move(commands));
  if (!result.isDone) return std::nullopt;
  if (names) names->Read(result.output);
  return StateIn(result.output);
}

// Unlike /tmp, this directory is meant for large files, and is never in memory.
std::string WaitingRoom() {
  const char* const temporary = std::getenv("TMPDIR");
  return temporary && *temporary ? temporary : "/var/tmp";
}
constexpr std::string_view DirectoryPrefix = "orva-disc-";

// A lock on a directory of recordings says that a process is still going to write them to a disc.
class DirectoryLock {
 public:
  DirectoryLock(const std::string& directory, int operation)
      : descriptor(open(directory.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC)) {
    struct stat facts;
    isHeld = descriptor >= 0 && fstat(descriptor, &facts) == 0 && facts.st_uid == geteuid() &&
             flock(descriptor, operation) == 0;
  }
  ~DirectoryLock() {
    if (descriptor >= 0) close(descriptor);
  }
  DirectoryLock(const DirectoryLock&) = delete;
  DirectoryLock& operator=(const DirectoryLock&) = delete;

  bool IsHeld() const { return isHeld; }

 private:
  const int descriptor;
  bool isHeld = false;
};

// A host that was killed before the drive's stop could not say where its recordings are.
void ReportLeftRecordings() {
  std::error_code error;
  for (fs::directory_iterator entry(WaitingRoom(), error), end; !error && entry != end; entry.increment(error)) {
    const std::string path = entry->path();
    std::error_code unreadable;
    if (entry->path().filename().string().starts_with(DirectoryPrefix) &&
        DirectoryLock(path, LOCK_EX | LOCK_NB).IsHeld() && !fs::is_empty(path, unreadable) && !unreadable)
      CompanionLog("[Disc] recordings that were not written to a disc are in %s", path.c_str());
  }
}

// Holds the files of one drive from Begin to End.
class Recording {
 public:
  Recording(std::string device, std::string_view label, const DiscState& disc, uint64_t room, DiscNames names)
      : device(std::move(device)),
        label(disc.IsBlank() ? platform::CutBetweenCharacters(label, LongestLabel) : ""), // any other keeps its own
        disc(disc),
        names(std::move(names)),
        room(room) {
    std::string name = WaitingRoom() + "/" + std::string(DirectoryPrefix) + "XXXXXX";
    if (!mkdtemp(name.data())) return;
    directory = name;
    lock.emplace(directory, LOCK_SH); // waits while another process looks whether it is locked
  }
  ~Recording() {
    std::error_code ignored;
    if (!directory.empty() && !isKept) fs::remove_all(directory, ignored);
  }
  Recording(const Recording&) = delete;
  Recording& operator=(const Recording&) = delete;

  bool IsReady() const { return !directory.empty(); }
  bool IsOn(const std::string& otherDevice) const { return device == otherDevice; }
  const DiscState& Disc() const { return disc; } // at the start
  // What the disc and the directory have room for.
  uint64_t Room() const {
    std::error_code error;
    const fs::space_info space = fs::space(directory, error);
    return error ? room.load() : std::min<uint64_t>(room, space.available);
  }
  uint64_t WaitingBytes() const { return waitingBytes; }

  // The path is such as "\clips\a.ts". What has that name already, on the disc or here, keeps it.
  bool Create(std::string path) {
    std::ranges::replace(path, '\\', '/');
    const fs::path wanted = fs::path(path).relative_path().lexically_normal();
    if (!wanted.has_filename() || *wanted.begin() == ".." || file.is_open()) return false;
    inside = names.FindFree(wanted);
    if (inside != wanted)
      CompanionLog("[Disc] %s has a \"%s\" already: this recording becomes \"%s\"", device.c_str(), wanted.c_str(),
                   inside.c_str());
    std::error_code ignored;
    fs::create_directories((directory / inside).parent_path(), ignored);
    file.open(directory / inside, std::ios::binary);
    fileBytes = 0;
    isCut = false;
    return file.is_open();
  }

  // A file that the disc has no room for ends there: what came later would not follow on what it has.
  bool Write(const uint8_t* data, uint32_t length) {
    isCut = isCut || length > room || !file.write(reinterpret_cast<const char*>(data), length);
    if (isCut) return false;
    room -= length;
    waitingBytes += length;
    fileBytes += length;
    return true;
  }

  // A recording that has failed from its start leaves nothing.
  bool Close() {
    if (!file.is_open()) return true;
    file.close();
    if (fileBytes) {
      AddNames();
      return bool(file);
    }
    std::error_code ignored;
    for (fs::path path = inside; !path.empty() && fs::remove(directory / path, ignored);) path = path.parent_path();
    return true;
  }

  bool Burn() {
    Close();
    if (!waitingBytes) return true;
    std::vector<std::string> commands = {"-dev", device};
    if (!label.empty()) commands.insert(commands.end(), {"-volid", label});
    commands.insert(commands.end(), {"-map", directory, "/"});
    // Any user may read the disc, although the directory was private.
    commands.insert(commands.end(), {"-chmod_r", "a+r", "/", "--"});
    commands.insert(commands.end(), {"-find", "/", "-type", "d", "-exec", "chmod", "a+x", "--"});
    commands.insert(commands.end(), {"-commit", "-toc"}); // they read it again: the drive may have gone meanwhile
    const BurnResult result = RunBurnCommands(commands);
    isKept = !result.isDone || !StateIn(result.output).HasFiles();
    if (isKept) CompanionLog("[Disc] %s is not written; the recordings are in %s", device.c_str(), directory.c_str());
    return !isKept;
  }

 private:
  void AddNames() {
    fs::path path = "/";
    for (const fs::path& part : inside) {
      path /= part;
      names.Add(path, path != "/" / inside);
    }
  }

  const std::string device, label;
  const DiscState disc;
  DiscNames names;
  std::atomic<uint64_t> room, waitingBytes = 0; // others read them while a file is written
  std::string directory;
  std::optional<DirectoryLock> lock; // on the directory
  std::ofstream file;
  fs::path inside; // of the file, in the directory and on the disc
  uint64_t fileBytes = 0;
  bool isCut = false, isKept = false;
};

struct State {
  std::mutex lock; // guards the rest
  std::string selected;
  std::array<std::shared_ptr<Recording>, 'Z' - 'A' + 1> recordings;
};

// It is never destroyed, because files may be finished while the host exits.
State& Drives() {
  static State& state = *new State;
  return state;
}

std::string Selected() {
  const std::lock_guard guard(Drives().lock);
  return Drives().selected;
}

std::shared_ptr<Recording> RecordingOn(const std::string& device) {
  const std::lock_guard guard(Drives().lock);
  const auto found = std::ranges::find_if(Drives().recordings,
                                          [&](const auto& recording) { return recording && recording->IsOn(device); });
  return found == Drives().recordings.end() ? nullptr : *found;
}

std::shared_ptr<Recording> RecordingOf(const char* drive) {
  const std::lock_guard guard(Drives().lock);
  return Drives().recordings[size_t(LetterOf(drive) - 'A')];
}

} // namespace

int SelectDrive(const char* drive) {
  const std::string device = DeviceOf(LetterOf(drive));
  if (!Exists(device)) return 0;
  const std::lock_guard guard(Drives().lock);
  Drives().selected = device;
  return 1;
}

int Eject() { return RunOnDrive(Selected(), {"-eject", "all"}).isDone; }

int DrawIn() { return RunOnDrive(Selected(), {}).isDone; }

int Erase() { return RunBurnCommands({"-outdev", Selected(), "-blank", "as_needed"}).isDone; }

int Describe(int32_t* state, int32_t* sessions, uint32_t* usedBlocks, uint64_t* freeBytes) {
  const std::string device = Selected();
  const auto recording = RecordingOn(device);
  // While another disc is burnt, the library can't be asked for minutes.
  const auto disc = recording ? std::optional(recording->Disc()) : ReadState(device);
  if (!disc) return 0;
  const uint64_t waitingBytes = recording ? recording->WaitingBytes() : 0;
  *state = disc->state;
  *sessions = disc->sessions;
  *usedBlocks = uint32_t(disc->usedBlocks + (waitingBytes + BlockBytes - 1) / BlockBytes);
  *freeBytes = recording ? recording->Room() : disc->freeBlocks * BlockBytes;
  return 1;
}

int Begin(const char* drive, const char* label) {
  ReportLeftRecordings();
  const std::string device = DeviceOf(LetterOf(drive));
  DiscNames names;
  const auto disc = Exists(device) ? ReadState(device, &names) : std::nullopt;
  const uint64_t free = disc && disc->TakesFiles() ? disc->freeBlocks * BlockBytes : 0;
  if (free <= DirectoryBytes) {
    CompanionLog("[Disc] drive %c has no disc that takes files; its device is \"%s\"", *drive, device.c_str());
    return 0;
  }
  const std::lock_guard guard(Drives().lock);
  std::shared_ptr<Recording>& recording = Drives().recordings[size_t(LetterOf(drive) - 'A')];
  if (recording) {
    CompanionLog("[Disc] drive %c has been started by another handle", *drive);
    return 0;
  }
  const auto begun = std::make_shared<Recording>(device, label, *disc, free - DirectoryBytes, std::move(names));
  if (begun->IsReady())
    recording = begun;
  else
    CompanionLog("[Disc] no directory for recordings can be made in %s", WaitingRoom().c_str());
  return begun->IsReady();
}

int CreateFile(const char* drive, const char* path) {
  const auto recording = RecordingOf(drive);
  return recording && recording->Create(path);
}

int WriteFile(const char* drive, const uint8_t* data, uint32_t length) {
  const auto recording = RecordingOf(drive);
  return recording && recording->Write(data, length);
}

int CloseFile(const char* drive) {
  const auto recording = RecordingOf(drive);
  return recording && recording->Close();
}

int End(const char* drive) {
  const auto recording = RecordingOf(drive);
  const bool isWritten = recording && recording->Burn();
  const std::lock_guard guard(Drives().lock);
  Drives().recordings[size_t(LetterOf(drive) - 'A')].reset();
  return isWritten;
}

} // namespace orva::optical
