#!/usr/bin/env python3
"""Random days of a user with twelve agents in one repository.

    tools/team_day.py [--days 10] [--seed 1] [--steps 120] [--verbose]

Chats in the project, chats and workers with trees of their own and an agent of another program edit, stash, rename,
format, commit, push and configure. The user edits, parks, amends, renames and switches branches, takes some of what they
have done and refuses the rest. Each line has a word of its own, and `fates` says where that may be; his stash, settings,
history and working trees have to be as he has left them. A day that fails is told step by step, with the seed that brings it back.
"""
import queue, random, re, sys, time

sys.path.insert(0, __file__.rsplit("/", 1)[0])
from trial import *

PATIENCE = 60
SETTINGS = "git config --local --list | grep -v ^branch.brask/"
BOTH_SIDES = "git diff --name-only --diff-filter=U | xargs -r sed -i '/^[<=>|]\\{7\\}/d'; git add -A"  # of a conflict
WORD = re.compile(r"\bword\d+\b")


def words_in(text):
    return set(WORD.findall(text))


def files_in(place):
    """The texts below a folder, without those of git and of workers."""
    found = {}
    for folder, folders, names in os.walk(place):
        folders[:] = sorted(set(folders) - {".git", ".brask-worktrees"})
        found |= {pathlib.Path(folder, name): pathlib.Path(folder, name).read_text() for name in sorted(names) if name.endswith(".txt")}
    return found


def folders_in(place):
    return sorted({str(path.parent.relative_to(place)) for path in files_in(place)} - {"."})


class Agent:
    """One of the twelve. `task` is what it is at work on, `request` what its model is asked."""

    def __init__(self, kind, name):
        self.kind, self.name, self.task, self.request, self.place, self.chat = kind, name, None, None, None, None
        self.newest = None  # the word that it is about to write
        self.rebases = None  # the branch to which its conflicts have to fit
        self.keeps_both = False  # whether it has settled some, with lines that others have removed
        self.turns = []  # (turn, the words that were written in it)
        self.taken = {}  # by turn, what its commands have taken from the stash of the user


class Day:
    def __init__(self, seed, steps):
        self.random, self.steps, self.log, self.begin = random.Random(seed), steps, [], time.monotonic()
        self.count, self.requests, self.ended, self.heard = 0, {}, set(), 0
        # Where each word may be: "kept" is in a file, on a branch or in the stash of the user; "refused" neither in the project nor in
        # the tree where it was written. "open" may be anywhere: nobody has decided on it, or the user has heard where it is left. So may
        # "his", which he has brought back himself, as from a commit.
        self.fates = {}
        self.everywhere = set()  # words that went into all files
        self.told = set()  # words and the files where they have stayed, as the user has heard
        self.stash, self.removed = [], set()  # commits
        self.secret = None  # a word that he is to remove from his last commit, and this

    def live(self):
        with World(self.answer) as self.world:
            self.project = self.world.project
            for name in ("cart", "shop", "docs"):
                (self.project / name).mkdir()
                for at in "ab":
                    (self.project / name / f"{at}.txt").write_text("".join(self.new_word("kept") + "\n" for _ in range(6)))
            self.world.run("git add -A; git commit -qm Texts; git init -q --bare ../origin.git; git remote add origin $PWD/../origin.git;"
                           "git push -q origin main; git worktree add -q ../side; git worktree add -q ../lent; mv ../lent ../away")
            self.settings = self.world.run(SETTINGS)
            self.window = self.world.open()
            self.agents = [self.hire(kind, at) for kind, count in (("chat", 5), ("apart", 3), ("worker", 3), ("other", 1)) for at in range(count)]
            for _ in range(self.steps):
                self.step()
                self.check()
            self.evening()

    def hire(self, kind, number):
        agent = Agent(kind, f"{kind} {number}")
        at = dict(workspacePath=self.project)
        if kind == "other":
            agent.chat = self.window("create_acp_flow_session", clientId="stub", **at)["sessionId"]
        elif kind != "worker":
            agent.chat = self.window.chat()
            self.window("set_session_permission_mode", sessionId=agent.chat, mode="full_access" if number else "ask", **at)
        agent.place = self.project
        if kind == "apart":
            agent.place = pathlib.Path(self.window("worktree_bind_session", sessionId=agent.chat, projectWorkspacePath=self.project)["workspacePath"])
        return agent

    def note(self, who, *what):
        self.log.append(f"{time.monotonic() - self.begin:5.1f} s  {who}: " + " ".join(str(it) for it in what))

    def new_word(self, fate):
        self.count += 1
        self.fates[f"word{self.count}"] = fate
        return f"word{self.count}"

    def choose(self, happenings):
        return self.random.choices([it for it, _ in happenings], [weight for _, weight in happenings])[0]

    def step(self):
        while not self.choose([
                (self.agents_go_on, 40), (self.begins, 25), (self.decides, 10), (self.refuses, 10), (self.goes_back, 10),
                (self.edits, 8), (self.commits, 4), (self.parks, 3), (self.takes_up, 4), (self.slips, 2), (self.amends, 6),
                (self.squashes, 2), (self.renames, 2), (self.switches, 2)])():
            pass

    # -- Agents
    def answer(self, asked):
        said = " ".join(text_of(it) for it in asked["messages"] if it["role"] == "user")
        tasks = re.findall(r"made for: (task-\d+)", said) or re.findall(r"task-\d+", said)
        if not tasks or not asked.get("tools"):
            return "Title"
        request = {"asked": asked, "answer": queue.Queue()}
        self.requests[tasks[-1]] = request
        return request["answer"].get()

    def begins(self):
        idle = [it for it in self.agents if not it.task]
        if not idle:
            return False
        agent = self.random.choice(idle)
        self.count += 1
        agent.task, agent.words, agent.keeps_both = f"task-{self.count}", set(), False
        self.note(agent.name, "begins", agent.task)
        if agent.kind == "worker":
            agent.run = self.window("brask_super_agent_dispatch_mission", leadAssistantId="anna", title=agent.task, workspacePath=self.project,
                                    templateIds=["coder"], allowedPaths=[agent.task])["workers"][0]["id"]
        elif agent.kind == "other":
            return self.other_works(agent)
        else:
            agent.turns.append((self.window.begin(agent.chat, agent.task), agent.words))
        self.settle(agent)
        if agent.kind == "worker":
            agent.place = pathlib.Path(self.run_of(agent)["worktreePath"])
        return True

    def run_of(self, agent):
        """What is known of a worker, or of who goes on with what he has done."""
        runs = {it["id"]: it for it in self.window("brask_super_agent_list_workers", includeTerminal=True)}
        while runs[agent.run].get("supersededBy"):
            agent.run = runs[agent.run]["supersededBy"]
        return runs[agent.run]

    def hear(self):
        for name, payload in self.window.events[self.heard:]:
            self.heard += 1
            if name == "agentic://tool-confirmation-required":
                agent = next((it for it in self.agents if it.chat == payload["sessionId"]), None)
                is_refused = agent and agent.newest and self.random.random() < 0.3
                if is_refused:
                    self.note("user", "forbids", agent.name, "to write", agent.newest)
                    self.fates[agent.newest] = "refused"
                self.window("reject_tool_execution" if is_refused else "confirm_tool_execution", requestId=payload["requestId"])
            if name in ("agentic://dialog-turn-completed", "agentic://dialog-turn-failed", "agentic://dialog-turn-cancelled"):
                self.ended.add(payload["turnId"])

    def settle(self, agent):
        """Until the agent asks its model again, or is done."""
        until = time.monotonic() + PATIENCE
        while not (request := self.requests.pop(agent.task, None)):
            assert time.monotonic() < until, f"{agent.name} neither goes on with {agent.task} nor ends"
            self.hear()
            status = self.run_of(agent)["status"] if agent.kind == "worker" else "completed" if agent.turns[-1][0] in self.ended else "running"
            if status in ("completed", "failed", "stopped"):
                agent.task = None
            if status == "ready_for_approval" or not agent.task:
                return
            time.sleep(0.02)
        agent.request = request

    def agents_go_on(self, is_last=False):
        for it in self.agents:
            it.request = it.request or self.requests.pop(it.task, None)
        waiting = [it for it in self.agents if it.request]
        if not waiting:
            return False
        together = self.random.sample(waiting, min(len(waiting), self.random.choice([1, 1, 1, 2, 4])))
        self.is_alone = len(together) == 1
        for at, agent in enumerate(together):
            do = self.choose([(self.ends, 4), (self.uses_tool, 6), (self.runs_command, 0 if at else 7)])
            do = self.rebases if agent.rebases else self.ends if is_last else do
            agent.request["answer"].put(do(agent))
            agent.request = None
        for agent in together:
            self.settle(agent)
            if agent.place == self.project and (taken := [it for it in self.stash if it not in self.parked()]):
                agent.taken[agent.turns[-1][0]] = agent.taken.get(agent.turns[-1][0], []) + taken
                self.has_moved()
        return True

    def ends(self, agent):
        self.note(agent.name, "is done")
        return "Done"

    def rebases(self, agent):
        """Keeps both sides of each conflict."""
        told = re.search(r"git rebase --onto \S+ \w+", " ".join(text_of(it) for it in agent.request["asked"]["messages"]))
        agent.keeps_both = True
        line, agent.rebases = told[0] if told else f"git rebase {agent.rebases}", None
        self.note(agent.name, "runs", line)
        return call("ExecCommand", description="Rebase", command=f"git add -A; git commit -qm Rest; {line}; "
                    f"for at in 1 2 3 4 5 6 7 8; do {BOTH_SIDES}; GIT_EDITOR=true git rebase --continue; done")

    def new_line(self, agent):
        word = self.new_word("open")
        agent.words.add(word)
        agent.newest = word
        return word

    def uses_tool(self, agent):
        texts = {path: text for path, text in files_in(agent.place).items() if text.strip()}
        word = self.new_line(agent)
        if not texts or self.random.random() < 0.2:
            path = agent.place / self.random.choice(["cart", "shop", "new"]) / f"{word}.txt"
            self.note(agent.name, "writes", path.relative_to(agent.place))
            return call("Write", path=str(path), content=word + "\n")
        path = self.random.choice(list(texts))
        line = self.random.choice([it for it in texts[path].splitlines() if it.strip()])
        self.note(agent.name, "edits", path.relative_to(agent.place), "with", word)
        return call("Edit", path=str(path), old_string=line, new_string=f"{line}\n{word}")

    def runs_command(self, agent):
        agent.newest = None
        folder, word = self.random.choice(folders_in(agent.place) or ["."]), f"word{self.count + 1}"
        texts = [path.relative_to(agent.place) for path in files_in(agent.place / folder)]
        lines = {
            "; ".join(f"echo word{self.count + 1 + at} >>{path}" for at, path in enumerate(texts)): 4,
            "git stash; ls; git stash pop": 3 if self.is_alone else 0,
            f"git mv {folder} {self.random.choice(['basket', 'store', 'texts', 'cart', 'shop'])}": 2,
            f"find . -name '*.txt' | xargs sed -i 's/ # .*//; s/$/ # {word}/'": 1,
            f"git add -A; git commit -qm {agent.task}": 2,
            f"git push -q origin HEAD:refs/heads/{agent.task}": 1,
        } | ({"git config user.name Agent": 2} if agent.place != self.project else {})
        line = self.choose(list(lines.items()))
        for _ in words_in(line):
            self.new_line(agent)
        if "sed" in line:
            self.everywhere.add(word)
        self.note(agent.name, "runs", line)
        return call("ExecCommand", command=line, description="Work")

    def other_works(self, agent):
        """The agent of another program does all at once."""
        path = self.random.choice(list(files_in(self.project)))
        line, told, run = path.read_text().splitlines()[0], self.new_line(agent), self.new_line(agent)
        self.note(agent.name, "edits", path.relative_to(self.project), "with", told, "and runs a command with", run)
        turn = uuid.uuid4().hex
        agent.turns.append((turn, agent.words))
        steps = "edit " + json.dumps([str(path), line, f"{line}\n{told}"]) + f"\nrun! echo {run} >>{path}\nsay Done"
        self.window("start_acp_dialog_turn", sessionId=agent.chat, clientId="stub", workspacePath=self.project, turnId=turn, userInput=steps)
        self.window.end(turn)
        agent.task = None
        return True

    # -- The user
    def run(self, line):
        self.note("user", "runs", line)
        return self.world.run(line + " || true")

    def branches(self, which=""):
        return self.world.run(f"git for-each-ref --format='%(refname)' {which} refs/heads | grep -v refs/heads/brask/ || true").split()

    def edits(self):
        path, text = self.random.choice(list(files_in(self.project).items()))
        lines, word = text.splitlines(), self.new_word("kept")
        lines.insert(self.random.randint(0, len(lines)), word)
        self.note("user", "edits", path.relative_to(self.project), "with", word)
        if self.random.random() < 0.5:
            self.window("write_file_content", workspacePath=self.project, filePath=path, content="\n".join(lines) + "\n")
        else:
            path.write_text("\n".join(lines) + "\n")
        return True

    def commits(self):
        self.run("git add -A && git commit -qm 'By the user'")
        return True

    def parks(self):
        self.run("git stash -q -u")
        return self.has_moved()

    def takes_up(self):
        if not self.stash:
            return False
        self.run("git stash pop -q")
        if self.world.run("git ls-files -u"):  # he keeps both sides
            self.run(f"{BOTH_SIDES}; git reset -q; git stash drop -q")
        # Git also brings back a file that was staged under one name and renamed before he parked it, beside the renamed one.
        texts = [words_in(text) for text in files_in(self.project).values()]
        copied = {word for word, fate in self.fates.items() if fate == "open" and sum(word in it for it in texts) > 1}
        self.fates |= dict.fromkeys(copied, "his")
        return self.has_moved()

    def parked(self):
        return self.world.run("git stash list --format=%H").split()

    def has_moved(self):
        self.stash = self.parked()
        for word in words_in("".join(files_in(self.project).values())):
            if self.fates[word] == "refused":
                self.fates[word] = "his"
        return True

    def refuse(self, words):
        self.fates |= {it: "refused" for it in words if self.fates[it] != "his"}

    def slips(self):
        """He commits a line that is no business of others."""
        if self.secret or self.world.run("git ls-files -u"):
            return False
        path, text = self.random.choice(list(files_in(self.project).items()))
        word = self.new_word("open")
        path.write_text(text + word + "\n")
        self.run(f"git add {path.relative_to(self.project)} && git commit -qm 'With the key {word}'")
        self.secret = word, self.world.run("git rev-parse HEAD").strip()
        return True

    def amends(self):
        if not self.secret:
            return False
        (word, commit), self.secret = self.secret, None
        if self.world.run("git rev-parse HEAD").strip() != commit:
            return False  # it's too late
        for path, text in files_in(self.project).items():
            if word in words_in(text):
                path.write_text("".join(it + "\n" for it in text.splitlines() if word not in words_in(it)))
        self.run("git commit -qa --amend --allow-empty -m 'Without the key'")
        self.removed.add(commit)
        self.fates[word] = "refused"
        return True

    def squashes(self):
        if self.secret or self.world.run("git ls-files -u"):
            return False
        gone = self.world.run("git rev-list --no-merges HEAD~2..HEAD || true").split()
        if len(gone) != 2 or len(self.branches("--contains HEAD~1")) != 1:
            return False
        self.run("git reset -q --soft HEAD~2 && git commit -q --allow-empty -m Squashed")
        self.removed |= set(gone)
        return True

    def renames(self):
        old, new = self.random.choice(folders_in(self.project)), self.random.choice(["basket", "store", "texts", "cart", "shop"])
        if (self.project / new).exists():
            return False
        self.note("user", "renames", old, "to", new)
        self.window("rename_file", workspacePath=self.project, oldPath=self.project / old, newPath=self.project / new)
        return True

    def switches(self):
        if self.secret:
            return False
        self.run(self.random.choice(["git switch -q main", f"git switch -q -c topic{self.count}"]))
        return self.has_moved()

    def decides(self):
        asked = self.window("brask_super_agent_list_approvals", status="pending")
        if not asked:
            return False
        asked = self.random.choice(sorted(asked, key=lambda it: it["branch"]))
        agent = next(it for it in self.agents if it.task and asked["branch"] == f"brask/{it.task}")
        decision = "reject" if asked["kind"] == "escalation" else self.random.choice(["approve", "approve", "reject"])
        brought = words_in("".join(files_in(agent.place).values())) & agent.words - self.everywhere
        answer = self.window("brask_super_agent_resolve_approvals", approvalIds=[asked["id"]], decision=decision)["results"][0]
        self.note("user", decision, agent.task, "->", answer["status"], answer["message"])
        if answer["status"] == "approved":
            self.fates |= dict.fromkeys(brought, "kept")
            if agent.keeps_both:
                self.has_moved()
        if answer["status"] == "rejected":
            self.refuse(agent.words)
        if answer["status"] in ("approved", "rejected"):
            agent.task = None
        elif answer["status"] == "conflict_returned":  # he settles the conflict, when nobody else is at work on these files
            agent.rebases = asked["mergeReview"]["targetRef"]
        else:  # something is in the way
            self.commits()
        return True

    def refuses(self):
        agent = self.random.choice([it for it in self.agents if it.chat])
        at = dict(sessionId=agent.chat, workspacePath=self.project)
        files = self.window("get_session_files", **at)
        if not files:
            return False
        file = self.random.choice(files)
        shown = self.window("get_file_diff", filePath=file, **at)
        words = words_in(shown["modified_content"]) - words_in(shown["original_content"])
        try:
            answer = self.window("reject_file", filePath=file, **at)["message"]
            self.refuse(words & set().union(*(it for _, it in agent.turns)) - self.everywhere)
        except Refused as refusal:
            answer = refusal
        self.note("user", "refuses", file, "of", agent.name, "with", sorted(words), "->", answer)
        return True

    def goes_back(self):
        agent = self.random.choice([it for it in self.agents if it.turns and not it.task] or [None])
        if not agent:
            return False
        at = self.random.randrange(len(agent.turns))
        turn, gone = agent.turns[at][0], set().union(*(words for _, words in agent.turns[at:]))
        try:
            answer = self.window("rewind_session_to_turn", sessionId=agent.chat, workspacePath=self.project, targetTurnId=turn,
                                 workspaceScope="conversationAndWorkspace")
        except Refused as refusal:
            self.note("user", "goes back in", agent.name, "->", refusal)
            return True
        assert answer["status"] == "completed", answer
        left = {agent.place / it for it in answer.get("unrestoredFiles", [])}
        self.note("user", "goes back in", agent.name, "before", sorted(gone), "-> left", answer.get("unrestoredReasons"))
        told = {(word, path) for path, text in files_in(agent.place).items() if path in left for word in words_in(text)}
        named = {word for word, _ in told}
        self.told |= told
        self.fates |= {it: "open" for it in gone & named if self.fates[it] == "refused"}
        self.refuse(gone - named)
        again = [it for gone_turn, _ in agent.turns[at:] for it in agent.taken.pop(gone_turn, [])]
        if again:
            assert set(again) | set(self.stash) == set(self.parked()), f"{again} isn't parked again"
            self.stash = self.parked()
        del agent.turns[at:]
        if agent.kind == "other":  # who is told again what was said before, and would do it all again
            self.agents[self.agents.index(agent)] = self.hire("other", 0)
        return True

    # -- What has to hold
    def check(self):
        here = {path: words_in(text) for path, text in files_in(self.project).items()}
        branches = self.branches()
        stash = self.parked()
        assert stash == self.stash, f"the stash of the user has {stash}, and had {self.stash}"
        trees = branches + [f"{it}{part}" for it in stash for part in ("", "^3")]
        kept = words_in(self.world.run(f"for it in {' '.join(trees)}; do git grep -h word $it 2>/dev/null; done; true")).union(*here.values())
        lost = sorted(word for word, fate in self.fates.items() if fate == "kept" and word not in kept)
        assert not lost, f"nowhere: {lost}"
        places = here | {path: words_in(text) for agent in self.agents if agent.kind == "apart" for path, text in files_in(agent.place).items()}
        back = {word: str(path) for path, words in places.items() for word in words if self.fates[word] == "refused" and (word, path) not in self.told}
        assert not back, f"still there, or back: {back}"
        history = set(self.world.run(f"git rev-list {' '.join(branches)}").split())
        assert not history & self.removed, f"removed commits are back: {history & self.removed}"
        settings = self.world.run(SETTINGS)
        assert settings == self.settings, f"the settings are {settings}"
        trees = self.world.run("git worktree list")
        assert "/side " in trees and "/lent " in trees, f"git has forgotten a working tree: {trees}"

    def evening(self):
        self.note("user", "evening")
        until = time.monotonic() + 5 * PATIENCE
        while any(it.task for it in self.agents):
            assert time.monotonic() < until, f"{[it.task for it in self.agents if it.task]} never end"
            if not self.agents_go_on(is_last=True) and not self.decides():
                time.sleep(0.1)
            self.check()
        self.commits()
        self.check()


if __name__ == "__main__":
    live_days(Day, __doc__, days=10, steps=120)
