from kit import *
from a3 import F
SCENES.clear()
T=0.8
def over(name, after, back_first=True):
    def play():
        with Day({"a.txt": SONG, "b.txt": SONG, "gen.py": "import pathlib\nfor n in ('notes.md','b.txt'): pathlib.Path(n).write_text('generated\\n')\n"}, colleague=True) as d:
            c = d.chat(); d.write({"notes.md": "his notes\n" * 5}); time.sleep(T); want = d.snap()
            t = d.ask(c, run("python3 gen.py")); time.sleep(T); d.run(after); time.sleep(T)
            r = d.go_back(c, t); d.expect("notes gone", "his notes" in d.text("notes.md"))
            if r.get("undoSnapshotId"): d.go_back(c, r["undoSnapshotId"]); d.expect("undo: notes gone", "his notes" in d.text("notes.md"))
            try: d.go_back(c, t); d.expect("back again: notes gone", "his notes" in d.text("notes.md"))
            except Refused as e: d.notes.append("(named) back again: " + str(e))
            return d
    play.__name__ = name; scene(play)
over("merges_his_branch", "git switch -qc side; echo s > side.txt; git add side.txt; git commit -qm S; git switch -q main; git merge -q side")
over("unstages_last_commit", "git commit -qm Wip --allow-empty; git reset -q --soft HEAD~1")
if __name__ == "__main__": main()
