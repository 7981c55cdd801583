from kit import *
from a3 import F
SCENES.clear()
T=0.6
@scene
def reject_refused():
    with Day({"a.txt": SONG, "b.txt": SONG}) as d:
        c = d.chat(); d.ask(c, edit("a.txt", "verse 3\n", "agent 3\n"), delete("b.txt")); time.sleep(T); d.write({"b.txt": "his new b\n"}); time.sleep(T)
        i = d.window.send("rollback_session", sessionId=c, workspacePath=d.project)
        with d.window.heard: d.window.heard.wait_for(lambda: i in d.window.answers, 60); f = d.window.answers.pop(i)
        d.notes.append("(named) " + json.dumps(f)); d.notes.append(f"(named) a taken back: {'agent 3' not in d.text('a.txt')}, b: {d.text('b.txt')!r}, undos: {[p.name for p in (d.data/'undo').rglob('*')][:5]}"); return d
@scene
def secret_mode():
    with Day({"a.txt": SONG}) as d:
        c = d.chat(); d.write({"key.txt": "KEY=1\n", "k2.txt": "KEY=1\n"}); d.run("chmod 600 key.txt k2.txt"); time.sleep(T); want = d.snap()
        t = d.ask(c, delete("key.txt"), run("rm k2.txt"), write("key.txt", "agent\n")); time.sleep(T); d.back(c, t, want, undo=False); return d
if __name__ == "__main__": main()
