from kit import *
from a3 import thinking, F
SCENES.clear()
T=0.8
def reject(d, c, how="rollback_session", **m):
    r = d.window(how, sessionId=c, workspacePath=d.project, **m); d.told.append(r); return r
@scene
def reject_beside_him():
    with Day({"a.txt": SONG, "b.txt": SONG, "lib/c.txt": SONG, "bin": bytes(200), "e.txt": "x\r\ny\r\nz"}) as d:
        c = d.chat(); d.write({"u.txt": "his u\n"})
        d.ask(c, edit("a.txt", "verse 3\n", "agent 3\nagent 4\n"), edit("lib/c.txt", "verse 5\n", "agent 5\n"), write("n.txt", "agent n\n"), delete("b.txt"), write("u.txt", "agent u\n"), edit("e.txt", "y", "Y"), run("sed -i 's/verse 11$/cmd 11/' a.txt lib/c.txt"))
        time.sleep(T); d.replace("a.txt", "agent 4\n", "agent 4\nhis 4\n"); d.run("mv lib core"); d.replace("core/c.txt", "verse 9", "his 9"); d.write({"n.txt": "agent n\nhis n\n", "b.txt": "his new b\n", "e.txt": d.text("e.txt") + "his"}); time.sleep(T)
        b = d.snap(); want = dict(b)
        want["a.txt"] = F(SONG.replace("verse 3\n", "verse 3\nhis 4\n")); want["core/c.txt"] = F(SONG.replace("verse 9", "his 9")); want["n.txt"] = F("his n\n"); want["u.txt"] = F("his u\n"); want["e.txt"] = F("x\r\ny\r\nzhis")
        r = reject(d, c); got = d.snap()
        msg = json.dumps(r)
        for p in sorted(set(want) | set(got)):
            if want.get(p) != got.get(p): (d.notes if p in msg else d.faults).append(("(named) " if p in msg else "UNTOLD ") + f"{p}: wanted {short(want.get(p))}, is {short(got.get(p))}")
        u = d.go_back(c, r["undoSnapshotId"]); d.compare(b, d.snap(), {}, "undo")
        u = d.go_back(c, u["undoSnapshotId"]); d.compare(got, d.snap(), {}, "undo of undo"); return d
@scene
def reject_then_back():
    with Day({"a.txt": SONG, "b.txt": SONG}) as d:
        c = d.chat(); want = d.snap()
        t = d.ask(c, edit("a.txt", "verse 3\n", "agent 3\n"), edit("b.txt", "verse 3\n", "agent 3\n"), write("n.txt", "n\n"))
        time.sleep(T); reject(d, c, "reject_file", filePath=str(d.project/"a.txt")); d.replace("a.txt", "verse 9", "his 9"); d.replace("b.txt", "verse 9", "his 9")
        t2 = d.ask(c, edit("a.txt", "verse 5\n", "agent 5\n"), run("echo cmd >> b.txt")); time.sleep(T)
        for n in "ab": want[n+".txt"] = F(SONG.replace("verse 9", "his 9"))
        d.back(c, t, want); return d
@scene
def no_git_thinking():
    with Day({"a.txt": SONG, "b.txt": SONG, "c.txt": SONG}, git=False) as d:
        c = d.chat(); want = d.snap()
        def he(): d.replace("a.txt", "verse 9", "his 9"); d.write({"his.txt": "his\n"}); d.replace("c.txt", "verse 2", "his 2")
        t = thinking(d, c, [run("sed -i 's/verse 3$/cmd 3/' a.txt b.txt"), None, run("echo n > n.txt; sed -i 's/verse 5$/cmd 5/' a.txt b.txt"), edit("c.txt", "verse 12\n", "agent 12\n")], he); time.sleep(T)
        want["a.txt"] = F(SONG.replace("verse 9", "his 9")); want["c.txt"] = F(SONG.replace("verse 2", "his 2")); want["his.txt"] = F("his\n")
        d.back(c, t, want); return d
@scene
def agent_hops_branches():
    with Day({"a.txt": SONG, "b.txt": SONG}, setup="git branch release; echo m > m.txt; git add .; git commit -qm M") as d:
        c = d.chat(); d.write({"his.txt": "his\n"}); time.sleep(T); want = d.snap()
        t = d.ask(c, edit("a.txt", "verse 3\n", "agent 3\n"), run("git stash -q; git switch -q release; sed -i 's/verse 5$/cmd 5/' b.txt; git commit -qam R; git switch -q main; git stash pop -q; echo n > n.txt")); time.sleep(T)
        d.replace("a.txt", "verse 9", "his 9"); time.sleep(T); want["a.txt"] = F(SONG.replace("verse 9", "his 9")); d.back(c, t, want); return d
@scene
def he_picks_and_restores():
    with Day({"a.txt": SONG, "b.txt": SONG, "c.txt": SONG}, setup="git switch -qc side; sed -i 's/verse 12/side 12/' b.txt; echo s > side.txt; git add .; git commit -qm Side; git switch -q main") as d:
        c = d.chat()
        t = d.ask(c, edit("a.txt", "verse 3\n", "agent 3\n"), run("sed -i 's/verse 5$/cmd 5/' c.txt; echo n > n.txt; git add -A; git commit -qm Agent")); time.sleep(T)
        d.run("git cherry-pick side; git checkout side -- a.txt"); d.replace("c.txt", "verse 9", "his 9"); time.sleep(T)
        want = d.snap(); want["c.txt"] = F(SONG.replace("verse 9", "his 9")); del want["n.txt"]
        d.back(c, t, want); return d
@scene
def no_reflog():
    with Day({"a.txt": SONG, "b.txt": SONG, "c.txt": SONG}, colleague=True, setup="git config core.logAllRefUpdates false; rm -rf .git/logs") as d:
        c = d.chat(); d.ben("sed -i 's/verse 12/Bens 12/' a.txt b.txt c.txt; echo b > ben.txt; git rm -q c.txt")
        t = d.ask(c, edit("a.txt", "verse 3\n", "agent 3\n"), run("git stash -q; git pull -q; git stash pop -q; echo n > n.txt")); time.sleep(T)
        want = d.snap(); want["a.txt"] = F(SONG.replace("verse 12", "Bens 12")); del want["n.txt"]; d.back(c, t, want); return d
@scene
def server_of_the_agent_runs_on():
    "the agent starts a server as a job; it writes uploads; he works for a while in his editor, over two turns"
    with Day({"a.txt": SONG, "b.txt": SONG, "app.db": bytes(100)}) as d:
        c = d.chat(); want = d.snap()
        t = d.ask(c, edit("a.txt", "verse 1\n", "agent 1\n"), call("CallDeferredTool", name="job_start", arguments={"title": "Server", "command": "while true; do printf r >> app.db; sleep 0.5; done", "wakeOnComplete": False}))
        time.sleep(2); d.replace("b.txt", "verse 7", "his 7"); d.write({"his.txt": "his\n"}); time.sleep(1)
        d.ask(c, edit("a.txt", "verse 12\n", "agent 12\n"), run("echo n > n.txt")); time.sleep(1); d.replace("a.txt", "verse 6", "his 6"); d.write({"his2.txt": "his\n"}); time.sleep(1)
        want["a.txt"] = F(SONG.replace("verse 6", "his 6")); want["b.txt"] = F(SONG.replace("verse 7", "his 7")); want["his.txt"] = want["his2.txt"] = F("his\n"); d.back(c, t, want); return d
@scene
def he_saves_while_tests_run():
    "no file of the command's; in a small project"
    with Day({"a.txt": SONG, "b.txt": SONG, "c.txt": SONG}) as d:
        c = d.chat(); want = d.snap()
        t = d.begin(c, edit("a.txt", "verse 1\n", "agent 1\n"), run(WAIT + "; echo ok > report"), edit("a.txt", "verse 12\n", "agent 12\n")); until(d.folder/"waits"); time.sleep(1)
        d.replace("b.txt", "verse 7", "his 7"); d.replace("a.txt", "verse 7", "his 7"); d.write({"his.txt": "his\n"}); d.run("mv c.txt moved.txt"); time.sleep(1); (d.folder/"waits").unlink(); d.window.end(t); time.sleep(T)
        for n in "ab": want[n+".txt"] = F(SONG.replace("verse 7", "his 7"))
        want["his.txt"] = F("his\n"); want["moved.txt"] = want.pop("c.txt"); d.back(c, t, want); return d
if __name__ == "__main__": main()
