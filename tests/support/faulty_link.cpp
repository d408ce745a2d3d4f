/*
 * Builds two hosts as network namespaces, each with a tap as its way out, and carries packets
 * between the taps on a thread of its own. Enter makes the hosts and starts that thread; RunThere
 * needs both to exist. Forward passes what it reads to Take, which drops it or queues it by the
 * time it is due. Set may change the faults meanwhile, under the lock.
 */
#include "tests/support/faulty_link.h"

#include "tests/support/child_process.h"

#include <cstring>
#include <string>

#include <fcntl.h>
#include <linux/if.h>
#include <linux/if_tun.h>
#include <poll.h>
#include <sched.h>
#include <sys/ioctl.h>
#include <unistd.h>

namespace orva::test {
namespace {

int PresentNetwork() { return open("/proc/thread-self/ns/net", O_RDONLY | O_CLOEXEC); }

// Makes this thread's network a new one, whose only way out is the tap that is returned; -1 without the right to.
int MakeHost(const char* address) {
  if (unshare(CLONE_NEWNET)) return -1;
  const int tap = open("/dev/net/tun", O_RDWR | O_NONBLOCK | O_CLOEXEC);
  ifreq request{};
  std::strcpy(request.ifr_name, "eth0");
  // Without the extra header, reads give bare Ethernet frames, which the offsets in Take rely on.
  request.ifr_flags = IFF_TAP | IFF_NO_PI;
  const std::string setUp = "sh -ec 'ip link set lo up; ip address add " + std::string(address) +
                            "/24 dev eth0; ip link set eth0 up; ip route add default dev eth0'";
  // The child inherits this thread's new network, so its commands configure that one.
  if (tap >= 0 && ioctl(tap, TUNSETIFF, &request) == 0 && ChildProcess(setUp).Wait() == 0) return tap;
  close(tap);
  return -1;
}

} // namespace

FaultyLink::FaultyLink() : home(PresentNetwork()) {}

FaultyLink::~FaultyLink() {
  // Stops and joins the thread before the taps that it reads are closed.
  thread = {};
  setns(home, CLONE_NEWNET);
  for (const int descriptor : {home, hosts[0], hosts[1], taps[0], taps[1]})
    if (descriptor >= 0) close(descriptor);
}

bool FaultyLink::Enter() {
  // Host 0 comes last because each new network becomes the calling thread's own, and the test is
  // to stay in host 0.
  for (const int host : {1, 0}) {
    taps[host] = MakeHost(host ? There : Here);
    if (taps[host] < 0) return false;
    hosts[host] = PresentNetwork();
  }
  thread = std::jthread([this](const std::stop_token& stop) { Forward(stop); });
  return true;
}

// Sockets keep the network they were made in, so those that the work opens stay on host 1
// afterwards.
void FaultyLink::RunThere(const std::function<void()>& work) const {
  setns(hosts[1], CLONE_NEWNET);
  work();
  setns(hosts[0], CLONE_NEWNET);
}

void FaultyLink::Set(const LinkFaults& changed) {
  const std::lock_guard guard(lock);
  faults = changed;
}

void FaultyLink::Take(std::vector<uint8_t> packet, Direction& direction) {
  constexpr std::chrono::milliseconds Late{15}, LongestQueue{200};
  const auto happens = [this](double percent) { return std::uniform_real_distribution(0.0, 100.0)(random) < percent; };
  constexpr size_t EthernetBytes = 14, Flags = EthernetBytes + 6;
  constexpr uint8_t MayNotBeDivided = 0x40;
  const std::lock_guard guard(lock);
  if (faults.isDown || happens(faults.loss)) return;
  // The limit leaves out the Ethernet header: with 1400, frames above 1414 bytes are too long. 0
  // means no limit.
  const bool isLong = faults.longest && packet.size() > EthernetBytes + size_t(faults.longest);
  if (isLong && packet[Flags] & MayNotBeDivided) return;
  auto due = Clock::now();
  if (faults.rate) {
    if (direction.busyUntil > due + LongestQueue) return;
    // The rate is in kilobits per second: 1500 bytes at 1000 take 12 ms. A packet starts when the
    // one before it is through, and is dropped if that is over 200 ms away.
    due = direction.busyUntil =
        std::max(due, direction.busyUntil) + std::chrono::microseconds(packet.size() * 8000 / size_t(faults.rate));
  }
  due += std::chrono::milliseconds(faults.delay);
  // The extra 15 ms let later packets overtake this one.
  direction.packets.emplace(happens(faults.reorder) ? due + Late : due, std::move(packet));
}

void FaultyLink::Forward(std::stop_token stop) {
  Direction directions[2]; // by the tap that they go to
  std::vector<uint8_t> buffer(65536);
  while (!stop.stop_requested()) {
    pollfd ready[] = {{taps[0], POLLIN, 0}, {taps[1], POLLIN, 0}};
    const bool isIdle = directions[0].packets.empty() && directions[1].packets.empty();
    // Waiting packets fall due without any input, hence the shorter wait. The limit also lets a
    // stop request be noticed.
    poll(ready, std::size(ready), isIdle ? 10 : 1);
    for (const int from : {0, 1}) {
      // The taps don't block, so read returns -1 once one is empty.
      for (ssize_t size; (size = read(taps[from], buffer.data(), buffer.size())) > 0;)
        Take({buffer.begin(), buffer.begin() + size}, directions[!from]);
      auto& arriving = directions[from].packets;
      while (!arriving.empty() && arriving.begin()->first <= Clock::now()) {
        const std::vector<uint8_t> packet = std::move(arriving.extract(arriving.begin()).mapped());
        if (write(taps[from], packet.data(), packet.size()) < 0) continue; // the other host has no room
      }
    }
  }
}

} // namespace orva::test
