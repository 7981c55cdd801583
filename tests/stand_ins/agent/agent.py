#!/usr/bin/env python3
"""An agent that speaks the Agent Client Protocol and does what the words of its prompts say.

  agent.py [--sessions FOLDER] [--without CAPABILITY]... [--mute METHOD]... [--refuse METHOD]...
           [--diary FILE] [--die] [--deaf] [--name NAME] [--modelless COUNT] [--only MODEL]
           [--early] [--curt] [--modes] [--lost TEXT]

Sessions stay in the folder, so that another process can load them. The first COUNT have no models,
and the others all or only that MODEL. An agent that refuses session/set_model has an option for that.
An early one tells its commands before it names the session, a curt one answers null where it may.
One with modes has "code" and "ask", and begins every session that it opens with "code". One that
says with a TEXT that it has lost a session opens none again.
Each line of a prompt is a step:

  say TEXT            a piece of the answer           think TEXT      a piece of its thoughts
  run COMMAND         a tool that is asked for first  run! COMMAND    one that isn't
  write FILE TEXT     an edit, told with its diff      write! FILE TEXT  the same without telling
  edit [FILE, OLD, NEW]     the same for a part of the file, or for all of it without OLD
  edit! [FILE, OLD, NEW]    told only when it's done
  change [FILE, TEXT]       overwrites it without a diff, or removes it, but asks first
  ask TEXT            a permission, and says which
  tell [CALL, ...]    the same, by the last one's members, once it has told of the others
  form SCHEMA         says what the user fills in      late TEXT       asks once it is cancelled
  sleep SECONDS       until it is cancelled           stubborn N      sleeps, whatever is asked
  history             says what the prompts were      context         says the first 300 characters
  fail TEXT           answers with an error           die             ends at once
  leave               ends right after its answer
  usage USED SIZE     the context's size              stop REASON     ends the turn with that reason
  told TEXT           says whether a prompt before had that text
  flood COUNT         as many pieces of text          steer SECONDS   says what it is told meanwhile
  babble              tells of a tool in a way that nobody understands
  tool NAME JSON      calls a tool of the first server that it was told of, and says the answer
Other lines are passed over.
"""
import argparse
import json
import os
import pathlib
import queue
import subprocess
import sys
import threading
import time
import urllib.request
import uuid

parser = argparse.ArgumentParser()
parser.add_argument("--sessions", type=pathlib.Path)
parser.add_argument("--without", action="append", default=[])
parser.add_argument("--mute", action="append", default=[])
parser.add_argument("--refuse", action="append", default=[])
parser.add_argument("--diary")
parser.add_argument("--name", default="Stand-in")
parser.add_argument("--modelless", type=int, default=0)
parser.add_argument("--only")
parser.add_argument("--die", action="store_true")
parser.add_argument("--deaf", action="store_true")
parser.add_argument("--early", action="store_true")
parser.add_argument("--curt", action="store_true")
parser.add_argument("--modes", action="store_true")
parser.add_argument("--lost")
options = parser.parse_args()

out_lock = threading.Lock()
replies = {}
sessions = {}
leaving = threading.Event()


def note(line):
    if options.diary:
        with open(options.diary, "a") as diary:
            diary.write(line + "\n")


def send(*messages):
    """Nothing comes between several that are sent at once."""
    lines = [json.dumps({"jsonrpc": "2.0", **message}) + "\n" for message in messages]
    with out_lock:
        sys.stdout.write("".join(lines))
        sys.stdout.flush()


class Refusal(Exception):
    def __init__(self, code, message, data=None):
        self.error = {"code": code, "message": message, **({"data": data} if data else {})}


class Session:
    def __init__(self, session_id, cwd):
        self.id, self.cwd = session_id, cwd
        self.file = options.sessions / f"{session_id}.json" if options.sessions else None
        self.turns, self.model, self.effort, self.fast = [], "small", "low", False
        self.mode = "code"
        self.cancelled, self.steering, self.running = threading.Event(), queue.Queue(), False
        self.servers = []

    def save(self):
        if self.file:
            whole = self.file.with_suffix(f".{threading.get_ident()}")
            whole.write_text(json.dumps(self.turns))
            whole.replace(self.file)

    def update(self, what, /, **members):
        send(self.told(what, **members))

    def told(self, what, /, **members):
        return {"method": "session/update",
                "params": {"sessionId": self.id, "update": {"sessionUpdate": what, **members}}}

    def text(self, text, kind="agent_message_chunk"):
        self.update(kind, content={"type": "text", "text": text})

    def say(self, text):
        self.turns[-1]["answer"] += text
        self.save()
        self.text(text)

    def state(self):
        models = [{"modelId": "small", "name": "Small"},
                  {"modelId": "vendor/big", "name": "Big", "description": "The big one"}]
        return {
            "models": {"currentModelId": self.model, "availableModels": [
                model for model in models if options.only in (None, model["modelId"])]},
            "configOptions": self.options(),
        }

    def options(self):
        levels = ["low", "high"] if self.model == "small" else ["low", "high", "max"]
        models = [{"id": "model", "name": "Model", "category": "model", "type": "select",
                   "currentValue": self.model,
                   "options": [{"value": model, "name": model} for model in ("small", "vendor/big")]}]
        modes = [{"id": "mode", "name": "Mode", "category": "mode", "type": "select",
                  "currentValue": self.mode,
                  "options": [{"value": mode, "name": mode} for mode in ("code", "ask")]}]
        return (models if "session/set_model" in options.refuse else []) + (
            modes if options.modes else []) + [
            {"id": "effort", "name": "Effort", "category": "thought_level", "type": "select",
             "currentValue": self.effort,
             "options": [{"value": level, "name": level.title()} for level in levels]},
            {"id": "fast_mode", "name": "Fast", "type": "boolean", "currentValue": self.fast}]

    def ask(self, call, title):
        return self.ask_about({"toolCallId": call, "title": title, "kind": "execute",
                               "rawInput": {"command": title}})

    def ask_about(self, call):
        reply = request("session/request_permission", {
            "sessionId": self.id,
            "toolCall": call,
            "options": [{"optionId": "yes", "name": "Allow", "kind": "allow_once"},
                        {"optionId": "no", "name": "Reject", "kind": "reject_once"}]})
        outcome = reply.get("result", {}).get("outcome", {})
        return outcome.get("optionId", outcome.get("outcome", "error"))

    def call_tool(self, name, arguments):
        server = self.servers[0]
        headers = {header["name"]: header["value"] for header in server["headers"]}
        body = {"jsonrpc": "2.0", "id": 1, "method": "tools/call",
                "params": {"name": name, "arguments": json.loads(arguments)}}
        asked = urllib.request.Request(server["url"], json.dumps(body).encode(), headers)
        with urllib.request.urlopen(asked) as answer:
            return answer.read().decode()

    def step(self, line):
        word, _, rest = line.strip().partition(" ")
        call = f"call-{uuid.uuid4()}"
        if word == "say":
            self.say(rest)
        elif word == "think":
            self.text(rest, "agent_thought_chunk")
        elif word == "ask":
            self.say(self.ask(call, rest))
        elif word == "tell":
            *told, asked = [{"toolCallId": "call_0", **members} for members in json.loads(rest)]
            for number, members in enumerate(told):
                self.update("tool_call_update" if number else "tool_call", **members)
            self.say(self.ask_about(asked))
        elif word == "late":
            self.cancelled.wait()
            self.say(self.ask(call, rest))
        elif word == "form":
            reply = request("elicitation/create", {"sessionId": self.id, "mode": "form",
                                                   "requestedSchema": json.loads(rest)})
            self.say(json.dumps(reply.get("result", reply.get("error"))))
        elif word in ("run", "run!"):
            self.update("tool_call", toolCallId=call, title=rest, kind="execute",
                        status="pending", rawInput={"command": rest})
            if word == "run" and self.ask(call, rest) != "yes":
                self.update("tool_call_update", toolCallId=call, status="failed",
                            rawOutput="refused")
                return
            done = subprocess.run(rest, shell=True, cwd=self.cwd, stdin=subprocess.DEVNULL,
                                  capture_output=True, text=True)
            self.update("tool_call_update", toolCallId=call, status="completed",
                        rawOutput={"output": done.stdout, "exit_code": done.returncode})
        elif word in ("write", "write!"):
            name, _, text = rest.partition(" ")
            path = pathlib.Path(self.cwd) / name
            before = path.read_text() if path.exists() else None
            told = {"toolCallId": call, "title": f"Write {name}", "kind": "edit",
                    "locations": [{"path": str(path)}],
                    "rawInput": {"file_path": str(path), "content": text}}
            self.update("tool_call", status="in_progress", **told)
            path.write_text(text)
            diff = [{"type": "diff", "path": str(path), "oldText": before, "newText": text}]
            self.update("tool_call_update", toolCallId=call, status="completed",
                        content=diff if word == "write" else [])
        elif word == "change":
            name, text = json.loads(rest)
            path = pathlib.Path(self.cwd) / name
            self.update("tool_call", toolCallId=call, title=f"Change {name}", kind="edit",
                        status="pending", locations=[{"path": str(path)}],
                        rawInput={"file_path": str(path)})
            is_allowed = self.ask(call, f"Change {name}") == "yes"
            if is_allowed and text is None:
                path.unlink()
            elif is_allowed:
                path.write_text(text)
            self.update("tool_call_update", toolCallId=call,
                        status="completed" if is_allowed else "failed")
        elif word in ("edit", "edit!"):
            name, old, new = json.loads(rest)
            path = pathlib.Path(self.cwd) / name
            before = path.read_bytes() if path.exists() else None
            after = before.replace(old.encode(), new.encode(), 1) if old else new.encode()
            if not old and before is not None:
                old = before.decode(errors="replace")
            told = {"toolCallId": call, "title": f"Edit {name}", "kind": "edit",
                    "locations": [{"path": str(path)}],
                    "content": [{"type": "diff", "path": str(path), "oldText": old,
                                 "newText": new}]}
            if word == "edit":
                self.update("tool_call", status="in_progress", **told)
            # In one go: whoever looks meanwhile finds no empty file.
            with open(path, "wb" if before is None else "r+b") as file:
                file.write(after)
                file.truncate()
            self.update("tool_call_update" if word == "edit" else "tool_call",
                        status="completed", **told)
        elif word == "sleep":
            self.cancelled.wait(float(rest))
        elif word == "stubborn":
            time.sleep(float(rest))
        elif word == "history":
            self.say(" | ".join(turn["prompt"] for turn in self.turns[:-1]))
        elif word == "told":
            self.say("yes" if any(rest in turn["prompt"] for turn in self.turns[:-1]) else "no")
        elif word == "context":
            self.say(self.turns[-1]["prompt"][:300])
        elif word == "fail":
            raise Refusal(-32603, "Internal error", rest)
        elif word == "die":
            print("It was too much for me", file=sys.stderr, flush=True)
            os._exit(3)
        elif word == "leave":
            leaving.set()
        elif word == "usage":
            used, size = rest.split()
            self.update("usage_update", used=int(used), size=int(size))
        elif word == "babble":
            self.update("tool_call", toolCallId=7)
        elif word == "flood":
            for number in range(int(rest)):
                self.text(f"{number} ")
        elif word == "tool":
            self.say(self.call_tool(*rest.split(" ", 1)))
        elif word == "steer":
            end = time.monotonic() + float(rest)
            while time.monotonic() < end and not self.cancelled.is_set():
                try:
                    self.say(f"[{self.steering.get(timeout=0.05)}]")
                    return
                except queue.Empty:
                    pass

    def prompt(self, blocks):
        text = "\n".join(block.get("text", f"({block['type']})") for block in blocks)
        self.turns.append({"prompt": text, "answer": ""})
        self.save()
        self.running = True
        try:
            for line in text.splitlines():
                if self.cancelled.is_set() and not line.startswith("stubborn "):
                    break
                if line.startswith("stop "):
                    return {"stopReason": line[5:]}
                self.step(line)
        finally:
            self.running = False
        if self.cancelled.is_set():
            return {"stopReason": "cancelled"}
        return {"stopReason": "end_turn",
                "usage": {"totalTokens": 15, "inputTokens": 10, "outputTokens": 5}}


def request(method, params):
    number = f"r{uuid.uuid4()}"
    reply = replies[number] = queue.Queue()
    send({"id": number, "method": method, "params": params})
    return reply.get()


def find(params):
    session = sessions.get(params["sessionId"])
    if not session:
        raise Refusal(-32002, "Resource not found", {"uri": params["sessionId"]})
    return session


def open_session(params, replay):
    session_id = params["sessionId"]
    if options.lost:
        raise Refusal(-32603, "Internal error", options.lost)
    session = Session(session_id, params["cwd"])
    if not session.file or not session.file.exists():
        raise Refusal(-32002, "Session not found")
    session.turns = json.loads(session.file.read_text())
    sessions[session_id] = session
    for turn in session.turns if replay else []:
        session.text(turn["prompt"], "user_message_chunk")
        if turn["answer"]:
            session.text(turn["answer"])
    return session.state()


def handle(method, params):
    if method == "initialize":
        capabilities = {"loadSession": True, "promptCapabilities": {"image": True},
                        "mcpCapabilities": {"http": "http" not in options.without},
                        "sessionCapabilities": {"resume": {}, "close": {}}}
        if "load" in options.without:
            capabilities["loadSession"] = False
        for name in options.without:
            capabilities["sessionCapabilities"].pop(name, None)
        steering = "steering" not in options.without
        return {"protocolVersion": 1, "agentCapabilities": capabilities, "authMethods": [],
                "agentInfo": {"name": options.name, "version": "1.6.0"},
                "_meta": {"steering": {"supported": steering}}}
    if method == "session/new":
        session = Session(f"agent-{uuid.uuid4()}", params["cwd"])
        sessions[session.id] = session
        session.servers = params["mcpServers"]
        session.save()
        if len(sessions) <= options.modelless:
            return {"sessionId": session.id}
        return {"sessionId": session.id, **session.state()}
    if method in ("session/load", "session/resume"):
        state = open_session(params, replay=method == "session/load")
        return None if options.curt else state
    if method == "session/prompt":
        return find(params).prompt(params["prompt"])
    if method == "session/set_model":
        if params["modelId"] not in ("small", "vendor/big"):
            raise Refusal(-32602, "Invalid params", "No such model")
        find(params).model = params["modelId"]
        return {}
    if method == "session/set_config_option":
        session = find(params)
        members = {"model": "model", "effort": "effort", "fast_mode": "fast", "mode": "mode"}
        setattr(session, members[params["configId"]],
                params["value"])
        return {"configOptions": session.options()}
    if method == "session/close":
        sessions.pop(params["sessionId"], None)
        return {}
    if method == "_session/steering":
        session = find(params)
        if not session.running:
            return {"outcome": "promptRequired"}
        session.steering.put(params["prompt"][0]["text"])
        return {"outcome": "injected"}
    raise Refusal(-32601, "Method not found")


def answer(message):
    method, params = message["method"], message.get("params", {})
    note(method)
    if method in options.mute:
        return
    try:
        if method in options.refuse:
            raise Refusal(-32603, "Internal error", f"{method} is refused")
        result = handle(method, params)
        reply = {"id": message["id"], "result": result}
        if method == "session/new":
            commands = sessions[result["sessionId"]].told(
                "available_commands_update", availableCommands=[
                    {"name": "compact", "description": "Makes it shorter"}])
            send(*([commands, reply] if options.early else [reply, commands]))
        else:
            send(reply)
        if leaving.is_set():
            os._exit(0)
    except Refusal as refusal:
        send({"id": message["id"], "error": refusal.error})
    except Exception as fault:
        send({"id": message["id"], "error": {"code": -32603, "message": repr(fault)}})


def main():
    if options.deaf:
        import signal
        signal.signal(signal.SIGTERM, signal.SIG_IGN)
    print("The agent begins", file=sys.stderr, flush=True)
    if options.die:
        print("api_key: 12345", file=sys.stderr, flush=True)
        sys.exit("There is no licence")
    for line in sys.stdin:
        message = json.loads(line)
        if "method" not in message:
            replies.pop(message["id"]).put(message)
        elif "id" in message:
            # Before its thread begins, or the flag of a quick cancel would be lost.
            prompted = sessions.get(message.get("params", {}).get("sessionId"))
            if prompted and message["method"] == "session/prompt":
                prompted.cancelled.clear()
            threading.Thread(target=answer, args=(message,), daemon=True).start()
        elif message["method"] == "session/cancel":
            note("session/cancel")
            find(message["params"]).cancelled.set()
    if options.deaf:
        time.sleep(600)


main()
