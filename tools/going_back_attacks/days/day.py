import sys; sys.path.insert(0, "/work/day3")
from kit import *
WAIT = "touch ../w; while [ -e ../w ]; do sleep 0.05; done"
def until(path, n=30000):
    for _ in range(n):
        if path.exists(): return
        time.sleep(0.01)
    raise TimeoutError(path)

def morning(d):
    d.colleague("ana", "sed -i '3s/$/  W/' README.md; echo 'W' >> settings.toml")
    d.git("git_pull"); d.git("git_get_status"); d.git("git_get_diff", d.two)
    d.A = d.chat("Discounts"); d.B = d.chat("Tidy up"); d.C = d.chat("Mails", d.two)
    d.his("notes.md", new="today "); d.his("results/table.csv", new="measured, ")

def discounts(d):
    """A feature by edits and a test run; he writes beside it, dislikes it."""
    d.his("shop/orders.py", "y = x + 2")
    t = d.ask(d.A, edit("shop/cart.py", "def cart_2(x):\n    y = x + 2\n", "def cart_2(x):  W@\n    y = x + 2\n"), write("shop/discounts.py", "def discount(x):  W@\n    return x\n"),
              run_("python3 -m unittest -q tests.test_cart 2>&1 | tail -3; echo 'from shop import discounts  W@' >> shop/__init__.py"))
    d.pause(); d.his("shop/cart.py", "def cart_5"); d.his("notes.md", new="discount is wrong "); d.his("shop/discounts.py", "return x"); d.pause()
    d.go_back("discounts disliked", d.A, t)

def formatter(d):
    """A formatter over all, a generator, and he writes while they run."""
    d.his("shop/mail.py", "def mail_4")
    t = d.begin(d.B, run_("python3 tools/fmt.py; mkdir -p docs; for f in cart orders mail; do echo \"$f W@\" > docs/$f.md; done; " + WAIT), run_("sed -i 's/<p>part 3<.p>/<p>part 3<\\/p> <!-- nice -->/' templates/index.html"))
    until(d.folder / "w"); d.pause(); d.his("templates/cart.html", "item 5"); d.his("shop/orders.py", "def order_5"); d.his("notes.md", new="while it formats "); d.pause(); (d.folder / "w").unlink()
    d.end(d.B, t); d.pause(); d.his("templates/index.html", "part 9"); d.pause()
    d.go_back("formatter disliked", d.B, t)

def pull_and_push(d):
    """An agent commits, pulls with rebase and pushes; colleagues rename and change. Afterwards he goes back and commits."""
    d.commit("Mine of the morning")
    d.colleague("ben", "git mv shop/prices.py shop/pricing.py; sed -i 's/^def price_3(x):/def price_3(x):  W/' shop/pricing.py; echo 'W' >> README.md")
    d.his("settings.toml", "key3"); d.his("shop/orders.py", "def order_3")
    t = d.ask(d.C, edit("shop/mail.py", "def mail_1(x):\n", "def mail_1(x):  W@\n"), write("shop/news.py", "NEWS = 1  W@\n"),
              run_("git add shop/mail.py shop/news.py; git commit -qm 'Newsletter'; git pull -q --rebase --autostash && git push -q; git status --short"),
              edit("shop/pricing.py", "def price_5(x):\n", "def price_5(x):  W@\n"))
    d.pause(); d.his("shop/pricing.py", "def price_1("); d.pause()
    d.go_back("pushed newsletter disliked", d.C, t)
    d.commit("Without the newsletter"); check_server(d, "after the newsletter")

def conflict(d):
    """A colleague changes the same line; the agent's pull ends in a conflict; he settles it by hand."""
    t0 = d.ask(d.A, edit("settings.toml", "key7 = 7", "key7 = 7  W@"), run_("sed -i 's/^key9 = 9$/key9 = 9  W@/' settings.toml"))
    d.pause(); d.commit("Keys", push=False)
    d.his("README.md", "Line 8 "); d.commit("Manual", push=False)
    d.colleague("ana", "sed -i 's/^Line 8 of.*/Line 8 of the manual  W/' README.md; echo 'W' > HELP.md; sed -i '2s/$/  W/' templates/cart.html")
    d.his("notes.md", new="before the conflict ")
    t = d.ask(d.A, run_("git pull --no-rebase; git status --short"), write("shop/limits.py", "LIMIT = 3  W@\n"))
    text = d.text("README.md")
    if "<<<<<<<" in text:
        d.say("   he settles the conflict"); d.put("README.md", re.sub(r"<{7}.*\n(.*)  (# jo-\d+)\n={7}\n.*(# ana-\d+)\n>{7}.*\n", r"\1  \2  \3\n", text))
        d.git("git_add_files", files=["README.md"]); d.git("git_commit", message="Merge"); d.git("git_push")
    else: d.say("   no conflict?")
    d.pause(); d.his("HELP.md", new="mine "); d.pause()
    d.go_back("after a settled conflict, back before it", d.A, t0)
    d.commit("After the conflict"); check_server(d, "after the conflict")

def migration(d):
    """Commands that write over what git ignores and over his uncommitted notes."""
    d.his("results/table.csv", new="again, ")
    t = d.ask(d.B, run_("python3 - <<'E'\nimport pathlib\np = pathlib.Path('results/table.csv'); p.write_text('id,value\\n1,W@\\n')\nn = pathlib.Path('notes.md'); n.write_text('Generated W@\\n')\nE\nmkdir -p migrations; echo 'create W@' > migrations/001.sql; sqlite3 x.sqlite 'create table a(b)' 2>/dev/null || echo x > x.sqlite"),
              delete("templates/cart.html"), run_("mv templates/index.html templates/home.html"))
    d.pause(); d.his("templates/home.html", "part 12"); d.his("migrations/001.sql", new="-- "); d.pause()
    d.go_back("migration disliked", d.B, t)

def jobs(d):
    """His own program writes results all the time, an agent's job as well; another chat works."""
    me = subprocess.Popen(["bash", "-c", "for i in $(seq 400); do echo \"live $i\" >> results/live.csv; echo \"tick $i\" >> live.txt; sleep 0.1; done"], cwd=d.project)
    d.jobs_started.append(me)
    x = d.ask(d.C, call("CallDeferredTool", name="job_start", arguments={"title": "Server", "command": "exec python3 -m http.server 0", "wakeOnComplete": False}))
    o = d.begin(d.A, edit("shop/cart.py", "def cart_6(x):\n", "def cart_6(x):  W@\n"), run_("sed -i 's/^def order_6(x):/def order_6(x):  W@/' shop/orders.py; sleep 2"))
    t = d.ask(d.B, run_("sed -i 's/^def order_1(x):/def order_1(x):  W@/' shop/orders.py; echo 'W@' > shop/extra.py"), edit("shop/mail.py", "def mail_6(x):\n", "def mail_6(x):  W@\n"))
    d.end(d.A, o); d.pause()
    d.go_back("beside jobs", d.B, t, undo=False)
    d.say("   live.txt is there:", d.text("live.txt") and len(d.text("live.txt").splitlines()), "results/live.csv:", d.text("results/live.csv") and len(d.text("results/live.csv").splitlines()))
    a = d.text("live.txt").splitlines() if d.text("live.txt") else []
    if a != [f"tick {i}" for i in range(1, len(a) + 1)]: d.fault("live.txt has lost lines of his own program", a[:3], len(a))
    me.kill(); me.wait()

def rejects(d):
    """Single edits, a file, all."""
    t = d.ask(d.B, edit("shop/mail.py", "def mail_2(x):\n", "def mail_2(x):  W@\n"), edit("shop/mail.py", "def mail_5(x):\n", "def mail_5(x):  W@\n"),
              edit("templates/cart.html", "<li>item 4</li>\n", "<li>item 4</li> <!-- no -->  W@\n"), write("shop/banner.py", "B = 1  W@\n"), edit("README.md", "Line 12 of the manual\n", "Line 12 of the manual  W@\n"),
              run_("sed -i 's/^Line 14 of the manual$/Line 14 of the manual  W@/' README.md"))
    d.pause(); d.his("shop/mail.py", "def mail_3"); d.his("README.md", "Line 6 "); d.his("shop/banner.py", new="C = 2 "); d.pause()
    ops = [o for o in d.one("get_session_operations", sessionId=d.B, workspacePath=d.project)]
    ops = ops if isinstance(ops, list) else ops
    mine = [o for o in ops if "mail.py" in json.dumps(o)]
    who = d.turn_words[t]; w = sorted(w for w in d.words(d.snap()) if w.startswith(who + "-"))
    d.say("   operations", len(ops), "words", w)
    if mine:
        id = mine[-1].get("operationId") or mine[-1].get("operation_id"); text = d.text("shop/mail.py")
        last = re.search(r"def mail_5\(x\):\s+# (\S+)", text)[1]
        d.reject("one edit", d.B, [t], "reject_operation", only={last}, undo=False, operationId=id)
    d.reject("one file", d.B, [t], "reject_file", only=set(re.findall(who + r"-\d+", d.text("templates/cart.html"))), undo=True, filePath=str(d.project / "templates/cart.html"))
    d.colleague("ben", "sed -i 's/^def mail_4(x):.*/&  W/' shop/mail.py; git mv README.md MANUAL.md; echo 'W' >> MANUAL.md")
    d.run("git pull -q --rebase --autostash || true")
    d.say("   after his pull:", d.run("git status --short").replace("\n", "; "))
    d.reject("Reject all after a pull that renames", d.B, [t], "rollback_session", undo=True)
    d.reject("Reject all once more", d.B, [t], "rollback_session")

def check_server(d, label):
    d.run("git -C ../ben pull -q --rebase; git -C ../ana pull -q --rebase")
    there = "".join(p.read_text(errors="replace") for p in (d.folder / "ben").rglob("*") if p.is_file() and ".git" not in p.parts)
    for who in ("ben", "ana"):
        all = set(re.findall(rf"# ({who}-\d+)", d.run("git log -p --all --no-color")))
        lost = sorted(w for w in all if f"# {w}" not in there and w not in d.forgotten)
        if lost: d.fault(f"{label}: on the server is gone what {who} wrote: {lost}")

def evening(d):
    d.go = None
    t1 = d.ask(d.C, run_("git add -A; git commit -qm 'All of today'; git pull -q --rebase; git push -q; git log --oneline | head -3"))
    d.pause(); d.his("notes.md", new="evening ")
    d.go_back("he takes back the commit of all", d.C, t1)
    d.commit("Evening"); check_server(d, "evening")
    if d.chats[d.A][2]: d.go_back("the whole of a chat", d.A, d.chats[d.A][2][0])
    if d.chats[d.B][2]: d.go_back("the whole of B", d.B, d.chats[d.B][2][0])
    if d.chats[d.C][2]: d.go_back("the whole of C", d.C, d.chats[d.C][2][0])
    d.commit("Night"); check_server(d, "night")

ACTS = [discounts, formatter, pull_and_push, conflict, migration, jobs, rejects]
def live(seed, pause, only=None):
    with Day(seed, pause) as d:
        d.jobs_started = []
        acts = ACTS[:]
        if seed > 1: d.random.shuffle(acts)
        if only: acts = [a for a in acts if a.__name__ in only]
        for act in [morning, *acts, *([] if only else [evening])]:
            d.say("#", act.__name__)
            try: act(d)
            except Exception: d.fault("BROKE", traceback.format_exc()[-1500:])
        for p in d.jobs_started: p.kill()
        err = (d.folder / "stderr.log").read_text()
        d.say("stderr:", [l for l in err.splitlines() if "models" not in l][-5:])
        d.say("bad:", d.bad)
if __name__ == "__main__":
    live(int(sys.argv[1]), float(sys.argv[2]), sys.argv[3:])
