// This tests an export on a numbered part of an object, as the sessions of a server are.
#include "core/api/callback_family.h"

#include <gtest/gtest.h>

namespace orva {
namespace {

using Callback = uint32_t (*)(void* server, uint32_t session, double time, void* user);

struct Session : HostCaller<void*, uint32_t> {
  using HostCaller::HostCaller;
  HostCallback<Callback> tick;
};

struct Server : HandleObject {
  Session session{Handle(), 3};
  Session* FindSession(uint32_t number) { return number == 3 ? &session : nullptr; }
};

Locator<Session> SessionOf(void* server, uint32_t number) {
  return Locate<Server>(server).Child(number, &Server::FindSession, "no session %u", status::NotUsable);
}

TEST(Locator, LogsAndRefusesByWhatIsMissing) {
  static std::string log;
  void* const server = Handles<Server>().Add(std::make_shared<Server>());
  const std::string shown = Address{server}.Text();
  SetLogReceiver([](const char* line) { log += line; });
  const auto logOf = [](void* handle, uint32_t number, Status expected) {
    log.clear();
    EXPECT_EQ(RegisterCallback("REGISTER", SessionOf(handle, number), &Session::tick, Callback(), nullptr), expected);
    return log;
  };
  EXPECT_EQ(logOf(server, 3, status::Success), "[OV] REGISTER( " + shown + ", 03, 00000000, 00000000 )\n");
  EXPECT_EQ(logOf(server, 4, status::NotUsable),
            "[OV] REGISTER( " + shown + ", 04, 00000000, 00000000 )\n[OV] FAIL!! (status 4) no session 4\n");
  EXPECT_EQ(logOf(nullptr, 3, status::InvalidArgument), "[OV] FAIL!! (status 5) the handle is null\n");
  Handles<Server>().Remove(server);
  EXPECT_TRUE(
      logOf(server, 3, status::InvalidArgument).starts_with("[OV] FAIL!! (status 5) " + shown + " is destroyed"));
  SetLogReceiver(nullptr);
}

TEST(Locator, APartKeepsItsOwnerAliveAndCallsWithItsAddress) {
  void* const server = Handles<Server>().Add(std::make_shared<Server>());
  const auto session = SessionOf(server, 3);
  const std::weak_ptr<Server> owner = Handles<Server>().Remove(server);
  EXPECT_FALSE(owner.expired());
  session->tick.Set([](void* handle, uint32_t number, double, void* user) { return handle == user ? number : 0; },
                    server);
  EXPECT_EQ(session->Call(session->tick, 0.5), 3u);
}

} // namespace
} // namespace orva
