"""One turn over plain HTTP, for clients without a WebSocket: a completion stream with named events in between."""
import json
from collections.abc import AsyncIterator

from fastapi import APIRouter, HTTPException, Request
from fastapi.responses import StreamingResponse

from agent import one_turn, questions
from agent.activity import work
from agent.route import RouteError
from agent.session import live

from .config import profile

router = APIRouter()
EMOJI = {"read_file": "📄", "terminal": "💻", "clarify": "❓"}


@router.post("/v1/chat/completions")
async def complete(request: Request) -> StreamingResponse:
    body = await request.json()
    *earlier, last = body.get("messages") or [{"content": ""}]
    text = last["content"] if isinstance(last["content"], str) else _text(last["content"])
    stored_id = body.get("session_id") or ""
    if text.strip().lower() in ("/approve", "/deny"):
        return StreamingResponse(_answered(stored_id, text), media_type="text/event-stream")
    route = {**body, "model": body.get("model") if body.get("provider") else None}
    try:
        session = one_turn.begin(profile(request.query_params.get("profile") or body.get("profile")), "api_server",
                                 stored_id, route, body.get("cwd") or "", earlier)
    except RouteError as error:
        raise HTTPException(400, str(error)) from None
    return StreamingResponse(_stream(session, text), media_type="text/event-stream")


@router.post("/v1/runtime/answer")
async def answer(request: Request) -> dict:
    body = await request.json()
    asked = body.get("request_id")
    status = questions.answer(live.get(asked, asked), str(body.get("answer") or ""))
    if not status:
        raise HTTPException(404, "No pending question")
    return {"status": status}


def _text(parts: list[dict]) -> str:
    return "\n".join(part.get("text") or "" for part in parts)


async def _answered(stored_id: str, text: str) -> AsyncIterator[str]:
    waiting = next((session for session in live.values() if session.stored_id == stored_id), None)
    if waiting:
        questions.answer(waiting, "once" if text.strip().lower() == "/approve" else "deny")
    yield _named("session", {"session_id": stored_id}) + "data: [DONE]\n\n"


async def _stream(session, text: str) -> AsyncIterator[str]:
    told = session.stored_id
    yield _named("session", {"session_id": told})
    with work("active_api_runs"):
        async for kind, payload in one_turn.events(session, text):
            if told != session.stored_id:  # it was compressed
                told = session.stored_id
                yield _named("session", {"session_id": told})
            yield _frame(session, kind, payload)
    yield "data: [DONE]\n\n"


def _frame(session, kind: str, payload: dict) -> str:
    if kind == "message.delta":
        return _chunk({"content": payload["text"]})
    if kind == "reasoning.delta":
        return _chunk({"reasoning_content": payload["text"]})
    if kind in ("tool.start", "tool.complete"):
        result = payload.get("result", "")
        return _named("tool", {
            "tool": payload["name"], "label": payload["name"], "toolCallId": payload["tool_id"],
            "status": payload.get("status", "running"), "emoji": EMOJI.get(payload["name"], "🔧"),
            "preview": payload["preview"], "result": result if isinstance(result, str) else json.dumps(result)})
    if kind == "clarify.request":
        return _named("question", payload)
    if kind == "approval.request":
        return _named("question", {"request_id": session.id, "kind": "approval", "question": payload["command"],
                                   "description": payload["description"], "choices": ["once", "deny"]})
    if kind in ("sudo.request", "secret.request"):
        return _named("question", {**payload, "kind": kind.removesuffix(".request")})
    if kind == "error" or payload.get("error"):
        return _named("error", {"message": payload.get("message") or payload["error"]})
    if kind == "message.complete":
        usage = payload["usage"]
        return _chunk({}, usage={"prompt_tokens": usage["input"], "completion_tokens": usage["output"],
                                 "total_tokens": usage["total"]})
    return ""


def _chunk(delta: dict, **more) -> str:
    return f"data: {json.dumps({'choices': [{'index': 0, 'delta': delta}], **more}, ensure_ascii=False)}\n\n"


def _named(event: str, record: dict) -> str:
    return f"event: {event}\ndata: {json.dumps(record, ensure_ascii=False)}\n\n"
