"""Every conversation of a profile, in the SQLite file `state.db`. The desktop application reads it, and deletes from it."""
import json
import secrets
import sqlite3
import time
from functools import cache
from pathlib import Path

SCHEMA = (Path(__file__).parent / "store.sql").read_text("utf-8")


def new_id() -> str:
    return time.strftime("%Y%m%d_%H%M%S_") + secrets.token_hex(4)


class Store:
    """Each change is committed at once: the process may be killed at any moment, and others read along."""

    def __init__(self, home: Path):
        home.mkdir(parents=True, exist_ok=True)
        if any(home.glob("backups/.import*")):  # it would replace whatever is said from now on
            from ostrel_cli.restore import settle

            settle(home)
        self.db = sqlite3.connect(home / "state.db", isolation_level=None, timeout=10, check_same_thread=False)
        self.db.row_factory = sqlite3.Row
        self.db.executescript(SCHEMA)
        last = self.db.execute("SELECT timestamp FROM messages WHERE typeof(timestamp) <> 'text'"  # a damaged row
                               " ORDER BY id DESC LIMIT 1").fetchone()
        self.latest = last[0] if last else 0.0

    def now(self) -> float:
        """Rises with every call, since readers order messages by time."""
        self.latest = max(time.time(), self.latest + 0.00001)
        return self.latest

    def session(self, session_id: str) -> sqlite3.Row | None:
        return self.db.execute("SELECT * FROM sessions WHERE id = ?", (session_id,)).fetchone()

    def add_session(self, session_id: str, source: str, model: str, config: dict, **columns) -> None:
        now = self.now()
        self._insert("sessions", id=session_id, source=source, model=model, model_config=json.dumps(config),
                     started_at=now, last_activity_at=now, **columns)

    def update_session(self, session_id: str, **columns) -> None:
        names = ", ".join(f"{name} = ?" for name in columns)
        self.db.execute(f"UPDATE sessions SET {names} WHERE id = ?", (*columns.values(), session_id))

    def end_session(self, session_id: str, reason: str) -> None:
        """A conversation that went on elsewhere keeps the reason it has."""
        self.db.execute("UPDATE sessions SET ended_at = ?, end_reason = ? WHERE id = ? AND ended_at IS NULL",
                        (self.now(), reason, session_id))

    def reopen_session(self, session_id: str) -> None:
        self.db.execute("UPDATE sessions SET ended_at = NULL, end_reason = NULL"
                        " WHERE id = ? AND end_reason NOT IN ('compression', 'branched')", (session_id,))

    def messages(self, session_id: str) -> list[sqlite3.Row]:
        return self.db.execute("SELECT * FROM messages WHERE session_id = ? AND active ORDER BY timestamp, id",
                               (session_id,)).fetchall()

    def add_message(self, session_id: str, role: str, content: str | None, said_at: float | None = None, **columns) -> int:
        """Values that aren't text are stored as JSON. `said_at` places what is stored later than it was said."""
        now = self.now()
        texts = {name: value if value is None or isinstance(value, str) else json.dumps(value, ensure_ascii=False)
                 for name, value in columns.items()}
        number = self._insert("messages", session_id=session_id, role=role, content=content, timestamp=said_at or now,
                              **texts)
        self.db.execute("UPDATE sessions SET message_count = message_count + 1, last_activity_at = ? WHERE id = ?",
                        (now, session_id))
        return number

    def add_usage(self, session_id: str, model: str, provider: str, base_url: str, tokens: dict) -> None:
        self.db.execute(
            "INSERT INTO session_model_usage (session_id, model, billing_provider, billing_base_url, input_tokens,"
            " cache_read_tokens, output_tokens) VALUES (?, ?, ?, ?, ?, ?, ?) ON CONFLICT DO UPDATE SET"
            " input_tokens = input_tokens + excluded.input_tokens,"
            " cache_read_tokens = cache_read_tokens + excluded.cache_read_tokens,"
            " output_tokens = output_tokens + excluded.output_tokens",
            (session_id, model, provider, base_url, tokens["input"], tokens["cached"], tokens["output"]))

    def _insert(self, table: str, **columns) -> int:
        marks = ", ".join("?" * len(columns))
        return self.db.execute(f"INSERT INTO {table} ({', '.join(columns)}) VALUES ({marks})",
                               tuple(columns.values())).lastrowid


@cache
def store(home: Path) -> Store:
    return Store(home)
