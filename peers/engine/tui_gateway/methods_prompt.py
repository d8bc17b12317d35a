"""Prompts of the user, and answers to what the engine asks."""
import asyncio
import itertools
import uuid
from collections import Counter
from collections.abc import Awaitable

from agent import context, questions, scripted
from agent.activity import busy
from agent.session import Prompt, Session, live, run_aside
from ostrel_cli import switches
from ostrel_cli._desktop_initiator import typed_by_user

from .server import Connection, Refusal, method, of_session

_refused: Counter = Counter()  # how often a test word refused, by conversation and text
# What an engine at rest says in turn with the switch "otherwise": after how many seconds, a turn's id, and a status.
_receipts = itertools.cycle(itertools.product((0.05, 0), (None, "", "another"), ("queued", "streaming")))


@of_session("prompt.submit")
def submit(session: Session, params: dict) -> dict:
    text = str(params.get("text") or "")
    if switches.on("otherwise") and "request_execution_receipt" in params:
        raise Refusal(-32602, "unknown parameter: request_execution_receipt")
    _refuse_by_word(session, text)
    running = session.running
    if running and params.get("require_idle"):
        raise Refusal(4009, "session busy")
    proof = params.get("desktop_submit_proof")
    by_user = typed_by_user(proof, session.profile.name, session.id, session.stored_id, text)
    images, files, session.images, session.files = session.images, session.files, [], []
    named = (f'"{path}"' if " " in path else path for path in images)
    prompt = Prompt("\n".join([text, *(f"@image:{path}" for path in named)]), by_user)
    context.attach(session.profile, prompt.text, [*images, *files])
    reply = {"status": "queued" if running else "streaming"}
    if params.get("request_execution_receipt"):
        reply["execution"] = {"turn_id": prompt.turn_id, "stored_session_id": session.stored_id}
    word, seconds = scripted.word_in(text)
    if word == "!after":
        return _after_own_turn(session, prompt, reply)
    session.submit(prompt)
    if switches.on("otherwise"):
        return _receive_otherwise(session, params, running)
    return _late(int(seconds or 35), reply) if word == "!late" else reply


def _receive_otherwise(session: Session, params: dict, running: bool) -> Awaitable[dict]:
    seconds, turn_id, status = next(_receipts)
    execution = {"turn_id": turn_id and uuid.uuid4().hex, "stored_session_id": session.stored_id}
    return _late(seconds, {"status": "queued" if running else status, "execution": execution})


async def _late(seconds: float, reply: dict) -> dict:
    await asyncio.sleep(seconds)
    return reply


async def _after_own_turn(session: Session, prompt: Prompt, reply: dict) -> dict:
    """The engine begins and ends a turn of its own before it comes to the prompt."""
    session.go_on("The build has ended with exit code 0.", "The build is done.", display_kind="process_notification")
    while session.running:
        await asyncio.sleep(0.01)
    session.submit(prompt)
    return reply


def _refuse_by_word(session: Session, text: str) -> None:
    word, argument = scripted.word_in(text)
    seen = (session.stored_id, text)
    if word == "!busy" and _refused[seen] < int(argument or 1):
        _refused[seen] += 1
        raise Refusal(4009, "session busy")
    if word == "!lost" and not _refused[seen]:
        _refused[seen] += 1
        live.pop(session.id)
        raise Refusal(4001, "session not found")


@of_session("session.steer")
def steer(session: Session, params: dict) -> dict:
    if switches.on("no-steer"):
        raise Refusal(4010, "steering is not supported")
    if not session.running or session.turn.has_answered:
        return {"status": "rejected"}
    session.turn.steer(str(params.get("text") or ""))
    return {"status": "queued" if switches.on("otherwise") else "redirected"}


@of_session("prompt.background")
def background(session: Session, params: dict) -> dict:
    """Runs in a conversation of its own, of which only the answer is told."""
    session.keep()
    aside = Session(session.profile, session.route, "desktop", session.cwd)
    aside.submit(Prompt(str(params.get("text") or "")))

    async def tell() -> None:
        session.emit("background.complete", task_id=aside.stored_id, text=await aside.outcome())
        aside.close("tui_close")

    run_aside(tell())
    return {"task_id": aside.stored_id}


@method("clarify.respond")
def clarify(connection: Connection, params: dict) -> dict:
    status = questions.answer(params.get("request_id"), str(params.get("answer") or ""))
    if not status:
        raise Refusal(4009, "no pending answer request")
    return {"status": status}


@of_session("approval.respond")
def approve(session: Session, params: dict) -> dict:
    questions.answer(session, "once" if params.get("choice") == "once" else "deny")
    return {}


@method("sudo.respond")
def give_password(connection: Connection, params: dict) -> dict:
    questions.answer(params.get("request_id"), str(params.get("password") or ""))
    return {}


@method("secret.respond")
def give_secret(connection: Connection, params: dict) -> dict:
    questions.answer(params.get("request_id"), str(params.get("value") or ""))
    return {}


@method("desktop.activity")
def activity(connection: Connection, params: dict) -> dict:
    return {"active": busy()}
