from day import *
def server_all_day(d):
    """Chat C runs the shop's server as a background job, all day. Chat B changes files by commands; he dislikes it."""
    d.ask(d.C, call("CallDeferredTool", name="job_start", arguments={"title": "Server", "command": "exec python3 -m http.server 0", "wakeOnComplete": False})); time.sleep(5)
    t = d.ask(d.B, run_("sed -i 's/^def order_1(x):/def order_1(x):  W@/' shop/orders.py; echo 'W@' > shop/extra.py; python3 tools/fmt.py"), edit("shop/mail.py", "def mail_6(x):\n", "def mail_6(x):  W@\n"))
    time.sleep(3); d.go_back("beside a server", d.B, t, undo=False)
def server_by_him(d):
    """The same with his own server in a terminal."""
    me = subprocess.Popen(["python3", "-m", "http.server", "0"], cwd=d.project, stderr=subprocess.DEVNULL, stdout=subprocess.DEVNULL); d.jobs_started.append(me)
    t = d.ask(d.A, run_("sed -i 's/^def order_2(x):/def order_2(x):  W@/' shop/orders.py; echo 'W@' > shop/extra2.py")); time.sleep(3)
    d.go_back("beside his own server", d.A, t, undo=False)
ACTS = [server_by_him, server_all_day]
if __name__ == "__main__":
    import day; day.ACTS = ACTS; day.evening = lambda d: None
    live(int(sys.argv[1]), float(sys.argv[2]), sys.argv[3:])
