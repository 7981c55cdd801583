from kit import *
T = .6
def note(d, *a): d.notes.append("(named) " + " ".join(map(str, a)))
def moved_and_anew(anew, cmd_last):
    with Day({"c.txt": SONG, "a.txt": SONG}) as d:
        c = d.chat()
        t = d.ask(c, run("mkdir sub; mv c.txt sub/c.txt")); d.ask(c, run(anew)); time.sleep(T)
        d.write({"c.txt": d.text("c.txt") + "his line\n"}); time.sleep(T)
        d.ask(c, run("sed -i '1a agent' c.txt") if cmd_last else edit("c.txt", "his line\n", "his line\nagent\n")); time.sleep(T)
        b = d.snap(); done = try_back(d, c, t); note(d, json.dumps(done)[:700]); note(d, repr(d.text("c.txt")), sorted(d.snap()))
        if "his line" not in (d.text("c.txt") or ""):
            d.faults.append("his line has gone from c.txt; " + ("named" if "c.txt" in [*done.get("unrestoredFiles", []), *done.get("perhapsYours", [])] else "UNTOLD"))
        if done.get("undoSnapshotId"): d.go_back(c, done["undoSnapshotId"]); d.compare(b, d.snap(), {}, "undo")
        return d
@scene
def moved_checkout_edit(): return moved_and_anew("git checkout -q c.txt", False)
@scene
def moved_checkout_sed(): return moved_and_anew("git checkout -q c.txt", True)
@scene
def moved_stub_edit(): return moved_and_anew("echo 'see sub/c.txt' > c.txt", False)
@scene
def moved_stub_sed(): return moved_and_anew("echo 'see sub/c.txt' > c.txt", True)
if __name__ == "__main__": main()
