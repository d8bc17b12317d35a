"""What a model is told: who it is, what was said so far, and the prompt with its files."""
import base64
import hashlib
import mimetypes
import re
from pathlib import Path

from ostrel_cli import json_file
from ostrel_cli.config import Profile

from .route import Route
from .store import store

IMAGE = re.compile(r'^@image:"?([^"\n]+)"?$', re.MULTILINE)
FILE = re.compile(r'@file:"([^"\n]+)"')
LARGEST_FILE = 1 << 20
# Which prompts were typed here, and so may name files of this machine. It stays here: no backup holds or brings it.
TYPED = "typed-prompts.json"


def let_name_files(profile: Profile, prompt: str) -> None:
    """An answer, a contact's message or an imported conversation would get at any file in the same words."""
    if IMAGE.search(prompt) or FILE.search(prompt):
        with json_file.changing(profile.home / TYPED, {"prompts": []}) as typed:
            typed["prompts"] = sorted({*typed["prompts"], _digest(prompt)})


def messages(profile: Profile, stored_id: str, seeds: list[dict], route: Route, unstored: list[str]) -> list[dict]:
    typed = json_file.read(profile.home / TYPED, {"prompts": []})["prompts"]
    said = [(row["role"], row["content"]) for row in store(profile.home).messages(stored_id)]
    told = [{"role": role, "content": _content(text, route) if role == "user" and _digest(text) in typed else text}
            for role, text in (*said, *(("user", text) for text in unstored)) if role in ("user", "assistant") and text]
    system = system_text(profile)
    return [*([{"role": "system", "content": system}] if system else []), *seeds, *told]


def system_text(profile: Profile) -> str:
    """Read anew for every turn: the application and the user edit these files while the engine runs."""
    prompt = profile.fresh().part("agent").get("system_prompt")
    files = [_text(profile.home / name) for name in ("SOUL.md", "memories/MEMORY.md", "memories/USER.md")]
    prompts = prompt if isinstance(prompt, list) else [prompt or ""]
    return "\n\n".join(filter(None, (str(text).strip() for text in (*files, *prompts))))


def _content(text: str, route: Route) -> str | list[dict]:
    """The stored text with its text files put in, and its images beside it when the model can see."""
    images = IMAGE.findall(text) if route.supports_vision else []
    said = FILE.sub(lambda found: f"[{Path(found[1]).name}]\n{_text(Path(found[1]))}\n", IMAGE.sub("", text)).strip()
    if not images:
        return said
    return [{"type": "text", "text": said},
            *({"type": "image_url", "image_url": {"url": _data_url(Path(path))}} for path in images)]


def _digest(prompt: str) -> str:
    return hashlib.sha256(prompt.encode("utf-8", "surrogatepass")).hexdigest()


def _text(path: Path) -> str:
    try:
        with path.open("rb") as file:
            return file.read(LARGEST_FILE).decode("utf-8", "replace")
    except OSError:  # not written yet, or gone since
        return ""


def _data_url(path: Path) -> str:
    kind = mimetypes.guess_type(path)[0] or "application/octet-stream"
    return f"data:{kind};base64,{base64.b64encode(path.read_bytes()).decode()}"
