// The data channel "control" carries the hosts' texts. The caller opens it.
#pragma once

#include "companions/webrtc/data_channel.h"

#include <deque>
#include <utility>

namespace orva::webrtc {

// A text channel is used on its loop's thread.
class TextChannel {
 public:
  static constexpr char Label[] = "control";

  TextChannel(std::function<void(const std::string&)> onReceived, std::function<void(bool isSent)> onSent)
      : onReceived(std::move(onReceived)), onSent(std::move(onSent)) {}

  bool IsAttached() const { return channel != nullptr; }
  bool IsOpen() const { return channel && channel->IsOpen(); }
  void Attach(std::shared_ptr<DataChannel> opened);
  void Send(std::string text); // waits for a channel that is not open yet
  std::deque<std::string> TakeWaiting() { return std::exchange(waiting, {}); }
  void GiveUp(); // what waits has failed, as will all that follows

 private:
  void Flush();

  const std::function<void(const std::string&)> onReceived;
  const std::function<void(bool isSent)> onSent;
  std::shared_ptr<DataChannel> channel;
  std::deque<std::string> waiting;
  bool hasGivenUp = false;
};

} // namespace orva::webrtc
