"""Has Linux' Python answer as the one on Windows, where the application asks about processes and paths."""
import ctypes, json, os, re, sys

with open(os.environ["WINDOWS_PROCESS"]) as _file:
    _facts = json.load(_file)
_sessions = {it["pid"]: it["session"] for it in _facts["processes"]}
_realpath, _dumps = os.path.realpath, json.dumps


class _Kernel:
    def ProcessIdToSessionId(self, pid, found):
        if pid in _sessions:
            found._obj.value = _sessions[pid]
        return pid in _sessions


def _on_windows(path) -> bool:
    return isinstance(path, str) and path[1:3] == ":\\"


def _drive(path: re.Match) -> str:
    inside = path[0].startswith(_facts["drive"] + "/")
    return "C:" + path[0][len(_facts["drive"]):] if inside else "Z:" + path[0]


def _dumps_for_windows(*values, **options) -> str:
    """What a short program answers, and a gateway's record, hold Windows' paths."""
    text = _dumps(*values, **options)
    if "-c" not in sys.orig_argv and "ostrel-gateway" not in text and "projectFile" not in text:
        return text
    return re.sub(r'(?<=")/(?:root|tmp|work|home)/[^"]+', _drive, text)


os.getpid = lambda: _facts["pid"]
os.path.realpath = lambda path, **options: path if _on_windows(path) else _realpath(path, **options)
sys._base_executable = r"C:\Python\python.exe"
ctypes.windll = type("Libraries", (), {"kernel32": _Kernel()})
json.dumps = _dumps_for_windows
