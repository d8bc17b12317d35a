"""One conversation in several stored sessions: it goes on in a new one when it is compressed or branched."""
import json

from .store import new_id

SUMMARY = "[CONTEXT COMPACTION — REFERENCE ONLY] Earlier turns were compacted"
FEWEST = 4


def sizes(session) -> dict:
    """What a compression would save; nothing when there is too little to save."""
    rows = session.store.messages(session.stored_id)
    before, after = (sum(len(row["content"] or "") for row in rows) // 4, len(_summary(rows, "")) // 4)
    return {"removed": len(rows), "before_tokens": before, "after_tokens": after} if len(rows) >= FEWEST else {}


def compress(session, focus: str = "") -> None:
    session.emit("status.update", kind="compressing", text="Summarizing the conversation so far")
    rows = session.store.messages(session.stored_id)
    # The running turn isn't summed up: it goes along, from its prompt on.
    prompts = [at for at, row in enumerate(rows) if session.turn and row["content"] == session.turn.prompt.text]
    present = max(prompts, default=len(rows))
    _go_on(session, "compression", {})
    session.store.add_message(session.stored_id, "user", _summary(rows[:present], focus))
    _copy(session, rows[present:])
    session.emit("status.update", kind="compacted", text="")
    session.report()


def branch(session) -> None:
    rows, origin = session.store.messages(session.stored_id), session.stored_id
    _go_on(session, "branched", {"_branched_from": origin})
    _copy(session, rows)
    session.report()


def _copy(session, rows: list) -> None:
    for row in rows:
        kept = {name: row[name] for name in row.keys() if name not in ("id", "session_id", "timestamp")}
        session.store.add_message(session.stored_id, **kept)


def _go_on(session, reason: str, markers: dict) -> None:
    old, session.stored_id = session.stored_id, new_id()
    session.store.end_session(old, reason)
    session.store.add_session(session.stored_id, session.source, session.route.model, {**session.memory(), **markers},
                              parent_session_id=old)


def _summary(rows: list, focus: str) -> str:
    said = "\n".join(f"{row['role']}: {(row['content'] or '')[:200]}" for row in rows if row["role"] != "tool")
    return f"{SUMMARY}{f', with a focus on {json.dumps(focus)}' if focus else ''}.\n\n{said[-4000:]}"
