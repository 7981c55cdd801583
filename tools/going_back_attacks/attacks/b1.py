from kit import *
T = .6
@scene
def between_collides():
    "turn 1 edits; he writes, uncommitted; turn 2 throws it away and pulls Ben's same line; back to turn 1"
    with Day({"a.txt": SONG, "b.txt": SONG}, colleague=True) as d:
        c = d.chat()
        t = d.ask(c, edit("a.txt", "verse 3\n", "agent 3\n"), run("sed -i 's/verse 2$/agent 2/' b.txt"))
        time.sleep(T); d.replace("a.txt", "verse 6", "his 6"); d.replace("b.txt", "verse 6", "his 6"); time.sleep(T)
        d.ben("sed -i 's/verse 6/Bens 6/' a.txt b.txt")
        d.ask(c, run("git checkout -q .; git pull -q"))
        time.sleep(T)
        done = try_back(d, c, t)
        has(d, "a.txt", "Bens 6")
        everywhere(d, c, t, done, "a.txt", "his 6")
        has(d, "b.txt", "his 6") if "his 6" in (d.text("b.txt") or "") else d.notes.append("(named) b: " + repr(d.text("b.txt")))
        return d
@scene
def first_collides():
    with Day({"a.txt": SONG, "b.txt": SONG}, colleague=True) as d:
        c = d.chat()
        d.replace("a.txt", "verse 6", "his 6"); time.sleep(T)
        d.ben("sed -i 's/verse 6/Bens 6/' a.txt b.txt")
        t = d.ask(c, run("git checkout -q .; git pull -q"))
        time.sleep(T)
        done = try_back(d, c, t)
        has(d, "a.txt", "Bens 6")
        everywhere(d, c, t, done, "a.txt", "his 6")
        return d
@scene
def his_untracked_replaced_by_pull():
    with Day({"a.txt": SONG}, colleague=True) as d:
        c = d.chat()
        d.write({"notes.md": "his notes\n", "pic.bin": b"\0his" * 50}); time.sleep(T)
        d.ben("echo Bens notes > notes.md; printf 'x\\0ben' > pic.bin")
        t = d.ask(c, run("rm notes.md pic.bin; git pull -q"))
        time.sleep(T)
        done = try_back(d, c, t)
        d.notes.append("(named) notes: " + repr(d.text("notes.md")) + " pic " + repr(d.text("pic.bin"))[:60])
        everywhere(d, c, t, done, "notes.md", "his notes")
        everywhere(d, c, t, done, "pic.bin", "his")
        return d
@scene
def cherry_pick():
    with Day({"a.txt": SONG, "b.txt": SONG}, colleague=True) as d:
        c = d.chat()
        d.run("cd ../ben; git switch -qc feat; sed -i 's/verse 6/Bens 6/' a.txt; echo ben > ben.txt; git add -A; git commit -qm Feat; git push -qu origin feat; git switch -q main")
        t = d.ask(c, edit("b.txt", "verse 3\n", "agent 3\n"), run("git fetch -q; git cherry-pick origin/feat; sed -i 's/verse 9/agent 9/' a.txt"))
        time.sleep(T)
        done = try_back(d, c, t)
        lacks(d, "a.txt", "agent 9", told=done); has(d, "a.txt", "Bens 6"); has(d, "ben.txt", "ben")
        return d
@scene
def squash_merge():
    with Day({"a.txt": SONG, "b.txt": SONG}, colleague=True) as d:
        c = d.chat()
        d.run("cd ../ben; git switch -qc feat; sed -i 's/verse 6/Bens 6/' a.txt; echo ben > ben.txt; git add -A; git commit -qm Feat; git push -qu origin feat; git switch -q main")
        t = d.ask(c, edit("b.txt", "verse 3\n", "agent 3\n"), run("git fetch -q; git merge -q --squash origin/feat; git commit -qm Squashed; sed -i 's/verse 9/agent 9/' a.txt"))
        time.sleep(T)
        done = try_back(d, c, t)
        lacks(d, "a.txt", "agent 9", told=done); has(d, "a.txt", "Bens 6"); has(d, "ben.txt", "ben")
        return d
@scene
def agent_pops_his_stash():
    with Day({"a.txt": SONG, "b.txt": SONG}) as d:
        c = d.chat()
        d.replace("a.txt", "verse 6", "his 6"); d.write({"n.txt": "his n\n"}); d.run("git stash -qu"); time.sleep(T)
        t = d.ask(c, edit("b.txt", "verse 3\n", "agent 3\n"), run("git stash pop -q; sed -i 's/verse 9/agent 9/' a.txt"))
        time.sleep(T)
        done = try_back(d, c, t)
        lacks(d, "a.txt", "agent 9", told=done)
        d.notes.append("(named) stash: " + d.run("git stash list")); d.notes.append("(named) " + json.dumps(done.get("unrestoredReasons")))
        everywhere(d, c, t, done, "a.txt", "his 6"); everywhere(d, c, t, done, "n.txt", "his n")
        return d
@scene
def reset_hard_to_origin():
    "he has a commit of his own and uncommitted lines; the agent resets to origin, which has Ben's"
    with Day({"a.txt": SONG, "b.txt": SONG}, colleague=True) as d:
        c = d.chat()
        d.replace("a.txt", "verse 2\n", "hiscommit 2\n"); d.write({"own.txt": "own\n"}); d.run("git add -A; git commit -qm His"); d.replace("a.txt", "verse 9", "his 9"); d.replace("own.txt", "own", "own wip"); time.sleep(T)
        d.ben("sed -i 's/verse 12/Bens 12/' a.txt; echo ben > ben.txt")
        t = d.ask(c, run("git fetch -q; git reset -q --hard origin/main; echo agent >> b.txt"))
        time.sleep(T)
        done = try_back(d, c, t)
        d.notes.append("(named) " + json.dumps(done))
        lacks(d, "b.txt", "agent", told=done); has(d, "a.txt", "his 9", "Bens 12"); 
        for n, l in (("a.txt", "hiscommit 2"), ("own.txt", "own wip")):
            if l not in (d.text(n) or ""): d.notes.append(f"(named) {l} isn't in {n}")
        everywhere(d, c, t, done, "own.txt", "own wip")
        return d
@scene
def git_init_meanwhile():
    with Day({"a.txt": SONG, "b.txt": SONG}, git=False) as d:
        c = d.chat()
        t = d.ask(c, edit("a.txt", "verse 3\n", "agent 3\n"), run("sed -i 's/verse 7/cmd 7/' b.txt"))
        time.sleep(T); d.replace("a.txt", "verse 9", "his 9")
        t2 = d.ask(c, run("git init -q; git add -A; git commit -qm First; sed -i 's/verse 1$/cmd 1/' b.txt a.txt; echo n > n.txt"))
        time.sleep(T); d.replace("b.txt", "verse 9", "his 9"); d.write({"h.txt": "his\n"}); time.sleep(T)
        t3 = d.ask(c, run("sed -i 's/verse 11$/cmd 11/' b.txt a.txt; rm h.txt; git clean -fdxq"))
        time.sleep(T)
        done = try_back(d, c, t3)
        has(d, "h.txt", "his"); lacks(d, "b.txt", "cmd 11", told=done); has(d, "b.txt", "his 9")
        done = try_back(d, c, t2)
        has(d, "h.txt", "his"); lacks(d, "b.txt", "cmd 1\n", told=done); has(d, "b.txt", "his 9")
        done = try_back(d, c, t)
        has(d, "h.txt", "his"); has(d, "b.txt", "his 9"); has(d, "a.txt", "his 9"); lacks(d, "a.txt", "agent 3", told=done)
        return d
if __name__ == "__main__": main()
