"""Commands that the user types with a slash in front."""
import asyncio

from agent import segments
from agent.session import Session
from agent.skills import count_use, description, skills
from ostrel_cli.config import profile

from .methods_session import switch_model
from .server import Connection, Refusal, method, of_session

COMMANDS = {"compress": "Sum up the conversation so far", "status": "Tell what this conversation runs on",
            "branch": "Go on in a copy of this conversation"}
ALIASES = {"compact": "compress"}


@method("commands.catalog")
def catalog(connection: Connection, params: dict) -> dict:
    found = {**COMMANDS, **{name: description(file) for name, file in skills(profile()).items()}}
    return {"pairs": [[f"/{name}", text] for name, text in found.items()],
            "canon": {f"/{alias}": f"/{name}" for alias, name in ALIASES.items()}}


@of_session("slash.exec")
def execute(session: Session, params: dict) -> dict:
    name, _, argument = str(params.get("command") or "").strip().partition(" ")
    session.keep()
    if name == "model":
        _only_idle(session)
        switch_model(session, argument)
        return {"output": f"This conversation now runs on {session.route.model}."}
    if name == "status":
        route = session.route
        return {"output": f"{route.model or 'No model'} of {route.provider or 'no provider'}, {session.stored_id}"}
    if name == "branch":
        _only_idle(session)
        asyncio.get_running_loop().call_soon(segments.branch, session)
        return {"output": "The conversation goes on in a copy."}
    return _record(session, name, argument)


@of_session("command.dispatch")
def dispatch(session: Session, params: dict) -> dict:
    return _record(session, str(params.get("name")), str(params.get("arg") or ""))


@of_session("session.compress")
def compress(session: Session, params: dict) -> dict:
    if session.running:
        return {"lock_held": True}
    sizes = segments.sizes(session)
    if not sizes:
        return {"status": "aborted", "summary": {"aborted": True, "reason": "the conversation is short"}}
    asyncio.get_running_loop().call_soon(segments.compress, session, str(params.get("focus_topic") or ""))
    return {"status": "compressed", **sizes}


def _record(session: Session, name: str, argument: str) -> dict:
    """What the page does for a command that the engine doesn't carry out by itself."""
    if name in ALIASES:
        return {"type": "alias", "target": f"/{ALIASES[name]}"}
    skill = skills(session.profile).get(name)
    if not skill:
        raise Refusal(4004, f"unknown command: /{name}")
    count_use(session.profile, name)
    text = skill.read_text("utf-8").split("\n---\n", 1)[-1].strip()
    return {"type": "prompt", "source": "skill", "message": f"{text}\n\n{argument}".strip()}


def _only_idle(session: Session) -> None:
    if session.running:
        raise Refusal(4009, "session busy")
