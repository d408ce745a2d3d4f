"""A member of a room that answers with GStreamer's webrtcbin: webrtcbin_peer.py PORT
It sends a green picture with B-frames, and a tone of 1000 Hz from one microphone."""
import asyncio
import json
import sys
import time

import aiohttp
import gi

gi.require_version('Gst', '1.0')
gi.require_version('GstSdp', '1.0')
gi.require_version('GstWebRTC', '1.0')
from gi.repository import Gst, GstSdp, GstWebRTC  # noqa: E402

# Most people send H.264 like this, with the parameter sets before every slice.
PIPELINE = """webrtcbin name=link bundle-policy=max-bundle
 videotestsrc is-live=true pattern=green ! video/x-raw,width=640,height=360,framerate=30/1
 ! x264enc bframes=2 b-adapt=false rc-lookahead=0 sliced-threads=true key-int-max=30 ! rtph264pay config-interval=-1 ! application/x-rtp,media=video,payload={H264} ! link.
 audiotestsrc is-live=true freq=1000 ! audio/x-raw,channels=1
 ! opusenc ! rtpopuspay ! application/x-rtp,media=audio,payload={OPUS} ! link."""


def payload_type(sdp, codec):
    return next(line for line in sdp.split('\r\n') if f' {codec}/' in line.upper()).split(':')[1].split()[0]


def set_description(link, side, kind, sdp):
    message = GstSdp.SDPMessage.new_from_text(sdp)[1]
    done = Gst.Promise.new()
    link.emit(f'set-{side}-description', GstWebRTC.WebRTCSessionDescription.new(kind, message), done)
    done.wait()


def answer(pipeline, link, offer):
    pipeline.set_state(Gst.State.PLAYING)
    while not all(pad.get_peer().get_current_caps() for pad in link.sinkpads):
        time.sleep(.01)
    set_description(link, 'remote', GstWebRTC.WebRTCSDPType.OFFER, offer)
    made = Gst.Promise.new()
    link.emit('create-answer', None, made)
    made.wait()
    reply = made.get_reply()  # owns what it has
    made_answer = reply.get_value('answer')
    sdp = made_answer.sdp.as_text()
    set_description(link, 'local', GstWebRTC.WebRTCSDPType.ANSWER, sdp)
    return sdp


async def main(port):
    loop, peer, link = asyncio.get_running_loop(), None, None
    async with aiohttp.ClientSession() as http, http.ws_connect(f'ws://127.0.0.1:{port}/') as room:
        def send(message):
            asyncio.run_coroutine_threadsafe(room.send_json({**message, 'to': peer}), loop)

        await room.send_json({'type': 'login', 'name': 'webrtcbin'})
        async for text in room:
            message = json.loads(text.data)
            if message['type'] == 'offer':
                peer, sdp = message['from'], message['sdp']
                pipeline = Gst.parse_launch(PIPELINE.format(**{name: payload_type(sdp, name) for name in ('H264', 'OPUS')}))
                link = pipeline.get_by_name('link')
                link.connect('on-ice-candidate', lambda _, index, candidate: send(
                    {'type': 'candidate', 'sdpMLineIndex': index, 'candidate': candidate}))
                send({'type': 'answer', 'sdp': await asyncio.to_thread(answer, pipeline, link, sdp)})
            elif message['type'] == 'candidate':
                link.emit('add-ice-candidate', message['sdpMLineIndex'], message['candidate'])


Gst.init(None)
asyncio.run(main(sys.argv[1]))
