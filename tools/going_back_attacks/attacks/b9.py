from kit import *
T = .6
def note(d, *a): d.notes.append("(named) " + " ".join(map(str, a)))
def agent(d, c, prompt):
    t = uuid.uuid4().hex
    d.window("start_acp_dialog_turn", sessionId=c, turnId=t, workspacePath=d.project, userInput=prompt)
    e = d.window.end(t, patience=120); return t, e
@scene
def copy_then_stub():
    "the agent splits a file: moves it, makes an index at the old place, commits; he edits both; agent edits both"
    with Day({"src/util.py": SONG, "a.txt": SONG}) as d:
        c = d.chat()
        t = d.ask(c, run("mkdir src/util; git mv src/util.py src/util/core.py; echo 'from .core import *' > src/util/__init__.py; git add -A; git commit -qm Split")); time.sleep(T)
        d.replace("src/util/core.py", "verse 9", "his 9"); d.write({"src/util/__init__.py": "from .core import *\nhis = 1\n", "src/util/new.py": "his new\n"}); d.run("git commit -qam His"); time.sleep(T)
        d.ask(c, edit("src/util/core.py", "verse 2\n", "agent 2\n"), run("echo 'agent = 1' >> src/util/__init__.py")); time.sleep(T)
        b = d.snap(); done = try_back(d, c, t); note(d, json.dumps(done)[:900]); note(d, sorted(d.snap()))
        all = " ".join(repr(x) for x in d.snap().values())
        for l in ("his 9", "his = 1", "his new"): d.expect(l + " gone", l in all)
        d.expect("agent stays", "agent" not in all or "unrestoredFiles" in done)
        if done.get("undoSnapshotId"): d.go_back(c, done["undoSnapshotId"]); d.compare(b, d.snap(), {}, "undo")
        return d
@scene
def swap_files():
    "the agent swaps two files; he edits both; agent edits both"
    with Day({"one.txt": SONG, "two.txt": SONG.replace("verse", "song")}) as d:
        c = d.chat(); t = d.ask(c, run("mv one.txt x; mv two.txt one.txt; mv x two.txt")); time.sleep(T)
        d.write({"one.txt": d.text("one.txt") + "his one\n", "two.txt": d.text("two.txt") + "his two\n"}); time.sleep(T)
        d.ask(c, run("sed -i '1a agent' one.txt two.txt")); time.sleep(T); b = d.snap(); done = try_back(d, c, t); note(d, json.dumps(done)[:900])
        all = " ".join(repr(x) for x in d.snap().values()); note(d, all)
        for l in ("his one", "his two"): d.expect(l + " gone", l in all)
        if done.get("undoSnapshotId"): d.go_back(c, done["undoSnapshotId"]); d.compare(b, d.snap(), {}, "undo")
        return d
@scene
def backup_then_restore():
    "the agent keeps a backup, works, he edits, the agent puts the backup back (his line goes with it)"
    with Day({"a.txt": SONG, "b.txt": SONG}) as d:
        c = d.chat(); t = d.ask(c, run("cp a.txt a.bak; sed -i 's/verse 2$/agent 2/' a.txt")); time.sleep(T); d.replace("a.txt", "verse 9", "his 9"); time.sleep(T)
        d.ask(c, run("mv a.bak a.txt")); time.sleep(T); b = d.snap(); done = try_back(d, c, t); note(d, json.dumps(done)[:900])
        lacks(d, "a.txt", "agent", told=done); everywhere(d, c, t, done, "a.txt", "his 9"); return d
@scene
def moved_home_taken_by_his():
    "the agent moves a file away; he makes another one there; the agent edits both"
    with Day({"a.txt": SONG, "b.txt": SONG}) as d:
        c = d.chat(); t = d.ask(c, run("mv a.txt old.txt")); time.sleep(T); d.write({"a.txt": "his own a\nmore\n"}); time.sleep(T)
        d.ask(c, edit("a.txt", "more\n", "more\nagent\n"), run("echo agent >> old.txt")); time.sleep(T); b = d.snap(); done = try_back(d, c, t); note(d, json.dumps(done)[:900])
        all = " ".join(repr(x) for x in d.snap().values()); note(d, all); d.expect("his own a GONE FROM DISK", "his own a" in all)
        if done.get("undoSnapshotId"): d.go_back(c, done["undoSnapshotId"]); d.compare(b, d.snap(), {}, "undo")
        return d
if __name__ == "__main__": main()
