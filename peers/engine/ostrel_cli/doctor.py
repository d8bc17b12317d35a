"""The command `doctor`: what works in this installation."""
import sys

from agent.route import RouteError, choose

from . import VERSION
from .config import profile


def examine() -> None:
    own = profile()
    _line(True, f"Ostrel {VERSION} on Python {sys.version.split()[0]}")
    _line((own.home / "config.yaml").exists(), f"Settings in {own.home / 'config.yaml'}")
    try:
        route = choose(own)
        _line(bool(route.model), f"Model {route.model} of {route.provider}" if route.model else "A model is chosen")
    except RouteError as error:
        _line(False, str(error))


def _line(good: bool, text: str) -> None:
    print(f"\033[{32 if good else 31}m{'✓' if good else '✗'}\033[0m {text}")
