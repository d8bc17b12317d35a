import { historySql } from '../../../history/index.ts';

/** A constant of ours inside a Python program. What users wrote travels in the program's input, never in its text. */
export const literal = (value: string | readonly string[]): string => JSON.stringify(value);

/** The head of every program that works on `state.db`. It has its input as `asked`. */
export const WITH_STORE = `
import json, math, os, pathlib, sqlite3, sys
asked = json.load(sys.stdin.buffer)

def answer(value):
    sys.stdout.buffer.write(json.dumps(value, ensure_ascii=False).encode("utf-8", "replace") + b"\\n")
    sys.exit()

def sendable(value):
    if isinstance(value, bytes):
        return value.decode("utf-8", "replace")
    return None if isinstance(value, float) and not math.isfinite(value) else value

def connect(home, mode):
    db = sqlite3.connect(pathlib.Path(home, "state.db").as_uri() + "?mode=" + mode, uri=True, timeout=1, isolation_level=None)
    db.text_factory = sendable
    db.row_factory = lambda cursor, row: {about[0]: sendable(value) for about, value in zip(cursor.description, row)}
    return db

def columns(db, table):
    return [row["name"] for row in db.execute("PRAGMA main.table_info(%s)" % table)]

def knows_segments(db):
    return set(${literal(historySql.COMPRESSION_DELETION_COLUMNS)}) <= set(columns(db, "sessions"))
`;

/** What the queries name and the store of an older engine may lack. */
const NEWER_COLUMNS = {
  sessions: ['initiator_kind', 'last_activity_at', 'parent_session_id', 'end_reason', 'ended_at', 'model_config'],
  messages: ['session_id', 'timestamp', 'display_kind', 'display_metadata'],
};

/**
 * The head of a program that reads one snapshot of a profile's store as `db`, and answers `withoutStore` (in Python) when
 * there is none yet. Two views of this connection alone hide the tables of their names, so that one SQL fits every
 * engine: missing columns are null, a session without a source is the command line's, and inactive messages are gone.
 */
export const readingStore = (withoutStore: string): string => `${WITH_STORE}
if not os.path.isdir(asked["home"]):
    sys.exit("no such folder: " + asked["home"])
if not os.path.exists(os.path.join(asked["home"], "state.db")):
    answer(${withoutStore})
db = connect(asked["home"], "ro")
db.execute("PRAGMA temp_store = MEMORY")
db.execute("BEGIN")
for table, newer in ${JSON.stringify(NEWER_COLUMNS)}.items():
    stored = columns(db, table)
    shown = ["ifnull(nullif(source, ''), 'cli') AS source" if name == "source" else '"%s"' % name for name in stored]
    shown += ["NULL AS " + name for name in newer if name not in stored]
    only = " WHERE active = 1" if table == "messages" and "active" in stored else ""
    db.execute("CREATE TEMP VIEW %s AS SELECT %s FROM main.%s%s" % (table, ", ".join(shown), table, only))
`;
