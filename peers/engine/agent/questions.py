"""What a turn asks its user, and waits for."""
import asyncio
import uuid
from dataclasses import dataclass

_open: list[tuple[object, asyncio.Future]] = []
_late: set[str] = set()


@dataclass(frozen=True)
class Answer:
    text: str | None  # None: nobody answered in time
    request_id: str


async def ask(session, event: str, seconds: float, **details) -> Answer:
    """An approval is answered for its conversation, the oldest first, and everything else by the id of the request."""
    request_id = uuid.uuid4().hex
    is_approval = event == "approval.request"
    question = (session if is_approval else request_id, asyncio.get_running_loop().create_future())
    _open.append(question)
    session.emit(event, **({} if is_approval else {"request_id": request_id}), **details)
    try:
        return Answer(await asyncio.wait_for(question[1], seconds), request_id)
    except TimeoutError:
        _late.add(request_id)
        return Answer(None, request_id)
    finally:
        _open.remove(question)


def answer(asked: object, text: str) -> str | None:
    """"ok", "expired", or None when nobody asked."""
    question = next((waits for name, waits in _open if name == asked and not waits.done()), None)
    if question:
        question.set_result(text)
        return "ok"
    return "expired" if asked in _late else None
