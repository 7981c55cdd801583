"""fuzz.py FIRST COUNT : random days with tokens"""
import random
from kit import *
T = .3
class Fuzz:
    def __init__(s, seed):
        s.r = random.Random(seed); s.log = []; s.n = 0; s.seed = seed
    def tok(s, who): s.n += 1; return f"<{who}{s.n}>"
    def files(s, top=None):
        top = top or s.d.project
        return sorted(os.path.relpath(os.path.join(a, f), top) for a, ds, fs in os.walk(top) for f in fs if ".git" not in a.split("/") and ".brask" not in a)
    def where(s):
        all = {}
        for f in s.files():
            p = s.d.project / f
            if p.is_symlink(): continue
            for t in re.findall(r"<[a-z]+\d+>", p.read_text(errors="replace")): all.setdefault(t, []).append(f)
        return all
    def insert(s, path, tok):
        lines = path.read_text().splitlines(True); at = s.r.randrange(len(lines) + 1)
        if s.r.random() < .25 and at < len(lines) and "<" not in lines[at]: lines[at] = lines[at].rstrip("\n") + " " + tok + "\n"
        else: lines.insert(at, tok + "\n")
        path.write_text("".join(lines))
    def texts(s, top=None): return [f for f in s.files(top) if f.endswith(".txt")]
    def settle(s):
        g = s.d.project / ".git"
        for _ in range(6):
            for f in s.files():
                p = s.d.project / f; t = p.read_text(errors="replace")
                if "<<<<<<<" in t: p.write_text("".join(l for l in t.splitlines(True) if not re.match(r"(<<<<<<<|=======|>>>>>>>)", l))); s.log.append("  he settles " + f)
            un = s.d.run("git diff --name-only --diff-filter=U")
            if (g / "rebase-merge").exists(): s.d.run("git add -A; GIT_EDITOR=true git rebase --continue || true")
            elif (g / "MERGE_HEAD").exists(): s.d.run("git add -A; git commit -qm Merged || true")
            elif un: s.d.run("git add -A; git reset -q")
            else: return
    def his(s):
        d, r = s.d, s.r
        k = r.choices(["edit", "new", "commit", "commitsome", "pull", "mv", "amend", "stash", "push", "rm", "lf"], [12, 2, .7, .4, .1, 1, .3, .3, .1, .3, .3])[0]
        fs = s.texts()
        if not fs: k = "new"
        if k in ("edit", "new"):
            t = s.tok("his")
            if k == "edit": f = r.choice(fs); s.insert(d.project / f, t)
            else: f = f"n{s.n}.txt"; d.write({f: f"{t}\nmore\n"})
            s.log.append(f"he writes {t} in {f}")
        elif k == "mv": f = r.choice(fs); g = f"m{s.n}_" + f.replace("/", "_"); s.n += 1; d.run(f"mv {f} {g}"); s.log.append(f"he moves {f} to {g}")
        elif k == "rm": f = r.choice(fs); d.run(f"rm {f}"); s.log.append(f"he removes {f}")
        elif k == "lf": f = r.choice(fs); d.run(f"sed -i 's/^line/Line/' {f}"); s.log.append(f"he formats {f}")
        else:
            c = {"commit": "git add -A; git commit -qm His", "commitsome": f"git add {r.choice(fs)}; git commit -qm Some", "pull": r.choice(["git pull -q --rebase --autostash", "git add -A; git commit -qm Wip; git pull -q --no-rebase --no-edit"]),
                 "amend": "git commit -qa --amend --no-edit", "stash": "git stash -q; git stash pop -q", "push": "git pull -q --rebase --autostash; git push -q"}[k]
            s.log.append("he: " + c); out = d.run(f"({c}) || true")
            if out.strip(): s.log.append("   " + out[:200].replace("\n", "|"))
    def ben(s):
        d, r = s.d, s.r; b = d.folder / "ben"
        d.run("cd ../ben; git pull -q --rebase"); fs = s.texts(b); t = s.tok("ben")
        if r.random() < .3 or not fs: f = f"b{s.n}.txt"; (b / f).write_text(f"{t}\nben\n")
        else: f = r.choice(fs); s.insert(b / f, t)
        if r.random() < .12 and fs: g = f"r{s.n}.txt"; d.run(f"cd ../ben; git mv {f} {g} || mv {f} {g}"); f += " -> " + g
        d.run("cd ../ben; git add -A; git commit -qm Ben; git push -q"); s.log.append(f"Ben writes {t} in {f}")
    def turn(s, chat, who):
        d, r = s.d, s.r; steps = []; now = s.texts()
        for _ in range(r.randint(1, 2)):
            k = r.choices(["edit", "write", "sed", "new", "git", "rm", "mv", "over"], [4, .7, 4, .7, 5 if who == "one" else 0, .8, 1.2, .8])[0]
            if not now: k = "write"
            f = r.choice(now) if now else None; t = s.tok(who)
            if k == "edit":
                L = [l for l in (d.project / f).read_text().splitlines() if l]; L = [l for l in L if L.count(l) == 1]
                if not L: continue
                l = r.choice(L); steps.append(edit(f, l + "\n", f"{l}\n{t}\n")); s.log.append(f"{who} edit {t} in {f} after {l}")
                now = [x for x in now if x != f] or now
            elif k == "write": g = f"w{s.n}.txt"; steps.append(write(g, f"{t}\nw\n")); s.log.append(f"{who} write {t} {g}")
            else:
                n = r.randint(1, 30)
                c = {"sed": f"sed -i '{n}a {t}' {f}" , "new": f"echo '{t}' > c{s.n}.txt", "rm": f"rm {f}", "mv": f"mkdir -p sub; mv {f} sub/x{s.n}.txt", "over": f"echo '{t}' > {f}"}.get(k)
                if k == "git":
                    c = r.choice(["git add -A; git commit -qm Agent", "git checkout -q .", f"git checkout -q HEAD -- {f}", "git reset -q --hard", "git clean -fdq", f"cp {f} bak; sed -i '3a {t}' {f}; mv bak {f}", f"cp {f} cp{s.n}.txt", "git stash -q; git stash pop -q", "git stash -q; git stash drop -q", f"git rm -qf {f}", "git reset -q --hard HEAD~1", "git switch -qc b%d; git commit -qam B; git switch -q main; git merge -q --no-ff --no-edit b%d" % (s.n, s.n), "git add -A; git reset -q"])
                    if r.random() < .4: c += f"; sed -i '{n}a {t}' {f}"
                if r.random() < .15: c += "; sed -i 's/$/ /' " + r.choice(now)
                steps.append(run(f"({c}) 2>&1 || true")); s.log.append(f"{who} runs {c}")
        return steps
    def live(s):
        r = s.r; base = {f"{n}.txt": "".join(f"line {n} {i}\n" for i in range(1, 31)) for n in ("a", "d/e")}
        with Day(base, colleague=True) as d:
            s.d = d; one = d.chat(); two = d.chat(); turns = []; lost = {}; moments = []
            d.run("git config pull.rebase true")
            for step in range(r.randint(7, 12)):
                before = s.where(); k = r.choices(["his", "ben", "one", "two"], [5, .15, 5, .7])[0]
                if step == 0: k = "his"
                if k == "his": s.his()
                elif k == "ben": s.ben()
                else:
                    time.sleep(T); st = s.turn(one if k == "one" else two, k)
                    if st:
                        t = d.ask(one if k == "one" else two, *st); time.sleep(T)
                        if k == "one": turns.append((t, len(moments)))
                after0 = s.where()
                moments.append((k, set(before), set(after0)))
                s.settle()
            if not turns: return s
            time.sleep(T)
            t, at = r.choice(turns[:max(1, len(turns) - 1)]); s.log.append(f"BACK to before step {at} (turn {[x[0] for x in turns].index(t)} of {len(turns)})")
            before, snap = s.where(), d.snap()
            begin = time.monotonic()
            try: done = d.go_back(one, t)
            except Refused as e:
                s.log.append("REFUSED " + str(e)); s.refused = str(e)
                if d.snap() != snap: d.faults.append("refused and changed")
                s.faults = d.faults; return s
            s.log.append(f"took {time.monotonic() - begin:.1f} s; told " + json.dumps(done)[:1500])
            after = s.where(); snap2 = d.snap()
            told = [*done.get("unrestoredFiles", []), *done.get("perhapsYours", [])]
            named = lambda f: any(f == x or f.startswith(x.rstrip("/") + "/") for x in told)
            gone_steps = [m for i, m in enumerate(moments) if i >= at and m[0] == "one"]
            missing = []
            for tk in sorted(set(before) | set().union(*[m[1] - m[2] for m in gone_steps] or [set()])):
                if "<one" in tk: continue
                # removed since by he himself or two?
                last = max((i for i, m in enumerate(moments) if tk in m[1] and tk not in m[2]), default=None)
                if tk not in before and (last is None or moments[last][0] != "one" or last < at): continue
                if tk not in after: missing.append(tk)
            firstturn = {}
            for tk in after:
                if "<one" in tk:
                    i = next((i for i, m in enumerate(moments) if tk in m[2]), None)
                    if i is not None and i >= at:
                        for f in after[tk]:
                            if not named(f): d.faults.append(f"UNTOLD {tk} stays in {f}" + (" (git history told)" if "git history" in told else ""))
            if done.get("undoSnapshotId"):
                u = d.go_back(one, done["undoSnapshotId"]); inundo = s.where()
                if d.snap() != snap: d.faults.append("undo isn't as before: " + ", ".join(p for p in set(snap) | set(d.snap()) if snap.get(p) != d.snap().get(p)))
                if u.get("undoSnapshotId"): d.go_back(one, u["undoSnapshotId"])
                if d.snap() != snap2: d.faults.append("redo isn't as after: " + ", ".join(p for p in set(snap2) | set(d.snap()) if snap2.get(p) != d.snap().get(p)))
            else:
                inundo = {}
                if snap != snap2: d.faults.append("no undo")
            again = {}
            if missing:
                try: d.go_back(one, t); again = s.where()
                except Refused as e: s.log.append("again: " + str(e))
            for tk in missing:
                places = [n for n, w in (("undo", inundo), ("again", again)) if tk in w]
                if d.run(f"git log --all --reflog --oneline -S'{tk}' -- . | head -3").strip(): places.append("git")
                f = (before.get(tk) or ["?"])[0]; word = "" if tk in before else " (a gone turn had removed it)"
                if not places: d.faults.append(f"LOST {tk} nowhere{word}; told {named(f)}")
                elif tk in before and not named(f): d.faults.append(f"GONE UNTOLD {tk} of {f}, in {places}")
                else: d.faults.append(f"gone {tk} of {f}{word}, in {places}")
            s.faults = d.faults
            return s
def day(seed):
    s = Fuzz(seed); s.faults = []; b = time.monotonic()
    try: s.live()
    except Exception: s.faults = s.faults + [traceback.format_exc()[-900:]]
    return seed, time.monotonic() - b, s.faults, s.log, getattr(s, "refused", None)
if __name__ == "__main__":
    seeds = []
    for a in sys.argv[1].split(","):
        x = a.split("-"); seeds += range(int(x[0]), int(x[-1]) + 1)
    with concurrent.futures.ProcessPoolExecutor(int(os.environ.get("AT_ONCE", 5))) as pool:
        for f in concurrent.futures.as_completed([pool.submit(day, n) for n in seeds]):
            seed, sec, faults, log, refused = f.result()
            print(f"## seed {seed} ({sec:.0f} s) {'REFUSED' if refused else ''} {len(faults)} faults", flush=True)
            for x in faults: print("  !! " + x.replace("\n", "\n     "))
            if faults or refused or os.environ.get("V"):
                for x in log: print("     " + x)
