#!/usr/bin/python3
"""Talks to the engine without the desktop application: starts it, asks one thing, shows every frame, stops it.

    /usr/bin/python3 try.py "!tool"        (docs/engine.md lists more such words)

It uses a home of its own; OSTREL_HOME=... takes yours, with the model that is set up there.
"""
import asyncio
import json
import os
import secrets
import socket
import subprocess
import sys
import tempfile
from pathlib import Path

import websockets

ENGINE = Path(__file__).parent


async def connect(address: str):
    for _ in range(600):
        try:
            return await websockets.connect(address, max_size=None)
        except OSError:  # it doesn't listen yet
            await asyncio.sleep(0.05)
    sys.exit("The engine doesn't answer.")


async def talk(port: int, token: str, text: str) -> None:
    chat = await connect(f"ws://127.0.0.1:{port}/api/ws?token={token}")

    async def ask(number: int, method: str, **params) -> None:
        frame = json.dumps({"jsonrpc": "2.0", "id": number, "method": method, "params": params})
        print("→", frame)
        await chat.send(frame)

    await ask(1, "session.create", source="desktop")
    last = 30.0
    while frame := await next_frame(chat, last):
        if frame.get("id") == 1:
            await ask(2, "prompt.submit", session_id=frame["result"]["session_id"], text=text, queued=True)
        # Idle, yet something may follow: a helper's result, or a notice.
        event = frame.get("params", {})
        idle = event.get("type") == "session.info" and not event["payload"]["running"]
        last = 1.0 if idle else 30.0
    await chat.close()


async def next_frame(chat, patience: float) -> dict | None:
    try:
        text = await asyncio.wait_for(chat.recv(), patience)
    except TimeoutError:
        return None
    print("←", text)
    return json.loads(text)


def main() -> None:
    with socket.create_server(("127.0.0.1", 0)) as free:
        port = free.getsockname()[1]
    token = secrets.token_hex(24)
    with tempfile.TemporaryDirectory() as home:
        environment = {"OSTREL_HOME": home, **os.environ, "OSTREL_DASHBOARD_SESSION_TOKEN": token}
        words = [sys.executable, ENGINE / "ostrel", "serve", "--host", "127.0.0.1", "--port", str(port)]
        engine = subprocess.Popen(words, env=environment)
        try:
            asyncio.run(talk(port, token, " ".join(sys.argv[1:]) or "Hello"))
        finally:
            engine.terminate()
            engine.wait()


main()
