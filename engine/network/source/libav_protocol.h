// A LibavProtocol has what a LibavInput does for one protocol alone: what libavformat leaves to its caller there. The
// protocols without a class of their own need nothing of it.
#pragma once

#include "engine/network/libav_network.h"
#include "engine/network/source/input.h"
#include "engine/source/byte_source.h"

namespace orva::source {

// TCP recovers from a shorter stall without a loss. After a longer one, it would wait for as long again before it
// retransmits.
constexpr std::chrono::seconds TcpSilenceLimit{8};

std::string_view SchemeOf(std::string_view url); // "file" where the URL names none

class LibavProtocol {
 public:
  static std::unique_ptr<LibavProtocol> Of(const InputRequest& request); // which must outlive it
  explicit LibavProtocol(const InputRequest& request) : request(request) {}
  virtual ~LibavProtocol() = default;
  LibavProtocol(const LibavProtocol&) = delete;
  LibavProtocol& operator=(const LibavProtocol&) = delete;

  // ---- Connecting
  virtual std::string Url() const;                // in libavformat's words
  virtual ByteSource* Bytes() { return nullptr; } // where it isn't libavformat that connects
  virtual void AddOptions(LibavOptions& /*options*/) const {}
  virtual bool IsListener() const { return false; }        // its sender may come at any time
  virtual std::string Secret() const { return ""; }        // a part of the URL that servers quote in their errors
  virtual int32_t FindRefusal(int /*error*/) { return 0; } // the network_status of a refused attempt, or 0

  // ---- Receiving
  virtual std::optional<Clock::duration> SilenceLimit() const { return std::nullopt; } // for a sender that has gone
  virtual bool HasDatagrams() const { return false; }                                  // of which some may be lost
  virtual void NoteLoss() {}
  virtual bool IsOutdated() const { return false; } // a new connection would lose less

  // ---- After the end
  virtual bool NeedsReopeningAfterSilence() const { return false; }

 protected:
  const InputRequest& request;
};

} // namespace orva::source
