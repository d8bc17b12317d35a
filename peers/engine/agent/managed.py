"""Models that the user's cloud account pays for: the application puts their keys into the environment."""
import os
from dataclasses import replace

SLOTS = {  # providers by slot, then the slot's variables
    "deepseek": (("deepseek", "auto", ""), ("DEEPSEEK_API_KEY",), "DEEPSEEK_BASE_URL"),
    "zai": (("zhipu", "zai", "glm", "z-ai", "z.ai"), ("GLM_API_KEY", "ZAI_API_KEY", "Z_AI_API_KEY"), "GLM_BASE_URL"),
}
MISMATCH = "managed_credential_origin_mismatch"


def capabilities() -> dict | None:
    name = os.environ.get("QUORVEL_MANAGED_CAPABILITY_SET_ID")
    slots = os.environ.get("QUORVEL_MANAGED_CAPABILITY_SLOTS", "").split(",")
    version = os.environ.get("QUORVEL_MANAGED_CAPABILITY_SET_VERSION") or "0"
    return {"id": name, "version": int(version), "slots": slots} if name else None


def take(profile, route):
    """The route with the managed key and address, or None when the managed service doesn't serve it."""
    served = capabilities()
    slot = next((name for name, (providers, _, _) in SLOTS.items() if route.provider.lower() in providers), None)
    if not served or slot not in served["slots"] or not _same_place(route.base_url or endpoint()):
        return None
    _, keys, address = SLOTS[slot]
    return replace(route, provider=slot, slot=slot, key=next(filter(None, map(profile.variable, keys)), ""),
                   base_url=profile.variable(address) or endpoint())


def endpoint() -> str:
    return os.environ.get("QUORVEL_MANAGED_ENDPOINT", "")


def keys_of_others(route) -> bool:
    """True when a managed key would go to somebody else's address."""
    managed_keys = {os.environ.get(name) for _, names, _ in SLOTS.values() for name in names} - {None, ""}
    return bool(capabilities()) and route.key in managed_keys and not _same_place(route.base_url)


def _same_place(address: str) -> bool:
    return address.rstrip("/").lower() == endpoint().rstrip("/").lower()
