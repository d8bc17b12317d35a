"""What a turn asks its user, and waits for."""
import asyncio
import uuid
from dataclasses import dataclass

_open: dict[str, asyncio.Future] = {}
_late: set[str] = set()


@dataclass(frozen=True)
class Answer:
    text: str | None  # None: nobody answered in time
    request_id: str


async def ask(session, event: str, seconds: float, **question) -> Answer:
    """An approval is answered by the conversation's id, everything else by the id of the request."""
    request_id = session.id if event == "approval.request" else uuid.uuid4().hex
    _open[request_id] = asyncio.get_running_loop().create_future()
    named = {} if request_id == session.id else {"request_id": request_id}
    session.emit(event, **named, **question)
    try:
        return Answer(await asyncio.wait_for(_open[request_id], seconds), request_id)
    except TimeoutError:
        _late.add(request_id)
        return Answer(None, request_id)
    finally:
        del _open[request_id]


def answer(request_id: object, text: str) -> str | None:
    """"ok", "expired", or None when nobody asked."""
    question = _open.get(request_id)
    if question and not question.done():
        question.set_result(text)
        return "ok"
    return "expired" if request_id in _late else None
