// What we use of libgstwebrtc. Its own headers are in a Debian package that depends on OpenCV's development files: that
// would be 155 more packages and 560 MB on every machine that builds Orva. These declarations are the library's stable
// ABI, and the calls with a browser among the tests run all of them.
#pragma once

#include <gst/gst.h>
#include <gst/sdp/sdp.h>

enum GstWebRTCBundlePolicy : int { GST_WEBRTC_BUNDLE_POLICY_MAX_BUNDLE = 3 };
enum GstWebRTCDataChannelState : int { GST_WEBRTC_DATA_CHANNEL_STATE_OPEN = 2 };
enum GstWebRTCPeerConnectionState : int { GST_WEBRTC_PEER_CONNECTION_STATE_CONNECTED = 2 };
enum GstWebRTCRTPTransceiverDirection : int { GST_WEBRTC_RTP_TRANSCEIVER_DIRECTION_SENDRECV = 4 };
enum GstWebRTCSDPType : int { GST_WEBRTC_SDP_TYPE_OFFER = 1, GST_WEBRTC_SDP_TYPE_ANSWER = 3 };

struct GstWebRTCSessionDescription {
  GstWebRTCSDPType type;
  GstSDPMessage* sdp;
};
struct GstWebRTCDataChannel; // a GObject

#define GST_TYPE_WEBRTC_SESSION_DESCRIPTION (gst_webrtc_session_description_get_type())

extern "C" {

GType gst_webrtc_session_description_get_type();
GstWebRTCSessionDescription* gst_webrtc_session_description_new(GstWebRTCSDPType type, GstSDPMessage* sdp);
void gst_webrtc_session_description_free(GstWebRTCSessionDescription* description);

gboolean gst_webrtc_data_channel_send_data_full(GstWebRTCDataChannel* channel, GBytes* data, GError** error);
gboolean gst_webrtc_data_channel_send_string_full(GstWebRTCDataChannel* channel, const char* text, GError** error);
void gst_webrtc_data_channel_close(GstWebRTCDataChannel* channel);

} // extern "C"
