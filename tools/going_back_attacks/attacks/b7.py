from kit import *
T = .6
def note(d, *a): d.notes.append("(named) " + " ".join(map(str, a)))
F = lambda s, m="0o644": (m, s.encode() if isinstance(s, str) else s)
@scene
def speed_pull_and_format():
    N = 3000
    with Day({f"s/{i//100}/{i}.txt": SONG + f"{i}\n" for i in range(N)}, colleague=True) as d:
        c = d.chat(); d.run("sed -i 's/verse 9/his 9/' s/[0-4]/*.txt"); time.sleep(T)
        d.ben("sed -i 's/verse 12/Bens 12/' s/*/*[02468].txt")
        turn = d.begin(c, run("git stash -q; git pull -q; git stash pop -q; sed -i 's/verse 5$/agent 5/' s/*/*.txt"), run("echo z > z.txt"))
        e = d.window.end(turn, patience=300); time.sleep(2)
        b = time.monotonic(); done = d.go_back(c, turn, patience=300); took = time.monotonic() - b
        bad = [i for i in range(N) if "agent 5" in d.text(f"s/{i//100}/{i}.txt") or (i < 500 and "his 9" not in d.text(f"s/{i//100}/{i}.txt")) or (i % 2 == 0 and "Bens 12" not in d.text(f"s/{i//100}/{i}.txt"))]
        note(d, f"going back took {took:.1f} s; {len(bad)} files not as wanted; {len(done.get('unrestoredFiles', []))} named"); return d
@scene
def speed_plain():
    N = 3000
    with Day({f"s/{i//100}/{i}.txt": SONG + f"{i}\n" for i in range(N)}) as d:
        c = d.chat(); turn = d.begin(c, run("sed -i 's/verse 5$/agent 5/' s/*/*.txt"), run("echo z > z.txt"), edit("s/0/1.txt", "verse 2\n", "agent 2\n")); d.window.end(turn, patience=300); time.sleep(2)
        d.run("sed -i 's/verse 9/his 9/' s/[0-4]/*.txt"); time.sleep(1)
        b = time.monotonic(); done = d.go_back(c, turn, patience=300); took = time.monotonic() - b
        bad = [i for i in range(N) if "agent 5" in d.text(f"s/{i//100}/{i}.txt") or (i < 500 and "his 9" not in d.text(f"s/{i//100}/{i}.txt"))]
        note(d, f"going back took {took:.1f} s; {len(bad)} not as wanted; {len(done.get('unrestoredFiles', []))} named"); return d
@scene
def big_thinks_with_pull():
    with Day({f"s/{i//100}/{i}.txt": f"{i}\n" for i in range(6000)} | {"a.txt": SONG, "b.txt": SONG, "c.txt": SONG}, colleague=True) as d:
        c = d.chat(); d.replace("b.txt", "verse 9", "his 9"); time.sleep(T); d.ben("sed -i 's/verse 12/Bens 12/' a.txt b.txt; echo ben > ben.txt"); old = d.answer
        def answer(asked):
            s = old(asked)
            if s != "think": return s
            time.sleep(1.5); d.replace("a.txt", "verse 7", "his 7"); d.replace("c.txt", "verse 7", "his 7"); d.write({"h.txt": "his\n"}); time.sleep(1.5); return run("true")
        d.model.answer = answer
        turn = d.begin(c, run("git stash -q; git pull -q; git stash pop -q; sed -i 's/verse 3$/agent 3/' a.txt b.txt"), "think", run("sed -i 's/verse 5$/agent 5/' a.txt b.txt; git commit -qam All; git push -q")); d.window.end(turn, patience=300); time.sleep(T)
        b = d.snap(); done = try_back(d, c, turn); note(d, json.dumps(done)[:900])
        has(d, "a.txt", "Bens 12", "his 7"); has(d, "b.txt", "Bens 12", "his 9"); has(d, "c.txt", "his 7"); has(d, "h.txt", "his"); has(d, "ben.txt", "ben"); lacks(d, "a.txt", "agent", told=done); lacks(d, "b.txt", "agent", told=done)
        if done.get("undoSnapshotId"): d.go_back(c, done["undoSnapshotId"]); d.compare(b, d.snap(), {}, "undo")
        return d
@scene
def he_works_with_git_while_tests_run():
    "he pulls, and pops his stash, and commits, while the agent's command runs"
    with Day({"a.txt": SONG, "b.txt": SONG, "c.txt": SONG}, colleague=True) as d:
        c = d.chat(); d.replace("c.txt", "verse 9", "his 9"); d.run("git stash -q"); d.ben("sed -i 's/verse 12/Bens 12/' a.txt; echo ben > ben.txt"); time.sleep(T)
        turn = d.begin(c, edit("b.txt", "verse 3\n", "agent 3\n"), run("sed -i 's/verse 5$/agent 5/' a.txt; " + WAIT + "; echo done > r.txt")); until(d.folder / "waits")
        d.run("git pull -q --rebase --autostash; git stash pop -q"); d.write({"h.txt": "his\n"}); d.run("git add h.txt; git commit -qm H -- h.txt"); time.sleep(.3)
        (d.folder / "waits").unlink(); d.window.end(turn); time.sleep(T); b = d.snap(); done = try_back(d, c, turn); note(d, json.dumps(done)[:900])
        has(d, "a.txt", "Bens 12"); has(d, "ben.txt", "ben")
        for n, l in (("c.txt", "his 9"), ("h.txt", "his")):
            if l not in (d.text(n) or ""): (d.notes if n in json.dumps([done.get("perhapsYours"), done.get("unrestoredFiles")]) else d.faults).append(f"(named) {n} has lost {l}")
        lacks(d, "a.txt", "agent", told=done); lacks(d, "b.txt", "agent", told=done)
        if done.get("undoSnapshotId"): d.go_back(c, done["undoSnapshotId"]); d.compare(b, d.snap(), {}, "undo")
        return d
@scene
def reset_then_goes_on():
    "the agent drops Ben's pulled commit by reset --hard HEAD~1 (his own pull before), works on"
    with Day({"a.txt": SONG, "b.txt": SONG}, colleague=True) as d:
        c = d.chat(); d.ben("sed -i 's/verse 12/Bens 12/' a.txt; echo ben > ben.txt"); d.run("git pull -q"); d.replace("a.txt", "verse 9", "his 9"); time.sleep(T)
        t = d.ask(c, run("git stash -q; git reset -q --hard HEAD~1; git stash pop -q || true; sed -i 's/verse 5$/agent 5/' a.txt b.txt; git commit -qam Agent")); time.sleep(T)
        b = d.snap(); done = try_back(d, c, t); note(d, json.dumps(done)[:900])
        has(d, "a.txt", "Bens 12", "his 9"); has(d, "ben.txt", "ben"); lacks(d, "a.txt", "agent", told=done); lacks(d, "b.txt", "agent", told=done); return d
if __name__ == "__main__": main()
