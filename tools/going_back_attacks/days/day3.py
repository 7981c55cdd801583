from day import *
def again(d, label, chat, turn):
    before = d.snap()
    try:
        u = d.chats[chat][0]("rewind_session_to_turn", sessionId=chat, workspacePath=d.project, targetTurnId=turn, workspaceScope="conversationAndWorkspace"); d.tell(u)
        d.judge(label, before, before, [], u)
        return u
    except Refused as fault: d.say("   again REFUSED", str(fault)[:500])

def server_beside(d):
    """An agent has started the shop's server in the background; the day goes on for hours, then he goes back to before that."""
    t = d.ask(d.C, call("CallDeferredTool", name="job_start", arguments={"title": "Server", "command": "exec python3 -m http.server 0", "wakeOnComplete": False}))
    d.pause(); d.his("shop/mail.py", "def mail_1("); d.his("notes.md", new="server runs "); d.put("mine.txt", f"mine {d.word('jo')}\n"); d.pause()
    d.colleague("ben", "sed -i 's/^def cart_1(x):/&  W/' shop/cart.py; git mv README.md MANUAL.md"); d.git("git_pull"); d.pause()
    a = d.ask(d.A, edit("shop/orders.py", "def order_1(x):\n", "def order_1(x):  W@\n")); d.pause(); d.his("shop/mail.py", "def mail_2("); d.pause()
    d.go_back("before the server", d.C, t, undo=False)
    d.say("   he does as told: goes back to this message again")
    again(d, "again", d.C, t)

def own_program(d):
    """His own program writes a log of results while an agent's command runs."""
    me = subprocess.Popen(["bash", "-c", "for i in $(seq 600); do echo \"tick $i\" >> live.txt; sleep 0.1; done"], cwd=d.project); d.jobs_started.append(me); time.sleep(1)
    t = d.ask(d.B, edit("shop/mail.py", "def mail_6(x):\n", "def mail_6(x):  W@\n"), run_("sed -i 's/^def order_6(x):/&  W@/' shop/orders.py; echo 'W@' > shop/extra.py; sleep 1"))
    d.pause(); me.kill(); me.wait(); n = len(d.text("live.txt").splitlines())
    d.go_back("beside his own program", d.B, t, undo=False)
    d.say("   live.txt", n, "->", d.text("live.txt") and len(d.text("live.txt").splitlines()))
    again(d, "again", d.B, t); d.say("   live.txt", n, "->", d.text("live.txt") and len(d.text("live.txt").splitlines()))

def two_commands(d):
    """Two chats run commands at the same time, in different files; a long test run is in the other."""
    o = d.begin(d.A, run_("sleep 6; echo 'W@' > shop/tested.py"))
    t = d.ask(d.B, run_("sed -i 's/^def order_4(x):/&  W@/' shop/orders.py; echo 'W@' > shop/b.py"), run_("sed -i 's/^def order_5(x):/&  W@/' shop/orders.py"))
    d.end(d.A, o); d.pause()
    d.go_back("beside another's long test run", d.B, t, undo=False); again(d, "again", d.B, t)

ACTS = [server_beside, own_program, two_commands]
if __name__ == "__main__":
    import day; day.ACTS = ACTS; day.evening = lambda d: None
    live(int(sys.argv[1]), float(sys.argv[2]), sys.argv[3:])
