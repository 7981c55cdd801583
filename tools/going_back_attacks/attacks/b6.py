from kit import *
T = .6
def note(d, *a): d.notes.append("(named) " + " ".join(map(str, a)))
F = lambda s, m="0o644": (m, s.encode() if isinstance(s, str) else s)
def filtered(attributes, config, text=SONG):
    d = Day({".gitattributes": attributes}, colleague=True, setup=None)
    return d
def with_filter(attributes, config, encode=lambda t: t.encode()):
    with Day({"x": "x\n"}, colleague=True) as d:
        d.run(config); d.run(f"cd ../ben; {config}")
        d.write({".gitattributes": attributes}); d.write({n: encode(SONG) for n in ("a.txt", "b.txt", "c.txt")}); d.run("git add -A; git commit -qm F; git push -q")
        def put(top, n, old, new):
            p = top / n; t = p.read_bytes(); o, w = encode(old), encode(new); o = o[2:] if o[:2] == b"\xff\xfe" else o; w = w[2:] if w[:2] == b"\xff\xfe" else w
            assert o in t, (n, old, t[:99]); p.write_bytes(t.replace(o, w))
        d.run("cd ../ben; git pull -q --rebase"); ben = d.folder / "ben"
        c = d.chat(); put(d.project, "a.txt", "verse 9", "his 9"); put(d.project, "c.txt", "verse 9", "his 9"); time.sleep(T)
        put(ben, "a.txt", "verse 12", "Bens 12"); d.run("cd ../ben; git commit -qam Ben; git push -q")
        (d.folder / "e.py").write_text("import sys\nfor n in sys.argv[1:]:\n t=open(n,'rb').read(); o,w=[x.encode('utf-16-le' if t[:2]==b'\\xff\\xfe' else 'utf8') for x in ('verse 5','agent 5')]; assert o in t; open(n,'wb').write(t.replace(o,w))\n")
        t = d.ask(c, run("git stash -q; git pull -q; git stash pop -q; python3 ../e.py a.txt b.txt"), run("git commit -qam All; python3 ../e.py c.txt")); time.sleep(T)
        b = d.snap(); done = try_back(d, c, t); note(d, json.dumps(done)[:900])
        want = {"a.txt": SONG.replace("verse 9", "his 9").replace("verse 12", "Bens 12"), "b.txt": SONG, "c.txt": SONG.replace("verse 9", "his 9")}
        for n, w in want.items():
            is_ = (d.project / n).read_bytes()
            if is_ != encode(w): (d.notes if n in done.get("unrestoredFiles", []) else d.faults).append(f"(named) {n} is {is_!r:.400}")
        if done.get("undoSnapshotId"): d.go_back(c, done["undoSnapshotId"]); d.compare(b, d.snap(), {}, "undo")
        return d
@scene
def filter_crypt(): return with_filter("*.txt filter=rot\n", "git config filter.rot.clean 'tr a-z n-za-m'; git config filter.rot.smudge 'tr a-z n-za-m'")
@scene
def filter_zip(): return with_filter("*.txt filter=z\n", "git config filter.z.clean 'gzip -nc'; git config filter.z.smudge 'gzip -dc'")
@scene
def crlf(): return with_filter("*.txt text eol=crlf\n", "true", lambda t: t.replace("\n", "\r\n").encode())
@scene
def autocrlf(): return with_filter("*.md text\n", "git config core.autocrlf true", lambda t: t.replace("\n", "\r\n").encode())
@scene
def utf16(): return with_filter("*.txt text working-tree-encoding=UTF-16LE-BOM eol=lf\n", "true", lambda t: b"\xff\xfe" + t.encode("utf-16-le"))
@scene
def again_has_undo():
    with Day({"a.txt": SONG, "b.txt": SONG}) as d:
        c = d.chat(); d.replace("a.txt", "verse 2\n", "his 2\n"); time.sleep(T)
        t = d.ask(c, run("git checkout -q a.txt"), edit("a.txt", "verse 5\n", "agent 5\n")); time.sleep(T)
        d.replace("a.txt", "verse 2\n", "hisnew 2\n"); time.sleep(T)
        t2 = d.ask(c, run("git reset -q --hard")); time.sleep(T)
        done = d.go_back(c, t); has(d, "a.txt", "hisnew 2"); again = d.go_back(c, t); has(d, "a.txt", "his 2"); note(d, json.dumps(again))
        d.go_back(c, again["undoSnapshotId"]); has(d, "a.txt", "hisnew 2"); return d
@scene
def modes_and_links_by_pull():
    with Day({"run.sh": SONG, "a.txt": SONG, "l.txt": SONG}, colleague=True) as d:
        c = d.chat(); d.replace("run.sh", "verse 9", "his 9"); d.replace("l.txt", "verse 9", "his 9"); time.sleep(T)
        d.ben("chmod +x run.sh; sed -i 's/verse 12/Bens 12/' run.sh; rm l.txt; ln -s a.txt l.txt")
        t = d.ask(c, run("git stash -q; git pull -q; git stash pop; git checkout -q HEAD -- l.txt; git reset -q; sed -i 's/verse 5$/agent 5/' run.sh")); time.sleep(T)
        b = d.snap(); done = try_back(d, c, t); note(d, json.dumps(done)[:900]); s = d.snap()
        has(d, "run.sh", "his 9", "Bens 12"); lacks(d, "run.sh", "agent", told=done); note(d, s["run.sh"][0], s["l.txt"]); d.expect("mode " + s["run.sh"][0], s["run.sh"][0] == "0o755")
        everywhere(d, c, t, done, "l.txt", "his 9"); return d
if __name__ == "__main__": main()
