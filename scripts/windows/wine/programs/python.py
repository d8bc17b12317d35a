"""The engine's interpreter: Linux' Python, which is made to believe in Windows (../python) where the application asks."""
import json, os
from dataclasses import asdict
from call import PREFIX, Call, unix

LINUX_OWN = ("PATH", "TEMP", "TMP", "PYTHONHOME", "COMSPEC")


def translated(value: str) -> str:
    return ":".join(map(unix, value.split(";"))) if ";" in value and ":\\" in value else unix(value)


def speak(call: Call) -> None:
    launcher = call.given.get("__PYVENV_LAUNCHER__", "")
    engine = os.path.abspath(f"{unix(launcher)}/../../..") if launcher else ""
    facts = f"/tmp/process-{call.pid}"
    with open(facts, "w") as file:
        json.dump({"pid": call.pid, "launcher": launcher, "drive": os.path.realpath(f"{PREFIX}/dosdevices/c:"),
                   "processes": [asdict(it) for it in call.processes]}, file)
    given = {name: translated(value) for name, value in call.given.items() if name.upper() not in LINUX_OWN}
    modules = ":".join(filter(None, ["/opt/wine/python", engine]))
    call.environment = given | call.environment | {"WINDOWS_PROCESS": facts, "PYTHONPATH": modules}
    own = f"{engine}/venv/bin/python"
    call.command = [own if engine and os.path.exists(own) else "/usr/bin/python3", *map(unix, call.words)]
