"""A member of a room that is written with aiortc: aiortc_peer.py PORT [call|deaf]
It calls the first other member, or answers; a deaf one opens no data channel. It sends a green picture and repeats the
texts that it gets. Once it has decoded a second of video and of sound, it says "playing"."""
import asyncio
import json
import sys

import aiohttp
from aiortc import RTCPeerConnection, RTCSessionDescription, VideoStreamTrack
from aiortc.rtcsctptransport import RTCSctpTransport
from aiortc.sdp import candidate_from_sdp
from OpenSSL import SSL

# Newer versions ask for a certificate with an elliptic key. So does this one, whatever its version.
set_ciphers = SSL.Context.set_cipher_list
SSL.Context.set_cipher_list = lambda context, _: set_ciphers(context, b'ECDHE-ECDSA-AES128-GCM-SHA256')

SECOND = {'video': 25, 'audio': 50}


def use(channel):
    async def repeat(text):
        while channel.readyState == 'connecting':  # the text has overtaken the acknowledgement of the channel
            await asyncio.sleep(0.01)
        channel.send(text)

    channel.on('message', repeat)


async def ignore(transport, data):
    pass


async def play(track, done):
    for _ in range(SECOND[track.kind]):
        await track.recv()
    done.append(track.kind)
    if len(done) == len(SECOND):
        print('playing', flush=True)
    while True:
        await track.recv()


async def main(port, calls):
    async with aiohttp.ClientSession() as http, http.ws_connect(f'ws://127.0.0.1:{port}/') as room:
        link, done, tasks = RTCPeerConnection(), [], []
        link.on('track', lambda track: tasks.append(asyncio.ensure_future(play(track, done))))
        link.on('datachannel', use)

        async def describe(make, peer):
            await link.setLocalDescription(await make())
            await room.send_json({'type': link.localDescription.type, 'to': peer, 'sdp': link.localDescription.sdp})

        await room.send_json({'type': 'login', 'name': 'aiortc'})
        async for text in room:
            message = json.loads(text.data)
            kind = message['type']
            if kind == 'welcome' and calls:
                link.addTrack(VideoStreamTrack())
                link.addTransceiver('audio', direction='recvonly')
                use(link.createDataChannel('control'))
                await describe(link.createOffer, message['members'][0]['id'])
            elif kind in ('offer', 'answer'):
                await link.setRemoteDescription(RTCSessionDescription(message['sdp'], kind))
                if kind == 'offer':
                    link.addTrack(VideoStreamTrack())
                    await describe(link.createAnswer, message['from'])
            elif kind == 'candidate':
                candidate = candidate_from_sdp(message['candidate'].split(':', 1)[1])
                candidate.sdpMLineIndex = message['sdpMLineIndex']
                await link.addIceCandidate(candidate)
            elif kind == 'bye':
                break
        await link.close()


if 'deaf' in sys.argv:
    RTCSctpTransport._handle_data = ignore
asyncio.run(main(sys.argv[1], 'call' in sys.argv))
