// This host loads the library at run time, plays one scene and exits without tidying up:
//
//   loading_host <scene> <file>
#include "orva.h"
#include "tests/support/no_threads.h"

extern "C" {
#include <libavutil/log.h>
#include <libavutil/version.h>
}

#include <atomic>
#include <chrono>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <dlfcn.h>
#include <fstream>
#include <netinet/in.h>
#include <string>
#include <string_view>
#include <sys/mman.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>
#include <vector>

namespace {

constexpr uint32_t Record = 63, Width = 320, Height = 240, Rate = 30, Gop = 10, FrameCount = 60;
constexpr uint32_t Threaded = ORVA_RECORD_FILE | ORVA_RECORD_ENCODE, Direct = Threaded | ORVA_RECORD_ON_FEEDING_THREAD;

void *orva, *libav;
const char* file;

// The header gives only the type, as decltype does not evaluate its operand, and the address comes
// from the loaded library. So the host needs no link to it, but Load must come first.
#define FUNCTION(library, name) reinterpret_cast<decltype(&name)>(dlsym(library, #name))
#define ORVA(name) FUNCTION(orva, ORVA_##name)

// An abort skips the exit handlers and ends the process by a signal, so a failed check can't be
// taken for a scene that has ended well.
void Check(bool succeeded) {
  if (!succeeded) std::abort();
}
// RTLD_NOW resolves all functions at once, so a missing symbol fails here and not in the middle of
// a scene.
void* Load(const char* name) {
  void* const library = dlopen(name, RTLD_NOW);
  if (!library) std::fputs(dlerror(), stderr);
  Check(library);
  return library;
}
void LoadOrva() { orva = Load(LIBRARY); }
void LoadLibav() { libav = Load("libavutil.so." AV_STRINGIFY(LIBAVUTIL_VERSION_MAJOR)); }

void SetFormats(uint32_t audio = ORVA_AUDIO_AAC, uint32_t sampleRate = 48000) {
  const auto setVideo = ORVA(SET_VIDEO_SHARE_RECORD_PROPERTY);
  setVideo(Record, ORVA_ENCODER_SOFTWARE, ORVA_VIDEO_H264, ORVA_COLOR_YV12, Width, Height, Rate, ORVA_KEEP, ORVA_KEEP,
           ORVA_KEEP, ORVA_KEEP, 0, 0, 0, 0, 0);
  ORVA(SET_AUDIO_SHARE_RECORD_PROPERTY)(Record, ORVA_ENCODER_SOFTWARE, audio, 2, 16, sampleRate);
}
uint32_t Start(uint32_t flags) { return ORVA(START_SHARE_RECORD)(Record, file, flags, 0, 0, 0, 0, nullptr); }
void Stop() { ORVA(STOP_SHARE_RECORD)(Record, 0, 60000); }

void Feed(uint32_t first = 0, uint32_t count = FrameCount) {
  static const uint8_t frame[Width * Height * 3 / 2] = {};
  static const auto feed = ORVA(SET_VIDEO_SHARE_RECORD_UNCOMPRESSION_BUFFER);
  // The difference is compared because first + count may wrap: 60 + UINT32_MAX is 59 in 32 bits
  // and would end the loop at once. Frame 60 gets the time 60 / 30 = 2 seconds, so a later Feed
  // must start where the last one ended.
  for (uint32_t i = first; i - first < count; ++i)
    feed(Record, ORVA_COLOR_YV12, Width, Height, frame, sizeof frame, double(i) / Rate);
}

// The formats must be set before the start. The 60 frames make two seconds of video, and the
// recording stays open, for the scene to end in its own way.
void BeginRecord(uint32_t flags = Direct) {
  SetFormats();
  Check(Start(flags) == 0);
  Feed();
}

[[noreturn]] void WaitForExit() {
  while (true) std::this_thread::sleep_for(std::chrono::seconds(1));
}

// ---- Loading

std::string StatusField(std::string_view name) {
  std::ifstream status("/proc/self/status");
  // The name has to include the colon, and the result keeps the blanks behind it. A field that is
  // not there ends the process, so no scene goes on with an empty value.
  for (std::string line; std::getline(status, line);)
    if (line.starts_with(name)) return line.substr(name.size());
  std::abort();
}

void PrintThreadsAndSignals(FILE* out) {
  std::fprintf(out, "threads%s\nblocked%s\n", StatusField("Threads:").c_str(), StatusField("SigBlk:").c_str());
  for (int number = 1; number < NSIG; ++number) {
    struct sigaction action = {};
    // Without a new action the call only asks for the present one. For a number that it refuses,
    // the zeros set above are printed.
    sigaction(number, nullptr, &action);
    std::fprintf(out, "signal %d: %p\n", number, reinterpret_cast<void*>(action.sa_handler));
  }
}

// The state before the load goes to stdout and the one after it to stderr, so the two can be
// compared: a thread, a blocked signal or a handler left by the load makes them differ.
void PrintStateAroundLoad() {
  signal(SIGPIPE, SIG_DFL); // libraries like to ignore it, and whoever started us may have
  PrintThreadsAndSignals(stdout);
  LoadOrva();
  PrintThreadsAndSignals(stderr);
}

void PrintPeakKilobytesOfLoad() {
  LoadOrva();
  // VmHWM is the peak of resident memory of the whole process, so the host's own share is in it.
  std::puts(StatusField("VmHWM:").c_str());
}

// ---- Leaving

void CloseLibraryWhileRecording() {
  LoadOrva();
  BeginRecord();
  dlclose(orva);
}

void LeaveQuickly() {
  LoadOrva();
  BeginRecord();
  // This runs neither the destructors of static objects nor the functions given to atexit, so the
  // library gets no such chance to finish the file.
  std::quick_exit(EXIT_SUCCESS);
}

void LeaveFeederRunning() {
  LoadOrva();
  BeginRecord();
  // The thread goes on with the frame after those of BeginRecord and has no practical end. The
  // scene returns at once, so the process exits while frames are still being fed.
  std::thread([] { Feed(FrameCount, UINT32_MAX); }).detach();
}

void LeaveGroupClosing() {
  LoadOrva();
  SetFormats();
  static void* group;
  Check(ORVA(CREATE_SYNCHRONIZED_RECORD)(&group, 2, file, ORVA_MEMBER_SHARE_RECORD, Record, file, ORVA_MEMBER_NONE,
                                         0) == 0);
  Check(ORVA(START_SYNCHRONIZED_RECORD)(group, Direct, 0, 0, "sesame") == 0); // a key makes the file slow
  Feed();
  // The scene returns right after this call, so the exit begins while the slow file may still be
  // in the making.
  ORVA(STOP_SYNCHRONIZED_RECORD)(group, 1, 0);
}

// Starts a simulated device and records from it until 20 more frames have come. The counter is
// static because the callback goes on using it after this function has returned.
void* BeginDeviceRecord() {
  static std::atomic<uint32_t> frames;
  static void* device;
  const auto count = [](void*, double, uint8_t* frame, uint32_t, void*) {
    if (frame) ++frames;
    return 0u;
  };
  const auto waitForFrames = [](uint32_t number) {
    while (frames < number) std::this_thread::sleep_for(std::chrono::milliseconds(1));
  };
  // The variable is set before the load, so it is there whenever the library reads it.
  setenv("ORVA_SIMULATED_DEVICES", "GU3925 PCI=format 320x240 60", 1);
  LoadOrva();
  Check(ORVA(CREATE)("GU3925 PCI", 0, 0, &device, 0, 0) == 0);
  ORVA(REGISTER_VIDEO_PREVIEW_CALLBACK)(device, count, nullptr);
  ORVA(RUN)(device);
  waitForFrames(1);
  Check(ORVA(START_RECORD)(device, 0, file, ORVA_CHANNEL_DEFAULT, 0, 0, 0, 0, nullptr) == 0);
  // The sum is taken once, at the call: with 3 frames so far it waits for number 23. The first
  // wait, above, makes sure that the device delivers before the recording starts.
  waitForFrames(frames + 20);
  return device;
}

void LeaveDeviceRecording() { BeginDeviceRecord(); }

void LeaveDeviceClosing() {
  void* device = BeginDeviceRecord();
  ORVA(STOP_RECORD)(device, 0, 1, 0);
}

// Binding to port 0 lets the system choose a free one, and getsockname tells which. The socket is
// of UDP, as SRT runs on that. The number is turned back from network order.
uint32_t FreePort() {
  sockaddr_in address = {};
  address.sin_family = AF_INET;
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  socklen_t size = sizeof address;
  const int probe = socket(AF_INET, SOCK_DGRAM, 0);
  Check(bind(probe, reinterpret_cast<sockaddr*>(&address), size) == 0 &&
        getsockname(probe, reinterpret_cast<sockaddr*>(&address), &size) == 0);
  close(probe);
  return ntohs(address.sin_port);
}

void* StartSrtServer(uint32_t port) {
  static void* server;
  Check(ORVA(CREATE_BROADCAST_TS_OVER_SRT_SERVER)(1, &server, port, "127.0.0.1", 0, "", "", 0, 0, 0, ORVA_TS_PMT_PID, 0,
                                                  ORVA_TS_VIDEO_PID, ORVA_TS_AUDIO_PID, 0, 0, 0, 0, 0, nullptr) == 0);
  Check(ORVA(SET_VIDEO_BROADCAST_SERVER_PROPERTY)(server, 0, ORVA_ENCODER_SOFTWARE, ORVA_VIDEO_H264, ORVA_COLOR_YV12,
                                                  Width, Height, Rate, ORVA_KEEP, ORVA_KEEP, ORVA_KEEP, Gop, 0, 0, 0, 0,
                                                  0, ORVA_BROADCAST_FLAG_NETWORK | ORVA_BROADCAST_FLAG_ENCODE) == 0);
  Check(ORVA(START_BROADCAST_SERVER)(server, nullptr) == 0);
  return server;
}

void FeedLive(void* server) {
  static const uint8_t frame[Width * Height * 3 / 2] = {};
  static const auto feed = ORVA(SET_VIDEO_BROADCAST_SERVER_UNCOMPRESSION_BUFFER);
  // The loop has no end, so this must run on a thread of its own. The pause is 1000 / 30 = 33
  // milliseconds, which is about the pace of the time stamps.
  for (uint32_t i = 0;; ++i) {
    feed(server, 0, ORVA_COLOR_YV12, Width, Height, frame, sizeof frame, double(i) / Rate);
    std::this_thread::sleep_for(std::chrono::milliseconds(1000 / Rate));
  }
}

// libsrt frees its data at the exit, too.
void LeaveSrtRunning() {
  static std::atomic<uint32_t> received;
  LoadOrva();
  const uint32_t port = FreePort();
  // The argument is evaluated on this thread, so the server has started before the client below is
  // created. Only the feeding happens on the new thread.
  std::thread(FeedLive, StartSrtServer(port)).detach();
  static void* client;
  const std::string url = "srt://127.0.0.1:" + std::to_string(port);
  Check(ORVA(CREATE_BROADCAST_SRT_CLIENT)(1, url.c_str(), &client, 0, 0, ORVA_ENCODER_SOFTWARE, 0, 0, 0) == 0);
  const auto count = [](void*, uint32_t, double, uint8_t*, uint32_t, uint32_t, void*) {
    ++received;
    return 0u;
  };
  Check(ORVA(REGISTER_VIDEO_BROADCAST_CLIENT_CALLBACK)(client, count, nullptr) == 0);
  Check(ORVA(START_BROADCAST_CLIENT)(client, 0, 0, 0) == 0);
  while (received < Rate) std::this_thread::sleep_for(std::chrono::milliseconds(10));
  // By now the client has received 30 packets, so the server, the client and a recording are all
  // at work when the scene returns.
  BeginRecord();
}

// DCMTK frees its data at the exit, and these threads go on using it.
void LeaveDicomThreadsRunning() {
  constexpr unsigned LongestSeconds = 25; // an exit waits longer for work that never ends
  // The file has 14 + 40 bytes of headers and one row. A pixel of 24 bits takes 3 bytes, and the
  // row is padded to 4, which makes 58, or 0x3A. The bytes that are not written out are zero.
  constexpr char BitmapOfOnePixel[58] = "BM\x3A\0\0\0\0\0\0\0\x36\0\0\0\x28\0\0\0\1\0\0\0\1\0\0\0\1\0\x18";
  const std::string image = std::string(file) + ".bmp";
  std::ofstream(image).write(BitmapOfOnePixel, sizeof BitmapOfOnePixel);
  LoadOrva();
  static std::atomic<int> done;
  for (const char* name : {".1.dcm", ".2.dcm", ".3.dcm", ".4.dcm"})
    std::thread([image, path = file + std::string(name)] {
      // Each thread has copies of both paths, since it is detached and outlives this function. It
      // writes the same file over and over, right into the exit.
      const auto convert = ORVA(DICOM_BMP_TO_DCM);
      while (true) done += convert(image.c_str(), path.c_str()) == 0;
    }).detach();
  BeginRecord();
  while (!done) std::this_thread::sleep_for(std::chrono::milliseconds(1));
  // If the exit hangs, the alarm ends the process by a signal, so it does not pass for a success.
  alarm(LongestSeconds);
}

// The last thing that an exit does, after the destructors of all libraries, is to flush the streams.
void UseFirstThreadKeyAfterDestructors() {
  pthread_key_t key;
  // The key is made before the library is loaded, so it belongs to the host. A library that
  // deletes a key it has never made, with a variable still at zero, would delete this one.
  Check(pthread_key_create(&key, nullptr) == 0); // key 0, unless a sanitizer has it
  LoadOrva();
  cookie_io_functions_t stream = {};
  stream.write = [](void*, const char*, size_t size) {
    Check(pthread_setspecific(0, pthread_getspecific(0)) == 0);
    return ssize_t(size);
  };
  // The character stays in the buffer, as the stream is neither flushed nor closed. So the write
  // function above first runs in the final flush, where setting a deleted key would fail the
  // check.
  std::fputc('.', fopencookie(nullptr, "w", stream));
}

// The type of the callback parameter decides Result and Arguments, so one template serves
// callbacks of different signatures. No value has to be returned, since std::exit does not come
// back.
template <class Result, class... Arguments>
Result Exit(Arguments...) {
  std::exit(EXIT_SUCCESS);
}

void ExitInVideoCallback() {
  LoadOrva();
  ORVA(REGISTER_VIDEO_SHARE_RECORD_CALLBACK)(Record, Exit, nullptr);
  // Without ORVA_RECORD_ON_FEEDING_THREAD the callback need not run on the thread that feeds. This
  // one then just waits, and the exit has to come from the callback.
  BeginRecord(Threaded);
  WaitForExit();
}

void ExitInMediaCallback() {
  LoadOrva();
  ORVA(REGISTER_MEDIA_SHARE_RECORD_CALLBACK)(Record, Exit, nullptr);
  BeginRecord();
  Feed(FrameCount, FrameCount); // the file has waited for audio until now
  WaitForExit();
}

void ExitInDoneCallback() {
  LoadOrva();
  ORVA(REGISTER_SHARE_RECORD_DONE_CALLBACK)(Record, Exit, nullptr);
  BeginRecord();
  Stop();
  WaitForExit();
}

// The data of a receiver are made before it is set, or at its first line.
struct Lines {
  ~Lines() { areGone = true; }
  void Add() const { Check(!areGone); }
  // An atomic with a constant value needs no destructor, so it can still be read after the object
  // that sets it is gone.
  static inline std::atomic<bool> areGone = false;
};

void LeaveLogReceiverBehind() {
  LoadOrva();
  ORVA(REGISTER_EXTERNAL_DEBUG_FUNCTION)
  ([](const char*) {
    // Made at the first line, thus after the library was loaded, and so destroyed early in the
    // exit. A line that arrives later finds the flag set and aborts.
    static const Lines lines;
    lines.Add();
  });
  ORVA(REGISTER_SHARE_RECORD_DONE_CALLBACK)
  (
      Record, [](uint32_t, const char*, void*) { std::abort(); }, nullptr);
  BeginRecord();
  std::thread([] {
    for (uint32_t major;;) ORVA(GET_VERSION)(&major, nullptr); // which is logged
  }).detach();
}

// An exit destroys first what was made last.
struct LateData {
  // The flag comes before the pause, so a line that still arrives within these 100 milliseconds
  // meets it in the receiver, which then aborts.
  ~LateData() {
    isGone = true;
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
  }
  static inline std::atomic<bool> isGone = false;
};

void LeaveLateDataBehind() {
  static std::atomic<int> lines;
  LoadOrva();
  ORVA(REGISTER_EXTERNAL_DEBUG_FUNCTION)
  ([](const char*) {
    Check(!LateData::isGone);
    ++lines;
  });
  std::thread([] {
    for (uint32_t major;;) ORVA(GET_VERSION)(&major, nullptr); // which is logged
  }).detach();
  while (lines < 100) std::this_thread::sleep_for(std::chrono::milliseconds(1));
  // Made only after a hundred lines have passed, so its destructor runs before those of objects
  // made earlier. The other thread is still logging then, but no line may reach the receiver any
  // more.
  static const LateData data;
}

void ExitWhileEditing() {
  static const LateData late; // The thread goes on until this is gone.
  LoadOrva();
  std::thread([] {
    for (const std::string joined = std::string(file) + ".joined.mp4"; true;)
      ORVA(MERGE_FILES)(file, file, joined.c_str(), nullptr);
  }).detach();
  void* transcoder = nullptr;
  Check(ORVA(CREATE_FILE_TRANSCODER)(file, &transcoder, ORVA_ENCODER_SOFTWARE, nullptr, nullptr, nullptr, nullptr,
                                     nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr) == 0);
  // The exit comes from inside the callback, once the progress is above zero, while the other
  // thread keeps merging. Until then the return value 0 lets the work go on.
  const auto exitOnceThereIsAFile = [](void*, double percent, void*) {
    if (percent > 0) std::exit(EXIT_SUCCESS);
    return 0u;
  };
  ORVA(REGISTER_FILE_TRANSCODER_CALLBACK)(transcoder, exitOnceThereIsAFile, nullptr);
  ORVA(START_FILE_TRANSCODER)(transcoder, (std::string(file) + ".small.mp4").c_str());
}

// As with a main loop that has ended.
void ExitWhileACallbackWaitsForIt() {
  LoadOrva();
  static std::atomic<int> packets;
  ORVA(REGISTER_VIDEO_SHARE_RECORD_CALLBACK)
  (
      Record,
      [](uint32_t, double, uint8_t*, uint32_t, uint32_t, void*) -> uint32_t {
        // The 31st packet keeps its thread here for good. The recording must be Threaded, as
        // otherwise the feeding thread itself could be held and the scene would never return.
        if (++packets > 30) WaitForExit();
        return 0;
      },
      nullptr);
  SetFormats();
  Check(Start(Threaded) == 0);
  // Feeds single frames until the count is past 30, which the callback reaches just before it
  // blocks. The number of packets may lag behind that of the frames, so the loop watches the
  // packets.
  for (int frame = 0; packets <= 30; ++frame) {
    Feed(uint32_t(frame), 1);
    std::this_thread::sleep_for(std::chrono::milliseconds(5));
  }
}

void LeaveDeviceInCallback() {
  static std::atomic<bool> waits;
  void* const device = BeginDeviceRecord();
  // The callback is set while the recording runs and blocks at its first packet. The scene returns
  // once that has happened, so the exit meets a callback that never ends.
  ORVA(REGISTER_VIDEO_RECORD_CALLBACK)
  (
      device, 0,
      [](void*, uint32_t, double, uint8_t*, uint32_t, uint32_t, void*) -> uint32_t {
        waits = true;
        WaitForExit();
        return 0;
      },
      nullptr);
  while (!waits) std::this_thread::sleep_for(std::chrono::milliseconds(1));
}

// Its destructor runs after those of the library, which is loaded later.
struct EarlyData {
  // The pause keeps the process alive after the library's destructors have run, while the detached
  // thread still draws. So use of destroyed data has time to show.
  ~EarlyData() { std::this_thread::sleep_for(std::chrono::milliseconds(300)); }
};

void LeaveThreadsDrawing() {
  static const EarlyData data;
  LoadOrva();
  BeginRecord();
  static std::atomic<int> drawn;
  std::thread([] {
    const auto draw = ORVA(SET_OSD_SHARE_RECORD_TEXT);
    // The size runs from 0 to 99 and starts again, so each call differs from the last one and
    // can't be answered as unchanged.
    for (uint32_t points = 0;; points = (points + 1) % 100)
      drawn += draw(Record, 0, 0, 0, 0, 0, "text", "Sans", 0, points, 0xFFFFFFFF, 0, 255, 0, 0, 2, 0) == 0;
  }).detach();
  while (drawn < 10) std::this_thread::sleep_for(std::chrono::milliseconds(1));
}

// ---- At the limit of threads that a container or a service manager sets

void RefuseThreads() { // until the end
  // The object is never deleted, so no destructor runs for it, and the limit also holds during the
  // exit. The static variable makes one object however often this is called.
  [[maybe_unused]] static const auto* const limit = new orva::test::NoThreads;
}

void LeaveWithoutAThreadToSpare() {
  LoadOrva();
  BeginRecord(Threaded);
  // The recording already has its threads. The exit has to finish it with these, as no new one can
  // be started.
  RefuseThreads();
}

void StopDeviceWithoutAThread() {
  constexpr uint32_t Limit = 20000;
  void* const device = BeginDeviceRecord();
  RefuseThreads();
  Check(ORVA(STOP_RECORD)(device, 0, 0, Limit) == 0);
}

void StartWithoutAThreadToSpare() {
  LoadOrva();
  SetFormats();
  // The first start comes before the limit and must succeed. After it, the text and both kinds of
  // start must return a status for the lack of a thread instead of ending the process.
  Check(Start(Threaded) == 0);
  RefuseThreads();
  constexpr uint32_t White = 0xFFFFFFFF;
  Check(ORVA(SET_OSD_SHARE_RECORD_TEXT)(Record, 0, 0, 0, 0, 0, "text", "Sans", 0, 12, White, 0, 255, 0, 0, 2, 0) ==
        ORVA_STATUS_NO_MEMORY);
  Check(Start(Threaded) == ORVA_STATUS_NO_MEMORY);
  Check(Start(Direct) == ORVA_STATUS_NO_MEMORY);
}

// What libraries read from files at their first use would be missing for weeks.
void RecoverFromALimitOfFiles() {
  LoadOrva();
  SetFormats();
  Check(Start(Direct) == 0);
  const auto setText = [] {
    return ORVA(SET_OSD_SHARE_RECORD_TEXT)(Record, 0, 0, 0, 0, 0, "text", "Sans", 0, 12, 0xFFFFFFFF, 0, 255, 0, 0, 2,
                                           0);
  };
  const auto takeDicomImage = [] {
    const std::vector<uint8_t> frame(Width * Height * 3 / 2, 128);
    return ORVA(SNAPSHOT_BUFFER_TO_BMP_EX)((std::string(file) + ".dcm").c_str(), ORVA_COLOR_YV12, frame.data(), Width,
                                           Height, 0, 0, 0, 0, 0, Width, Height, 0, 0, nullptr, nullptr, nullptr,
                                           nullptr);
  };
  rlimit usual;
  getrlimit(RLIMIT_NOFILE, &usual);
  // dup gives the lowest free number, so all below it are in use. With 7 as the result, 0 to 6 are
  // open, and a limit of 7 lets them stay but refuses any new file.
  const int next = dup(STDIN_FILENO);
  close(next);
  const rlimit none = {rlim_t(next), usual.rlim_max};
  setrlimit(RLIMIT_NOFILE, &none);
  Check(setText() == ORVA_STATUS_NO_MEMORY);
  Check(takeDicomImage() != 0);
  setrlimit(RLIMIT_NOFILE, &usual);
  // Both calls were made for the first time under the limit. They must now work, so a failure at
  // first use may not be kept as the result.
  Check(setText() == 0);
  Check(takeDicomImage() == 0);
}

// Reading this frame raises a signal in the middle of the feed. The host handles it as others do a Ctrl-C.
void BreakOffFeed(void (*handler)(int)) {
  LoadOrva();
  BeginRecord();
  signal(SIGSEGV, handler);
  constexpr uint32_t Bytes = Width * Height * 3 / 2;
  // No access to these pages is allowed, so the first read of the frame raises SIGSEGV on this
  // thread, inside the library's call. The handler must not return, or the same read would fail
  // again.
  const void* const locked = mmap(nullptr, Bytes, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  const auto feed = ORVA(SET_VIDEO_SHARE_RECORD_UNCOMPRESSION_BUFFER);
  feed(Record, ORVA_COLOR_YV12, Width, Height, static_cast<const uint8_t*>(locked), Bytes, double(FrameCount) / Rate);
}

void ExitInSignalHandler() {
  BreakOffFeed([](int) { std::exit(EXIT_SUCCESS); });
}

void StopInSignalHandler() {
  BreakOffFeed([](int) {
    const auto start = std::chrono::steady_clock::now();
    Stop();
    // The interrupted feed can't go on until the handler ends, so a stop that waited for it would
    // use up its time. It has to return well before that.
    Check(std::chrono::steady_clock::now() - start < std::chrono::seconds(20));
    std::exit(EXIT_SUCCESS);
  });
}

// The thread ends where it first waits, as that of an old program does which ends its workers so.
void CancelFeeder() {
  LoadOrva();
  BeginRecord();
  std::atomic<bool> hasFed = false;
  std::thread feeder([&hasFed] {
    // The cancellation is only noted here and takes effect at the next call that allows it. Feed
    // must get through all the same, as hasFed shows, and pthread_testcancel then ends the thread.
    pthread_cancel(pthread_self());
    Feed(FrameCount);
    hasFed = true;
    pthread_testcancel();
    std::abort();
  });
  feeder.join();
  Check(hasFed);
}

void PrintToClosedStreams() {
  LoadOrva();
  // A new file gets the lowest free number. With these three closed, the recording could become
  // stdout, and messages would end up in it.
  for (const int stream : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO}) close(stream);
  BeginRecord();
  // Each write must take all 9 bytes, so by now the three numbers have to be open again and
  // writable.
  for (const int stream : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO}) Check(write(stream, "a message", 9) == 9);
}

// ---- Forking

void InChild(void (*work)()) {
  constexpr unsigned LongestSeconds = 25; // an exit waits longer for files
  // Only the calling thread exists in the child, while the memory still describes the library's
  // other threads. An exit there must not wait for them.
  const pid_t child = fork();
  if (!child) {
    alarm(LongestSeconds);
    work();
    std::exit(EXIT_SUCCESS);
  }
  int status = -1;
  // The status is zero only if the child has ended by itself with code 0. An abort or the alarm
  // gives another value.
  Check(waitpid(child, &status, 0) == child && status == 0);
}

void ForkWhileRecording() {
  LoadOrva();
  BeginRecord();
  InChild([] {});
  // The parent's recording has to go on after the fork, with the frames from 60 to 119.
  Feed(FrameCount, FrameCount);
}

void ForkWhileDeviceRecords() {
  BeginDeviceRecord();
  InChild([] {});
}

void ForkWhileSrtRuns() {
  LeaveSrtRunning();
  InChild([] {});
}

void RecordAsDaemon() {
  LoadOrva();
  // The parent loads the library, but only the child uses it, so what the load has set up must
  // still work after a fork.
  InChild([] { BeginRecord(); });
}

// ---- Using libav beside the library

void PrintLibraryLog() {
  ORVA(REGISTER_EXTERNAL_DEBUG_FUNCTION)([](const char* line) { std::fputs(line, stdout); });
}

void SetOwnReceiver() {
  FUNCTION(libav, av_log_set_callback)
  ([](void*, int level, const char* format, va_list) {
    // In libav a higher level means more detail, so this lets through information and anything
    // more severe, but not debugging. It prints the bare format without filling in the arguments.
    if (level <= AV_LOG_INFO) std::printf("receiver: %s", format);
  });
}

// Makes a recording, a start that libav refuses, and two messages of the host's own.
void UseBoth() {
  // MP2 has no sampling rate of 8000, so the start below fails and libav has a reason to log.
  constexpr uint32_t NoRateOfMp2 = 8000;
  PrintLibraryLog();
  BeginRecord();
  Stop();
  SetFormats(ORVA_AUDIO_MP2, NoRateOfMp2);
  Check(Start(Direct) != 0);
  FUNCTION(libav, av_log)(nullptr, AV_LOG_INFO, "news of the host\n");
  FUNCTION(libav, av_log)(nullptr, AV_LOG_DEBUG, "detail of the host\n");
}

void UseStandardLog() {
  LoadOrva();
  LoadLibav();
  UseBoth();
}

// The host's receiver is there first, so the output shows whether the load replaces it.
// SetReceiverAfterLoad does the same in the other order.
void SetReceiverBeforeLoad() {
  LoadLibav();
  SetOwnReceiver();
  LoadOrva();
  UseBoth();
}

void SetReceiverAfterLoad() {
  LoadOrva();
  LoadLibav();
  SetOwnReceiver();
  UseBoth();
}

// The name of the function is also the word for the command line, so renaming a scene changes how
// it is called.
#define SCENE(function) \
  { #function, function }
const std::pair<std::string_view, void (*)()> scenes[] = {SCENE(CloseLibraryWhileRecording),
                                                          SCENE(LeaveQuickly),
                                                          SCENE(LeaveFeederRunning),
                                                          SCENE(LeaveGroupClosing),
                                                          SCENE(LeaveDeviceRecording),
                                                          SCENE(LeaveDeviceClosing),
                                                          SCENE(LeaveSrtRunning),
                                                          SCENE(LeaveDicomThreadsRunning),
                                                          SCENE(ExitInVideoCallback),
                                                          SCENE(ExitInMediaCallback),
                                                          SCENE(ExitInDoneCallback),
                                                          SCENE(ExitWhileEditing),
                                                          SCENE(LeaveLogReceiverBehind),
                                                          SCENE(LeaveLateDataBehind),
                                                          SCENE(LeaveThreadsDrawing),
                                                          SCENE(ExitWhileACallbackWaitsForIt),
                                                          SCENE(LeaveDeviceInCallback),
                                                          SCENE(LeaveWithoutAThreadToSpare),
                                                          SCENE(StopDeviceWithoutAThread),
                                                          SCENE(StartWithoutAThreadToSpare),
                                                          SCENE(RecoverFromALimitOfFiles),
                                                          SCENE(UseStandardLog),
                                                          SCENE(ExitInSignalHandler),
                                                          SCENE(StopInSignalHandler),
                                                          SCENE(CancelFeeder),
                                                          SCENE(PrintToClosedStreams),
                                                          SCENE(ForkWhileRecording),
                                                          SCENE(ForkWhileDeviceRecords),
                                                          SCENE(ForkWhileSrtRuns),
                                                          SCENE(RecordAsDaemon),
                                                          SCENE(SetReceiverBeforeLoad),
                                                          SCENE(SetReceiverAfterLoad),
                                                          SCENE(PrintStateAroundLoad),
                                                          SCENE(PrintPeakKilobytesOfLoad),
                                                          SCENE(UseFirstThreadKeyAfterDestructors)};

} // namespace

int main(int count, char** arguments) {
  for (const auto& [name, play] : scenes) {
    // The count is tested first, so a missing argument is not read. Without a match the loop ends
    // and the host returns a failure.
    if (count != 3 || name != arguments[1]) continue;
    file = arguments[2];
    play();
    // Returning from main runs the exit handlers and destructors. For the scenes that leave work
    // running, this is the moment that they are about.
    return EXIT_SUCCESS;
  }
  return EXIT_FAILURE;
}
