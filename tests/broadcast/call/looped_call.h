// This is a call with oneself: what the link's sender sends goes through the RTP payloaders and depayloaders, and comes
// back.
#pragma once

#include "engine/network/call/tracks.h"

#include <atomic>
#include <map>

#include <gtest/gtest.h>

namespace orva::test {

// The call lasts as long as this lives, and has the tracks of whichever sender runs.
class LoopedCall final : call::CallOutlet {
 public:
  // `audioName` chooses among the payload formats of one codec.
  explicit LoopedCall(std::shared_ptr<call::CallLink> shared, const char* audioName = nullptr)
      : link(std::move(shared)), audioName(audioName) {
    EXPECT_TRUE(call::StartGStreamer({"identity"}));
    pipeline.emplace([] { ADD_FAILURE() << "an element failed"; });
    EXPECT_TRUE(pipeline->Play());
    link->Connect(this);
    link->SetKeyFrameNeeded([this](uint32_t session) {
      const std::lock_guard guard(lock);
      if (const auto track = tracks.find({session, true}); track != tracks.end()) track->second.in->RequestKeyFrame();
    });
  }

  ~LoopedCall() override {
    link->SetKeyFrameNeeded(nullptr);
    link->Connect(nullptr);
    pipeline->Stop();
    tracks.clear();
    link->SetIncomingSessions({});
  }

  // These two count RTP packets of video.
  std::atomic<int> toLose = 0;
  std::atomic<size_t> fragments = 0; // those with a piece of an H.264 NAL unit
  std::atomic<bool> isStalled = false;

 private:
  struct Track {
    std::unique_ptr<call::IncomingTrack> in;
    std::unique_ptr<call::OutgoingTrack> out;
  };

  void OnSessions(const std::vector<call::SessionFormat>& sessions) override {
    if (sessions.empty()) return;
    const std::lock_guard guard(lock);
    tracks.clear();
    std::vector<call::SessionFormat> incoming = sessions;
    for (uint32_t session = 0; session < sessions.size(); ++session) {
      auto& [video, audio] = incoming[session];
      if (video) AddTrack(session, *call::FindRtpVideoCodec(video->fourCc), {});
      if (video) video = {.fourCc = video->fourCc};
      if (audio)
        AddTrack(session, *(audioName ? call::FindRtpCodec(audioName) : call::FindRtpAudioCodec(audio->code)),
                 audio->pcm);
    }
    link->SetIncomingSessions(incoming);
  }

  void AddTrack(uint32_t session, const call::RtpCodec& codec, const PcmFormat& pcm) {
    GstElement* wire = pipeline->Add("identity");
    gst_element_sync_state_with_parent(wire);
    const call::Ref<GstPad> entry(gst_element_get_static_pad(wire, "sink")),
        exit(gst_element_get_static_pad(wire, "src"));
    if (codec.isVideo)
      call::AddProbe(exit.get(), GST_PAD_PROBE_TYPE_BUFFER,
                     [this](GstPad*, GstPadProbeInfo* info) { return Carry(GST_PAD_PROBE_INFO_BUFFER(info)); });
    const uint32_t type = codec.payloadType == call::AnyPayloadType ? 96 : codec.payloadType;
    Track& track = tracks[{session, codec.isVideo}];
    track.in = call::IncomingTrack::Make(*pipeline, link, session, codec, exit.get());
    track.out =
        call::OutgoingTrack::Make(*pipeline, link, {session, &codec, pcm, type, call::RandomSsrc()}, entry.get());
    ASSERT_TRUE(track.in && track.out);
  }

  GstPadProbeReturn Carry(GstBuffer* packet) {
    constexpr uint8_t RtpHeaderBytes = 12, FragmentType = 28;
    uint8_t first = 0;
    gst_buffer_extract(packet, RtpHeaderBytes, &first, 1);
    fragments += (first & 31) == FragmentType;
    while (isStalled) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    return toLose > 0 && toLose-- ? GST_PAD_PROBE_DROP : GST_PAD_PROBE_OK;
  }

  void OnPacket(const call::MediaPacket& packet) override {
    tracks.at({packet.session, packet.isVideo}).out->Push(packet);
  }

  const std::shared_ptr<call::CallLink> link;
  const char* const audioName;
  std::optional<call::Pipeline> pipeline;
  std::mutex lock;                                   // held to change the tracks, and to read them outside the outlet
  std::map<std::pair<uint32_t, bool>, Track> tracks; // the key is the session and whether the track is video
};

} // namespace orva::test
