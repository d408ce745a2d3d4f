// A call is with one member, and lasts from the first offer to its end.
#pragma once

#include "companions/webrtc/file_transfer.h"
#include "companions/webrtc/listener_thread.h"
#include "companions/webrtc/media_tracks.h"
#include "companions/webrtc/quality_monitor.h"
#include "companions/webrtc/room_client.h"
#include "companions/webrtc/text_channel.h"

#include <list>

namespace orva::webrtc {

inline constexpr size_t MostListenerBacklog = 64 << 20;

// A peer lends these to its calls.
struct CallContext {
  net::EventLoop& loop;
  const PeerSettings& settings;
  std::shared_ptr<call::CallLink> link;
  RoomClient& room;
  ListenerThread<PeerListener>& events;
  net::Task onOver; // the call has been lost, or has failed: destroy it, but not from here
};

// A call is used on its loop's thread. Its destruction tells the listener how it has ended, and fails what was still to
// be sent.
class Call {
 public:
  // `id` marks the call's messages, so that late ones of the call before are not taken for them. A call from the peer
  // may have none.
  Call(const CallContext& context, MemberId peer, std::optional<uint64_t> id, bool isCaller);
  ~Call();

  MemberId PeerId() const { return peer; }
  const std::string& PeerName() const { return peerName; }
  bool IsOver() const { return isOver; }
  bool IsSilent() const { return silentSeconds >= 3; } // the peer may have gone, or its network
  bool IsRinging() const { return isCaller && connection.Remote().sections.empty(); }
  bool IsMeant(MemberId from, const Message& message) const;

  void Dial();
  void Take(const std::string& type, const Message& message);
  void SendText(std::string text);
  void SendFile(std::string path);
  void HangUp();
  void Fail(const char* reason);
  // The peer's call takes the place of this one while it rings, with what waits to be sent. The listener sees only one
  // call.
  void YieldTo(Call& successor);

 private:
  void TakeOffer(const Description& offer);
  void TakeAnswer(const Description& answer);
  void Offer();
  void Negotiated();
  void OfferMoreSessions();
  uint32_t SessionsToSend() const;
  void Tell(Message message);

  void OnConnected();
  void HastenFeedbackAfter(net::Milliseconds delay);
  void OnSourcePad(size_t section, GstPad* pad, net::Task release);
  void OnChannel(std::shared_ptr<DataChannel> channel);
  void OnText(const std::string& text);
  void OnSecond();
  void WatchPath(bool isReportedOn);
  uint32_t LongestUnanswered() const { return IsDataOpen() || silentSeconds ? 3 : 8; }
  bool IsUnreached() const { return unansweredSeconds >= LongestUnanswered(); }
  bool HasData() const;
  bool IsDataOpen() const;

  void SendNextFile();
  void ReportFile(bool isStored);
  void ReceiveFile(std::shared_ptr<DataChannel> channel);

  const CallContext context;
  const MemberId peer;
  const std::string peerName;
  const std::optional<uint64_t> id;
  const bool isCaller;
  const Mailbox mailbox;
  Connection connection;
  net::Timer clock;
  net::Timer feedbackDelay;
  bool isConnected = false, isOver = false, isOrderly = false, isYielding = false;
  uint32_t seconds = 0, silentSeconds = 0, unansweredSeconds = 0;
  uint32_t sessionsWanted = 1; // how many the peer wants, or we want of the peer
  uint64_t packetsSeen = 0, answersSeen = 0;

  std::optional<MediaTracks> media;
  std::optional<QualityMonitor> quality;
  TextChannel texts;
  std::shared_ptr<DataChannel> keepAlive;
  std::deque<std::string> filesToSend; // the first is on its way
  std::unique_ptr<OutgoingFile> outgoingFile;
  std::list<std::optional<IncomingFile>> incomingFiles;
};

} // namespace orva::webrtc
