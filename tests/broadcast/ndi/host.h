// This is a host for the tests of NDI. Each test has a network of its own, so its broadcasts reach nobody else.
#pragma once

#include "include/orva/broadcast_client.h"
#include "include/orva/broadcast_server.h"
#include "include/orva/ndi.h"
#include "tests/support/patterns.h"
#include "tests/support/private_network.h"
#include "tests/support/wait.h"

#include <functional>
#include <gtest/gtest.h>
#include <mutex>

namespace orva::test::ndi {

using Bytes = std::vector<uint8_t>;
using Names = std::vector<std::pair<std::string, std::string>>;

// Wraps an NDI server and client for tests and collects what the client hands out. A Server is
// created with its Video, may get audio, is started and is then fed frames and sound. A Client
// registers its callbacks when it is created, and they append to one Received under a lock, which
// tests read through Count, Gets and Seen. Pass joins the two by feeding a frame and waiting for
// it on the other side. Noise and numbered frames can be made again from their arguments, so a
// test can compute what it expects.
inline constexpr uint32_t Threaded = ORVA_BROADCAST_FLAG_NETWORK | ORVA_BROADCAST_FLAG_ENCODE,
                          Lossless = Threaded | ORVA_BROADCAST_FLAG_ON_FEEDING_THREAD;
// One frame lasts 48000 / 30 = 1600 audio samples, and a key frame is due every ten frames.
inline constexpr uint32_t Rate = 30, SampleRate = 48000, Gop = 10;
// Chooses the create function on both sides. A test for HX has to pass Hx to the server as well as
// to the client, since Raw is the default of each.
enum Kind { Raw, Hx };

class Ndi : public testing::Test {
 protected:
  // A skip in SetUp keeps the test body from running, so no server or client is made outside the
  // private network.
  void SetUp() override {
    if (!network.Enter()) GTEST_SKIP() << "no network namespace can be made";
  }
  PrivateNetwork network;
};

inline Names Enumerate() {
  Names names;
  // These start as non-null texts so that the check after the loop proves something: the call that
  // ends the list has to set both to null.
  const char *name = "", *group = "";
  while (ORVA_BROADCAST_NDI_CLIENT_ENUMERATION(&name, &group, uint32_t(names.size())) == 0)
    names.emplace_back(name, group);
  EXPECT_TRUE(!name && !group);
  return names;
}

// This searches again, since on a busy machine an answer may miss one search.
inline testing::AssertionResult ComesToList(const Names& wanted) {
  // Declared outside the lambda so that a failure can print the last list found. The lists must be
  // equal in order and length, so an unexpected extra sender fails too.
  Names found;
  if (WaitUntil([&] { return (found = Enumerate()) == wanted; })) return testing::AssertionSuccess();
  return testing::AssertionFailure() << testing::PrintToString(found);
}

// A linear congruential generator that wraps at 32 bits and gives its top byte, because the low
// bits of such a generator repeat quickly. From seed 0 the first state is 1013904223, so the first
// byte is 60. Equal arguments give equal bytes.
inline Bytes Noise(size_t size, uint32_t seed) {
  Bytes bytes(size);
  for (uint8_t& byte : bytes) byte = uint8_t((seed = seed * 1664525 + 1013904223) >> 24);
  return bytes;
}

// Describes the frames of one session. The server uses it both to set the session up and to
// describe each fed buffer, so the two cannot drift apart.
struct Video {
  uint32_t colorSpace = ORVA_COLOR_YV12, width = 128, height = 96;
  uint32_t flags = Lossless, format = ORVA_VIDEO_H264;

  Bytes Numbered(uint32_t number) const {
    return NumberedFrame(colorSpace, int(width), int(height), number, /*rgbTopFirst=*/true);
  }
};

class Server {
 public:
  // The kind stands first so that a test can write just {Hx}.
  struct Options {
    Kind kind = Raw;
    const char *name = "camera", *group = nullptr;
    uint32_t flag = 0, hasPtz = 0;
    const char* description = nullptr;
  };

  // A constructor cannot use the ASSERT macros, which return from the function. A failed create is
  // reported here, and the test goes on.
  Server(const Options& options, const Video& video) {
    const auto create = options.kind == Raw ? ORVA_CREATE_BROADCAST_NDI_SERVER : ORVA_CREATE_BROADCAST_NDI_HX_SERVER;
    EXPECT_EQ(create(0, options.name, options.group, &handle, options.flag, options.hasPtz, options.description), 0u);
    SetVideo(0, video);
  }
  Server(const Server&) = delete;
  ~Server() { ORVA_DESTROY_BROADCAST_SERVER(handle); }
  operator void*() const { return handle; }

  void SetVideo(uint32_t session, const Video& video) {
    // Remembered because Feed takes the layout and size from here. There is room for sessions 0
    // and 1 only.
    videos[session] = video;
    EXPECT_EQ(
        ORVA_SET_VIDEO_BROADCAST_SERVER_PROPERTY(handle, session, 0, video.format, video.colorSpace, video.width,
                                                 video.height, Rate, 0, 8000, 1000000, Gop, 0, 0, 0, 0, 0, video.flags),
        0u);
  }
  void SetAudio(uint32_t channels, uint32_t bits, uint32_t tracks = 1) {
    EXPECT_EQ(ORVA_SET_AUDIO_MX_BROADCAST_SERVER_PROPERTY_EX(handle, 0, tracks, 0, ORVA_AUDIO_AAC, channels, bits,
                                                             SampleRate, 0),
              0u);
  }
  // Hands back the status instead of checking it, as some tests expect a refusal.
  uint32_t Start() { return ORVA_START_BROADCAST_SERVER(handle, nullptr); }

  // Frame 0 is at 1 second and frame 3 at 1.1. Starting at 1 keeps these times apart from the 0
  // that Feed passes by default.
  static double TimeOf(uint32_t number) { return 1 + double(number) / Rate; }
  uint32_t Feed(const Bytes& frame, double time = 0, const std::string& sideData = "", uint32_t session = 0) {
    const Video& video = videos[session];
    return ORVA_SET_VIDEO_BROADCAST_SERVER_UNCOMPRESSION_BUFFER_EX(
        handle, session, video.colorSpace, int(video.width), int(video.height), frame.data(), uint32_t(frame.size()), 0,
        0, 0, 0, 0, 0, reinterpret_cast<const uint8_t*>(sideData.data()), uint32_t(sideData.size()), time);
  }
  uint32_t FeedAudio(const Bytes& pcm, double time = 0, uint32_t session = 0) {
    return ORVA_SET_AUDIO_BROADCAST_SERVER_UNCOMPRESSION_BUFFER(handle, session, pcm.data(), uint32_t(pcm.size()),
                                                                time);
  }

 private:
  void* handle = nullptr;
  Video videos[2];
};

// Compared as a whole, so a test that leaves out the audio members also demands that they are 0.
struct Format {
  uint32_t video = 0, width = 0, height = 0;
  double frameRate = 0;
  uint32_t audio = 0, channels = 0, bits = 0, sampleRate = 0;
  bool operator==(const Format&) const = default;
};

// Packets and frames are kept apart, as the first come before decoding and the second after it.
// Sound is joined into one run of bytes, with one entry in audioTimes for each block.
struct Received {
  std::vector<Format> formats;
  std::vector<uint32_t> failures;
  std::vector<Bytes> packets, frames;
  std::vector<double> frameTimes, audioTimes;
  std::vector<std::pair<size_t, std::string>> metadata; // with the count of the packets before it
  Bytes pcm;
};

// Owns a client handle whose callbacks get this object as their user pointer. It must therefore
// stay at one address, which is why it cannot be copied.
class Client {
 public:
  explicit Client(Kind kind = Raw, const char* name = "camera", const char* group = nullptr, uint32_t flag = 0,
                  uintptr_t window = 0) {
    const auto create = kind == Raw ? ORVA_CREATE_BROADCAST_NDI_CLIENT : ORVA_CREATE_BROADCAST_NDI_HX_CLIENT;
    EXPECT_EQ(create(0, name, group, &handle, flag, ORVA_ENCODER_SOFTWARE, window, 1, 0), 0u);
    // The callbacks are registered before a start is possible, so the first format and the first
    // frame are not missed.
    RegisterEvents();
    RegisterMedia();
  }
  Client(const Client&) = delete;
  // The members are still alive while this body runs, so a callback that comes during the destroy
  // finds the lock and the lists.
  ~Client() { ORVA_DESTROY_BROADCAST_CLIENT(handle); }
  operator void*() const { return handle; }

  void Start(uint32_t reconnectMilliseconds = 0) {
    EXPECT_EQ(ORVA_START_BROADCAST_CLIENT_EX(handle, 0, reconnectMilliseconds, 0, 0, 1, 0, 0, nullptr), 0u);
  }
  // Connected means that a format other than all zeros was reported. Frames may still be on their
  // way by then.
  [[nodiscard]] bool Connect() {
    Start();
    return Gets(&Received::formats, 1);
  }

  // Takes a pointer to a member so that one function serves all the lists. For pcm the count is in
  // bytes, not in blocks.
  template <class List>
  size_t Count(List Received::*list) const {
    const std::lock_guard guard(lock);
    return (received.*list).size();
  }
  // True as soon as there are at least this many. The lock is free between two looks, so the
  // callbacks can add more.
  template <class List>
  [[nodiscard]] bool Gets(List Received::*list, size_t count) const {
    return WaitUntil([&] { return Count(list) >= count; });
  }
  // Gives a copy, which stays as it is while callbacks go on adding. It includes all the kept
  // bytes, so Count is cheaper when only a number is needed.
  Received Seen() const {
    const std::lock_guard guard(lock);
    return received;
  }

  // Set these before the start.
  bool keepsBytes = true;
  // Both functions run before the data is noted and without the lock, so they may call the client.
  // Because onFrame gets the buffer itself, what it writes there is also what ends up in frames.
  std::function<void()> onPacket = [] {};
  std::function<void(uint8_t* frame)> onFrame = [](uint8_t*) {};

 private:
  // All callbacks end here. The lock cannot be taken twice by one thread, so a note must not call
  // Count or Seen. A call without a buffer, or with an empty format, is left out of the lists.
  static uint32_t Note(void* user, bool isWanted, const auto& note) {
    Client& self = *static_cast<Client*>(user);
    const std::lock_guard guard(self.lock);
    if (isWanted) note(self.received);
    return 0;
  }
  static Bytes Kept(void* user, uint8_t* buffer, uint32_t length) {
    // Without the bytes an empty entry is still added, so that counts and waits work while long
    // runs use little memory.
    return static_cast<Client*>(user)->keepsBytes ? Bytes(buffer, buffer + length) : Bytes();
  }

  void RegisterEvents() {
    // Lambdas without captures turn into plain function pointers, which is why the object travels
    // as the user argument.
    const auto connected = [](void*, uint32_t, uint32_t video, uint32_t width, uint32_t height, uint32_t, double rate,
                              uint32_t audio, uint32_t channels, uint32_t bits, uint32_t sampleRate, void* user) {
      const Format format = {video, width, height, rate, audio, channels, bits, sampleRate};
      Note(user, format != Format{}, [&](Received& seen) { seen.formats.push_back(format); });
    };
    const auto failed = [](void*, uint32_t, uint32_t failure, int32_t, void* user) {
      Note(user, true, [&](Received& seen) { seen.failures.push_back(failure); });
    };
    ORVA_REGISTER_BROADCAST_CLIENT_CONNECTED_CALLBACK(handle, connected, this);
    ORVA_REGISTER_BROADCAST_CLIENT_FAIL_CALLBACK(handle, failed, this);
  }

  void RegisterMedia() {
    const auto packet = [](void*, uint32_t, double, uint8_t* buffer, uint32_t length, uint32_t, void* user) {
      if (buffer) static_cast<Client*>(user)->onPacket();
      return Note(user, buffer, [&](Received& seen) { seen.packets.push_back(Kept(user, buffer, length)); });
    };
    const auto frame = [](void*, uint32_t, double time, uint8_t* buffer, uint32_t length, void* user) {
      if (buffer) static_cast<Client*>(user)->onFrame(buffer);
      return Note(user, buffer, [&](Received& seen) {
        seen.frames.push_back(Kept(user, buffer, length));
        seen.frameTimes.push_back(time);
      });
    };
    const auto pcm = [](void*, uint32_t, double time, uint8_t* buffer, uint32_t length, void* user) {
      return Note(user, buffer, [&](Received& seen) {
        seen.pcm.insert(seen.pcm.end(), buffer, buffer + length);
        seen.audioTimes.push_back(time);
      });
    };
    const auto metadata = [](void*, uint32_t, double, uint8_t* buffer, uint32_t length, void* user) {
      return Note(user, buffer, [&](Received& seen) {
        // The packet count is read under the same lock that guards adding packets, so it tells
        // which packet the metadata followed.
        seen.metadata.emplace_back(seen.packets.size(), std::string(buffer, buffer + length));
      });
    };
    ORVA_REGISTER_VIDEO_BROADCAST_CLIENT_CALLBACK(handle, packet, this);
    ORVA_REGISTER_VIDEO_DECODER_BROADCAST_CLIENT_CALLBACK(handle, frame, this);
    ORVA_REGISTER_AUDIO_DECODER_BROADCAST_CLIENT_CALLBACK(handle, pcm, this);
    ORVA_REGISTER_VIDEO_METADATA_BROADCAST_CLIENT_CALLBACK(handle, metadata, this);
  }

  void* handle = nullptr;
  mutable std::mutex lock; // guards what is received
  Received received;
};

// Feeds one frame and waits until the client has it, so that nothing is dropped, however slow the machine is.
[[nodiscard]] inline bool Pass(Server& server, Client& client, const Bytes& frame, double time = 0,
                               const std::string& sideData = "") {
  // Has to be read before feeding. Otherwise the frame could already be counted, and the wait
  // would be for another one that nobody feeds.
  const size_t before = client.Count(&Received::frames);
  return server.Feed(frame, time, sideData) == 0 && client.Gets(&Received::frames, before + 1);
}

// Returns an empty text when it fails.
inline std::string GetProperty(void* client, const char* name) {
  // The text is cut at the first zero byte. An empty result can mean a failure as well as an empty
  // value.
  std::string value(ORVA_CLIENT_PROPERTY_BYTES, '\0');
  return ORVA_GET_BROADCAST_CLIENT_CUSTOM_PROPERTY(client, name, value.data()) == 0 ? value.c_str() : "";
}

} // namespace orva::test::ndi
