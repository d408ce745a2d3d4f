/*
 * Hooks every jitter buffer that the rtpbin makes, and keeps a Stream for it. Packets going in
 * feed its ArrivalTimes, sender reports tie its clock to the peer's, and packets coming out get a
 * new PTS. On the way out, Align compares the stream with the others of the same CNAME and delays
 * it to match the slowest. The hooks run on several threads, so they change shared state under the
 * one lock. When a clock jumps, the reports are cleared and the last delay stays in use until new
 * ones come.
 */
#include "companions/engine/network/call/lip_sync.h"

#include "companions/engine/network/call/pipeline.h"
#include "companions/engine/network/call/rtp_header.h"

#include <algorithm>
#include <cstdlib>

#include <gst/rtp/gstrtcpbuffer.h>

namespace orva::call {
namespace {

// What was reported before is void when the peer has set its clock, or a stream's has stood still for a while, as that
// of Chromium's sound does in an outage.
constexpr int64_t LeastJump = GST_SECOND / 2, LeastStandstill = GST_SECOND / 10;

// Returns 0 while it is not known.
uint32_t ClockRateOf(GstElement* jitterBuffer, GstBuffer* packet) {
  GstCaps* caps = nullptr;
  g_signal_emit_by_name(jitterBuffer, "request-pt-map", guint(RtpHeader(packet).payloadType), &caps);
  return ClockRateIn(CapsRef(caps).get());
}

// Returns the sender's CNAME, or nothing.
std::string NameIn(GstBuffer* compound) {
  std::string name;
  GstRTCPBuffer rtcp = GST_RTCP_BUFFER_INIT;
  if (!compound || !gst_rtcp_buffer_map(compound, GST_MAP_READ, &rtcp)) return name;
  GstRTCPPacket packet;
  for (bool more = gst_rtcp_buffer_get_first_packet(&rtcp, &packet); more && name.empty();
       more = gst_rtcp_packet_move_to_next(&packet)) {
    // The sender report comes first in a compound, so other types are passed over until an SDES
    // packet turns up.
    if (gst_rtcp_packet_get_type(&packet) != GST_RTCP_TYPE_SDES || !gst_rtcp_packet_sdes_first_item(&packet)) continue;
    GstRTCPSDESType type;
    guint8 length = 0, *text = nullptr;
    for (bool entry = gst_rtcp_packet_sdes_first_entry(&packet); entry && name.empty();
         entry = gst_rtcp_packet_sdes_next_entry(&packet))
      if (gst_rtcp_packet_sdes_get_entry(&packet, &type, &length, &text) && type == GST_RTCP_SDES_CNAME)
        name.assign(reinterpret_cast<const char*>(text), length);
  }
  // The text points into the mapped buffer, so the name had to be copied before this.
  gst_rtcp_buffer_unmap(&rtcp);
  return name;
}

} // namespace

// The object must be owned by a shared_ptr already, or shared_from_this throws. The handler then
// keeps it alive.
void LipSync::Watch(GstElement* rtpbin) {
  g_object_set(rtpbin, "max-ts-offset", gint64(1), nullptr); // it would move the streams by estimates of its own
  OnSignal<void(GstElement*, GstElement*, guint, guint)>(
      rtpbin, "new-jitterbuffer",
      [self = shared_from_this()](GstElement*, GstElement* buffer, guint, guint) { self->Add(buffer); });
}

void LipSync::Add(GstElement* jitterBuffer) {
  const auto stream = std::make_shared<Stream>();
  {
    const std::lock_guard guard(lock);
    // Streams that have gone are swept out only here, so every other walk through the list must
    // still check what lock() returns.
    std::erase_if(streams, [](const std::weak_ptr<Stream>& each) { return each.expired(); });
    streams.push_back(stream);
  }
  const auto self = shared_from_this();
  OnSignal<void(GstElement*, GstStructure*)>(
      jitterBuffer, "handle-sync",
      [self, stream](GstElement*, GstStructure* report) { self->TakeReport(*stream, report); });
  const auto watch = [&](const char* pad, std::function<PadProbe> probe) {
    AddProbe(Ref<GstPad>(gst_element_get_static_pad(jitterBuffer, pad)).get(), GST_PAD_PROBE_TYPE_BUFFER,
             std::move(probe));
  };
  watch("sink", [self, stream, jitterBuffer](GstPad*, GstPadProbeInfo* info) {
    self->TakePacket(*stream, jitterBuffer, GST_PAD_PROBE_INFO_BUFFER(info));
    return GST_PAD_PROBE_OK;
  });
  watch("src", [self, stream](GstPad*, GstPadProbeInfo* info) {
    // This may put a copy in place of the buffer and give up the old one, so info->data must be
    // set to the result, or the pad would push a buffer that it no longer owns.
    GstBuffer* const packet = gst_buffer_make_writable(GST_PAD_PROBE_INFO_BUFFER(info));
    info->data = packet;
    self->SetTime(*stream, packet);
    return GST_PAD_PROBE_OK;
  });
}

void LipSync::TakePacket(Stream& stream, GstElement* jitterBuffer, GstBuffer* packet) {
  if (!GST_BUFFER_DTS_IS_VALID(packet)) return;
  // The signal runs handlers from elsewhere, so it is emitted before the lock is taken. While the
  // rate is unknown, each packet asks again.
  const uint32_t newClockRate = stream.arrivals ? 0 : ClockRateOf(jitterBuffer, packet); // only this thread sets it
  const std::lock_guard guard(lock);
  if (newClockRate) stream.arrivals.emplace(newClockRate);
  if (!stream.arrivals) return;
  const int64_t before = stream.arrivals->Way();
  stream.arrivals->Take(RtpHeader(packet).time, int64_t(GST_BUFFER_DTS(packet)));
  // A jump of over 100 ms makes the old reports useless for comparing this stream with others.
  if (std::abs(stream.arrivals->Way() - before) > LeastStandstill) stream.reports.clear();
}

void LipSync::TakeReport(Stream& stream, const GstStructure* report) {
  constexpr size_t MostReports = 7;
  guint64 rtpTime = 0, peerTime = 0;
  GstBuffer* compound = nullptr;
  if (!gst_structure_get(report, "sr-ext-rtptime", G_TYPE_UINT64, &rtpTime, "sr-ntpnstime", G_TYPE_UINT64, &peerTime,
                         "sr-buffer", GST_TYPE_BUFFER, &compound, nullptr))
    return;
  // This takes over the reference from the structure, so it stands before the next return, which
  // would otherwise leak the buffer.
  const std::string name = NameIn(BufferRef(compound).get());
  if (!peerTime || rtpTime == GST_CLOCK_TIME_NONE) return;

  const std::lock_guard guard(lock);
  if (!stream.arrivals || stream.arrivals->IsStalled()) return;
  // What to add to a media time to get the peer's time: 5 s on the stream's clock reported as 105
  // s gives 100 s.
  const int64_t toPeerClock = int64_t(peerTime) - stream.arrivals->MediaTimeOf(uint32_t(rtpTime));
  if (!stream.reports.empty() && std::abs(toPeerClock - stream.toPeerClock) > LeastJump)
    for (const auto& each : streams)
      if (const auto other = each.lock()) other->reports.clear(); // the peer has set its clock
  stream.reports.push_back(toPeerClock);
  if (stream.reports.size() > MostReports) stream.reports.pop_front();
  // Some peers report when they have sent something, which may be a while after its time.
  std::vector<int64_t> sorted(stream.reports.begin(), stream.reports.end());
  std::ranges::sort(sorted);
  // The median, so a few late reports don't count: the 4th of 7. Of an even number it is the
  // lesser of the middle two, as late reports err upwards.
  stream.toPeerClock = sorted[(sorted.size() - 1) / 2];
  stream.name = name;
}

void LipSync::SetTime(Stream& stream, GstBuffer* packet) {
  const std::lock_guard guard(lock);
  if (!stream.arrivals) return;
  if (!stream.reports.empty()) Align(stream);
  const int64_t time = std::min(stream.arrivals->TimeOf(RtpHeader(packet).time), stream.arrivals->LatestArrival());
  // GstClockTime is unsigned, so a negative time would turn into a huge one.
  GST_BUFFER_PTS(packet) = GstClockTime(std::max<int64_t>(time + stream.delay, 0));
}

// The caller holds the lock.
void LipSync::Align(Stream& stream) const {
  constexpr int64_t MostDelay = 3 * GST_SECOND;
  // This still contains the unknown difference between the peer's clock and ours, which cancels
  // out when two streams of one peer are subtracted. With 80 ms for sound and 200 ms for the
  // picture, the sound waits 120 ms and the picture 0.
  const auto wayFromCapture = [](const Stream& each) { return each.arrivals->Way() - each.toPeerClock; };
  int64_t longest = wayFromCapture(stream);
  for (const std::weak_ptr<Stream>& each : streams)
    if (const auto other = each.lock(); other && !other->reports.empty() && other->name == stream.name)
      longest = std::max(longest, wayFromCapture(*other));
  // Never negative, since longest starts with the stream's own way. Beyond 3 seconds the earlier
  // delay is kept.
  if (const int64_t delay = longest - wayFromCapture(stream); delay <= MostDelay) stream.delay = delay;
}

} // namespace orva::call
