from kit import *
T = .6
def note(d, *a): d.notes.append("(named) " + " ".join(map(str, a)))
def quick(seconds):
    with Day({"a.txt": SONG, "b.txt": SONG, "c.txt": SONG}) as d:
        c = d.chat(); lost = []
        for k in range(4):
            d.replace("c.txt", f"verse {k+1}\n", f"hisbefore {k+1}\n"); time.sleep(seconds)
            t = d.begin(c, run(f"sed -i 's/^verse {k+1}$/agent {k+1}/' a.txt b.txt; echo {k} > n{k}.txt")); 
            if k == 0: first = t
            e = d.window.end(t, patience=120); time.sleep(seconds)
            d.replace("b.txt", f"verse {k+7}\n", f"hisafter {k+7}\n"); d.write({f"h{k}.txt": "his\n"})
        b = d.snap(); done = d.go_back(c, first); note(d, json.dumps(done)[:700]); named = json.dumps([done.get("perhapsYours"), done.get("unrestoredFiles")])
        for k in range(4):
            for n, l in (("c.txt", f"hisbefore {k+1}"), ("b.txt", f"hisafter {k+7}"), (f"h{k}.txt", "his")):
                if l not in (d.text(n) or ""): (d.notes if n in named else d.faults).append(f"(named) {l} gone from {n}")
        lacks(d, "a.txt", "agent", told=done); lacks(d, "b.txt", "agent", told=done)
        d.go_back(c, done["undoSnapshotId"]); d.compare(b, d.snap(), {}, "undo"); return d
@scene
def quick_0(): return quick(0)
@scene
def quick_02(): return quick(.05)
@scene
def other_chat_between():
    "another chat works between, agent one ends at the first text"
    with Day({"a.txt": SONG, "b.txt": SONG}) as d:
        c, o = d.chat(), d.chat(); t = d.ask(c, edit("a.txt", "verse 2\n", "one 2\n")); d.ask(o, edit("a.txt", "verse 7\n", "two 7\n"), write("n.txt", "two\n")); d.ask(c, run("rm n.txt; echo one >> b.txt; sed -i 's/two 7/two 7 one/' a.txt")); time.sleep(T)
        done = d.go_back(c, t); note(d, json.dumps(done)[:700]); has(d, "a.txt", "two 7"); lacks(d, "a.txt", "one", told=done); has(d, "n.txt", "two"); lacks(d, "b.txt", "one", told=done)
        r = d.window("rollback_session", sessionId=o, workspacePath=d.project); note(d, json.dumps(r)[:300]); lacks(d, "a.txt", "two", told=r); return d
@scene
def his_conflict_in_the_middle():
    "he is in a conflict of his own (stash pop) as the turn begins; the agent edits elsewhere and in it; he settles; back"
    with Day({"a.txt": SONG, "b.txt": SONG}) as d:
        c = d.chat(); d.replace("a.txt", "verse 6", "stashed 6"); d.run("git stash -q"); d.replace("a.txt", "verse 6", "his 6"); d.run("git commit -qam His; git stash pop -q || true"); assert "<<<<" in d.text("a.txt"); time.sleep(T)
        t = d.ask(c, run("sed -i 's/verse 2$/agent 2/' a.txt b.txt")); time.sleep(T)
        d.write({"a.txt": "".join(l for l in d.text("a.txt").splitlines(True) if l[:4] not in ("<<<<", "====", ">>>>"))}); d.run("git add a.txt; git reset -q"); d.replace("a.txt", "verse 9", "his 9"); time.sleep(T)
        b = d.snap(); done = try_back(d, c, t); note(d, json.dumps(done)[:700]); note(d, repr(d.text("a.txt")))
        has(d, "a.txt", "his 6", "stashed 6", "his 9"); d.expect("marks", "<<<<" not in d.text("a.txt")); lacks(d, "a.txt", "agent", told=done); lacks(d, "b.txt", "agent", told=done); return d
if __name__ == "__main__": main()
