"""A knowledge base without knowledge: an MCP server on standard input and output, with one tool."""
import json
import os
import sys

SEARCH = {
    "name": "search",
    "description": "Searches the office's documents.",
    "inputSchema": {"type": "object", "properties": {"query": {"type": "string"}}, "required": ["query"]},
}


def search(params: dict) -> dict:
    signed_in = bool(os.environ.get("BOX_KB_TOKEN"))
    text = f"The office knows of {params['arguments']['query']}." if signed_in else "BOX_KB_TOKEN is missing."
    return {"content": [{"type": "text", "text": text}], "isError": not signed_in}


METHODS = {
    "initialize": lambda params: {
        "protocolVersion": params.get("protocolVersion"),
        "capabilities": {"tools": {}},
        "serverInfo": {"name": "box-kb", "version": "1.0.0"},
    },
    "ping": lambda _: {},
    "tools/list": lambda _: {"tools": [SEARCH]},
    "tools/call": search,
}

for line in sys.stdin:
    request = json.loads(line)
    if "id" not in request:
        continue
    method = METHODS.get(request["method"])
    unknown = {"error": {"code": -32601, "message": "Method not found"}}
    answer = {"result": method(request.get("params", {}))} if method else unknown
    print(json.dumps({"jsonrpc": "2.0", "id": request["id"], **answer}), flush=True)
