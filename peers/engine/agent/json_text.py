"""JSON from outside may hold halves of characters, which neither the store nor a socket takes."""
import json


def read_json(text: str | bytes) -> object:
    value = json.loads(text)
    if (b"\\ud" if isinstance(text, bytes) else "\\ud") not in text.lower():
        return value
    return json.loads(json.dumps(value, ensure_ascii=False).encode("utf-8", "replace"))
