from kit import *
from a3 import thinking, F
SCENES.clear()
T=1.0
BIG = {f"src/d{i//100}/f{i}.txt": f"line {i}\nx = {i}\n" for i in range(6000)}
@scene
def big_think():
    with Day(BIG | {"a.txt": SONG, "b.txt": SONG, "c.txt": SONG}) as d:
        c = d.chat(); want = d.snap()
        def he(): d.replace("a.txt", "verse 9", "his 9"); d.write({"his.txt": "his\n"}); d.replace("c.txt", "verse 2", "his 2")
        t = thinking(d, c, [run("sed -i 's/verse 3$/cmd 3/' a.txt b.txt"), None, run("echo n > n.txt; sed -i 's/verse 5$/cmd 5/' a.txt b.txt")], he)
        time.sleep(T)
        want["a.txt"] = F(SONG.replace("verse 9", "his 9")); want["c.txt"] = F(SONG.replace("verse 2", "his 2")); want["his.txt"] = F("his\n")
        d.back(c, t, want)
        d.notes.append(f"in-turns: {len(list((d.data/'turn_checkpoints').rglob('tool-*.json')))}")
        return d
@scene
def big_formatter():
    with Day(BIG) as d:
        c = d.chat()
        d.write({"src/d3/f301.txt": "his own\n", "src/d4/new.txt": "his new\n"})
        time.sleep(T); want = d.snap()
        t = d.ask(c, run("find src -name '*.txt' | xargs sed -i 's/ = /=/'"))
        time.sleep(T)
        d.write({"src/d5/f501.txt": d.text("src/d5/f501.txt") + "his end\n", "src/d5/mine.txt": "his\n"}); time.sleep(T)
        want["src/d5/f501.txt"] = F("line 501\nx = 501\nhis end\n"); want["src/d5/mine.txt"] = F("his\n")
        d.back(c, t, want); return d
main()
