from kit import *
T = 1.0

@scene
def edits_between():
    with Day({"a.txt": SONG, "b.txt": SONG, "sub/c.txt": SONG}) as d:
        c = d.chat()
        want = d.snap()
        t = d.ask(c, edit("a.txt", "verse 3\n", "agent 3\n"), write("new.txt", "agent\n"), edit("sub/c.txt", "verse 1\n", ""))
        time.sleep(T)
        d.replace("a.txt", "verse 9", "his 9"); d.write({"his.txt": "his\n", "new.txt": "agent\nhis line\n"})
        t2 = d.ask(c, edit("a.txt", "verse 6\n", "agent 6\n"), run("echo cmd >> b.txt; echo cmd > cmd.txt"))
        time.sleep(T)
        d.replace("b.txt", "verse 2", "his 2"); d.write({"cmd.txt": "cmd\nhis\n"})
        time.sleep(T)
        want["a.txt"] = ("0o644", SONG.replace("verse 9", "his 9").encode()); want["his.txt"] = ("0o644", b"his\n")
        want["b.txt"] = ("0o644", SONG.replace("verse 2", "his 2").encode())
        want["new.txt"] = ("0o644", b"his line\n"); want["cmd.txt"] = ("0o644", b"his\n")
        d.back(c, t, want)
        return d

@scene
def formatter_over_all():
    files = {f"src/m{i}.py": "".join(f"x{i}={n}\n" for n in range(9)) for i in range(12)}
    with Day(files) as d:
        c = d.chat()
        d.write({"src/m1.py": d.text("src/m1.py") + "his=1\n", "src/new.py": "y=1\n"}); d.run("git add src/new.py")
        time.sleep(T)
        want = d.snap()
        t = d.ask(c, run("sed -i 's/=/ = /' src/*.py"))
        time.sleep(T)
        d.replace("src/m2.py", "x2 = 4", "x2 = 44"); d.write({"src/m3.py": d.text("src/m3.py") + "tail = 1\n"})
        time.sleep(T)
        want["src/m3.py"] = ("0o644", want["src/m3.py"][1] + b"tail = 1\n")
        want["src/m2.py"] = ("0o644", want["src/m2.py"][1].replace(b"x2=4", b"x2 = 44"))
        d.back(c, t, want)
        return d

@scene
def two_chats():
    with Day({"a.txt": SONG, "b.txt": SONG, "c.txt": SONG}) as d:
        c, o = d.chat(), d.chat()
        want = d.snap()
        t = d.ask(c, edit("a.txt", "verse 3\n", "one 3\n"), run("sed -i 's/verse 5/one 5/' b.txt"))
        d.ask(o, edit("a.txt", "verse 8\n", "two 8\n"), run("sed -i 's/verse 10/two 10/' b.txt c.txt; mkdir new; echo two > new/two.txt"))
        d.ask(c, edit("a.txt", "verse 12\n", "one 12\n"), run("sed -i 's/verse 1$/one 1/' c.txt; rm -r new"))
        time.sleep(T)
        want["a.txt"] = ("0o644", SONG.replace("verse 8", "two 8").encode())
        for n in "bc": want[n + ".txt"] = ("0o644", SONG.replace("verse 10", "two 10").encode())
        want["new/two.txt"] = ("0o644", b"two\n")
        d.back(c, t, want)
        return d

@scene
def he_moves_folder():
    with Day({"lib/a.txt": SONG, "lib/b.txt": SONG.replace("verse", "line"), "lib/c.txt": "c\n"}) as d:
        c = d.chat()
        t = d.ask(c, edit("lib/a.txt", "verse 3\n", "agent 3\n"), run("sed -i 's/line 5/cmd 5/' lib/b.txt"), write("lib/new.txt", "agent new\n"))
        time.sleep(T)
        d.run("mv lib core"); d.replace("core/a.txt", "verse 9", "his 9"); d.write({"core/his.txt": "his\n"})
        time.sleep(T)
        want = d.snap(); del want["core/new.txt"]
        want["core/a.txt"] = ("0o644", SONG.replace("verse 9", "his 9").encode())
        want["core/b.txt"] = ("0o644", SONG.replace("verse", "line").encode())
        d.back(c, t, want)
        return d

@scene
def commits_and_amends():
    with Day({"a.txt": SONG, "b.txt": SONG}) as d:
        c = d.chat()
        d.write({"his.txt": "his 1\n"})
        want = d.snap()
        t = d.ask(c, edit("a.txt", "verse 3\n", "agent 3\n"), run("echo cmd >> b.txt; git add a.txt b.txt; git commit -qm One"))
        time.sleep(T)
        d.replace("b.txt", "verse 2", "his 2"); d.run("git commit -qam Two; git add his.txt; git commit -q --amend --no-edit")
        t2 = d.ask(c, edit("a.txt", "verse 5\n", "agent 5\n"), run("git commit -qa --amend --no-edit; echo more > more.txt"))
        time.sleep(T)
        want["b.txt"] = ("0o644", SONG.replace("verse 2", "his 2").encode())
        d.back(c, t, want)
        return d

@scene
def agent_destroys():
    with Day({"a.txt": SONG, "b.txt": SONG, "d/e.txt": SONG, ".gitignore": "*.log\n.env\nbuild/\n"}) as d:
        c = d.chat()
        d.replace("a.txt", "verse 2", "his 2"); d.write({"new.txt": "his new\n", ".env": "KEY=1\n", "x.log": "log\n", "d/new.txt": "n\n", "build/o.bin": "made\n"})
        d.replace("b.txt", "verse 2", "his staged 2"); d.run("git add b.txt"); d.replace("b.txt", "verse 9", "his unstaged 9")
        time.sleep(T)
        want, i = d.snap(), d.index()
        t = d.ask(c, run("git reset -q --hard; git clean -fdxq; echo x > a.txt"))
        time.sleep(T)
        del want["build/o.bin"]
        d.back(c, t, want, index=None)
        d.expect("index differs: " + d.index(), d.index() == i)
        return d

@scene
def agent_stashes():
    with Day({"a.txt": SONG, "b.txt": SONG}) as d:
        c = d.chat()
        d.replace("a.txt", "verse 2", "his 2"); d.write({"new.txt": "his new\n"})
        time.sleep(T)
        want = d.snap()
        t = d.ask(c, run("git stash -qu; git checkout -q -b fix; sed -i 's/verse 7/agent 7/' b.txt; git commit -qam Fix; git checkout -q main"))
        time.sleep(T)
        d.back(c, t, want)
        return d

@scene
def odd_files():
    f = {"crlf.txt": "a\r\nb\r\nc\r\n", "noeol.txt": "one\ntwo", "bin.dat": bytes(range(256)) * 20, "empty": "", "run.sh": "#!/bin/sh\n", "latin.txt": "caf\xe9\n".encode("latin1"),
         "with space/ü ñ.txt": SONG, "bom.txt": b"\xef\xbb\xbfhi\nyou\n"}
    with Day(f, setup="chmod +x run.sh; ln -s crlf.txt link; ln -s 'with space' dirlink; git add -A; git commit -qm L") as d:
        c = d.chat()
        d.write({"untracked.bin": bytes(range(256)), "untracked empty": ""}); d.run("chmod 600 untracked.bin; ln -s nowhere dangling")
        time.sleep(T)
        want = d.snap()
        t = d.ask(c, edit("crlf.txt", "b", "B"), edit("noeol.txt", "two", "two\nthree\n"), write("empty", "x"), delete("run.sh"), delete("untracked.bin"),
                  run("printf xx >> bin.dat; rm link dangling dirlink 'untracked empty'; echo file > link; mkdir dangling; echo a > dangling/a; mv 'with space' other; sed -i 's/$/x/' latin.txt bom.txt"),
                  write("run.sh", "new\n"), write("untracked.bin", "text"))
        time.sleep(T)
        d.back(c, t, want)
        return d

@scene
def subfolder_project():
    with Day({"app/a.txt": SONG, "app/b.txt": SONG, "other/c.txt": SONG}, sub="app") as d:
        c = d.chat()
        d.write({"u.txt": "his\n"}); d.replace("b.txt", "verse 1\n", "his 1\n")
        time.sleep(T)
        want = d.snap()
        t = d.ask(c, edit("a.txt", "verse 3\n", "agent 3\n"), run("sed -i 's/verse 7/cmd 7/' a.txt b.txt ../other/c.txt; rm u.txt; echo n > n.txt"))
        time.sleep(T)
        d.replace("a.txt", "verse 11", "his 11")
        want["a.txt"] = ("0o644", SONG.replace("verse 11", "his 11").encode())
        d.back(c, t, want)
        return d

@scene
def no_git():
    with Day({"a.txt": SONG, "b.txt": SONG, "d/c.txt": SONG}, git=False) as d:
        c = d.chat()
        want = d.snap()
        t = d.ask(c, edit("a.txt", "verse 3\n", "agent 3\n"), run("sed -i 's/verse 7/cmd 7/' a.txt b.txt; rm d/c.txt; echo n > n.txt"), write("w.txt", "w\n"))
        time.sleep(T)
        d.replace("a.txt", "verse 11", "his 11")
        want["a.txt"] = ("0o644", SONG.replace("verse 11", "his 11").encode())
        d.back(c, t, want)
        return d

@scene
def ten_turns():
    with Day({"a.txt": SONG, "b.txt": SONG}) as d:
        c = d.chat(); turns = []; states = []
        want = SONG; d.write({"h.txt": ""})
        h = ""
        for i in range(1, 11):
            states.append((d.snap()))
            turns.append(d.ask(c, edit("a.txt", f"verse {i}\n", f"verse {i}\nagent {i}\n"), run(f"echo cmd{i} >> log.txt; sed -i 's/^verse {i}$/VERSE {i}/' b.txt")))
            time.sleep(0.5)
            d.write({"h.txt": d.text("h.txt") + f"his {i}\n", f"his{i}.txt": "his\n"})
            if i % 3 == 0: d.run("git add -A; git commit -qm Day")
            time.sleep(0.3)
        final = d.snap()
        def want_at(k):
            w = dict(final); w["a.txt"], w["b.txt"] = states[k]["a.txt"], states[k]["b.txt"]
            if k == 0: del w["log.txt"]
            else: w["log.txt"] = states[k]["log.txt"]
            return w
        d.back(c, turns[7], want_at(7), undo=False)
        first = d.told[-1]["undoSnapshotId"]
        d.back(c, turns[3], want_at(3), undo=False)
        second = d.told[-1]["undoSnapshotId"]
        d.back(c, turns[0], want_at(0))
        d.go_back(c, d.told[-1]["undoSnapshotId"])
        d.compare(want_at(3), d.snap(), {}, "undo 3")
        d.go_back(c, second); d.compare(want_at(7), d.snap(), {}, "undo 2")
        d.go_back(c, first); d.compare(final, d.snap(), {}, "undo 1")
        return d
main()
