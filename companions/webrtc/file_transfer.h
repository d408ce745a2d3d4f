// Transfers files over data channels, one channel for each. The receiver reports what it has written, and the sender
// stays a window ahead of that: so a slow disk or network costs neither side memory.
#pragma once

#include "companions/webrtc/data_channel.h"
#include "platform/input_file.h"
#include "platform/output_file.h"

namespace orva::webrtc {

inline constexpr char FileChannelLabel[] = "file";

// Both classes are used on their loop's thread. `onDone` is called once, and must not destroy them.

class OutgoingFile {
 public:
  OutgoingFile(net::EventLoop& loop, std::string path, std::function<void(bool isStored)> onDone);
  void Start(std::function<std::shared_ptr<DataChannel>()> openChannel);

 private:
  void OpenChannel();
  void SendHeader();
  void TakeReport(const std::string& text);
  void FillWindow();
  void Finish(const char* failure);

  const std::string path;
  const std::function<void(bool isStored)> onDone;
  platform::InputFile file;
  std::function<std::shared_ptr<DataChannel>()> openChannel;
  std::shared_ptr<DataChannel> channel;
  net::Timer stallTimer;
  uint64_t size = 0, sent = 0, confirmed = 0;
  bool hasSentHeader = false, isSecondAttempt = false, hasAnswer = false;
};

class IncomingFile {
 public:
  struct Handlers {
    std::function<void(uint64_t received, uint64_t size)> onProgress;
    std::function<void(const std::string& path)> onDone; // empty: it has failed, and nothing of it is left
  };

  IncomingFile(net::EventLoop& loop, std::shared_ptr<DataChannel> channel, std::string directory, Handlers handlers);
  ~IncomingFile() { Discard(); }

 private:
  void TakeHeader(const std::string& text);
  void TakeChunk(const std::string& bytes);
  void Store();
  void Fail(const char* reason);
  void Discard();
  void Finish(const std::string& path);

  const std::shared_ptr<DataChannel> channel;
  const std::string directory;
  const Handlers handlers;
  net::Timer stallTimer;
  platform::OutputFile file;
  std::string name, partialPath;
  uint64_t size = 0, received = 0, confirmed = 0;
};

} // namespace orva::webrtc
