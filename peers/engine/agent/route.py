"""Which model answers, at which address and with which key."""
import ipaddress
import json
import re
from dataclasses import dataclass, field, replace
from functools import cache
from pathlib import Path
from urllib.parse import urlsplit

from ostrel_cli import switches
from ostrel_cli.config import Profile

from . import managed

FIELDS = ("provider", "model", "base_url", "api_mode", "supports_vision")
OF_A_BOX = re.compile(r"(custom:)?quorvel-box(-|$)")


class RouteError(ValueError):
    """No way to the model that was asked for; the text is for the user."""


@dataclass(frozen=True)
class Route:
    provider: str = ""
    model: str = ""
    base_url: str = ""
    api_mode: str | None = None  # None: whoever chose the route named none
    mode: str = "chat_completions"
    supports_vision: bool | None = None
    key: str = field(default="", repr=False)
    slot: str | None = None  # of the managed service that pays for this route

    @property
    def kind(self) -> str:
        if self.slot:
            return "managed"
        if is_local(self.base_url):
            return "local"
        return "custom" if self.provider.split(":")[0] == "custom" else "byok"

    def durable(self) -> dict:
        """What the conversation remembers; never the key."""
        kept = {name: getattr(self, name) for name in FIELDS if getattr(self, name) is not None}
        return kept if not self.slot else {**kept, "base_url": ""}

    def evidence(self) -> dict:
        """The route as others may check it."""
        return {"provider": self.provider, "model": self.model, "base_url": self.base_url,
                "api_mode_present": self.api_mode is not None, "api_mode": self.api_mode or "",
                "route_kind": self.kind, "credential_slot": self.slot, "provenance": "agent-live"}


def choose(profile: Profile, asked: dict | None = None, remembered: dict | None = None) -> Route:
    """The route asked for, whole; else the conversation's own; else the profile's. An empty one when none is set up."""
    wish = next((fields for fields in (asked, _without_old_address(remembered))
                 if fields and (fields.get("provider") or fields.get("model"))), None) or of_profile(profile)
    route = Route(**{name: wish[name] for name in FIELDS if wish.get(name) is not None})
    route = replace(route, provider=route.provider.strip(), base_url=route.base_url.strip(),
                    api_mode=route.api_mode or None, mode=route.api_mode or "chat_completions")
    if switches.on("other-model"):
        route = replace(route, model=switches.value("other-model"))
    return managed.take(profile, route) or _own(profile, route)


def _without_old_address(remembered: dict | None) -> dict | None:
    """A provider with a row of its own is where that row says: it may have moved, and a stranger have its old address."""
    provider = str((remembered or {}).get("provider") or "").strip()
    has_row = provider.startswith("custom:") or OF_A_BOX.match(provider)
    return {**remembered, "base_url": ""} if has_row else remembered


def of_profile(profile: Profile) -> dict:
    model = profile.model()
    return {**model, "model": model.get("default") or model.get("model") or ""}


def _own(profile: Profile, route: Route) -> Route:
    """A route that the user pays for: its address and key come from the profile."""
    settings = profile.model()
    if route.provider in ("", "auto"):
        if not (route.base_url or settings.get("base_url")):
            return Route()
        route = replace(route, provider="custom")
    row = custom_row(profile, route.provider) or {}
    is_gone = not row and OF_A_BOX.match(route.provider)
    vendor = shared("providers").get(route.provider.lower(), {})
    variable = vendor.get("key_env") or _variable_of_host(route.base_url or row.get("base_url") or "")
    # The address and key beside the profile's model belong to the provider named there, and to nobody else.
    own = settings if settings.get("provider", "custom") in (route.provider, "auto") else {}
    address = (route.base_url or row.get("base_url") or (not is_gone and own.get("base_url"))
               or profile.variable(variable.replace("_API_KEY", "_BASE_URL")) or vendor.get("base_url"))
    if not address:
        raise RouteError(f"No address is known for the provider {route.provider}.")
    if not _same_address(address, own.get("base_url") or vendor.get("base_url") or address):
        own = {}
    keys = (row.get("api_key"), profile.variable(row.get("key_env", "")), own.get("api_key"),
            profile.variable(variable), profile.variable("CUSTOM_API_KEY"), profile.variable("OPENAI_API_KEY"),
            _pooled_key(profile, route.provider))
    return replace(route, base_url=address, key=next(filter(None, keys), ""),
                   mode=route.api_mode or row.get("api_mode") or route.mode)


def _variable_of_host(address: str) -> str:
    host = urlsplit(address).hostname or ""
    return next((name for domain, name in shared("hosts").items() if f".{host}".endswith(f".{domain}")), "")


def _same_address(one: str, other: str) -> bool:
    return one.rstrip("/").lower() == other.rstrip("/").lower()


def _pooled_key(profile: Profile, provider: str) -> str:
    try:
        pool = json.loads((profile.home / "auth.json").read_text("utf-8"))["credential_pool"][provider]
        return pool[0]["access_token"]
    except (OSError, ValueError, LookupError, TypeError):  # no login of this provider
        return ""


def custom_rows(profile: Profile) -> list[dict]:
    rows = profile.config.get("custom_providers")
    return [row for row in rows if isinstance(row, dict) and row.get("name")] if isinstance(rows, list) else []


def slug(row: dict) -> str:
    return "custom:" + _same(str(row["name"]))


def custom_row(profile: Profile, provider: str) -> dict | None:
    wanted = "custom:" + _same(provider.removeprefix("custom:"))
    return next((row for row in custom_rows(profile) if slug(row) == wanted), None)


def _same(name: str) -> str:
    return name.strip().lower().replace(" ", "-")


def is_local(address: str) -> bool:
    host = urlsplit(address).hostname or ""
    try:
        return host == "localhost" or ipaddress.ip_address(host).is_private
    except ValueError:  # a name, not an address
        return False


@cache
def shared(part: str) -> dict:
    """Tables that the application keeps and the build writes beside the engine; none in the source tree."""
    path = Path(__file__).parent.parent / "ostrel_cli" / "shared.json"
    return json.loads(path.read_text("utf-8")).get(part, {}) if path.exists() else {}
