// This file has the phone's thread and its one line. Other threads post commands to it; it delivers events between the
// steps of sofia's loop, so that a handler never runs inside sofia.
#include "companions/log.h"
#include "companions/sip/call.h"
#include "companions/sip/registration.h"
#include "platform/leavable_thread.h"

#include <condition_variable>
#include <future>
#include <map>

#include <sofia-sip/nta_stateless.h>
#include <sys/eventfd.h>
#include <unistd.h>

namespace orva::sip {
namespace {

using namespace std::chrono_literals;

constexpr auto LongestFarewell = 1s;

using CallNumber = uint64_t; // 0: none

struct Handlers {
  StatusHandler onLogin, onLogout, onCallEnd;
  IncomingCallHandler onIncomingCall;
  RingHandler onRing;
  StartHandler onCallStart;
  MessageHandler onMessage;
};

// A phone lives on its own thread.
class Phone {
 public:
  Phone(Connection& connection, const Account& account);
  bool Open();
  enum class End { Quit, Move };
  End Run();

  void Dial(CallNumber number, const std::string& peer, const MediaFormat& format);
  Call* FindCall(CallNumber number) { return calls.contains(number) ? &calls.at(number) : nullptr; }
  void Quit() { quitTime = Clock::now() + LongestFarewell; }

 private:
  // An event carries the number of its call and not the Call, which may be gone by the time of
  // delivery. The handlers come in at delivery too, so one registered after the event was queued
  // still gets it.
  struct PendingEvent {
    CallNumber call;
    bool endsCall;
    std::function<void(const Handlers&)> deliver;
  };

  template <class Handler>
  Handler Deferred(Handler Handlers::*handler, CallNumber call = 0, bool endsCall = false);
  Call& AddCall(CallNumber number);
  void OnMessage(Message message, sip_t& request);
  int AnswerAtOnce(const sip_t& request, const std::string& sender);
  void TakeInvite(nta_incoming_t* transaction, const sip_t& request);
  int OnInvite(nta_incoming_t* transaction, const sip_t& request);
  bool IsDone() const;
  bool CheckAddress();

  Connection& connection;
  Agent agent;
  std::map<CallNumber, Call> calls; // the one on the line, and those that are still taking leave
  std::vector<PendingEvent> events;
  std::optional<Clock::time_point> quitTime;
  Clock::time_point nextAddressCheck;
  int checksWithoutAddress = 0;
  int wakeUpIndex = 0;

 public:
  // Declared last, because its constructor takes the agent and handlers that push into events:
  // both have to exist before it and outlive it.
  Registration registration;
};

} // namespace

class Connection {
 public:
  using Command = std::function<void(Phone&)>;

  ~Connection() { close(wakeUp); }

  // Returns the handlers for an event, or none when its call has left the line.
  Handlers BeginEvent(CallNumber call, bool endsCall) {
    const std::lock_guard guard(lock);
    // Empty handlers turn the delivery into a no-op. When the host hangs up call 5, line becomes
    // 0, or 6 with the next call, and what 5 still reports is dropped here. Number 0 marks events
    // that belong to no call, and those pass.
    if (call && call != line) return {};
    // The line is freed before the handler runs, so that the host can start its next call from
    // within onCallEnd.
    if (endsCall) line = 0;
    isInHandler = true;
    callInHandler = call;
    return handlers;
  }
  void EndEvent() {
    const std::lock_guard guard(lock);
    isInHandler = false;
    callInHandler = 0;
    changed.notify_all();
  }

  bool IsDestroyed() {
    const std::lock_guard guard(lock);
    return isDestroyed;
  }
  bool IsInSession() {
    const std::lock_guard guard(lock);
    return isInSession;
  }

  // ---- The caller holds the lock
  void Post(Command command) {
    commands.push_back(std::move(command));
    eventfd_write(wakeUp, 1);
  }
  CallNumber TakeLine(std::string id) {
    if (line) return 0;
    incomingCallId = std::move(id);
    // Numbers start at 1 and are not used twice, so a late command or event for an old call cannot
    // hit a new one.
    return line = ++lastCall;
  }
  // The line is free as soon as this returns, while the Call goes on in the phone until it has
  // taken leave. With no call on the line the command looks up 0, which no call has, and does
  // nothing.
  CallNumber HangUp() {
    Post([number = line](Phone& phone) {
      if (Call* const call = phone.FindCall(number)) call->HangUp();
    });
    return std::exchange(line, 0);
  }

  const std::shared_ptr<call::CallLink> link = call::MakeCallLink();
  const int wakeUp = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);

  std::mutex lock; // guards what follows; never held during a command or a handler
  std::condition_variable changed;
  platform::LeavableThread thread;
  Handlers handlers;
  std::vector<Command> commands;
  MediaFormat format;
  CallNumber line = 0, lastCall = 0;
  CallNumber callInHandler = 0;
  std::string incomingCallId; // of the call on the line; empty for one of ours
  bool isInSession = false, isInHandler = false, isDestroyed = false;
};

namespace {

Phone::Phone(Connection& connection, const Account& account)
    : connection(connection),
      agent(account),
      registration(agent, Deferred(&Handlers::onLogin), Deferred(&Handlers::onLogout)) {}

// Returns a handler that queues the event.
template <class Handler>
Handler Phone::Deferred(Handler Handlers::*handler, CallNumber call, bool endsCall) {
  // The inner lambda copies the arguments, as the references may be dead by the time of delivery.
  // An empty handler, whether it was never registered or was withheld by BeginEvent, is skipped.
  return [=, this](const auto&... arguments) {
    events.push_back({call, endsCall, [=](const Handlers& handlers) {
                        if (handlers.*handler) (handlers.*handler)(arguments...);
                      }});
  };
}

bool Phone::Open() {
  const auto onMessage = [](void* phone, nta_agent_t*, msg_t* message, sip_t* headers) {
    static_cast<Phone*>(phone)->OnMessage(Message(message), *headers);
    return 0;
  };
  const auto onWakeUp = [](su_root_magic_t*, su_wait_t* wait, su_wakeup_arg_t*) {
    eventfd_t count;
    // Reading resets the count to 0; otherwise the descriptor would stay readable and each step of
    // the loop would return at once.
    eventfd_read(wait->fd, &count);
    return 0;
  };
  su_wait_t wait;
  return agent.Open(onMessage, this) && su_wait_create(&wait, connection.wakeUp, SU_WAIT_IN) == 0 &&
         (wakeUpIndex = su_root_register(agent.Root(), &wait, onWakeUp, nullptr, 0)) > 0;
}

// What fails, as at a limit of threads, ends neither the phone nor what else is to be done.
template <class Work>
void Try(const Work& work) {
  try {
    work();
  } catch (const std::exception& error) {
    CompanionLog("[SIP] FAIL!! %s", error.what());
  }
}

// One pass steps sofia, runs the posted commands, polls the registration and the calls, removes
// finished calls and then delivers the events that all of this has queued. As a step waits for 200
// ms at most, the polls come about five times a second even when nothing arrives.
Phone::End Phone::Run() {
  constexpr su_duration_t PollMs = 200, ResolverPollMs = 10;
  bool mustMove = false;
  while (!IsDone() && !mustMove) {
    su_root_step(agent.Root(), registration.IsResolving() ? ResolverPollMs : PollMs);
    agent.CloseSurplusConnections();
    std::unique_lock guard(connection.lock);
    const std::vector<Connection::Command> commands = std::exchange(connection.commands, {});
    guard.unlock();
    for (const auto& command : commands) Try([&] { command(*this); });
    Try([&] { registration.Poll(); });
    for (auto& entry : calls) Try([&] { entry.second.Poll(); });
    mustMove = CheckAddress();
    for (auto& entry : calls)
      if (mustMove) entry.second.Drop(503);
    std::erase_if(calls, [](const auto& entry) { return entry.second.IsOver(); });

    // The queue is swapped out first, because a delivered event may queue others, as a retried
    // INVITE does; those wait for the next pass.
    for (const PendingEvent& event : std::exchange(events, {})) {
      const Handlers handlers = connection.BeginEvent(event.call, event.endsCall);
      Try([&] { event.deliver(handlers); });
      connection.EndEvent();
    }
  }
  // The eventfd belongs to the Connection and outlives this phone; after a move the next phone
  // registers it with the root of its own agent.
  su_root_deregister(agent.Root(), wakeUpIndex);
  return mustMove ? End::Move : End::Quit;
}

// The first adapter may be gone for a moment only, and the next one lead to no registrar: it may be a bridge for
// containers.
bool Phone::CheckAddress() {
  constexpr auto CheckPeriod = 1s;
  constexpr int MostChecksWithoutAddress = 5;
  const std::string& own = agent.account.localAddress;
  if (!agent.account.followsAdapter || Clock::now() < nextAddressCheck) return false;
  nextAddressCheck = Clock::now() + CheckPeriod;
  checksWithoutAddress = agent.HasAddress() ? 0 : checksWithoutAddress + 1;
  const std::string first = FirstAdapterAddress();
  if (first.empty() || first == own) return false;
  // Checks are at least a second apart, and the address has to be missing for six in a row before
  // the phone moves in spite of a call or a registration, and then only with a way to the
  // registrar. With no calls and HasRegistered false, it moves as soon as the first adapter's
  // address differs.
  return (checksWithoutAddress > MostChecksWithoutAddress && agent.HasWayToRegistrar()) ||
         (calls.empty() && !registration.HasRegistered());
}

bool Phone::IsDone() const {
  return quitTime && ((calls.empty() && registration.IsIdle()) || Clock::now() > *quitTime);
}

Call& Phone::AddCall(CallNumber number) {
  const Call::Handlers handlers = {.onRing = Deferred(&Handlers::onRing, number),
                                   .onStart = Deferred(&Handlers::onCallStart, number),
                                   .onEnd = Deferred(&Handlers::onCallEnd, number, true)};
  return calls.try_emplace(number, agent, connection.link, handlers).first->second;
}

void Phone::Dial(CallNumber number, const std::string& peer, const MediaFormat& format) {
  AddCall(number).Dial(peer, format);
}

// Anybody may send messages, so only an INVITE that may ring gets a transaction. The others leave nothing behind.
void Phone::OnMessage(Message message, sip_t& request) {
  if (!request.sip_request || request.sip_request->rq_method == sip_method_ack) return;
  if (const int status = AnswerAtOnce(request, SenderAddress(message))) {
    nta_msg_treply(agent.Transactions(), message.release(), status, sip_status_phrase(status),
                   SIPTAG_ALLOW_STR(AllowedMethods), SIPTAG_ACCEPT_STR(SdpType), TAG_END());
    return;
  }
  // The transaction takes over the message, and request points into it, so the headers stay
  // readable as long as the transaction lives.
  nta_incoming_t* const invite =
      nta_incoming_create(agent.Transactions(), nullptr, message.release(), &request, TAG_END());
  if (invite) TakeInvite(invite, request);
}

void Phone::TakeInvite(nta_incoming_t* transaction, const sip_t& request) {
  const int refusal = OnInvite(transaction, request);
  if (!refusal) return;
  // From here the transaction is owned and ends with the scope. nta_check_required sends its own
  // 420, so a reply goes out only while no final status has been sent.
  const ServerTransaction refused(transaction);
  if (nta_incoming_status(transaction) < StatusOk)
    nta_incoming_treply(transaction, refusal, sip_status_phrase(refusal), TAG_END());
}

// Returns the status of the response, or 0 for an INVITE that is to be looked at.
int Phone::AnswerAtOnce(const sip_t& request, const std::string& sender) {
  // A To tag places the request in a dialog, and one that ends up here is matched to none, which
  // is what 481 tells the peer.
  if (request.sip_to->a_tag) return 481;
  // Scanners on the internet try number after number; the host is not to ring for those. The registrar means us, also
  // where our number is not the login.
  if (!agent.IsRegistrar(sender) && !agent.IsOwnUser(*request.sip_request->rq_url)) return 404;
  if (request.sip_request->rq_method == sip_method_invite)
    return agent.ServerTransactionCount() < MostServerTransactions ? 0 : 503;
  if (request.sip_request->rq_method == sip_method_message)
    Deferred (&Handlers::onMessage)(UriText(request.sip_from->a_url), UriText(request.sip_to->a_url));
  return StatusForPlainRequest(request);
}

// Checks the request first and takes the line last, so that a malformed INVITE never occupies it.
// A result of 0 means that the transaction has gone to a Call or into the event queue, and the
// caller must leave it alone.
int Phone::OnInvite(nta_incoming_t* transaction, const sip_t& request) {
  if (!request.sip_contact) return 400;
  if (const int refusal = nta_check_required(transaction, &request, nullptr, TAG_END())) return refusal;
  std::optional<SessionDescription> offer;
  if (const int refusal = ReadOffer(request, &offer)) return refusal;

  const IncomingCall incoming = {.from = UriText(request.sip_from->a_url),
                                 .to = UriText(request.sip_to->a_url),
                                 .address = SenderAddress(Message(nta_incoming_getrequest(transaction))),
                                 .callId = request.sip_call_id->i_id,
                                 .codes = offer ? CodesOf(*offer) : StreamCodes{}};
  std::unique_lock guard(connection.lock);
  if (!connection.isInSession) return 480;
  const CallNumber number = connection.TakeLine(incoming.callId);
  guard.unlock();
  if (!number) {
    // One yielding call is enough. The INVITE then goes to the back of the event queue, behind an
    // end that is already queued there, and runs through OnInvite again, where it takes the line
    // if that is free by then.
    const auto yields = [&](auto& entry) { return entry.second.YieldTo(request, incoming.address); };
    if (std::ranges::none_of(calls, yields)) return 486;
    // The line is free once the host has heard of the end.
    events.push_back({0, false, [=, this, &request](const Handlers&) { TakeInvite(transaction, request); }});
    return 0;
  }
  // Queued before Ring is called, so that the host hears of the call before any event that Ring
  // causes.
  Deferred(&Handlers::onIncomingCall, number)(incoming);
  AddCall(number).Ring(transaction, request, std::move(offer));
  return 0;
}

void Serve(Connection& connection, Account account, std::promise<bool>& isOpen) {
  std::optional<Phone> phone;
  bool hasOpened = false;
  // On a move, emplace destroys the old phone before it builds the next, so the two never exist
  // side by side. The handlers, the posted commands and the session flag are in the Connection and
  // survive the move.
  const auto open = [&] { hasOpened = phone.emplace(connection, account).Open(); };
  Try(open);
  // Set on failure too, since the creator blocks until it has a result.
  isOpen.set_value(hasOpened);
  while (hasOpened && phone->Run() == Phone::End::Move) {
    // Another program may have the port there, and the next address may be lost at once.
    for (hasOpened = false; !hasOpened && !connection.IsDestroyed();) {
      account.localAddress = FirstAdapterAddress();
      if (!account.localAddress.empty()) Try(open);
      if (!hasOpened) std::this_thread::sleep_for(1s);
    }
    if (!hasOpened) return;
    CompanionLog("[SIP] the phone has moved to %s", account.localAddress.c_str());
    if (connection.IsInSession()) phone->registration.Start();
  }
}

template <class Handler>
void Register(Connection& connection, Handler Handlers::*slot, Handler handler) {
  const std::lock_guard guard(connection.lock);
  connection.handlers.*slot = std::move(handler);
}

} // namespace

ConnectionPtr TySipCreateClientConnection(const Account& account) {
  const std::optional<Account> complete = CompleteAccount(account);
  if (!complete || !PrepareMedia()) return nullptr;
  const auto connection = std::make_shared<Connection>();
  const auto isOpen = std::make_shared<std::promise<bool>>();
  {
    const std::lock_guard guard(connection->lock);
    // The thread's function holds the connection by shared_ptr, so the connection cannot be
    // destroyed under a running Serve, even if the host lets go of it.
    connection->thread = platform::LeavableThread(
        "orva-sip", [connection, account = *complete, isOpen] { Serve(*connection, account, *isOpen); });
  }
  if (isOpen->get_future().get()) return connection;
  connection->thread.Join(platform::WithoutLimit); // it calls no handler
  return nullptr;
}

void TySipDestroyClientConnection(Connection& connection) {
  std::unique_lock guard(connection.lock);
  if (std::exchange(connection.isDestroyed, true)) return;
  connection.Post(&Phone::Quit);
  // The thread ends in bounded time unless a handler holds it up.
  bool hasEnded = false;
  do {
    // The lock is let go for Join, because the thread needs it to fetch the Quit command. A
    // running handler ends the wait, since it may be waiting for this caller or be the caller
    // itself.
    guard.unlock();
    hasEnded = connection.thread.Join();
    guard.lock();
  } while (!hasEnded && !connection.isInHandler);
  // With the handlers emptied, no later event reaches the host. The old ones die at the end of the
  // function, after the unlock, so what they own is destroyed without the lock held.
  const Handlers released = std::exchange(connection.handlers, {});
  guard.unlock();
}

std::shared_ptr<call::CallLink> LinkOf(const Connection& connection) { return connection.link; }

void TySipRegisterEventRegisterLoginCallback(Connection& connection, StatusHandler handler) {
  Register(connection, &Handlers::onLogin, std::move(handler));
}
void TySipRegisterEventRegisterLogoutCallback(Connection& connection, StatusHandler handler) {
  Register(connection, &Handlers::onLogout, std::move(handler));
}
void TySipRegisterEventIncomingCallCallback(Connection& connection, IncomingCallHandler handler) {
  Register(connection, &Handlers::onIncomingCall, std::move(handler));
}
void TySipRegisterEventCallRingCallback(Connection& connection, RingHandler handler) {
  Register(connection, &Handlers::onRing, std::move(handler));
}
void TySipRegisterEventCallStartCallback(Connection& connection, StartHandler handler) {
  Register(connection, &Handlers::onCallStart, std::move(handler));
}
void TySipRegisterEventCallEndCallback(Connection& connection, StatusHandler handler) {
  Register(connection, &Handlers::onCallEnd, std::move(handler));
}
void TySipRegisterEventMessageCallback(Connection& connection, MessageHandler handler) {
  Register(connection, &Handlers::onMessage, std::move(handler));
}

void TySipStartSession(Connection& connection) {
  const std::lock_guard guard(connection.lock);
  connection.isInSession = true;
  connection.Post([](Phone& phone) { phone.registration.Start(); });
}

void TySipStopSession(Connection& connection) {
  const std::lock_guard guard(connection.lock);
  connection.isInSession = false;
  connection.HangUp();
  connection.Post([](Phone& phone) { phone.registration.Stop(); });
}

void TySipSetMediaFormat(Connection& connection, const MediaFormat& format) {
  const std::lock_guard guard(connection.lock);
  // A call gets its copy when it is started or accepted, so a change here reaches the next call
  // and not a running one.
  connection.format = format;
}

bool HasCall(Connection& connection) {
  const std::lock_guard guard(connection.lock);
  return connection.line != 0;
}

bool TySipStartCall(Connection& connection, const std::string& peer) {
  const std::lock_guard guard(connection.lock);
  // An empty id marks a call of ours, which TySipAcceptCall cannot match. True says that the line
  // is taken; how the dialing goes comes through the handlers.
  const CallNumber number = connection.isInSession ? connection.TakeLine({}) : 0;
  if (!number) return false;
  connection.Post([number, peer, format = connection.format](Phone& phone) { phone.Dial(number, peer, format); });
  return true;
}

bool TySipAcceptCall(Connection& connection, const std::string& callId) {
  const std::lock_guard guard(connection.lock);
  if (!connection.line || callId.empty() || callId != connection.incomingCallId) return false;
  connection.Post([number = connection.line, format = connection.format](Phone& phone) {
    if (Call* const call = phone.FindCall(number)) call->Answer(format);
  });
  return true;
}

bool TySipStopCall(Connection& connection) {
  std::unique_lock guard(connection.lock);
  const CallNumber number = connection.HangUp();
  // After the wait no handler of this call is running, unless Patience ran out first. On the
  // phone's own thread there is no wait, as a handler would be waiting for its own return.
  if (number && !connection.thread.IsCurrent())
    connection.changed.wait_for(guard, platform::Patience, [&] { return connection.callInHandler != number; });
  return number != 0;
}

} // namespace orva::sip
