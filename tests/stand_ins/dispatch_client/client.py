#!/usr/bin/env python3
"""The program that runs jobs on another machine: called as "dispatch METHOD", it reads a request from
its input and prints a receipt. It keeps everything in "jobs" in the home directory.

There it writes what it was asked to "calls". A file "refuse-METHOD" has it fail once, after as many
calls as the file says; with "hold-METHOD" it makes a file "holding" and waits until that file is gone.
"""
import base64
import hashlib
import json
import pathlib
import subprocess
import sys
import time

HOME = pathlib.Path.home() / "jobs"
CAPABILITIES = """product_identity persistent_jobs cursor_events workspace_serialization
    approval_auto approval_reject_and_report approval_remote frontend_event_projection append_message
    event_log_completeness workspace_git_worktree workspace_git_bundle_upload workspace_git_sync
    dispatch_worker_cli_profile per_turn_options session_query inline_attachments reasoning_presets
    detached_worker""".split()


def git(*arguments):
    return subprocess.run(["git", *map(str, arguments)], capture_output=True, text=True, check=True).stdout


def bundle(request):
    return HOME / (request["jobId"] + ".bundle")


def probe(request):
    return {"productId": "brask", "dataNamespace": "brask", "protocolVersion": 6,
            "capabilities": CAPABILITIES, "os": "Linux", "arch": "x86_64"}


def provision(request):
    repository = HOME / request["repoKey"]
    checkout = HOME / ("work-" + request["jobId"])
    if not repository.exists():
        if not bundle(request).with_suffix(".whole").exists():
            return {"needsBundle": True}
        git("clone", "-q", "--bare", bundle(request), repository)
    if not checkout.exists():
        git("-C", repository, "worktree", "add", "-q", "--detach", checkout, request["baseCommit"])
    return {"provisioned": True, "workspacePath": f" {checkout}\n"}


def begin(request):
    HOME.joinpath("declared").write_text(json.dumps(request))
    partial = bundle(request)
    partial.touch()
    return {"accepted": True, "offset": partial.stat().st_size}


def chunk(request):
    with bundle(request).open("ab") as file:
        assert file.tell() == request["offset"]
        file.write(base64.b64decode(request["dataBase64"], validate=True))
        return {"accepted": True, "offset": file.tell()}


def commit(request):
    declared = json.loads(HOME.joinpath("declared").read_text())
    data = bundle(request).read_bytes()
    whole = len(data) == declared["size"] and hashlib.sha256(data).hexdigest() == declared["sha256"]
    if whole:
        bundle(request).with_suffix(".whole").touch()
    return {"committed": whole}


def submit(request):
    HOME.joinpath("submitted").write_text(json.dumps(request))
    return {"accepted": True, "jobId": request["jobId"], "sessionId": request["sessionId"],
            "state": "running"}


METHODS = {
    "probe": probe,
    "__workspace_provision": provision,
    "__workspace_bundle_begin": begin,
    "__workspace_bundle_chunk": chunk,
    "__workspace_bundle_commit": commit,
    "submit": submit,
    "status": lambda request: {"state": "succeeded", "events": [], "cursor": 0},
    "cancel": lambda request: {"cancelled": HOME.joinpath("submitted").exists()},
    "append": lambda request: {"messageId": request["messageId"], "accepted": True},
}


def main():
    method = sys.argv[2]
    request = json.load(sys.stdin)
    HOME.mkdir(exist_ok=True)
    with HOME.joinpath("calls").open("a") as calls:
        print(method.lstrip("_"), request.get("offset", ""), sep="", file=calls)
    refuse, hold = HOME / f"refuse-{method}", HOME / f"hold-{method}"
    if refuse.exists():
        more = int(refuse.read_text())
        if more == 0:
            refuse.unlink()
            print(json.dumps({"error": "not now"}))
            sys.exit(3)
        refuse.write_text(str(more - 1))
    while hold.exists():
        HOME.joinpath("holding").touch()
        time.sleep(0.05)
    print(json.dumps(METHODS[method](request)))


if __name__ == "__main__":
    main()
