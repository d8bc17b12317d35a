"""Images and files that go with a prompt."""
import base64
import itertools
import time
from pathlib import Path
from urllib.parse import unquote_to_bytes

from agent.session import Session

from .server import of_session

LARGEST_IMAGE = 50 << 20
_numbers = itertools.count(1)


@of_session("image.attach_bytes")
def attach_image(session: Session, params: dict) -> dict:
    content = base64.b64decode(params.get("content_base64") or "")
    if not 0 < len(content) <= LARGEST_IMAGE:
        return {"attached": False, "message": "the image is empty or larger than 50 MiB"}
    kind = Path(str(params.get("filename") or "")).suffix[1:].lower()
    name = f"upload_{time.strftime('%Y%m%d_%H%M%S')}_{next(_numbers)}.{kind if kind.isalnum() else 'png'}"
    session.images.append(str(_write(session.profile.home / "images" / name, content)))
    return {"attached": True, "message": f"Image attached: {name}"}


@of_session("file.attach")
def attach_file(session: Session, params: dict) -> dict:
    """A file that lies on this machine is named where it is; one that comes along is kept."""
    path = Path(str(params.get("path") or "")).expanduser()
    if params.get("data_url"):
        about, _, data = params["data_url"].partition(",")
        content = base64.b64decode(data) if about.endswith(";base64") else unquote_to_bytes(data)
        name = str(params.get("name") or "").replace("\\", "/").split("/")[-1].replace('"', "").strip(". \n") or "file"
        path = _write(session.profile.home / "attachments" / f"{time.time_ns()}-{name}", content)
    elif not params.get("path") or not path.exists():
        return {"attached": False, "message": "file not found on gateway and no data_url provided"}
    session.files.append(str(path))
    return {"attached": True, "ref_text": f'@file:"{path}"'}


def _write(path: Path, content: bytes) -> Path:
    path.parent.mkdir(parents=True, exist_ok=True)
    with path.open("xb") as file:
        file.write(content)
    return path
