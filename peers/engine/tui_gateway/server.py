"""The WebSocket of the dashboard: JSON-RPC requests in, replies and events out."""
import asyncio
import inspect
import json
import logging
from collections.abc import Awaitable, Callable

from starlette.websockets import WebSocket, WebSocketDisconnect

from agent import contract
from agent.json_text import read_json
from agent.session import Session, live, run_aside

log = logging.getLogger("agent")
methods: dict[str, Callable] = {}


class Refusal(Exception):
    def __init__(self, code: int, text: str):
        super().__init__(text)
        self.code = code


def method(name: str) -> Callable:
    """Marks what answers a method. It takes the connection and the parameters, and never waits: a reply so goes out
    before any event of a task that the method starts."""
    def note(answer: Callable) -> Callable:
        methods[name] = answer
        return answer
    return note


def of_session(name: str) -> Callable:
    """The same for a method that names a live session, which comes in place of the connection."""
    def note(answer: Callable) -> Callable:
        def find(connection: Connection, params: dict) -> dict:
            session = live.get(params.get("session_id"))
            if not session:
                raise Refusal(4001, "session not found")
            session.bind(connection)
            return answer(session, params)
        methods[name] = find
        return answer
    return note


class Connection:
    def __init__(self, socket: WebSocket):
        self.socket = socket
        self.frames: asyncio.Queue = asyncio.Queue()

    def event(self, kind: str, session_id: str | None, payload: dict) -> None:
        params = {"type": kind, "session_id": session_id, "payload": payload}
        if session_id is None:
            del params["session_id"]
        self._send(method="event", params=params)

    def close(self) -> None:
        """Once everything before it has gone out."""
        self.frames.put_nowait(None)

    def _send(self, **frame) -> None:
        self.frames.put_nowait({"jsonrpc": "2.0", **frame})

    async def serve(self) -> None:
        await self.socket.accept()
        self.event("gateway.ready", None, {})
        writing = asyncio.create_task(self._write())
        try:
            while True:
                self._answer(await self.socket.receive_text())
        except WebSocketDisconnect:
            pass  # the usual end; turns run on
        finally:
            writing.cancel()
            for session in live.values():
                if session.connection is self:
                    session.connection = None

    async def _write(self) -> None:
        while (frame := await self.frames.get()) is not None:
            await self.socket.send_text(json.dumps(frame, ensure_ascii=False))
        await self.socket.close()

    async def _answer_late(self, number: int, result: Awaitable) -> None:
        self._send(id=number, result=await result)

    def _answer(self, text: str) -> None:
        try:
            request = read_json(text)
            number, name, params = request["id"], request["method"], request.get("params") or {}
        except (ValueError, LookupError, TypeError):
            return  # without an id there is nobody to tell
        try:
            answer = methods.get(name) if contract.has_method(name) else None
            if not answer:
                raise Refusal(-32601, f"unknown method: {name}")
            result = answer(self, params)
            if inspect.isawaitable(result):  # only a scene takes its time
                run_aside(self._answer_late(number, result))
            else:
                self._send(id=number, result=result)
        except Refusal as refusal:
            self._send(id=number, error={"code": refusal.code, "message": str(refusal)})
        except Exception as error:  # a fault of one method must not end the connection
            log.exception("%s failed", name)
            self._send(id=number, error={"code": -32000, "message": f"{type(error).__name__}: {error}"})
