"""Who may ask: whoever holds the key of this process."""
import hmac
import os

from starlette.requests import HTTPConnection

from .config import profile

OPEN = ("/health", "/api/health")


def allowed(connection: HTTPConnection, process: str) -> bool:
    given = _given_key(connection)
    in_gateway = process == "gateway"
    key = profile().variable("API_SERVER_KEY") if in_gateway else os.environ.get("OSTREL_DASHBOARD_SESSION_TOKEN", "")
    if connection.url.path in OPEN and not given:
        return True
    return bool(key) and hmac.compare_digest(given.encode(), key.encode())


def _given_key(connection: HTTPConnection) -> str:
    bearer = connection.headers.get("authorization", "")
    if bearer[:7].lower() == "bearer ":
        return bearer[7:].strip()
    query = connection.query_params.get("token", "") if connection.scope["type"] == "websocket" else ""
    return connection.headers.get("x-ostrel-session-token") or query
