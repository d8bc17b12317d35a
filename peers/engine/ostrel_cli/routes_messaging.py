"""Messaging platforms, for an application on another machine. A change counts from the gateway's next start on."""
from fastapi import APIRouter, Body, HTTPException

from agent.route import shared
from messaging import contact, platforms

from .config import Profile, profile as find_profile
from .config_file import set_fields
from .env_file import set_env

router = APIRouter(prefix="/api/messaging/platforms")


def _definition(platform_id: str) -> dict:
    if found := next((it for it in shared("platforms") if it["id"] == platform_id), None):
        return found
    raise HTTPException(404, f"Unknown messaging platform: {platform_id}")


def _toolsets(own: Profile, platform_id: str) -> list[str]:
    return own.part("platform_toolsets").get(platform_id, shared("toolsets")["default"]) or []


def _record(own: Profile, platform: dict) -> dict:
    states = platforms.live_states(own)
    live = states.get(platform["id"], {})
    return {**{name: platform[name] for name in ("id", "name", "description")},
            "enabled": platforms.is_enabled(own, platform), "configured": platforms.is_configured(own, platform),
            "gateway_running": bool(states), "state": live.get("state"), "error_message": live.get("error_message"),
            "env_vars": [{**it, "is_set": bool(own.env.get(it["key"])),
                          "value": None if it["is_password"] else own.env.get(it["key"], "")} for it in platform["variables"]],
            "toolsets": [{"key": key, "enabled": key in _toolsets(own, platform["id"])} for key in shared("toolsets")["all"]]}


@router.get("")
def listed(profile: str = "") -> dict:
    own = find_profile(profile).fresh()
    return {"platforms": [_record(own, it) for it in shared("platforms")]}


@router.put("/{platform_id}")
async def update(platform_id: str, change: dict = Body(), profile: str = "") -> dict:
    own, known = find_profile(profile).fresh(), [it["key"] for it in _definition(platform_id)["variables"]]
    env, toolsets = change.get("env") or {}, change.get("toolsets") or {}
    if strange := [*(key for key in env if key not in known), *(key for key in toolsets if key not in shared("toolsets")["all"])]:
        raise ValueError(f"Not a setting of {platform_id}: {strange[0]}")
    if platform_id == "api_server" and change.get("enabled") is False:
        raise ValueError("The API server can't be switched off.")
    if env:
        set_env(own.home / ".env", env)
    if "enabled" in change:
        set_fields(own.home, platform_id, {"enabled": bool(change["enabled"])})
    if toolsets:
        wanted = {**dict.fromkeys(_toolsets(own, platform_id), True), **toolsets}
        set_fields(own.home, "platform_toolsets", {platform_id: sorted(key for key in wanted if wanted[key])})
    return {"ok": True, "platform": platform_id}


@router.post("/{platform_id}/test")
def test(platform_id: str, profile: str = "") -> dict:
    record = _record(find_profile(profile).fresh(), _definition(platform_id))
    state = ("needsSetup" if not record["configured"] else "disabled" if not record["enabled"]
             else record["state"] or ("ready" if record["gateway_running"] else "configured"))
    return {"ok": state == "connected", "state": state, "message": record["error_message"]}


@router.post("/{platform_id}/message")
async def message(platform_id: str, written: dict = Body()) -> dict:
    """From the platform, which the command `message` plays."""
    return {"answer": await contact.answer(find_profile(), platform_id, **written)}
