#!/usr/bin/python3
"""A relay of rooms, which knows who may come in and nothing of what is said.

    room_relay.py

It writes its address to standard output: http://127.0.0.1:PORT. The relay is at /relay. Signatures
are checked with the library of this language. Tests tell it what to do with POST /script, an object
with a member "do":

    {"do": "passed", "text": "..."}    how often that went through: {"count"}
    {"do": "frames", "device": ID}     what that device has said since it was asked: {"kinds"}
    {"do": "rest"}                     ends all connections, and takes none until
    {"do": "wake"}
    {"do": "refuse", "codes": [...]}   takes no event until it has answered one with each of them
    {"do": "lose_keys", "count": N}    the next N deliveries of keys never arrive
"""
import asyncio
import base64
import json
import secrets
import struct

from aiohttp import WSMsgType, web
from cryptography.exceptions import InvalidSignature
from cryptography.hazmat.primitives.asymmetric import ed25519


def decode(text):
    return base64.urlsafe_b64decode(text + "=" * (-len(text) % 4))


def is_signed(device, message, signature):
    try:
        ed25519.Ed25519PublicKey.from_public_bytes(decode(device)).verify(decode(signature), message)
        return True
    except (InvalidSignature, ValueError):
        return False


def item(text):
    return struct.pack(">I", len(text.encode())) + text.encode()


class Room:
    def __init__(self, tag):
        self.tag = tag
        self.former = set()  # tags by which those may still come who have missed a change
        self.seq = 0  # of the last change of the tag
        self.revoked = set()
        self.spool = []
        self.members = {}  # their connections


class Relay:
    def __init__(self):
        self.rooms = {}
        self.passed = []
        self.kinds = {}
        self.links = set()
        self.rests = False
        self.refusals = []
        self.lost_keys = 0

    async def serve(self, request):
        if self.rests:
            raise web.HTTPServiceUnavailable()
        link = web.WebSocketResponse(max_msg_size=4 * 1024 * 1024)
        await link.prepare(request)
        self.links.add(link)
        challenge = secrets.token_hex(16)
        await link.send_json({"t": "challenge", "challenge": challenge})
        device = None
        try:
            async for message in link:
                if message.type != WSMsgType.TEXT:
                    break
                self.passed.append(message.data)
                frame = json.loads(message.data)
                if device is None:
                    said = f"brask-collab-relay-v2\n{frame['deviceId']}\n{challenge}"
                    if not is_signed(frame["deviceId"], said.encode(), frame["sig"]):
                        await link.send_json({"t": "error", "code": "auth_failed",
                                              "message": "Who are you?"})
                        break
                    device = frame["deviceId"]
                    await link.send_json({"t": "ready", "deviceId": device, "relayGeneration": "g1",
                                          "spoolEnabled": True, "spoolMaxBytesPerRoom": 1000000,
                                          "spoolTtlSecs": 3600})
                    continue
                kind = frame["t"]
                if kind == "direct_signal":
                    kind += ":" + frame["payload"]["signal"]
                self.kinds.setdefault(device, []).append(kind)
                await self.hear(link, device, frame)
        finally:
            self.links.discard(link)
            for room_id, room in self.rooms.items():
                if room.members.get(device) is link:
                    del room.members[device]
                    await self.tell(room, device, {"t": "presence", "roomId": room_id,
                                                   "deviceId": device, "online": False})
        return link

    async def tell(self, room, sender, frame):
        for member, link in list(room.members.items()):
            if member != sender and not link.closed:
                await link.send_json(frame)

    async def hear(self, link, device, frame):
        room_id = frame["roomId"]
        if frame["t"] == "subscribe":
            return await self.subscribe(link, device, room_id, frame)
        if frame["t"] == "rotate_room_auth_tag":
            return await self.rotate(link, device, room_id, frame)
        room = self.rooms.get(room_id)
        if not room or room.members.get(device) is not link:
            return await link.send_json({"t": "error", "code": "not_subscribed", "message": "No"})
        if frame["t"] == "room_event" and self.refusals:
            code = self.refusals.pop(0)
            if code == "not_subscribed":
                del room.members[device]
            await link.send_json({"t": "error", "code": code, "message": "Not now"})
        elif frame["t"] == "room_event":
            room.spool.append((device, frame["envelope"]))
            await self.tell(room, device, {"t": "room_event", "roomId": room_id,
                                           "spoolSeq": len(room.spool),
                                           "envelope": frame["envelope"]})
        elif (frame["t"] == "direct_signal" and self.lost_keys > 0 and
              frame["payload"]["signal"] == "key_envelope"):
            self.lost_keys -= 1
        elif frame["t"] == "direct_signal":
            sent = {"t": "direct_signal", "roomId": room_id, "fromDeviceId": device,
                    "payload": frame["payload"]}
            target = frame.get("targetDeviceId")
            if not target:
                await self.tell(room, device, sent)
            elif target in room.members:
                await room.members[target].send_json(sent)
            else:
                await link.send_json({"t": "error", "code": "peer_offline", "message": "Gone"})
        elif frame["t"] == "presence":
            await self.tell(room, device, frame)

    async def subscribe(self, link, device, room_id, frame):
        room = self.rooms.setdefault(room_id, Room(frame["roomAuthTag"]))
        former = room.former if device not in room.revoked else set()  # unless he was invited anew
        if frame["roomAuthTag"] not in {room.tag} | former:
            return await link.send_json({"t": "error", "code": "room_auth_failed",
                                         "message": "You may not come in"})
        room.members[device] = link
        peers = [{"deviceId": member, "online": True} for member in room.members]
        await link.send_json({"t": "subscribed", "roomId": room_id, "relayGeneration": "g1",
                              "onlinePeers": peers, "latestSpoolSeq": len(room.spool)})
        await self.tell(room, device, {"t": "presence", "roomId": room_id, "deviceId": device,
                                       "online": True, "payload": frame["presence"]})
        for seq, (sender, envelope) in enumerate(list(room.spool), 1):
            if seq > frame.get("sinceSpoolSeq", 0) and sender != device:
                await link.send_json({"t": "room_event", "roomId": room_id, "spoolSeq": seq,
                                      "envelope": envelope})

    async def rotate(self, link, device, room_id, frame):
        room = self.rooms.get(room_id)
        revoked = frame.get("revokedDeviceIds", [])
        said = (item("brask-collab-rotate-v2") + item(room_id) +
                struct.pack(">Q", frame["rotationSeq"]) + item(frame["currentAuthTag"]) +
                item(frame["newAuthTag"]) + struct.pack(">I", len(revoked)) +
                b"".join(item(one) for one in revoked))
        if not room or not is_signed(device, said, frame["adminSig"]):
            return await link.send_json({"t": "error", "code": "bad_request", "message": "No"})
        if frame["rotationSeq"] > room.seq and frame["currentAuthTag"] == room.tag:
            room.former.add(room.tag)
            room.tag = frame["newAuthTag"]
            room.seq = frame["rotationSeq"]
            room.revoked |= set(revoked)
            for one in revoked:
                if one in room.members:
                    await room.members.pop(one).close()
        await link.send_json({"t": "room_auth_rotated", "roomId": room_id, "newAuthTag": room.tag,
                              "rotationSeq": room.seq})

    async def script(self, request):
        order = await request.json()
        if order["do"] == "passed":
            return web.json_response({"count": sum(text.count(order["text"])
                                                   for text in self.passed)})
        if order["do"] == "frames":
            return web.json_response({"kinds": self.kinds.pop(order["device"], [])})
        if order["do"] == "refuse":
            self.refusals = order["codes"]
            return web.json_response({})
        if order["do"] == "lose_keys":
            self.lost_keys = order["count"]
            return web.json_response({})
        self.rests = order["do"] == "rest"
        for link in list(self.links) if self.rests else []:
            await link.close()
        return web.json_response({})


async def main():
    relay = Relay()
    app = web.Application()
    app.add_routes([web.get("/relay/v2/room", relay.serve), web.post("/script", relay.script)])
    runner = web.AppRunner(app, access_log=None)
    await runner.setup()
    site = web.TCPSite(runner, "127.0.0.1", 0, shutdown_timeout=1)
    await site.start()
    print(f"http://127.0.0.1:{site._server.sockets[0].getsockname()[1]}", flush=True)
    await asyncio.get_running_loop().run_in_executor(None, input_ends)


def input_ends():
    import sys
    sys.stdin.read()


asyncio.run(main())
