"""What the model services refuse to read, each in its own format.

refusal(target, body) says what is wrong with the body of a request to that target, or None.
"""
import json
import re


class Refused(Exception):
    pass


def check(condition, complaint):
    if not condition:
        raise Refused(complaint)


def check_answers(calls, answers):
    """Each call has one result, right behind it."""
    check(len(set(calls)) == len(calls), f"two calls with one id: {calls}")
    check(sorted(calls) == sorted(answers), f"the calls {calls} have the results {answers}")


def check_chat(body):
    calls, answers = [], []
    for message in body["messages"] + [{"role": "end"}]:
        role = message["role"]
        if role == "tool":
            check(isinstance(message["content"], str), "a result that is no text")
            answers.append(message["tool_call_id"])
            continue
        check_answers(calls, answers)
        calls, answers = [call["id"] for call in message.get("tool_calls", [])], []
        check(role in ("system", "user", "assistant", "end"), f"unknown role {role}")
        check(role == "end" or message.get("content") is not None or calls, "an empty message")
        for call in message.get("tool_calls", []):
            check(call["type"] == "function", "a call of no function")
            json.loads(call["function"]["arguments"])
        if isinstance(message.get("content"), list):
            known = ("text", "image_url") if role == "user" else ("text",)
            check(all(part["type"] in known for part in message["content"]), "an unknown part")


def check_responses(body):
    calls, answers, last = [], [], None
    for item in body["input"]:
        kind = item.get("type", "message")
        check("id" not in item, "an id of an item that isn't stored")
        if kind == "function_call":
            json.loads(item["arguments"])
            calls.append(item["call_id"])
        elif kind == "function_call_output":
            check(item["call_id"] in calls, "a result in front of its call")
            answers.append(item["call_id"])
        elif kind == "reasoning":
            check(item["encrypted_content"] and "summary" in item, "a thought that can't be read")
        else:
            check(kind == "message", f"unknown item {kind}")
            known = (("output_text", "refusal") if item["role"] == "assistant"
                     else ("input_text", "input_image"))
            check(all(part["type"] in known for part in item["content"]), "an unknown part")
        check(last != "reasoning" or kind in ("function_call", "message", "reasoning"),
              "a thought without what follows from it")
        last = kind
    check(last != "reasoning", "a thought without what follows from it")
    check_answers(calls, answers)
    check(all(tool["type"] == "function" and tool["name"] for tool in body["tools"]),
          "a tool that is no function")


def check_anthropic(body):
    turns = []  # messages of one role in a row count as one
    for message in body["messages"]:
        content = message["content"]
        blocks = [{"type": "text", "text": content}] if isinstance(content, str) else content
        check(blocks, "an empty message")
        if not turns or turns[-1][0] != message["role"]:
            turns.append((message["role"], []))
        turns[-1][1].extend(blocks)
    check(turns[0][0] == "user" and turns[-1][0] == "user", "it's not the user who begins and ends")
    calls, all_calls = [], []
    for role, blocks in turns:
        kinds = [block["type"] for block in blocks]
        results = [block["tool_use_id"] for block in blocks if block["type"] == "tool_result"]
        check_answers(calls, results)
        check(kinds[:len(results)] == ["tool_result"] * len(results), "text in front of results")
        known = (("text", "image", "tool_result") if role == "user"
                 else ("text", "thinking", "redacted_thinking", "tool_use"))
        check(all(kind in known for kind in kinds), f"unknown blocks {kinds}")
        calls = [block["id"] for block in blocks if block["type"] == "tool_use"]
        all_calls += calls
        for block in blocks:
            check(block["type"] != "text" or block["text"], "an empty text")
            check(block["type"] != "thinking" or block["signature"], "a thought without proof")
            check(block["type"] != "tool_use" or isinstance(block["input"], dict), "no arguments")
    check(all(re.fullmatch("[a-zA-Z0-9_-]{1,64}", call) for call in all_calls), "an id of its own")
    check(len(set(all_calls)) == len(all_calls), "two calls with one id")
    check(json.dumps(body).count('"cache_control"') <= 4, "more than four marks for the cache")
    check(body["max_tokens"] > 0 and all(tool["input_schema"] for tool in body["tools"]), "a gap")


def check_gemini(body):
    calls, last = [], "model"
    for content in body["contents"]:
        parts = content["parts"]
        check(content["role"] in ("user", "model") and content["role"] != last,
              "the turns don't alternate")
        last = content["role"]
        check(parts, "a content without parts")
        for part in parts:
            data = [name for name in part if name not in ("thought", "thoughtSignature")]
            check(len(data) == 1, f"a part that is several things: {data}")
        results = [part["functionResponse"] for part in parts if "functionResponse" in part]
        check_answers(calls, [(result["name"], result["id"]) for result in results])
        made = [part["functionCall"] for part in parts if "functionCall" in part]
        check(all(isinstance(call["args"], dict) for call in made), "no arguments")
        calls = [(call["name"], call["id"]) for call in made]
    check(last == "user", "it's not the user who ends")
    check("additionalProperties" not in json.dumps(body["tools"]), "a schema that can't be read")


CHECKS = {
    r"/chat/completions$": check_chat,
    r"/responses$": check_responses,
    r"/v1/messages$": check_anthropic,
    r":(streamG|g)enerateContent(\?alt=sse)?$": check_gemini,
}


def refusal(target, body):
    for path, check_body in CHECKS.items():
        if re.search(path, target):
            try:
                check_body({"tools": []} | json.loads(body))
            except (Refused, KeyError, TypeError, ValueError) as fault:
                return f"The request can't be read: {fault!r}"
    return None
