"""Answers without a model: a prompt with one of these words plays a fixed scene, so that every kind of event can be
seen and tested. `!slow:5` gives the word an argument."""
import functools
import importlib
from collections.abc import Awaitable, Callable

Scene = Callable[..., Awaitable[None]]
_scenes: dict[str, Scene] = {}


def word(name: str) -> Callable[[Scene], Scene]:
    """Marks the scene of a word. It takes the turn and the word's argument."""
    def note(scene: Scene) -> Scene:
        _scenes[name] = scene
        return scene
    return note


def word_in(text: str) -> tuple[str, str]:
    """The first test word that stands alone in the text, and its argument."""
    for part in text.split():
        name, _, argument = part.partition(":")
        if name in _scenes:
            return name, argument
    return "", ""


def find(text: str) -> Callable | None:
    name, argument = word_in(text)
    return functools.partial(_scenes[name], argument=argument) if name in _scenes else None


for _module in ("answers", "tools", "questions", "later", "shows"):
    importlib.import_module(f".{_module}", __name__)
