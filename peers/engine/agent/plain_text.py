"""Reads a text by the rules of the application's file panel, whichever system wrote it."""
import codecs
import re
from collections import Counter

# Of a Chinese Windows' code page: a common character, a sign, or a rare character, of which few take four bytes.
CHINESE = re.compile(rb"([\xb0-\xd7][\xa1-\xff])|([\xa1-\xa9][\xa1-\xff])|([\x81-\xff](?:[\0-\x3f].{0,2}|[\x40-\xff]))",
                     re.DOTALL)


def decode(content: bytes, more: bool) -> str | None:
    """Nothing for what is no text. With `more`, it may end in the middle of a character, which is left out."""
    def decoded(encoding: str, errors: str) -> str:
        return codecs.getincrementaldecoder(encoding)(errors).decode(content, not more)

    is_utf16 = content.startswith((codecs.BOM_UTF16_LE, codecs.BOM_UTF16_BE))
    if content.startswith(b"%PDF-") or b"\0" in content and not is_utf16:
        return None
    try:
        return decoded("utf-16" if is_utf16 else "utf-8-sig", "strict")
    except UnicodeDecodeError:
        damaged = decoded("utf-8", "replace")
    lost = damaged.count("\ufffd")
    is_mostly_lost = lost > len(damaged) - lost - len(damaged.encode("ascii", "ignore"))
    return decoded("gb18030", "replace") if is_mostly_lost and _is_chinese(content) else damaged


def _is_chinese(content: bytes) -> bool:
    kinds = Counter(found.lastindex for found in CHINESE.finditer(content))
    return kinds[1] > kinds[3]
