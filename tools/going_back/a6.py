from kit import *
from a3 import thinking, F
SCENES.clear()
T=0.8
def lost(name, *steps):
    def play():
        with Day({"a.txt": SONG, "b.txt": SONG, "c.txt": SONG}, colleague=True) as d:
            c = d.chat(); d.replace("b.txt", "verse 9", "his 9"); d.replace("a.txt", "verse 9", "his 9"); d.write({"his.txt": "h\n"}); time.sleep(T)
            d.ben("sed -i 's/verse 12/Bens 12/' a.txt c.txt; echo b > ben.txt"); want = d.snap()
            t = d.ask(c, *steps); time.sleep(T)
            done = d.go_back(c, t)
            for n in "ab": d.expect(f"{n}.txt lacks his 9", "his 9" in d.text(n + ".txt") or "his 9" in (d.text(n+".txt.mine") or ""))
            d.expect("his.txt", d.text("his.txt") == "h\n")
            d.notes.append("stays: " + str([n for n in "ab" if "his 9" not in d.text(n+".txt")]))
            if d.faults: d.notes.append("in its data: " + d.run(f"grep -rl 'his 9' {d.data} | head -5; git stash list; true"))
            return d
    play.__name__ = name; scene(play)
lost("one_command", run("git reset -q --hard; git pull -q; sed -i 's/verse 2$/line 2/' *.txt"))
lost("then_formatter", run("git checkout -q .; git pull -q"), run("sed -i 's/verse 2$/line 2/' *.txt"))
lost("then_edit", run("git reset -q --hard origin/main; git pull -q"), edit("b.txt", "verse 2\n", "agent 2\n"), edit("a.txt", "verse 2\n", "agent 2\n"))
lost("stash_dropped", run("git stash -q; git pull -q; git stash drop -q"), run("sed -i 's/verse 2$/line 2/' *.txt"))
lost("commits_after", run("git checkout -q .; git pull -q; sed -i 's/verse 2$/line 2/' *.txt; git commit -qam Format; git push -q"))
lost("writes_then_pulls", run("cp c.txt b.txt; cp c.txt a.txt"), run("git stash -q; git pull -q; git stash drop"))
if __name__ == "__main__": main()
