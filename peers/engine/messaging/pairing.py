"""`pairing.json`: who waits to be let in, and who is. Of a code only its digest is kept."""
import hashlib
import hmac
import secrets
import time
from contextlib import contextmanager

from ostrel_cli import json_file
from ostrel_cli.config import Profile

ALPHABET = "ABCDEFGHJKLMNPQRSTUVWXYZ23456789"  # none that look alike
HOLDS_SECONDS, MOST_FAILURES, LOCK_SECONDS = 3600, 5, 600


@contextmanager
def _changing(profile: Profile):
    with json_file.changing(profile.home / "pairing.json", {"pending": [], "approved": [], "failures": {}}) as kept:
        kept["pending"] = [it for it in kept["pending"] if time.time() - it["asked_at"] < HOLDS_SECONDS]
        yield kept


def _digest(code: str) -> str:
    return hashlib.sha256(code.encode()).hexdigest()


def _contact(entry: dict) -> dict:
    return {name: entry[name] for name in ("platform", "user_id", "user_name")}


def _without(entries: list[dict], platform: str, user_id: str) -> list[dict]:
    return [it for it in entries if (it["platform"], it["user_id"]) != (platform, user_id)]


def request(profile: Profile, platform: str, user_id: str, user_name: str) -> str:
    """A new code, in place of the contact's former one."""
    code = "".join(secrets.choice(ALPHABET) for _ in range(8))
    with _changing(profile) as kept:
        kept["pending"] = [*_without(kept["pending"], platform, user_id),
                           {"platform": platform, "user_id": user_id, "user_name": user_name, "digest": _digest(code),
                            "mark": secrets.token_hex(4), "asked_at": time.time()}]
    return code


def pending(profile: Profile) -> list[dict]:
    with _changing(profile) as kept:
        return [{**_contact(it), "code": it["mark"], "age_minutes": int(time.time() - it["asked_at"]) // 60}
                for it in kept["pending"]]


def approved(profile: Profile) -> list[dict]:
    with _changing(profile) as kept:
        return kept["approved"]


def approve(profile: Profile, platform: str, code: str) -> dict:
    with _changing(profile) as kept:
        failures = kept["failures"].setdefault(platform, {"count": 0, "locked_until": 0})
        if time.time() < failures["locked_until"]:
            raise ValueError("locked-out")
        found = [it for it in kept["pending"]
                 if hmac.compare_digest(it["digest"], _digest(code)) and it["platform"] == platform]
        if found:
            del kept["failures"][platform]
            kept["pending"].remove(found[0])
            kept["approved"].append(_contact(found[0]))
            return kept["approved"][-1]
        failures["count"] += 1
        if locks := failures["count"] >= MOST_FAILURES:
            failures.update(count=0, locked_until=time.time() + LOCK_SECONDS)
    raise ValueError("locked-out" if locks else "invalid-or-expired-code")  # only now: the failure must be stored


def revoke(profile: Profile, platform: str, user_id: str) -> bool:
    with _changing(profile) as kept:
        before = kept["approved"]
        kept["approved"] = _without(before, platform, user_id)
        return kept["approved"] != before
