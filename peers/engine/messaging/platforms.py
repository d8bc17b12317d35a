"""Which platforms a profile has set up and switched on."""
import json
import os
from datetime import datetime

import psutil

from agent.route import shared
from ostrel_cli import json_file
from ostrel_cli.config import Profile


def is_set(profile: Profile, variable: str) -> bool:
    value = profile.variable(variable).strip().lower()
    return value in ("true", "1", "yes", "on") if variable.endswith("_ENABLED") else bool(value)


def is_configured(profile: Profile, platform: dict) -> bool:
    return all(is_set(profile, it["key"]) for it in platform["variables"] if it.get("required"))


def is_enabled(profile: Profile, platform: dict) -> bool:
    if platform["id"] == "api_server":
        return True
    switch = profile.part(platform["id"]).get("enabled")
    return switch if isinstance(switch, bool) else is_set(profile, platform.get("credential", ""))


def connected(profile: Profile) -> list[dict]:
    """Those on which people can be reached."""
    return [it for it in shared("platforms")
            if it["id"] not in ("api_server", "webhook") and is_enabled(profile, it) and is_configured(profile, it)]


def connect(profile: Profile) -> None:
    """At the gateway's start. A platform whose credential is "refused" plays one that doesn't take it."""
    def state(platform: dict) -> dict:
        if profile.variable(platform.get("credential", "")) == "refused":
            return {"state": "error", "error_message": f"{platform['name']} refused the credential."}
        return {"state": "connected"}

    states = {it["id"]: state(it) for it in shared("platforms") if is_enabled(profile, it) and is_configured(profile, it)}
    with json_file.changing(profile.home / "gateway_state.json", {}) as written:
        written.update(gateway_state="running", pid=os.getpid(), platforms=states)


def disconnect(profile: Profile) -> None:
    """At an orderly end, which comes at any moment: waiting for a lock could take for ever."""
    file = profile.home / "gateway_state.json"
    written = json_file.read(file, {})
    if written.get("pid") == os.getpid():
        staged = file.with_suffix(f".{os.getpid()}")
        staged.write_text(json.dumps({**written, "gateway_state": "stopped"}), "utf-8")
        staged.replace(file)


def live_states(profile: Profile) -> dict:
    """None unless the gateway runs."""
    written = json_file.read(profile.home / "gateway_state.json", {})
    return written["platforms"] if "pid" in written and psutil.pid_exists(written["pid"]) else {}


def send(profile: Profile, platform_id: str, to: str, text: str) -> None:
    (profile.root / "logs").mkdir(exist_ok=True)
    with open(profile.root / "logs" / "gateway.log", "a", encoding="utf-8") as log:
        log.write(f"{datetime.now():%Y-%m-%d %H:%M:%S},000 INFO sent to {platform_id}:{to}: {' '.join(text.split())}\n")
