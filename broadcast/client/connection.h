// A Connection is one engine source of a client, from its creation to its destruction. It passes the source's callbacks
// on to the host, the recordings and the views. A restart makes a new Connection.
#pragma once

#include "broadcast/client/callbacks.h"
#include "core/api/status.h"
#include "engine/api/network_source.h"

#include <map>

namespace orva::client {

class CAVShareReceiver;

struct StartParameters {
  ConnectSettings connection;
  uint32_t reconnectMilliseconds = 0; // 0: never
  uint32_t videoDelay = 0, audioDelay = 0;
  std::string passphrase = {};
  std::shared_ptr<NetworkMemory> memory = std::make_shared<NetworkMemory>(); // for the restarts
};

class Connection : public NetworkReceiver, public std::enable_shared_from_this<Connection> {
 public:
  enum class State { Starting, Failed, Connected, Running };

  // This creates the source and attaches the client's streams and camera ports. It does not connect yet.
  static std::shared_ptr<Connection> Open(std::shared_ptr<CAVShareReceiver> client, const StartParameters& parameters);
  explicit Connection(std::shared_ptr<CAVShareReceiver> client);

  // This makes one attempt. The result is false when another attempt may succeed. Otherwise the host has been told, and
  // the state is Running or Failed.
  bool TryToConnect(const ConnectSettings& settings);
  void Fail(int32_t engineStatus);
  void ReportFailure(int32_t engineStatus); // The attempts may go on.
  void Abort(); // This ends an attempt and the deliveries. It never waits, and may be called from any thread.
  // This ends the recordings, destroys the source, and makes the end-of-stream calls. It is called once, and doesn't
  // throw: the client's own thread calls it, too.
  void Close();

  EngineHandle Source() const { return source; }
  State CurrentState() const { return state; }
  bool TakeArrivals() { return hasArrivals.exchange(false); } // true: a packet has come since the last call
  bool HasRefusedLogin() const { return hasRefusedLogin; }
  void ReportSilence(); // once, until packets come again
  bool IsReportedLost() const { return isReportedLost; }

 private:
  void OnMediaInfo(std::span<const MediaInfo> streams) override;
  void OnFormatChange(uint32_t stream, const NetworkFormat& format) override;
  void OnConnectionLost() override;
  PacketUse OnVideoPacket(const ReceivedPacket& packet) override;
  PacketUse OnAudioPacket(const ReceivedPacket& packet) override;
  void OnVideoMetadata(uint32_t stream, int64_t time, std::span<const uint8_t> data) override;
  bool OnVideoFrame(const ReceivedFrame& frame) override;
  bool OnAudioSamples(uint32_t stream, int64_t time, std::span<uint8_t> pcm) override;

  void NoteArrival();
  void ReportFormat(uint32_t stream, const NetworkFormat& format);
  bool ReportMediaInfo(std::span<const MediaInfo> streams);
  void SendEndOfStream();

  const std::shared_ptr<CAVShareReceiver> client;
  ClientCallbacks& host;
  EngineHandle source = NoComponent; // It doesn't change once Open has returned.
  std::atomic<State> state = State::Starting;
  std::atomic<bool> hasArrivals = false, isAborted = false, hasRefusedLogin = false;
  std::atomic<bool> isReportedLost = false;
  std::map<uint32_t, NetworkFormat> formats; // by stream; the reader thread's own
};

} // namespace orva::client
