"""Those with whom the daemon speaks while fuzz_commands.py calls its commands, all with values of the same run.

The relays with another device of the user, his phones, and the account service are stand-ins of the tests; they do what they are there for
again and again. So does a caller of the tool server. The model service says anything. Another person with the application is a second
daemon, and the agents of other programs and the MCP servers are started by the daemon itself.
"""
import base64, contextlib, http.client, http.server, json, os, pathlib, re, subprocess, threading, time, urllib.request

from cryptography.hazmat.primitives.ciphers.aead import AESGCM

STAND_INS = pathlib.Path(__file__).resolve().parents[1] / "tests/stand_ins"


def post(url, body, headers={}):
    with urllib.request.urlopen(urllib.request.Request(url, json.dumps(body).encode(), {"Content-Type": "application/json"} | headers), timeout=60) as answer:
        return json.load(answer)


class StandIn:
    """It takes orders at its address or, when it has none, a line each."""

    def __init__(self, program, has_address=True):
        self.process = subprocess.Popen([STAND_INS / program], stdin=subprocess.PIPE, stdout=subprocess.PIPE, stderr=subprocess.DEVNULL, text=True)
        self.address = has_address and self.process.stdout.readline().strip()

    def __call__(self, do, **order):
        if self.address:
            return post(self.address + "/script", {"do": do} | order)
        print(json.dumps({"do": do} | order), file=self.process.stdin, flush=True)
        return json.loads(self.process.stdout.readline())


def sign_in_to_github(home):
    """Leaves there what the application keeps of a sign-in. The account service takes it."""
    place, key, nonce = pathlib.Path(home, "Library/Application Support/brask/data"), os.urandom(32), os.urandom(12)
    place.mkdir(parents=True, exist_ok=True)
    login = json.dumps({"accessToken": "github", "accessExpiresAt": 4102444800, "refreshToken": "again", "refreshExpiresAt": 4102444800})
    sealed = base64.b64encode(nonce + AESGCM(key).encrypt(nonce, login.encode(), None)).decode()
    (place / ".market_credentials_vault.key").write_bytes(key)
    (place / "market_credentials_vault.json").write_text(json.dumps({"version": 1, "entries": {"github-oauth": sealed}}))


class Model(http.server.BaseHTTPRequestHandler):
    """A model service that answers with random texts and tool calls."""
    world = None
    log_message = lambda *_: None
    do_GET = lambda self: self.do_POST()

    def do_POST(self):
        dice = self.world.dice
        try:
            tools = json.loads(self.rfile.read(int(self.headers.get("content-length") or 0))).get("tools") or []
        except (ValueError, AttributeError):
            tools = []  # no conversation
        kind = dice.choices(["text", "tools", "stall", "error", "cut", "odd"], [5, 8, 1, 1, 1, 1])[0]
        self.send_response(dice.choice([400, 401, 404, 429, 500, 503]) if kind == "error" else 200)
        self.send_header("Content-Type", "text/event-stream")
        self.end_headers()

        def say(finish=None, **delta):
            self.wfile.write(b"data: " + json.dumps({"choices": [{"index": 0, "delta": delta, "finish_reason": finish}]}).encode() + b"\n\n")
        with contextlib.suppress(OSError):  # when the daemon hangs up
            for _ in range(dice.randrange(1, 6)):
                say(content="%s " % self.world.text("content", ""))
            time.sleep(dice.choice([1, 20]) if kind == "stall" else dice.choice([0, 0.1]))
            if kind == "odd":
                self.wfile.write(b"data: " + dice.choice([b"{", b"[]", b"\xff\xfe", b"x" * 3_000_000, b'{"choices":[{"delta":{"tool_calls":[{"index":-1}]}}]}',
                                                          b'{"choices":[{"delta":{"tool_calls":[{"index":99999999,"id":"a","function":{"name":"x"}}]}}]}']) + b"\n\n")
            for index in range(dice.randrange(1, 5) if kind == "tools" and tools else 0):
                tool = dice.choice(tools).get("function", {})
                text = json.dumps(self.world.maybe_spoilt(self.world.arguments(tool.get("parameters", {}))))
                say(tool_calls=[{"index": index, "id": "call-%x" % dice.getrandbits(48), "type": "function",
                                 "function": {"name": tool.get("name"), "arguments": text[:None if dice.random() < 0.95 else 9]}}])
            if kind != "cut":
                say("tool_calls" if kind == "tools" and tools else "stop")
                self.wfile.write(b"data: [DONE]\n\n")


class Counterparts:
    def __init__(self, world, sources):
        self.world, self.dice, self.relay, self.room_relay = world, world.dice, StandIn("relay/relay.py"), StandIn("room_relay/room_relay.py")
        model = http.server.ThreadingHTTPServer(("127.0.0.1", 0), type("", (Model,), {"world": world}))
        threading.Thread(target=model.serve_forever, daemon=True).start()
        world.url, world.relay, world.room_relay = f"http://127.0.0.1:{model.server_port}/v1", f"{self.relay.address}/relay", f"{self.room_relay.address}/relay"
        self.environment = {"BRASK_ACCOUNT_API_URL": self.relay.address + "/market"}
        self.phone_methods = sources.table(sorted({name for text in sources.files.values() for name in re.findall(r'"(mobile\.\w+\.\w+)"', text)}))
        rows, invocable = ("".join(block for path, block in sources.blocks[name] if "remote" in path.parts) for name in ("rows", "kInvocable"))
        kinds = {"kText": "text", "kNumber": "number", "kFlag": "flag"}
        self.device_commands = {name: {member: kinds.get(kind, "any") for member, kind in re.findall(r'\{"(\w+)", (\w+)', members)}
                                for name, members in re.findall(r'^      \{"(\w+)"(.*?)(?=^      \{"|\};)', rows, re.M | re.S)}
        self.invocable = re.findall(r'\{"(\w+)", ', invocable)

    def meet(self, daemon, neighbour):
        """Each does its part until the daemon has ended; so does the neighbour."""
        phones = StandIn("phone/phone.py", has_address=False)
        self.world.phone_relay = phones("relay")["ok"]

        def go_on(act):
            while not daemon.ended.wait(self.dice.random() * 2):
                with contextlib.suppress(OSError, ValueError, LookupError, TypeError, http.client.HTTPException):  # nobody is there, or what he says is odd
                    act()
            phones.process.kill()
        for act in (neighbour, lambda: self.use_phone(phones), self.ask_as_device, self.call_tool, self.call_tool):
            threading.Thread(target=go_on, args=(act,), daemon=True).start()

    def use_phone(self, phones):
        phone = self.dice.choice("ab")
        if "ok" not in phones("hello", phone=phone):
            phones("pair", phone=phone, uri=self.world.one("qruri"), by=self.dice.choice(["lan", "relay"]))
        for _ in range(self.dice.randrange(12)):
            method = self.dice.choice(sorted(self.phone_methods))
            phones("ask", phone=phone, method=method, params=self.world.maybe_spoilt(self.world.params(self.phone_methods[method][0], method)))

    def ask_as_device(self):
        name = self.dice.choice(["host_invoke", *self.device_commands])
        command = {"cmd": name} | self.world.params(self.device_commands[name], name)
        if name == "host_invoke" and (invoked := self.dice.choice(self.invocable)) in self.world.table:
            command |= {"command": invoked, "args": self.world.params(self.world.table[invoked][0], invoked)}
        self.relay("answers", answers=[{"resp": "ok"} | self.world.params({"value": "any", "message": "text"}, name)])
        self.relay(self.dice.choice(["ask", "tell"]), to=self.dice.choice(self.relay("state")["online"]), command=self.world.maybe_spoilt(command))

    def call_tool(self):
        def ask(method, params):
            return post(self.world.known["braskmcpurl"][-1], {"jsonrpc": "2.0", "id": 1, "method": method, "params": params},
                        {"Authorization": "Bearer " + self.world.known["braskmcptoken"][-1]})
        tools = ask("tools/list", {})["result"]["tools"]
        for tool in self.dice.sample(tools, min(4, len(tools))):
            ask("tools/call", {"name": tool["name"], "arguments": self.world.maybe_spoilt(self.world.arguments(tool["inputSchema"]))})
