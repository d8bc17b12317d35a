"""The sign-in by QR code. The command `scan` plays the phone."""
import secrets
import time
from collections.abc import Iterator
from pathlib import Path

from ostrel_cli import switches

SERVICE = "https://weixin.invalid"


def scan(home: Path) -> None:
    (home / "weixin-scan").touch()


def sign_in(home: Path) -> Iterator[dict]:
    """A code that has run out is renewed once."""
    scanned = home / "weixin-scan"
    scanned.unlink(missing_ok=True)
    for seconds in (int(switches.seconds("qr")) or 60, 120):
        yield {"status": "qr", "qrcode_img_content": f"{SERVICE}/qr/{secrets.token_hex(8)}", "expires_in": seconds}
        end = time.monotonic() + seconds
        while time.monotonic() < end and not scanned.exists():
            time.sleep(0.1)
        if scanned.exists():
            scanned.unlink()
            yield {"status": "scaned"}
            time.sleep(1)
            yield {"status": "result", "credentials": {"account_id": f"bot_{secrets.token_hex(4)}",
                                                       "token": secrets.token_urlsafe(24), "base_url": SERVICE}}
            return
    yield {"status": "failed", "reason": "The code has expired."}
