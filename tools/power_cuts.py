#!/usr/bin/env python3
"""Random mornings of a user whose power goes in mid-work.

    sudo tools/power_cuts.py [--days 20] [--seed 1] [--steps 12] [--verbose]

All lies on an ext4 of its own, which is shut down without writing any more, and mounted again. What was reported as done before has
to be there, git to be whole, and each turn to go back exactly, or to name what it leaves.
"""
import fcntl, itertools, random, re, struct, sys

sys.path.insert(0, __file__.rsplit("/", 1)[0])
from trial import *

SHUT_DOWN, WITHOUT_LOG = 0x8004587D, 2  # of ext4


def shell(line):
    return subprocess.run(line, shell=True, check=True, text=True, stdout=subprocess.PIPE, stderr=subprocess.STDOUT).stdout


class Disk:
    def __init__(self):
        self.folder = pathlib.Path(tempfile.mkdtemp(prefix="power-"))
        self.place = self.folder / "disk"
        self.place.mkdir()
        shell(f"truncate -s 1G {self.folder}/image; mkfs.ext4 -qF {self.folder}/image")
        self.mount()

    def mount(self):
        shell(f"mount -o loop {self.folder}/image {self.place}")
        self.device = self.place.stat().st_dev

    def cut(self):
        disk = os.open(self.place, os.O_RDONLY)
        fcntl.ioctl(disk, SHUT_DOWN, struct.pack("I", WITHOUT_LOG))
        os.close(disk)

    def is_used_by(self, process):
        with contextlib.suppress(OSError):  # it may end meanwhile
            return any(link.stat().st_dev == self.device for link in (process / "cwd", *(process / "fd").iterdir()) if link.exists())
        return False

    def take_out(self):
        """Ends whoever has anything open there: with the power gone nobody would be left."""
        for _ in range(100):
            for process in pathlib.Path("/proc").glob("[0-9]*"):
                if int(process.name) != os.getpid() and self.is_used_by(process):
                    with contextlib.suppress(ProcessLookupError):
                        os.kill(int(process.name), 9)
            if subprocess.run(["umount", self.place], stderr=subprocess.DEVNULL).returncode == 0:
                return
            time.sleep(0.1)
        raise TimeoutError(f"{self.place} stays in use")

    def __enter__(self):
        return self

    def __exit__(self, *_):
        self.take_out()
        shutil.rmtree(self.folder)


class Morning:
    def __init__(self, seed, steps):
        self.random, self.steps, self.log, self.count, self.begin = random.Random(seed), steps, [], 0, time.monotonic()
        self.power_until = None
        self.texts = {}  # what the project has, by the answers so far
        self.commits, self.branches, self.trees, self.chats = [], [], {}, []
        self.workers = {}  # by their tasks, what they have done

    def note(self, *what):
        self.log.append(f"{time.monotonic() - self.begin:5.2f} s  " + " ".join(str(it) for it in what))

    def live(self):
        with Disk() as disk, tempfile.TemporaryDirectory() as server:
            tempfile.tempdir = str(disk.place)
            try:
                with World(self.answer) as self.world:
                    self.server = server
                    self.set_up()
                    threading.Thread(target=self.others_write, args=[disk], daemon=True).start()
                    cut, last = threading.Timer(self.random.uniform(0, 4), self.cut, [disk]), self.random.randrange(self.steps)
                    with contextlib.suppress(OSError, EOFError, Refused, TimeoutError, subprocess.CalledProcessError):
                        for at in itertools.count():
                            if at == last:
                                cut.start()
                            self.random.choice([self.commits_files, self.commits_files, self.copies_files, self.pulls, self.begins_branch, self.has_work_done,
                                                self.has_work_done, self.begins_apart, self.hires, self.hires, self.approves, self.approves])()
                    cut.join()
                    disk.take_out()
                    # Some program of somebody else may still have the old one among its mounts.
                    shell(f"cd {disk.folder}; cp --sparse=always image new; mv new image")
                    disk.mount()
                    self.note("the power is back")
                    disk.take_out()
                    shell(f"e2fsck -fn {disk.folder}/image")
                    disk.mount()
                    self.check()
            finally:
                tempfile.tempdir = None

    def others_write(self, disk):
        """Programs that wait for the disk, as a browser does: by that the names of all new files get there before what is in them."""
        with contextlib.suppress(OSError):
            while not self.power_until:
                with open(disk.place / "others", "w") as file:
                    file.write("Others")
                    file.flush()
                    os.fsync(file.fileno())
                time.sleep(0.01)

    def set_up(self):
        self.project = self.world.project
        for at in range(300):
            place = self.project / f"part{at % 20}/old{at}.txt"
            place.parent.mkdir(exist_ok=True)
            place.write_text(f"Old text {at}\n" * 20)
            self.texts[place.relative_to(self.project)] = place.read_text()
        self.world.run(f"git add -A; git commit -qm Texts; git clone -q --bare . {self.server}/origin; git remote add origin {self.server}/origin;"
                       f"git fetch -q; git branch -q -u origin/main; git clone -q {self.server}/origin {self.server}/colleague")
        self.window = self.world.open()
        self.window("open_workspace", request={"path": self.project})
        self.chat = self.window.chat()
        self.window("set_session_permission_mode", sessionId=self.chat, mode="full_access", workspacePath=self.project)
        os.sync()

    def cut(self, disk):
        self.power_until = time.monotonic()
        disk.cut()
        self.note("THE POWER IS GONE")

    def ask(self, command, **params):
        """Only what was answered before counts as done."""
        answer = self.window(command, **params)
        if self.power_until:
            raise EOFError
        self.note(command, "is done")
        return answer

    def git(self, command, **params):
        return self.ask("git_" + command, repositoryPath=self.project, params=params)

    def new_texts(self, folder):
        self.count += 1
        return {pathlib.Path(folder, f"new{self.count}-{at}.txt"): f"New text {self.count}, {at}\n" * 30 for at in range(self.random.choice([1, 3, 40]))}

    def write(self, place, texts):
        for path, text in texts.items():
            (place / path).parent.mkdir(exist_ok=True)
            (place / path).write_text(text)

    # -- What the user does
    def commits_files(self):
        texts = self.new_texts("his")
        self.write(self.project, texts)
        self.git("add_files", files=[str(it) for it in texts])
        self.git("commit", message=f"Commit {self.count}")
        self.texts |= texts
        self.commits.append(f"Commit {self.count}")

    def copies_files(self):
        self.count += 1
        self.ask("copy_file", sourcePath=self.project / "part0", destinationPath=self.project / f"copy{self.count}")
        self.texts |= {pathlib.Path(f"copy{self.count}", it.name): text for it, text in self.texts.items() if it.parts[0] == "part0"}

    def pulls(self):
        texts = self.new_texts("of_colleagues")
        self.write(pathlib.Path(self.server, "colleague"), texts)
        shell(f"cd {self.server}/colleague; git add -A; git -c user.name=Al -c user.email=al@example.com commit -qm 'Pulled {self.count}'; git push -q")
        self.ask("git_checkout_branch", repositoryPath=self.project, branchName="main")
        self.git("pull", rebase=False)
        self.texts |= texts
        self.commits.append(f"Pulled {self.count}")

    def begins_branch(self):
        self.count += 1
        self.ask("git_create_branch", repositoryPath=self.project, branchName=f"topic{self.count}")
        self.branches.append(f"topic{self.count}")
        self.ask("git_checkout_branch", repositoryPath=self.project, branchName="main")

    def approves(self):
        for asked in self.window("brask_super_agent_list_approvals", status="pending")[:1]:
            answer = self.ask("brask_super_agent_resolve_approvals", approvalIds=[asked["id"]], decision="approve")["results"][0]
            self.note(answer["status"], answer["message"])
            if answer["status"] == "approved":
                self.texts |= self.workers.pop(asked["branch"].removeprefix("brask/"))

    # -- What agents do for him
    def answer(self, asked):
        if asked["messages"][-1]["role"] == "tool" or not asked.get("tools"):
            return "Done"
        said = " ".join(text_of(it) for it in asked["messages"] if it["role"] == "user")
        task = re.findall(r"task-\d+", said)
        return call("ExecCommand", command=self.lines[task[-1]], description="Work") if task else "Done"

    lines = {}

    def new_task(self, line):
        self.count += 1
        self.lines[f"task-{self.count}"] = line
        return f"task-{self.count}"

    def has_work_done(self):
        """A command destroys some files, and changes others."""
        known = self.random.sample(sorted(it for it in self.texts if it.name.startswith("old")), 3)
        before = {it: self.texts[it] for it in known}
        task = self.new_task(f"echo Gone >{known[0]}; rm {known[1]}; echo More >>{known[2]}")
        turn = self.window.begin(self.chat, task)
        self.chats.append((turn, before))
        for it in known:
            del self.texts[it]
        self.window.end(turn)
        self.note("a turn has changed", *known)

    def begins_apart(self):
        chat = self.window.chat()
        tree = self.ask("worktree_bind_session", sessionId=chat, projectWorkspacePath=self.project)["workspacePath"]
        self.trees[chat] = pathlib.Path(tree)

    def hires(self):
        texts = self.new_texts("of_workers")
        task = self.new_task("mkdir -p of_workers; " + "; ".join(f"yes '{text.splitlines()[0]}' | head -30 >{path}" for path, text in texts.items()))
        run = self.window("brask_super_agent_dispatch_mission", leadAssistantId="anna", title=task, workspacePath=self.project, templateIds=["coder"],
                          allowedPaths=["of_workers"])["workers"][0]["id"]
        for _ in range(600):
            status = {it["id"]: it for it in self.window("brask_super_agent_list_workers", includeTerminal=True)}[run]["status"]
            if status not in ("queued", "running", "starting"):
                break
            time.sleep(0.05)
        if self.power_until:
            raise EOFError
        self.note("a worker is", status)
        self.workers[task] = texts

    # -- What has to hold
    def check(self):
        for place in (self.project, *self.trees.values()):
            assert place.exists(), f"{place} is gone"
            for line in ("status --porcelain", "log --oneline -3", "fsck", "fetch"):
                told = self.world.run(f"cd {place}; git {line} 2>&1 || echo FAILED")
                assert not re.search("FAILED|error|fatal|missing|corrupt|\\bbad ", told), f"git {line} in {place}: {told}"
        known = self.world.run("git log --all --format=%s")
        assert not (lost := [it for it in self.commits if it not in known.splitlines()]), f"lost commits: {lost}"
        names = self.world.run("git for-each-ref --format='%(refname:short)' refs/heads").split()
        assert not (lost := [it for it in self.branches if it not in names]), f"lost branches: {lost}"
        self.expect(self.project, self.texts, "lost files")
        self.window = self.world.open()
        self.wait_for_texts()
        for chat, tree in self.trees.items():
            self.expect(tree, dict.fromkeys([pathlib.Path("part0/old0.txt")], "Old text 0\n" * 20), "a chat's own tree lacks")
        if self.chats:
            answer = self.goes_back()
            self.note("going back", answer["status"], answer.get("unrestoredReasons"))
            before = {path: text for _, texts in self.chats for path, text in texts.items() if str(path) not in answer.get("unrestoredFiles", [])}
            self.expect(self.project, before, "going back leaves untold")
        for asked in self.window("brask_super_agent_list_approvals", status="pending"):
            answer = self.window("brask_super_agent_resolve_approvals", approvalIds=[asked["id"]], decision="approve")["results"][0]
            self.note("approving later", answer["status"], answer["message"])
            if answer["status"] == "approved":
                self.expect(self.project, self.workers.get(asked["branch"].removeprefix("brask/"), {}), "a worker's work is lost")
        self.power_until = None
        self.commits_files()
        self.begins_apart()

    def wait_for_texts(self):
        """The daemon fills what git has written, and the disk has lost. Files that turns have changed are for going back."""
        of_turns = {str(path) for _, texts in self.chats for path in texts}
        known = [self.project / it for it in self.world.run("git ls-files").splitlines() if it not in of_turns]
        for _ in range(600):
            empty = [it for it in known if it.exists() and not it.stat().st_size]
            if not empty and not (self.project / ".git/index.lock").exists():  # of a git that had no power
                return
            time.sleep(0.1)
        raise AssertionError(f"{len(empty)} files stay empty, such as {empty[:3]}")

    def goes_back(self):
        self.window("git_checkout_branch", repositoryPath=self.project, branchName="main")  # the power may have gone on a new one
        for _ in range(100):
            try:
                return self.window("rewind_session_to_turn", sessionId=self.chat, workspacePath=self.project, targetTurnId=self.chats[0][0],
                                   workspaceScope="conversationAndWorkspace")
            except Refused as refusal:  # as long as a turn goes on that was cut off
                told = refusal
            time.sleep(0.3)
        raise AssertionError(f"the chat doesn't go back: {told}")

    def expect(self, place, texts, complaint):
        wrong = {str(it): (place / it).read_text()[:20] if (place / it).exists() else None for it, text in texts.items()
                 if not (place / it).exists() or (place / it).read_text() != text}
        assert not wrong, f"{complaint}: {len(wrong)} of {len(texts)}, such as {list(wrong.items())[:3]}"


if __name__ == "__main__":
    live_days(Morning, __doc__, days=20, steps=12)
