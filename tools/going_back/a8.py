from kit import *
from a3 import thinking, F
SCENES.clear()
T=0.8
def follow(d, done):
    "does what the answer advises, line by line"
    for why in done.get("unrestoredReasons", {}).values():
        for line in re.findall(r'"(git [^"]*)"', why):
            r = subprocess.run(["bash", "-c", line], cwd=d.project, env={"PATH": os.environ["PATH"], "HOME": str(d.home)}, text=True, stdout=subprocess.PIPE, stderr=subprocess.STDOUT)
            d.notes.append(f"(named) advice: {line}: {r.returncode} {r.stdout[:200]!r}")
@scene
def advice_after_agent_committed_his_work():
    with Day({"a.txt": SONG, "b.txt": SONG, "c.txt": SONG}) as d:
        c = d.chat(); d.write({"his.txt": "his\n"}); d.replace("c.txt", "verse 9", "his 9"); time.sleep(T); want = d.snap()
        t = d.ask(c, edit("a.txt", "verse 3\n", "agent 3\n"), run("git add -A; git commit -qm Feature")); time.sleep(T)
        done = d.go_back(c, t); d.compare(want, d.snap(), done, "back"); follow(d, done); d.compare(want, d.snap(), {}, "after advice"); return d
@scene
def advice_after_amend():
    with Day({"a.txt": SONG, "b.txt": SONG, "c.txt": SONG}) as d:
        c = d.chat(); d.write({"his.txt": "his\n"}); d.replace("c.txt", "verse 9", "his 9"); time.sleep(T); want = d.snap()
        t = d.ask(c, edit("a.txt", "verse 3\n", "agent 3\n"), run("git add -A; git commit -q --amend -m Feature")); time.sleep(T)
        done = d.go_back(c, t); d.compare(want, d.snap(), done, "back"); follow(d, done); d.compare(want, d.snap(), {}, "after advice"); return d
@scene
def advice_after_pull():
    with Day({"a.txt": SONG, "b.txt": SONG, "c.txt": SONG}, colleague=True) as d:
        c = d.chat(); d.write({"his.txt": "his\n"}); d.replace("c.txt", "verse 9", "his 9"); time.sleep(T); want = d.snap()
        d.ben("sed -i 's/verse 12/Bens 12/' b.txt")
        t = d.ask(c, edit("a.txt", "verse 3\n", "agent 3\n"), run("git add -A; git commit -qm Feature; git pull -q --rebase; git push -q")); time.sleep(T)
        d.write({"his.txt": "his\nmore\n"}); time.sleep(T)
        done = d.go_back(c, t); want["his.txt"] = F("his\nmore\n"); want["b.txt"] = F(d.text("b.txt")); d.compare(want, d.snap(), done, "back"); follow(d, done)
        d.expect("his lines after advice", "his 9" in d.text("c.txt") and "more" in (d.text("his.txt") or "")); return d
@scene
def he_resets_by_hand():
    with Day({"a.txt": SONG, "b.txt": SONG, "c.txt": SONG}) as d:
        c = d.chat(); d.write({"his.txt": "his\n"}); d.replace("b.txt", "verse 9", "his 9"); time.sleep(T); want = d.snap()
        t = d.ask(c, edit("a.txt", "verse 3\n", "agent 3\n"), run("sed -i 's/verse 5$/cmd 5/' b.txt; git add -A; git commit -qm Feature")); time.sleep(T)
        d.run("git reset -q HEAD~1"); d.replace("a.txt", "verse 9", "his 9"); time.sleep(T); want["a.txt"] = F(SONG.replace("verse 9", "his 9"))
        d.back(c, t, want); return d
BIG = {f"src/d{i//100}/f{i}.txt": f"line {i}\nx = {i}\n" for i in range(6000)}
@scene
def big_three_times():
    with Day(BIG | {f"{x}.txt": SONG for x in "abcdef"}) as d:
        c = d.chat(); n = []; want = d.snap(); old = d.answer
        d.tasks["task-1"] = [run("sed -i 's/verse 3$/cmd 3/' a.txt"), run("sed -i 's/verse 5$/cmd 5/' a.txt")]
        def answer(asked):
            r = old(asked)
            if asked.get("tools") and len(n) < 3:
                k = "bcd"[len(n)]; n.append(k); time.sleep(1); d.replace(k + ".txt", "verse 9", "his 9"); time.sleep(1.5)
            return r
        d.model.answer = answer; t = d.window.begin(c, "task-1"); d.window.end(t, patience=200); d.notes.append(f"(named) {n}"); time.sleep(T)
        for k in n: want[k+".txt"] = F(SONG.replace("verse 9", "his 9"))
        d.back(c, t, want, undo=False); return d
if __name__ == "__main__": main()
