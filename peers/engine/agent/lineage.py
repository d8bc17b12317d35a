"""Which stored sessions make one conversation: a compressed one goes on in its only child."""
import json

from .store import Store


def markers(row) -> dict:
    try:
        found = json.loads(row["model_config"] or "{}")
    except ValueError:  # a damaged row
        found = None
    return found if isinstance(found, dict) else {}


def is_helper(row) -> bool:
    return row["source"] == "tool" or "_delegate_from" in markers(row)


def children(store: Store, row) -> list:
    return store.db.execute("SELECT * FROM sessions WHERE parent_session_id = ?", (row["id"],)).fetchall()


def heir(store: Store, row):
    """The session in which this one went on, if any."""
    if row["end_reason"] != "compression":
        return None
    found = [child for child in children(store, row) if not is_helper(child)]
    return found[0] if len(found) == 1 and "_branched_from" not in markers(found[0]) else None


def chain(store: Store, row) -> list:
    """All sessions of the row's conversation, the oldest first."""
    rows = {row["id"]: row}
    first = row
    while (parent := store.session(first["parent_session_id"] or "")) and parent["id"] not in rows:
        if (heir(store, parent) or {"id": None})["id"] != first["id"]:
            break
        first, rows = parent, {parent["id"]: parent, **rows}
    while (row := heir(store, row)) and row["id"] not in rows:
        rows[row["id"]] = row
    return list(rows.values())


def with_helpers(store: Store, rows: list) -> list[str]:
    """Their ids, and those of the helpers that worked for them."""
    ids, waiting = [], list(rows)
    while waiting:
        row = waiting.pop()
        if row["id"] not in ids:
            ids.append(row["id"])
            waiting += [child for child in children(store, row) if is_helper(child) or is_helper(row)]
    return ids
