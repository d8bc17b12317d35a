"""What a Windows program was called with, as its stand-in sees it."""
import importlib, os, socket, sys
from dataclasses import dataclass, field
from typing import Callable

PREFIX = os.environ.get("WINEPREFIX", "/root/.wine")


def unix(path: str) -> str:
    """The same file with its Unix path, found as Windows does: letters in any case."""
    if not (len(path) > 2 and path[0].isalpha() and path[1] == ":" and path[2] in "\\/"):
        return path
    at = os.path.realpath(f"{PREFIX}/dosdevices/{path[0].lower()}:")
    for name in path[3:].replace("\\", "/").split("/"):
        if name == "..":
            at = os.path.dirname(at)
        elif name not in ("", "."):
            at = os.path.join(at, _spelled(at, name))
    return at


def _spelled(folder: str, name: str) -> str:
    if os.path.lexists(os.path.join(folder, name)):
        return name
    try:
        return next((there for there in os.listdir(folder) if there.lower() == name.lower()), name)
    except OSError:
        return name


@dataclass
class Process:
    pid: int
    parent: int
    started: float
    session: int
    program: str
    line: str
    environment: dict[str, str]

    @property
    def name(self) -> str:
        return self.program.split("\\")[-1]


@dataclass
class Call:
    """`programs/` turn the first half into the second."""
    pid: int
    words: list[str]
    given: dict[str, str]
    processes: list[Process]
    folder: str
    command: list[str] = field(default_factory=lambda: ["false"])
    environment: dict[str, str] = field(default_factory=lambda: {"PATH": "/usr/bin:/bin", "HOME": "/root"})
    clean_up: Callable[[], None] = lambda: None

    def answer(self, text: str | bytes, code: int = 0) -> None:
        """Has the program print that, and nothing else."""
        file = f"/tmp/answer-{self.pid}"
        with open(file, "wb") as output:
            output.write(text if isinstance(text, bytes) else text.encode())
        self.folder = "/"
        self.command = ["sh", "-c", f"cat {file}; rm {file}; exit {code}"]


def _variables(lines: list[str]) -> dict[str, str]:
    return dict(line.split("=", 1) for line in lines if "=" in line[1:])


def _process(lines: list[str]) -> Process:
    pid, parent, started, session = map(int, lines[0].split())
    since_1970 = started / 1e7 - 11644473600
    return Process(pid, parent, since_1970, session, lines[1], lines[2], _variables(lines[3:]))


def read_call(control: socket.socket) -> Call | None:
    data = b""
    while not data.endswith(b"\0\x02\0"):
        more = control.recv(65536)
        if not more:
            return None
        data += more
    lists: list[list[str]] = [[]]
    for text in data.decode("utf-8", "surrogateescape").split("\0")[:-2]:
        if text == "\x01":
            lists.append([])
        else:
            lists[-1].append(text)
    (target, pid, folder), words, environment, *processes = lists[:-1]
    call = Call(int(pid), words[1:], _variables(environment), [_process(it) for it in processes], unix(folder))
    importlib.import_module(f"programs.{target}").speak(call)
    return call
