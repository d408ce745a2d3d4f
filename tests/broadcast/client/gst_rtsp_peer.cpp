// gst_rtsp_peer ADDRESS PORT PIPELINE [USER PASSWORD] serves rtsp://ADDRESS:PORT/clip through gst-rtsp-server. Each
// client gets a pipeline of its own, with payloaders named pay0, pay1, ...; one with depayloaders named depay0, ...
// takes a publisher's stream instead. With RTSP_GROUP in the environment it also sends to that multicast address.
#include <cstring>

#include <gst/rtsp-server/rtsp-server.h>

namespace {

void RequireLogin(GstRTSPServer* server, GstRTSPMediaFactory* factory, const char* user, const char* password) {
  GstRTSPAuth* auth = gst_rtsp_auth_new();
  gst_rtsp_auth_set_supported_methods(auth, GST_RTSP_AUTH_DIGEST);
  gst_rtsp_auth_add_digest(auth, user, password,
                           gst_rtsp_token_new(GST_RTSP_TOKEN_MEDIA_FACTORY_ROLE, G_TYPE_STRING, "viewer", nullptr));
  gst_rtsp_server_set_auth(server, auth);
  gst_rtsp_media_factory_add_role(factory, "viewer", GST_RTSP_PERM_MEDIA_FACTORY_ACCESS, G_TYPE_BOOLEAN, TRUE,
                                  GST_RTSP_PERM_MEDIA_FACTORY_CONSTRUCT, G_TYPE_BOOLEAN, TRUE, nullptr);
}

} // namespace

int main(int count, char** arguments) {
  if (count < 4) return 2;
  gst_init(nullptr, nullptr);
  GstRTSPServer* server = gst_rtsp_server_new();
  gst_rtsp_server_set_address(server, arguments[1]);
  gst_rtsp_server_set_service(server, arguments[2]);
  GstRTSPMediaFactory* factory = gst_rtsp_media_factory_new();
  gst_rtsp_media_factory_set_launch(factory, arguments[3]);
  if (std::strstr(arguments[3], "depay0"))
    gst_rtsp_media_factory_set_transport_mode(factory, GST_RTSP_TRANSPORT_MODE_RECORD);
  if (const char* group = g_getenv("RTSP_GROUP")) {
    GstRTSPAddressPool* pool = gst_rtsp_address_pool_new();
    gst_rtsp_address_pool_add_range(pool, group, group, 5000, 5009, /*ttl=*/1);
    gst_rtsp_media_factory_set_address_pool(factory, pool);
    gst_rtsp_media_factory_set_protocols(factory, GST_RTSP_LOWER_TRANS_UDP_MCAST);
  }
  if (count == 6) RequireLogin(server, factory, arguments[4], arguments[5]);
  gst_rtsp_mount_points_add_factory(gst_rtsp_server_get_mount_points(server), "/clip", factory);
  if (!gst_rtsp_server_attach(server, nullptr)) return 1;
  g_main_loop_run(g_main_loop_new(nullptr, false));
}
