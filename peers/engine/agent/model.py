"""Asks a model over the OpenAI-compatible protocol and hands on its answer as it comes."""
import asyncio
import errno
import http.client
import json
import re
import threading
from collections.abc import AsyncIterator
from urllib.error import HTTPError, URLError
from urllib.parse import urlsplit
from urllib.request import ProxyHandler, Request, build_opener

from . import managed
from .context import without_images
from .failures import TurnFailed
from .json_text import read_json
from .route import Route, is_local

# How a model answers that takes no images, whichever server it runs on.
BLIND = (400, 404, 413, 415, 422, 500)
# Others say it in an answer that has status 200.
REFUSAL = re.compile(rb'"error"\s*:\s*["{]')


async def stream(route: Route, messages: list[dict]) -> AsyncIterator[dict]:
    """The pieces of the answer, as the endpoint sends them."""
    if route.mode != "chat_completions":
        raise TurnFailed(f"Unsupported API mode: {route.mode}")
    if managed.keys_of_others(route):
        raise TurnFailed(managed.MISMATCH)
    pieces: asyncio.Queue = asyncio.Queue()
    loop = asyncio.get_running_loop()
    stopped = threading.Event()

    def read() -> None:
        def hand_on(piece) -> None:
            if not stopped.is_set():
                loop.call_soon_threadsafe(pieces.put_nowait, piece)

        try:
            with _open(route, messages, stopped) as answer:
                for line in answer:
                    if stopped.is_set():
                        return
                    if line.startswith(b"data: {"):
                        hand_on(read_json(line[6:]))
                    elif line.strip() == b"data: [DONE]":
                        return hand_on(None)
            hand_on(TurnFailed("APIConnectionError: the answer broke off"))
        except (OSError, ValueError, http.client.HTTPException) as error:
            hand_on(TurnFailed(_reason(error)))

    # A daemon thread: a model that never answers must not keep the process alive.
    threading.Thread(target=read, daemon=True).start()
    try:
        while (piece := await pieces.get()) is not None:
            if isinstance(piece, TurnFailed):
                raise piece
            if piece.get("error") is not None:
                raise TurnFailed(_one_line(piece["error"]))
            yield piece
    finally:
        stopped.set()


def _open(route: Route, messages: list[dict], stopped: threading.Event):
    text_only = without_images(messages)
    if route.supports_vision is not False and text_only != messages:
        try:
            answer = _post(route, messages)
            if (begun := answer.peek()) and not REFUSAL.search(begun):
                return answer
            answer.close()
        except HTTPError as error:
            if error.code not in BLIND:
                raise
        except OSError as error:
            if not _has_hung_up(error):
                raise
    if stopped.is_set():
        raise ConnectionAbortedError("nobody waits for the answer any more")
    return _post(route, text_only)


def _has_hung_up(error: OSError) -> bool:
    cause = error.reason if isinstance(error, URLError) else error
    return isinstance(cause, ConnectionError) and not isinstance(cause, ConnectionRefusedError)


def _post(route: Route, messages: list[dict]):
    base = route.base_url.rstrip("/")
    if not urlsplit(base).path:
        base += "/v1"
    body = {"model": route.model, "messages": messages, "stream": True, "stream_options": {"include_usage": True}}
    headers = {"Content-Type": "application/json", "Accept": "text/event-stream"}
    if route.key:
        headers["Authorization"] = f"Bearer {route.key}"
    proxies = ProxyHandler({}) if is_local(base) else ProxyHandler()
    return build_opener(proxies).open(Request(f"{base}/chat/completions", json.dumps(body).encode(), headers), timeout=600)


def _reason(error: Exception) -> str:
    if isinstance(error, ValueError):  # its own text may quote the key
        return "APIConnectionError: the request or its answer can't be read"
    if isinstance(error, HTTPError):
        return f"HTTP {error.code}: {_one_line(error.read(4000).decode('utf-8', 'replace'))}"
    cause = error.reason if isinstance(error, URLError) else error
    return f"APIConnectionError: {errno.errorcode.get(getattr(cause, 'errno', None)) or _one_line(cause)}"


def _one_line(body: object) -> str:
    if isinstance(body, dict):
        body = body.get("message") or json.dumps(body)
    return " ".join(str(body).split())
