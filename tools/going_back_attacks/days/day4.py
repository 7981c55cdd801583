from day import *
SETTLE = "python3 - <<'E'\nimport re, subprocess\nfor f in subprocess.run(['git','diff','--name-only','--diff-filter=U'],capture_output=True,text=True).stdout.split():\n    t = open(f).read(); open(f,'w').write(re.sub(r'^(<{7}.*|={7}|>{7}.*)\\n', '', t, flags=re.M))\nE\n"

def agent_settles(d):
    """The agent commits, pulls with rebase into a conflict and settles that itself, pushes. He had uncommitted lines meanwhile, and goes back."""
    d.his("shop/mail.py", "def mail_6("); d.his("notes.md", new="before the rebase "); d.pause()
    d.colleague("ben", "sed -i 's/^key6 = 6$/key6 = 66  W/' settings.toml; sed -i 's/^def order_2(x):/&  W/' shop/orders.py")
    t = d.ask(d.A, edit("settings.toml", "key6 = 6\n", "key6 = 60  W@\n"), edit("shop/orders.py", "def order_5(x):\n", "def order_5(x):  W@\n"),
              run_("git add settings.toml shop/orders.py; git commit -qm Six; git pull --rebase --autostash -q; " + SETTLE + "git add settings.toml; GIT_EDITOR=true git rebase --continue 2>&1 | tail -1; git push -q; git status --short; git log --oneline | head -3; git stash list"))
    d.pause(); d.his("shop/orders.py", "def order_1("); d.pause()
    d.go_back("the agent has settled a conflict", d.A, t)
    d.commit("Without six"); check_server(d, "after six")

def in_the_middle(d):
    """Six messages; he goes back to the third; between them he wrote, committed, pulled."""
    turns = []
    for i in range(1, 7):
        turns.append(d.ask(d.B, edit("shop/cart.py", f"def cart_{i}(x):", f"def cart_{i}(x):  W@"), run_(f"echo 'W@' >> docs.txt; sed -i 's/^key{i} = .*/&  W@/' settings.toml")))
        d.pause(); d.his("docs.txt", new=f"mine {i} ")
        if i == 2: d.commit("Two")
        if i == 4: d.colleague("ana", "sed -i 's/^def price_2(x):/&  W/' shop/prices.py; echo 'W' >> docs.txt"); d.run("git add -A; git commit -qm Four; git pull -q --no-rebase || true"); d.say("   status", d.run("git status --short").replace("\n", "; "))
        if d.run("git diff --name-only --diff-filter=U").strip():
            d.run(SETTLE + "git add -A; git commit -qm Merged"); d.say("   he has settled docs.txt")
        d.pause()
    d.go_back("to the third message", d.B, turns[2]); d.go_back("and to the first", d.B, turns[0])
    d.commit("Carts"); check_server(d, "after the carts")

def amend(d):
    """He commits, the agent amends and squashes his last commits and pushes; he dislikes it."""
    d.his("README.md", "Line 2 "); d.commit("Mine 1", push=False); d.his("README.md", "Line 5 "); d.commit("Mine 2", push=False); d.his("README.md", "Line 9 "); d.pause()
    t = d.ask(d.C, edit("README.md", "Line 11 of the manual\n", "Line 11 of the manual  W@\n"), run_("git reset -q --soft HEAD~2; echo 'W@' > CHANGES.md; git add -A; git commit -qm 'All in one'; git push -q; git log --oneline | head -4"))
    d.pause(); d.his("README.md", "Line 14 "); d.pause()
    d.go_back("squashed", d.C, t)
    d.say("   ", d.run("git status --short; git log --oneline | head -4").replace("\n", "; "))
    d.commit("Not squashed"); check_server(d, "after the squash")

def odd_names(d):
    d.put("Übersicht Mai.txt", f"ä {d.word('jo')}\r\nzwei\r\n"); d.put("bin/run it.sh", f"#!/bin/sh\necho {d.word('jo')}\n"); os.chmod(d.project / "bin/run it.sh", 0o755); d.pause()
    t = d.ask(d.A, edit("Übersicht Mai.txt", "zwei", "drei W@"), run_("mkdir -p 'neuer Ordner'; mv 'bin/run it.sh' 'neuer Ordner/run.sh'; chmod -x 'neuer Ordner/run.sh'; echo 'W@' >> 'neuer Ordner/run.sh'"))
    d.pause(); d.go_back("odd names", d.A, t)
    d.say("   mode", oct(os.stat(d.project / "bin/run it.sh").st_mode) if (d.project / "bin/run it.sh").exists() else "gone", repr(d.text("Übersicht Mai.txt")))

def in_a_conflict(d):
    """He goes back while the merge that the agent has begun stands in conflict."""
    d.his("README.md", "Line 10 "); d.commit("Ten", push=False); d.his("notes.md", new="in the conflict ")
    d.colleague("ana", "sed -i 's/^Line 10 of.*/Line 10 new  W/' README.md; echo 'W' > ANA2.md")
    t0 = d.ask(d.B, edit("shop/mail.py", "def mail_2(x):", "def mail_2(x):  W@"))
    t = d.ask(d.B, run_("git pull --no-rebase -q; git status --short"))
    d.pause(); r = d.go_back("in a conflict", d.B, t0)
    d.say("   ", d.run("git status | head -12").replace("\n", "; "))
    d.say("   he settles it by hand and goes on"); d.run(SETTLE + "git add README.md; git commit -qm Ten2; git push -q")
    if r is None: d.go_back("after it was settled", d.B, t0)
    d.commit("Went on"); check_server(d, "after ten")

def packages(d):
    """The agent installs packages and builds: thousands of ignored files, a lock file that isn't."""
    d.his("settings.toml", "key8 "); d.run("echo node_modules/ >> .gitignore; git commit -qm Ignore -- .gitignore; git push -q || true"); d.pause()
    t = d.ask(d.C, run_("mkdir -p node_modules; for i in $(seq 300); do mkdir node_modules/p$i; for j in 1 2 3 4 5; do echo $i > node_modules/p$i/$j.js; done; done; for i in $(seq 500); do echo \"p$i: 1  W@\"; done > lock.txt; echo 'W@' >> settings.toml"))
    d.pause(); d.his("settings.toml", "key1 "); d.pause(); done = d.go_back("packages", d.C, t)

def rejects_beside(d):
    """Rejects single edits, one after the other, and writes in between; commits one half in the panel."""
    t = d.ask(d.A, *[edit("shop/orders.py", f"def order_{i}(x):", f"def order_{i}(x):  W@") for i in (1, 3, 4, 6)], edit("shop/prices.py", "def price_1(x):", "def price_1(x):  W@"), write("shop/x.py", "X = 1  W@\n"))
    d.pause(); d.his("shop/orders.py", "def order_3("); who = d.turn_words[t]
    def ops(): return d.one("get_session_operations", sessionId=d.A, workspacePath=d.project)
    all = ops(); d.say("   ops", json.dumps(all[0])[:400])
    id = lambda o: o.get("operationId") or o.get("operation_id")
    word = lambda i: (re.search(rf"def order_{i}\(x\):.*# ({who}-\d+)", d.text("shop/orders.py")) or [0, "?"])[1]
    w = word(4); d.reject("the third edit", d.A, [t], "reject_operation", only={w}, operationId=id(all[2]), undo=True)
    w = word(3); d.reject("the second, beside which he wrote", d.A, [t], "reject_operation", only={w}, operationId=id(all[1]))
    d.git("git_add_files", files=["shop/prices.py"]); d.git("git_commit", message="Prices"); d.his("shop/x.py", new="Y = 2 "); d.pause()
    d.reject("Reject all, one file is committed", d.A, [t], "rollback_session", undo=True)
    d.say("  ", d.run("git status --short").replace("\n", "; "))
    d.go_back("and back to before the message", d.A, t)

ACTS = [agent_settles, in_the_middle, amend, odd_names, in_a_conflict, packages, rejects_beside]
if __name__ == "__main__":
    import day; day.ACTS = ACTS; day.evening = lambda d: None
    live(int(sys.argv[1]), float(sys.argv[2]), sys.argv[3:])
