"""Runs the web server until somebody ends the process."""
import asyncio
import logging
import os
import signal
import sys
import time
from collections.abc import Callable
from contextlib import nullcontext, suppress

import uvicorn

from . import switches
from ._subprocess_compat import start_detached
from .config import profile

LARGEST_FRAME = 100 << 20  # images travel as text
before_end: list[Callable] = []  # what the process says of itself when it is asked to end


class Server(uvicorn.Server):
    def __init__(self, config: uvicorn.Config, listening: Callable):
        super().__init__(config)
        self.listening = listening

    def install_signal_handlers(self) -> None:
        """This module has its own."""

    capture_signals = nullcontext  # newer releases of uvicorn have this in its place

    async def main_loop(self) -> None:
        """uvicorn looks ten times a second whether it is to end, which keeps the computer awake. Here only `_end` ends it."""
        await self.on_tick(0)
        await asyncio.Event().wait()

    async def startup(self, sockets=None) -> None:
        await super().startup(sockets)
        if self.started:
            asyncio.get_running_loop().call_later(switches.seconds("late-record"), self.listening)


def serve(process: str, host: str, port: int, listening: Callable = lambda: None) -> int:
    """`listening` is called once the server answers."""
    switches.this_is(process)
    if switches.on("exit"):
        return int(switches.value("exit", "1"))
    _write_logs(process)
    time.sleep(switches.seconds("delay"))
    while switches.on("hang"):
        time.sleep(60)

    from agent.store import store  # what the server needs is read only now: a process that fails on demand does so at once

    from . import skills, web_server

    web_server.process = process
    skills.copy_shipped(profile().home)
    store(profile().home)  # the application sends nothing before this file exists
    settings = uvicorn.Config(web_server.app, host, port, ws_max_size=LARGEST_FRAME, lifespan="off", timeout_keep_alive=75,
                              date_header=False,  # it would stand still
                              ws_ping_timeout=300,  # a picture on a slow line holds up all answers behind it
                              log_level="warning")  # its other lines hold the token
    for name in (signal.SIGTERM, signal.SIGINT):
        signal.signal(name, signal.SIG_IGN if switches.on("ignore-term") and name == signal.SIGTERM else _end)
    if switches.on("worker"):
        start_detached([sys.executable, "-I", "-c", "import signal; signal.signal(15, signal.SIG_IGN); signal.pause()"])
    Server(settings, listening).run()
    return 1  # it ends by itself only when the port is taken


def _end(*_) -> None:
    """At once: whoever ends the engine gives it 300 ms, and every row is already stored."""
    from agent.session import live

    for session in list(live.values()):
        session.store.end_session(session.stored_id, "tui_shutdown")
    time.sleep(switches.seconds("slow-end"))
    for say in before_end:
        with suppress(OSError, ValueError):
            say()
    os._exit(0)


def _write_logs(process: str) -> None:
    folder = profile().root / "logs"
    folder.mkdir(parents=True, exist_ok=True)
    form = logging.Formatter("%(asctime)s %(levelname)s %(message)s")
    log = logging.getLogger()
    log.setLevel(logging.INFO)
    files = {"agent": logging.INFO, "errors": logging.ERROR, **({"gateway": logging.INFO} if process == "gateway" else {})}
    for name, level in files.items():
        handler = logging.FileHandler(folder / f"{name}.log", encoding="utf-8")
        handler.setFormatter(form)
        handler.setLevel(level)
        log.addHandler(handler)
    log.addHandler(logging.StreamHandler(sys.stderr))
    log.info("%s of profile %s starts", process, profile().name)
