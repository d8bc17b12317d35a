"""The engine's web server; the gateway and the dashboard are the same one."""
import asyncio
import json  # noqa: F401  a desktop application that adds routes to this file uses these names
import secrets  # noqa: F401
import time  # noqa: F401
from typing import Any, Dict, List, Optional  # noqa: F401

from fastapi import FastAPI, HTTPException, Request, WebSocket
from fastapi.responses import JSONResponse

from agent import contract
from agent.route import RouteError, choose
from tui_gateway import methods_files, methods_prompt, methods_session, methods_slash, methods_voice  # noqa: F401  the chat's methods
from tui_gateway.server import Connection

from . import VERSION, access, routes_activity, routes_audio, routes_chat, routes_deletion, routes_sessions, switches
from . import routes_jobs, routes_messaging, routes_mcp
from .config import get_ostrel_home, load_config, profile  # noqa: F401
from .config_file import set_model
from .profile_prefix import ProfilePrefix
from .web_page import mount_spa

app = FastAPI(openapi_url=None)
process = "serve"  # or "gateway"
embedded_chat: bool = False  # the gateway offers the WebSocket only when this is set


@app.middleware("http")
async def ask_for_key(request: Request, answer):
    if not access.allowed(request, process):
        return JSONResponse({"detail": "Unauthorized"}, 401)
    return await answer(request)


app.add_middleware(ProfilePrefix)  # added last, so it comes first


@app.exception_handler(ValueError)
async def refuse(request: Request, error: ValueError):
    """A profile that doesn't exist, for instance."""
    return JSONResponse({"detail": str(error)}, 400)


@app.get("/api/status")
def status() -> dict:
    own = profile()
    return {"auth_required": switches.on("oauth"), "version": VERSION, "ostrel_home": str(own.home),
            "profile": own.name, "runtime_policy_capabilities": contract.policies()}


@app.websocket("/api/ws")
async def chat(socket: WebSocket) -> None:
    offered = process == "serve" or embedded_chat
    if not offered or switches.on("no-upgrade") or not access.allowed(socket, process):
        return await socket.close()  # before it was accepted: 403
    await Connection(socket).serve()


@app.get("/api/model/options")
def model_options(request: Request) -> dict:
    chosen = profile(request.query_params.get("profile")).fresh()
    return contract.model_options(chosen, choose(chosen))


@app.post("/api/model/set")
async def model_set(request: Request) -> dict:
    body = await request.json()
    chosen = profile(request.query_params.get("profile") or body.get("profile")).fresh()
    if body.get("scope", "main") != "main" or not body.get("provider") or not body.get("model"):
        raise HTTPException(400, "provider and model are missing")
    try:
        mode = choose(chosen, body).mode
    except RouteError as error:
        raise HTTPException(400, str(error)) from None
    fields = {"provider": body["provider"], "default": body["model"], "base_url": body.get("base_url") or "",
              "api_mode": mode}
    late = switches.seconds("late-set")
    if late:
        asyncio.get_running_loop().call_later(late, set_model, chosen.home, fields)
    else:
        set_model(chosen.home, fields)
    return {"ok": True, "api_mode": mode}


app.include_router(routes_activity.router)
app.include_router(routes_audio.router)
app.include_router(routes_chat.router)
app.include_router(routes_deletion.router)
app.include_router(routes_jobs.router)
app.include_router(routes_mcp.router)
app.include_router(routes_messaging.router)
app.include_router(routes_sessions.router)
mount_spa(app)
