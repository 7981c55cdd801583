"""Tries something out in the running program, as the application would, with a model that does what you tell it to:

    import sys; sys.path.insert(0, "tools")
    from trial import *

    def answer(asked):                       # the body of each request to the model; gives one of these
        if "Fix it" in said_last(asked): return call("ExecCommand", command="make", description="Build")
        return "Done"

    world = World(answer)                    # a home, a data directory and a project, which go at the end
    window = world.open()                    # a daemon; a second one works with the same data
    chat = window.chat()
    turn = window.ask(chat, "Fix it")        # allows what the agent asks for; gives how the turn ended
    print(window("get_session_files", sessionId=chat, workspacePath=world.project))

TRIAL_BIN names the folder of the programs; without it the newest build below build/ counts.
"""
import argparse, contextlib, http.server, json, os, pathlib, shutil, subprocess, sys, tempfile, threading, time, traceback, uuid

TOP = pathlib.Path(__file__).resolve().parents[1]


def program(name="brask-daemon"):
    if "TRIAL_BIN" in os.environ:
        return pathlib.Path(os.environ["TRIAL_BIN"], name)
    return max(TOP.glob(f"build/**/bin/{name}"), key=lambda path: path.stat().st_mtime)


# ---- What a model says
def call(tool, **arguments):
    return calls((tool, arguments))


def calls(*wanted):
    return {"calls": wanted}


def text_of(message):
    content = message.get("content") or ""
    return content if isinstance(content, str) else "".join(part.get("text", "") for part in content)


def said_last(asked):
    """The last message of the conversation, whoever has said it."""
    return text_of(asked["messages"][-1])


class Model(http.server.ThreadingHTTPServer):
    """Chat completions. `answer` gets each request and gives a text, calls, a number (the status of a refusal), or a function that
    writes the answer itself, by the handler that it gets. `asked` has all requests."""
    daemon_threads = True

    def __init__(self, answer):
        self.answer, self.asked = answer, []
        super().__init__(("127.0.0.1", 0), ModelHandler)
        threading.Thread(target=self.serve_forever, daemon=True).start()

    @property
    def url(self):
        return f"http://127.0.0.1:{self.server_port}/v1"


class ModelHandler(http.server.BaseHTTPRequestHandler):
    log_message = lambda *_: None

    def do_GET(self):
        self.send_error(404)

    def do_POST(self):
        asked = json.loads(self.rfile.read(int(self.headers["content-length"])))
        self.server.asked.append(asked)
        answer = self.server.answer(asked)
        with contextlib.suppress(OSError):  # when the daemon hangs up
            if callable(answer):
                return answer(self)
            if isinstance(answer, int):
                return self.send_error(answer)
            self.begin()
            if isinstance(answer, str):
                self.say(content=answer)
            else:
                self.say(tool_calls=[{"index": index, "id": f"call_{uuid.uuid4().hex[:12]}", "type": "function",
                                      "function": {"name": tool, "arguments": json.dumps(arguments)}}
                                     for index, (tool, arguments) in enumerate(answer["calls"])])
            self.stop("stop" if isinstance(answer, str) else "tool_calls")

    def begin(self):
        self.send_response(200)
        self.send_header("Content-Type", "text/event-stream")
        self.end_headers()

    def say(self, finish=None, **delta):
        self.event({"choices": [{"index": 0, "delta": delta, "finish_reason": finish}]})

    def event(self, data):
        self.wfile.write(b"data: " + json.dumps(data).encode() + b"\n\n")

    def stop(self, reason, tokens=(100, 10)):
        self.say(reason)
        self.event({"choices": [], "usage": {"prompt_tokens": tokens[0], "completion_tokens": tokens[1], "total_tokens": sum(tokens)}})
        self.wfile.write(b"data: [DONE]\n\n")


# ---- The daemon
class Refused(Exception):
    pass


class Window:
    """A daemon. Calling it calls a command, and gives the result or raises Refused. `events` has all that it has told."""

    def __init__(self, world, environment={}):
        self.world, self.answers, self.events, self.heard, self.answered = world, {}, [], threading.Condition(), set()
        home = str(world.home)
        env = {"PATH": os.environ["PATH"], "LANG": "C.UTF-8", "SHELL": "/bin/bash", "HOME": home, "npm_config_offline": "true",
               "BRASK_DATA_DIR": str(world.data), "BRASK_HOME_DIR": home + "/.brask", "MARIVEX_MODELS_DEV_URL": "http://127.0.0.1:1",
               "ASAN_OPTIONS": "detect_leaks=0"} | environment
        self.process = subprocess.Popen(["setarch", "-R", program()], stdin=subprocess.PIPE, stdout=subprocess.PIPE, cwd=home,
                                        stderr=open(world.folder / "stderr.log", "ab"), env={name: value for name, value in env.items() if value is not None})
        threading.Thread(target=self.read, daemon=True).start()
        self.wait("brask://daemon-ready")

    def read(self):
        for line in self.process.stdout:
            if not line.endswith(b"\n"):
                break  # it was killed
            frame = json.loads(line)
            with self.heard:
                if "id" in frame:
                    self.answers[frame["id"]] = frame
                else:
                    self.events.append((frame["params"]["event"], frame["params"].get("payload")))
                self.heard.notify_all()
        with self.heard:
            self.answers = None
            self.heard.notify_all()

    def send(self, command, **params):
        """Doesn't wait; `result` takes what it gives."""
        name = uuid.uuid4().hex
        self.process.stdin.write(json.dumps({"jsonrpc": "2.0", "id": name, "method": command, "params": params}, default=str).encode() + b"\n")
        self.process.stdin.flush()
        return name

    def result(self, name, patience=60):
        with self.heard:
            if not self.heard.wait_for(lambda: self.answers is None or name in self.answers, patience):
                raise TimeoutError("no answer")
            if self.answers is None:
                raise EOFError("the daemon has ended")
            frame = self.answers.pop(name)
        if "error" in frame:
            raise Refused(frame["error"]["message"])
        return frame["result"]

    def __call__(self, command, **params):
        return self.result(self.send(command, **params))

    def wait(self, event, since=0, patience=60, **members):
        """What the first such event says, of those from number `since` on."""
        def find():
            return next(((payload,) for name, payload in self.events[since:]
                         if name == event and all(payload.get(key) == value for key, value in members.items())), None)
        with self.heard:
            if not self.heard.wait_for(lambda: find() or self.answers is None, patience):
                raise TimeoutError(f"no {event}; the last were {[name for name, _ in self.events[-5:]]}")
            found = find()
        if not found:
            raise EOFError("the daemon has ended")
        return found[0]

    def chat(self, **params):
        return self("create_session", **{"workspacePath": self.world.project, "sessionName": "Chat"} | params)["sessionId"]

    def begin(self, chat, text, **params):
        turn = uuid.uuid4().hex
        self("start_dialog_turn", **{"sessionId": chat, "turnId": turn, "userInput": text, "workspacePath": self.world.project} | params)
        return turn

    def end(self, turn, allow=True, patience=60):
        """How the turn ended: ("completed", its event), "failed" or "cancelled". Answers meanwhile what the agent asks to be allowed;
        with None nobody does. `asked` has these questions."""
        self.asked, seen, until = [], 0, time.monotonic() + patience
        while True:
            with self.heard:
                if not self.heard.wait_for(lambda: len(self.events) > seen or self.answers is None, max(0, until - time.monotonic())):
                    raise TimeoutError(f"the turn goes on; the last events were {[name for name, _ in self.events[-5:]]}")
                new, seen = self.events[seen:], len(self.events)
                if self.answers is None and not new:
                    raise EOFError("the daemon has ended")
            for name, payload in new:
                if not isinstance(payload, dict) or payload.get("turnId", turn) != turn:
                    continue
                question = payload.get("requestId") or payload.get("permissionId")
                if question in self.answered:
                    continue
                if name == "agentic://tool-confirmation-required":
                    self.asked.append(payload)
                    self.answered.add(question)
                    if allow is not None:
                        self.send("confirm_tool_execution" if allow else "reject_tool_execution", requestId=payload["requestId"])
                if name == "backend-event-acppermissionrequest":
                    self.asked.append(payload)
                    self.answered.add(question)
                    if allow is not None:
                        self.send("submit_acp_permission_response", permissionId=payload["permissionId"], approve=allow)
                if name.startswith("agentic://dialog-turn-") and name.rsplit("-", 1)[1] in ("completed", "failed", "cancelled"):
                    return name.rsplit("-", 1)[1], payload

    def ask(self, chat, text, allow=True, patience=60, **params):
        return self.end(self.begin(chat, text, **params), allow, patience)

    def kill(self):
        self.process.kill()
        self.process.wait()

    def close(self, patience=60):
        self.process.stdin.close()
        return self.process.wait(patience)


class World:
    def __init__(self, answer=lambda asked: "Done", git=True):
        self.folder = pathlib.Path(tempfile.mkdtemp(prefix="trial-"))
        self.home, self.data, self.project = (self.folder / name for name in ("home", "data", "project"))
        for place in (self.home, self.data, self.project):
            place.mkdir()
        self.model, self.windows = Model(answer), []
        (self.home / ".gitconfig").write_text("[user]\nname = Jo\nemail = jo@example.com\n[init]\ndefaultBranch = main\n")
        if git:
            self.run("git init -q && git commit -q --allow-empty -m Begin")

    def run(self, line, **options):
        """A command of the user's, in the project. Gives what it prints."""
        return subprocess.run(["bash", "-c", line], cwd=self.project, env={"PATH": os.environ["PATH"], "HOME": str(self.home)}, check=True, text=True,
                              stdout=subprocess.PIPE, stderr=subprocess.STDOUT, **options).stdout

    def open(self, **environment):
        window = Window(self, environment)
        if not self.windows:
            window("set_config", path="ai.models", value=[{"id": "m", "provider": "openai", "model_name": "m", "base_url": self.model.url,
                                                             "api_key": "sk-trial-0123456789", "enabled": True, "context_window": 128000}])
            # An agent that does what its prompts say (tests/stand_ins/agent/agent.py); start_acp_dialog_turn speaks with it.
            window("set_config", path="acp_clients", value={"stub": {"command": "python3", "args": [str(TOP / "tests/stand_ins/agent/agent.py"),
                                                                                                        "--sessions", str(self.folder)]}})
        self.windows.append(window)
        return window

    def close(self):
        for window in self.windows:
            with contextlib.suppress(Exception):
                window.kill()
        shutil.rmtree(self.folder, ignore_errors=True)

    def __enter__(self):
        return self

    def __exit__(self, *_):
        self.close()


def live_days(kind, about, days, steps):
    """Random days of a kind: each lives by its seed and steps, and notes in `log` what has happened."""
    wanted = argparse.ArgumentParser(description=about, formatter_class=argparse.RawDescriptionHelpFormatter)
    wanted.add_argument("--days", type=int, default=days)
    wanted.add_argument("--seed", type=int, default=1, help="of the first day")
    wanted.add_argument("--steps", type=int, default=steps)
    wanted.add_argument("--verbose", action="store_true")
    wanted = wanted.parse_args()
    failed = 0
    for seed in range(wanted.seed, wanted.seed + wanted.days):
        day, begin = kind(seed, wanted.steps), time.monotonic()
        try:
            day.live()
            end = "good"
        except Exception as fault:
            failed += 1
            end = f"{type(fault).__name__}: {fault}" if isinstance(fault, AssertionError) else traceback.format_exc()
        print(f"--seed {seed} --steps {wanted.steps}: {time.monotonic() - begin:.0f} s, {end}", flush=True)
        if end != "good" or wanted.verbose:
            print("\n".join(f"  {at}. {it}" for at, it in enumerate(day.log, 1)), flush=True)
    sys.exit(failed > 0)
