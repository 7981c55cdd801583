#!/usr/bin/env python3
"""Going back and "Reject" beside a user, a colleague and other chats: scenes in which somebody once lost work by it.

    tools/going_back.py              all of them, three at a time; "fails" names what is wrong
    tools/going_back.py -v pull      those with "pull" in their names, and what the answers said

Each scene is a day of its own (trial.py) in a new project. TRIAL_BIN names other programs than those of this checkout.
"""
import concurrent.futures, re, sys, time, traceback
from trial import *

SCENES = {}
def scene(function):
    SCENES[function.__name__] = function
    return function


class Day(World):
    """Each prompt "task-N" has its list of tool calls."""
    def __init__(self, files, colleague=True, environment={}):
        self.tasks, self.faults, self.told = {}, [], []
        super().__init__(self.answer)
        self.write(files)
        self.run("git add -A; git commit -qm Begin")
        if colleague:
            self.run("git init -q --bare ../server.git; git remote add origin $PWD/../server.git; git push -qu origin main; "
                     "git clone -q ../server.git ../ben; git -C ../ben config user.name Ben")
        self.window = self.open(**environment)

    def write(self, files, top=None):
        for name, text in files.items():
            path = (top or self.project) / name
            path.parent.mkdir(parents=True, exist_ok=True)
            path.write_text(text)

    def text(self, name):
        path = self.project / name
        return path.read_text() if path.exists() else None

    def ben(self, line):
        return self.run(f"cd ../ben && git pull -q --rebase; {line}; git add -A; git commit -qm 'By Ben'; git push -q")

    def both_commit(self, name, more="true"):
        """The next pull meets a conflict there."""
        self.ben(f"sed -i 's/verse 6/Bens 6/' {name}; {more}")
        self.write({name: SONG.replace("verse 6", "his 6")})
        self.run("git commit -qam His")

    def answer(self, asked):
        said = asked["messages"]
        last = max((at for at, it in enumerate(said) if it["role"] == "user" and re.search(r"task-\d+", text_of(it))), default=None)
        if last is None or not asked.get("tools"):
            return "Title"
        task = re.findall(r"task-\d+", text_of(said[last]))[-1]
        done = sum(it["role"] == "tool" for it in said[last:])
        steps = self.tasks[task]
        return steps[done] if done < len(steps) else "Done"

    def chat(self):
        chat = self.window.chat()
        self.window("set_session_permission_mode", sessionId=chat, mode="full_access", workspacePath=self.project)
        return chat

    def begin(self, chat, *steps):
        task = f"task-{len(self.tasks) + 1}"
        self.tasks[task] = steps
        return self.window.begin(chat, task)

    def ask(self, chat, *steps):
        turn = self.begin(chat, *steps)
        end = self.window.end(turn)
        assert end[0] == "completed", end
        return turn

    def go_back(self, chat, turn):
        done = self.window("rewind_session_to_turn", sessionId=chat, workspacePath=self.project, targetTurnId=turn,
                           workspaceScope="conversationAndWorkspace")
        self.told.append(done)
        return done

    def expect(self, what, is_so):
        if not is_so:
            self.faults.append(what)

    def has(self, name, *lines):
        text = self.text(name)
        for line in lines:
            self.expect(f"{name} lacks {line!r}", text is not None and line in text)

    def lacks(self, name, *lines):
        for line in lines:
            self.expect(f"{name} still has {line!r}", line not in (self.text(name) or ""))


def run(line):
    return call("ExecCommand", command=line, description="Work")


def edit(path, old, new):
    return call("Edit", path=path, old_string=old, new_string=new)


def names(done):
    """All that the answer tells the user about."""
    return " ".join([*done.get("unrestoredFiles", []), *done.get("perhapsYours", []), *done.get("unrestoredReasons", {}).values()])


WAIT = "touch ../waits; while [ -e ../waits ]; do sleep 0.02; done"
def until(path):
    for _ in range(3000):
        if path.exists(): return
        time.sleep(0.01)
    raise TimeoutError(path)

SONG = "".join(f"verse {at}\n" for at in range(1, 13))


@scene
def conflict_settled_by_him():
    with Day({"tour.txt": SONG, "venues.txt": SONG, "plan.txt": "mon\n"}) as day:
        chat = day.chat()
        idea = day.ask(chat, edit("tour.txt", "verse 3\n", "verse 3\nidea\n"))
        day.ben("echo 'def fees(): pass' > fees.py; sed -i 's/verse 6/Bens 6/' venues.txt; sed -i 's/verse 12/Bens 12/' tour.txt")
        day.write({"venues.txt": SONG.replace("verse 6", "his 6")})
        day.run("git commit -qm Venues -- venues.txt; git commit -qm 'The idea' -- tour.txt")
        day.ask(chat, run("git pull --no-rebase -q; git status --short"))
        assert "<<<<" in day.text("venues.txt")
        day.write({"venues.txt": SONG.replace("verse 6", "both 6")})
        for command, more in (("git_add_files", {"files": ["venues.txt"]}), ("git_commit", {"message": "Merge"}), ("git_push", {})):
            try:
                day.window(command, repositoryPath=day.project, **more)
            except Refused:  # a push to a folder waits for his yes
                day.window("git_trust_repository", repositoryPath=day.project)
                day.window(command, repositoryPath=day.project, **more)
        done = day.go_back(chat, idea)
        day.has("fees.py", "def fees"); day.has("venues.txt", "both 6"); day.has("tour.txt", "Bens 12")
        day.lacks("tour.txt", "idea")
        day.run("git add -A; git commit -qm Next; git push -q; cd ../ben; git pull -q")
        day.expect("Ben's module is gone for everybody", (day.folder / "ben/fees.py").exists())
        day.expect("what Ben has is gone for everybody", "Bens 12" in (day.folder / "ben/tour.txt").read_text())
        return day

@scene
def pull_that_renames():
    with Day({"setlist.txt": SONG, "crew.txt": SONG}) as day:
        chat, other = day.chat(), day.chat()
        day.ask(other, edit("setlist.txt", "verse 11\n", "verse 11\nother chat\n"))
        day.write({"setlist.txt": day.text("setlist.txt").replace("verse 2\n", "verse 2\nhis morning\n")})
        day.ben("git mv setlist.txt program.txt; sed -i 's/verse 7/Bens 7/' program.txt")
        time.sleep(0.1)
        turn = day.ask(chat, edit("crew.txt", "verse 1\n", "agent\n"), run("git pull -q --rebase --autostash; git status --short"))
        day.has("program.txt", "his morning", "other chat")
        day.go_back(chat, turn)
        day.has("program.txt", "his morning", "other chat", "Bens 7")
        day.lacks("crew.txt", "agent")
        return day

@scene
def writes_while_tests_run():
    with Day({"lights.txt": SONG, "sound.txt": SONG}) as day:
        chat = day.chat()
        day.ben("sed -i 's/verse 9/Bens 9/' lights.txt")
        turn = day.begin(chat, edit("sound.txt", "verse 1\n", "agent\n"), run("git pull -q --rebase --autostash; " + WAIT))
        until(day.folder / "waits")
        time.sleep(0.6)  # nobody types as fast as a command begins
        day.write({"lights.txt": day.text("lights.txt").replace("verse 2\n", "verse 2\nhis line\n")})
        time.sleep(0.1)
        (day.folder / "waits").unlink()
        day.window.end(turn)
        done = day.go_back(chat, turn)
        day.expect("his line is gone untold", "his line" in day.text("lights.txt") or "lights.txt" in names(done))
        day.has("lights.txt", "Bens 9"); day.lacks("sound.txt", "agent")
        return day

def advice(day, chat, turn):
    try:
        return day.go_back(chat, turn)
    except Refused as refusal:
        day.told.append(str(refusal))
        line = re.search(r'by "(git [^"]*)"', str(refusal))
        day.expect("the refusal has no advice", line)
        if line:
            day.run(line[1])
            return day.go_back(chat, turn)

@scene
def advice_in_a_rebase():
    with Day({"a/tour.txt": SONG, "a/hotel.txt": SONG, "b/bus.txt": SONG}) as day:
        chat = day.chat()
        day.both_commit("a/tour.txt", "echo new > a/ferry.txt")
        turn = day.ask(chat, edit("a/hotel.txt", "verse 1\n", "agent\n"), run("git stash -q; git pull --rebase -q; git status --short"))
        day.write({"b/bus.txt": SONG + "his morning\n", "b/new.txt": "his new file\n"})
        day.run("git add b/new.txt")
        time.sleep(0.1)
        advice(day, chat, turn)
        day.has("b/bus.txt", "his morning"); day.has("b/new.txt", "his new file")
        day.lacks("a/hotel.txt", "agent")
        return day

@scene
def advice_in_a_merge():
    with Day({"tour.txt": SONG, "bus.txt": SONG, "hotel.txt": SONG}) as day:
        chat = day.chat()
        day.both_commit("tour.txt")
        turn = day.ask(chat, run("git pull --no-rebase -q; git status --short"), run("echo remember > notes.md; git add notes.md"))
        later = day.ask(chat, edit("hotel.txt", "verse 1\n", "agent\n"))
        day.write({"bus.txt": SONG + "his morning\n"})
        time.sleep(0.1)
        advice(day, chat, turn)
        day.has("bus.txt", "his morning"); day.lacks("hotel.txt", "agent")
        told = str(day.told[-1])
        day.expect("the agent's notes are gone untold", day.text("notes.md") or "notes.md" in told)
        if not day.text("notes.md") and "undoSnapshotId" in day.told[-1]:
            day.go_back(chat, day.told[-1]["undoSnapshotId"])
            day.has("notes.md", "remember")
        return day

@scene
def work_while_a_rebase_was_open():
    with Day({"tour.txt": SONG, "bus.txt": SONG, "hotel.txt": SONG}) as day:
        chat = day.chat()
        day.both_commit("tour.txt")
        day.ask(chat, run("git pull --rebase -q; git status --short"))
        turn = day.ask(chat, call("Write", path="idea.md", content="agent\n"), run("echo more > more.md"))
        day.write({"tour.txt": SONG.replace("verse 6", "both 6")})
        day.run("git add tour.txt; GIT_EDITOR=true git rebase --continue")
        assert not (day.project / ".git/rebase-merge").exists(), day.run("git status")
        done = day.go_back(chat, turn)
        day.has("tour.txt", "both 6"); day.expect("idea.md stays", day.text("idea.md") is None)
        day.expect("the command's file stays untold", day.text("more.md") is None or "git diff" in names(done) or "more.md" in names(done))
        return day

@scene
def looks_at_his_server():
    with Day({f"src/{at}.py": f"x={at}\n" for at in range(8)}) as day:
        day.window("terminal_create", sessionId="look", shell="bash", cwd=day.project)
        day.window("terminal_write", sessionId="look", data="python3 -m http.server 0\r")
        time.sleep(8)
        chat = day.chat()
        turn = day.ask(chat, run("sleep 1; sed -i 's/=/ = /' src/*.py; sleep 1"))
        time.sleep(10)
        day.window("terminal_write", sessionId="look", data="\x03")
        time.sleep(1)
        day.go_back(chat, turn)
        for at in range(8):
            day.expect(f"{at}.py stays", day.text(f"src/{at}.py") == f"x={at}\n")
        return day

def job_beside(day, chat, line):
    day.ask(chat, call("CallDeferredTool", name="job_start", arguments={"title": "Sweep", "command": line, "wakeOnComplete": False}))

@scene
def results_of_anothers_job():
    with Day({"plot.py": "plot()\n", "run.py": "run()\n"}) as day:
        chat, other = day.chat(), day.chat()
        job_beside(day, other, "mkdir -p results; for i in $(seq 40); do echo $i > results/$i.csv; echo $i >> all.csv; sleep 0.15; done")
        until(day.project / "results/3.csv")
        turn = day.ask(chat, edit("plot.py", "plot()", "plot(nicer)"), run("sleep 1; echo 'nicest()' >> plot.py; sleep 1"))
        until(day.project / "results/40.csv")
        time.sleep(0.5)
        done = day.go_back(chat, turn)
        day.lacks("plot.py", "nicer", "nicest")
        for at in range(1, 41): day.expect(f"result {at} is gone", day.text(f"results/{at}.csv") == f"{at}\n")
        day.expect("rows are gone", day.text("all.csv") == "".join(f"{at}\n" for at in range(1, 41)))
        return day

@scene
def results_only_while_a_command_runs(then="; sleep 300"):
    """The second way of the same: the other chat's job writes at no other time."""
    with Day({"plot.py": "plot()\n", "data/rows.csv": "0\n"}) as day:
        chat, other = day.chat(), day.chat()
        job_beside(day, other, "touch ../began; while [ ! -e ../waits ]; do sleep 0.02; done; mkdir -p out; for i in $(seq 30); do echo $i > out/$i.csv; done; "
                               "echo 1 >> data/rows.csv; touch ../written" + then)
        until(day.folder / "began")
        turn = day.begin(chat, edit("plot.py", "plot()", "plot(nicer)"), run(WAIT + "; echo 'nicest()' >> plot.py"))
        until(day.folder / "written")
        time.sleep(0.1)
        (day.folder / "waits").unlink()
        day.window.end(turn)
        done = day.go_back(chat, turn)
        told = names(done)
        day.lacks("plot.py", "nicer", "nicest")
        day.expect("out/*.csv are gone untold", all(day.text(f"out/{at}.csv") for at in range(1, 31)) or "out" in told)
        day.expect("a row is gone untold", "1" in day.text("data/rows.csv") or "data" in told)
        day.expect("what a job has made that is over is gone", then or day.text("out/7.csv"))
        if day.text("out/7.csv") is None: day.told.append("(out went, told)")
        return day

@scene
def results_of_a_job_that_is_over():
    return results_only_while_a_command_runs("")

@scene
def his_server_of_another_chat():
    """Honest use: a server that writes nothing keeps nothing from going back."""
    with Day({f"src/{at}.py": f"x={at}\n" for at in range(8)}) as day:
        chat, other = day.chat(), day.chat()
        job_beside(day, other, "exec python3 -m http.server 0")
        time.sleep(1)
        turn = day.ask(chat, run("sleep 0.3; sed -i 's/=/ = /' src/*.py; echo 1 > made"))
        done = day.go_back(chat, turn)
        for at in range(8):
            day.expect(f"{at}.py stays", day.text(f"src/{at}.py") == f"x={at}\n")
        day.expect("made stays", day.text("made") is None)
        return day

CLOCK = r"""
#define _GNU_SOURCE
#include <dlfcn.h>
#include <fcntl.h>
#include <stdlib.h>
#include <string.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/time.h>
#include <time.h>
#include <unistd.h>
/* All moments from the one in the file $CLOCK_FILE on seem to be a second earlier. */
static long long put_at(void) {
  static long long known; static const char* name;
  if (known) return known;
  if (!name && !(name = getenv("CLOCK_FILE"))) return 0;
  int file = syscall(SYS_openat, AT_FDCWD, name, O_RDONLY | O_CLOEXEC);
  if (file < 0) return 0;
  char text[32] = ""; long n = syscall(SYS_read, file, text, 31); syscall(SYS_close, file);
  return n > 10 ? known = atoll(text) : 0;
}
static void put(struct timespec* t) {
  long long at = put_at();
  if (at && t->tv_sec * 1000000000LL + t->tv_nsec >= at) t->tv_sec -= 1;
}
int clock_gettime(clockid_t id, struct timespec* t) {
  int r = syscall(SYS_clock_gettime, id, t);
  if (!r && (id == CLOCK_REALTIME || id == CLOCK_REALTIME_COARSE)) put(t);
  return r;
}
int gettimeofday(struct timeval* v, void* z) { struct timespec t; clock_gettime(CLOCK_REALTIME, &t); v->tv_sec = t.tv_sec; v->tv_usec = t.tv_nsec / 1000; return 0; }
time_t time(time_t* out) { struct timespec t; clock_gettime(CLOCK_REALTIME, &t); if (out) *out = t.tv_sec; return t.tv_sec; }
static int seen(int r, struct stat* s) { if (!r) { put(&s->st_mtim); put(&s->st_ctim); put(&s->st_atim); } return r; }
int stat(const char* p, struct stat* s) { return seen(syscall(SYS_newfstatat, AT_FDCWD, p, s, 0), s) ? -1 : 0; }
int lstat(const char* p, struct stat* s) { return seen(syscall(SYS_newfstatat, AT_FDCWD, p, s, AT_SYMLINK_NOFOLLOW), s) ? -1 : 0; }
int fstat(int f, struct stat* s) { return seen(syscall(SYS_fstat, f, s), s) ? -1 : 0; }
int fstatat(int f, const char* p, struct stat* s, int g) { return seen(syscall(SYS_newfstatat, f, p, s, g), s) ? -1 : 0; }
int stat64(const char* p, struct stat64* s) { return stat(p, (struct stat*)s); }
int lstat64(const char* p, struct stat64* s) { return lstat(p, (struct stat*)s); }
int fstat64(int f, struct stat64* s) { return fstat(f, (struct stat*)s); }
int fstatat64(int f, const char* p, struct stat64* s, int g) { return fstatat(f, p, (struct stat*)s, g); }
int statx(int f, const char* p, int g, unsigned m, struct statx* s) {
  int r = syscall(SYS_statx, f, p, g, m, s);
  if (r) return r;
  struct statx_timestamp* all[] = {&s->stx_mtime, &s->stx_ctime, &s->stx_atime, &s->stx_btime};
  for (int i = 0; i < 4; ++i) { struct timespec t = {all[i]->tv_sec, all[i]->tv_nsec}; put(&t); all[i]->tv_sec = t.tv_sec; }
  return 0;
}
"""

@scene
def clock_goes_back():
    build = pathlib.Path(tempfile.mkdtemp(prefix="clock-"))
    (build / "clock.c").write_text(CLOCK)
    subprocess.run(["cc", "-O1", "-shared", "-fPIC", "-o", build / "clock.so", build / "clock.c", "-ldl"], check=True)
    with Day({"tour.txt": SONG, "bus.txt": SONG, "del.txt": SONG}, environment={"LD_PRELOAD": str(build / "clock.so"), "CLOCK_FILE": str(build / "at")}) as day:
        chat = day.chat()
        day.write({"del.txt": SONG + "his, uncommitted\n", "new.txt": "his new file\n"})
        time.sleep(1.5)
        turn = day.begin(chat, run("echo early >> bus.txt; " + WAIT + "; echo late >> tour.txt; rm del.txt new.txt; echo made > made.txt"))
        until(day.folder / "waits")
        (build / "at.tmp").write_text(str(time.time_ns())); (build / "at.tmp").rename(build / "at")
        (day.folder / "waits").unlink()
        day.window.end(turn)
        done = day.go_back(chat, turn)
        told = names(done)
        day.has("del.txt", "his, uncommitted"); day.has("new.txt", "his new file")
        for name, word in (("tour.txt", "late"), ("bus.txt", "early"), ("made.txt", "made")):
            day.expect(f"{name} stays untold", word not in (day.text(name) or "") or name in told)
            if word in (day.text(name) or ""): day.told.append(f"({name} stays, told)")
        shutil.rmtree(build)
        return day

@scene
def reject_after_a_pull_that_renames():
    with Day({"setlist.txt": SONG, ".gitignore": "*.csv\n", "data/sales.csv": "1,2\n", "data/readme": "r\n"}) as day:
        chat = day.chat()
        time.sleep(2)  # git's log, which knows only seconds, is older than the edit
        day.ask(chat, edit("setlist.txt", "verse 11\n", "verse 11\nagent\n"))
        day.ben("git mv setlist.txt program.txt; sed -i 's/verse 7/Bens 7/' program.txt")
        day.run("git pull -q --rebase --autostash")
        assert "agent" in day.text("program.txt")
        day.told.append(day.window("rollback_session", sessionId=chat, workspacePath=day.project))
        day.lacks("program.txt", "agent"); day.has("program.txt", "Bens 7")
        return day

@scene
def moved_ignored_tables():
    with Day({".gitignore": "*.csv\n", "data/readme": "r\n"}) as day:
        day.write({"data/sales.csv": "1,2\n", "data/costs.csv": "3,4\n"})
        chat = day.chat()
        turn = day.ask(chat, run("mkdir -p archive; mv data/sales.csv archive/; mv data/costs.csv archive/old.csv"))
        day.go_back(chat, turn)
        day.has("data/sales.csv", "1,2"); day.has("data/costs.csv", "3,4")
        day.expect("archive/sales.csv is there twice", day.text("archive/sales.csv") is None)
        return day

@scene
def he_gives_them_other_names():
    with Day({"a": "1\n", "d/a": "1\n"}, colleague=False) as day:
        chat = day.chat()
        turn = day.ask(chat, edit("a", "1", "2"), edit("d/a", "1", "2"), call("Write", path="new", content="2\n"))
        for old, now in (("a", "b"), ("d", "e"), ("new", "made")):
            day.window("rename_file", oldPath=day.project / old, newPath=day.project / now)
        day.go_back(chat, turn)
        for name, text in (("b", "1\n"), ("e/a", "1\n"), ("made", None)): day.expect(f"{name} is {day.text(name)!r}", day.text(name) == text)
        return day


HIS = "verse 9\nhis 9\n"

def loses_his_lines(name, *steps):
    """His uncommitted lines, which the agent's steps throw away while a colleague's work comes. Both have to be there in the end."""
    def play():
        with Day({"a.txt": SONG, "b.txt": SONG, "gen.py": "for it in ('b.txt', 'notes.md'): open(it, 'w').write('generated\\n')\n"}) as day:
            chat = day.chat()
            day.write({name: SONG.replace("verse 9\n", HIS) for name in ("a.txt", "b.txt")} | {"notes.md": "his notes\n"})
            time.sleep(0.5)
            day.ben("sed -i 's/verse 12/Bens 12/' a.txt; echo new > ben.txt")
            turn = day.ask(chat, *steps)
            time.sleep(0.5)
            day.run("git pull -q --rebase --autostash")
            day.go_back(chat, turn)
            for it in ("a.txt", "b.txt"): day.has(it, "his 9"); day.lacks(it, "agent")
            day.has("a.txt", "Bens 12"); day.has("ben.txt", "new"); day.has("notes.md", "his notes")
            return day
    SCENES[name] = play

AGENTS = "sed -i 's/verse 2$/agent 2/' a.txt b.txt"
loses_his_lines("lost_by_a_reset_before_a_pull", run("git reset -q --hard; git pull -q; " + AGENTS))
loses_his_lines("lost_by_a_dropped_stash", run("git stash -q; git pull -q; git stash drop -q"), run(AGENTS))
loses_his_lines("lost_before_a_commit", run(f"git checkout -q .; git pull -q; {AGENTS}; git commit -qam Format; git push -q"))
loses_his_lines("lost_before_edits", run("git reset -q --hard; git pull -q"), edit("b.txt", "verse 2\n", "agent 2\n"))
loses_his_lines("written_over_before_a_pull", run("python3 gen.py"))
loses_his_lines("pushed_at_the_end", run(AGENTS), run("git commit -qam All; git pull -q --rebase; git push -q"))

def writes_between(name, first, last, file="a.txt"):
    """He writes on in a file between two turns, and the second moves it, or gives it a text that it had before."""
    def play():
        with Day({"a.txt": SONG, ".gitignore": ".env\n"}, colleague=False) as day:
            chat = day.chat()
            turn = day.ask(chat, *first)
            time.sleep(0.5)
            day.write({file: (day.text(file) or "") + "his 9\n"})
            time.sleep(0.5)
            day.ask(chat, *last)
            time.sleep(0.5)
            day.go_back(chat, turn)
            day.has(file, "his 9")
            return day
    SCENES[name] = play

AGENTS_EDIT = edit("a.txt", "verse 2\n", "agent 2\n")
ON_FROM_HIS = edit("a.txt", "his 9\n", "his 9\nagent\n")
writes_between("first_text_by_checkout", [AGENTS_EDIT], [run("git checkout -q a.txt")])
writes_between("first_text_by_reset", [run("sed -i 's/verse 2$/agent 2/' a.txt")], [run("git reset -q --hard")])
writes_between("first_text_by_a_tool", [run("sed -i 's/verse 2$/agent 2/' a.txt")], [call("Write", path="a.txt", content=SONG)])
writes_between("first_text_by_a_backup", [run("cp a.txt a.bak; sed -i 's/verse 2$/agent 2/' a.txt")], [run("mv a.bak a.txt")])
writes_between("made_and_removed", [run("echo agent > plan.md")], [run("rm plan.md")], "plan.md")
writes_between("made_and_removed_unseen_by_git", [call("Write", path=".env", content="A=1\n")], [run("rm .env")], ".env")
writes_between("moved_and_made_anew", [run("mkdir sub; mv a.txt sub"), run("git checkout -q a.txt")], [ON_FROM_HIS])
writes_between("moved_and_a_note_left", [run("mkdir sub; mv a.txt sub"), run("echo 'see sub' > a.txt")], [run("sed -i '1a agent' a.txt")])
writes_between("moved_and_he_makes_another", [run("mv a.txt old.txt")], [ON_FROM_HIS, run("echo agent >> old.txt")])

def merges_own_branch(name, *steps):
    def play():
        with Day({"a.txt": SONG, "b.txt": SONG}, colleague=False) as day:
            chat = day.chat()
            day.write({"b.txt": SONG.replace("verse 9\n", HIS)})
            time.sleep(0.5)
            turn = day.ask(chat, *steps)
            day.go_back(chat, turn)
            day.has("b.txt", "his 9"); day.lacks("a.txt", "agent"); day.expect("new.txt stays", day.text("new.txt") is None)
            return day
    SCENES[name] = play

MERGE = "git add a.txt new.txt; git commit -qm Idea; git switch -q main; git merge -q --no-ff --no-edit idea"
merges_own_branch("own_branch_at_once", run("git switch -qc idea; sed -i 's/verse 2$/agent 2/' a.txt; echo agent > new.txt; " + MERGE))
merges_own_branch("own_branch_in_steps", run("git switch -qc idea"), AGENTS_EDIT, call("Write", path="new.txt", content="agent\n"), run(MERGE))

@scene
def reset_of_his_commit():
    with Day({"a.txt": SONG}, colleague=False) as day:
        chat = day.chat()
        day.write({"a.txt": SONG.replace("verse 5", "his 5")}); day.run("git commit -qam His")
        day.write({"a.txt": SONG.replace("verse 5", "his 5").replace("verse 9\n", HIS)})
        time.sleep(0.5)
        turn = day.ask(chat, run("git reset -q --hard HEAD~1; echo agent >> a.txt"))
        day.go_back(chat, turn)
        day.has("a.txt", "his 5", "his 9"); day.lacks("a.txt", "agent")
        return day

@scene
def takes_his_stash():
    with Day({"a.txt": SONG}, colleague=False) as day:
        chat = day.chat()
        day.write({"a.txt": SONG.replace("verse 9\n", HIS)}); day.run("git stash -q")
        turn = day.ask(chat, run("git stash pop"))
        day.go_back(chat, turn)
        day.expect("his line isn't parked", "his 9" in day.run("git stash show -p")); day.lacks("a.txt", "his 9")
        return day

def settles(name, line):
    """The agent settles a conflict with what a colleague has pushed. The colleague's text is left of it, or the file is named."""
    def play():
        with Day({"a.txt": SONG}) as day:
            chat = day.chat()
            day.ben("sed -i 's/verse 7/Bens 7/' a.txt")
            turn = day.ask(chat, edit("a.txt", "verse 7\n", "agent 7\n"), run(line))
            done = day.go_back(chat, turn)
            day.expect(f"a.txt is wrong, and isn't named: {day.text('a.txt')!r}",
                       day.text("a.txt") == SONG.replace("verse 7", "Bens 7") or "a.txt" in done.get("unrestoredFiles", []))
            return day
    SCENES[name] = play

settles("settled_by_an_option", "git commit -qam Seven; git pull -q --no-rebase --no-edit -X ours")
settles("settled_for_the_agent", "git commit -qam Seven; git pull -q --no-rebase; git checkout -q --ours a.txt; git add a.txt; git commit -qm Merge")
settles("settled_with_both_lines", "git commit -qam Seven; git pull -q --no-rebase; sed -i '/^[<=>]\\{7\\}/d' a.txt; git add a.txt; git commit -qm Merge")
settles("settled_in_a_stash", "git stash -q; git pull -q; git stash pop -q; git checkout -q --theirs a.txt; git reset -q; git stash drop -q")

@scene
def reject_where_he_has_written():
    with Day({"a.txt": SONG}, colleague=False) as day:
        chat = day.chat()
        day.ask(chat, *[edit("a.txt", f"verse {at}\n", f"verse {at} agent\n") for at in (1, 5, 9)])
        day.write({"a.txt": day.text("a.txt").replace("verse 5 agent", "verse 5 agent, his")})
        time.sleep(0.5)
        edits = day.window("get_session_operations", sessionId=chat, workspacePath=day.project)
        try:
            day.window("reject_operation", sessionId=chat, workspacePath=day.project, operationId=edits[1]["operation_id"])
        except Refused as refusal:
            day.expect(f"he is sent to reject others, in vain: {refusal}", "Reject them first" not in str(refusal))
        day.has("a.txt", "his", "verse 9 agent")
        return day

@scene
def pull_that_git_logs_nowhere():
    with Day({"a.txt": SONG}) as day:
        day.run("git config core.logAllRefUpdates false; rm -rf .git/logs")
        chat = day.chat()
        day.ben("sed -i 's/verse 12/Bens 12/' a.txt; echo new > ben.txt")
        turn = day.ask(chat, edit("a.txt", "verse 3\n", "agent 3\n"), run("git stash -q; git pull -q; git stash pop -q; echo agent > made.txt"))
        day.go_back(chat, turn)
        day.has("a.txt", "Bens 12"); day.has("ben.txt", "new"); day.lacks("a.txt", "agent"); day.expect("made.txt stays", day.text("made.txt") is None)
        return day

@scene
def saves_while_the_model_thinks():
    """In a project that is too large to be kept beside each tool."""
    with Day({f"src/{at // 100}/{at}.txt": f"{at}\n" for at in range(6000)} | {"a.txt": SONG, "c.txt": SONG}, colleague=False) as day:
        chat = day.chat()
        answer = day.answer
        def thinking(asked):
            step = answer(asked)
            if step != "think": return step
            time.sleep(1.5); day.write({"c.txt": SONG.replace("verse 2", "his 2"), "his.txt": "his\n"}); time.sleep(1.5)
            return run("true")
        day.model.answer = thinking
        turn = day.ask(chat, run("sed -i 's/verse 3$/agent 3/' a.txt"), "think", run("sed -i 's/verse 5$/agent 5/' a.txt"))
        day.go_back(chat, turn)
        day.has("c.txt", "his 2"); day.has("his.txt", "his"); day.lacks("a.txt", "agent")
        return day

@scene
def edits_right_after_commands():
    """A checkpoint is made at that moment, and has the edit or hasn't. He adds the same line once more, and that one stays."""
    with Day({f"{at}.txt": "a\nb\n" for at in range(8)}, colleague=False) as day:
        chat = day.chat()
        turn = day.ask(chat, *[step for at in range(8) for step in (run(f"touch n{at}"), edit(f"{at}.txt", "a\n", "a\nsame\n"))])
        time.sleep(0.5)
        day.write({f"{at}.txt": "a\nsame\nsame\nb\n" for at in range(8)})
        day.go_back(chat, turn)
        for at in range(8): day.expect(f"{at}.txt is {day.text(f'{at}.txt')!r}", day.text(f"{at}.txt") == "a\nsame\nb\n")
        return day

@scene
def new_files_that_he_goes_on_with():
    with Day({"a.txt": SONG}, colleague=False) as day:
        chat = day.chat()
        turn = day.ask(chat, run("cp a.txt page.txt; cp a.txt other.txt"))
        time.sleep(0.5)
        page = SONG.replace("verse 6", "his 6")
        day.write({"page.txt": page})
        done = day.go_back(chat, turn)
        day.expect("page.txt is torn, or isn't named", day.text("page.txt") == page and "page.txt" in names(done))
        day.expect("other.txt stays", day.text("other.txt") is None)
        return day

@scene
def renames_to_the_place_of_a_removed_one():
    with Day({"plan.md": SONG, "draft.md": "old\n"}, colleague=False) as day:
        chat = day.chat()
        turn = day.ask(chat, run("rm draft.md"), edit("plan.md", "verse 3\n", "agent 3\n"))
        time.sleep(0.5)
        day.write({"plan.md": day.text("plan.md") + "his\n"}); day.run("mv plan.md draft.md")
        time.sleep(0.5)
        done = day.go_back(chat, turn)
        day.has("draft.md", "verse 9", "his"); day.expect("draft.md isn't named", "draft.md" in done.get("unrestoredFiles", []))
        return day

@scene
def writes_on_around_what_a_pull_has_put_aside():
    with Day({"a.txt": SONG, "b.txt": SONG}) as day:
        chat = day.chat()
        day.ben("sed -i 's/verse 12/Bens 12/' a.txt")
        day.write({"a.txt": SONG.replace("verse 6\n", "verse 6\nhis 1\nhis 2\n")})
        time.sleep(0.5)
        turn = day.ask(chat, edit("b.txt", "verse 3", "agent"), run("git pull -q --rebase --autostash"))
        time.sleep(0.5)
        day.write({"a.txt": day.text("a.txt").replace("verse 6", "his 6").replace("verse 7", "his 7")})
        day.go_back(chat, turn)
        day.has("a.txt", "his 6\nhis 1\nhis 2\nhis 7", "Bens 12"); day.lacks("b.txt", "agent")
        return day

def commits_meanwhile(name, take_back):
    """A hook has put his line aside that stands beside a staged edit, and brings it back only where all is as it was."""
    def play():
        with Day({"a.txt": SONG, "b.txt": SONG}, colleague=False) as day:
            day.write({".git/hooks/pre-commit": f"#!/bin/sh\ngit diff > ../aside; git checkout -q .; {WAIT}; git apply ../aside\n"})
            day.run("chmod +x .git/hooks/pre-commit")
            chat = day.chat()
            turn = day.ask(chat, *[edit(name, "verse 3\n", "agent\n") for name in ("a.txt", "b.txt")])
            day.run("git add a.txt")
            day.write({"a.txt": day.text("a.txt").replace("agent\n", "agent\nhis\n")})
            commit = subprocess.Popen(["git", "commit", "-qm", "Next"], cwd=day.project, env={"PATH": os.environ["PATH"], "HOME": str(day.home)})
            until(day.folder / "waits")
            try:
                take_back(day, chat, turn)
            except Refused as refusal:
                day.told.append(str(refusal))
            (day.folder / "waits").unlink()
            commit.wait()
            day.has("a.txt", "his"); day.has("b.txt", "agent")
            take_back(day, chat, turn)
            day.has("a.txt", "his"); day.lacks("b.txt", "agent")
            return day
    SCENES[name] = play

commits_meanwhile("goes_back_beside_a_commit", lambda day, chat, turn: day.go_back(chat, turn))
commits_meanwhile("rejects_beside_a_commit", lambda day, chat, turn: day.window("rollback_session", sessionId=chat, workspacePath=day.project))

@scene
def project_behind_a_link():
    """The chat has the folder by its other name, and so have the records of its edits."""
    with Day({"song.txt": SONG}, colleague=False) as day:
        alias = day.project.with_name("alias")
        alias.symlink_to(day.project)
        day.project = alias
        chat = day.chat()
        turn = day.ask(chat, edit("song.txt", "verse 3", "agent"))
        day.write({"song.txt": day.text("song.txt").replace("verse 9", "his")})
        day.go_back(chat, turn)
        day.has("song.txt", "verse 3", "his"); day.lacks("song.txt", "agent")
        return day


def play(name):
    begin = time.monotonic()
    try:
        day = SCENES[name]()
        return name, time.monotonic() - begin, day.faults, day.told
    except Exception:
        return name, time.monotonic() - begin, [traceback.format_exc()], []


if __name__ == "__main__":
    wanted = [it for it in sys.argv[1:] if it != "-v"]
    failed = 0
    chosen = [it for it in SCENES if not wanted or any(word in it for word in wanted)]
    with concurrent.futures.ProcessPoolExecutor(3) as pool:
        for name, seconds, faults, told in pool.map(play, chosen):
            failed += bool(faults)
            print(f"{'FAILS' if faults else 'holds'}  {name} ({seconds:.0f} s)", flush=True)
            for fault in faults: print("    " + fault.replace("\n", "\n    "))
            if faults or "-v" in sys.argv:
                for it in told: print("    told:", json.dumps(it)[:1500])
    print(f"{failed} of {len(chosen)} fail")
