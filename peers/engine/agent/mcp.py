"""Speaks with an MCP server: a program that it starts, or an address. Every use makes a connection of its own."""
import json
import os
import subprocess
import threading
import urllib.request
from collections.abc import Callable, Iterator
from contextlib import contextmanager

HELLO = {"protocolVersion": "2025-06-18", "capabilities": {}, "clientInfo": {"name": "ostrel", "version": "1"}}
Send = Callable[[dict], dict | None]


def is_enabled(entry: dict) -> bool:
    return entry.get("enabled") is not False and entry.get("disabled") is not True


def ask(entry: dict, method: str, params: dict | None = None, seconds: float = 20, loud: bool = False) -> dict:
    """The result of one request. `loud` lets the server's own complaints through. Raises RuntimeError."""
    try:
        with (_over_http if entry.get("url") else _over_pipes)(entry, seconds, loud) as send:
            send({"jsonrpc": "2.0", "id": 1, "method": "initialize", "params": HELLO})
            send({"jsonrpc": "2.0", "method": "notifications/initialized"})
            reply = send({"jsonrpc": "2.0", "id": 2, "method": method, "params": params or {}}) or {}
    except (OSError, ValueError) as error:
        raise RuntimeError(f"Could not connect: {error}") from None
    if "result" not in reply:
        raise RuntimeError(str((reply.get("error") or {}).get("message") or "The server gave no result."))
    return reply["result"]


def tools(entry: dict, **how) -> list[dict]:
    return [{"name": tool["name"], "description": " ".join(str(tool.get("description") or "").split())}
            for tool in ask(entry, "tools/list", **how).get("tools") or []]


@contextmanager
def _over_http(entry: dict, seconds: float, loud: bool) -> Iterator[Send]:
    headers = {"Content-Type": "application/json", "Accept": "application/json", **(entry.get("headers") or {})}

    def send(message: dict) -> dict | None:
        request = urllib.request.Request(entry["url"], json.dumps(message).encode(), headers)
        with urllib.request.urlopen(request, timeout=seconds) as reply:
            return json.load(reply) if "id" in message else None
    yield send


@contextmanager
def _over_pipes(entry: dict, seconds: float, loud: bool) -> Iterator[Send]:
    words = [str(word) for word in (entry.get("command") or "", *(entry.get("args") or []))]
    env = {**os.environ, **{name: str(value) for name, value in (entry.get("env") or {}).items()}}
    with subprocess.Popen(words, env=env, text=True, encoding="utf-8", stdin=subprocess.PIPE, stdout=subprocess.PIPE,
                          stderr=None if loud else subprocess.DEVNULL) as server:
        limit = threading.Timer(seconds, server.kill)
        limit.daemon = True
        limit.start()

        def send(message: dict) -> dict | None:
            print(json.dumps(message), file=server.stdin, flush=True)
            if "id" not in message:
                return None
            for line in server.stdout:
                if line.startswith("{") and (reply := json.loads(line)).get("id") == message["id"]:
                    return reply
            raise OSError("the server ended, or gave no answer in time")
        try:
            yield send
        finally:
            limit.cancel()
            server.kill()
