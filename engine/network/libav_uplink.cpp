/*
 * Publishes chunks through libavformat's I/O layer to a URL, within a time limit for each step.
 * Connect has to succeed before Write, because `io` is null until then. Each step sets a new
 * deadline, which libavformat checks through the interrupt callback while it waits, and Check
 * turns the result into a log line and `hasFailed`.
 */
#include "companions/log.h"
#include "companions/redact.h"
#include "engine/libav.h"
#include "engine/network/publisher.h"

extern "C" {
#include <libavformat/avio.h>
}

namespace orva::network {
namespace {

class LibavUplink : public Uplink {
 public:
  LibavUplink(const UplinkSettings& settings, std::string url, LibavOptions options)
      : settings(settings), url(std::move(url)), options(std::move(options)) {}

  ~LibavUplink() override {
    // Closing may still send buffered data, so it gets a full timeout of its own. After a failure
    // the old deadline stays, and closing adds no second wait.
    if (!hasFailed) SetDeadline();
    avio_closep(&io);
  }

  bool Connect() override {
    AVDictionary* dictionary = nullptr;
    for (const auto& [key, value] : options) av_dict_set(&dictionary, key.c_str(), value.c_str(), 0);
    // The callback keeps `this`, so the object must stay at its address while `io` is open.
    const AVIOInterruptCB interrupt{[](void* self) { return int(static_cast<LibavUplink*>(self)->MustGiveUp()); },
                                    this};
    SetDeadline();
    const int result = avio_open2(&io, url.c_str(), AVIO_FLAG_WRITE, &interrupt, &dictionary);
    av_dict_free(&dictionary);
    return Check(result, "can't publish to");
  }

  bool Write(const Chunk& chunk) override {
    SetDeadline();
    avio_write(io, AsBytes(chunk.bytes).data(), int(chunk.bytes.size()));
    avio_flush(io);
    // avio_write returns nothing; errors are kept in the context, and the flush makes them show
    // now rather than at a later chunk.
    return Check(io->error, "lost the connection to");
  }

 private:
  void SetDeadline() { deadline = std::chrono::steady_clock::now() + settings.timeout; }
  bool MustGiveUp() const { return settings.isAborted() || std::chrono::steady_clock::now() > deadline; }

  bool Check(int result, const char* failure) {
    hasFailed = result < 0;
    if (hasFailed)
      CompanionLog("[NETWORK] %s %s : %s", failure, RedactUrl(settings.url.WithoutLogin()).c_str(),
                   result == AVERROR_EXIT ? "stopped or timed out" : LibavErrorText(result).c_str());
    return !hasFailed;
  }

  // This is a reference, so the caller's settings must outlive the uplink, including its
  // destructor.
  const UplinkSettings& settings;
  const std::string url;
  const LibavOptions options;
  AVIOContext* io = nullptr;
  std::chrono::steady_clock::time_point deadline;
  bool hasFailed = false;
};

} // namespace

std::unique_ptr<Uplink> CreateLibavUplink(const UplinkSettings& settings, std::string url, LibavOptions options) {
  return std::make_unique<LibavUplink>(settings, std::move(url), std::move(options));
}

} // namespace orva::network
