from kit import *
T = .6
def note(d, *a): d.notes.append("(named) " + " ".join(map(str, a)))
def last_puts_back(first, last):
    with Day({"a.txt": SONG, "b.txt": SONG}) as d:
        c = d.chat(); t = d.ask(c, first); time.sleep(T); d.replace("a.txt", "verse 9", "his 9"); time.sleep(T)
        d.ask(c, last); time.sleep(T); done = try_back(d, c, t); note(d, json.dumps(done)[:500]); everywhere(d, c, t, done, "a.txt", "his 9"); return d
@scene
def edit_then_checkout(): return last_puts_back(edit("a.txt", "verse 2\n", "agent 2\n"), run("git checkout -q a.txt"))
@scene
def sed_then_reset_hard(): return last_puts_back(run("sed -i 's/verse 2$/agent 2/' a.txt"), run("git reset -q --hard"))
@scene
def sed_then_write(): return last_puts_back(run("sed -i 's/verse 2$/agent 2/' a.txt"), write("a.txt", SONG))
@scene
def his_new_file():
    "the agent makes a file, he writes on in it, the agent removes it"
    with Day({"b.txt": SONG}) as d:
        c = d.chat(); t = d.ask(c, run("echo agent > plan.md")); time.sleep(T); d.write({"plan.md": "agent\nhis long text\n"}); time.sleep(T)
        d.ask(c, run("rm plan.md")); time.sleep(T); done = try_back(d, c, t); note(d, json.dumps(done)[:500]); everywhere(d, c, t, done, "plan.md", "his long text"); return d
if __name__ == "__main__": main()
