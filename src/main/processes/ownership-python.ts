import { enginePaths } from '../profile-paths/index.ts';
import { runsInDesktopShell } from './desktop-shell.ts';
import { PROBE_MS, runProbe } from './run-probe.ts';

export type OwnershipPython = (program: string, args: string[], budgetMs?: number) => Promise<string | null>;

/** Runs a short program with the engine's interpreter, which has psutil. Null for every kind of failure. */
export const runOwnershipPython: OwnershipPython = async (program, args, budgetMs = PROBE_MS) => {
  if (!runsInDesktopShell() || !(budgetMs >= 1)) return null;
  const { OSTREL_PYTHON, OSTREL_REPO: cwd } = enginePaths;
  const limit = Math.floor(Math.min(budgetMs, PROBE_MS));
  const { status, stdout } = await runProbe(OSTREL_PYTHON, ['-c', program, ...args], limit, { cwd });
  return status === 0 ? stdout.toString().trim() : null;
};

/** Prints when the process was created, in hundredths of a second since 1970. */
export const START_IDENTITY = `
import psutil, sys
try:
    process = psutil.Process(int(sys.argv[1]))
    print("dead" if process.status() == psutil.STATUS_ZOMBIE else round(process.create_time() * 100))
except psutil.NoSuchProcess:
    print("dead")
except Exception:
    print("unavailable")
`;

/** Prints the process's arguments as JSON. */
export const COMMAND_LINE = `
import json, psutil, sys
try:
    print(json.dumps(psutil.Process(int(sys.argv[1])).cmdline()))
except Exception:
    print("null")
`;

/** Prints a variable that the process was started with, as JSON; empty when it wasn't given it. */
export const VARIABLE = `
import json, psutil, sys
try:
    print(json.dumps(psutil.Process(int(sys.argv[1])).environ().get(sys.argv[2], "")))
except Exception:
    print("null")
`;

/** Prints all that the process has started, and what those have, as JSON. */
export const DESCENDANTS = `
import json, psutil, sys
try:
    print(json.dumps([it.pid for it in psutil.Process(int(sys.argv[1])).children(recursive=True)]))
except Exception:
    print("[]")
`;

/** Windows: describes a launcher and the process that it started, and proves by a second look that they were both there. */
export const PROCESS_PAIR = `
import ctypes, json, os, psutil, sys

def session(pid):
    found = ctypes.c_ulong()
    if not ctypes.windll.kernel32.ProcessIdToSessionId(pid, ctypes.byref(found)):
        raise OSError("no session")
    return found.value

def started(process):
    return round(process.create_time() * 100)

def describe(process):
    with process.oneshot():
        return {
            "pid": process.pid, "parent": process.ppid(), "startTime": started(process),
            "exe": os.path.realpath(process.exe()), "argv": process.cmdline(),
            "home": os.path.realpath(process.environ().get("OSTREL_HOME", "")), "session": session(process.pid),
        }

try:
    launcher, runtime, desktop = sys.argv[1:]
    runtime = psutil.Process(int(runtime))
    launcher = psutil.Process(int(launcher or runtime.ppid()))
    times = started(launcher), started(runtime)
    pair = {"launcher": describe(launcher), "runtime": describe(runtime)}
    again = psutil.Process(launcher.pid), psutil.Process(runtime.pid)
    assert tuple(map(started, again)) == times
    assert again[0].ppid() == pair["launcher"]["parent"]
    assert again[1].ppid() == launcher.pid == pair["runtime"]["parent"]
    pair["baseExecutable"] = os.path.realpath(getattr(sys, "_base_executable", sys.executable))
    pair["desktopSession"] = session(int(desktop))
    print(json.dumps(pair))
except Exception:
    print("null")
`;
