from kit import *
T = .6
def note(d, *a): d.notes.append("(named) " + " ".join(map(str, a)))
@scene
def stash_drop():
    "the agent clears his stash"
    with Day({"a.txt": SONG}) as d:
        c = d.chat()
        d.replace("a.txt", "verse 6", "his 6"); d.run("git stash -q"); time.sleep(T)
        t = d.ask(c, run("git stash clear; echo x >> a.txt"))
        done = try_back(d, c, t); note(d, "stash:", d.run("git stash list"), json.dumps(done.get("unrestoredReasons")))
        return d
@scene
def stash_pull_pop_conflict():
    "agent: stash, pull, pop with a conflict, takes Ben's, drops the stash"
    with Day({"a.txt": SONG, "b.txt": SONG}, colleague=True) as d:
        c = d.chat()
        t = d.ask(c, edit("b.txt", "verse 3\n", "agent 3\n"))
        d.replace("a.txt", "verse 6", "his 6"); d.replace("a.txt", "verse 12", "his 12"); time.sleep(T)
        d.ben("sed -i 's/verse 6/Bens 6/' a.txt")
        t2 = d.ask(c, run("git stash -q; git pull -q; git stash pop; git checkout -q HEAD -- a.txt; git reset -q; git stash drop -q; git status --short"))
        time.sleep(T)
        done = try_back(d, c, t)
        has(d, "a.txt", "Bens 6"); lacks(d, "b.txt", "agent", told=done)
        for l in ("his 12", "his 6"): everywhere(d, c, t, done, "a.txt", l)
        note(d, json.dumps(done.get("unrestoredReasons")))
        return d
@scene
def git_revert_of_ben():
    "the agent reverts Ben's commit, and pushes that"
    with Day({"a.txt": SONG, "b.txt": SONG}, colleague=True) as d:
        c = d.chat()
        d.ben("sed -i 's/verse 6/Bens 6/' a.txt; echo ben > ben.txt"); d.run("git pull -q")
        t = d.ask(c, edit("b.txt", "verse 3\n", "agent 3\n"), run("git revert --no-edit HEAD -q; git push -q"))
        time.sleep(T)
        done = try_back(d, c, t)
        has(d, "a.txt", "Bens 6"); has(d, "ben.txt", "ben"); lacks(d, "b.txt", "agent 3", told=done)
        return d
@scene
def merge_branch_no_ff_then_commit():
    "agent works on a branch, he merges in the panel, Ben too"
    with Day({"a.txt": SONG, "b.txt": SONG, "c.txt": SONG}, colleague=True) as d:
        c = d.chat()
        d.replace("c.txt", "verse 9", "his 9"); d.write({"h.txt": "his\n"}); time.sleep(T)
        t = d.ask(c, run("git switch -qc feat; sed -i 's/verse 2$/agent 2/' a.txt b.txt; git add a.txt b.txt; git commit -qm Feat"), run("git switch -q main"))
        d.ben("sed -i 's/verse 6/Bens 6/' a.txt; echo ben > ben.txt")
        time.sleep(T)
        d.run("git stash -qu; git pull -q; git merge -q --no-edit feat; git stash pop -q; git push -q")
        time.sleep(T)
        note(d, d.run("git status --short"))
        done = try_back(d, c, t)
        has(d, "a.txt", "Bens 6"); has(d, "ben.txt", "ben"); has(d, "c.txt", "his 9"); has(d, "h.txt", "his"); lacks(d, "a.txt", "agent 2", told=done); lacks(d, "b.txt", "agent 2", told=done)
        return d
@scene
def middle_then_first():
    "back to the middle, new turn, pull, back to the first"
    with Day({"a.txt": SONG, "b.txt": SONG}, colleague=True) as d:
        c = d.chat()
        t1 = d.ask(c, edit("a.txt", "verse 1\n", "one 1\n"), run("sed -i 's/verse 2$/one 2/' a.txt b.txt"))
        d.replace("a.txt", "verse 9", "his 9"); time.sleep(T)
        t2 = d.ask(c, edit("a.txt", "verse 3\n", "two 3\n"), run("sed -i 's/verse 4$/two 4/' a.txt b.txt; echo 2 > two.txt"))
        time.sleep(T); d.replace("b.txt", "verse 9", "his 9")
        r = try_back(d, c, t2)
        lacks(d, "a.txt", "two", told=r); has(d, "a.txt", "one 1", "one 2", "his 9"); has(d, "b.txt", "one 2", "his 9")
        time.sleep(T); d.ben("sed -i 's/verse 6/Bens 6/' a.txt; echo ben > ben.txt")
        t3 = d.ask(c, run("git stash -q; git pull -q; git stash pop -q; sed -i 's/verse 5$/three 5/' a.txt b.txt"), edit("b.txt", "verse 7\n", "three 7\n"))
        time.sleep(T); d.replace("b.txt", "verse 11", "his 11"); time.sleep(T)
        b = d.snap()
        r = try_back(d, c, t1)
        has(d, "a.txt", "Bens 6", "his 9"); has(d, "b.txt", "his 9", "his 11"); has(d, "ben.txt", "ben")
        for n in ("a.txt", "b.txt"): lacks(d, n, "one", "two", "three", told=r)
        if r.get("undoSnapshotId"):
            d.go_back(c, r["undoSnapshotId"]); d.compare(b, d.snap(), {}, "undo")
        return d
@scene
def he_amends_agents_commit_and_rebases():
    with Day({"a.txt": SONG, "b.txt": SONG}, colleague=True) as d:
        c = d.chat()
        t = d.ask(c, edit("a.txt", "verse 3\n", "agent 3\n"), run("sed -i 's/verse 2$/agent 2/' b.txt; echo n > n.txt; git add -A; git commit -qm Agent"))
        time.sleep(T); d.replace("b.txt", "verse 9", "his 9"); d.run("git commit -qa --amend --no-edit")
        d.ben("sed -i 's/verse 6/Bens 6/' a.txt b.txt; echo ben > ben.txt"); d.run("git pull -q --rebase; git push -q"); d.replace("a.txt", "verse 11", "his 11"); time.sleep(T)
        r = try_back(d, c, t)
        has(d, "a.txt", "Bens 6", "his 11"); has(d, "b.txt", "his 9", "Bens 6"); has(d, "ben.txt", "ben")
        for n in ("a.txt", "b.txt"): lacks(d, n, "agent", told=r)
        d.expect("n.txt stays untold", d.text("n.txt") is None or "n.txt" in json.dumps(r))
        return d
@scene
def branch_switch_and_back_by_agent():
    "agent looks at another branch with -f, his uncommitted work goes, he edits later"
    with Day({"a.txt": SONG, "b.txt": SONG}) as d:
        d.run("git branch old; echo 1 > one.txt; git add -A; git commit -qm One")
        c = d.chat(); d.replace("a.txt", "verse 9", "his 9"); d.write({"u.txt": "his u\n"}); time.sleep(T)
        t = d.ask(c, run("git checkout -qf old; echo z > z.txt; git checkout -qf main"), edit("a.txt", "verse 2\n", "agent 2\n"))
        time.sleep(T); d.replace("a.txt", "verse 11", "his 11"); time.sleep(T)
        r = try_back(d, c, t)
        has(d, "a.txt", "his 9", "his 11"); has(d, "u.txt", "his u"); lacks(d, "a.txt", "agent", told=r); d.expect("z", d.text("z.txt") is None); has(d, "one.txt", "1")
        return d
@scene
def large_binary():
    with Day({"a.txt": SONG}) as d:
        c = d.chat(); big = os.urandom(30_000_000)
        d.write({"big.bin": big, "pic.png": os.urandom(2000)}); time.sleep(T); want = d.snap()
        t = d.ask(c, run("echo x >> big.bin; rm pic.png; cp big.bin copy.bin"))
        time.sleep(T); d.write({"pic.png": b"\x89his new picture\0"}); time.sleep(T)
        want["pic.png"] = ("0o644", b"\x89his new picture\0")
        d.back(c, t, want); return d
if __name__ == "__main__": main()
