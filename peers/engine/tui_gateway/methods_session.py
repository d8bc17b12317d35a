"""Conversations: beginning and ending them, their model and their folder."""
import asyncio
import json
import re
from dataclasses import replace
from pathlib import Path

from agent import contract
from agent.route import FIELDS, Route, RouteError, choose
from agent.session import Session, live
from agent.store import store
from ostrel_cli import config, switches

from .server import Connection, Refusal, method, of_session

SWITCH = re.compile(r"(?P<model>.+) --provider (?P<provider>.+?)(?: --session)?")


@method("session.create")
def create(connection: Connection, params: dict) -> dict:
    profile, params = _profile(params), contract.understood(params)
    return _open(connection, params, profile, {"source": params.get("source") or "desktop",
                                               "cwd": params.get("cwd") or "", "seeds": params.get("messages") or []})


@method("session.resume")
def resume(connection: Connection, params: dict) -> dict:
    profile, params = _profile(params), contract.understood(params)
    stored_id = params.get("session_id")
    running = next((session for session in live.values() if stored_id in (session.stored_id, session.id)), None)
    if running:
        running.bind(connection)
        if switches.on("new-id"):
            running.rename()
        if _asks_route(params) and not running.running:
            running.take_route(_route(profile, params))
        return _opened(running)
    row = store(profile.home).session(stored_id)
    if not row:
        raise Refusal(4007, "stored session not found")
    kept = json.loads(row["model_config"] or "{}")
    store(profile.home).reopen_session(stored_id)
    return _open(connection, params, profile,
                 {"source": row["source"], "cwd": params.get("cwd") or kept.get("cwd") or "",
                  "seeds": kept.get("seeds"), "stored_id": stored_id}, kept.get("route"))


def _open(connection: Connection, params: dict, profile: config.Profile, how: dict, remembered: dict | None = None):
    try:
        route, problem = choose(profile, params, remembered), None
    except RouteError as error:
        route, problem = Route(), str(error)
    session = Session(profile, route, **how)
    session.bind(connection)
    tell = (lambda: session.emit("error", message=problem)) if problem else session.report
    asyncio.get_running_loop().call_soon(tell)
    return _opened(session)


def _opened(session: Session) -> dict:
    return {"session_id": session.id, "stored_session_id": session.stored_id, "running": session.running,
            "info": session.info()}


@method("session.close")
def close(connection: Connection, params: dict) -> dict:
    session = live.get(params.get("session_id"))
    if session:
        session.close("tui_close")
    return {}


@of_session("session.interrupt")
def interrupt(session: Session, params: dict) -> dict:
    return {"status": "interrupted" if session.interrupt() else "idle"}


@of_session("session.route")
def route(session: Session, params: dict) -> dict:
    return {name: value for name, value in contract.route_info(session.route).items()
            if name in ("desktop_contract", "provider", "model", "route")}


@of_session("model.options")
def options(session: Session, params: dict) -> dict:
    return contract.model_options(session.profile, session.route)


@of_session("config.set")
def set_config(session: Session, params: dict) -> dict:
    if session.running:
        raise Refusal(4009, "session busy")
    if switches.on("confirm"):
        return {"confirm_required": True, "confirm_message": "This model costs more than the present one."}
    if params.get("key") == "model":
        value = str(params.get("value"))
        if "--provider custom" in value and contract.level() < 4:
            raise Refusal(4000, "a model at an address of its own can't be set")
        switch_model(session, value)
    elif contract.level() < 6:
        raise Refusal(4000, "no key given")
    else:
        session.take_route(_route(session.profile, params))
    return {}


def switch_model(session: Session, value: str) -> None:
    """"MODEL --provider PROVIDER --session": for this conversation only."""
    asked = SWITCH.fullmatch(value)
    if not asked:
        raise Refusal(4000, f"not a model: {value}")
    session.take_route(_route(session.profile, asked.groupdict()))


@of_session("session.vision")
def vision(session: Session, params: dict) -> dict:
    if session.running:
        raise Refusal(4009, "vision-session-busy")
    session.take_route(replace(session.route, supports_vision=params.get("supports_vision")))
    return {"desktop_contract": contract.level(), "vision_policy": "native_only",
            "supports_vision": session.route.supports_vision}


@of_session("session.cwd.set")
def set_folder(session: Session, params: dict) -> dict:
    folder = params.get("cwd")
    if session.running:
        raise Refusal(4009, "session busy")
    if not folder:
        raise Refusal(4016, "cwd is missing")
    if not Path(folder).is_dir():
        raise Refusal(4017, "cwd is no folder")
    session.cwd = folder
    session.take_route(session.route)
    return {"cwd": folder}


@method("runtime.capabilities")
def capabilities(connection: Connection, params: dict) -> dict:
    return contract.runtime()


def _asks_route(params: dict) -> bool:
    return bool(params.get("provider") or params.get("model"))


def _route(profile: config.Profile, params: dict) -> Route:
    try:
        return choose(profile, {name: params.get(name) for name in FIELDS})
    except RouteError as error:
        raise Refusal(4000, str(error)) from None


def _profile(params: dict) -> config.Profile:
    try:
        return config.profile(params.get("profile"))
    except ValueError as error:
        raise Refusal(4004, str(error)) from None
