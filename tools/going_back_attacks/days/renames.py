from day import *
def one(d, i, rest=0.2):
    """The agent has changed cart.html by a command; he renames the folder and then the file right after, and writes on."""
    t = d.ask(d.B, edit("templates/index.html", "<p>part 7</p>", "<p>part 7</p> W@"), run_("sed -i 's/<li>item 7<.li>/& W@/' templates/cart.html; echo 'W@' > templates/foot.html"))
    time.sleep(rest); d.run("git mv templates pages; mv pages/cart.html pages/basket.html"); d.his("pages/basket.html", "item 11"); d.his("pages/index.html", "part 13"); time.sleep(rest)
    d.go_back(f"renamed the folder, after {rest} s", d.B, t, undo=False)
    d.run("rm -rf pages templates; git checkout -q HEAD -- templates; git reset -q --hard; git status --short"); time.sleep(1)
def many(d):
    for i in range(int(os.environ.get("FILES", 0))): d.put(f"lib/{i % 40}/m{i}.py", f"x = {i}\n" * 30)
    d.commit("Library")
    for i, rest in enumerate([float(x) for x in os.environ["RESTS"].split()]): one(d, i, rest)
ACTS = [many]
if __name__ == "__main__":
    import day; day.ACTS = ACTS; day.evening = lambda d: None
    live(int(sys.argv[1]), float(sys.argv[2]), sys.argv[3:])
