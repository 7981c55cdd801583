import sys, os, socket, shutil
os.environ["TRIAL_BIN"] = "/work/last-bin"; os.environ["npm_config_offline"] = "true"
sys.path.insert(0, "/work/mix/tools")
from trial import *
H = lambda n, t="exit 0", d=".git/hooks": f"mkdir -p {d}; printf '#!/bin/sh\\n{t}\\n' > {d}/{n}; chmod +x {d}/{n}; "
NET = "git clone -q $NET ."
KINDS = {
 "clone from net": NET,
 "clone from a folder (stick)": "git clone -q $BARE .",
 "clone by file://": "git clone -q file://$BARE .",
 "init, remote added": "git init -q .; git remote add origin $NET; git fetch -q; git reset -q --hard origin/main; git branch -qu origin/main",
 "husky": NET + "; git config core.hooksPath .husky/_; echo npx lint > .husky-x; " + H("pre-commit", "exit 0", ".husky/_") + "printf '*' > .husky/_/.gitignore",
 "husky 4/simple-git-hooks": NET + "; " + H("pre-commit"),
 "pre-commit fails": NET + "; " + H("pre-commit", "echo lint error >&2; exit 1"),
 "lfs local": NET + "; git config filter.lfs.clean cat; git config filter.lfs.smudge cat; git config filter.lfs.required true; " + H("pre-push") + H("post-commit"),
 "only lfs settings": NET + "; git config lfs.repositoryformatversion 0; git config lfs.https://x/y.access basic",
 "work ssh key": NET + "; git config core.sshCommand 'ssh -i ~/.ssh/work'",
 "submodule": NET + "; git -c protocol.file.allow=always submodule --quiet add $NET part; git commit -qm sub",
 "submodule with hook": NET + "; git -c protocol.file.allow=always submodule --quiet add $NET part; git commit -qm sub; printf '#!/bin/sh\\nexit 0\\n' > .git/modules/part/hooks/pre-commit; chmod +x .git/modules/part/hooks/pre-commit",
 "linked tree": "git clone -q $NET ../m$N; " + "git -C ../m$N worktree add -q -b w$N $PWD/../l$N; rmdir ../$N 2>/dev/null; true",
 "worktreeConfig": NET + "; git config extensions.worktreeConfig true; git config --worktree core.sparseCheckout true; git config --worktree core.sparseCheckout false",
 "shallow": "git clone -q --depth 1 $NET .",
 "sparse": "git clone -q --sparse $NET .",
 "partial": "git clone -q --filter=blob:none $NET .",
 "gh fork": NET + "; git remote add upstream https://github.com/x/y; git config remote.upstream.gh-resolved base; git config branch.main.vscode-merge-base origin/main",
 "reference clone": "git clone -q --reference $BARE $NET .",
 "sample hooks only": NET + "; ls .git/hooks | head -1",
 "nested clone inside": NET + "; git clone -q $NET inner",
 "git-crypt": NET + "; git config filter.git-crypt.clean cat; git config filter.git-crypt.smudge cat; git config diff.git-crypt.textconv cat",
 "notebook (nbstripout)": NET + "; git config filter.nb.clean cat; git config filter.nb.smudge cat; echo '*.ipynb filter=nb' > .git/info/attributes; echo x > a.ipynb",
 "merge.ours": NET + "; git config merge.ours.driver true",
 ".git is a file (separate dir)": "git clone -q --separate-git-dir ../sep$N $NET .",
 ".git is a link": "git clone -q $NET ../lk$N; mv ../lk$N/.git ../lg$N; ln -s $PWD/../lg$N .git; git reset -q --hard",
 "stash and tags": NET + "; git tag v1; echo z > f; git stash -q",
 "info/alternates abs": "git clone -q --shared $BARE .; git remote set-url origin $NET",
 "branch log is link": NET + "; ln -s main .git/refs/heads/alias",
}
with World(git=False) as w:
    env = {"PATH": os.environ["PATH"], "HOME": str(w.home), "LANG": "C.UTF-8"}
    def sh(line, cwd, check=True):
        d = subprocess.run(["bash", "-ec", line], cwd=cwd, env=env, text=True, stdout=subprocess.PIPE, stderr=subprocess.STDOUT, timeout=60)
        if check and d.returncode: raise RuntimeError(d.stdout[-400:])
        return d.stdout
    bare = w.folder / "srv/bare.git"; bare.parent.mkdir(); env["BARE"] = str(bare)
    sh("git init -q seed; cd seed; echo a > f; mkdir d; echo b > d/g; git add .; git commit -qm one; git clone -q --bare . $BARE; git -C $BARE config uploadpack.allowFilter true; git -C $BARE config uploadpack.allowAnySHA1InWant true", w.folder)
    with socket.create_server(("127.0.0.1", 0)) as free: port = free.getsockname()[1]
    env["NET"] = f"git://127.0.0.1:{port}/bare.git"
    server = subprocess.Popen(["git", "daemon", "--export-all", "--enable=receive-pack", "--reuseaddr", "--listen=127.0.0.1", f"--port={port}", f"--base-path={w.folder}/srv", str(w.folder / "srv")], env=env, stdout=subprocess.DEVNULL, stderr=subprocess.DEVNULL, start_new_session=True)
    try:
        time.sleep(.5); window = w.open()
        for n, (name, line) in enumerate(KINDS.items()):
            if len(sys.argv) > 1 and not any(a in name for a in sys.argv[1:]): continue
            p = w.folder / str(n); p.mkdir(); env["N"] = str(n)
            try: sh(line, p)
            except Exception as e: print("SETUP", name, str(e)[-300:]); continue
            if not p.exists() or not list(p.iterdir()): p = w.folder / f"l{n}"
            (p / "f").write_text(f"mine {n}\n"); (p / f"new{n}").write_text("n\n")
            told = []
            def do(command, **more):
                for attempt in range(3):
                    t = time.time()
                    try:
                        r = window(command, repositoryPath=str(p), **more); took = time.time() - t
                        if took > 3: told.append(f"{command} took {took:.1f}s")
                        return r
                    except Refused as e:
                        if "untrusted" not in str(e): told.append(f"{command}: {str(e)[:230]}"); return
                        rep = window("git_get_repository_trust", repositoryPath=str(p))
                        about = str(e).split(": ")[-1].replace(str(w.folder), "")
                        told.append(f"ASKED at {command} about {about} (detail {rep['detail']})")
                        window("git_trust_repository", repositoryPath=str(e).split("untrusted: ")[-1].rstrip("'\"}"))
            branch = sh("git branch --show-current", p).strip()
            do("git_get_status"); do("git_get_diff"); do("git_get_graph"); do("git_get_branches")
            do("git_add_files", all=True); do("git_commit", message=f"m{n}")
            do("git_pull", remote="origin", branch="main", rebase=True); do("git_push", remote="origin", branch=branch if branch != "main" else "main")
            do("git_create_branch", branchName=f"b{n}"); do("git_checkout_branch", branchName=branch); do("git_add_worktree", branch=f"x{n}", createBranch=True)
            print(f"{sum('ASKED' in t for t in told)} {name}", *told, sep="\n      ", flush=True)
            # next ones don't conflict
            sh("git clone -q $BARE /dev/stdout 2>/dev/null || true", w.folder, False)
    finally: os.killpg(server.pid, 15)
