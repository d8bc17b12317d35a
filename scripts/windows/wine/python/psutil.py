"""The part of psutil that the application and the stand-in engine use, for Wine's processes."""
import contextlib, json, os, subprocess, time, types

STATUS_ZOMBIE, STATUS_RUNNING = "zombie", "running"


class Error(Exception): ...
class NoSuchProcess(Error): ...
class AccessDenied(Error): ...
class TimeoutExpired(Error): ...


with open(os.environ["WINDOWS_PROCESS"]) as _file:
    _facts = json.load(_file)
_processes = {it["pid"]: it for it in _facts["processes"]}


def _words(line: str) -> list[str]:
    """By Windows' own rules: backslashes count only before a quotation mark."""
    words, word, quoted, started, at = [], "", False, False, 0
    while at < len(line):
        sign = line[at]
        at += 1
        if sign == "\\":
            count = 1
            while line[at:at + 1] == "\\":
                at, count = at + 1, count + 1
            if line[at:at + 1] == '"':
                word += "\\" * (count // 2)
                if count % 2:
                    word, at = word + '"', at + 1
            else:
                word += "\\" * count
            started = True
        elif sign == '"':
            quoted, started = not quoted, True
        elif sign in " \t" and not quoted:
            if started:
                words.append(word)
            word, started = "", False
        else:
            word, started = word + sign, True
    return [*words, word] if started else words


class Process:
    def __init__(self, pid=None):
        self.pid = _facts["pid"] if pid is None else int(pid)
        if self.pid not in _processes:
            raise NoSuchProcess(self.pid)
        self._known = _processes[self.pid]

    def __eq__(self, other): return isinstance(other, Process) and other.pid == self.pid
    def __hash__(self): return self.pid
    def create_time(self): return self._known["started"]
    def status(self): return STATUS_RUNNING
    def is_running(self): return True
    def ppid(self): return self._known["parent"]
    def exe(self): return self._known["program"]
    def name(self): return self.exe().split("\\")[-1]
    def cmdline(self): return _words(self._known["line"])
    def environ(self): return self._known["environment"]
    def oneshot(self): return contextlib.nullcontext()
    def memory_info(self): return types.SimpleNamespace(rss=0)
    def wait(self, timeout=None): time.sleep(0.2)

    def parents(self):
        found, at = [], self
        while at.ppid() in _processes and len(found) < 20:
            at = Process(at.ppid())
            found.append(at)
        return found

    def children(self, recursive=False):
        below = [Process(pid) for pid, it in _processes.items() if it["parent"] == self.pid]
        return below + [child for it in below for child in it.children(True)] if recursive else below

    def kill(self):
        environment = {"HOME": "/root", "PATH": "/usr/bin:/bin", "WINEDEBUG": "-all"}
        subprocess.run(["wine", "taskkill", "/F", "/PID", str(self.pid)], capture_output=True, env=environment)

    terminate = kill


def pids(): return list(_processes)
def pid_exists(pid): return pid in _processes
def process_iter(attrs=None): return map(Process, _processes)
def wait_procs(procs, timeout=None): return list(procs), []
