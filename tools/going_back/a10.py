from kit import *
from a3 import F
SCENES.clear()
T=0.8
def over(name, after, *more):
    def play():
        with Day({"a.txt": SONG, "b.txt": SONG, "gen.py": "import pathlib\nfor n in ('notes.md','b.txt'): pathlib.Path(n).write_text('generated\\n')\n"}, colleague=True) as d:
            c = d.chat(); d.write({"notes.md": "his notes\n" * 5}); d.replace("b.txt", "verse 9", "his 9"); time.sleep(T); want = d.snap()
            d.ben("sed -i 's/verse 12/Bens 12/' a.txt; echo b > ben.txt")
            t = d.ask(c, run("python3 gen.py"), *more); time.sleep(T); d.run(after); time.sleep(T)
            want["a.txt"] = F(SONG.replace("verse 12", "Bens 12")); want["ben.txt"] = F("b\n")
            d.back(c, t, want, undo=False); return d
    play.__name__ = name; scene(play)
over("overwritten_then_he_pulls", "git pull -q")
over("overwritten_then_agent_pulls", "true", run("git pull -q"))
over("overwritten_then_no_pull", "git pull -q --rebase --autostash")
if __name__ == "__main__": main()
