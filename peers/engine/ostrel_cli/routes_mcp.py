"""MCP servers, for an application on another machine."""
from fastapi import APIRouter, Body, Depends

from agent import mcp
from agent.toolbox import servers_of

from . import config, mcp_servers

router = APIRouter(prefix="/api/mcp")


async def _asked(profile: str = "") -> config.Profile:
    return config.profile(profile or None).fresh()


CHOSEN = Depends(_asked)


@router.get("/servers")
def listed(chosen=CHOSEN) -> dict:
    def without_values(entry: dict) -> dict:
        return {**entry, **{part: list(entry[part]) for part in ("env", "headers") if entry.get(part)}}
    return {"servers": [{**without_values(entry), "name": name} for name, entry in servers_of(chosen).items()]}


@router.post("/servers")
async def add(body: dict = Body(), chosen=CHOSEN) -> dict:
    entry = {name: body[name] for name in ("url", "command", "args", "env") if body.get(name)}
    headers = {"headers": {"Authorization": body["auth"]}} if body.get("auth") else {}
    mcp_servers.add(chosen, str(body.get("name")), {**entry, **headers})
    return {"ok": True}


@router.delete("/servers/{name}")
async def remove(name: str, chosen=CHOSEN) -> dict:
    mcp_servers.entry_of(chosen, name)
    mcp_servers.put(chosen, name, None)
    return {"ok": True}


@router.put("/servers/{name}/enabled")
async def enable(name: str, body: dict = Body(), chosen=CHOSEN) -> dict:
    mcp_servers.put(chosen, name, {**mcp_servers.entry_of(chosen, name), "enabled": body.get("enabled") is True})
    return {"ok": True}


@router.post("/servers/{name}/test")
def test(name: str, chosen=CHOSEN) -> dict:
    try:
        return {"ok": True, "tools": mcp_servers.tools(chosen, name)}
    except RuntimeError as error:
        return {"ok": False, "error": str(error), "tools": []}


@router.get("/catalog")
def catalog(chosen=CHOSEN) -> dict:
    there = servers_of(chosen)
    entries = [{"name": name, "description": description, "source": "ostrel-agent", "transport": "stdio",
                "auth_type": "none", "required_env": [], "needs_install": name not in there, "installed": name in there,
                "enabled": name in there and mcp.is_enabled(there[name])}
               for name, (description, _) in mcp_servers.CATALOG.items()]
    return {"entries": entries, "diagnostics": []}


@router.post("/catalog/install")
async def install(body: dict = Body(), chosen=CHOSEN) -> dict:
    mcp_servers.install(chosen, str(body.get("name")))
    return {"ok": True, "background": False}
