from kit import *
from a3 import thinking, F
SCENES.clear()
T=0.8
@scene
def he_stashes_pulls_pops():
    with Day({"a.txt": SONG, "b.txt": SONG, "c.txt": SONG}, colleague=True) as d:
        c = d.chat()
        t = d.ask(c, edit("a.txt", "verse 3\n", "agent 3\n"), run("sed -i 's/verse 5$/cmd 5/' b.txt; echo n > n.txt"))
        time.sleep(T); d.replace("a.txt", "verse 9", "his 9"); d.replace("b.txt", "verse 9", "his 9"); d.write({"his.txt": "h\n"})
        d.ben("sed -i 's/verse 12/Bens 12/' a.txt b.txt c.txt; echo b > ben.txt")
        d.run("git stash -qu; git pull -q; git stash pop -q"); time.sleep(T)
        want = d.snap(); want["a.txt"] = F(d.text("a.txt").replace("agent 3", "verse 3")); want["b.txt"] = F(d.text("b.txt").replace("cmd 5", "verse 5")); del want["n.txt"]
        d.back(c, t, want); return d
@scene
def agent_throws_away_then_pull():
    with Day({"a.txt": SONG, "b.txt": SONG, "c.txt": SONG}, colleague=True) as d:
        c = d.chat(); d.replace("a.txt", "verse 9", "his 9"); d.replace("b.txt", "verse 9", "his 9"); d.write({"his.txt": "h\n", "d/his2.txt": "h\n"}); d.run("git add b.txt")
        time.sleep(T); want = d.snap()
        d.ben("sed -i 's/verse 12/Bens 12/' a.txt c.txt; echo b > ben.txt")
        t = d.ask(c, run("git checkout -- a.txt; git reset -q --hard; git clean -fdq; git pull -q"), edit("c.txt", "verse 1\n", "agent 1\n"))
        time.sleep(T)
        want["a.txt"] = F(SONG.replace("verse 9", "his 9").replace("verse 12", "Bens 12")); want["c.txt"] = F(SONG.replace("verse 12", "Bens 12")); want["ben.txt"] = F("b\n")
        d.back(c, t, want); return d
@scene
def agent_resets_his_commit():
    with Day({"a.txt": SONG, "b.txt": SONG}) as d:
        c = d.chat(); d.replace("a.txt", "verse 9", "his 9"); d.write({"his.txt": "h\n"}); d.run("git add -A; git commit -qm His"); d.replace("b.txt", "verse 9", "wip 9"); d.write({"wip.txt": "w\n"})
        time.sleep(T); want = d.snap()
        t = d.ask(c, run("git reset -q --hard HEAD~1; echo x >> b.txt"))
        time.sleep(T); d.back(c, t, want); return d
@scene
def he_stashes_all_then_back():
    with Day({"a.txt": SONG, "b.txt": SONG}) as d:
        c = d.chat()
        t = d.ask(c, edit("a.txt", "verse 3\n", "agent 3\n"), run("sed -i 's/verse 5$/cmd 5/' b.txt; echo n > n.txt"))
        time.sleep(T); d.replace("a.txt", "verse 9", "his 9"); d.write({"his.txt": "h\n"})
        d.run("git stash -qu"); time.sleep(T)
        d.back(c, t, d.snap()); d.run("git stash pop -q"); d.expect("his line", "his 9" in d.text("a.txt") and d.text("his.txt")); return d
@scene
def database_and_env():
    with Day({".gitignore": ".env\n*.sqlite\n", "a.txt": SONG}) as d:
        c = d.chat(); d.write({".env": "A=1\nB=2\nC=3\nD=4\n", "db.sqlite": b"SQLite\0" + bytes(5000), "t.bin": bytes(100)}); time.sleep(T)
        want = d.snap()
        t = d.ask(c, run("sed -i s/A=1/A=9/ .env; printf agent >> db.sqlite; printf agent >> t.bin; rm -f a.txt"))
        time.sleep(T); d.replace(".env", "D=4", "D=his"); 
        for n in ("db.sqlite", "t.bin"): (d.project/n).open("ab").write(b"his rows")
        time.sleep(T); want[".env"] = F("A=1\nB=2\nC=3\nD=his\n")
        for n in ("db.sqlite", "t.bin"): want[n] = F((d.project/n).read_bytes())
        d.back(c, t, want); return d
@scene
def command_moves_he_edits():
    with Day({f"src/{i}.py": SONG.replace("verse", f"l{i}") for i in range(6)} | {"src/sub/x.py": "x\n"}) as d:
        c = d.chat(); d.write({"src/new.py": "his new\n" * 9}); time.sleep(T); want = d.snap()
        t = d.ask(c, run("mkdir -p pkg; git mv src pkg/core; sed -i 's/ 5$/ five/' pkg/core/*.py"), edit("pkg/core/1.py", "l1 1\n", "agent\n"))
        time.sleep(T); d.replace("pkg/core/2.py", "l2 9", "his 9"); d.replace("pkg/core/1.py", "l1 9", "his 9"); d.write({"pkg/core/his.py": "his\n"}); d.write({"pkg/core/new.py": d.text("pkg/core/new.py") + "more\n"})
        time.sleep(T)
        want["src/2.py"] = F(want["src/2.py"][1].replace(b"l2 9", b"his 9")); want["src/1.py"] = F(want["src/1.py"][1].replace(b"l1 9", b"his 9")); want["pkg/core/his.py"] = F("his\n"); want["src/new.py"] = F("his new\n"*9 + "more\n")
        d.back(c, t, want); return d
@scene
def he_formats_after():
    with Day({f"{i}.py": "".join(f"x{n} = {i}\n" for n in range(9)) for i in range(5)}) as d:
        c = d.chat()
        t = d.ask(c, edit("1.py", "x3 = 1\n", "x3 = 1\nagent = 1\n"), run("echo 'cmd = 1' >> 2.py; echo 'new = 1' > new.py"), write("w.py", "w = 1\nv = 2\n"))
        time.sleep(T); d.run("sed -i 's/ = /=/' *.py; git commit -qam Format"); time.sleep(T)
        want = d.snap(); want["1.py"] = F(d.text("1.py").replace("agent=1\n", "")); want["2.py"] = F(d.text("2.py").replace("cmd=1\n", ""))
        del want["new.py"], want["w.py"]
        d.back(c, t, want); return d
@scene
def kill_in_the_middle():
    with Day({f"s/{i}.txt": SONG for i in range(400)}) as d:
        c = d.chat(); want = d.snap()
        t = d.ask(c, run("sed -i 's/verse 5$/cmd 5/' s/*.txt; mkdir n; for i in $(seq 100); do echo n > n/$i; done")); time.sleep(T)
        d.replace("s/3.txt", "verse 9", "his 9"); time.sleep(T); want["s/3.txt"] = F(SONG.replace("verse 9", "his 9"))
        b = d.snap(); n = d.window.send("rewind_session_to_turn", sessionId=c, workspacePath=d.project, targetTurnId=t, workspaceScope="conversationAndWorkspace")
        for _ in range(6000):
            if "cmd 5" not in d.text("s/111.txt") or "cmd 5" not in d.text("s/0.txt") or not (d.project/"n/50").exists(): break
            time.sleep(0.005)
        d.window.kill(); mid = d.snap()
        d.notes.append(f"cut: {sum(mid.get(p) != b.get(p) for p in b)} of {len(b)} were changed")
        d.window = d.open(); time.sleep(4)
        got = d.snap()
        if got != b and got != want: d.compare(b, got, {}, "after crash, not whole")
        d.notes.append("after crash: " + ("as before" if got == b else "gone back" if got == want else "half"))
        if got == b: d.back(c, t, want)
        return d
@scene
def second_window():
    with Day({"a.txt": SONG, "b.txt": SONG, "c.txt": SONG}) as d:
        w = d.open(); c = d.chat(); o = d.chat(w); want = d.snap()
        t = d.begin(c, edit("a.txt", "verse 3\n", "agent 3\n"), run("sed -i 's/verse 5$/cmd 5/' b.txt; " + WAIT), run("echo n > n.txt")); until(d.folder/"waits")
        d.ask(o, edit("a.txt", "verse 9\n", "other 9\n"), edit("b.txt", "verse 12\n", "other 12\n"), write("o.txt", "o\n"), window=w)
        w("write_file_content", filePath=d.project/"c.txt", content=SONG + "his, in the second window\n", workspacePath=d.project)
        (d.folder/"waits").unlink(); d.window.end(t); time.sleep(T)
        want["a.txt"] = F(SONG.replace("verse 9", "other 9")); want["b.txt"] = F(SONG.replace("verse 12", "other 12")); want["o.txt"] = F("o\n"); want["c.txt"] = F(SONG + "his, in the second window\n")
        d.back(c, t, want); return d
@scene
def he_takes_back_by_hand():
    with Day({"a.txt": SONG, "b.txt": SONG}) as d:
        c = d.chat()
        t = d.ask(c, edit("a.txt", "verse 3\n", "agent 3\n"), run("sed -i 's/verse 5$/cmd 5/' b.txt; git commit -qam Agents")); time.sleep(T)
        d.run("git revert --no-edit HEAD -q 2>&1 || git revert --no-edit HEAD"); d.replace("b.txt", "verse 9", "his 9"); time.sleep(T)
        d.back(c, t, d.snap()); return d
@scene
def writes_over_his():
    with Day({"a.txt": SONG}) as d:
        c = d.chat(); d.write({"notes.md": "his notes\n" * 5, "todo.md": "his todo\n", "old.md": "his old\n", "x/y.md": "his y\n"}); time.sleep(T); want = d.snap()
        t = d.ask(c, write("notes.md", "agent's notes\n"), run("cp a.txt todo.md; mv -f a.txt old.md; rm -r x; echo x > x"), write("old.md", "again\n")); time.sleep(T)
        d.back(c, t, want); return d
if __name__ == "__main__": main()
