"""A turn that nobody watches: a scheduled job, a task of a board, a message from a messenger."""
from contextlib import aclosing
from dataclasses import dataclass

from ostrel_cli.config import Profile

from . import one_turn


@dataclass
class Outcome:
    text: str = ""
    error: str = ""
    stored_id: str = ""


async def answer(profile: Profile, source: str, text: str, route: dict | None = None, stored_id: str = "",
                 cwd: str = "") -> Outcome:
    try:
        session = one_turn.begin(profile, source, stored_id, route or {}, cwd)
    except ValueError as error:  # no way to the model
        return Outcome(error=str(error))
    outcome = Outcome(error="The turn ended without an answer.", stored_id=session.stored_id)
    async with aclosing(one_turn.events(session, text)) as events:
        async for kind, payload in events:
            if kind == "message.complete":
                outcome.text = payload["text"]
                outcome.error = "" if payload["status"] == "completed" else payload.get("error") or payload["status"]
            elif kind == "error":
                outcome.error = payload["message"]
            elif kind.endswith(".request"):
                outcome.error = "The agent asked a question, and nobody is there to answer."
                break
    return outcome
