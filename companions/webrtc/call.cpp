/*
 * Runs one call with one peer, from the first offer to the report of its end. Messages from the
 * room go through Take(), which drives offers, answers and candidates; once the connection stands,
 * OnConnected() creates the media and lets texts and files flow. A clock ticks each second to
 * enforce the time limits, watch the path and report quality. The host learns of everything
 * through posted events. Once isOver is set, nothing more is told to the peer, and the handlers
 * here return early.
 */
#include "companions/webrtc/call.h"

#include "companions/log.h"

namespace orva::webrtc {
namespace {

// This limit serves twice: for the connection to come about, and, as OnConnected() sets the
// seconds back to 0, for the data channels to open after that.
constexpr uint32_t SetUpSeconds = 20;
// A network that is gone for 20 seconds, as between two access points or while a router restarts, ends no call.
constexpr uint32_t SilenceSeconds = 30;
// GLib complains on standard error when the peer's first report, which has new sources, comes while we make ours. So
// the two sides take turns, once the media have come.
constexpr net::Milliseconds FeedbackWithoutMedia{1000}, FeedbackOfCaller{100}, FeedbackOfCalled{400};
constexpr uint32_t MostIncomingFiles = 8;
// SCTP acknowledges what is sent here even if the peer has no such channel. So a peer that lives is never silent.
constexpr int KeepAliveChannelId = 1000;

} // namespace

Call::Call(const CallContext& context, MemberId peer, std::optional<uint64_t> id, bool isCaller)
    : context(context),
      peer(peer),
      peerName(context.room.NameOf(peer)),
      id(id),
      isCaller(isCaller),
      mailbox(context.loop),
      connection(context.loop, context.settings.iceServers,
                 {.onCandidate =
                      [this](const std::string& text) {
                        Tell({{"type", "candidate"}, {"candidate", text}, {"sdpMLineIndex", 0}});
                      },
                  .onConnected = [this] { OnConnected(); },
                  .onSourcePad = std::bind_front(&Call::OnSourcePad, this),
                  .onChannel = std::bind_front(&Call::OnChannel, this),
                  .onFailed = std::bind_front(&Call::Fail, this)}),
      clock(context.loop),
      feedbackDelay(context.loop),
      texts(std::bind_front(&Call::OnText, this), [this](bool isSent) {
        this->context.events.Post([peer = this->peer, isSent](PeerListener& host) { host.OnTextSent(peer, isSent); });
      }) {
  keepAlive = connection.OpenChannel("keep-alive", KeepAliveChannelId);
  if (keepAlive) keepAlive->SetHandlers({.onOpen = [this] { SendNextFile(); }});
  clock.Repeat(std::chrono::seconds(1), [this] { OnSecond(); });
}

Call::~Call() {
  connection.Stop();
  media.reset();
  incomingFiles.clear();
  texts.GiveUp();
  while (!filesToSend.empty()) ReportFile(false);
  if (isYielding) return;
  // The event may run when this object is gone, so it carries copies of the members and not
  // `this`. A call that yielded has returned above: its successor reports in its place.
  context.events.Post([peer = peer, isConnected = isConnected, isOrderly = isOrderly](PeerListener& host) {
    if (isConnected)
      host.OnCallEnded(peer, isOrderly);
    else
      host.OnCallSetUp(peer, false);
  });
}

bool Call::IsMeant(MemberId from, const Message& message) const {
  const std::optional<uint64_t> marked = NumberField(message, "call");
  // A message without a mark is taken from the right peer. A marked one must carry this call's id,
  // so a call that has no id takes only unmarked messages.
  return from == peer && (!marked || marked == id);
}

void Call::Tell(Message message) {
  if (id) message["call"] = *id;
  if (!isOver) context.room.SendTo(peer, std::move(message));
}

void Call::HangUp() {
  if (isOver) return;
  // The farewell has to go out before isOver is set, since Tell() sends nothing afterwards. Fail()
  // keeps the same order, but also calls onOver.
  Tell({{"type", "bye"}});
  isOver = isOrderly = true;
}

void Call::YieldTo(Call& successor) {
  // The peer gets no "bye", and the destructor will report no end of the call. Texts that still
  // wait and the queue of files move to the successor.
  isYielding = isOver = true;
  for (std::string& text : texts.TakeWaiting()) successor.SendText(std::move(text));
  successor.filesToSend.swap(filesToSend);
}

void Call::Fail(const char* reason) {
  if (isOver) return;
  CompanionLog("[WEBRTC] the call with %d ends: %s", peer, reason);
  Tell({{"type", "bye"}});
  isOver = true;
  context.onOver();
}

// ---- Negotiation

void Call::Dial() {
  texts.Attach(connection.OpenChannel(TextChannel::Label));
  Offer();
}

void Call::Take(const std::string& type, const Message& message) {
  if (isOver) return;
  if (type == "bye") {
    isOver = isOrderly = true;
    context.onOver();
  } else if (type == "candidate") {
    connection.AddCandidate(TextField(message, "candidate"), NumberField(message, "sdpMLineIndex").value_or(0));
  } else if (type == "sessions" && isCaller) {
    // The count is limited before it is narrowed: 4,294,967,297 would otherwise turn into 1.
    sessionsWanted = uint32_t(std::min<uint64_t>(NumberField(message, "count").value_or(0), MostSessions));
    OfferMoreSessions();
  } else if (type == "offer" || type == "answer") {
    const std::optional<Description> description = ParseDescription(TextField(message, "sdp"));
    // An answer is usable only while an offer of ours is open, and an offer only while none is.
    if (!description || connection.AwaitsAnswer() != (type == "answer")) return Fail("a description is not usable");
    if (type == "offer")
      TakeOffer(*description);
    else
      TakeAnswer(*description);
  }
}

void Call::Offer() {
  // At least one session is offered, even when neither side has any to send yet.
  const std::optional<std::string> offer = connection.MakeOffer(std::max({SessionsToSend(), sessionsWanted, 1u}));
  if (!offer) return Fail("there is no offer");
  Tell({{"type", "offer"}, {"sdp", *offer}});
}

void Call::TakeOffer(const Description& offer) {
  const std::optional<std::string> answer = connection.AnswerOffer(offer);
  if (!answer) return Fail("there is no answer to its offer");
  Tell({{"type", "answer"}, {"sdp", *answer}});
  Negotiated();
}

void Call::TakeAnswer(const Description& answer) {
  if (!connection.TakeAnswer(answer)) return Fail("its answer is not usable");
  Negotiated();
}

void Call::Negotiated() {
  // The first negotiation ends here, because the media exist only from OnConnected() on.
  if (!media) return;
  media->Update();
  OfferMoreSessions();
}

uint32_t Call::SessionsToSend() const {
  return uint32_t(std::min<size_t>(context.link->OutgoingSessions().size(), MostSessions));
}

// Only the caller offers, so that two offers never cross; the other side asks it to.
void Call::OfferMoreSessions() {
  const uint32_t carried = connection.Local().Count(MediaKind::Video), ours = SessionsToSend();
  // Nothing is lost by returning while an answer is due: Negotiated() calls this again once it has
  // come.
  if (!isConnected || isOver || connection.AwaitsAnswer()) return;
  if (isCaller && std::max(ours, sessionsWanted) > carried) return Offer();
  if (isCaller || ours <= std::max(carried, sessionsWanted)) return;
  // For the called side this is what it has asked for, for the caller what the peer wants. With 1
  // session carried and 3 to send, the called side asks for 3; the next call finds 3 <= max(1, 3)
  // and doesn't ask again.
  sessionsWanted = ours;
  Tell({{"type", "sessions"}, {"count", ours}});
}

// ---- The running call

bool Call::HasData() const {
  return std::ranges::any_of(connection.Remote().sections, [](const Section& section) {
    return section.kind == MediaKind::Data && section.isUsable;
  });
}

bool Call::IsDataOpen() const { return keepAlive && keepAlive->IsOpen(); }

void Call::OnConnected() {
  if (isOver) return;
  isConnected = true;
  seconds = 0;
  HastenFeedbackAfter(FeedbackWithoutMedia);
  quality.emplace(connection.Internals().RtpSession().get());
  connection.Internals().ReportPathEstimate();
  media.emplace(context.loop, connection, context.link, [this] { OfferMoreSessions(); });
  if (!HasData()) texts.GiveUp();
  context.events.Post([peer = peer](PeerListener& host) { host.OnCallSetUp(peer, true); });
  SendNextFile();
}

void Call::HastenFeedbackAfter(net::Milliseconds delay) {
  feedbackDelay.Start(delay, [this] { connection.Internals().HastenFeedback(); });
}

void Call::OnSourcePad(size_t section, GstPad* pad, net::Task release) {
  if (isOver) return;
  media->AddIncoming(section, pad, std::move(release));
  HastenFeedbackAfter(isCaller ? FeedbackOfCaller : FeedbackOfCalled);
}

void Call::OnChannel(std::shared_ptr<DataChannel> channel) {
  if (isOver) return;
  const std::string label = channel->Label();
  // A second text channel, an unknown label and a file beyond the limit all end in Close().
  if (label == TextChannel::Label && !texts.IsAttached())
    texts.Attach(std::move(channel));
  else if (label == FileChannelLabel && incomingFiles.size() < MostIncomingFiles)
    ReceiveFile(std::move(channel));
  else
    channel->Close();
}

void Call::OnText(const std::string& text) {
  // Fail() sets isOver, so the text that finds the backlog too long is dropped by the next line.
  if (context.events.BacklogBytes() > MostListenerBacklog) Fail("it sends texts faster than the host takes them");
  if (isOver) return;
  context.events.Post([peer = peer, text](PeerListener& host) { host.OnTextReceived(peer, text); }, text.size());
}

void Call::OnSecond() {
  ++seconds;
  if (!isConnected) {
    if (seconds >= SetUpSeconds) Fail("no connection has come about");
    return;
  }
  const uint64_t packets = connection.Internals().PacketsReceived();
  // The exchange stores the new count and yields the old one, so equal values mean a second
  // without packets. WatchPath() may use packetsSeen afterwards, so the update has to come first.
  silentSeconds = packets == std::exchange(packetsSeen, packets) ? silentSeconds + 1 : 0;
  if (context.events.BacklogBytes() > MostListenerBacklog) return Fail("the host does not take its events");
  if (silentSeconds >= SilenceSeconds) return Fail("the peer has gone silent");
  if (seconds == SetUpSeconds && !texts.IsOpen()) texts.GiveUp();
  // From this second on, SendNextFile() no longer waits for the data channel, so files that were
  // held back get their outcome.
  if (seconds == SetUpSeconds) SendNextFile();
  std::optional<NetworkQuality> report = quality->Read(connection.Local(), media->VideoBytesSent());
  WatchPath(/*isReportedOn=*/report.has_value());
  // The peer's last figures may predate the break, so an unreached peer is shown as a total loss.
  if (report && IsUnreached()) report->bitRate = 0, report->lossPercent = 100;
  if (report) context.events.Post([report](PeerListener& host) { host.OnNetworkQuality(*report); });
}

// A path dies without a sign, as when a cable is pulled, and the peer may still be heard on another. So it has to
// acknowledge what we send. SCTP does so at once. Reports on our media do, too, but may be six seconds apart.
void Call::WatchPath(bool isReportedOn) {
  // With neither an open data channel nor a report there is nothing to be acknowledged, so packets
  // of any kind count as a sign of life.
  const uint64_t answers = IsDataOpen() || isReportedOn
                               ? connection.Internals().Acknowledgements() + quality->Acknowledgements()
                               : packetsSeen;
  const bool wasUnreached = IsUnreached();
  unansweredSeconds = answers == std::exchange(answersSeen, answers) ? unansweredSeconds + 1 : 0;
  // After a second without a new answer, this gives SCTP something to acknowledge. While answers
  // keep coming, no such text is needed.
  if (unansweredSeconds && IsDataOpen()) keepAlive->SendText(".");
  for (uint32_t session = 0; wasUnreached && !unansweredSeconds && session < SessionsToSend(); ++session)
    context.link->RequestKeyFrame(session); // a browser would ask for one only three seconds later

  // The search is repeated each time the unanswered seconds reach another multiple of
  // LongestUnanswered(), but logged only when the peer first becomes unreached.
  if (!IsUnreached() || unansweredSeconds % LongestUnanswered()) return;
  if (!wasUnreached) CompanionLog("[WEBRTC] no answer from %d: looking for another path", peer);
  connection.SeekPath();
}

// ---- Texts and files

void Call::SendText(std::string text) { texts.Send(std::move(text)); }

void Call::SendFile(std::string path) {
  filesToSend.push_back(std::move(path));
  SendNextFile();
}

// Files are sent one after the other: the listener tells the outcomes apart by their order.
void Call::SendNextFile() {
  if (!isConnected || isOver || outgoingFile || filesToSend.empty()) return;
  // A channel that is opened just while SCTP comes up may be closed at once.
  if (!IsDataOpen() && HasData() && seconds < SetUpSeconds) return;
  outgoingFile = std::make_unique<OutgoingFile>(context.loop, filesToSend.front(), [this](bool isStored) {
    ReportFile(isStored);
    // The file object is still running this handler, so its removal is left to the mailbox. Until
    // then outgoingFile is set, which keeps the next file from starting.
    mailbox.Post([this] {
      outgoingFile.reset();
      SendNextFile();
    });
  });
  outgoingFile->Start([this] { return IsDataOpen() ? connection.OpenChannel(FileChannelLabel) : nullptr; });
}

void Call::ReportFile(bool isStored) {
  filesToSend.pop_front();
  context.events.Post([peer = peer, isStored](PeerListener& host) { host.OnFileSent(peer, isStored); });
}

void Call::ReceiveFile(std::shared_ptr<DataChannel> channel) {
  // The empty place comes first, so that the handlers can hold its iterator before the file
  // exists. The container must keep iterators valid while other files come and go.
  const auto place = incomingFiles.emplace(incomingFiles.end());
  const auto onProgress = [this](uint64_t received, uint64_t size) {
    context.events.Post([=, peer = peer](PeerListener& host) { host.OnFileProgress(peer, received, size); });
  };
  const auto onDone = [this, place](const std::string& path) {
    // An empty path means that the file did not arrive; the host then gets no event, but the place
    // is freed all the same.
    if (!path.empty()) context.events.Post([=, peer = peer](PeerListener& host) { host.OnFileReceived(peer, path); });
    mailbox.Post([this, place] { incomingFiles.erase(place); });
  };
  place->emplace(context.loop, std::move(channel), context.settings.fileDirectory,
                 IncomingFile::Handlers{onProgress, onDone});
}

} // namespace orva::webrtc
