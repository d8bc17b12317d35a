"""`wmic process where Name='X' get … /format:csv`, in the system's code page (here GBK) and with its odd line ends."""
import datetime, re
from call import Call


def date(time: float) -> str:
    return datetime.datetime.fromtimestamp(time, datetime.UTC).strftime("%Y%m%d%H%M%S.%f+000")


def speak(call: Call) -> None:
    name = re.search(r"Name='((?:[^']|'')*)'", " ".join(call.words))[1].replace("''", "'").lower()
    rows = [f"WINE,{it.line},{date(it.started)},{it.program},{it.pid}" for it in call.processes if it.name.lower() == name]
    lines = ["", "Node,CommandLine,CreationDate,ExecutablePath,ProcessId", *rows, ""] if rows else []
    call.answer("\r\r\n".join(lines).encode("gbk", "replace"))
