from day import *

def wiped(d):
    """The agent "cleans up": what he hasn't committed is gone."""
    d.his("notes.md", new="plan "); d.his("shop/cart.py", "def cart_3"); d.his("settings.toml", "key2 "); d.put("draft/letter.txt", f"Dear {d.word('jo')}\n"); d.pause()
    t = d.ask(d.A, run_("git checkout -q . && git clean -fdq; git status --short"), edit("shop/cart.py", "def cart_6(x):\n", "def cart_6(x):  W@\n"), run_("python3 tools/fmt.py"))
    d.pause(); d.his("shop/mail.py", "def mail_1("); d.pause()
    d.go_back("cleaned up", d.A, t)

def wiped_and_pulled(d):
    """The same with a pull of the colleagues' work in it."""
    d.his("notes.md", new="second plan "); d.his("shop/orders.py", "def order_4"); d.pause()
    d.colleague("ben", "sed -i 's/^def order_1(x):/&  W/' shop/orders.py; mkdir -p api; echo 'W' > api/v1.py")
    t = d.ask(d.C, run_("git stash -qu; git pull -q --rebase; git stash drop -q; sed -i 's/^def order_6(x):/&  W@/' shop/orders.py; echo 'W@' >> api/v1.py"))
    d.pause(); d.his("api/v1.py", new="mine = 1 "); d.pause()
    d.go_back("stashed, pulled and dropped", d.C, t)

def feature_branch(d):
    """The agent makes a branch, commits and pushes it, merges; he goes on there."""
    d.his("notes.md", new="on branches "); d.his("README.md", "Line 4 "); d.pause()
    t = d.ask(d.B, run_("git switch -qc feature; echo 'W@' > shop/feature.py; sed -i 's/^def mail_6(x):/&  W@/' shop/mail.py; git add shop/feature.py shop/mail.py; git commit -qm Feature; git push -qu origin feature; git switch -q main; git merge -q feature; git push -q"))
    d.pause(); d.his("shop/feature.py", new="mine = 2 "); d.pause()
    d.go_back("feature branch", d.B, t)
    d.say("   branch", d.run("git branch -a; git status --short").replace("\n", "; "))
    d.commit("No feature"); check_server(d, "after the feature")

def accepted_then_disliked(d):
    """He commits the agent's work in the panel with his own, pushes, pulls Ana's change of the same files, and dislikes it then."""
    t = d.ask(d.A, edit("shop/mail.py", "def mail_3(x):\n", "def mail_3(x):  W@\n"), write("shop/stock.py", "S = 1  W@\nT = 2\n"), run_("sed -i 's/^key5 = 5$/&  W@/' settings.toml; mkdir -p gen; for i in 1 2 3; do echo \"x W@\" > gen/$i.py; done"))
    d.pause(); d.his("shop/mail.py", "def mail_5("); d.his("gen/2.py", new="own = 1 "); d.commit("Stock")
    d.colleague("ana", "sed -i 's/^def mail_1(x):.*/&  W/' shop/mail.py; git mv gen/3.py gen/three.py; echo 'W' >> gen/three.py; echo 'W' >> shop/stock.py")
    d.git("git_pull", d.two); d.pause(); d.his("settings.toml", "key1 "); d.pause()
    done = d.go_back("committed, pushed and pulled", d.A, t)
    d.commit("No stock"); check_server(d, "after the stock")

def he_reorganises(d):
    """He renames a folder and files after the agent's work."""
    t = d.ask(d.B, edit("templates/index.html", "<p>part 7</p>", "<p>part 7</p> W@"), run_("sed -i 's/<li>item 7<.li>/& W@/' templates/cart.html; echo 'W@' > templates/foot.html"))
    d.pause(); d.run("git mv templates pages; mv pages/cart.html pages/basket.html"); d.his("pages/basket.html", "item 11"); d.his("pages/index.html", "part 13"); d.pause()
    d.go_back("he has renamed the folder", d.B, t)
    d.say("  ", d.run("git status --short").replace("\n", "; "))

def thinks(d):
    """He writes while the model thinks, between two commands and two edits."""
    def slow():
        d.pause(); d.his("shop/cart.py", "def cart_1("); d.his("notes.md", new="while it thinks "); d.his("settings.toml", "key11"); d.put("ideas.txt", f"idea {d.word('jo')}\n"); d.git("git_pull", d.two); d.pause()
        return run_("python3 tools/fmt.py; sed -i 's/^key12 = 12$/key12 = 13/' settings.toml")
    d.colleague("ben", "echo 'W' >> HELP2.md; sed -i 's/^key8 = 8$/&  W/' settings.toml")
    d.git("git_pull"); d.colleague("ben", "echo 'W' >> HELP2.md")
    t = d.ask(d.C, run_("sed -i 's/^key10 = 10$/&  W@/' settings.toml"), edit("shop/cart.py", "def cart_2(x):\n", "def cart_2(x):  W@\n"), slow, edit("shop/cart.py", "def cart_4(x):\n", "def cart_4(x):  W@\n"))
    d.pause(); d.go_back("he wrote while it thought", d.C, t)

def undo_later(d):
    """He goes back, goes on writing, and wants it again after all."""
    t = d.ask(d.A, edit("shop/orders.py", "def order_2(x):\n", "def order_2(x):  W@\n"), run_("echo 'W@' > shop/late.py; sed -i 's/^Line 13 of the manual$/&  W@/' README.md"))
    d.pause(); done = d.go_back("to be undone later", d.A, t, undo=False)
    d.his("shop/orders.py", "def order_5("); d.his("README.md", "Line 3 "); d.put("shop/late.py", f"my own {d.word('jo')}\n"); d.pause()
    before = d.snap()
    try:
        u = d.one("rewind_session_to_turn", sessionId=d.A, workspacePath=d.project, targetTurnId=done["undoSnapshotId"], workspaceScope="conversationAndWorkspace"); d.tell(u)
        d.judge("undone later", before, before, [], u)
        who = d.turn_words[t]; there = {w for w in d.words(d.snap()) if w.startswith(who + "-")}; d.say("   of the agent's words are back:", there, "orders.py, late.py, README.md")
    except Refused as fault: d.fault("undo refused", str(fault)[:500])

def two_at_once(d):
    """Window two goes back while a chat of window one works, with pulls in it."""
    t = d.ask(d.C, edit("shop/mail.py", "def mail_2(x):\n", "def mail_2(x):  W@\n"), run_("echo 'W@' > shop/two.py"))
    d.colleague("ana", "echo 'W' >> ANA.md"); d.pause()
    o = d.begin(d.A, run_("git stash -q; git pull -q --rebase; git stash pop -q; " + WAIT), edit("shop/cart.py", "def cart_5(x):\n", "def cart_5(x):  W@\n"))
    until(d.folder / "w"); d.his("notes.md", new="two at once "); d.pause()
    d.go_back("while the other works", d.C, t, undo=False)
    (d.folder / "w").unlink(); d.end(d.A, o); d.pause()
    d.go_back("then the other", d.A, o)

def ignored(d):
    """The agent's script throws his results away, which git ignores."""
    d.put("results/big.csv", "".join(f"{i},{i}\n" for i in range(20000)) + f"x {d.word('jo')}\n"); d.his("results/table.csv", new="valuable, "); d.pause()
    t = d.ask(d.B, run_("rm -rf results; mkdir results; echo 'a,W@' > results/table.csv; rm -f notes.md"), edit("settings.toml", "key4 = 4", "key4 = 4  W@"))
    d.pause(); d.go_back("his results are gone", d.B, t)

ACTS = [wiped, wiped_and_pulled, feature_branch, accepted_then_disliked, thinks, undo_later, ignored, two_at_once, he_reorganises]
if __name__ == "__main__":
    import day; day.ACTS = ACTS
    live(int(sys.argv[1]), float(sys.argv[2]), sys.argv[3:])
