#!/usr/bin/python3
"""Phones of a user, and a relay through which they may reach his machine.

    phone.py

It reads orders from standard input, one a line, and answers each with a line. An order is an object
with a member "do", and with "phone", the name of the one it is for; a phone is new when its name is.

    {"do": "pair", "uri": ...}         scans a pairing code, and gives the host's answer. With "by":
                                       "relay" it goes that way, with "late" its clock is so many
                                       seconds late, and "change" has members that it didn't sign
    {"do": "hello"}                    proves again who it is: "again" does it on the connection that
                                       there is, and "same" says what was said the last time
    {"do": "say", "text": ...}         says that on a new connection, and gives the answer
    {"do": "call", "method": ..., "params": ...}   gives the response
    {"do": "ask", "method": ...}       the same without waiting for it
    {"do": "repeat"}                   says the last encrypted thing once more
    {"do": "event", "event": ...}      waits for the next event of that kind: the envelope
    {"do": "frame"}                    waits for the next that isn't encrypted
    {"do": "end"}                      waits until the connection has ended: {"error", "code", "reason"}
    {"do": "leave"}                    drops the connection
    {"do": "deaf"}                     reads nothing any more
    {"do": "listen"}                   reads on
    {"do": "relay"}                    opens a relay, or the same again: its URL
    {"do": "close_relay"}              ends it, and everybody's connection
    {"do": "passed", "text": ...}      whether that went through the relay in the clear
"""
import asyncio
import base64
import contextlib
import json
import os
import socket
import sys
import time
import traceback
import urllib.parse

import websockets
from cryptography.exceptions import InvalidSignature
from cryptography.hazmat.primitives import hashes
from cryptography.hazmat.primitives.asymmetric import ed25519, x25519
from cryptography.hazmat.primitives.ciphers.aead import AESGCM
from cryptography.hazmat.primitives.kdf.hkdf import HKDF
from cryptography.hazmat.primitives.serialization import Encoding, PublicFormat

# Of these connections, as of all that the tests wait for, nobody knows how long they take.
PATIENT = {"max_size": None, "ping_interval": None}


def b64(data):
    return base64.urlsafe_b64encode(data).rstrip(b"=").decode()


def unb64(text):
    return base64.urlsafe_b64decode(text + "=" * (-len(text) % 4))


def public(key):
    return b64(key.public_key().public_bytes(Encoding.Raw, PublicFormat.Raw))


def verify(public_key, lines, signature):
    ed25519.Ed25519PublicKey.from_public_bytes(unb64(public_key)).verify(
        unb64(signature), "\n".join(map(str, lines)).encode())


class Relay:
    """Knows the host and its phones by their keys, and carries what it can't read."""

    def __init__(self):
        # Nobody else gets the port while the relay is closed.
        self.place = socket.socket()
        self.place.setsockopt(socket.SOL_SOCKET, socket.SO_REUSEADDR, 1)
        self.place.bind(("127.0.0.1", 0))
        self.server = None
        self.host = None
        self.phones = {}
        self.passed = []

    async def open(self):
        host, port = self.place.getsockname()
        self.server = await websockets.serve(self.serve, host, port, **PATIENT)
        return f"ws://{host}:{port}/way?token=t"

    async def close(self):
        self.server.close()
        await self.server.wait_closed()

    async def serve(self, link, path):
        who = urllib.parse.parse_qs(urllib.parse.urlsplit(path).query)
        role, name = who["role"][0], who["id"][0]
        challenge = b64(os.urandom(16))
        await link.send(json.dumps({"t": "relay_challenge", "challenge": challenge}))
        answer = json.loads(await link.recv())
        try:
            verify(name, ["brask-relay-v1", role, name, challenge], answer["sig"])
        except InvalidSignature:
            return await link.send(json.dumps(
                {"t": "relay_error", "code": "auth_failed", "message": "Who are you?"}))
        await link.send(json.dumps({"t": "relay_ready", "peerOnline": bool(self.host)}))
        if role == "host":
            self.host = link
        else:
            self.phones[name] = link
        try:
            async for text in link:
                self.passed.append(text)
                frame = json.loads(text)
                if role == "host":
                    to = self.phones.get(frame["to"])
                elif to := self.host:
                    frame["from"] = name
                if to:
                    with contextlib.suppress(websockets.ConnectionClosed):  # who has just left
                        await to.send(json.dumps(frame))
        except websockets.ConnectionClosed:
            pass
        finally:
            if role == "host":
                if self.host is link:  # and no later one
                    self.host = None
            elif self.phones.get(name) is link:
                del self.phones[name]
                if self.host and self.host.open:
                    await self.host.send(json.dumps(
                        {"t": "relay_peer_status", "peerId": name, "online": False}))


class Phone:
    def __init__(self, name):
        self.name = name
        self.key = ed25519.Ed25519PrivateKey.generate()
        self.static = x25519.X25519PrivateKey.generate()
        self.id = public(self.key)
        self.url = self.host = self.socket = self.cipher = self.reader = None
        self.by_relay = False
        self.said = self.greeting = None
        self.calls = 0

    def sign(self, *lines):
        return b64(self.key.sign("\n".join(map(str, lines)).encode()))

    async def connect(self):
        await self.leave()
        self.handshake = asyncio.Queue()
        self.answers = {}
        self.events = asyncio.Queue()
        self.error = None
        url = self.url
        if self.by_relay:
            url += ("&" if "?" in url else "?") + f"role=client&id={self.id}"
        self.socket = await websockets.connect(url, open_timeout=None, **PATIENT)
        if self.by_relay:
            challenge = json.loads(await self.socket.recv())["challenge"]
            await self.socket.send(json.dumps(
                {"t": "relay_auth",
                 "sig": self.sign("brask-relay-v1", "client", self.id, challenge)}))
            assert json.loads(await self.socket.recv())["t"] == "relay_ready"
        self.reader = asyncio.create_task(self.read())

    async def leave(self):
        if self.socket:
            self.reader.cancel()
            self.socket.transport.abort()
            self.socket = None

    async def send(self, frame):
        if self.by_relay:
            frame = {"t": "relay_fwd", "frame": frame}
        await self.socket.send(json.dumps(frame))

    async def read(self):
        try:
            async for text in self.socket:
                frame = json.loads(text)
                if self.by_relay:
                    if frame["t"] != "relay_fwd":
                        continue
                    assert "from" not in frame
                    frame = frame["frame"]
                self.hear(frame)
        except websockets.ConnectionClosed:
            pass
        except Exception:
            traceback.print_exc()  # the test will only see that nobody answers
        self.handshake.put_nowait({"t": "gone"})

    def hear(self, frame):
        if frame["t"] == "auth_error":
            self.error = frame
        # What comes next may already need the new key.
        if frame["t"] == "pair_ok":
            self.agree(self.static, frame["hostX25519"], frame["sessionSalt"])
        if frame["t"] == "auth_ok":
            self.agree(self.ephemeral, frame["hostEphemeralX25519"], frame["sessionSalt"])
        if frame["t"] != "enc":
            return self.handshake.put_nowait(frame)
        text = self.cipher.decrypt(unb64(frame["n"]), unb64(frame["c"]), None)
        message = json.loads(text)
        assert message["jsonrpc"] == "2.0"
        if "method" in message:
            assert message["method"] == "mobile.event"
            self.events.put_nowait(message["params"])
        else:
            self.answer(message["id"]).set_result(message)

    def answer(self, number):
        return self.answers.setdefault(number, asyncio.get_running_loop().create_future())

    def agree(self, ours, theirs, salt):
        secret = ours.exchange(x25519.X25519PublicKey.from_public_bytes(unb64(theirs)))
        self.cipher = AESGCM(HKDF(hashes.SHA256(), 32, unb64(salt),
                                  b"brask-mobile-v1/session-key").derive(secret))

    async def pair(self, uri, by="lan", late=0, change={}):
        scheme, data = uri.split("?d=")
        assert scheme == "brask://pair/v1"
        code = json.loads(unb64(data))
        assert code["v"] == 1 and code["exp"] > time.time()
        self.by_relay = by == "relay"
        self.url = code["endpoints"]["relay"] if self.by_relay else code["endpoints"]["lan"][0]
        self.host = code["hostId"]
        await self.connect()
        now = int(time.time()) - late
        keys = (self.host, self.id, public(self.static), code["pairToken"], now)
        await self.send({"t": "pair_init", "hostId": self.host, "clientId": self.id,
                         "clientName": f" {self.name} ", "clientX25519": public(self.static),
                         "pairToken": code["pairToken"], "ts": now,
                         "sig": self.sign("brask-pair-v1", *keys)} | change)
        answer = await self.handshake.get()
        if answer["t"] == "pair_ok":
            assert answer["hostX25519"] == code["hostX25519"]
            verify(self.host, ["brask-pair-ok-v1", self.host, self.id, answer["hostX25519"],
                               answer["sessionSalt"], answer["ts"]], answer["sig"])
        return answer

    async def hello(self, again=False, same=False):
        if not again:
            await self.connect()
        if not same:
            self.ephemeral = x25519.X25519PrivateKey.generate()
            now = int(time.time())
            keys = (self.host, self.id, public(self.ephemeral), b64(os.urandom(32)), now)
            self.greeting = {"t": "auth_hello", "hostId": keys[0], "clientId": keys[1],
                             "clientEphemeralX25519": keys[2], "clientNonce": keys[3], "ts": now,
                             "sig": self.sign("brask-auth-hello-v1", *keys)}
        await self.send(self.greeting)
        answer = await self.handshake.get()
        if answer["t"] == "auth_ok":
            assert answer["clientNonce"] == self.greeting["clientNonce"]
            verify(self.host, ["brask-auth-ok-v1", self.host, self.id,
                               answer["hostEphemeralX25519"], answer["clientNonce"],
                               answer["sessionSalt"], answer["ts"]], answer["sig"])
        return answer

    async def say(self, text):
        await self.connect()
        await self.socket.send(text)
        return await self.handshake.get()

    async def ask(self, method, params=None):
        self.calls += 1
        request = {"jsonrpc": "2.0", "id": self.calls, "method": method, "params": params}
        nonce = os.urandom(12)
        sealed = self.cipher.encrypt(nonce, json.dumps(request).encode(), None)
        self.said = {"t": "enc", "n": b64(nonce), "c": b64(sealed)}
        await self.send(self.said)
        return self.calls

    async def call(self, method, params=None):
        return await self.answer(await self.ask(method, params))

    async def repeat(self):
        await self.send(self.said)

    async def event(self, event):
        while (envelope := await self.events.get())["event"] != event:
            pass
        return envelope

    async def frame(self):
        return await self.handshake.get()

    async def end(self):
        while (await self.handshake.get())["t"] != "gone":
            pass
        return {"error": self.error, "code": self.socket.close_code,
                "reason": self.socket.close_reason}

    async def deaf(self):
        self.reader.cancel()
        self.socket.transport.pause_reading()

    async def listen(self):
        self.socket.transport.resume_reading()
        self.reader = asyncio.create_task(self.read())


async def main():
    relay = Relay()
    phones = {}
    loop = asyncio.get_running_loop()
    while line := await loop.run_in_executor(None, sys.stdin.readline):
        order = json.loads(line)
        what = order.pop("do")
        if what == "relay":
            answer = relay.open()
        elif what == "close_relay":
            answer = relay.close()
        elif what == "passed":
            answer = asyncio.sleep(0, any(order["text"] in text for text in relay.passed))
        else:
            name = order.pop("phone")
            phone = phones.setdefault(name, Phone(name))
            answer = getattr(phone, what)(**order)
        try:
            said = {"ok": await asyncio.wait_for(answer, 60)}
        except Exception as error:  # whatever is wrong, the test has to hear of it
            said = {"fault": f"{what}: {error!r}"}
        print(json.dumps(said), flush=True)


if __name__ == "__main__":
    asyncio.run(main())
