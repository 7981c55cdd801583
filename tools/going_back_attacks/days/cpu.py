"""How much work going back is, on a busy machine: the processor time of the daemon and what it has started."""
from day import *
def cpu(w):
    import subprocess
    pid = w.process.pid
    f = open(f"/proc/{pid}/stat").read().rsplit(")", 1)[1].split(); return sum(int(x) for x in f[11:15]) / 100
def measure(d):
    for i in range(2000): d.put(f"lib/{i % 40}/m{i}.py", f"x = {i}\n" * 30)
    d.commit("Library"); 
    turns = []
    for i in range(8):
        turns.append(d.ask(d.B, edit("shop/cart.py", f"def cart_{i % 6 + 1}(x):", f"def cart_{i % 6 + 1}(x):  W@"), run_(f"sed -i 's/^x = .*/& + {i}/' lib/{i}/*.py"), run_(f"echo 'W@' >> docs.txt")))
        if i in (3, 6): d.colleague("ana", "echo 'W' >> ana.txt"); d.run("git add -A; git commit -qm Four; git pull -q --rebase")
        d.his("notes.md", new=f"mine {i} ")
    d.pause()
    for n in (7, 4, 0):
        a, b = cpu(d.one), time.monotonic(); d.one("rewind_session_to_turn", sessionId=d.B, workspacePath=d.project, targetTurnId=turns[n], workspaceScope="conversationAndWorkspace")
        d.say(f"CPU to turn {n}: {cpu(d.one) - a:.2f} s of work, {time.monotonic() - b:.1f} s")
ACTS = [measure]
if __name__ == "__main__":
    import day; day.ACTS = ACTS; day.evening = lambda d: None
    live(int(sys.argv[1]), float(sys.argv[2]), sys.argv[3:])
