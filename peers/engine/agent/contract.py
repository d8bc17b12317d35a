"""What this engine promises to the desktop application, and how it describes a conversation to it.

The level tells which methods and fields exist; an older engine is imitated by the switch "level".
"""
from ostrel_cli import switches
from ostrel_cli.config import Profile

from . import managed
from .org_runtime_policy import ORG_RUNTIME_POLICY_CAPABILITY
from .route import Route, custom_rows, slug

METHODS_SINCE = {"config.set": 3, "session.route": 6, "runtime.capabilities": 6, "session.vision": 7}
VOICE_ABILITIES = ("realtime_voice_history", "owned_turn_redirect", "voice_playback_history")
FIELDS_SINCE = {"desktop_contract": 1, "base_url": 4, "api_mode": 4, "route": 6}
WISHES_SINCE = {"provider": 3, "model": 3, "base_url": 4, "api_mode": 4}  # of who opens a conversation


def level() -> int:
    return int(switches.value("level", "7"))


def has_method(name: str) -> bool:
    if name in ("file.attach", "image.attach_bytes") and switches.on("no-attach"):
        return False
    return level() >= METHODS_SINCE.get(name, 0)


def understood(params: dict) -> dict:
    """The parameters that this level knows; it passes over the others."""
    return {name: value for name, value in params.items() if level() >= WISHES_SINCE.get(name, 0)}


def policies() -> list[str]:
    return [] if switches.on("no-policy") else [ORG_RUNTIME_POLICY_CAPABILITY]


def route_info(route: Route) -> dict:
    fields = {"desktop_contract": level(), "provider": route.provider, "model": route.model,
              "base_url": route.base_url, "api_mode": route.mode, "route": route.evidence()}
    if route.slot:
        del fields["base_url"]
    return {name: value for name, value in fields.items() if level() >= FIELDS_SINCE.get(name, 0)}


def session_info(route: Route, cwd: str, running: bool, servers: list[dict]) -> dict:
    return {**route_info(route), "running": running, "cwd": cwd, "mcp_servers": servers,
            "runtime_policy_capabilities": policies()}


def runtime() -> dict:
    voice = {} if switches.on("no-voice") else dict.fromkeys(VOICE_ABILITIES, 1)
    if switches.on("otherwise"):
        del voice["owned_turn_redirect"]
    return {"desktop_contract": level(), "managed": managed.capabilities(), **voice}


def model_options(profile: Profile, route: Route) -> dict:
    excluded = str(profile.part("model_catalog").get("excluded_providers") or "").split(",")
    rows = [{"slug": slug(row), "name": str(row["name"]), "models": _models(row), "api_url": row.get("base_url", "")}
            for row in custom_rows(profile)]
    if route.provider and route.provider not in [row["slug"] for row in rows]:
        more = profile.part("model_catalog").get("models") or []
        rows.append({"slug": route.provider, "name": route.provider, "models": [route.model, *more],
                     "api_url": route.base_url})
    shown = [row for row in rows if row["slug"] not in map(str.strip, excluded)]
    return {**route_info(route), "providers": [{**row, "is_current": row["slug"] == route.provider} for row in shown]}


def _models(row: dict) -> list[str]:
    """`models` is a list of names or records, or a mapping from names; `model` is the one used last."""
    found = [(entry.get("id") or entry.get("name")) if isinstance(entry, dict) else entry
             for entry in row.get("models") or []]
    return list(dict.fromkeys(str(name) for name in (row.get("model"), *found) if name))
