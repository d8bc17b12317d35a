"""The commands `auth ...`: signing in to a provider by a code that the user enters in the browser."""
import json
import os
import secrets
import time

from agent.route import shared

from .config import profile


def add(provider: str) -> None:
    print("Open this URL in your browser:", f"  https://{provider}.example/device", "Enter this code:",
          f"  {secrets.token_hex(2).upper()}-{secrets.token_hex(2).upper()}", sep="\n", flush=True)
    time.sleep(3)  # the user confirms; nobody is really asked
    file = profile().home / "auth.json"
    logins = json.loads(file.read_text("utf-8")) if file.exists() else {}
    entry = {"id": secrets.token_hex(4), "label": provider, "auth_type": "oauth", "priority": 0, "source": "device_code",
             "access_token": secrets.token_hex(16), "base_url": ""}
    logins.setdefault("providers", {})[provider] = {"access_token": entry["access_token"]}
    logins.setdefault("credential_pool", {})[provider] = [entry]
    file.parent.mkdir(parents=True, exist_ok=True)
    staged = file.with_suffix(f".{os.getpid()}.tmp")
    with open(os.open(staged, os.O_WRONLY | os.O_CREAT | os.O_EXCL, 0o600), "w", encoding="utf-8") as writer:
        json.dump(logins, writer)
    staged.replace(file)
    print(f"Signed in to {provider}.")


def models(provider: str) -> None:
    known = shared("providers").get(provider, {})
    print(json.dumps(known.get("models") or [f"{provider}-model"]))
