# losing_relay.py PORT TO FRAME SDP passes RTP with H.264 on to another port of loopback, but loses the last packet of one frame.
# It describes the stream in the file SDP once it listens.
import socket
import sys

relay = socket.socket(socket.AF_INET, socket.SOCK_DGRAM)
relay.bind(("127.0.0.1", int(sys.argv[1])))
with open(sys.argv[4], "w") as sdp:
    sdp.write(f"v=0\nc=IN IP4 127.0.0.1\nm=video {sys.argv[2]} RTP/AVP 96\na=rtpmap:96 H264/90000\n")
held, frame = None, -1
while True:
    packet = relay.recv(65536)
    begins_frame = not held or packet[4:8] != held[4:8]
    if held and not (begins_frame and frame == int(sys.argv[3])):
        relay.sendto(held, ("127.0.0.1", int(sys.argv[2])))
    frame += begins_frame
    held = packet
