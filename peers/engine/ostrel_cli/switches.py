"""Faults on demand, so that others can prove what they do when the engine misbehaves.

`OSTREL_STANDIN="delay=2,serve:no-upgrade"`: words joined by commas, in the environment or in the profile's `.env`;
one with a prefix counts only in that process.
"""
from functools import cache

from .config import profile

_process = ""


def this_is(process: str) -> None:
    """Names this process: "gateway" or "serve"."""
    global _process
    _process = process


@cache
def _words() -> dict[str, str]:
    words = {}
    for word in profile().variable("OSTREL_STANDIN").split(","):
        process, colon, rest = word.strip().rpartition(":")
        if not colon or process == _process:
            name, _, value = rest.partition("=")
            words[name] = value
    return words


def on(name: str) -> bool:
    return name in _words()


def value(name: str, otherwise: str = "") -> str:
    return _words().get(name) or otherwise


def seconds(name: str) -> float:
    return float(value(name, "0"))
