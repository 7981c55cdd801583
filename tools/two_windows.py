#!/usr/bin/env python3
"""Random days of a user who has the same chat open in two windows.

    tools/two_windows.py [--days 20] [--seed 1] [--steps 25] [--verbose]

He speaks in both, sorts what waits, takes it back, stops the agent, steers it, goes back to an earlier turn, closes
windows and kills them. Each window keeps what it shows from the events alone, and looks again only when these tell it
to. After each step both have to show what a window gets that has just opened, and what was said first is done first.
A day that fails is told step by step, with the seed that brings it back.
"""
import functools, queue, random, sys, time

sys.path.insert(0, __file__.rsplit("/", 1)[0])
from trial import *

PATIENCE = 12  # for all windows to show the same


# ---- What a window shows
class Turn:
    def __init__(self, id, said, status="inprogress"):
        self.id, self.said, self.status, self.items = id, said, status, []

    def add_text(self, kind, text):
        if not text:
            return
        if self.items and self.items[-1][0] == kind:
            self.items[-1][1] += text
        else:
            self.items.append([kind, text])

    def set_tool(self, call, status):
        for item in reversed(self.items):
            if item[0] == "tool" and item[1] == call:
                item[2] = status
                return
        self.items.append(["tool", call, status])

    @staticmethod
    def stored(data):
        turn = Turn(data["turnId"], data["userMessage"]["content"], data["status"])
        for round in data["modelRounds"]:
            parts = [(it.get("orderIndex") or 0, "text", it) for it in round["textItems"]]
            parts += [(it.get("orderIndex") or 0, "thought", it) for it in round["thinkingItems"]]
            parts += [(it.get("orderIndex") or 0, "tool", it) for it in round["toolItems"]]
            for _, kind, it in sorted(parts, key=lambda part: part[0]):
                if kind == "tool":
                    turn.set_tool(it["toolName"], ENDS.get(it.get("status"), it.get("status")))
                else:
                    turn.add_text(kind, it["content"])
        return turn


ENDS = {"error": "failed", "rejected": "failed", "cancelled": "failed"}
ENDED = {"agentic://dialog-turn-completed", "agentic://dialog-turn-failed", "agentic://dialog-turn-cancelled"}
STEPS = {"Started": "running", "Completed": "completed", "Failed": "failed", "Rejected": "failed", "Cancelled": "failed"}


class View:
    """One chat, as a window shows it."""

    def __init__(self, world, window, chat, is_saving=False):
        self.world, self.window, self.chat, self.is_saving, self.seen = world, window, chat, is_saving, len(window.events)
        self.look()

    def look(self):
        """As when the chat is opened."""
        at = dict(sessionId=self.chat, workspacePath=self.world.project)
        shown = self.window("restore_session_view", **at)
        self.turns = {it["turnId"]: Turn.stored(it) for it in shown["turns"]}
        self.is_working = shown["session"]["state"] != "Idle"
        running = shown["runtimeEventSnapshot"]
        self.place = running["streamId"], running["cursor"]
        self.questions, drawn = {}, set()
        for event in running["events"]:
            self.draw(event["eventName"], event["payload"], drawn)
        mailbox = shown["interactionSnapshot"]
        self.questions = {it["requestId"]: None for it in mailbox["permissions"]["requests"]}  # with the calls whose ends answer them
        self.questions |= {it["toolId"]: it["callId"] for it in mailbox["userQuestions"]["questions"]}
        self.sorted = [it["turnId"] for it in self.window("manage_dialog_queue", action="list", **at)["items"]]
        self.look_at_queue()

    def save(self, turn):
        """As the application does, with all that it has shown."""
        index = list(self.turns).index(turn.id)
        round = {"id": turn.id + "_r", "turnId": turn.id, "roundIndex": 0, "textItems": [], "toolItems": [], "thinkingItems": [], "status": "completed"}
        for at, (kind, *it) in enumerate(turn.items):
            if kind == "tool":
                round["toolItems"].append({"id": f"{at}", "toolName": it[0], "toolCall": {"id": f"{at}"}, "status": it[1], "orderIndex": at})
            else:
                round["textItems" if kind == "text" else "thinkingItems"].append({"id": f"{at}", "content": it[0], "orderIndex": at})
        self.window("save_session_turn", workspacePath=self.world.project, turnData={
            "sessionId": self.chat, "turnId": turn.id, "turnIndex": index, "status": turn.status, "modelRounds": [round] if turn.items else [],
            "userMessage": {"id": turn.id + "_u", "content": turn.said}} | ({} if turn.status == "inprogress" else {"endTime": int(time.time() * 1000)}))

    def look_at_queue(self):
        self.queued = [it["id"] for it in self.window("brask_turn_queue_list", sessionId=self.chat) if it["status"] == "pending"]

    def draw(self, name, payload, drawn=None):
        """An event of a turn. `drawn` has those turns that events draw from their beginning."""
        id = payload.get("turnId")
        if name == "agentic://dialog-turn-started":
            self.turns[id] = Turn(id, payload.get("originalUserInput") or payload["userInput"])
            return drawn is not None and drawn.add(id)
        turn = self.turns.get(id)
        if not turn or (drawn is not None and id not in drawn):
            return
        if name == "agentic://text-chunk":
            turn.add_text("thought" if payload.get("contentType") == "thinking" else "text", payload["text"])
        elif name == "agentic://tool-event" and payload["toolEvent"]["event_type"] in STEPS:
            step = payload["toolEvent"]
            if step["event_type"] != "Started":
                self.questions = {id: call for id, call in self.questions.items() if call != step["tool_id"]}
            turn.set_tool(step["tool_name"], STEPS[step["event_type"]])
        elif name == "agentic://user-steering-injected":
            turn.add_text("text", "> " + payload["displayContent"])
        elif name.startswith("agentic://dialog-turn-"):
            turn.status = {"completed": "completed", "failed": "error", "cancelled": "cancelled"}[name.rsplit("-", 1)[1]]
            for item in turn.items:  # what seemed to go on
                if item[0] == "tool" and item[2] == "running":
                    item[2] = "failed"

    def hear(self):
        """Takes what the window was told since."""
        while self.seen < len(self.window.events):
            name, payload = self.window.events[self.seen]
            self.seen += 1
            if not isinstance(payload, dict):
                if name == "brask://turn-queue-updated":
                    self.look_at_queue()
                continue
            if payload.get("sessionId", self.chat) != self.chat:
                continue
            cursor = payload.get("__marivexRuntimeEventCursor")
            if cursor is not None:
                stream, last = self.place
                if payload["__marivexRuntimeStreamId"] == stream and cursor <= last:
                    continue  # it was there already
                if payload["__marivexRuntimeStreamId"] != stream or cursor != last + 1:
                    self.look()  # it has missed something
                    continue
                self.place = stream, cursor
                self.draw(name, payload)
                if name == "agentic://dialog-turn-started":
                    self.is_working = True
                turn = self.turns.get(payload["turnId"])
                if self.is_saving and turn and name in ENDED:
                    self.save(turn)
            elif name == "agentic://session-state-changed":
                if (payload["newState"] != "Idle") != self.is_working or payload["newState"] != "Idle":
                    self.look()
            elif name == "agentic://session-history-changed":
                turn = self.turns.get(payload["settledTurnId"])
                if not turn or turn.status == "inprogress":
                    self.look()
            elif name == "agentic://dialog-queue-updated":
                self.sorted = [it["turnId"] for it in payload["items"]]
            elif name == "permission://event":
                if payload["event"] == "asked" and payload["request"]["sessionId"] == self.chat:
                    self.questions[payload["request"]["requestId"]] = None
                elif payload["event"] != "asked":
                    self.questions.pop(payload["requestId"], None)
            elif name == "agentic://user-question-required":
                self.questions[payload["toolId"]] = payload["callId"]

    def shown(self):
        started = [it for it in self.turns.values() if it.id not in self.sorted]  # windows may have saved others early
        return {"is working": self.is_working, "questions": sorted(self.questions), "may be sorted": self.sorted, "waits": self.queued,
                "turns": [(it.id, it.said, it.status) + ((str(it.items),) if it.status != "inprogress" else ()) for it in started]}


# ---- A day
def think(thought, text, handler):
    handler.begin()
    handler.say(reasoning_content=thought)
    handler.say(content=text)
    handler.stop("stop")


class Agent:
    """The model. It answers when the day says so: until then its requests wait."""

    def __init__(self):
        self.waiting, self.heard = queue.Queue(), []

    def __call__(self, asked):
        request = {"asked": asked, "answer": queue.Queue()}
        self.waiting.put(request)
        return request["answer"].get()

    def next(self, patience=0):
        """The request that waits for an answer, if there is one."""
        with contextlib.suppress(queue.Empty):
            return self.waiting.get(timeout=patience) if patience else self.waiting.get_nowait()


class Day:
    def __init__(self, seed, steps):
        self.random, self.steps, self.log, self.said, self.begin = random.Random(seed), steps, [], 0, time.monotonic()
        self.agent, self.request = Agent(), None
        self.said_next, self.sorted_next, self.begun = [], [], set()  # what is to be done, in this order; and what was
        self.is_saving = self.random.random() < 0.5  # whether windows save what they have shown

    def live(self):
        with World(self.agent) as self.world:
            self.windows = [self.world.open(), self.world.open()]
            self.other = self.world.open()  # where the chat is opened anew each time
            self.chat = self.windows[0].chat()
            self.at = dict(sessionId=self.chat, workspacePath=self.world.project)
            self.views = [View(self.world, window, self.chat, self.is_saving) for window in self.windows]
            self.compare()
            for _ in range(self.steps):
                self.step()
                self.compare()
            self.note("evening")
            while self.views[0].is_working or self.views[0].sorted or self.views[0].queued:
                self.goes_on(self.choose_window(), is_last=True)
                self.compare()

    def note(self, what, *more):
        self.log.append(f"{time.monotonic() - self.begin:5.1f} s  " + " ".join(str(it) for it in (what, *more)))

    # -- What may happen
    def step(self):
        happenings = [(self.says, 5), (self.queues, 4), (self.goes_on, 9), (self.answers, 6), (self.steers, 3), (self.stops, 2),
                      (self.takes_back, 2), (self.sorts, 2), (self.goes_back, 2), (self.closes, 1), (self.kills, 1)]
        while not self.random.choices([it for it, _ in happenings], [weight for _, weight in happenings])[0](self.choose_window()):
            pass

    def choose_window(self):
        return self.random.randrange(2)

    def words(self):
        self.said += 1
        return f"word-{self.said}"

    def says(self, at):
        turn, text = uuid.uuid4().hex[:8], self.words()
        self.note("says", text, "as", turn, "in window", at)
        self.windows[at]("start_dialog_turn", turnId=turn, userInput=text, **self.at)
        self.said_next.append(turn)
        return True

    def queues(self, at):
        turn, text = uuid.uuid4().hex[:8], self.words()
        self.note("queues", text, "as", turn, "in window", at)
        self.windows[at]("manage_dialog_queue", action="submit", message={"turnId": turn, "content": text}, **self.at)
        self.sorted_next.append(turn)
        if self.is_saving and self.views[at].is_working:
            view = self.views[at]
            view.turns[turn] = Turn(turn, text)
            view.save(view.turns[turn])
        return True

    def next_request(self, patience=0):
        """What the agent at work waits for."""
        while True:
            request = self.agent.next(patience)
            if not request:
                return self.request
            self.request, patience = request, 0

    def goes_on(self, at, is_last=False):
        if self.views[0].questions:
            return self.answers(at)
        if not self.views[0].is_working:
            time.sleep(0.05)
            return is_last
        until = time.monotonic() + PATIENCE
        while not self.request and not self.next_request(0.05):
            assert time.monotonic() < until, "the chat is at work, and the model isn't asked"
            self.views[0].hear()
            if not self.views[0].is_working:  # after a stop it has just tidied up
                return is_last
        request, self.request = self.request, None
        kind = "text" if is_last else self.random.choice(["text", "thought", "read", "write", "ask"])
        self.note("agent goes on:", kind)
        id = uuid.uuid4().hex[:6]
        request["answer"].put({
            "text": lambda: f"Done {id}. ",
            "thought": lambda: functools.partial(think, f"Hm {id}. ", f"Done {id}. "),
            "read": lambda: call("Glob", pattern="*"),
            "write": lambda: call("ExecCommand", command=f"touch {id}; curl example.invalid", description="Fetch"),
            "ask": lambda: call("AskUserQuestion", questions=[{"question": f"Which {id}?", "header": "Which", "multiSelect": False,
                                                              "options": [{"label": "One", "description": "1"}, {"label": "Two", "description": "2"}]}]),
        }[kind]())
        self.settle()
        return True

    def settle(self):
        """Until the agent asks the model again or the user, or has ended."""
        until = time.monotonic() + PATIENCE
        while time.monotonic() < until and not self.next_request():
            shown = self.other("restore_session_view", **self.at)
            mailbox = shown["interactionSnapshot"]
            is_over = shown["session"]["state"] == "Idle" and not self.said_next + self.sorted_next
            if is_over or mailbox["permissions"]["requests"] or mailbox["userQuestions"]["questions"]:
                return
            time.sleep(0.02)

    def answers(self, at):
        if not self.views[at].questions:
            return False
        id = self.random.choice(sorted(self.views[at].questions))
        mailbox = self.other("get_session_interaction_snapshot", **self.at)
        if any(it["requestId"] == id for it in mailbox["permissions"]["requests"]):
            command = self.random.choice(["confirm_tool_execution", "reject_tool_execution"])
            self.note(command, "in window", at)
            answer = self.windows[at](command, requestId=id, sessionId=self.chat)
        else:
            self.note("answers a question in window", at)
            answer = self.windows[at]("submit_user_answers", toolId=id, answers={"0": "One"}, sessionId=self.chat)
        assert answer["resolved"], "the answer reached nobody"
        self.settle()
        return True

    def steers(self, at):
        if not self.views[at].is_working:
            return False
        text = self.words()
        self.note("steers with", text, "in window", at)
        self.windows[at]("steer_dialog_turn", content=text, **self.at)
        return True

    def stops(self, at):
        if not self.views[at].is_working:
            return False
        self.note("stops the agent in window", at)
        active = self.other("restore_session_view", **self.at)["runtimeEventSnapshot"]["activeTurnId"]
        answer = self.windows[at]("cancel_session", sessionId=self.chat)
        assert answer["cancelled"], "nothing was stopped"
        until = time.monotonic() + PATIENCE
        while self.status(active) == "inprogress" or (self.sorted_next and self.sorted_next[0] in self.waiting()):
            assert time.monotonic() < until, f"{active} was stopped and goes on, or nobody goes on with {self.sorted_next}"
            time.sleep(0.02)
        self.request = None
        self.said_next = []
        return True

    def status(self, turn):
        turns = self.other("restore_session_view", **self.at)["turns"]
        return next((it["status"] for it in turns if it["turnId"] == turn), None)

    def waiting(self):
        """What the user may sort."""
        return [it["turnId"] for it in self.other("manage_dialog_queue", action="list", **self.at)["items"]]

    def takes_back(self, at):
        view = self.views[at]
        if not view.sorted:
            return False
        turn = self.random.choice(view.sorted)
        self.note("takes back", turn, "in window", at)
        self.windows[at]("manage_dialog_queue", action="cancel", turnId=turn, **self.at)
        if turn in self.sorted_next:
            self.sorted_next.remove(turn)
        for it in self.views:
            if turn in it.turns:  # the window that has saved it early
                it.turns[turn].status = "cancelled"
                it.save(it.turns[turn])
                break
        return True

    def sorts(self, at):
        view = self.views[at]
        if len(view.sorted) < 2:
            return False
        turn, before = self.random.sample(view.sorted, 2)
        self.note("puts", turn, "before", before, "in window", at)
        self.windows[at]("manage_dialog_queue", action="reorder", turnId=turn, beforeTurnId=before, **self.at)
        self.sorted_next.remove(turn)
        self.sorted_next.insert(self.sorted_next.index(before), turn)
        return True

    def goes_back(self, at):
        view = self.views[at]
        if view.is_working or view.sorted or view.queued or not view.turns:
            return False
        turn = self.random.choice(list(view.turns))
        self.note("goes back to before", turn, "in window", at)
        try:
            self.windows[at]("rewind_session_to_turn", targetTurnId=turn, workspaceScope="conversation", **self.at)
        except Refused as refusal:
            self.note("  ", refusal)
        return True

    def closes(self, at):
        self.note("closes window", at)
        self.windows[at].close()
        return self.opens(at)

    def kills(self, at):
        self.note("kills window", at)
        self.windows[at].kill()
        return self.opens(at)

    def opens(self, at):
        self.world.windows.remove(self.windows[at])
        self.windows[at] = self.world.open()
        self.views[at] = View(self.world, self.windows[at], self.chat, self.is_saving)
        return True

    # -- What has to hold
    def compare(self):
        until = time.monotonic() + PATIENCE
        while True:
            new = View(self.world, self.other, self.chat)
            for view in self.views:
                view.hear()
            shown = [view.shown() for view in self.views]
            if all(it == new.shown() for it in shown):
                self.check_order(new)
                begun = any(it.status == "inprogress" and it.id not in new.sorted for it in new.turns.values())
                if begun == new.is_working and (begun or not self.said_next + self.sorted_next):
                    return
                if time.monotonic() > until:
                    raise AssertionError(f"nobody goes on with {self.said_next + self.sorted_next}; is working: {new.is_working}, has begun: {begun}")
            if time.monotonic() > until:
                raise AssertionError("the windows show something else than a new one:\n" + difference(shown, new.shown()))
            time.sleep(0.05)

    def check_order(self, new):
        """What the agent had accepted was said first; then comes what the user may sort."""
        for turn in new.turns.values():
            if turn.id in self.begun or turn.id in new.sorted:
                continue
            self.begun.add(turn.id)
            waiting = self.said_next or self.sorted_next
            if turn.id in self.said_next + self.sorted_next:
                assert turn.id == waiting[0], f"{turn.said} ({turn.id}) has begun, and {waiting[0]} was to be next"
                waiting.remove(turn.id)


def difference(shown, new):
    lines = []
    for member in new:
        if any(it[member] != new[member] for it in shown):
            lines += [f"  {member}", f"    new: {new[member]}"] + [f"      {at}: {it[member]}" for at, it in enumerate(shown)]
    return "\n".join(lines)


if __name__ == "__main__":
    live_days(Day, __doc__, days=20, steps=25)
