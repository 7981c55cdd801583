#!/usr/bin/python3
"""A relay between devices, with the account service beside it and one device of its own.

    relay.py

It writes its address to standard output: http://127.0.0.1:PORT. The relay is at /relay, the
account service at /market. Whoever brings the token "github" is the user 7. What passes through
is kept, so that tests can look for what nobody else may read.

Tests tell it what to do with POST /script, an object with a member "do":

    {"do": "ask", "to": ID, "command": {...}, "compressed": true}
              the device here asks another one, and gives its answer: {"answer", "compressed"}.
              With "text" it says exactly that; with "offload" the params go by the side entrance
    {"do": "tell", "to": ID, "command": {...}}    the same as an event, without an answer; the relay
              passes it on so many "times"
    {"do": "repeat", "to": ID}                    the relay passes the last such event on once more
    {"do": "reflect"}         the last event between two others goes back to the one who has sent it, as
              if the other had
    {"do": "mistake", "device": ID, "for": ID}    the relay takes a device for another one
    {"do": "answers", "answers": [...]}           what it answers to the next calls: {"ok": ...}
    {"do": "heard"}                               waits for the next that it was told or asked:
                                                  {"from", "command", "compressed"}
    {"do": "passed", "text": "..."}               how often that went through: {"count"}
    {"do": "state"}                               {"online", "revoked", "refused", "updates", "logins"}
    {"do": "rest"}                                ends all connections, and listens to nobody until
    {"do": "wake"}
    {"do": "busy", "times": 1}                    takes no connection that often
    {"do": "slow", "seconds": 0.3}                what the device here answers goes by the side
                                                  entrance from now on, which takes so long
    {"do": "fill", "uploads": 1}                  after so many it takes nothing more by the side entrance
    {"do": "hesitate", "seconds": 0.3}            so long it takes to let somebody in
    {"do": "reject"}                              no token holds any more
    {"do": "rotate"}                              the device here has new keys
    {"do": "keep_key"}                            whoever asks for the key of the device here has to
              wait, until "give_key", and then gets none so many "times"; "key_wanted" waits for one
              who does
    {"do": "revoke", "works": false}              whether tokens can be revoked now; null is for
                                                  a relay that never says so
"""
import asyncio
import base64
import json
import secrets
import sys

from aiohttp import WSMsgType, web
from cryptography.exceptions import InvalidTag

import device

ME = {"user": {"githubId": 7, "accountId": None, "login": "ada", "avatarUrl": ""},
      "email": None, "isAdmin": False}
JSON_ERROR = {"error": "Sign in again"}


class Relay:
    def __init__(self):
        self.here = device.Device("d" * 32)
        self.tokens = {}  # with the device that has each
        self.devices = {self.here.id: {"device_id": self.here.id, "device_name": "Tower",
                                       "online": True, "compatible": True}}
        self.keys = {self.here.id: self.here.public}
        self.transports = set()  # of all who are connected
        self.links = []  # once they have said what they are
        self.rests = False
        self.busy = 0
        self.payloads = {}
        self.slow = 0  # seconds for each of them
        self.room = 1000  # for so many more
        self.passed = []
        self.answers = []
        self.told = None  # the last event of the device here
        self.sent = None  # the last one between two others: from, to, params
        self.mistakes = {}
        self.heard = asyncio.Queue()
        self.revoked = []
        self.gone = set()  # tokens that went with their devices
        self.revokes = True
        self.refused = 0  # tokens that somebody wanted to have revoked in vain
        self.updates = []
        self.logins = []
        self.hesitates = 0
        self.keyless = 0
        self.gives_key = asyncio.Event()
        self.gives_key.set()
        self.key_wanted = asyncio.Event()

    def who(self, request):
        return self.tokens.get(request.headers.get("Authorization", "").removeprefix("Bearer "))

    def keep(self, text):
        self.passed.append(text if isinstance(text, bytes) else text.encode())

    async def tell_presence(self):
        online = {link.device for link in self.links if link.machine} | {self.here.id}
        devices = [{"device_id": one, "device_name": self.devices[one]["device_name"]}
                   for one in sorted(online) if one in self.devices]
        for link in list(self.links):
            await link.emit("ephemeral", {"type": "device-presence", "devices": devices})

    async def call(self, source, target, params, timeout):
        """What the device of that id answers, as the relay tells the one who has asked."""
        if target == self.here.id:
            result = await self.hear(source, params)
            return {"ok": True, "result": self.store(json.dumps(result).encode()) if self.slow else result}
        for link in self.links:
            if link.device == target and link.machine:
                answer = await link.ask("rpc-request", {"sourceDeviceId": source, "params": params,
                                                        "timeoutMs": timeout}, timeout / 1000)
                if isinstance(answer, dict) and "$relayError" in answer:
                    return {"ok": False, "error": answer["$relayError"]}
                return {"ok": True, "result": answer}
        return {"ok": False, "error": "Device is offline"}

    async def pass_on(self, target, times=1):
        for link in [link for link in self.links if link.device == target] * times:
            await link.emit("ephemeral", self.told)

    async def hear(self, source, params, is_event=False):
        try:
            text, compressed = self.here.open(self.keys[source], self.resolve(params))
        except InvalidTag:
            refusal = {"resp": "error", "message": "Who are you?"}
            return self.here.seal(self.keys[source], json.dumps(refusal))
        await self.heard.put({"from": source, "command": device.parse(text),
                              "compressed": compressed})
        if not is_event:
            answer = self.answers.pop(0) if self.answers else {"resp": "error", "message": "No"}
            return self.here.seal(self.keys[source], json.dumps(answer))

    def resolve(self, params):
        if "$relayPayload" not in params:
            return params
        return json.loads(self.payloads[params["$relayPayload"]["id"]])

    def store(self, body):
        name = "%s-%s-4%s-8%s-%s" % tuple(secrets.token_hex(n)[:2 * n - odd] for n, odd in
                                          ((4, 0), (2, 0), (2, 1), (2, 1), (6, 0)))
        self.payloads[name] = body
        return {"$relayPayload": {"id": name, "bytes": len(body)}}


class Link:
    """One connection of a device: Socket.IO on Engine.IO, both as their protocols say."""

    def __init__(self, relay, socket):
        self.relay, self.socket = relay, socket
        self.device, self.machine = None, False
        self.waiting, self.last = {}, 0

    async def send(self, text):
        self.relay.keep(text)
        if not self.socket.closed:
            try:
                await self.socket.send_str(text)
            except ConnectionError:
                pass

    async def emit(self, event, payload, ack=""):
        await self.send(f"42{ack}" + json.dumps([event, payload]))

    async def ask(self, event, payload, limit):
        self.last += 1
        ack = self.last
        self.waiting[ack] = asyncio.get_running_loop().create_future()
        await self.emit(event, payload, ack)
        return await asyncio.wait_for(self.waiting[ack], limit)

    async def serve(self):
        await self.send('0' + json.dumps({"sid": secrets.token_hex(8), "upgrades": [],
                                          "pingInterval": 1000, "pingTimeout": 60000,
                                          "maxPayload": 1000000}))
        pings = asyncio.create_task(self.ping())
        work = set()
        try:
            async for message in self.socket:
                if message.type != WSMsgType.TEXT:
                    continue
                self.relay.keep(message.data)
                kind, rest = message.data[:2], message.data[2:]
                if kind == "40":
                    if not await self.enter(json.loads(rest)):
                        break
                elif kind in ("42", "43"):
                    digits = rest[:rest.index("[")]
                    values = json.loads(rest[len(digits):])
                    if kind == "43":
                        self.waiting.pop(int(digits)).set_result(values[0])
                    else:
                        task = asyncio.create_task(self.handle(digits, *values))
                        work.add(task)
                        task.add_done_callback(work.discard)
                elif message.data not in ("3", "1", "41"):
                    raise ValueError("What is " + message.data)
        finally:
            pings.cancel()
            for task in list(work):
                task.cancel()
            for answer in self.waiting.values():
                if not answer.done():
                    answer.set_result({"$relayError": "Device is gone"})
            if self in self.relay.links:
                self.relay.links.remove(self)
                await self.relay.tell_presence()

    async def ping(self):
        while True:
            await asyncio.sleep(1)
            await self.send("2")

    async def enter(self, auth):
        assert auth["clientProtocol"] == 2 and auth["clientVersion"] == "1.2.0", auth
        self.device = self.relay.tokens.get(auth["token"])
        if not self.device:
            await self.send('44' + json.dumps({"message": "No", "data": {"status": "401"}}))
            return False
        self.machine = auth["clientType"] == "machine-scoped"
        self.name = self.relay.mistakes.get(self.device, self.device)
        await self.send('40{"sid":"s"}')
        await self.emit("update", {"too": "early"})
        await self.emit("auth-ok", {"userId": "7", "deviceId": self.name})
        if not self.machine:
            self.relay.links.append(self)
        return True

    async def handle(self, ack, event, payload):
        relay = self.relay
        if event == "rpc-register":
            assert payload == {"method": self.name + ":invoke"}, payload
            relay.links.append(self)
            answer = {"ok": True}
        elif event == "rpc-call":
            target, method = payload["method"].rsplit(":", 1)
            assert method == "invoke", payload
            answer = await relay.call(self.device, target, payload["params"], payload["timeoutMs"])
        elif event == "machine-event":
            answer = {"ok": True}
            target = payload["targetDeviceId"]
            if target == relay.here.id:
                await relay.hear(self.device, payload["params"], is_event=True)
            else:
                relay.sent = self.device, target, payload["params"]
                links = [link for link in relay.links if link.device == target]
                answer = {"ok": True} if links else {"ok": False, "error": "Device is offline"}
                for link in links:
                    await link.emit("ephemeral", {"type": "device-event", "params":
                                                  payload["params"], "sourceDeviceId": self.device})
        else:
            raise ValueError("What is " + event)
        await self.send(f"43{ack}" + json.dumps([answer]))
        if event == "rpc-register":
            await relay.tell_presence()


def routes(relay, script):
    async def connect(request):
        assert request.query["EIO"] == "4" and request.query["transport"] == "websocket"
        if relay.busy:
            relay.busy -= 1
            return web.Response(status=503)
        socket = web.WebSocketResponse(max_msg_size=0)
        await socket.prepare(request)
        transport = request.transport
        relay.transports.add(transport)
        try:
            await Link(relay, socket).serve()
        finally:
            relay.transports.discard(transport)
        return socket

    async def login(request):
        body = await request.json()
        relay.logins.append(body)
        await asyncio.sleep(relay.hesitates)
        if body["access_token"] != "github":
            return web.json_response({"error": "Who are you?"}, status=403)
        token = secrets.token_hex(16)
        relay.tokens[token] = body["device_id"]
        relay.devices[body["device_id"]] = {"device_id": body["device_id"], "online": True,
                                            "device_name": body["device_name"]}
        relay.keys[body["device_id"]] = base64.b64decode(body["public_key"], validate=True)
        return web.json_response({"token": token, "user_id": "7"})

    async def logout(request):
        token = request.headers["Authorization"].removeprefix("Bearer ")
        if token in relay.gone:
            return web.json_response(JSON_ERROR, status=401)
        if not relay.revokes:
            relay.refused += 1
            if relay.revokes is None:
                await asyncio.Event().wait()
            return web.json_response({"error": "Not now"}, status=503)
        relay.revoked.append(token)
        relay.tokens.pop(token, None)
        return web.json_response({})

    def signed_in(handler):
        async def check(request):
            if not relay.who(request):
                return web.json_response(JSON_ERROR, status=401)
            return await handler(request)
        return check

    async def devices(request):
        return web.json_response(list(relay.devices.values()))

    async def update(request):
        relay.updates.append([request.match_info["id"], await request.json()])
        return web.json_response({})

    async def delete(request):
        name = request.match_info["id"]
        relay.devices.pop(name)
        relay.gone |= {token for token, one in relay.tokens.items() if one == name}
        return web.json_response({})

    async def key(request):
        name = request.match_info["id"]
        if name not in relay.keys:
            return web.json_response({"error": "No such device"}, status=404)
        if name == relay.here.id:
            relay.key_wanted.set()
            await relay.gives_key.wait()
            if relay.keyless:
                relay.keyless -= 1
                return web.Response(status=503)
        return web.json_response({"device_id": name, "public_key":
                                  base64.b64encode(relay.keys[name]).decode()})

    async def info(request):
        return web.json_response({"capabilities": ["device_metadata_v1", "device_alias_v1"]})

    async def upload(request):
        body = await request.read()
        if not relay.room:
            return web.json_response({"error": "Full"}, status=507)
        relay.room -= 1
        relay.keep(body)
        return web.json_response(relay.store(body))

    async def download(request):
        await asyncio.sleep(relay.slow)
        return web.Response(body=relay.payloads[request.match_info["id"]])

    async def me(request):
        if request.headers.get("Authorization") != "Bearer github":
            return web.json_response({"error": {"code": "no", "message": "No"}}, status=401)
        return web.json_response(ME)

    async def refresh(request):
        assert await request.json() == {"refreshToken": "again"}
        return web.json_response({"accessToken": "github", "accessExpiresAt": 4102444800,
                                  "refreshToken": "again", "refreshExpiresAt": 4102444800})

    async def order(request):
        return web.json_response(await script(await request.json()))

    return [web.get("/relay/v1/updates/", connect),
            web.post("/relay/api/auth/login", login), web.post("/relay/api/auth/logout", logout),
            web.get("/relay/api/info", info), web.get("/relay/api/devices", signed_in(devices)),
            web.patch("/relay/api/devices/{id}", signed_in(update)),
            web.delete("/relay/api/devices/{id}", signed_in(delete)),
            web.get("/relay/api/devices/{id}/key", signed_in(key)),
            web.post("/relay/v1/rpc/payloads", signed_in(upload)),
            web.get("/relay/v1/rpc/payloads/{id}", signed_in(download)),
            web.get("/market/me", me), web.post("/market/auth/refresh", refresh),
            web.post("/script", order)]


async def main():
    relay = Relay()

    @web.middleware
    async def while_awake(request, handler):
        if relay.rests and request.path != "/script":
            request.transport.abort()
            return web.Response()
        return await handler(request)

    async def script(order):
        here = relay.here
        do = order["do"]
        if do in ("ask", "tell"):
            peer = relay.keys[order["to"]]
            text = order.get("text") or json.dumps(order["command"])
            params = here.seal(peer, text, order.get("compressed", False))
            if order.get("offload"):
                params = relay.store(json.dumps(params).encode())
            if do == "tell":
                relay.told = {"type": "device-event", "params": params, "sourceDeviceId": here.id}
                await relay.pass_on(order["to"], order.get("times", 1))
                return {}
            reply = await relay.call(here.id, order["to"], params, order.get("timeout", 20000))
            if not reply["ok"]:
                return reply
            answer, compressed = here.open(peer, relay.resolve(reply["result"]))
            return {"answer": device.parse(answer), "compressed": compressed}
        if do == "answers":
            relay.answers += order["answers"]
        elif do == "reflect":
            sender, target, params = relay.sent
            relay.told = {"type": "device-event", "params": params, "sourceDeviceId": target}
            await relay.pass_on(sender)
        elif do == "mistake":
            relay.mistakes[order["device"]] = order["for"]
        elif do == "repeat":
            await relay.pass_on(order["to"])
        elif do == "heard":
            return await asyncio.wait_for(relay.heard.get(), 60)
        elif do == "passed":
            text = order["text"].encode()
            return {"count": sum(one.count(text) for one in relay.passed)}
        elif do == "state":
            return {"online": sorted(link.device for link in relay.links if link.machine),
                    "revoked": relay.revoked, "refused": relay.refused,
                    "updates": relay.updates, "logins": relay.logins}
        elif do == "revoke":
            relay.revokes = order["works"]
        elif do == "rest":
            relay.rests = True
            for transport in list(relay.transports):
                transport.abort()
        elif do == "wake":
            relay.rests = False
        elif do == "busy":
            relay.busy = order["times"]
        elif do == "slow":
            relay.slow = order["seconds"]
        elif do == "hesitate":
            relay.hesitates = order["seconds"]
        elif do == "fill":
            relay.room = order["uploads"]
        elif do == "reject":
            relay.tokens.clear()
            for link in list(relay.links):
                await link.socket.close()
        elif do == "rotate":
            relay.here = device.Device(here.id)
            relay.keys[here.id] = relay.here.public
        elif do == "keep_key":
            relay.gives_key.clear()
            relay.key_wanted.clear()
        elif do == "key_wanted":
            await asyncio.wait_for(relay.key_wanted.wait(), 60)
        elif do == "give_key":
            relay.keyless = order.get("times", 0)
            relay.gives_key.set()
        else:
            raise ValueError("What is " + do)
        return {}

    app = web.Application(client_max_size=2**27, middlewares=[while_awake])
    app.add_routes(routes(relay, script))
    runner = web.AppRunner(app)
    await runner.setup()
    await web.TCPSite(runner, "127.0.0.1", 0, shutdown_timeout=0.1).start()
    print("http://%s:%d" % runner.addresses[0], flush=True)
    await asyncio.get_running_loop().run_in_executor(None, sys.stdin.read)


asyncio.run(main())
