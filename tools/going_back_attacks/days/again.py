from day import *
def twice(d):
    """The application repeats the request, or he clicks twice; his notes were only ever his."""
    t = d.ask(d.C, call("CallDeferredTool", name="job_start", arguments={"title": "Server", "command": "exec python3 -m http.server 0", "wakeOnComplete": False}))
    d.pause(); d.his("notes.md", new="A long text of mine, an hour's work "); d.pause()
    back = lambda: d.two("rewind_session_to_turn", sessionId=d.C, workspacePath=d.project, targetTurnId=t, workspaceScope="conversationAndWorkspace")
    one = back(); d.tell(one); d.say("   notes:", repr(d.text("notes.md")))
    d.his("notes.md", new="written after going back "); d.his("notes.md", "Call the bank"); d.pause()
    try:
        two = back(); d.tell(two); d.say("   undo:", two.get("undoSnapshotId")); d.say("   notes:", repr(d.text("notes.md")))
        if two.get("undoSnapshotId"):
            d.tell(d.two("rewind_session_to_turn", sessionId=d.C, workspacePath=d.project, targetTurnId=two["undoSnapshotId"], workspaceScope="conversationAndWorkspace")); d.say("   notes after the undo:", repr(d.text("notes.md")))
    except Refused as fault: d.say("REFUSED", str(fault)[:300])
def twice_at_once(d):
    t = d.ask(d.C, call("CallDeferredTool", name="job_start", arguments={"title": "Server", "command": "exec python3 -m http.server 0", "wakeOnComplete": False}))
    d.pause(); d.his("notes.md", new="An hour's work "); d.pause()
    ids = [d.two.send("rewind_session_to_turn", sessionId=d.C, workspacePath=d.project, targetTurnId=t, workspaceScope="conversationAndWorkspace") for _ in range(2)]
    for i in ids:
        try: d.tell(d.two.result(i))
        except Refused as fault: d.say("REFUSED", str(fault)[:300])
    d.say("   notes:", repr(d.text("notes.md")))
ACTS = [twice, twice_at_once]
if __name__ == "__main__":
    import day; day.ACTS = ACTS; day.evening = lambda d: None
    live(int(sys.argv[1]), float(sys.argv[2]), sys.argv[3:])
