"""What a turn writes into the store, and when. The application may rely on no more than both ways have in common."""
import json

from ostrel_cli import switches


class Record:
    """Everything is a row of its own, and stored before it is told of."""

    def __init__(self, session):
        self.session = session
        self.unstored: list[str] = []  # what the user has said, until it has its row
        self.said: list[str] = []  # into the turn, to be stored with its next step, which never comes after a stop

    def _add(self, role: str, content: str, **columns) -> int:
        return self.session.store.add_message(self.session.stored_id, role, content, **columns)

    def ask(self, prompt) -> None:
        self._add("user", prompt.text, **prompt.columns)

    def interject(self, text: str) -> None:
        if switches.on("late-steer"):
            self.said.append(text)
        else:
            self._add("user", text)

    def heed(self) -> None:
        said, self.said = self.said, []
        for words in said:
            self._add("user", words)

    def answer(self, text: str, reasoning: str) -> None:
        self._add("assistant", text, reasoning=reasoning or None)

    def call(self, text: str, reasoning: str, function: dict) -> None:
        self._add("assistant", text, reasoning=reasoning or None, tool_calls=[function])

    def result(self, call: dict, content: str) -> None:
        self._add("tool", content, tool_call_id=call["tool_id"], tool_name=call["name"])

    def end(self) -> None:
        pass


class OtherRecord(Record):
    """The question is stored with the turn's first step, or when the turn ends. Tools called at once share a row, and what
    the user says meanwhile goes into the next tool's result."""

    def __init__(self, session):
        super().__init__(session)
        self.prompt = None
        self.calls: tuple[int, list[dict]] = 0, []  # the last row, if it holds calls

    def _add(self, role: str, content: str, **columns) -> int:
        self.end()
        self.calls = 0, []
        return super()._add(role, content, **columns)

    def ask(self, prompt) -> None:
        self.prompt, self.unstored = prompt, [prompt.text]

    def end(self) -> None:
        prompt, self.prompt, self.unstored = self.prompt, None, []
        if prompt:
            super().ask(prompt)

    def interject(self, text: str) -> None:
        self.said.append(text)

    def call(self, text: str, reasoning: str, function: dict) -> None:
        row, calls = self.calls
        if row and not text:
            calls.append(function)
            self.session.store.db.execute("UPDATE messages SET tool_calls = ? WHERE id = ?", (json.dumps(calls), row))
        else:
            row = self._add("assistant", text, reasoning=reasoning or None, tool_calls=[function])
            self.calls = row, [function]

    def result(self, call: dict, content: str) -> None:
        said, self.said = self.said, []
        super().result(call, "\n".join([content, "", "[The user says meanwhile]", *said]) if said else content)
