import concurrent.futures, os, re, stat, sys, time, traceback, json, pathlib
sys.path.insert(0, "/work/revert/tools")
from trial import *
SCENES = {}
def scene(f): SCENES[f.__name__] = f; return f
SONG = "".join(f"verse {at}\n" for at in range(1, 13))
def run(line): return call("ExecCommand", command=line, description="Work")
def edit(path, old, new): return call("Edit", path=path, old_string=old, new_string=new)
def write(path, text): return call("Write", path=path, content=text)
def delete(path): return call("Delete", path=path)
WAIT = "touch ../waits; while [ -e ../waits ]; do sleep 0.02; done"
def until(path, n=6000):
    for _ in range(n):
        if path.exists(): return
        time.sleep(0.01)
    raise TimeoutError(path)
def short(it):
    if it is None: return "-"
    it = repr(it[1])[:160]
    return it

class Day(World):
    def __init__(self, files={}, colleague=False, git=True, sub=None, environment={}, setup=None):
        self.tasks, self.faults, self.told, self.notes = {}, [], [], []
        super().__init__(self.answer, git=git)
        self.write(files)
        if git: self.run("git add -A; git commit -qm Begin --allow-empty")
        if colleague:
            self.run("git init -q --bare ../server.git; git remote add origin $PWD/../server.git; git push -qu origin main; "
                     "git clone -q ../server.git ../ben; git -C ../ben config user.name Ben")
        if setup: self.run(setup)
        self.repo = self.project
        if sub: self.project = self.project / sub
        self.window = self.open(**environment)
    def write(self, files, top=None):
        for name, text in files.items():
            path = (top or self.project) / name
            path.parent.mkdir(parents=True, exist_ok=True)
            path.write_bytes(text if isinstance(text, bytes) else text.encode())
    def text(self, name):
        p = self.project / name
        return p.read_bytes().decode("utf8", "replace") if p.exists() else None
    def replace(self, name, old, new):
        t = self.text(name); assert old in t, (name, old, t)
        self.write({name: t.replace(old, new)})
    def ben(self, line):
        return self.run(f"cd {self.folder}/ben && git pull -q --rebase; {line}; git add -A; git commit -qm 'By Ben'; git push -q")
    def answer(self, asked):
        said = asked["messages"]
        last = max((at for at, it in enumerate(said) if it["role"] == "user" and re.search(r"task-\d+", text_of(it))), default=None)
        if last is None or not asked.get("tools"): return "Title"
        task = re.findall(r"task-\d+", text_of(said[last]))[-1]
        done = sum(it["role"] == "tool" for it in said[last:])
        steps = self.tasks[task]
        self.last_tool = text_of(said[-1]) if said[-1]["role"] == "tool" else None
        if self.last_tool: self.notes.append("tool: " + self.last_tool[:200].replace("\n", "|"))
        return steps[done] if done < len(steps) else "Done"
    def chat(self, window=None):
        w = window or self.window
        chat = w.chat()
        w("set_session_permission_mode", sessionId=chat, mode="full_access", workspacePath=self.project)
        return chat
    def begin(self, chat, *steps, window=None):
        task = f"task-{len(self.tasks) + 1}"; self.tasks[task] = steps
        return (window or self.window).begin(chat, task)
    def ask(self, chat, *steps, window=None):
        turn = self.begin(chat, *steps, window=window)
        end = (window or self.window).end(turn, patience=180)
        assert end[0] == "completed", end
        return turn
    def snap(self):
        all = {}
        for top, dirs, files in os.walk(self.repo, followlinks=False):
            if top == str(self.repo) and ".git" in dirs: dirs.remove(".git")
            if ".brask" in dirs: dirs.remove(".brask")
            for name in files + [d for d in dirs if os.path.islink(os.path.join(top, d))]:
                p = os.path.join(top, name); s = os.lstat(p)
                rel = os.path.relpath(p, self.project)
                if stat.S_ISLNK(s.st_mode): all[rel] = ("link", os.readlink(p))
                elif stat.S_ISREG(s.st_mode): all[rel] = (oct(s.st_mode & 0o777), open(p, "rb").read())
        return all
    def index(self):
        if not (self.repo / ".git").exists(): return ""
        return self.run(f"git -C {self.repo} ls-files -s; git -C {self.repo} branch --show-current; git -C {self.repo} stash list; git -C {self.repo} rev-parse HEAD")
    def go_back(self, chat, turn, window=None, patience=180):
        w = window or self.window
        done = w.result(w.send("rewind_session_to_turn", sessionId=chat, workspacePath=self.project, targetTurnId=turn,
                       workspaceScope="conversationAndWorkspace"), patience)
        self.told.append(done)
        if done.get("status", "completed") != "completed": self.faults.append(f"status {done.get('status')}")
        return done
    def expect(self, what, is_so):
        if not is_so: self.faults.append(what)
    def compare(self, want, got, done, label):
        told = json.dumps(done, ensure_ascii=False) if done else ""
        left = [*done.get("unrestoredFiles", []), *done.get("perhapsYours", []), *done.get("unrestoredReasons", {})] if done else []
        left = [os.path.relpath(l, self.project) if l.startswith("/") else l for l in left]
        n = 0
        for p in sorted(set(want) | set(got)):
            if want.get(p) == got.get(p): continue
            named = any(p == l or p.startswith(l.rstrip("/") + "/") or l == "." for l in left)
            n += 1
            if n > 12: continue
            line = f"{label}: {p}: wanted {short(want.get(p))}, is {short(got.get(p))}" + (" (mode %s/%s)" % (want[p][0], got[p][0]) if p in want and p in got and want[p][0] != got[p][0] else "")
            if named: self.notes.append("(named) " + line)
            else: self.faults.append("UNTOLD " + line)
        if n > 12: self.faults.append(f"{label}: {n} files differ in all")
    def back(self, chat, turn, want, window=None, undo=True, index=None):
        """Goes back, compares with `want` (a snap), undoes, and undoes the undo."""
        before, i0 = self.snap(), self.index()
        done = self.go_back(chat, turn, window)
        after, i1 = self.snap(), self.index()
        self.compare(want, after, done, "back")
        if index is not None and index != i1: self.faults.append(f"index wanted\n{index}\nis\n{i1}")
        if undo:
            if not done.get("undoSnapshotId"):
                if before != after: self.faults.append("no undo")
                return done
            u = self.go_back(chat, done["undoSnapshotId"], window)
            self.compare(before, self.snap(), {}, "undo")
            if self.index() != i0: self.faults.append(f"undo index wanted\n{i0}\nis\n{self.index()}")
            if u.get("undoSnapshotId"):
                self.go_back(chat, u["undoSnapshotId"], window)
                self.compare(after, self.snap(), {}, "undo of undo")
                if self.index() != i1: self.faults.append(f"redo index wanted\n{i1}\nis\n{self.index()}")
            else: self.faults.append("no undo of the undo")
        return done

def play(name):
    begin = time.monotonic()
    day = None
    try:
        day = SCENES[name]()
        return name, time.monotonic() - begin, day.faults, day.told, day.notes
    except Exception:
        return name, time.monotonic() - begin, [traceback.format_exc()], getattr(day, "told", []), []

def main():
    wanted = [it for it in sys.argv[1:] if it != "-v"]
    chosen = [it for it in SCENES if not wanted or any(word in it for word in wanted)]
    failed = 0
    with concurrent.futures.ProcessPoolExecutor(int(os.environ.get("AT_ONCE", 4))) as pool:
        for future in concurrent.futures.as_completed([pool.submit(play, n) for n in chosen]):
            name, seconds, faults, told, notes = future.result()
            failed += bool(faults)
            print(f"{'FAILS' if faults else 'holds'}  {name} ({seconds:.0f} s)", flush=True)
            for fault in faults: print("    " + fault.replace("\n", "\n    "))
            for it in notes:
                if it.startswith("(named)") or faults or "-v" in sys.argv: print("    " + it)
            if faults or "-v" in sys.argv:
                for it in told: print("    told:", json.dumps(it)[:1800])
    print(f"{failed} of {len(chosen)} fail", flush=True)

def has(d, name, *lines):
    for l in lines: d.expect(f"{name} LACKS {l!r}: {d.text(name)!r:.300}", l in (d.text(name) or ""))
def lacks(d, name, *lines, told=None):
    for l in lines:
        if l in (d.text(name) or ""):
            named = told is not None and name in json.dumps(told, ensure_ascii=False)
            (d.notes.append(f"(named) {name} still has {l!r}") if named else d.faults.append(f"{name} STILL HAS {l!r}"))
def try_back(d, c, t):
    try: return d.go_back(c, t)
    except Refused as r:
        d.told.append("REFUSED " + str(r)); d.notes.append("(named) refused " + str(r)); return {}
def everywhere(d, c, t, done, name, line):
    "Where a lost line can still be got"
    places = []
    if line in (d.text(name) or ""): places.append("disk")
    if done.get("undoSnapshotId"):
        a = d.snap()
        u = d.go_back(c, done["undoSnapshotId"])
        if line in (d.text(name) or ""): places.append("undo")
        if u.get("undoSnapshotId"): d.go_back(c, u["undoSnapshotId"])
        if d.snap() != a: d.notes.append("(named) redo differs from first")
    try:
        again = d.go_back(c, t)
        if line in (d.text(name) or ""): places.append("again")
    except Refused as r: d.notes.append("(named) again refused: " + str(r))
    d.notes.append(f"(named) {line!r} of {name} is in {places}")
    if not places: d.faults.append(f"LOST FOR GOOD: {line!r} of {name}")
    return places
