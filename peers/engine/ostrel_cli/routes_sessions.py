"""Stored conversations for an application on another machine, which can't open `state.db`.

All of it is `async`, so that it runs between two steps of a turn and never beside one: both use the same connection.
"""
import base64
import mimetypes
from pathlib import Path

from fastapi import APIRouter, HTTPException, Request

from agent import lineage
from agent.store import Store, store

from .config import Profile
from .config import profile as find_profile

router = APIRouter()
ORDERS = {"recent": "coalesce(last_activity_at, started_at) DESC, id DESC", "created": "started_at DESC, id DESC"}
LARGEST_FILE = 25 << 20


def _open(name: str) -> tuple[Profile, Store]:
    found = find_profile(name)
    return found, store(found.home)


def _find(kept: Store, session_id: str):
    row = kept.session(session_id)
    if not row:
        raise HTTPException(404, "Session not found")
    return row


def _record(own: Profile, kept: Store, row) -> dict:
    """A conversation that was compressed shows as its last session, with the descent and the name of its first."""
    segments = lineage.chain(kept, row)
    first = segments[0]
    said = kept.db.execute("SELECT substr(content, 1, 200) FROM messages WHERE session_id = ? AND role = 'user'"
                           " AND display_kind IS NULL ORDER BY timestamp, id LIMIT 1", (first["id"],)).fetchone()
    titles = [segment["title"] for segment in segments if segment["title"]]
    descent = {name: value for name, value in lineage.markers(first).items() if name.endswith("_from")}
    return {**dict(row), "profile": own.name, "title": titles[-1] if titles else None, "preview": said and said[0] or "",
            "last_active": row["last_activity_at"], "parent_session_id": first["parent_session_id"],
            "model_config": descent}


@router.get("/api/sessions")
async def sessions(profile: str = "", limit: int = 20, offset: int = 0, archived: str = "", order: str = "recent"):
    own, kept = _open(profile)
    rows = kept.db.execute(f"SELECT * FROM sessions WHERE NOT (archived AND ?) AND source <> 'tool'"
                           f" ORDER BY {ORDERS.get(order, ORDERS['recent'])}", (archived == "exclude",)).fetchall()
    last = [row for row in rows if not lineage.heir(kept, row)]
    page = last[max(0, offset):][:max(0, limit)]
    return {"sessions": [_record(own, kept, row) for row in page], "total": len(last)}


@router.get("/api/sessions/search")
async def search(q: str, profile: str = "", limit: int = 20, sources: str = ""):
    own, kept = _open(profile)
    words = " ".join('"{}"*'.format(word.replace('"', '""')) for word in q.split())
    hits = kept.db.execute("SELECT m.session_id, snippet(messages_fts, 0, '<<', '>>', '...', 24) FROM messages_fts"
                           " JOIN messages m ON m.id = messages_fts.rowid WHERE messages_fts MATCH ? AND m.active"
                           " ORDER BY rank", (words,)).fetchall() if words else []
    results = {}
    for session_id, snippet in hits:
        found = kept.session(session_id)
        row = found and lineage.chain(kept, found)[-1]
        if row and not lineage.is_helper(row) and (not sources or row["source"] in sources.split(",")):
            results.setdefault(row["id"], {"session_id": row["id"], "snippet": snippet, "source": row["source"],
                                           "initiator_kind": row["initiator_kind"], "session_started": row["started_at"]})
        if len(results) >= limit:
            break
    return {"results": list(results.values())}


@router.get("/api/sessions/{session_id}")
async def session(session_id: str, profile: str = ""):
    own, kept = _open(profile)
    return _record(own, kept, _find(kept, session_id))


@router.get("/api/sessions/{session_id}/latest-descendant")
async def latest_descendant(session_id: str, profile: str = ""):
    _, kept = _open(profile)
    ids = [row["id"] for row in lineage.chain(kept, _find(kept, session_id))]
    path = ids[ids.index(session_id):]
    return {"requested_session_id": session_id, "session_id": path[-1], "changed": len(path) > 1, "path": path}


@router.get("/api/sessions/{session_id}/messages")
async def messages(session_id: str, profile: str = ""):
    _, kept = _open(profile)
    _find(kept, session_id)
    return {"session_id": session_id, "messages": [dict(row) for row in kept.messages(session_id)]}


@router.patch("/api/sessions/{session_id}")
async def rename(session_id: str, request: Request, profile: str = ""):
    title = (await request.json()).get("title")
    if not isinstance(title, str):
        raise HTTPException(400, "title is missing")
    _, kept = _open(profile)
    kept.update_session(lineage.chain(kept, _find(kept, session_id))[-1]["id"], title=title)
    return {"ok": True, "title": title}


@router.get("/api/media")
def media(path: str, profile: str = ""):
    """Only pictures, sounds and films below the data root, where the keys lie too."""
    file = Path(path).expanduser().resolve()
    kind = mimetypes.guess_type(file)[0] or ""
    offered = kind.startswith(("image/", "audio/", "video/")) and file.is_relative_to(find_profile(profile).root.resolve())
    if not offered or not file.is_file() or file.stat().st_size > LARGEST_FILE:
        raise HTTPException(404, "File not found")
    return {"data_url": f"data:{kind};base64,{base64.b64encode(file.read_bytes()).decode()}"}
