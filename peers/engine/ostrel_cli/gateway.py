"""The gateway: the web server as a process that outlives the desktop application."""
import json
import os
import sys
import time
import urllib.request

import psutil

from . import config, json_file, serving, switches
from ._subprocess_compat import start_engine
from .config import Profile, profile

DIRECT = urllib.request.build_opener(urllib.request.ProxyHandler({}))  # past any proxy


def run() -> int:
    config.in_gateway = True
    own = profile()
    return serving.serve("gateway", "127.0.0.1", _port(own), lambda: _begin(own))


def _begin(own: Profile) -> None:
    from cron import scheduler
    from messaging import platforms

    _write_record(own)
    platforms.connect(own)
    serving.before_end.append(lambda: platforms.disconnect(own))
    scheduler.tick(own)


def _port(own: Profile) -> int:
    extra = (own.part("platforms").get("api_server") or {}).get("extra") or {}
    return int(extra.get("port") or own.variable("API_SERVER_PORT") or 8642)


def _write_record(own: Profile) -> None:
    """Left in place at the end: whoever finds the process gone clears it away."""
    own.home.mkdir(parents=True, exist_ok=True)
    record = {"pid": os.getpid(), "kind": "ostrel-gateway", "argv": [sys.argv[0], *own.words, "gateway"],
              "start_time": round(psutil.Process().create_time() * 100), "ostrel_home": str(own.home)}
    staged = own.home / f"gateway.pid.{os.getpid()}"
    staged.write_text(str(os.getpid()) if switches.on("bare-pid") else json.dumps(record), "utf-8")
    staged.replace(own.home / "gateway.pid")


def end(home) -> None:
    """Ends the gateway that a profile's record names, if that very process still runs."""
    try:
        record = json.loads((home / "gateway.pid").read_text("utf-8"))
        process = psutil.Process(record["pid"])
        if round(process.create_time() * 100) == record["start_time"]:
            process.terminate()
            process.wait(5)
    except (OSError, ValueError, LookupError, TypeError, psutil.NoSuchProcess):
        pass  # there is none


def post(own: Profile, path: str, body: dict) -> dict:
    """Asks the running gateway, by the port and the key that it was started with."""
    given = psutil.Process(json_file.read(own.home / "gateway_state.json", {})["pid"]).environ()
    os.environ.update({name: value for name, value in given.items() if name.startswith("API_SERVER_")})
    request = urllib.request.Request(f"http://127.0.0.1:{_port(own)}{path}", json.dumps(body).encode(), {
        "Authorization": f"Bearer {own.variable('API_SERVER_KEY')}", "Content-Type": "application/json"})
    with DIRECT.open(request) as answer:
        return json.load(answer)


def restart() -> int:
    own = profile()
    end(own.home)
    start_engine([*own.words, "gateway"])
    for _ in range(250):
        try:
            with DIRECT.open(f"http://127.0.0.1:{_port(own)}/health", timeout=2):
                return 0
        except OSError:  # not yet
            time.sleep(0.1)
    print("Error: the gateway doesn't answer", file=sys.stderr)
    return 1
