/*
 * Carries the Python program that patches a server, the input it reads and the result it prints. A
 * caller puts a head before the program and sends it patchInput; with_chat and then with_library
 * work on the text in memory, the second only if the first succeeds. A changed text is staged
 * beside the server and loaded by one of the given Pythons. Only then is the original kept as
 * .orig, if none is there yet, and the new file moved over the old. Failures to run get the same
 * shape as results, so callers handle one type.
 */
import { MODEL_LIBRARY_COMPAT_END, MODEL_LIBRARY_COMPAT_SOURCE, MODEL_LIBRARY_COMPAT_START } from './library-source.ts';

/**
 * Goes into the input, each result and the note in the checkout. ensureLocalDashboardCompatibility
 * answers from the note while the server's digest and this string both match, so a change to the
 * program or the block reaches an engine patched before only with a new value here. It is compared
 * for equality, not for which is later.
 */
export const OSTREL_AGENT_COMPAT_VERSION = '2026-07-23.dashboard-chat-model-library.v3';
/** In the engine's checkout. */
export const SERVER_SOURCE = 'ostrel_cli/web_server.py';

/**
 * The program builds this in Python, so a name changed here must change there. Read compatible and
 * applied together: true and true, the server was written; true and false, it had everything
 * already; false and true, a changed text was dropped, as when the chat setting was found but the
 * model route wasn't; false and false, nothing changed, as when there was no chat setting.
 */
export interface DashboardCompatResult {
  /**
   * The program copies it from compatible. When it is false, local.ts skips its check of the
   * written source.
   */
  ok: boolean;
  /**
   * Comes back as patchInput gave it. For local, the marker file also gets a checkedAt, which the
   * result itself doesn't carry.
   */
  target: 'ssh' | 'local';
  /**
   * Needs the chat setting, the model route and, for a changed text, a Python that loads it. A
   * Python that fails on the new file is tried on the old one: if it fails there too it tells
   * nothing and the next is asked, and if it loads the old one this is false. An unchanged text
   * isn't loaded at all.
   */
  compatible: boolean;
  /** The text was changed; it was written only if it is also `compatible`. */
  applied: boolean;
  /**
   * Tells which program gave the result; a note with another value no longer answers for the
   * engine.
   */
  version: string;
  /**
   * The sentences gathered in said, in the order of the steps. A refusal comes last, so one that
   * says Installed may stand before the one that says the server was left as it was.
   */
  detail: string;
  /**
   * Has its links resolved, so that the new file replaces the real one and not a link to it.
   * Absent when no source was found or the program didn't run.
   */
  path?: string;
  /** The digest of a patched server that wouldn't load. */
  refused?: string;
  /** Why the patch couldn't run. */
  error?: string;
}

/** What `PATCH_PROGRAM` needs as `asked`. What was `refused` before isn't tried again. */
export const patchInput = (target: DashboardCompatResult['target'], markerFolder: string, refused?: string) => ({
  target,
  markerFolder,
  refused,
  version: OSTREL_AGENT_COMPAT_VERSION,
  block: MODEL_LIBRARY_COMPAT_SOURCE,
  start: MODEL_LIBRARY_COMPAT_START,
  end: MODEL_LIBRARY_COMPAT_END,
});

/**
 * Patches the first file of `sources` that exists, and prints a `DashboardCompatResult`. Its head gives `asked`, `sources`,
 * and `pythons(path)`: the interpreters that may be the engine's.
 */
export const PATCH_PROGRAM = String.raw`
import contextlib, datetime, hashlib, json, os, re, shutil, subprocess
DASHBOARD_CHAT_ALWAYS_ON_RE = r"\b_DASHBOARD_EMBEDDED_CHAT_ENABLED\s*=\s*True\b"
EMBEDDED_CHAT_TRUE_RE = r"\bembedded_chat\s*:\s*bool\s*=\s*True\b"
EMBEDDED_CHAT_FALSE_RE = r"\b(embedded_chat\s*:\s*bool\s*=\s*)False\b"
MODEL_SET_ROUTE_RE = r"@app\.post\(\s*[\"']/api/model/set[\"']"
DASHBOARD_SPA_MOUNT_ANCHOR = r"(?m)^mount_spa\(app\)"
said = []

def with_chat(text):
    if re.search(DASHBOARD_CHAT_ALWAYS_ON_RE, text):
        said.append("Dashboard embedded chat is always enabled by this Ostrel Agent.")
    elif re.search(EMBEDDED_CHAT_TRUE_RE, text):
        said.append("Dashboard embedded chat is already enabled by default.")
    elif re.search(EMBEDDED_CHAT_FALSE_RE, text):
        said.append("Patched Ostrel Agent dashboard embedded_chat default to True.")
        return re.sub(EMBEDDED_CHAT_FALSE_RE, r"\1True", text, count=1), True
    else:
        said.append("Could not find the Ostrel Agent embedded_chat default in web_server.py.")
        return text, False
    return text, True

def with_library(text):
    # The same spacing whatever stood there: taking the block out and putting it back must give the same text.
    start = text.find(asked["start"])
    end = text.find(asked["end"], start) if start >= 0 else -1
    bare = text if end < 0 else text[:start].rstrip("\n") + "\n\n" + text[end + len(asked["end"]):].lstrip("\n")
    if not re.search(MODEL_SET_ROUTE_RE, bare):
        said.append("Could not find Ostrel Agent model REST endpoints in web_server.py.")
        return text, False
    anchor = re.search(DASHBOARD_SPA_MOUNT_ANCHOR, bare)
    if anchor:
        result = bare[:anchor.start()].rstrip("\n") + "\n\n" + asked["block"] + "\n\n" + bare[anchor.start():]
    else:
        result = bare.rstrip() + "\n" + asked["block"] + "\n"
    if result == text:
        said.append("Ostrel One model library endpoint is already installed.")
    elif end < 0:
        said.append("Installed Ostrel One model library endpoint.")
    else:
        said.append("Moved Ostrel One model library endpoint before the dashboard catch-all route.")
    return result, True

@contextlib.contextmanager
def staged(path, data, like):
    name = "%s.ostrel-one-%d.tmp" % (path, os.getpid())
    try:
        with open(name, "wb") as file:
            file.write(data)
            file.flush()
            os.fsync(file.fileno())
        shutil.copymode(like, name)
        if hasattr(os, "geteuid") and os.geteuid() == 0:
            os.chown(name, os.stat(like).st_uid, os.stat(like).st_gid)
        yield name
    finally:
        if os.path.exists(name):
            os.unlink(name)

LOAD = """
import sys
file, sys.path[0] = sys.argv[1:]  # first of all: the working folder may hold modules of any name
import importlib.machinery, importlib.util, os
name = "ostrel_cli.web_server"
loader = importlib.machinery.SourceFileLoader(name, file)
sys.modules[name] = importlib.util.module_from_spec(importlib.util.spec_from_loader(name, loader))
loader.exec_module(sys.modules[name])
os._exit(0)  # Whatever it has started isn't waited for.
"""

def failure_to_load(python, file):
    words = [python, "-B", "-c", LOAD, file, os.path.dirname(os.path.dirname(file))]
    try:
        done = subprocess.run(words, stdin=subprocess.DEVNULL, stdout=subprocess.DEVNULL, stderr=subprocess.PIPE, timeout=20)
    except subprocess.TimeoutExpired:
        # That says nothing of the patch: an engine's first start may take long.
        raise SystemExit("the engine took too long to load")
    except OSError as error:
        return str(error)
    said = done.stderr.decode("utf-8", "replace").strip() or "exit code %d" % done.returncode
    return done.returncode and said.splitlines()[-1]

def fault_of(new, path):
    """Why the engine would not start with the new file. Only a Python that loads the old one can tell."""
    for python in dict.fromkeys(pythons(path)):
        failure = failure_to_load(python, new)
        if not failure or not failure_to_load(python, path):
            return failure
    return "no Python was found that loads it as it is"

def patch(path):
    with open(path, "rb") as file:
        original = file.read()
    before = original.decode("utf-8").replace("\r\n", "\n")
    text, compatible = with_chat(before)
    if compatible:
        text, compatible = with_library(text)
    outcome = {"compatible": compatible, "applied": text != before, "path": path}
    if not compatible or text == before:
        return outcome
    data = text.encode("utf-8")
    digest = hashlib.sha256(data).hexdigest()
    with staged(path, data, path) as new:
        fault = "as before" if digest == asked.get("refused") else fault_of(new, path)
        if fault:
            said.append("Left web_server.py as it was, since it would not load with the patch: %s." % fault)
            return dict(outcome, compatible=False, refused=digest)
        if not os.path.exists(path + ".orig"):
            with staged(path + ".orig", original, path) as copy:
                os.replace(copy, path + ".orig")
        os.replace(new, path)
    return outcome

def leave_marker(marker):
    if asked["target"] == "local":
        marker = dict(marker, checkedAt=datetime.datetime.now(datetime.timezone.utc).isoformat())
    try:
        folder = os.path.expanduser(asked["markerFolder"])
        os.makedirs(folder, exist_ok=True)
        with open(os.path.join(folder, "dashboard-embedded-chat.json"), "w") as file:
            json.dump(marker, file, indent=2)
    except OSError:
        pass  # It is only there to be looked at.

outcome = {"version": asked["version"], "target": asked["target"], "compatible": False, "applied": False}
found = next(filter(os.path.isfile, sources), None)
if found:
    outcome.update(patch(os.path.realpath(found)))
    leave_marker(outcome)
else:
    where = "on the SSH host" if asked["target"] == "ssh" else "on this machine"
    said.append("Could not find Ostrel Agent ${SERVER_SOURCE} %s." % where)
print(json.dumps(dict(outcome, ok=outcome["compatible"], detail=" ".join(said))))
`;

/**
 * Covers failures that leave no result to read: a server file that is missing, a Python that won't
 * start, or an exit with an error, as when loading takes over 20 seconds. local.ts writes no note
 * then, so its next call tries again, whereas a refused patch is noted and not repeated for the
 * same server and version. Only the message is kept, so what is passed must be an Error.
 */
export const patchNotRun = (target: DashboardCompatResult['target'], error: unknown): DashboardCompatResult => ({
  ok: false,
  target,
  compatible: false,
  applied: false,
  version: OSTREL_AGENT_COMPAT_VERSION,
  detail: `Could not apply Ostrel Agent compatibility patch${target === 'ssh' ? ' over SSH' : ''}.`,
  error: (error as Error).message,
});

/** For a log or a report; empty when all is well. */
export const compatibilityWarning = ({ ok, detail, error }: DashboardCompatResult): string =>
  ok ? '' : [detail, error].filter(Boolean).join(': ');
