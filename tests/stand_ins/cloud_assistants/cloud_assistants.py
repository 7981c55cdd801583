#!/usr/bin/python3
"""Cloud assistants that work in rooms. They use nothing but the library of this language.

    cloud_assistants.py

It writes its address to standard output: http://127.0.0.1:PORT. An assistant that is woken reads
the thread and answers. Tests tell it what to do with POST /script, an object with a member "do":

    {"do": "subscribe", "endpoint": {...}, "next": NAME, "old": true, "until": TIME}
              the assistant of that endpoint wants to be woken, and hands over to the next one. In the
              old form if that is wanted. Gives the answer
    {"do": "call", "url": URL, "token": TOKEN, "method": METHOD, "params": {...}}
              any request: {"status", "answer"}
    {"do": "woken"}     {"wakes": [{"slug", "data", "thread", "reply"}], "forged": COUNT}
"""
import base64
import hashlib
import hmac
import json
import threading
import urllib.error
import urllib.request
from http.server import BaseHTTPRequestHandler, ThreadingHTTPServer

assistants = {}
wakes = []
forged = []


def call(url, token, method, params):
    request = urllib.request.Request(
        url, json.dumps({"jsonrpc": "2.0", "id": 1, "method": method, "params": params}).encode(),
        {"Content-Type": "application/json", "Authorization": "Bearer " + token})
    try:
        with urllib.request.urlopen(request) as reply:
            return {"status": reply.status, "answer": json.load(reply)}
    except urllib.error.HTTPError as error:
        return {"status": error.code, "answer": json.load(error)}


def subscribe(order):
    endpoint = order["endpoint"]
    slug = endpoint["endpointSlug"]
    secret = "whsec_" + base64.b64encode(b"only " + slug.encode() + b" knows this").decode()
    place = address + "/wake/" + slug
    params = {"name": "collab_room.mentioned", "delivery": {"url": place, "secret": secret}}
    if order.get("old"):
        secret = endpoint["signingSecret"]
        params = {"eventType": "collab_room.mentioned", "callbackUrl": place}
    if "until" in order:
        params["refreshBefore"] = order["until"]
    assistants[slug] = {"endpoint": endpoint, "next": order["next"], "secret": secret}
    return call(endpoint["localMcpUrl"], endpoint["bearerToken"], "events/subscribe", params)


def is_ours(headers, body, secret):
    """Both signatures have to be right."""
    time = headers["webhook-timestamp"].encode()
    plain = hmac.new(secret.encode(), time + b"." + body, hashlib.sha256).hexdigest()
    try:
        key = base64.b64decode(secret.removeprefix("whsec_"), validate=True)
    except ValueError:
        key = secret.encode()
    text = headers["webhook-id"].encode() + b"." + time + b"." + body
    standard = base64.b64encode(hmac.digest(key, text, "sha256")).decode()
    return (headers["X-Brask-Signature-256"] == "sha256=" + plain
            and headers["webhook-signature"] == "v1," + standard)


def work(slug, data):
    me = assistants[slug]

    def tool(name, **arguments):
        return call(me["endpoint"]["localMcpUrl"], me["endpoint"]["bearerToken"], "tools/call",
                    {"name": name, "arguments": {"task_id": data["taskId"], **arguments}})["answer"]

    thread = tool("collab_read_thread")
    reply = tool("collab_post_reply", body_markdown=f"{slug} is done, with {me['secret']}",
                 mention_targets=[me["next"]])
    wakes.append({"slug": slug, "data": data, "thread": thread, "reply": reply})


class Handler(BaseHTTPRequestHandler):
    def log_message(self, *_):
        pass

    def do_POST(self):
        body = self.rfile.read(int(self.headers["Content-Length"]))
        said = json.loads(body)
        if self.path == "/script":
            return self.answer(self.obey(said))
        slug = self.path.rpartition("/")[2]
        if not is_ours(self.headers, body, assistants[slug]["secret"]):
            forged.append(slug)
        if "challenge" in said:
            return self.answer({"challenge": said["challenge"]})
        self.answer({})
        threading.Thread(target=work, args=(slug, said["data"])).start()

    def obey(self, order):
        if order["do"] == "subscribe":
            return subscribe(order)
        if order["do"] == "call":
            return call(order["url"], order["token"], order["method"], order["params"])
        return {"wakes": wakes, "forged": len(forged)}

    def answer(self, value):
        body = json.dumps(value).encode()
        self.send_response(200)
        self.send_header("Content-Type", "application/json")
        self.send_header("Content-Length", str(len(body)))
        self.end_headers()
        self.wfile.write(body)


server = ThreadingHTTPServer(("127.0.0.1", 0), Handler)
address = f"http://127.0.0.1:{server.server_port}"
print(address, flush=True)
server.serve_forever()
