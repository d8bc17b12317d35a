"""What a model is told: who it is, what was said so far, and the prompt with its files."""
import base64
import hashlib
import mimetypes
import re
from pathlib import Path

from ostrel_cli import json_file
from ostrel_cli.config import Profile

from . import plain_text
from .store import store

IMAGE = re.compile(r'^@image:"?([^"\n]+)"?$', re.MULTILINE)
FILE = re.compile(r'@file:"([^"\n]+)"')
LARGEST_FILE = 1 << 20
ONLY_TALKS = ("You answer in text only. You have no tools: you can't run commands, browse, or open or make files."
              " What is attached is in the conversation.")
UNREAD = "(This file was not read: it is no plain text, or it is gone.)"
UNSEEN = "(A picture was attached here, but it did not reach you.)"
# The files of each prompt that was typed here. It outlives the chats, so both are digests. It stays here: no backup holds or
# brings it.
TYPED = "typed-prompts.json"


def attach(profile: Profile, prompt: str, files: list[str]) -> None:
    """Only these go along: a quoted page or an imported conversation may name any file of this machine."""
    if files:
        with json_file.changing(profile.home / TYPED, {}) as attached:
            attached[_digest(prompt)] = [_digest(path) for path in files]


def messages(profile: Profile, stored_id: str, seeds: list[dict], unstored: list[str]) -> list[dict]:
    attached = json_file.read(profile.home / TYPED, {})
    said = [(row["role"], row["content"]) for row in store(profile.home).messages(stored_id)]
    told = [{"role": role, "content": _content(text, attached.get(_digest(text), [])) if role == "user" else text}
            for role, text in (*said, *(("user", text) for text in unstored)) if role in ("user", "assistant") and text]
    return [{"role": "system", "content": system_text(profile)}, *seeds, *told]


def system_text(profile: Profile) -> str:
    """Read anew for every turn: the application and the user edit these files while the engine runs."""
    prompt = profile.fresh().part("agent").get("system_prompt")
    files = [_text(profile.home / name) or "" for name in ("SOUL.md", "memories/MEMORY.md", "memories/USER.md")]
    prompts = prompt if isinstance(prompt, list) else [prompt or ""]
    return "\n\n".join(filter(None, (str(text).strip() for text in (ONLY_TALKS, *files, *prompts))))


def without_images(messages: list[dict]) -> list[dict]:
    """For a model that takes plain text only: each image has a sentence in its place."""
    return [{**message, "content": "\n\n".join(part.get("text", UNSEEN) for part in message["content"])}
            if isinstance(message.get("content"), list) else message for message in messages]


def _content(text: str, files: list[str]) -> str | list[dict]:
    """The stored text with its text files put in, and its images beside it."""
    def attached(path: str) -> bool:
        return _digest(path) in files or path in files  # earlier engines kept the paths

    images = [path for path in IMAGE.findall(text) if attached(path)]
    said = IMAGE.sub(lambda found: "" if attached(found[1]) else found[0], text)
    said = FILE.sub(lambda found: _file(Path(found[1])) if attached(found[1]) else found[0], said).strip()
    words = [{"type": "text", "text": said}] if said else []  # some refuse an empty one
    return [*words, *(_image(Path(path)) for path in images)] if images else said


def _file(path: Path) -> str:
    text = _text(path)
    return f"[{path.name}]\n{UNREAD if text is None else text}\n"


def _digest(text: str) -> str:
    return hashlib.sha256(text.encode("utf-8", "surrogatepass")).hexdigest()


def _text(path: Path) -> str | None:
    try:
        with path.open("rb") as file:
            return plain_text.decode(file.read(LARGEST_FILE), more=bool(file.read(1)))
    except OSError:  # not written yet, or gone since
        return None


def _image(path: Path) -> dict:
    kind = mimetypes.guess_type(path)[0] or "application/octet-stream"
    try:
        content = base64.b64encode(path.read_bytes()).decode()
    except OSError:  # gone since
        return {"type": "text", "text": UNSEEN}
    return {"type": "image_url", "image_url": {"url": f"data:{kind};base64,{content}"}}
