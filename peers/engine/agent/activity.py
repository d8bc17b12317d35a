"""What the engine is doing, so that nobody stops it in the middle."""
from collections import Counter
from contextlib import contextmanager

from ostrel_cli import switches

KINDS = ("active_agents", "active_api_runs", "process_completions", "active_delegations")
_works: Counter = Counter()


@contextmanager
def work(kind: str):
    """Counts as work of its kind until it ends."""
    _works[kind] += 1
    try:
        yield
    finally:
        _works[kind] -= 1


def counts() -> dict:
    return {kind: _works[kind] for kind in KINDS}


def busy() -> bool:
    return switches.on("busy") or any(counts().values())
