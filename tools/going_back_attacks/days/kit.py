"""Three people and their agents in one repository, a web shop. Each line of anybody has a word "# who-N", so that one sees what was lost."""
import collections, difflib, json, os, re, sys, time, traceback, random
sys.path.insert(0, "/work/revert/tools")
from trial import *
P = 420
Window.result.__defaults__, Window.wait.__defaults__, Window.end.__defaults__ = (P,), (0, P), (True, P)
WORD = re.compile(r"(?:#|<!--|,)\s*((?:jo|ben|ana|ai\d+)-\d+)(?: -->)?")
SKIP = {".git", "__pycache__", ".brask", ".brask-worktrees"}

def run_(line): return call("ExecCommand", command=line, description="Work", timeout_s=300)
def edit(path, old, new): return call("Edit", path=path, old_string=old, new_string=new)
def write(path, text): return call("Write", path=path, content=text)
def delete(path): return call("Delete", path=path)

def mod(name, n=6):
    return "".join(f"def {name}_{i}(x):\n    y = x + {i}\n    return y\n\n\n" for i in range(1, n + 1))

FILES = {
    "shop/__init__.py": "", "shop/cart.py": mod("cart"), "shop/prices.py": mod("price"), "shop/orders.py": mod("order"), "shop/mail.py": mod("mail"),
    "tests/test_cart.py": "import unittest\nfrom shop import cart\n\n\nclass T(unittest.TestCase):\n    def test_one(self):\n        self.assertEqual(cart.cart_1(1), 2)\n",
    "templates/index.html": "".join(f"<p>part {i}</p>\n" for i in range(1, 15)), "templates/cart.html": "".join(f"<li>item {i}</li>\n" for i in range(1, 15)),
    "tools/fmt.py": "import sys, pathlib, re\nfor f in sorted(pathlib.Path('.').glob('shop/**/*.py')):\n    t = f.read_text(); n = re.sub(r'x \\+ (\\d)', r'x+\\1', t)\n    if n != t: f.write_text(n)\n",
    "README.md": "".join(f"Line {i} of the manual\n" for i in range(1, 15)), ".gitignore": "results/\n__pycache__/\n*.log\n*.sqlite\n", "settings.toml": "".join(f"key{i} = {i}\n" for i in range(1, 13))}

class Day(World):
    def __init__(self, seed=1, pause=1.2):
        self.tasks, self.log, self.n, self.forgotten, self.starts, self.turn_words, self.bad = {}, [], 0, set(), {}, {}, 0
        self.random, self.pause_s, self.begin_s = random.Random(seed), pause, time.monotonic()
        super().__init__(self.answer)
        for name, text in FILES.items(): self.put(name, text)
        self.run("git add -A; git commit -qm 'The shop'; git init -q --bare ../server.git; git remote add origin $PWD/../server.git; git push -qu origin main;"
                 "for who in ben ana; do git clone -q ../server.git ../$who; git -C ../$who config user.name $who; done")
        self.put("results/table.csv", "".join(f"row {i}, {i * i}\n" for i in range(1, 9)) + f"mine, {self.word('jo')}\n")
        self.put("notes.md", f"Plans {self.word('jo')}\nCall the bank\n")
        self.one = self.open(); self.two = self.open()
        self.chats = {}
    # -- words and files
    def word(self, who): self.n += 1; return f"# {who}-{self.n}"
    def put(self, name, text):
        path = self.project / name; path.parent.mkdir(parents=True, exist_ok=True); path.write_text(text)
    def text(self, name):
        path = self.project / name
        return path.read_text(errors="replace") if path.is_file() else None
    def say(self, *what):
        print(f"{time.monotonic() - self.begin_s:6.1f} ", *what, flush=True)
    def fault(self, *what):
        self.bad += 1; self.say("!!", *what)
    def pause(self): time.sleep(self.pause_s)
    def his(self, name, at=None, new=None):
        """He saves a line in his editor: at the end of a line that has `at`, or a new one at the end."""
        w = self.word("jo"); t = self.text(name)
        if new is not None or t is None: t = (t or "") + (new or "") + w + "\n"
        else:
            lines = t.splitlines(True); i = next((i for i, l in enumerate(lines) if at in l), None)
            if i is None: self.say(f"   (no {at!r} in {name})"); i = len(lines) - 1
            lines[i] = lines[i].rstrip("\n") + "  " + w + "\n"; t = "".join(lines)
        self.put(name, t); return w
    def colleague(self, who, line, message=None):
        """`W` in the line is a new word of theirs."""
        while "W" in line: line = line.replace("W", self.word(who), 1)
        out = self.run(f"cd ../{who} && git pull -q --rebase; {line}; git add -A; git commit -qm '{message or 'By ' + who}'; git push -q")
        if out.strip(): self.say(f"   {who}: {out.strip()[:300]}")
    def snap(self):
        found = {}
        for top, folders, names in os.walk(self.project):
            folders[:] = [f for f in folders if f not in SKIP]
            for name in names:
                p = pathlib.Path(top, name); found[str(p.relative_to(self.project))] = p.read_bytes()
        return found
    @staticmethod
    def words(snap):
        found = collections.defaultdict(set)
        for name, text in snap.items():
            for w in WORD.findall(text.decode(errors="replace")): found[w].add(name)
        return found
    @staticmethod
    def plain(snap):
        return collections.Counter(l for name, t in snap.items() if not name.endswith((".log", ".sqlite")) for l in (re.sub(r"\s*" + WORD.pattern, "", x).rstrip() for x in t.decode(errors="replace").splitlines()) if l)
    # -- git in the panel
    def git(self, command, window=None, **params):
        w = window or self.one
        params = {"repositoryPath": self.project} | params
        try: return w(command, **params)
        except Refused as fault:
            if "untrusted" in str(fault):
                self.say("   asked to trust", command); w("git_trust_repository", repositoryPath=str(fault).split(": ", 1)[1].strip()); return w(command, **params)
            self.say("   REFUSED", command, str(fault)[:400]); return None
    def commit(self, message, push=True, window=None):
        self.git("git_add_files", window, all=True); self.git("git_commit", window, message=message)
        if push: self.git("git_push", window)
    # -- agents
    def answer(self, asked):
        said = asked["messages"]
        last = max((i for i, it in enumerate(said) if it["role"] == "user" and re.search(r"task-\d+", text_of(it))), default=None)
        if last is None or not asked.get("tools"): return "Title"
        task = re.findall(r"task-\d+", text_of(said[last]))[-1]
        done = sum(it["role"] == "tool" for it in said[last:])
        if said[-1]["role"] == "tool":
            t = text_of(said[-1])
            if re.search(r"rror|CONFLICT|exit(ed)? (code )?[1-9]|fatal|not found", t): self.say("   tool says:", t[:260].replace("\n", " | "))
        steps = self.tasks[task]
        step = steps[done] if done < len(steps) else "Done"
        if callable(step): step = step()
        return step
    def chat(self, name, window=None):
        w = window or self.one; c = w.chat(sessionName=name)
        w("set_session_permission_mode", sessionId=c, mode="full_access", workspacePath=self.project)
        self.chats[c] = [w, name, []]; return c
    def begin(self, chat, *steps):
        """`W` in the arguments becomes a word of this turn."""
        task = f"task-{len(self.tasks) + 1}"; who = f"ai{len(self.tasks) + 1}"
        def named(step):
            if not isinstance(step, dict): return step
            out = []
            for tool, args in step["calls"]:
                args = dict(args)
                for key in args:
                    while isinstance(args[key], str) and "W@" in args[key]: args[key] = args[key].replace("W@", self.word(who), 1)
                out.append((tool, args))
            return {"calls": tuple(out)}
        self.tasks[task] = [named(s) for s in steps]
        start = self.snap()
        turn = self.chats[chat][0].begin(chat, task)
        self.starts[turn] = start; self.turn_words[turn] = who; self.chats[chat][2].append(turn)
        return turn
    def end(self, chat, turn):
        end = self.chats[chat][0].end(turn)
        if end[0] != "completed": self.fault("turn", end[0], str(end[1])[:300])
        return turn
    def ask(self, chat, *steps): return self.end(chat, self.begin(chat, *steps))
    # -- what he dislikes
    def tell(self, done):
        if isinstance(done, dict):
            short = {k: v for k, v in done.items() if k not in ("status", "sessionId", "retiredTurnIds", "composer", "undoSnapshotId", "success", "unrestoredFiles", "workspaceCheckpointTruncated") and v not in (None, [], {}, False)}
            text = json.dumps(short, ensure_ascii=False, indent=1)
        else: text = json.dumps(done, ensure_ascii=False)
        self.say("   answer:", text.replace(str(self.project) + "/", "").replace("\n", "\n           ")[:3500])
    def judge(self, label, start, before, retired, done, only=None):
        after = self.snap()
        named = set()
        if isinstance(done, dict):
            named = {*done.get("unrestoredFiles", []), *done.get("perhapsYours", []), *done.get("unrestoredReasons", {})}
            named = {os.path.relpath(n, self.project) if n.startswith("/") else n for n in named}
        is_named = lambda names: any(n == m or n.startswith(m.rstrip("/") + "/") for n in names for m in named)
        w0, w1, w2 = self.words(start), self.words(before), self.words(after)
        ais = {self.turn_words[t] for t in retired}
        for w in sorted(set(w0) | set(w1)):
            who = w.split("-")[0]
            if w in self.forgotten or who in ais: continue
            if w not in w2 and (w in w1 or who in ("jo", "ben", "ana")):
                at = w0.get(w, set()) | w1.get(w, set())
                self.fault(f"{label}: LOST {w} of {sorted(at)}, {'named' if is_named(at) else 'UNTOLD'}" + ("" if w in w1 else " (was there when the turn began)"))
        for w in sorted(w2):
            if w.split("-")[0] in ais and (only is None or w in only):
                self.fault(f"{label}: LEFT {w} in {sorted(w2[w])}, {'named' if is_named(w2[w]) else 'UNTOLD'}")
        a, b = self.plain(start), self.plain(after)
        if only is None and a != b:
            where = lambda l: sorted(n for s in (start, after) for n, t in s.items() if l.encode() in t)[:3]
            odd = [("-" if s < 0 else "+") + f"{abs(s)} {l!r} {where(l)}" for l, s in [(l, b[l] - a[l]) for l in set(a) | set(b)] if s]
            self.say(f"   differs from when the turn began in {len(odd)} lines:", "; ".join(sorted(odd)[:8]))
        gone, new = sorted(set(start) - set(after)), sorted(set(after) - set(start))
        if gone or new: self.say("   files since the turn began: gone", gone, "new", new)
        return after
    def go_back(self, label, chat, turn, undo=True, conversation=True):
        """To before this turn, then undoes it to compare, and does it again."""
        w, name, turns = self.chats[chat]
        self.say(f"== {label}: '{name}' goes back")
        before, retired = self.snap(), turns[turns.index(turn):]
        status = self.run("git status --short; git stash list; git rev-parse HEAD")
        def back(target):
            return w("rewind_session_to_turn", sessionId=chat, workspacePath=self.project, targetTurnId=target, workspaceScope="conversationAndWorkspace")
        begin = time.monotonic()
        try: done = back(turn)
        except Refused as fault:
            self.say("   REFUSED:", str(fault)[:900].replace(str(self.project) + "/", "")); 
            if self.snap() != before: self.fault("refused, and changed files")
            return None
        self.say(f"   took {time.monotonic() - begin:.1f} s"); self.tell(done)
        self.chats[chat][2] = turns[:turns.index(turn)]
        after = self.judge(label, self.starts[turn], before, retired, done)
        if undo:
            if not done.get("undoSnapshotId"):
                if after != before: self.fault(f"{label}: no undo, but files have changed")
                return done
            u = back(done["undoSnapshotId"]); got = self.snap()
            if got != before:
                self.fault(f"{label}: the undo differs: {[(n, (before.get(n) or b'-')[-80:], (got.get(n) or b'-')[-80:]) for n in sorted(set(got) | set(before)) if got.get(n) != before.get(n)][:5]}")
                self.tell(u)
            s2 = self.run("git status --short; git stash list; git rev-parse HEAD")
            if s2 != status: self.say("   after the undo git status differs:\n", status, "->\n", s2)
            if u.get("undoSnapshotId"):
                r = back(u["undoSnapshotId"])
                if self.snap() != after: self.fault(f"{label}: once more isn't the same: {[n for n in sorted(set(after) | set(self.snap())) if after.get(n) != self.snap().get(n)]}"); self.tell(r)
            else: self.fault("no undo of the undo")
        return done
    def reject(self, label, chat, turns, command="rollback_session", only=None, undo=False, **params):
        w, name, _ = self.chats[chat]
        self.say(f"== {label}: '{name}' {command}")
        before = self.snap(); since = len(w.events)
        try: done = w(command, sessionId=chat, workspacePath=self.project, **params)
        except Refused as fault:
            self.say("   REFUSED:", str(fault)[:900].replace(str(self.project) + "/", "")); done = None
        self.tell(done)
        time.sleep(0.4); told = w.events[since:]
        event = next((p for n, p in reversed(told) if n in ("session_rolled_back", "file_rejected", "operation_rejected")), None)
        self.say("   event:", json.dumps(event)[:500].replace(str(self.project) + "/", ""))
        after = self.judge(label, before, before, turns, (done if isinstance(done, dict) else {}) | {k: v for k, v in (event or {}).items() if k == "perhapsYours"}, only=only if only is not None else None)
        id = (done or {}).get("undoSnapshotId") if isinstance(done, dict) else (event or {}).get("undoSnapshotId")
        if undo and id:
            w("rewind_session_to_turn", sessionId=chat, workspacePath=self.project, targetTurnId=id, workspaceScope="conversationAndWorkspace")
            if self.snap() != before: self.fault(f"{label}: its undo differs in", [n for n in sorted(set(before) | set(self.snap())) if before.get(n) != self.snap().get(n)])
        return done
