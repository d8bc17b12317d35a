"""`netstat -ano -p tcp`: Linux' listeners, each under the Windows process that stands for its owner."""
import glob, os, re
from call import Call

LISTENS = "0A"


def owners() -> dict[str, int]:
    """The Windows process of each open socket. python.py leaves its number in the environment."""
    found = {}
    for file in glob.glob("/proc/[0-9]*/environ"):
        folder = os.path.dirname(file)
        try:
            with open(file, "rb") as environment:
                mark = re.search(rb"WINDOWS_PROCESS=/tmp/process-(\d+)", environment.read())
            for handle in os.listdir(f"{folder}/fd") if mark else ():
                if link := re.fullmatch(r"socket:\[(\d+)\]", os.readlink(f"{folder}/fd/{handle}")):
                    found[link[1]] = int(mark[1])
        except OSError:
            pass  # it has ended
    return found


def speak(call: Call) -> None:
    known = owners()
    lines = ["", "Active Connections", "", "  Proto  Local Address          Foreign Address        State           PID"]
    with open("/proc/net/tcp") as table:
        rows = [line.split() for line in list(table)[1:]]
    for row in rows:
        if row[3] == LISTENS:
            host, port = row[1].split(":")
            address = ".".join(map(str, reversed(bytes.fromhex(host)))) + f":{int(port, 16)}"
            lines.append(f"  TCP    {address:<22} 0.0.0.0:0              LISTENING       {known.get(row[9], 4)}")
    call.answer("\r\n".join([*lines, ""]))
