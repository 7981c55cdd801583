from kit import *
T = 1.0
F = lambda s, m="0o644": (m, s.encode() if isinstance(s, str) else s)

@scene
def repetitive_code():
    body = "".join(f"def f{i}():\n    x = 1\n    return x\n\n" for i in range(6))
    with Day({"a.py": body, "b.json": "{\n" + "".join(f'  "k{i}": {{\n    "v": 1\n  }},\n' for i in range(6)) + "}\n"}) as d:
        c = d.chat()
        t = d.ask(c, edit("a.py", "def f3():\n    x = 1\n", "def f3():\n    x = 1\n    return x\n\ndef new():\n    x = 1\n"), run("sed -i 's/\"k4\": {/\"agent\": {\\n    \"v\": 1\\n  },\\n  \"k4\": {/' b.json"))
        time.sleep(T)
        d.write({"a.py": d.text("a.py") + "def his():\n    x = 1\n    return x\n\n"})
        d.replace("b.json", '  "k5": {\n    "v": 1\n  },\n', '  "k5": {\n    "v": 1\n  },\n  "his": {\n    "v": 1\n  },\n')
        time.sleep(T)
        want = d.snap()
        want["a.py"] = F(body + "def his():\n    x = 1\n    return x\n\n")
        want["b.json"] = F(d.text("b.json").replace('  "agent": {\n    "v": 1\n  },\n', ""))
        d.back(c, t, want); return d

@scene
def deleted_and_made_anew():
    with Day({"a.txt": SONG, "b.txt": SONG, "c.txt": SONG, "d.txt": SONG}) as d:
        c = d.chat()
        t = d.ask(c, delete("a.txt"), run("rm b.txt"), write("n.txt", "agent\n"), run("echo m > m.txt"), edit("c.txt", "verse 4\n", "agent 4\n"))
        time.sleep(T)
        d.write({"a.txt": "his new a\n", "b.txt": "his new b\n", "n.txt": "his n, written anew\n"}); d.run("rm m.txt c.txt")
        time.sleep(T)
        want = d.snap()
        d.back(c, t, want); return d

@scene
def branch_there_and_back():
    with Day({"a.txt": SONG, "b.txt": SONG}) as d:
        c = d.chat()
        want = d.snap()
        t = d.ask(c, edit("a.txt", "verse 3\n", "agent 3\n"), run("sed -i 's/verse 5/cmd 5/' b.txt; echo n > n.txt"))
        time.sleep(T)
        d.run("git switch -q -c side; echo his > side.txt; git add side.txt; git commit -qm Side; git switch -q main; git merge -q --ff-only side")
        d.replace("b.txt", "verse 9", "his 9")
        time.sleep(T)
        want["side.txt"] = F("his\n"); want["b.txt"] = F(SONG.replace("verse 9", "his 9"))
        d.back(c, t, want); return d

@scene
def on_another_branch():
    with Day({"a.txt": SONG, "b.txt": SONG}) as d:
        c = d.chat()
        t = d.ask(c, edit("a.txt", "verse 3\n", "agent 3\n"), run("sed -i 's/verse 5/cmd 5/' b.txt; echo n > n.txt"))
        time.sleep(T)
        d.run("git switch -q -c side; git commit -qam 'Agent and I'"); d.replace("b.txt", "verse 9", "his 9")
        time.sleep(T); before = d.snap()
        try: d.back(c, t, before)
        except Refused as r:
            d.told.append(str(r)); d.notes.append("(named) refused: " + str(r)); d.compare(before, d.snap(), {}, "refused")
        return d

@scene
def agent_makes_branch():
    "Usual: agent makes a branch, works and commits there; he goes on there, and goes back."
    with Day({"a.txt": SONG, "b.txt": SONG}) as d:
        c = d.chat()
        d.write({"his.txt": "his\n"}); d.replace("b.txt", "verse 1\n", "his 1\n")
        time.sleep(T)
        want = d.snap()
        t = d.ask(c, run("git switch -q -c feature"), edit("a.txt", "verse 3\n", "agent 3\n"), run("sed -i 's/verse 5/cmd 5/' b.txt; echo n > n.txt; git add -A; git commit -qm Feature"))
        time.sleep(T)
        d.replace("b.txt", "verse 9", "his 9"); d.write({"his2.txt": "2\n"})
        time.sleep(T); before = d.snap()
        want["b.txt"] = F(want["b.txt"][1].replace(b"verse 9", b"his 9")); want["his2.txt"] = F("2\n")
        try: d.back(c, t, want)
        except Refused as r:
            d.told.append(str(r)); d.notes.append("(named) refused: " + str(r)); d.compare(before, d.snap(), {}, "refused")
        return d

@scene
def saves_while_model_thinks():
    with Day({f"s/{i}.txt": f"{i}\n" for i in range(30)} | {"a.txt": SONG, "b.txt": SONG, "mv.txt": SONG, "old.csv": "1\n"}) as d:
        c = d.chat(); state = {}
        d.run("mkdir ../desk; echo his > ../desk/in.csv; echo his2 > ../desk/old.csv; touch -d '2 days ago' ../desk/*")
        def he(_):
            time.sleep(1.5)
            d.replace("a.txt", "verse 9", "his 9"); d.run("mv ../desk/in.csv .; cp -p ../desk/old.csv old.csv; mv mv.txt moved.txt; rm s/7.txt")
            time.sleep(1.5)
            return None
        want = d.snap()
        steps = [run("sed -i 's/$/x/' s/*.txt a.txt"), None, run("sed -i 's/^/y/' s/1*.txt; echo n > n.txt")]
        task = "task-1"; d.tasks[task] = steps
        old = d.answer
        def answer(asked):
            r = old(asked)
            if r is None:
                if not state: state["x"] = 1; he(None)
                return run("true")
            return r
        d.model.answer = answer
        t = d.window.begin(c, task); d.window.end(t)
        assert state, "he did nothing"
        time.sleep(T)
        want["a.txt"] = F(SONG.replace("verse 9", "his 9")); want["in.csv"] = F("his\n"); want["old.csv"] = F("his2\n"); want["moved.txt"] = want.pop("mv.txt"); del want["s/7.txt"]
        d.back(c, t, want); return d

@scene
def stopped_then_back():
    with Day({"a.txt": SONG, "b.txt": SONG}) as d:
        c = d.chat(); want = d.snap()
        t = d.begin(c, edit("a.txt", "verse 3\n", "agent 3\n"), run("sed -i 's/verse 5/cmd 5/' b.txt; touch ../waits; sleep 100; echo z > z.txt"))
        until(d.folder / "waits")
        time.sleep(.5)
        d.window("cancel_dialog_turn", sessionId=c, turnId=t); d.window.end(t)
        time.sleep(T)
        d.replace("b.txt", "verse 9", "his 9"); d.write({"his.txt": "h\n"})
        time.sleep(T)
        want["b.txt"] = F(SONG.replace("verse 9", "his 9")); want["his.txt"] = F("h\n")
        d.back(c, t, want); return d

@scene
def clone_inside():
    with Day({"a.txt": SONG}, colleague=True) as d:
        c = d.chat(); want = d.snap()
        t = d.ask(c, run("git clone -q ../server.git vendor; mkdir tool; cd tool; git init -q; echo 1 > one; git add -A; git commit -qm One"))
        time.sleep(T)
        d.run("cd vendor; echo his >> a.txt; git commit -qam 'His in the clone'; echo wip > wip.txt; cd ../tool; echo 2 >> one; git commit -qam His")
        time.sleep(T)
        b = d.snap(); heads = d.run("git -C vendor rev-parse HEAD; git -C tool rev-parse HEAD")
        done = d.go_back(c, t)
        left = d.snap()
        if done.get("undoSnapshotId"):
            d.notes.append("after: " + " ".join(left))
            d.expect("his commits in clones gone untold", (d.project / "vendor/.git").exists() and (d.project/"tool/.git").exists() or "vendor" in json.dumps(done))
            d.go_back(c, done["undoSnapshotId"])
        d.compare(b, d.snap(), {}, "undo")
        d.expect("heads", d.run("git -C vendor rev-parse HEAD; git -C tool rev-parse HEAD") == heads); return d

@scene
def undo_after_writing():
    with Day({"a.txt": SONG, "b.txt": SONG}) as d:
        c = d.chat()
        t = d.ask(c, edit("a.txt", "verse 3\n", "agent 3\n"), run("sed -i 's/verse 5/cmd 5/' b.txt; echo n > n.txt"), write("w.txt", "w\n"))
        time.sleep(T)
        r = d.go_back(c, t)
        d.replace("a.txt", "verse 9", "his 9"); d.replace("b.txt", "verse 5\n", "his 5\n"); d.write({"n.txt": "his n\n", "h.txt": "h\n"})
        time.sleep(T)
        t2 = d.ask(c, edit("a.txt", "verse 12\n", "second 12\n"), run("echo second > s.txt"))
        time.sleep(T)
        b = d.snap()
        u = d.go_back(c, r["undoSnapshotId"])
        want = dict(b); want["a.txt"] = F(b["a.txt"][1].replace(b"verse 3\n", b"agent 3\n")); want["w.txt"] = F("w\n")
        d.compare(want, d.snap(), u, "undo")
        u2 = d.go_back(c, u["undoSnapshotId"]); d.compare(b, d.snap(), u2, "undo undo")
        g = d.go_back(c, t2)
        want = dict(b); want["a.txt"] = F(b["a.txt"][1].replace(b"second 12", b"verse 12")); del want["s.txt"]
        d.compare(want, d.snap(), g, "back second")
        return d

@scene
def undo_then_back_again():
    "go back, undo, new turn, back to the first again"
    with Day({"a.txt": SONG, "b.txt": SONG}) as d:
        c = d.chat(); want = d.snap()
        t0 = d.ask(c, edit("b.txt", "verse 1\n", "zero 1\n"))
        w1 = d.snap()
        t = d.ask(c, edit("a.txt", "verse 3\n", "agent 3\n"), run("sed -i 's/verse 5/cmd 5/' b.txt; echo n > n.txt"))
        time.sleep(T)
        r = d.go_back(c, t); d.compare(w1, d.snap(), r, "first")
        u = d.go_back(c, r["undoSnapshotId"])
        time.sleep(T)
        d.replace("a.txt", "verse 9", "his 9")
        t2 = d.ask(c, edit("a.txt", "verse 12\n", "second 12\n"), run("echo second >> n.txt"))
        time.sleep(T)
        b = d.snap()
        want["a.txt"] = F(SONG.replace("verse 9", "his 9"))
        d.back(c, t0, want)
        return d

@scene
def eol_attributes():
    with Day({".gitattributes": "* text=auto eol=crlf\n*.sh eol=lf\n", "a.txt": "one\r\ntwo\r\nthree\r\n", "b.txt": "one\r\ntwo\r\n", "mixed.txt": "a\r\nb\nc\r\n", "x.sh": "a\nb\n"}) as d:
        c = d.chat()
        d.write({"lf.txt": "a\nb\n", "b.txt": "one\r\ntwo\r\nhis\r\n", "mixed.txt": "a\r\nb\nc\r\nhis\n"})
        time.sleep(T); want = d.snap()
        t = d.ask(c, run("sed -i 's/o/0/' *.txt; sed -i 's/a/A/' x.sh *.txt"), edit("a.txt", "three", "3"))
        time.sleep(T)
        d.write({"a.txt": d.text("a.txt") + "his end\r\n"})
        time.sleep(T)
        want["a.txt"] = F("one\r\ntwo\r\nthree\r\nhis end\r\n")
        d.back(c, t, want); return d

@scene
def his_job_of_ten_minutes():
    "the agent's tests run in the background; he goes on working in his editor"
    with Day({f"m{i}.py": SONG for i in range(5)}) as d:
        c = d.chat(); want = d.snap()
        t = d.ask(c, edit("m0.py", "verse 1\n", "agent 1\n"), call("CallDeferredTool", name="job_start", arguments={"title": "Tests", "command": "sleep 8; echo ok > report.txt", "wakeOnComplete": False}))
        for i in range(1, 4):
            time.sleep(1.2); d.replace(f"m{i}.py", "verse 7", "his 7")
        d.write({"his.py": "his\n"})
        until(d.project / "report.txt"); time.sleep(2)
        want["his.py"] = F("his\n")
        for i in range(1, 4): want[f"m{i}.py"] = F(SONG.replace("verse 7", "his 7"))
        d.back(c, t, want); return d

@scene
def accept_then_back():
    with Day({"a.txt": SONG, "b.txt": SONG}) as d:
        c = d.chat(); want = d.snap()
        t = d.ask(c, edit("a.txt", "verse 3\n", "agent 3\n"), write("n.txt", "n\n"), run("sed -i 's/verse 5/cmd 5/' b.txt a.txt"))
        d.window("accept_session", sessionId=c, workspacePath=d.project)
        time.sleep(T); d.replace("a.txt", "verse 9", "his 9"); d.write({"n.txt": "n\nhis\n"}); time.sleep(T)
        want["a.txt"] = F(SONG.replace("verse 9", "his 9")); want["n.txt"] = F("his\n")
        d.back(c, t, want); return d

@scene
def half_staged():
    with Day({"a.txt": SONG, "b.txt": SONG}) as d:
        c = d.chat()
        d.replace("a.txt", "verse 1\n", "staged 1\n"); d.run("git add a.txt"); d.replace("a.txt", "verse 12", "unstaged 12")
        time.sleep(T); want, i = d.snap(), d.index()
        t = d.ask(c, edit("a.txt", "verse 6\n", "agent 6\n"), run("git add -A; sed -i 's/verse 4/cmd 4/' a.txt; echo n > n.txt; git add n.txt"))
        time.sleep(T)
        d.back(c, t, want, index=i); return d
main()
