"""A conversation as long as the process lives: its connection, its route, and one turn at a time."""
import asyncio
import json
import logging
import secrets
import uuid
from collections import deque
from collections.abc import Awaitable, Callable, Coroutine
from dataclasses import dataclass, field

from ostrel_cli.config import Profile

from . import contract
from .route import Route
from .store import new_id, store
from .toolbox import Toolbox
from .turn import Turn

log = logging.getLogger("agent")
live: dict[str, "Session"] = {}


@dataclass
class Prompt:
    text: str  # as it is stored: its images stand at the end, a line each
    by_user: bool = False  # proved to come from the desktop's user
    columns: dict = field(default_factory=dict)
    answer: Callable[[Turn], Awaitable[None]] | None = None  # instead of the model's; the turn is the engine's own
    turn_id: str = field(default_factory=lambda: uuid.uuid4().hex)


class Session:
    def __init__(self, profile: Profile, route: Route, source: str, cwd: str = "", seeds: list | None = None,
                 stored_id: str = ""):
        self.id = secrets.token_hex(4)
        self.profile, self.route, self.source, self.cwd = profile, route, source, cwd
        self.toolbox = Toolbox(profile, source)
        self.seeds = seeds or []
        self.store = store(profile.home)
        self.stored_id = stored_id or new_id()
        self.connection = None
        self.turn: Turn | None = None
        self.waiting: deque[Prompt] = deque()
        self.images: list[str] = []  # for the next prompt, and so are the files
        self.files: list[str] = []
        self.chores: list[Coroutine] = []  # for when the turn has ended
        live[self.id] = self
        log.info("conversation %s opened: source=%s model=%s", self.id, source, route.model)

    # Events

    def bind(self, connection) -> None:
        """Events go to whoever asked last."""
        if self.connection not in (None, connection):
            self.connection.event("session.reclaimed", self.id, {"session_id": self.id})
        self.connection = connection

    def rename(self) -> None:
        """Whoever knows only the old id doesn't find it any more."""
        del live[self.id]
        self.id = secrets.token_hex(4)
        live[self.id] = self

    def emit(self, event: str, /, **payload) -> None:
        if self.connection:
            self.connection.event(event, self.id, payload)

    def report(self) -> None:
        self.emit("session.info", **self.info(), stored_session_id=self.stored_id)

    def info(self) -> dict:
        return contract.session_info(self.route, self.cwd, self.running, self.toolbox.report(self.report))

    # Turns

    @property
    def running(self) -> bool:
        return self.turn is not None

    def submit(self, prompt: Prompt) -> None:
        """Starts the prompt's turn, or lets it wait for the present one."""
        if self.running:
            self.waiting.append(prompt)
        else:
            self._start(prompt)

    def _start(self, prompt: Prompt) -> None:
        self.keep(prompt.by_user)
        self.turn = Turn(self, prompt)
        self.turn.record.ask(prompt)
        run_aside(self._run(self.turn))

    async def _run(self, turn: Turn) -> None:
        self.report()
        await turn.run()
        self.turn = None
        # Between two turns, too: without it the page takes a waiting prompt for a part of this turn.
        self.report()
        while self.chores:
            run_aside(self.chores.pop(0))
        if self.waiting and self.id in live:
            self._start(self.waiting.popleft())

    def afterwards(self, chore: Coroutine) -> None:
        """Runs beside the conversation once the present turn has ended."""
        self.chores.append(chore)

    def go_on(self, text: str, answer: str, **columns) -> None:
        """A turn of the engine's own, because of something that the user didn't say."""
        async def say(turn: Turn) -> None:
            turn.say(answer)

        if self.id in live:
            self.submit(Prompt(text, columns=columns, answer=say))

    async def outcome(self) -> str:
        """How the present turn ends: its text, or why it failed."""
        turn = self.turn
        await turn.ended.wait()
        return turn.outcome

    def interrupt(self) -> bool:
        """Stops the turn and drops what the user has waiting; the engine's own turns still follow."""
        self.waiting = deque(prompt for prompt in self.waiting if prompt.answer)
        if self.turn:
            self.turn.stop()
        return self.running

    def close(self, reason: str) -> None:
        live.pop(self.id, None)
        log.info("conversation %s closed: source=%s model=%s", self.id, self.source, self.route.model)
        self.interrupt()
        self.store.end_session(self.stored_id, reason)

    # The stored conversation

    def keep(self, by_user: bool = False) -> None:
        """Writes the conversation's row with its first content; one that never had any leaves no trace."""
        if not self.store.session(self.stored_id):
            self.store.add_session(self.stored_id, self.source, self.route.model, self.memory(),
                                   initiator_kind="desktop_user" if by_user else None)

    def memory(self) -> dict:
        return {"route": self.route.durable(), "seeds": self.seeds, "cwd": self.cwd}

    def take_route(self, route: Route) -> None:
        self.route = route
        row = self.store.session(self.stored_id)
        if row:
            config = {**json.loads(row["model_config"] or "{}"), **self.memory()}
            self.store.update_session(self.stored_id, model=route.model, model_config=json.dumps(config))

    def keep_helper(self, goal: str, result: str) -> None:
        """The conversation of a helper that this one gave a task."""
        helper = new_id()
        self.store.add_session(helper, self.source, self.route.model, {"_delegate_from": self.stored_id},
                               parent_session_id=self.stored_id)
        self.store.add_message(helper, "user", goal)
        self.store.add_message(helper, "assistant", result)


_aside: set[asyncio.Task] = set()  # or the loop forgets them in the middle


def run_aside(chore: Coroutine) -> None:
    task = asyncio.create_task(chore)
    _aside.add(task)
    task.add_done_callback(_aside.discard)
