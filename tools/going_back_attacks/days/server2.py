from day import *
def server_all_day(d):
    d.ask(d.C, call("CallDeferredTool", name="job_start", arguments={"title": "Server", "command": "exec python3 -m http.server 0", "wakeOnComplete": False})); time.sleep(3)
    d.his("notes.md", new="he writes while the server runs "); time.sleep(3)
    t = d.ask(d.B, run_("sed -i 's/^def order_1(x):/def order_1(x):  W@/' shop/orders.py; echo 'W@' > shop/extra.py; python3 tools/fmt.py"), edit("shop/mail.py", "def mail_6(x):\n", "def mail_6(x):  W@\n"))
    time.sleep(3); d.go_back("beside a server, he has written before", d.B, t, undo=False)
    t = d.ask(d.A, run_("sed -i 's/^def price_2(x):/&  W@/' shop/prices.py; echo 'W@' > shop/extra3.py; sleep 1"))
    time.sleep(2); d.his("notes.md", new="and after "); d.his("shop/cart.py", "def cart_1("); time.sleep(2); d.go_back("beside a server, he has written since", d.A, t, undo=False)
def tests_of_another(d):
    """Another chat's long command that only reads, such as a test run, and he writes meanwhile."""
    o = d.begin(d.C, run_("sleep 12; true"))
    time.sleep(1); d.his("notes.md", new="during tests "); time.sleep(1)
    t = d.ask(d.A, run_("sed -i 's/^def cart_5(x):/&  W@/' shop/cart.py; echo 'W@' > shop/extra4.py; sleep 1")); d.end(d.C, o); time.sleep(2)
    d.go_back("beside another's test run", d.A, t, undo=False)
ACTS = [server_all_day, tests_of_another]
if __name__ == "__main__":
    import day; day.ACTS = ACTS; day.evening = lambda d: None
    live(int(sys.argv[1]), float(sys.argv[2]), sys.argv[3:])
