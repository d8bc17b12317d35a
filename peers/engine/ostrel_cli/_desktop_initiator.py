"""Tells the desktop's user from everybody else who holds the session token.

The desktop application gives each server that it starts a key of its own, and signs with it the first prompt of a
conversation that its user typed.
"""
import hashlib
import hmac
import os

LABEL = "quorvel-desktop-first-submit-v1"

# Taken out of the environment at once, so that no child process inherits it.
_key = os.environ.pop("QUORVEL_DESKTOP_INITIATOR_KEY", "")


def typed_by_user(proof: object, profile: str, runtime_id: str, stored_id: str, text: str) -> bool:
    if not _key or not isinstance(proof, str):
        return False
    claim = "\0".join((LABEL, profile, runtime_id, stored_id, text)).encode()
    expected = hmac.new(bytes.fromhex(_key), claim, hashlib.sha256).hexdigest()
    return hmac.compare_digest(expected.encode(), proof.encode())
