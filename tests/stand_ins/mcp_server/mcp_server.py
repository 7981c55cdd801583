#!/usr/bin/env python3
"""An MCP server whose tools do what tests need: answer, ask the user, hang, die.

  mcp_server.py [--http] [--slow SECONDS] [--beside SERVERS] [--diary FILE]

On standard streams, or over HTTP at the URL that it prints. It is slow to greet, and notes in the
diary when it begins, when it is ready, when it hangs, and what it is told. It doesn't greet before so
many have begun by the diary.
"""
import argparse
import http.server
import itertools
import json
import os
import queue
import sys
import threading
import time

TEXT = {"type": "object", "properties": {"text": {"type": "string"}}}
TOOLS = [
    {"name": "echo", "description": "Says the same.", "inputSchema": TEXT},
    {"name": "ask.user", "description": "Asks the user.", "inputSchema": TEXT},
    {"name": "picture", "inputSchema": "none", "annotations": {"readOnlyHint": True}},
    {"name": "hang"}, {"name": "die"}, {"name": "babble"}, {"name": "close"},
]
options = None
write_lock = threading.Lock()
questions = itertools.count(1)
replies = {}


def note(line):
    if options.diary:
        with open(options.diary, "a") as diary:
            diary.write(line + "\n")


def begun():
    if not options.beside:
        return 0
    with open(options.diary) as diary:
        return diary.read().count("begins")


class Refusal(Exception):
    pass


def text(value):
    return {"content": [{"type": "text", "text": value}]}


def heed(message):
    take_reply(message)
    if "method" in message and "id" not in message:
        note(f"{message['method']} {message.get('params', {}).get('requestId', '')}")


def call_tool(name, arguments, send):
    if name == "echo":
        return text(arguments.get("text", ""))
    if name == "ask.user":
        question = f"q{next(questions)}"
        replies[question] = queue.Queue()
        send({"jsonrpc": "2.0", "id": question, "method": "elicitation/create",
              "params": {"message": arguments.get("text", "")}})
        reply = replies[question].get()
        return text(json.dumps(reply.get("result", reply.get("error"))))
    if name == "picture":
        return {"content": [{"type": "image", "data": "aGk=", "mimeType": "image/png"}]}
    if name == "hang":
        time.sleep(600)
    if name == "die":
        print("out of order", file=sys.stderr, flush=True)
        os._exit(3)
    if name == "babble":
        # More than a pipe holds, and no text at all.
        sys.stderr.buffer.write(b"\xff" * 300000 + b"\n")
        sys.stderr.flush()
        with write_lock:
            sys.stdout.buffer.write(b"\xff\xfe stray\n\n[]\n{\n")
            sys.stdout.flush()
        return text("still here")
    if name == "close":
        os.close(1)
        time.sleep(600)
    raise Refusal(name)


def answer(method, params, send):
    if method == "initialize":
        while begun() < options.beside:
            time.sleep(0.01)
        time.sleep(options.slow)
        note("ready")
        return {"protocolVersion": "2024-11-05", "capabilities": {"resources": {}}}
    if method == "tools/list":
        page = int(params.get("cursor", 0))
        result = {"tools": TOOLS[page:page + 3]}
        if page + 3 < len(TOOLS):
            result["nextCursor"] = str(page + 3)
        return result
    if method == "resources/list":
        return {"resources": [{"uri": "file:///notes", "name": "notes"}]}
    if method == "resources/read":
        return {"contents": [{"uri": params["uri"], "text": "<p>app</p>",
                              "_meta": {"ui": {"csp": {"a": 1}}}}]}
    if method == "tools/call":
        return call_tool(params["name"], params.get("arguments", {}), send)
    os._exit(3)  # as a short script that is asked for what it hasn't named


def respond(message, send):
    reply = {"jsonrpc": "2.0", "id": message["id"]}
    if message.get("params", {}).get("name") == "hang":
        note(f"hangs {message['id']}")
    try:
        reply["result"] = answer(message["method"], message.get("params", {}), send)
    except Refusal as refusal:
        reply["error"] = {"code": -32601, "message": f"no {refusal}"}
    send(reply)


def take_reply(message):
    if "method" not in message and message.get("id") in replies:
        replies[message["id"]].put(message)


def serve_stdio():
    def send(message):
        with write_lock:
            sys.stdout.write(json.dumps(message) + "\n")
            sys.stdout.flush()

    for line in sys.stdin:
        message = json.loads(line)
        heed(message)
        if "method" in message and "id" in message:
            threading.Thread(target=respond, args=(message, send), daemon=True).start()
    os._exit(0)


class Handler(http.server.BaseHTTPRequestHandler):
    protocol_version = "HTTP/1.1"

    def do_POST(self):
        body = self.rfile.read(int(self.headers["Content-Length"]))
        if self.path == "/mcp":
            return self.reply(307, {"Location": "/mcp/"})
        if self.headers["Authorization"] != "Bearer key":
            return self.reply(401, {}, b" who are you? ")
        message = json.loads(body)
        if message.get("method") != "initialize" and self.headers["Mcp-Session-Id"] != "s 1":
            return self.reply(404, {})
        heed(message)
        if "method" not in message or "id" not in message:
            return self.reply(202, {})
        if message["method"] == "tools/call":
            return self.stream(message)
        sent = []
        respond(message, sent.append)
        self.reply(200, {"Content-Type": "application/json", "mcp-session-id": " s 1 "},
                   json.dumps(sent[0]).encode())

    def reply(self, status, headers, body=b""):
        self.send_response(status)
        for name, value in headers.items():
            self.send_header(name, value)
        self.send_header("Content-Length", str(len(body)))
        self.end_headers()
        self.wfile.write(body)

    def stream(self, message):
        """The last event has no blank line behind it."""
        self.send_response(200)
        self.send_header("Content-Type", "Text/Event-Stream; charset=utf-8")
        self.send_header("Connection", "close")
        self.end_headers()

        def send(event):
            end = "" if event.get("id") == message["id"] else "\r\n\r\n"
            self.wfile.write(f": news\r\ndata: {json.dumps(event)}{end}".encode())
            self.wfile.flush()

        respond(message, send)

    def log_message(self, *arguments):
        pass


def main():
    global options
    parser = argparse.ArgumentParser()
    parser.add_argument("--http", action="store_true")
    parser.add_argument("--slow", type=float, default=0)
    parser.add_argument("--beside", type=int, default=0)
    parser.add_argument("--diary")
    options = parser.parse_args()
    note("begins")
    if not options.http:
        return serve_stdio()
    server = http.server.ThreadingHTTPServer(("127.0.0.1", 0), Handler)
    print(f"http://127.0.0.1:{server.server_port}/mcp", flush=True)
    server.serve_forever()


main()
