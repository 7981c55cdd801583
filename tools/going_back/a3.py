from kit import *
T = 1.0
F = lambda s, m="0o644": (m, s.encode() if isinstance(s, str) else s)
def thinking(d, c, steps, he):
    "steps, with a moment in which the model thinks and he works, where he stands"
    d.tasks["task-1"] = steps; old = d.answer; done = []
    def answer(asked):
        r = old(asked)
        if r is None:
            if not done: done.append(1); time.sleep(1.5); he(); time.sleep(1.5)
            return run("true")
        return r
    d.model.answer = answer
    t = d.window.begin(c, "task-1"); d.window.end(t, patience=120); assert done
    return t
def think(n):
    def play():
        with Day({f"s/{i}.txt": f"{i}\n" for i in range(5)} | {"a.txt": SONG, "b.txt": SONG, "c.txt": SONG}) as d:
            c = d.chat(); want = d.snap()
            def he(): d.replace("a.txt", "verse 9", "his 9"); d.write({"his.txt": "his\n"}); d.replace("c.txt", "verse 2", "his 2")
            t = thinking(d, c, [run("sed -i 's/verse 3$/cmd 3/' a.txt b.txt"), None, run("echo n > n.txt; sed -i 's/verse 5$/cmd 5/' a.txt b.txt")], he)
            time.sleep(T)
            want["a.txt"] = F(SONG.replace("verse 9", "his 9")); want["c.txt"] = F(SONG.replace("verse 2", "his 2")); want["his.txt"] = F("his\n")
            d.back(c, t, want, undo=False)
            for p in (d.data/"turn_checkpoints").rglob("*.json"):
                d.notes.append(str(p.relative_to(d.data)) + " " + str(p.stat().st_size))
            return d
    play.__name__ = f"think{n}"; scene(play)
for n in range(3): think(n)
if __name__ == "__main__": main()
