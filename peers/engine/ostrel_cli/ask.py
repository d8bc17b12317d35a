"""The command `ask`: one turn in the terminal, an event a line."""
import asyncio
import json
import sys

from agent import one_turn

from .config import profile


def ask(stored_id: str, route: dict) -> int:
    return asyncio.run(_ask(sys.stdin.read(), stored_id, route))


async def _ask(text: str, stored_id: str, route: dict) -> int:
    session = one_turn.begin(profile(), "cli", stored_id, route)
    failed = False
    async for kind, payload in one_turn.events(session, text):
        failed |= payload.get("status") == "error"
        print(json.dumps({"type": kind, "session_id": session.stored_id, "payload": payload}, ensure_ascii=False))
    return int(failed)
