from kit import *
T = .6
def note(d, *a): d.notes.append("(named) " + " ".join(map(str, a)))
F = lambda s, m="0o644": (m, s.encode() if isinstance(s, str) else s)
@scene
def folder_becomes_file():
    with Day({"lib/a.txt": SONG, "lib/b.txt": SONG, "conf": "c\n"}) as d:
        c = d.chat(); d.write({"lib/his.txt": "his\n"}); time.sleep(T); want = d.snap()
        t = d.ask(c, run("cat lib/*.txt > /tmp/x.$$; rm -r lib; mv /tmp/x.$$ lib; rm conf; mkdir conf; echo 1 > conf/one"))
        time.sleep(T); d.write({"conf/his.txt": "his in conf\n"}); d.replace("lib", "verse 9", "his 9"); time.sleep(T)
        b = d.snap(); done = try_back(d, c, t)
        has(d, "lib/his.txt", "his") if (d.project/"lib").is_dir() else note(d, "lib stays a file", json.dumps(done.get("unrestoredReasons"))[:600])
        d.expect("his in conf gone", (d.text("conf/his.txt") if (d.project/"conf").is_dir() else None) or "conf" in json.dumps(done))
        note(d, sorted(d.snap()))
        if done.get("undoSnapshotId"): d.go_back(c, done["undoSnapshotId"]); d.compare(b, d.snap(), {}, "undo")
        return d
@scene
def submodule():
    with Day({"a.txt": SONG}, colleague=True) as d:
        d.run("git init -q --bare ../lib.git; git clone -q ../lib.git ../lib; cd ../lib; echo 1 > one.txt; git add -A; git commit -qm One; git push -q origin HEAD:main; cd -; git config --global protocol.file.allow always; git submodule -q add ../lib.git sub || git -c protocol.file.allow=always submodule add $PWD/../lib.git sub; git commit -qam Sub")
        c = d.chat(); d.write({"sub/wip.txt": "his wip\n", "sub/one.txt": "1\nhis\n"}); time.sleep(T); want = d.snap()
        t = d.ask(c, run("cd sub; git stash -qu; echo agent > two.txt; git add -A; git commit -qm Two; cd ..; git commit -qam Bump; echo x >> sub/one.txt; echo z >> a.txt"))
        time.sleep(T); b = d.snap()
        done = try_back(d, c, t); note(d, json.dumps(done)[:900]); note(d, sorted(d.snap()), d.text("sub/one.txt"))
        lacks(d, "a.txt", "z\n", told=done)
        if done.get("undoSnapshotId"): d.go_back(c, done["undoSnapshotId"]); d.compare(b, d.snap(), {}, "undo")
        return d
@scene
def ignored_and_env():
    with Day({".gitignore": ".env\n*.db\nnode_modules/\n*.local\nout/\n", "a.txt": SONG}) as d:
        c = d.chat(); d.write({".env": "KEY=his\n", "app.db": b"SQLite format 3\0" + os.urandom(3000), "x.local": "his local\n", "out/report.txt": "his report\n", "data/t.db": b"\0his table" * 30}); time.sleep(T); want = d.snap()
        t = d.ask(c, run("python3 - <<'X'\nimport glob,os\nfor f in ['.env','app.db','x.local','out/report.txt','data/t.db']: open(f,'w').write('agent\\n')\nX"), run("rm -f .env app.db x.local data/t.db out/report.txt"))
        time.sleep(T); done = d.back(c, t, want); note(d, json.dumps(done)[:800]); return d
@scene
def linked_tree():
    "the project is a linked working tree of another repository; the main one is at work as well"
    with Day({"a.txt": SONG, "b.txt": SONG}) as d0:
        pass
    d = Day({"a.txt": SONG, "b.txt": SONG}, setup="git worktree add -q ../lt -b lt")
    with d:
        d.window.close(); d.windows.clear()
        d.project = d.folder / "lt"; d.repo = d.project; d.window = d.open()
        c = d.chat(); d.replace("a.txt", "verse 9", "his 9"); d.write({"h.txt": "his\n"}); time.sleep(T)
        t = d.ask(c, edit("b.txt", "verse 3\n", "agent 3\n"), run(f"sed -i 's/verse 2$/agent 2/' a.txt b.txt; git commit -qam Lt; git merge -q main; git -C {d.folder}/project merge -q lt; git reset -q --hard HEAD~1; rm h.txt; echo agent > n.txt"))
        time.sleep(T); b = d.snap(); done = try_back(d, c, t)
        has(d, "a.txt", "his 9"); has(d, "h.txt", "his"); lacks(d, "a.txt", "agent", told=done); lacks(d, "b.txt", "agent", told=done); d.expect("n", d.text("n.txt") is None)
        if done.get("undoSnapshotId"): d.go_back(c, done["undoSnapshotId"]); d.compare(b, d.snap(), {}, "undo")
        return d
@scene
def no_git_destroy():
    with Day({"a.txt": SONG, "b.txt": SONG, "d/c.txt": SONG, "p.bin": bytes(range(256)) * 9}, git=False) as d:
        c = d.chat(); want = d.snap()
        t = d.ask(c, run("rm -rf d p.bin; echo agent > a.txt; mv b.txt e.txt; sed -i 's/verse 3/agent 3/' e.txt"))
        time.sleep(T); d.write({"h.txt": "his\n"}); want["h.txt"] = F("his\n"); time.sleep(T)
        d.back(c, t, want); return d
@scene
def reject_all_mixed():
    with Day({"a.txt": SONG, "b.txt": SONG, "c.txt": SONG}, colleague=True) as d:
        c, o = d.chat(), d.chat(); d.replace("a.txt", "verse 9", "his 9"); time.sleep(T)
        t = d.ask(c, edit("a.txt", "verse 3\n", "agent 3\n"), write("n.txt", "agent n\n"), edit("b.txt", "verse 3\n", "agent 3\n"), delete("c.txt"), run("sed -i 's/verse 5$/agent 5/' a.txt b.txt"))
        time.sleep(T); d.replace("b.txt", "verse 9", "his 9"); d.write({"n.txt": "agent n\nhis n\n"})
        d.ask(o, edit("a.txt", "verse 7\n", "two 7\n")); d.ben("sed -i 's/verse 12/Bens 12/' a.txt b.txt c.txt; echo ben > ben.txt")
        d.run("git add -A; git commit -qm All; git pull -q --rebase || { git status --short; git checkout -q --theirs c.txt; git add -A; GIT_EDITOR=true git rebase --continue; }")
        time.sleep(T); b = d.snap(); note(d, sorted(b))
        try: done = d.window("rollback_session", sessionId=c, workspacePath=d.project); 
        except Refused as e: done = {}; note(d, "REFUSED", e)
        note(d, json.dumps(done)[:900])
        has(d, "a.txt", "his 9", "two 7", "Bens 12"); has(d, "b.txt", "his 9", "Bens 12"); has(d, "n.txt", "his n"); has(d, "ben.txt", "ben")
        for n in ("a.txt", "b.txt", "n.txt"): lacks(d, n, "agent", told=done)
        u = done.get("undoSnapshotId") if isinstance(done, dict) else None
        if u: d.go_back(c, u); d.compare(b, d.snap(), {}, "undo")
        return d
@scene
def job_of_other_chat_and_pull():
    with Day({"a.txt": SONG, "b.txt": SONG}, colleague=True) as d:
        c, o = d.chat(), d.chat()
        d.ask(o, call("CallDeferredTool", name="job_start", arguments={"title": "Watch", "command": "for i in $(seq 60); do echo row $i >> log.csv; sleep .25; done", "wakeOnComplete": False}))
        until(d.project / "log.csv"); d.ben("sed -i 's/verse 12/Bens 12/' a.txt; echo ben > ben.txt")
        d.replace("a.txt", "verse 9", "his 9"); time.sleep(T)
        t = d.ask(c, edit("b.txt", "verse 3\n", "agent 3\n"), run("git pull -q --rebase --autostash; sed -i 's/verse 5$/agent 5/' a.txt; git add a.txt b.txt; git commit -qm Agent"))
        for _ in range(200):
            if "row 60" in d.text("log.csv"): break
            time.sleep(.25)
        time.sleep(T); done = try_back(d, c, t); note(d, json.dumps(done)[:900])
        d.expect("rows " + str((d.text("log.csv") or "").count("row")), (d.text("log.csv") or "").count("row") == 60)
        has(d, "a.txt", "his 9", "Bens 12"); has(d, "ben.txt", "ben"); lacks(d, "a.txt", "agent", told=done); lacks(d, "b.txt", "agent", told=done)
        return d
if __name__ == "__main__": main()
