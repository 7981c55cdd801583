#!/usr/bin/env python3
"""A model service that does with each request what a test has told it to.

    model_server.py CERTIFICATE [USER:PASSWORD]

Requests that a real service would refuse get a 400 that says why, whatever the test has told.

It listens on two ports of this machine, the second with TLS, and writes both to standard
output: {"port": 1, "tls_port": 2}. CERTIFICATE is a PEM file with its key. A client may also
use it as a proxy, with the password if there is one; whatever the host, it answers by itself.

Then it takes commands from standard input, one JSON object a line, and answers each with
one; a wait that takes a minute ends with {"error": "text"}. Bytes are base64, moments are
nanoseconds of the monotonic clock.

    {"reply": [STEP, ...], "to": "text", "cut": 0}
                           queues what to do with a request: the next one that holds the text.
                           With `cut` no write is longer than that
    {"request": 0}         waits for the first request: {"bytes", "connection", "at"}
    {"count": "requests"}  how many there were so far: {"count"}
    {"written": "text"}    waits until the text was in a write: {"at"}
    {"hung_up": 1}         waits until the first connection has ended: {"at"}
    {"go_on": 1}           ends one "wait" of a reply, in the order in which they begin

The steps of a reply, after which the connection serves its next request:

    {"write": BYTES}                  in one write, once the client has read the one before
    {"repeat": BYTES, "every": 0.5}   again and again, until the client hangs up
    {"pause": 0.5}                    in seconds; null until the client hangs up
    {"wait": true}                    until the test says "go_on"
    {"end": "close"}                  or "reset"
"""
import asyncio
import base64
import json
import os
import re
import socket
import ssl
import struct
import sys
import time

import refusals


class Incoming(asyncio.StreamReader):
    """What a client sends. Tells when it has hung up, also while nobody reads."""

    def __init__(self):
        super().__init__(limit=2**20)
        self.ended = asyncio.Event()
        self.ended_at = None

    def end(self):
        self.ended_at = self.ended_at or time.monotonic_ns()
        self.ended.set()
        news.tell()

    def feed_eof(self):
        self.end()
        super().feed_eof()

    def set_exception(self, error):
        self.end()
        super().set_exception(error)


class News:
    """Wakes those who wait for something to be there."""

    def __init__(self):
        self.event = asyncio.Event()

    def tell(self):
        self.event.set()
        self.event = asyncio.Event()

    async def wait_for(self, find):
        async with asyncio.timeout(60):
            while (found := find()) is None:
                await self.event.wait()
        return found


def client_has_unread(server_side):
    """Whether bytes wait in the client's socket, as the kernel tells (sock_diag)."""
    here, there = server_side.getsockname(), server_side.getpeername()
    same_connection = struct.pack("!HH4s12x4s12x", there[1], here[1], socket.inet_aton(there[0]),
                                  socket.inet_aton(here[0])) + struct.pack("=Iq", 0, -1)
    question = struct.pack("=BBBxi", socket.AF_INET, socket.IPPROTO_TCP, 0, -1) + same_connection
    with socket.socket(socket.AF_NETLINK, socket.SOCK_RAW, 4) as kernel:
        kernel.send(struct.pack("=IHHII", 16 + len(question), 20, 1, 0, 0) + question)
        answer = kernel.recv(4096)
    kind, = struct.unpack_from("=H", answer, 4)
    return kind == 20 and struct.unpack_from("=I", answer, 72)[0] > 0


def whole_reply(status, message, header=""):
    body = json.dumps({"error": {"message": message}})
    text = (f"HTTP/1.1 {status}\r\nContent-Type: application/json\r\n{header}"
            f"Content-Length: {len(body)}\r\n\r\n{body}")
    return [{"write": base64.b64encode(text.encode())}]


class ModelServer:
    def __init__(self, tls, login):
        self.tls = tls
        self.login = b"" if not login else (
            b"\r\nProxy-Authorization: Basic " + base64.b64encode(login.encode()) + b"\r\n")
        self.connections = []
        self.requests = []
        self.replies = []
        self.writes = []
        self.waits = 0
        self.ended_waits = 0

    async def serve(self, incoming, outgoing):
        self.connections.append(incoming)
        number = len(self.connections)
        try:
            while True:
                request = await self.read_request(incoming)
                self.requests.append({"bytes": base64.b64encode(request).decode(),
                                      "connection": number, "at": time.monotonic_ns()})
                reply = self.reply_to(request)
                news.tell()
                await self.play(reply, incoming, outgoing)
                if reply is TUNNEL:
                    await outgoing.start_tls(self.tls)
        except (OSError, asyncio.IncompleteReadError):
            outgoing.close()  # the client has gone, or was meant to

    async def read_request(self, incoming):
        head = await incoming.readuntil(b"\r\n\r\n")
        length = re.search(rb"\r\ncontent-length: *(\d+)", head, re.I)
        return head + await incoming.readexactly(int(length[1]) if length else 0)

    def reply_to(self, request):
        is_for_proxy = re.match(rb"CONNECT |\w+ http://", request)
        if is_for_proxy and self.login not in request:
            return {"reply": whole_reply("407 Proxy Authentication Required", "Who are you?",
                                         "Proxy-Authenticate: Basic realm=\"test\"\r\n")}
        if request.startswith(b"CONNECT "):
            return TUNNEL
        head, _, body = request.partition(b"\r\n\r\n")
        if complaint := refusals.refusal(head.split()[1].decode(), body):
            return {"reply": whole_reply("400 Bad Request", complaint)}
        for reply in self.replies:
            if reply["to"].encode() in request:
                self.replies.remove(reply)
                return reply
        return {"reply": whole_reply("500 Internal Server Error",
                                     "The test has told the model server no reply to this request")}

    async def play(self, reply, incoming, outgoing):
        connection = outgoing.get_extra_info("socket")

        async def client_has_read_all():
            while not incoming.ended.is_set() and client_has_unread(connection):
                await asyncio.sleep(0.0005)
            if incoming.ended.is_set():
                raise ConnectionResetError

        async def write(data):
            size = reply.get("cut") or len(data) or 1
            for at in range(0, len(data), size):
                await client_has_read_all()
                piece = data[at:at + size]
                self.writes.append((piece, time.monotonic_ns()))
                outgoing.write(piece)
                news.tell()
                await outgoing.drain()

        async def pause(seconds):
            try:
                await asyncio.wait_for(incoming.ended.wait(), seconds)
            except TimeoutError:
                return
            raise ConnectionResetError

        async def wait():
            self.waits += 1
            own = self.waits
            while self.ended_waits < own:
                if incoming.ended.is_set():
                    raise ConnectionResetError
                await news.event.wait()

        for step in reply["reply"]:
            match step:
                case {"write": data}:
                    await write(base64.b64decode(data))
                case {"repeat": data, "every": seconds}:
                    while True:
                        await write(base64.b64decode(data))
                        await pause(seconds)
                case {"pause": seconds}:
                    await pause(seconds)
                case {"wait": _}:
                    await wait()
                case {"end": how}:
                    await client_has_read_all()  # a reset would take it away
                    if how == "reset":
                        connection.setsockopt(
                            socket.SOL_SOCKET, socket.SO_LINGER, struct.pack("ii", 1, 0))
                        outgoing.transport.abort()
                    raise ConnectionAbortedError

    async def obey(self, command):
        match command:
            case {"reply": _}:
                self.replies.append(command)
                return {}
            case {"request": index}:
                return await news.wait_for(
                    lambda: self.requests[index] if index < len(self.requests) else None)
            case {"go_on": _}:
                self.ended_waits += 1
                news.tell()
                return {}
            case {"count": _}:
                return {"count": len(self.requests)}
            case {"written": text}:
                return {"at": await news.wait_for(lambda: next(
                    (at for data, at in self.writes if text.encode() in data), None))}
            case {"hung_up": number}:
                return {"at": await news.wait_for(lambda: self.connections[number - 1].ended_at)}


TUNNEL = {"reply": [{"write": base64.b64encode(b"HTTP/1.1 200 Connection established\r\n\r\n")}]}
news = News()


def say(message):
    print(json.dumps(message), flush=True)


async def main(certificate, login=""):
    loop = asyncio.get_running_loop()
    tls = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
    tls.load_cert_chain(certificate)
    server = ModelServer(tls, login)

    async def listen(**options):
        listening = await loop.create_server(
            lambda: asyncio.StreamReaderProtocol(Incoming(), server.serve), "127.0.0.1", 0,
            backlog=1024, **options)
        return listening.sockets[0].getsockname()[1]

    say({"port": await listen(), "tls_port": await listen(ssl=tls)})

    commands = asyncio.StreamReader(limit=2**30)
    await loop.connect_read_pipe(lambda: asyncio.StreamReaderProtocol(commands), sys.stdin)
    while line := await commands.readline():
        try:
            say(await server.obey(json.loads(line)))
        except TimeoutError:
            say({"error": "The model server has waited a minute in vain: " + line.decode()})
    os._exit(0)  # our owner has gone, and nobody is left to say goodbye to


asyncio.run(main(*sys.argv[1:]))
