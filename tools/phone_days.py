#!/usr/bin/python3
"""Random days of a user who has the same chat open in two windows, on a phone and on a tablet.

    tools/phone_days.py [--days 5] [--seed 1] [--steps 30] [--verbose]

He speaks and answers from all of them, stops the agent, closes windows and kills them, while the lines of both devices
are slow, silent or cut. Who gets no answer looks into the chat, and says again only what isn't there. At the end each
message stands in the chat once and in order, each answer is at the question for which it was meant, only those turns
were stopped that somebody wanted to stop, and all show the same. A day that fails is told step by step, with the seed
that brings it back.
"""
import asyncio, base64, json, random, socket, sys, threading, time

sys.path.insert(0, __file__.rsplit("/", 1)[0])
from trial import *

sys.path.insert(0, str(TOP / "tests/stand_ins/phone"))
from phone import Phone, b64, unb64

PATIENCE = 20  # for an answer on a bad line
LOOP = asyncio.new_event_loop()
threading.Thread(target=LOOP.run_forever, daemon=True).start()


def run(work, patience=PATIENCE):
    return asyncio.run_coroutine_threadsafe(asyncio.wait_for(work, patience), LOOP).result()


class Line:
    """Between a device and the daemon. What is under way when it is cut is lost."""

    def __init__(self, port):
        self.port, self.delay, self.is_silent, self.links = port, 0, False, set()
        self.server = run(asyncio.start_server(self.serve, "127.0.0.1", 0))

    async def serve(self, reader, writer):
        try:
            there = await asyncio.open_connection("127.0.0.1", self.port)
        except OSError:
            return writer.close()
        pair = (writer, there[1])
        self.links.add(pair)
        await asyncio.gather(self.carry(reader, there[1]), self.carry(there[0], writer), return_exceptions=True)
        self.drop(pair)

    async def carry(self, reader, writer):
        while data := await reader.read(65536):
            await asyncio.sleep(self.delay)
            while self.is_silent:
                await asyncio.sleep(0.05)
            writer.write(data)
        writer.close()

    def drop(self, pair):
        self.links.discard(pair)
        for writer in pair:
            writer.transport.abort()

    async def cut(self):
        for pair in list(self.links):
            self.drop(pair)


class Device:
    def __init__(self, name, uri, port):
        self.phone, self.line, self.shown, self.turn = Phone(name), Line(port), {}, None
        code = json.loads(unb64(uri.split("?d=")[1]))
        code["endpoints"]["lan"] = [f"ws://127.0.0.1:{self.line.server.sockets[0].getsockname()[1]}/mobile/v1"]
        assert run(self.phone.pair("brask://pair/v1?d=" + b64(json.dumps(code).encode())))["t"] == "pair_ok"

    def call(self, method, **params):
        """Nothing when no answer comes: the connection is made anew then."""
        async def ask():
            self.shown_turn = self.running()  # while it asks
            answer = asyncio.ensure_future(self.phone.call("mobile." + method, params))
            await asyncio.wait([answer, self.phone.reader], return_when=asyncio.FIRST_COMPLETED)
            if answer.done():
                return answer.result()
            answer.cancel()
        try:
            if answer := run(ask()):
                return answer
        except Exception:  # whatever has happened to the line
            pass
        self.connect()

    def running(self):
        """The turn that it shows, by what it has heard."""
        while not self.phone.events.empty():
            event = self.phone.events.get_nowait()
            if event["event"] == "mobile.chat.turn_state":
                self.turn = event["payload"]["turnId"] if event["payload"]["state"] == "running" else None
        return self.turn

    def connect(self):
        self.turn, until = None, time.monotonic() + 60
        while time.monotonic() < until:
            try:
                if run(self.phone.hello(), 5)["t"] == "auth_ok":
                    return
            except Exception:
                self.line.is_silent = False  # the train has left the tunnel
            time.sleep(0.1)
        raise AssertionError("the device can't connect any more")

    def ask(self, method, **params):
        while not (answer := self.call(method, **params)):
            pass
        return answer

    def questions(self):
        """Which it shows, by their numbers."""
        pending = self.ask("approvals.list")["result"]["pending"]
        self.shown = {number_of(it["description"]): it["approvalId"] for it in pending if it["kind"] == "user_question"}
        return self.shown


def number_of(question):
    return int(question.split("Question ")[1].split("?")[0])


class Day:
    def __init__(self, seed, steps):
        self.random, self.steps, self.log = random.Random(seed), steps, []
        self.said, self.turns, self.asked, self.meant, self.answers, self.stopped = {}, set(), 0, {}, {}, set()

    def note(self, *what):
        self.log.append(" ".join(map(str, what)))

    def model(self, asked):
        if "tools" not in asked:
            return "A title"
        last = asked["messages"][-1]
        if last["role"] == "tool":
            for number, meant in self.meant.items():
                for colour in ("red", "blue"):
                    if f"{colour} {number}." in text_of(last):
                        self.answers[number] = colour
            return "I see."
        time.sleep(0.2)
        if "Ask" not in text_of(last):
            return "Well."
        self.asked += 1
        options = [{"label": f"{colour} {self.asked}.", "description": colour} for colour in ("red", "blue")]
        return call("AskUserQuestion", questions=[{"question": f"Question {self.asked}?", "header": "Colour", "options": options, "multiSelect": False}])

    def live(self):
        with World(self.model) as self.world:
            with socket.socket() as free:
                free.bind(("127.0.0.1", 0))
                port = free.getsockname()[1]
            self.windows = [self.world.open(), self.world.open()]
            self.windows[0]("mobile_gateway_configure", enabled=True, lanPort=port)
            self.chat = self.windows[0].chat()
            self.devices = {name: Device(name, self.windows[0]("mobile_gateway_create_pairing_qr")["qrUri"], port) for name in ("phone", "tablet")}
            for _ in range(self.steps):
                self.random.choices((self.say, self.answer, self.change_line, self.stop, self.leave), (8, 6, 4, 2, 1))[0]()
                time.sleep(self.random.random() * 0.5)
            self.settle()
            self.check()

    def say(self):
        who = self.random.choice(("window", "phone", "tablet"))
        text = f"{who} {len(self.said.setdefault(who, []))}: {self.random.choice(('Ask me', 'Go on'))}."
        self.note(who, "says", text)
        self.said[who].append(text)
        if who == "window":
            return self.random.choice(self.windows).begin(self.chat, text)
        device = self.devices[who]
        while True:
            answer = device.call("chat.send", assistantId="", sessionId=self.chat, content=text)
            if answer and "result" in answer:
                turn = answer["result"]["turnId"]
                if turn in self.turns or not turn.startswith("mob_turn_"):
                    self.said[who].remove(text)  # it has answered what the agent was asking
                return self.turns.add(turn)
            self.note("-", answer and answer["error"]["message"])
            if found := next((it for it in self.shown_by(device) if text in it["content"]), None):
                if found["role"] != "user":
                    self.said[who].remove(text)  # it is the answer to a question there
                return

    def shown_by(self, device):
        return device.ask("session.history", assistantId="", sessionId=self.chat, limit=200)["result"]["turns"]

    def answer(self):
        who = self.random.choice(("window", "phone", "tablet"))
        if who == "window":
            for question in self.windows[0]("get_session_interaction_snapshot", sessionId=self.chat)["userQuestions"]["questions"]:
                number, colour = number_of(question["questions"][0]["question"]), self.random.choice(("red", "blue"))
                self.meant.setdefault(number, set()).add(colour)
                self.note("window answers", number, colour)
                self.random.choice(self.windows)("submit_user_answers", toolId=question["toolId"], sessionId=self.chat, answers={"0": f"{colour} {number}."})
            return
        device = self.devices[who]
        # What it shows may be old by now.
        for number, id in (device.shown if device.shown and self.random.random() < 0.5 else device.questions()).items():
            choice = self.random.randrange(2)
            self.meant.setdefault(number, set()).add(("red", "blue")[choice])
            answer = device.call("approvals.resolve", approvalId=id, decision="allow_once", note=str(choice + 1))
            self.note(who, "answers", number, ("red", "blue")[choice], answer and answer.get("result", answer.get("error")))

    def change_line(self):
        name = self.random.choice(("phone", "tablet"))
        line, what = self.devices[name].line, self.random.choice(("slow", "silent", "cut", "good"))
        self.note("the line of the", name, "is", what)
        line.delay, line.is_silent = self.random.random() if what == "slow" else 0, what == "silent"
        if what == "silent":
            threading.Timer(self.random.random() * 8, lambda: setattr(line, "is_silent", False)).start()
        if what == "cut":
            run(line.cut())

    def stop(self):
        who = self.random.choice(("window", "phone", "tablet"))
        if who == "window":
            turn = self.windows[0]("restore_session_view", sessionId=self.chat, workspacePath=self.world.project)["runtimeEventSnapshot"]["activeTurnId"]
            answer = turn and self.random.choice(self.windows)("cancel_dialog_turn", sessionId=self.chat, dialogTurnId=turn)
        elif self.devices[who].running():
            answer = self.devices[who].call("chat.abort", assistantId="", sessionId=self.chat)
            turn = self.devices[who].shown_turn
        else:
            return
        self.stopped.add(turn)
        if not turn:  # it has ended while he pressed, and he may have hit the next one
            self.let_all_end(self.windows[0])
        self.note(who, "stops", turn, answer)

    def leave(self):
        at, how = self.random.randrange(2), self.random.choice(("close", "kill"))
        self.note(how, "window", at)
        getattr(self.windows[at], how)()
        self.let_all_end(self.windows[1 - at])
        self.windows[at] = self.world.open()

    def let_all_end(self, window):
        self.stopped.update(it["turnId"] for it in self.turns_shown(window))
        self.stopped.update(it["id"] for it in window("brask_turn_queue_list", sessionId=self.chat, unread=True))

    def turns_shown(self, window):
        return window("load_session_turns", sessionId=self.chat, workspacePath=self.world.project)

    def settle(self):
        """All lines are good again, and nothing goes on or waits any more."""
        for device in self.devices.values():
            device.line.delay, device.line.is_silent = 0, False
        quiet, until = 0, time.monotonic() + 120
        while quiet < 4:
            assert time.monotonic() < until, "the chat never comes to its end"
            self.answer()
            view = self.windows[0]("restore_session_view", sessionId=self.chat, workspacePath=self.world.project)
            waiting = self.windows[0]("brask_turn_queue_list", sessionId=self.chat, unread=True)
            quiet = quiet + 1 if view["session"]["state"] == "Idle" and not waiting else 0
            time.sleep(0.3)

    def check(self):
        turns = self.turns_shown(self.windows[0])
        heard = [turn["userMessage"]["content"] for turn in turns]
        for who, said in self.said.items():
            theirs = [text for text in heard if text.startswith(who)]
            assert theirs == said, f"the {who} has said {said}, and the chat has {theirs}"
        cancelled = {turn["turnId"] for turn in turns if turn["status"] == "cancelled"}
        assert cancelled <= self.stopped, f"nobody has stopped {cancelled - self.stopped}"
        for number, colour in self.answers.items():
            assert colour in self.meant[number], f"question {number} has got {colour}, and {self.meant[number]} was meant"
        for name, device in self.devices.items():
            shown = [it["content"] for it in self.shown_by(device) if it["role"] == "user"]
            assert shown == heard, f"the {name} shows {shown}, and the window {heard}"
            assert not device.questions(), f"the {name} shows questions that nobody asks"
            states = {it["state"] for it in self.shown_by(device)}
            assert states <= {"completed", "cancelled", "error", "failed"}, f"the {name} shows {states}"


if __name__ == "__main__":
    live_days(Day, __doc__, days=5, steps=30)
