"""A single turn for somebody without a WebSocket: gives its events one after the other."""
import asyncio
import json
from collections.abc import AsyncIterator

from ostrel_cli.config import Profile

from .route import choose
from .session import Prompt, Session
from .store import store


class _Listener:
    def __init__(self):
        self.events: asyncio.Queue = asyncio.Queue()

    def event(self, kind: str, session_id: str, payload: dict) -> None:
        self.events.put_nowait((kind, payload))

    def close(self) -> None:
        """There is nothing to close; a scene may ask for it."""


def begin(profile: Profile, source: str, stored_id: str, route: dict, cwd: str = "", seeds: list | None = None) -> Session:
    """Goes on with a stored conversation, or begins one."""
    row = store(profile.home).session(stored_id) if stored_id else None
    kept = json.loads(row["model_config"] or "{}") if row else {}
    if row:
        store(profile.home).reopen_session(stored_id)
    session = Session(profile, choose(profile, route, kept.get("route")), row["source"] if row else source,
                      cwd or kept.get("cwd") or "", kept.get("seeds") if row else seeds, stored_id if row else "")
    session.bind(_Listener())
    return session


async def events(session: Session, text: str) -> AsyncIterator[tuple[str, dict]]:
    """Ends with the turn; leaving it early stops the turn."""
    try:
        session.submit(Prompt(text))
        ended = False
        while not ended:
            kind, payload = await session.connection.events.get()
            ended = kind == "session.info" and not payload["running"]
            yield kind, payload
    finally:
        session.close("cli_close")
