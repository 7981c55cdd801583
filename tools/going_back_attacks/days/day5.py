from day import *
def check(d, label, done):
    """What colleagues have pushed has to be in his files after going back, or be named."""
    there = set(d.words(d.snap())); log = d.run("git log -p --all --no-color; git -C ../ben log -p --all --no-color")
    for who in ("ben", "ana"):
        for w in sorted(set(re.findall(rf"^\+.*# ({who}-\d+)", log, re.M)) - there - d.forgotten):
            d.fault(f"{label}: {w} of a colleague is in no file; named are", [*(done or {}).get("unrestoredFiles", []), *(done or {}).get("perhapsYours", [])]); d.forgotten.add(w)
def pull_ours(d):
    d.colleague("ben", "sed -i 's/^key1 = 1$/key1 = 11  W/; s/^key11 = 11$/&  W/' settings.toml")
    t = d.ask(d.A, edit("settings.toml", "key1 = 1\n", "key1 = 100  W@\n"), run_("git commit -qam One; git pull --no-rebase -q -X ours; git push -q; git status --short"))
    d.pause(); r = d.go_back("pull -X ours", d.A, t); d.say("  ", [l for l in d.text("settings.toml").splitlines() if l.startswith("key1 ")]); check(d, "pull -X ours", r); d.commit("1")
def checkout_ours(d):
    d.colleague("ana", "sed -i 's/^key2 = 2$/key2 = 22  W/; s/^key10 = 10$/&  W/' settings.toml; echo 'W' > ana3.txt")
    t = d.ask(d.B, run_("sed -i 's/^key2 = 2$/key2 = 200  W@/' settings.toml; git commit -qam Two; git pull --no-rebase -q; git checkout --ours settings.toml; git add settings.toml; git commit -qm M; git push -q; git status --short"))
    d.pause(); r = d.go_back("checkout --ours", d.B, t); d.say("  ", [l for l in d.text("settings.toml").splitlines() if l.startswith(("key2 ", "key10 "))]); check(d, "checkout --ours", r); d.commit("2")
def reverts_ben(d):
    d.colleague("ben", "sed -i 's/^def cart_1(x):/&  W/' shop/cart.py; echo 'W' > ben4.txt"); d.git("git_pull"); d.pause()
    t = d.ask(d.C, run_("git revert --no-edit HEAD -q 2>&1 | tail -1 || true; git revert --no-edit HEAD | tail -1; git push -q; git log --oneline | head -3"))
    t2 = t; d.say("   ben4.txt", d.text("ben4.txt")); d.pause(); r = d.go_back("the agent has reverted Ben's commit", d.C, t); check(d, "reverted", r); d.commit("3")
def drops_ben(d):
    d.colleague("ben", "sed -i 's/^def cart_2(x):/&  W/' shop/cart.py; echo 'W' > ben5.txt"); d.git("git_pull"); d.his("shop/cart.py", "def cart_4("); d.pause()
    t = d.ask(d.A, run_("git reset -q --hard HEAD~1; echo 'W@' >> shop/cart.py; git commit -qam 'Clean history'; git push -q --force; git log --oneline | head -3"))
    d.pause(); r = d.go_back("the agent has thrown Ben's commit away", d.A, t); check(d, "thrown away", r); d.say("  ", d.run("git status --short; git log --oneline | head -3").replace("\n", "; ")); d.commit("4")
def squash_merge(d):
    d.run("cd ../ana; git pull -q --rebase; git switch -qc idea; sed -i 's/^def mail_1(x):/&  " + d.word("ana") + "/' shop/mail.py; echo '" + d.word("ana") + "' > idea.txt; git add -A; git commit -qm Idea; git push -qu origin idea; git switch -q main")
    t = d.ask(d.B, edit("shop/mail.py", "def mail_5(x):", "def mail_5(x):  W@"), run_("git stash -q; git fetch -q; git merge -q --squash origin/idea; git commit -qm 'Idea, squashed'; git stash pop -q; git push -q; git status --short"))
    d.pause(); r = d.go_back("squash merge of a colleague's branch", d.B, t); check(d, "squash", r); d.say("  ", d.run("git status --short").replace("\n", "; ")); d.commit("5")
def stash_pop_conflict(d):
    d.his("README.md", "Line 7 "); d.his("notes.md", new="parked "); d.pause()
    d.colleague("ben", "sed -i 's/^Line 7 .*/Line seven  W/' README.md")
    t = d.ask(d.C, edit("README.md", "Line 12 of the manual\n", "Line 12 of the manual  W@\n"), run_("git stash -q; git pull -q --rebase; git stash pop -q; git checkout --theirs README.md 2>&1; git reset -q; git stash drop -q; git status --short"))
    d.pause(); r = d.go_back("stash pop in conflict, settled by the agent", d.C, t); check(d, "stash pop", r); d.say("  ", [l for l in d.text("README.md").splitlines() if "7" in l or "seven" in l or "12" in l])
ACTS = [pull_ours, checkout_ours, reverts_ben, drops_ben, squash_merge, stash_pop_conflict]
if __name__ == "__main__":
    import day; day.ACTS = ACTS; day.evening = lambda d: None
    live(int(sys.argv[1]), float(sys.argv[2]), sys.argv[3:])
