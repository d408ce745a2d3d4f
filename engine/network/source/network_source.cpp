/*
 * Runs a network source for the host: the exported functions at the end find it by its handle and
 * call its methods, while one reader thread connects and receives. Both sides meet in the phase
 * and the closed flag, which change under the lock and wake the waits on one condition variable.
 * The phase goes from Idle to Connecting, then to Connected, or back to Idle after a failure, and
 * later to Running and Ended. So a host calls Connect, may ask for the format, and must call Run
 * before the reception starts.
 */
#include "companions/log.h"
#include "engine/api/color_space.h"
#include "engine/codecs/hardware.h"
#include "engine/network/source/call_input.h"
#include "engine/network/source/libav_input.h"
#include "engine/network/source/ndi_input.h"
#include "engine/network/source/reception.h"
#include "engine/network/source/rtsp_input.h"
#include "engine/network/source/rtsp_parameters.h"
#include "engine/network/source/web_input.h"
#include "engine/source/presenting_component.h"
#include "platform/interruption.h"
#include "platform/leavable_thread.h"

#include <algorithm>

namespace orva {
namespace source {
namespace {

std::unique_ptr<NetworkInput> MakeUrlInput(const InputRequest& request) {
  const bool isRtsp = request.url.starts_with("rtsp://") || request.url.starts_with("rtsps://");
  return isRtsp ? MakeRtspInput(request) : MakeWebInput(request);
}

// A row ties a kind to the function that makes its input. CreateNetworkSource refuses a kind
// without a row.
struct KindRow {
  NetworkKind kind;
  std::unique_ptr<NetworkInput> (*makeInput)(const InputRequest& request);
  bool awaitsNextSender = false; // no watchdog restarts it, so it waits again when its connection has ended
};
constexpr KindRow kinds[] = {
    {NetworkKind::Default, MakeUrlInput},       {NetworkKind::AnyUrl, MakeUrlInput},
    {NetworkKind::Rtmp, MakeLibavInput},        {NetworkKind::TransportStream, MakeUrlInput},
    {NetworkKind::Srt, MakeLibavInput},         {NetworkKind::TcpListener, MakeLibavInput, true},
    {NetworkKind::WebRtc, MakeCallInput, true}, {NetworkKind::Sip, MakeCallInput, true},
    {NetworkKind::Ndi, MakeNdiInput},           {NetworkKind::NdiHx, MakeNdiInput},
};

// Every attempt and the whole reception run on the reader thread. A name lookup or a host's callback can block that
// thread for long, so it shares the ownership, and a close that has waited in vain leaves it behind.
class NetworkSource : public PresentingComponent, public std::enable_shared_from_this<NetworkSource> {
 public:
  NetworkSource(const KindRow& kind, const NetworkSourceName& name, const NetworkSourceRecord& record)
      : kind(kind), variant(name.variant), record(record) {
    // Inputs get copies of this request, and its isClosed captures a bare pointer to the source.
    // The pointer stays valid for the reader thread, which shares the ownership.
    request = {.kind = kind.kind,
               .url = name.url,
               .adapter = name.adapter.value_or(""),
               .takesSecondSession = record.takesSecondSession,
               .srt = record.srt,
               .connection = {},
               .isClosed = [this] { return isClosed.load(); },
               .closing = closing.File(),
               .call = record.call,
               .memory = record.memory};
    // The first presenter gets its windows from the record; the others have none until SetOutput.
    presenters.push_back(std::make_unique<Presenter>(record.window, record.secondWindow));
    while (presenters.size() < NetworkOutputs) presenters.push_back(std::make_unique<Presenter>());
  }

  ConnectResult Connect(const ConnectSettings& settings) {
    std::unique_lock guard(lock);
    // An attempt begins only from Idle, so a call during another attempt or after a success
    // returns a failure and leaves the other alone.
    if (isClosed || phase != Phase::Idle) return {};
    request.connection = settings;
    // shared_from_this needs a shared_ptr that already owns the source, so the thread can't start
    // in the constructor. Later attempts reuse it, as ServeAttempts waits for the next Connecting.
    if (!thread) thread = platform::LeavableThread("orva-net-read", [self = shared_from_this()] { self->Serve(); });
    Enter(Phase::Connecting);
    // The caller blocks until ServeAttempts has stored the result and left Connecting, or until a
    // stop. The wait releases the lock, which the reader thread needs for that.
    changed.wait(guard, [this] { return isClosed || phase != Phase::Connecting; });
    return isClosed ? ConnectResult{} : result;
  }

  bool GetFormat(NetworkFormat* out) {
    const std::lock_guard guard(lock);
    if (result.isConnected) *out = format;
    return result.isConnected;
  }

  bool Run() override {
    const std::lock_guard guard(lock);
    // A second call while running returns true as well. Before a connection and after the end, the
    // phase stays as it is and the answer is false.
    if (phase == Phase::Connected) Enter(Phase::Running);
    return phase == Phase::Running;
  }

  void Stop() override {
    const std::lock_guard guard(lock);
    // Since this is set under the lock, it can't fall between a waiter's check and its sleep,
    // where the wakeup would be lost. The condition variable wakes the waits in this class;
    // closing is for the inputs, which have its file in their request.
    isClosed = true;
    closing.Raise();
    changed.notify_all();
  }

  void Close() override {
    // The host is told that a stop takes less than a second, and a name lookup can take much longer.
    constexpr std::chrono::milliseconds LongestJoin{800};
    Stop();
    // The lock must be free here, as the reader thread takes it on its way out. If the thread
    // takes longer, its own share keeps this object alive after the host has let go.
    thread.Join(LongestJoin); // it is the last one: nothing connects a closed source
    ClosePresenters();
  }

  bool SetOutput(uint32_t stream, Selection::Ids ids, const SourceWindow& window) {
    if (stream >= NetworkOutputs || !selection.Choose(stream, ids)) {
      CompanionLog("LUMSDK_NETWORK_SET_OUTPUT_STREAMS( %u, %d, %d ) FAIL!! NO SUCH STREAM", stream, ids.video,
                   ids.audio);
      return false;
    }
    // Stream 0 keeps the windows from the record, so the one passed for it is ignored.
    if (stream) presenters[stream]->SetWindow(window);
    return true;
  }

  std::optional<std::string> GetProperty(std::string_view name) {
    const std::shared_ptr<SenderProperties> own = Properties();
    // Inputs without properties of their own fall back to RTSP parameters. Both ways use copies
    // taken under the lock, so it is free while the sender is asked.
    return own ? own->Get(name) : GetRtspParameter(Request(), name);
  }

  bool SetProperty(std::string_view name, std::string_view value) {
    const std::shared_ptr<SenderProperties> own = Properties();
    return own ? own->Set(name, value) : SetRtspParameter(Request(), name, value);
  }

 private:
  enum class Phase { Idle, Connecting, Connected, Running, Ended };

  InputRequest Request() {
    const std::lock_guard guard(lock);
    return request;
  }

  std::shared_ptr<SenderProperties> Properties() {
    const std::lock_guard guard(lock);
    return properties;
  }

  std::unique_ptr<NetworkInput> MakeInput(const InputRequest& now) {
    // The input is made without the lock, so Stop needn't wait for it. The lock is then taken just
    // to publish the properties to the host's threads.
    std::unique_ptr<NetworkInput> input = kind.makeInput(now);
    const std::lock_guard guard(lock);
    properties = input->Properties();
    return input;
  }

  void Enter(Phase next) {
    phase = next;
    changed.notify_all();
  }

  bool WaitFor(Phase wanted) {
    std::unique_lock guard(lock);
    // A stop wins over the phase: if both hold, the answer is false.
    changed.wait(guard, [&] { return isClosed || phase == wanted; });
    return !isClosed;
  }

  void SleepUntil(int64_t time) {
    std::unique_lock guard(lock);
    // A change of phase wakes this wait too, but the predicate sends it back to sleep, so it ends
    // by the time or by a stop.
    changed.wait_until(guard, Clock::time_point(Ticks(time)), [this] { return isClosed.load(); });
  }

  std::unique_ptr<Reception> MakeReception() {
    const InputRequest now = Request();
    const OutputSettings output = {.receiver = record.receiver,
                                   .isClosed = now.isClosed,
                                   .vendor = variant.vendor,
                                   .isStereo = variant.isStereo,
                                   .isLowLatency = now.connection.isLowLatency,
                                   .deliversMetadata = record.deliversMetadata,
                                   .concealsLosses = record.call != nullptr,
                                   .videoDelay = std::chrono::milliseconds(record.videoDelay),
                                   .audioDelay = std::chrono::milliseconds(record.audioDelay)};
    const auto sleepUntil = [this](int64_t time) { SleepUntil(time); };
    // timelineEnd tells the new reception where the timeline of the last one ended; it is 0 for
    // the first.
    return std::make_unique<Reception>(
        MakeInput(now), Reception::Context{output, now.connection, selection, presenters, sleepUntil, timelineEnd});
  }

  // Without memory or threads, an attempt fails and a connection is lost as for any other reason, and the next may do.
  template <class Step>
  static auto Try(Step step) -> decltype(step()) {
    try {
      return step();
    } catch (const std::exception& error) {
      CompanionLog("NetworkSource FAIL!! %s", error.what());
      // The fallback is a value-initialized result: false for a bool, a failure for a
      // ConnectResult, and nothing for a step that returns void.
      return decltype(step())();
    }
  }

  // It is null when the source was closed before it connected.
  std::unique_ptr<Reception> ServeAttempts() {
    // A failed attempt puts the phase back to Idle, and the loop waits here until the host calls
    // Connect again.
    while (WaitFor(Phase::Connecting)) {
      std::unique_ptr<Reception> reception;
      NetworkFormat found = {};
      const ConnectResult outcome = Try([&] {
        reception = MakeReception();
        const ConnectResult attempt = reception->Connect();
        if (attempt.isConnected) found = reception->TakeFirstFormat();
        return attempt;
      });
      // Result, format and phase change under one lock, so Connect and GetFormat see them
      // together. The guard is declared after the reception, so the lock is released before a
      // failed reception is destroyed.
      const std::lock_guard guard(lock);
      result = outcome;
      format = found;
      Enter(outcome.isConnected ? Phase::Connected : Phase::Idle);
      if (outcome.isConnected) return reception;
    }
    return nullptr;
  }

  // Tries until a sender connects, with a pause of half a second after each failure. The phase
  // stays Running meanwhile, so the host needn't call Connect or Run again, and GetFormat still
  // reports the format of the first connection.
  std::unique_ptr<Reception> AwaitNextSender() {
    while (!isClosed) {
      std::unique_ptr<Reception> reception;
      const auto connect = [&] { return (reception = MakeReception())->Connect().isConnected; };
      if (Try(connect)) return reception;
      SleepUntil(NowInTicks() + TicksPerSecond / 2);
    }
    return nullptr;
  }

  // The next caller is somebody else, whose camera may be off.
  void BlankWindows() {
    for (const auto& presenter : presenters) presenter->Blank();
  }

  // The wait in the loop lasts until the host calls Run; later receptions pass it at once, as the
  // phase is still Running. A replaced sender is followed without a word to the host. A lost one
  // is reported, and then only kinds with awaitsNextSender go on; the others end in Ended, from
  // where Connect can't start again.
  void Serve() {
    for (std::unique_ptr<Reception> reception = ServeAttempts(); reception && WaitFor(Phase::Running);) {
      const bool isReplaced = Try([&] { return reception->Run() == Reception::End::SenderReplaced; });
      const bool isLost = !isClosed && !isReplaced;
      if (isLost && record.call) Try([&] { BlankWindows(); });
      // A Try of its own makes sure that the host is told even if blanking throws. No lock is
      // held, so the host can call this source from inside the callback.
      if (isLost) Try([&] { record.receiver->OnConnectionLost(); });
      // This must be read before the reset, which destroys the old reception before the next one
      // is made.
      timelineEnd = reception->TimelineEnd();
      reception.reset();
      if (isReplaced || kind.awaitsNextSender) reception = AwaitNextSender();
    }
    const std::lock_guard guard(lock);
    Enter(Phase::Ended);
  }

  // Refers to a row of the constexpr table, which outlives the source.
  const KindRow& kind;
  const SourceVariant variant;
  const NetworkSourceRecord record;
  Selection selection;
  int64_t timelineEnd = 0;            // of the last reception; the reader thread's own
  std::atomic<bool> isClosed = false; // set under the lock, with the next
  const platform::Interruption closing;

  std::mutex lock; // guards the rest; never held during a callback
  std::condition_variable changed;
  InputRequest request;
  std::shared_ptr<SenderProperties> properties; // of the latest input
  Phase phase = Phase::Idle;
  ConnectResult result;
  NetworkFormat format;
  platform::LeavableThread thread; // starts with the first attempt
};

std::nullptr_t Refuse(const char* reason) {
  CompanionLog("LUMSDK_CREATE( Tolvek Brisan Network Source ) FAIL!! %s", reason);
  return nullptr;
}

std::shared_ptr<Component> CreateNetworkSource(const ComponentRequest& request, const NetworkSourceRecord& record) {
  const auto kind = std::ranges::find(kinds, record.kind, &KindRow::kind);
  if (kind == std::end(kinds) || !record.receiver) return Refuse("NO SUCH KIND OF SOURCE");
  const bool hasAdapter = record.kind == NetworkKind::TransportStream;
  const std::optional<NetworkSourceName> name = NetworkSourceName::Read(request.name, hasAdapter);
  if (!name) return Refuse("NO SUCH NAME");
  const Vendor vendor = name->variant.vendor;
  // With this check, a missing card fails the creation and not a later attempt.
  if (vendor != Vendor::Software && !HasGraphicsCard(vendor)) return Refuse("THIS MACHINE HAS NO GRAPHICS CARD FOR IT");
  return std::make_shared<NetworkSource>(*kind, *name, record);
}

} // namespace
} // namespace source

using source::NetworkSource;

uint32_t NetworkFormat::ColorSpace() const { return isRaw ? BlueFirst(videoCodec) : color::Yv12; }

EngineHandle LUMSDK_CREATE(const char* name, uint32_t index, const NetworkSourceRecord& record) {
  return CreateComponent(name, index, record, source::CreateNetworkSource);
}

ConnectResult LUMSDK_NETWORK_CONNECT_STREAMING_SERVER(EngineHandle handle, const ConnectSettings& settings) {
  ConnectResult result;
  // If no source is reached, the result stays as constructed and reports a failure.
  With<NetworkSource>(handle, [&](NetworkSource& source) { return (result = source.Connect(settings)).isConnected; });
  return result;
}

bool LUMSDK_GET_FORMAT(EngineHandle handle, NetworkFormat* format) {
  return With<NetworkSource>(handle, [&](NetworkSource& source) { return source.GetFormat(format); });
}

bool LUMSDK_NETWORK_SET_OUTPUT_STREAMS(EngineHandle handle, uint32_t stream, int32_t videoId, int32_t audioId,
                                       const SourceWindow& window) {
  return With<NetworkSource>(handle, [&](NetworkSource& source) {
    return source.SetOutput(stream, {videoId, audioId}, window);
  });
}

bool LUMSDK_NETWORK_SET_CUSTOM_PROPERTY(EngineHandle handle, const char* name, const char* value) {
  return With<NetworkSource>(handle, [&](NetworkSource& source) { return source.SetProperty(name, value); });
}

bool LUMSDK_NETWORK_GET_CUSTOM_PROPERTY(EngineHandle handle, const char* name, std::string* value) {
  return With<NetworkSource>(handle, [&](NetworkSource& source) {
    std::optional<std::string> found = source.GetProperty(name);
    // On a failure, the host's string keeps its old value.
    if (found) *value = std::move(*found);
    return found.has_value();
  });
}

} // namespace orva
