"""Deletion in two phases: a preview names what would go, and the commit deletes exactly that or nothing."""
import hashlib
import json

from fastapi import APIRouter, HTTPException, Request
from fastapi.responses import JSONResponse

from agent import lineage
from agent.store import Store, store

from . import switches
from .config import profile as find_profile

router = APIRouter()


def _refusal(status: int, code: str) -> JSONResponse:
    return JSONResponse({"version": 1, "committed": False, "error": {"code": f"session_deletion_{code}"}}, status)


@router.post("/api/sessions/deletion")
async def deletion(request: Request, profile: str = ""):
    if switches.on("no-deletion"):
        raise HTTPException(404)
    body = await request.json()
    ids = body.get("ids")
    named = isinstance(ids, list) and 0 < len(ids) <= 500 and all(isinstance(one, str) for one in ids)
    if not named or body.get("phase") not in ("preview", "commit"):
        return _refusal(400, "invalid_request")
    kept = store(find_profile(profile or body.get("profile")).home)
    with kept.db:  # commits, or rolls back
        kept.db.execute("BEGIN IMMEDIATE")
        return _answer(kept, body, ids)


def _answer(kept: Store, body: dict, ids: list[str]):
    rows = [kept.session(one) for one in ids]
    if not all(rows):
        return _refusal(409, "scope_unknown")
    chains = [lineage.chain(kept, row) for row in rows]
    items = [{"id": one, "segment_ids": [row["id"] for row in chain]} for one, chain in zip(ids, chains)]
    segments = [row for chain in chains for row in chain]
    # What was said meanwhile wasn't shown to the user either.
    state = [items, [row["message_count"] for row in segments]]
    revision = hashlib.sha256(json.dumps(state).encode()).hexdigest()
    if body["phase"] == "preview":
        return {"version": 1, "revision": revision, "items": items}
    if body.get("revision") != revision:
        return _refusal(409, "scope_changed")
    for gone in lineage.with_helpers(kept, segments):
        kept.db.execute("UPDATE sessions SET parent_session_id = NULL WHERE parent_session_id = ?", (gone,))
        kept.db.execute("DELETE FROM messages WHERE session_id = ?", (gone,))
        kept.db.execute("DELETE FROM sessions WHERE id = ?", (gone,))
    return {"version": 1, "committed": True, "deleted_count": len({chain[0]["id"] for chain in chains}), "items": items}
