#include "companions/sip/registration.h"

#include "companions/log.h"
#include "companions/net/encoding.h"
#include "companions/net/endpoint.h"
#include "companions/net/resolve.h"
#include "platform/thread.h"

#include <system_error>
#include <thread>

namespace orva::sip {
namespace {

using namespace std::chrono_literals;

// The registration is short, because a registrar that restarts forgets us until the next renewal, and so does a NAT
// router.
constexpr uint32_t WishedSeconds = 60, MostSeconds = 86400;
constexpr auto FirstRetryDelay = 1s, LongestRetryDelay = 30s;

int RefuseRequest(void*, nta_leg_t*, nta_incoming_t*, const sip_t*) { return 481; }

} // namespace

Registration::Registration(Agent& agent, StatusHandler onLogin, StatusHandler onLogout)
    : agent(agent),
      onLogin(std::move(onLogin)),
      onLogout(std::move(onLogout)),
      retryDelay(FirstRetryDelay),
      askedSeconds(WishedSeconds) {}

void Registration::Start() {
  if (!leg) leg = agent.MakeLeg(agent.OwnUri(), RefuseRequest, nullptr);
  Resolve();
}

void Registration::Stop() {
  if (lastStatus != StatusOk) {
    phase = Phase::Idle;
    return request.reset();
  }
  phase = Phase::Leaving;
  lastStatus = 0;
  Send(0, [this](int status, const sip_t*) {
    if (status < 200) return;
    phase = Phase::Idle;
    onLogout(status);
  });
}

// The system's resolver also knows the hosts file, which sofia's doesn't. It can't be interrupted, so it gets a thread
// that nobody waits for.
void Registration::Resolve() {
  phase = Phase::Resolving;
  const std::string& host = agent.account.registrar;
  std::packaged_task<std::vector<std::string>()> task([host] { return net::ResolveAddresses(host); });
  address = task.get_future();
  if (host.find_first_not_of("0123456789.") == host.npos) return task();
  try {
    std::thread([task = std::move(task)]() mutable {
      platform::NameThread("orva-sip-dns");
      task();
    }).detach();
  } catch (const std::system_error& error) { // the limit of threads: the address from before may still do
    CompanionLog("[SIP] orva-sip-dns FAIL!! %s", error.what());
    std::promise<std::vector<std::string>> nothing;
    nothing.set_value({});
    address = nothing.get_future();
  }
}

void Registration::Poll() {
  if (phase == Phase::Waiting && Clock::now() >= due) Resolve();
  if (phase != Phase::Resolving || address.wait_for(0s) != std::future_status::ready) return;
  std::vector<std::string> found = address.get();
  std::erase_if(found, [](const std::string& each) { return each.find(':') != each.npos; });
  if (found.empty()) CompanionLog("[SIP] no IPv4 address for %s", agent.account.registrar.c_str());
  serverCount = std::max(found.size(), size_t(1));
  std::ranges::rotate(found, found.begin() + ptrdiff_t(failures % serverCount));
  // A provider's name may give another address each time, and any of them may call.
  std::vector<std::string>& known = agent.registrarAddresses;
  std::erase_if(known, [&](const std::string& each) { return std::ranges::count(found, each); });
  known.insert(known.begin(), found.begin(), found.end());
  if (agent.registrarAddresses.empty()) return Fail(503);
  phase = Phase::Registering;
  Send(askedSeconds, std::bind_front(&Registration::OnResponse, this));
}

void Registration::Send(uint32_t seconds, Request::Handler onResponse) {
  request.emplace(
      agent, leg.get(),
      Request::Content{.method = sip_method_register, .uri = "sip:" + agent.account.domain, .expires = seconds},
      std::move(onResponse));
  request->Send();
}

void Registration::OnResponse(int status, const sip_t* response) {
  if (status < 200) return;
  if (status < 300) {
    retryDelay = FirstRetryDelay;
    return Conclude(StatusOk, GrantedSeconds(*response) * 500ms);
  }
  const unsigned long least = status == 423 && response->sip_min_expires ? response->sip_min_expires->me_delta : 0;
  if (least <= askedSeconds || least > MostSeconds) return Fail(status);
  askedSeconds = uint32_t(least);
  TryAgain();
}

uint32_t Registration::GrantedSeconds(const sip_t& response) const {
  unsigned long seconds = response.sip_expires ? response.sip_expires->ex_delta : askedSeconds;
  for (const sip_contact_t* contact = response.sip_contact; contact; contact = contact->m_next)
    if (contact->m_expires && agent.IsOwnContact(*contact->m_url))
      seconds = net::ParseNumber<uint32_t>(contact->m_expires).value_or(askedSeconds);
  return uint32_t(std::clamp<unsigned long>(seconds, 2, askedSeconds));
}

void Registration::Conclude(int status, Clock::duration untilNext) {
  phase = Phase::Waiting;
  due = Clock::now() + untilNext;
  hasRegistered |= status == StatusOk;
  if (std::exchange(lastStatus, status) != status) onLogin(status);
}

void Registration::TryAgain() {
  phase = Phase::Waiting;
  due = Clock::now();
}

// A provider's name may have the addresses of several servers. Only when none of them can be reached, that is reported.
void Registration::Fail(int status) {
  const bool isReached = status != 408 && status != 503;
  if (++failures % serverCount && !isReached) return TryAgain();
  Conclude(status, std::exchange(retryDelay, std::min(2 * retryDelay, LongestRetryDelay)));
}

} // namespace orva::sip
