from day import *
def one(d, how, pull):
    key = {"both": 6, "own": 7, "theirs": 8}[how] + (3 if pull == "merge" else 0)
    b = d.word("ben")
    d.run(f"cd ../ben && git pull -q --rebase; sed -i 's/^key{key} = {key}$/key{key} = 66  {b}/' settings.toml; git commit -qam By; git push -q")
    keep = {"both": r"re.sub(r'^(<{7}.*|={7}|>{7}.*)\\n', '', t, flags=re.M)", "own": "", "theirs": ""}[how]
    settle = {"both": "sed -i '/^[<=>]\\{7\\}/d' settings.toml", "own": "python3 -c \"import re; t=open('settings.toml').read(); open('settings.toml','w').write(re.sub(r'<{7}.*\\n(.*\\n)={7}\\n(.*\\n)>{7}.*\\n', lambda m: m[1] if '60' in m[1] else m[2], t))\"",
              "theirs": "python3 -c \"import re; t=open('settings.toml').read(); open('settings.toml','w').write(re.sub(r'<{7}.*\\n(.*\\n)={7}\\n(.*\\n)>{7}.*\\n', lambda m: m[1] if '66' in m[1] else m[2], t))\""}[how]
    end = "git pull --rebase --autostash -q; " + settle + "; git add settings.toml; GIT_EDITOR=true git rebase --continue | tail -1; git push -q" if pull == "rebase" else "git pull --no-rebase -q; " + settle + "; git add settings.toml; git commit -qm Merge; git push -q"
    t = d.ask(d.A, edit("settings.toml", f"key{key} = {key}\n", f"key{key} = 60  W@\n"), run_("git commit -qam Six; " + end))
    line = lambda: [l for l in d.text("settings.toml").splitlines() if l.startswith(f"key{key} ")]
    a = line(); d.pause()
    u = d.one("rewind_session_to_turn", sessionId=d.A, workspacePath=d.project, targetTurnId=t, workspaceScope="conversationAndWorkspace")
    b = line(); d.say("RESULT", how, pull, "| the agent left", a, "| after going back", b); d.tell(u)
    d.commit("Back")
def all_(d):
    for pull in ("rebase", "merge"):
        for how in ("both", "own", "theirs"):
            one(d, how, pull)
ACTS = [all_]
if __name__ == "__main__":
    import day; day.ACTS = ACTS; day.evening = lambda d: None
    live(int(sys.argv[1]), float(sys.argv[2]), sys.argv[3:])
