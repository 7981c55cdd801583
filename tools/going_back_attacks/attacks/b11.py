from kit import *
T = .6
def note(d, *a): d.notes.append("(named) " + " ".join(map(str, a)))
@scene
def middle_twice():
    with Day({"a.txt": SONG, "b.txt": SONG}) as d:
        c = d.chat(); t1 = d.ask(c, run("sed -i 's/verse 2$/one 2/' a.txt b.txt")); time.sleep(T); d.replace("a.txt", "verse 9", "his 9"); time.sleep(T)
        t2 = d.ask(c, run("git checkout -q a.txt; echo z > z.txt")); time.sleep(T); r = d.go_back(c, t2); has(d, "a.txt", "his 9", "one 2")
        d.replace("a.txt", "verse 12", "his 12"); time.sleep(T); t3 = d.ask(c, edit("a.txt", "verse 4\n", "three 4\n"), run("git reset -q --hard; echo agent >> a.txt")); time.sleep(T)
        d.replace("b.txt", "verse 9", "his 9"); time.sleep(T); b = d.snap(); done = d.go_back(c, t1); note(d, json.dumps(done)[:500])
        for l in ("his 9", "his 12"): has(d, "a.txt", l)
        has(d, "b.txt", "his 9"); lacks(d, "a.txt", "one", "three", "agent", told=done); lacks(d, "b.txt", "one", told=done)
        d.go_back(c, done["undoSnapshotId"]); d.compare(b, d.snap(), {}, "undo"); return d
def between(names, git, first, he, last, expect, ignore=""):
    with Day(names, git=git) as d:
        c = d.chat(); t = d.ask(c, *first); time.sleep(T); he(d); time.sleep(T); d.ask(c, *last); time.sleep(T); b = d.snap()
        done = try_back(d, c, t); note(d, json.dumps(done)[:500])
        for n, l in expect:
            if l in (d.text(n) or ""): note(d, n, "has", l); continue
            everywhere(d, c, t, done, n, l)
        return d
his = lambda n, l="his 9": (lambda d: d.write({n: d.text(n) + l + "\n"}))
@scene
def no_git_write_over(): return between({"a.txt": SONG}, False, [edit("a.txt", "verse 2\n", "agent 2\n")], his("a.txt"), [write("a.txt", SONG)], [("a.txt", "his 9")])
@scene
def no_git_rm_command(): return between({"a.txt": SONG}, False, [write("p.md", "agent\n")], his("p.md"), [run("rm p.md")], [("p.md", "his 9")])
@scene
def ignored_env(): return between({".gitignore": ".env\n"}, True, [write(".env", "A=1\n")], his(".env"), [run("rm .env")], [(".env", "his 9")])
@scene
def ignored_env_command(): return between({".gitignore": ".env\n"}, True, [run("echo A=1 > .env")], his(".env"), [run("echo A=1 > .env")], [(".env", "his 9")])
@scene
def ignored_env_delete_tool(): return between({".gitignore": ".env\n"}, True, [write(".env", "A=1\n")], his(".env"), [delete(".env")], [(".env", "his 9")])
@scene
def renamed_by_him_removed_by_agent(): return between({"a.txt": SONG}, True, [edit("a.txt", "verse 2\n", "agent 2\n")], lambda d: (d.run("mv a.txt b.txt"), d.write({"b.txt": d.text("b.txt") + "his 9\n"})), [run("rm b.txt; git checkout -q a.txt")], [("b.txt", "his 9")])
@scene
def committed_by_him_then_dropped(): return between({"a.txt": SONG}, True, [edit("a.txt", "verse 2\n", "agent 2\n")], lambda d: (d.write({"a.txt": d.text("a.txt") + "his 9\n"}), d.run("git commit -qam His"), d.write({"a.txt": d.text("a.txt") + "wip 10\n"})), [run("git reset -q --hard HEAD~1")], [("a.txt", "his 9"), ("a.txt", "wip 10")])
if __name__ == "__main__": main()
