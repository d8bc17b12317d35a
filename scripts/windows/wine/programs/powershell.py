"""PowerShell: answers what the application asks of it, each by its known text. Anything else fails."""
import datetime, json, re
from call import Call, unix


def text_of(call: Call) -> str:
    for switch, following in zip(call.words, call.words[1:]):
        if switch == "-Command":
            return following
    return ""


def processes(call: Call, program: str) -> str:
    only = re.search(r"ProcessId = (\d+)", program)
    started = lambda it: datetime.datetime.fromtimestamp(it.started, datetime.UTC).strftime("%Y-%m-%dT%H:%M:%S.%f0Z")
    return json.dumps([
        {"pid": it.pid, "name": it.name, "exe": it.program, "command": it.line, "started": started(it)}
        for it in call.processes if not only or it.pid == int(only[1])
    ])


def install_engine(call: Call, program: str) -> None:
    """The release's install.sh does the work of its install.ps1; then come the places that only Windows has."""
    payload = unix(re.search(r"-PayloadDir '((?:[^']|'')*)'", program)[1].replace("''", "'"))
    branch = re.search(r"-Branch '([^']*)'", program)[1]
    update = ["--update-only", "--skip-browser"] if "-UpdateOnly" in program else []
    places = {name: unix(call.given[name]) for name in ("OSTREL_HOME", "OSTREL_INSTALL_DIR") if name in call.given}
    call.environment |= places
    call.command = ["/opt/wine/install-engine.sh", payload, "--branch", branch, *update]


def speak(call: Call) -> None:
    program = text_of(call)
    with open("/tmp/powershell.log", "a") as log:
        log.write(f"{program}\n---\n")
    if "Get-CimInstance Win32_Process" in program:
        call.answer(processes(call, program))
    elif "SetAccessRuleProtection" in program:
        call.answer("PRIVATE")
    elif "[scriptblock]::Create($script)" in program and "-PayloadDir" in program:
        install_engine(call, program)
    else:
        call.answer("", 1)
