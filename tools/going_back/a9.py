from kit import *
import threading, random
from a3 import thinking, F
SCENES.clear()
T=0.8
BIG = {f"src/d{i//100}/f{i}.txt": f"line {i}\n" for i in range(25000)}
@scene
def huge_three_times():
    with Day(BIG | {f"{x}.txt": SONG for x in "abcdef"}) as d:
        c = d.chat(); n = []; want = d.snap(); old = d.answer
        d.tasks["task-1"] = [run("sed -i 's/verse 3$/cmd 3/' a.txt"), run("sed -i 's/verse 5$/cmd 5/' a.txt")]
        def answer(asked):
            r = old(asked)
            if asked.get("tools") and len(n) < 3:
                k = "bcd"[len(n)]; n.append(k); time.sleep(1); d.replace(k + ".txt", "verse 9", "his 9"); time.sleep(1.5)
            return r
        d.model.answer = answer; t = d.window.begin(c, "task-1"); d.window.end(t, patience=200); time.sleep(T)
        for k in n: want[k+".txt"] = F(SONG.replace("verse 9", "his 9"))
        d.back(c, t, want, undo=False); d.notes.append(f"(named) beside tools: {len(list((d.data/'turn_checkpoints').rglob('tool-*.json')))}"); return d
def saves_meanwhile(name, atomic):
    def play():
        with Day({f"s/{i}.txt": SONG for i in range(300)}) as d:
            c = d.chat(); t = d.ask(c, run("sed -i 's/verse 5$/cmd 5/' s/*.txt")); time.sleep(T)
            b = d.snap(); stop = threading.Event(); saved = []
            def he():
                order = list(range(300)); random.Random(7).shuffle(order)
                for i in order:
                    if stop.is_set(): return
                    p = d.project / f"s/{i}.txt"; text = p.read_text().replace("verse 9\n", f"his {i}\n")
                    if atomic: q = p.with_suffix(".tmp~"); q.write_text(text); q.rename(p)
                    else: p.write_text(text)
                    saved.append(i); time.sleep(0.02)
            th = threading.Thread(target=he); th.start()
            r = d.go_back(c, t); stop.set(); th.join(); time.sleep(.5)
            lost = [i for i in saved if f"his {i}\n" not in d.text(f"s/{i}.txt")]
            d.notes.append(f"(named) {len(saved)} saved, {len(lost)} of them gone back")
            u = d.go_back(c, r["undoSnapshotId"])
            gone = [i for i in saved if f"his {i}\n" not in d.text(f"s/{i}.txt")]
            d.expect(f"gone for good: {gone[:9]} of {len(gone)}", not gone)
            told = json.dumps(r); un = [i for i in lost if f"s/{i}.txt" not in r.get("perhapsYours", []) and "s" not in r.get("perhapsYours", []) and f"s/{i}.txt" not in r.get("unrestoredFiles", [])]
            d.expect(f"untold: {un[:9]} of {len(un)}", not un); return d
    play.__name__ = name; scene(play)
saves_meanwhile("saves_in_place", False); saves_meanwhile("saves_by_renaming", True)
@scene
def both_chats_run():
    with Day({f"{x}.txt": SONG for x in "abcd"}) as d:
        c, o = d.chat(), d.chat(); want = d.snap()
        t = d.begin(c, run("touch ../one; sed -i 's/verse 5$/one 5/' a.txt b.txt; while [ ! -e ../two ]; do sleep 0.1; done; sleep 1; echo one > one")); until(d.folder/"one")
        d.ask(o, run("sed -i 's/verse 9$/two 9/' b.txt c.txt; rm d.txt; echo two > two.txt; touch ../two; sleep 1"), edit("a.txt", "verse 12\n", "two 12\n")); d.window.end(t); time.sleep(T)
        want["a.txt"] = F(SONG.replace("verse 12", "two 12")); want["b.txt"] = want["c.txt"] = F(SONG.replace("verse 9", "two 9")); want["two.txt"] = F("two\n"); 
        d.back(c, t, want); return d
@scene
def project_moves():
    with Day({"a.txt": SONG, "b.txt": SONG}) as d:
        c = d.chat(); want = d.snap()
        t = d.ask(c, edit("a.txt", "verse 3\n", "agent 3\n"), run("sed -i 's/verse 5$/cmd 5/' b.txt; echo n > n.txt")); time.sleep(T)
        d.replace("b.txt", "verse 9", "his 9"); d.window.close(); d.window = d.open(); time.sleep(T); d.run("git add -A; git commit -qm All"); 
        want["b.txt"] = F(SONG.replace("verse 9", "his 9")); d.back(c, t, want); return d
if __name__ == "__main__": main()
