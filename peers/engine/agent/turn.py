"""One turn of a conversation: tells what happens while it happens, and stores it first."""
import asyncio
import json
import logging
import sqlite3
import time
import uuid
from contextlib import aclosing

from ostrel_cli import switches

from . import context, model, scripted
from .activity import work
from .failures import Refused, TurnFailed
from .record import OtherRecord, Record
from .toolbox import SwitchedOff

log = logging.getLogger("agent")
NO_MODEL = "No model is configured for this profile. Choose one under Models."


class Turn:
    def __init__(self, session, prompt):
        self.session, self.prompt = session, prompt
        self.id = prompt.turn_id
        self.record = OtherRecord(session) if switches.on("otherwise") else Record(session)
        self.text = self.reasoning = ""  # since the last tool call
        self.tokens = {"input": 0, "output": 0, "cached": 0}
        self.stopped = False
        self.steered = ""  # what the user said last while this turn ran, until it is heeded
        self.corrections: set[str] = set()  # those of a voice call, each heeded once
        self.answering: asyncio.Task | None = None
        self.ended, self.outcome = asyncio.Event(), ""

    async def run(self) -> None:
        with work("active_agents"):
            await self._run()
        self.ended.set()

    async def _run(self) -> None:
        self.session.emit("message.start", turn_id=self.id)
        self.answering = asyncio.create_task(self._answer())
        if self.stopped:
            self.answering.cancel()
        try:
            await self.answering
            self._complete("completed")
        except SwitchedOff as refusal:
            self.say(str(refusal))
            self._complete("completed")
        except asyncio.CancelledError:
            self._complete("interrupted")
        except TurnFailed as error:
            self._complete("error", error=str(error), **error.details)
        except Refused as error:
            self.record.end()
            self.session.emit("error", message=str(error))
        except sqlite3.Error as error:
            self._complete("error", error=str(error))
        except Exception:  # a fault of the engine ends this turn, not the conversation
            log.exception("turn %s failed", self.id)
            self._complete("error", error="The engine failed; its log tells why.")

    @property
    def has_answered(self) -> bool:
        """What is said from now on would be heard by nobody."""
        return self.answering is not None and self.answering.done()

    def stop(self) -> None:
        self.stopped = True
        if self.answering:
            self.answering.cancel()

    def steer(self, text: str) -> None:
        """The model starts its answer again, knowing what it said so far and what the user says now."""
        if self.text:
            self._store()
        self.record.interject(text)
        self.steered = text

    def _heed(self) -> str:
        said, self.steered = self.steered, ""
        self.record.heed()
        return said

    async def _answer(self) -> None:
        scene = self.prompt.answer or scripted.find(self.prompt.text)
        while True:
            if scene:
                await scene(self)
            elif self.session.route.model:
                await self._ask_model()
            else:
                self.say(NO_MODEL)
            if not self.steered:
                return
            # A scene plays to its end; what the user said meanwhile is answered after it.
            if scene and self.text:
                self.say("\n\n")
            scene = scripted.find(self._heed())

    async def _ask_model(self) -> None:
        session = self.session
        told = context.messages(session.profile, session.stored_id, session.seeds, self.record.unstored)
        async with aclosing(model.stream(session.route, told)) as pieces:
            async for piece in pieces:
                if self.steered:
                    break
                for choice in piece.get("choices") or []:
                    delta = choice.get("delta") or {}
                    self.think(delta.get("reasoning_content") or delta.get("reasoning") or "")
                    self.say(delta.get("content") or "")
                self._count(piece.get("usage") or {})

    def _count(self, usage: dict) -> None:
        if usage:
            cached = (usage.get("prompt_tokens_details") or {}).get("cached_tokens") or 0
            self.tokens = {"input": usage.get("prompt_tokens") or 0, "output": usage.get("completion_tokens") or 0,
                           "cached": cached}

    # What a turn does

    def think(self, text: str) -> None:
        if text:
            self.reasoning += text
            self.session.emit("reasoning.delta", text=text)

    def say(self, text: str) -> None:
        if text:
            self.text += text
            self.session.emit("message.delta", text=text)

    def begin_tool(self, name: str, args: dict, preview: str = "") -> dict:
        self.session.toolbox.require(name)
        call = {"tool_id": f"call_{uuid.uuid4().hex[:8]}", "name": name, "args": args, "preview": preview}
        function = {"name": name, "arguments": json.dumps(args, ensure_ascii=False, separators=(",", ":"))}
        said = self.text
        self.record.call(self.text, self.reasoning, {"id": call["tool_id"], "type": "function", "function": function})
        self.text = self.reasoning = ""
        if said:
            self.session.emit("message.interim", text=said, already_streamed=True)
        self.session.emit("tool.start", **call)
        return {**call, "started": time.monotonic()}

    def end_tool(self, call: dict, result: object, error: str = "", summary: str = "") -> None:
        content = result if isinstance(result, str) else json.dumps(result, ensure_ascii=False)
        self.record.result(call, content)
        ended = {"status": "failed", "error": error} if error else {"status": "completed"}
        duration = round(time.monotonic() - call.pop("started"), 3)
        self.session.emit("tool.complete", **call, **ended, result=result, duration_s=duration, summary=summary)

    # How it ends

    def _complete(self, status: str, **more) -> None:
        text, reasoning = self.text, self.reasoning
        self.outcome = text or more.get("error", "")
        try:
            if text:
                self._store()
            self.record.end()
            usage = self._usage()
        except sqlite3.Error as error:  # a full disk, for instance: the turn ends all the same
            status, usage, more = "error", {}, {"error": str(error)}
        log.info("turn %s of %s: %s", self.id, self.session.stored_id, status)
        self.session.emit("message.complete", turn_id=self.id, text=text, reasoning=reasoning, status=status,
                          usage=usage, **more)

    def _store(self) -> None:
        """The answer so far becomes a row of its own."""
        self.record.answer(self.text, self.reasoning)
        self.text = self.reasoning = ""

    def _usage(self) -> dict:
        route, tokens = self.session.route, self.tokens
        if any(tokens.values()):
            self.session.store.add_usage(self.session.stored_id, route.model, route.provider, route.base_url, tokens)
        used = tokens["input"] + tokens["output"]
        window = self.session.profile.part("model").get("context_length")
        return {"input": tokens["input"], "output": tokens["output"], "total": used, "context_used": used,
                "context_max": window or 128000, "context_window_fallback": not window}
