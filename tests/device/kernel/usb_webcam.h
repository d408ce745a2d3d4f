// This is a USB webcam with a microphone, as the kernel's drivers for such devices see it. It is plugged into the
// kernel's virtual host controller, which needs the module vhci-hcd.
#pragma once

#include <atomic>
#include <cstdint>
#include <deque>
#include <memory>
#include <string>
#include <thread>
#include <vector>

namespace orva::test {

// It sends the numbered frame: JPEG of 640x480 at up to 30 frames a second, and YUY2 of 320x240. All seconds of its own
// clock begin with a white frame and a tone, for a tenth of a second.
class UsbWebcam {
 public:
  struct Options {
    int port = 0; // 0..7
    std::string name = "Webcam";
    uint32_t microphoneRate = 16000; // 0: it has none
    double toneHertz = 1000;
    int refusedStarts = 0;
    bool sendsH264 = false; // alone, of 640x480 and without white frames
  };
  explicit UsbWebcam(Options options);
  ~UsbWebcam(); // unplugs it
  UsbWebcam(const UsbWebcam&) = delete;

 private:
  struct Packet { // of USB over IP, big-endian
    uint32_t command, sequence, device, isInput, endpoint, status, length, first, packets, interval;
    uint8_t setup[8];
  };
  using Bytes = std::vector<uint8_t>;

  void Serve();
  void Receive();
  void Cancel(const Packet& packet);
  void Answer(const Packet& packet, int status, const Bytes& data = {}, const std::vector<uint32_t>& parts = {});
  // Returns false for a request that the device doesn't know.
  bool Control(const uint8_t* setup, const Bytes& sent, Bytes* answer);
  bool Describe(uint32_t kind, uint32_t number, Bytes* answer) const;
  bool Negotiate(uint32_t request, uint32_t selector, const Bytes& sent, Bytes* answer);
  void SendVideo(double now);
  void SendAudio(double now);

  const Options options;
  const Bytes configuration;
  int socket = -1;
  std::atomic<bool> isEnding = false;
  std::vector<Bytes> h264;
  Bytes mode; // what the driver has chosen
  std::deque<Packet> videoRequests, audioRequests;
  Bytes frame;
  size_t frameSent = 0;
  uint32_t frameNumber = 0;
  double frameDue = 0, audioDue = 0;
  int refusals;
  std::thread thread;
};

} // namespace orva::test
