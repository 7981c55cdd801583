from kit import *
T = .6
def note(d, *a): d.notes.append("(named) " + " ".join(map(str, a)))
F = lambda s, m="0o644": (m, s.encode() if isinstance(s, str) else s)
@scene
def his_work_in_merged_branch():
    "the agent commits all, his uncommitted lines too, on a branch; resets main; merges; writes over"
    with Day({"a.txt": SONG, "b.txt": SONG}) as d:
        c = d.chat(); d.replace("b.txt", "verse 9", "his 9"); d.write({"h.txt": "his\n"}); time.sleep(T); want = d.snap()
        t = d.ask(c, run("git switch -qc feat; sed -i 's/verse 2$/agent 2/' a.txt b.txt; git add -A; git commit -qm Feat; git switch -q main"), run("git merge -q --squash feat; git commit -qm Squash; git branch -qD feat; sed -i '/his 9/d' b.txt; rm h.txt"))
        time.sleep(T); done = d.back(c, t, want); note(d, json.dumps(done)[:700]); return d
@scene
def rebase_onto_ben_of_his_branch():
    "on his feature branch with commits; agent rebases onto origin/main, force pushes; his uncommitted lines"
    with Day({"a.txt": SONG, "b.txt": SONG}, colleague=True) as d:
        d.run("git switch -qc feat; sed -i 's/verse 1$/hisold 1/' a.txt; git commit -qam Old; git push -qu origin feat")
        c = d.chat(); t0 = d.ask(c, edit("a.txt", "verse 3\n", "agent 3\n")); d.replace("a.txt", "verse 9", "his 9"); d.write({"h.txt": "his\n"}); time.sleep(T)
        d.ben("sed -i 's/verse 12/Bens 12/' a.txt; echo ben > ben.txt")
        t = d.ask(c, run("git add -A; git commit -qm Wip; git fetch -q; git rebase -q origin/main; git push -qf; sed -i 's/verse 5$/agent 5/' a.txt b.txt"), run("git commit -qa --amend --no-edit; git push -qf"))
        time.sleep(T); d.replace("a.txt", "verse 7", "his 7"); time.sleep(T); b = d.snap(); done = try_back(d, c, t0); note(d, json.dumps(done)[:900])
        has(d, "a.txt", "hisold 1", "his 9", "his 7", "Bens 12"); has(d, "ben.txt", "ben"); has(d, "h.txt", "his")
        for n in "ab": lacks(d, n + ".txt", "agent", told=done)
        return d
@scene
def pull_deletes_what_he_has_edited():
    "Ben deletes a file in which he has uncommitted lines; the agent throws them away and pulls"
    with Day({"a.txt": SONG, "old.txt": SONG}, colleague=True) as d:
        c = d.chat(); d.replace("old.txt", "verse 9", "his 9"); time.sleep(T); d.ben("git rm -q old.txt")
        t = d.ask(c, run("git reset -q --hard; git pull -q; echo x >> a.txt")); time.sleep(T); done = try_back(d, c, t); note(d, json.dumps(done)[:900])
        everywhere(d, c, t, done, "old.txt", "his 9"); return d
@scene
def pull_renames_what_he_has_edited():
    with Day({"a.txt": SONG, "old.txt": SONG.replace("verse", "song")}, colleague=True) as d:
        c = d.chat(); d.replace("old.txt", "song 9", "his 9"); time.sleep(T); d.ben("git mv old.txt new.txt; sed -i 's/song 2$/Bens 2/' new.txt")
        t = d.ask(c, run("git reset -q --hard; git pull -q; echo x >> a.txt")); time.sleep(T); done = try_back(d, c, t); note(d, json.dumps(done)[:900])
        has(d, "new.txt", "Bens 2"); note(d, "new has his 9:", "his 9" in (d.text("new.txt") or ""), "old", "his 9" in (d.text("old.txt") or ""))
        if "his 9" not in (d.text("new.txt") or ""): everywhere(d, c, t, done, "old.txt", "his 9")
        return d
@scene
def binary_of_his_between_and_pull():
    with Day({"a.txt": SONG, "p.bin": b"\0one" * 99}, colleague=True) as d:
        c = d.chat(); t = d.ask(c, edit("a.txt", "verse 3\n", "agent 3\n"), run("printf 'x\\0agent' > p.bin")); time.sleep(T)
        d.write({"p.bin": b"\0his-pic" * 99}); time.sleep(T); d.ben("printf 'x\\0ben' > p.bin")
        d.ask(c, run("git checkout -q .; git pull -q")); time.sleep(T); done = try_back(d, c, t); note(d, json.dumps(done)[:900])
        everywhere(d, c, t, done, "p.bin", "his-pic"); return d
@scene
def two_wips_thrown_away():
    "his lines of two days, each thrown away by another turn, no colleague"
    with Day({"a.txt": SONG, "b.txt": SONG}) as d:
        c = d.chat(); d.replace("a.txt", "verse 2\n", "his 2\n"); time.sleep(T)
        t = d.ask(c, run("git checkout -q a.txt"), edit("a.txt", "verse 5\n", "agent 5\n")); time.sleep(T)
        d.replace("a.txt", "verse 9", "his 9"); d.replace("a.txt", "verse 2\n", "hisnew 2\n"); d.write({"h.txt": "his h\n"}); time.sleep(T)
        t2 = d.ask(c, run("git reset -q --hard; git clean -fdq"), run("sed -i 's/verse 11/agent 11/' a.txt b.txt")); time.sleep(T)
        done = try_back(d, c, t); note(d, json.dumps(done)[:900]); note(d, d.text("a.txt")); lacks(d, "a.txt", "agent", told=done)
        for l in ("his 9", "hisnew 2", "his 2"): everywhere(d, c, t, done, "a.txt", l)
        has(d, "h.txt", "his h"); return d
@scene
def new_file_between_thrown_away_then_made():
    "he makes a file between turns, the agent deletes it and writes one of the same name, pulls, Ben too"
    with Day({"a.txt": SONG}, colleague=True) as d:
        c = d.chat(); t = d.ask(c, edit("a.txt", "verse 3\n", "agent 3\n")); time.sleep(T); d.write({"todo.md": "his todo\n"}); time.sleep(T)
        t2 = d.ask(c, run("echo agent todo > todo.md"), write("plan.md", "p\n")); time.sleep(T); d.ben("echo Bens todo > todo.md")
        t3 = d.ask(c, run("rm todo.md; git pull -q")); time.sleep(T); done = try_back(d, c, t); note(d, json.dumps(done)[:900]); has(d, "todo.md", "Bens")
        everywhere(d, c, t, done, "todo.md", "his todo"); return d
if __name__ == "__main__": main()
