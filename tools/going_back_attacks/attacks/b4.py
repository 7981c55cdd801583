from kit import *
T = .6
def note(d, *a): d.notes.append("(named) " + " ".join(map(str, a)))
F = lambda s, m="0o644": (m, s.encode() if isinstance(s, str) else s)
@scene
def no_ff_merge_of_own_branch():
    with Day({"a.txt": SONG, "b.txt": SONG}) as d:
        c = d.chat(); d.replace("b.txt", "verse 9", "his 9"); time.sleep(T); want = d.snap()
        t = d.ask(c, run("git switch -qc feat; sed -i 's/verse 2$/agent 2/' a.txt; echo n > n.txt; git add a.txt n.txt; git commit -qm Feat; git switch -q main; git merge -q --no-ff --no-edit feat; git branch -qd feat"))
        time.sleep(T); done = d.back(c, t, want); note(d, json.dumps(done)[:700]); return d
@scene
def no_ff_merge_in_steps():
    with Day({"a.txt": SONG, "b.txt": SONG}) as d:
        c = d.chat(); d.replace("b.txt", "verse 9", "his 9"); time.sleep(T); want = d.snap()
        t = d.ask(c, run("git switch -qc feat"), edit("a.txt", "verse 2\n", "agent 2\n"), write("n.txt", "n\n"), run("git add a.txt n.txt; git commit -qm Feat"), run("git switch -q main"), run("git merge -q --no-ff --no-edit feat"))
        time.sleep(T); done = d.back(c, t, want); note(d, json.dumps(done)[:700]); return d
@scene
def gh_pages():
    "the agent publishes a site by a branch of its own; all of his uncommitted work gets there"
    with Day({"a.txt": SONG, "b.txt": SONG, "dist/index.html": "<p>\n"}) as d:
        c = d.chat(); d.replace("b.txt", "verse 9", "his 9"); d.write({"h.txt": "his new\n", "sub/h2.txt": "his 2\n"}); time.sleep(T); want = d.snap()
        t = d.ask(c, run("git checkout -q --orphan gh-pages; git rm -rfq .; echo page > index.html; git add -A; git commit -qm Pages; git checkout -qf main"), edit("a.txt", "verse 2\n", "agent 2\n"))
        time.sleep(T); done = d.back(c, t, want); note(d, json.dumps(done)[:700]); return d
@scene
def in_the_middle_of_his_merge():
    with Day({"a.txt": SONG, "b.txt": SONG, "c.txt": SONG}, colleague=True) as d:
        c = d.chat(); d.ben("sed -i 's/verse 6/Bens 6/' a.txt b.txt; echo ben > ben.txt")
        d.run("sed -i 's/verse 6/his 6/' a.txt b.txt; git commit -qam His; git pull -q --no-rebase || true"); assert "<<<<" in d.text("a.txt")
        d.write({"a.txt": SONG.replace("verse 6", "his 6 and Bens 6")}); d.run("git add a.txt"); time.sleep(T)
        t = d.ask(c, run("git checkout -q --theirs b.txt; git add -A; git commit -qm Merge; git push -q; sed -i 's/verse 2$/agent 2/' a.txt b.txt c.txt"))
        time.sleep(T); b = d.snap(); done = try_back(d, c, t); note(d, json.dumps(done)[:900])
        has(d, "a.txt", "his 6 and Bens 6"); d.expect("marks in b", "<<<<" not in d.text("b.txt")); has(d, "ben.txt", "ben")
        for n in "abc": lacks(d, n + ".txt", "agent 2", told=done)
        return d
@scene
def undo_after_pull():
    with Day({"a.txt": SONG, "b.txt": SONG}, colleague=True) as d:
        c = d.chat()
        t = d.ask(c, edit("a.txt", "verse 3\n", "agent 3\n"), run("sed -i 's/verse 2$/agent 2/' b.txt; echo n > n.txt"))
        time.sleep(T); done = d.go_back(c, t)
        d.ben("sed -i 's/verse 6/Bens 6/' a.txt b.txt; echo ben > ben.txt; echo bens n > n.txt"); d.replace("a.txt", "verse 12", "his 12"); d.run("git pull -q --rebase --autostash"); time.sleep(T)
        b = d.snap(); u = d.go_back(c, done["undoSnapshotId"]); note(d, json.dumps(u)[:700])
        has(d, "a.txt", "Bens 6", "his 12", "agent 3"); has(d, "b.txt", "Bens 6", "agent 2"); has(d, "ben.txt", "ben"); has(d, "n.txt", "bens n")
        u = d.go_back(c, u["undoSnapshotId"]); d.compare(b, d.snap(), u, "undo of undo"); return d
@scene
def again_after_a_new_turn():
    with Day({"a.txt": SONG, "b.txt": SONG}, colleague=True) as d:
        c = d.chat(); d.replace("a.txt", "verse 6", "his 6"); time.sleep(T); d.ben("sed -i 's/verse 6/Bens 6/' a.txt")
        t = d.ask(c, run("git checkout -q .; git pull -q")); time.sleep(T)
        done = d.go_back(c, t); note(d, json.dumps(done.get("unrestoredReasons")))
        t2 = d.ask(c, edit("b.txt", "verse 3\n", "agent 3\n")); time.sleep(T)
        everywhere(d, c, t, done, "a.txt", "his 6"); return d
@scene
def empty_repository():
    with Day({}, git=False) as d0: pass
    with Day({"a.txt": SONG, "b.txt": SONG}, git=False, setup="git init -q") as d:
        c = d.chat(); want = d.snap()
        t = d.ask(c, run("sed -i 's/verse 2$/agent 2/' a.txt; git add -A; git commit -qm First; rm b.txt; git commit -qam Second; echo n > n.txt"))
        time.sleep(T); d.replace("a.txt", "verse 9", "his 9"); time.sleep(T); want["a.txt"] = F(SONG.replace("verse 9", "his 9"))
        done = d.back(c, t, want); note(d, json.dumps(done)[:700]); return d
@scene
def ignored_by_the_agent():
    "the agent ignores a folder, untracks it, and removes it"
    with Day({"a.txt": SONG, "out/x.txt": SONG, "out/y.bin": b"\0y" * 500}) as d:
        c = d.chat(); d.write({"out/his.txt": "his\n"}); d.replace("out/x.txt", "verse 9", "his 9"); time.sleep(T); want = d.snap(); i = d.index()
        t = d.ask(c, run("echo out/ > .gitignore; git rm -rq --cached out; git add .gitignore; git commit -qm Ignore"), run("rm -rf out; mkdir out; echo agent > out/x.txt"))
        time.sleep(T); done = d.back(c, t, want); note(d, json.dumps(done)[:700]); return d
if __name__ == "__main__": main()
