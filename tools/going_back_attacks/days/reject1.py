from day import *
def one_edit(d):
    t = d.ask(d.A, *[edit("shop/orders.py", f"def order_{i}(x):", f"def order_{i}(x):  W@") for i in (1, 3, 6)])
    d.pause(); d.his("shop/orders.py", "def order_3("); d.pause()
    all = d.one("get_session_operations", sessionId=d.A, workspacePath=d.project); id = [o["operation_id"] for o in all]
    def rej(label, i):
        try: d.tell(d.one("reject_operation", sessionId=d.A, workspacePath=d.project, operationId=id[i])); d.say(label, "ok")
        except Refused as f: d.say(label, "REFUSED", str(f)[:300])
    rej("order_3, in whose line he has written", 1); rej("the later one, as told", 2); rej("order_3 again", 1); rej("order_1", 0)
    d.say([l for l in d.text("shop/orders.py").splitlines() if l.startswith("def")])
    files = d.one("get_session_files", sessionId=d.A, workspacePath=d.project); d.say("still up for review", files)
ACTS = [one_edit]
if __name__ == "__main__":
    import day; day.ACTS = ACTS; day.evening = lambda d: None
    live(int(sys.argv[1]), float(sys.argv[2]), sys.argv[3:])
